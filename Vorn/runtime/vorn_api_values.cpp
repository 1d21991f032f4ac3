// Native values stored into arrays and properties.
#include "vorn_api.h"
#include "vorn_list.h"

namespace {

// Takes over the value: no holder is added, so callers pass one that they can give away. The other
// store and append work the same way.
void store(vorn_array* array, const char* key, size_t length, vval value) {
    vorn_symtable_str_update(array, {key, length}, &value);
}
void store(vorn_array* array, uint64_t index, vval value) { vorn_hash_index_update(array, index, &value); }
// The only helper here that can fail; the insertion gives null when no next index can be had.
int append(vorn_array* array, vval value) { return vorn_hash_next_index_insert(array, &value) ? SUCCESS : FAILURE; }
// Goes through the object's write handler. The key lives only for this call, and the value's
// holder remains the caller's, which is why the macro below releases what it made.
void set_property(vval* object, const char* name, size_t length, vval* value) {
    vval key = vorn_text_value({name, length});
    object->obj->handlers->write_property(object, &key, value, nullptr);
    vval_release_nogc(&key);
}

} // namespace

extern "C" {

// The four families, for one kind of value: how a cell is made of the arguments, and the arguments.
#define VORN_DEFINE_ADDERS(kind, value, ...)                                                                           \
    int add_assoc_##kind##_ex(vval* array, const char* key, size_t key_length __VA_OPT__(, ) __VA_ARGS__) {            \
        store(array->arr, key, key_length, value);                                                                     \
        return SUCCESS;                                                                                                \
    }                                                                                                                  \
    int add_index_##kind(vval* array, uint64_t index __VA_OPT__(, ) __VA_ARGS__) {                                     \
        store(array->arr, index, value);                                                                               \
        return SUCCESS;                                                                                                \
    }                                                                                                                  \
    int add_next_index_##kind(vval* array __VA_OPT__(, ) __VA_ARGS__) { return append(array->arr, value); }
// Properties hold what they are given once more: what was moved here is released.
#define VORN_DEFINE_PROPERTY_ADDER(kind, value, ...)                                                                   \
    int add_property_##kind##_ex(vval* object, const char* key, size_t key_length __VA_OPT__(, ) __VA_ARGS__) {        \
        vval moved = value;                                                                                            \
        set_property(object, key, key_length, &moved);                                                                 \
        vval_release(&moved);                                                                                          \
        return SUCCESS;                                                                                                \
    }
// Defines all four functions for a kind. Whole values use only the adders for arrays, since the
// property version must not release a value that belongs to its caller.
#define VORN_DEFINE_KIND(...) VORN_DEFINE_ADDERS(__VA_ARGS__) VORN_DEFINE_PROPERTY_ADDER(__VA_ARGS__)

// This line gives add_assoc_long_ex, add_index_long, add_next_index_long and add_property_long_ex,
// each with number as its last parameter. The null kind has no such parameter, and __VA_OPT__ then
// leaves out the comma. In the stringl kind the comma inside vorn_text_value(...) doesn't split
// the argument, because it stands within parentheses. The str kind takes over the caller's holder
// of the string, also when it goes into a property.
VORN_DEFINE_KIND(long, vorn_long_value(number), int64_t number)
VORN_DEFINE_KIND(null, vorn_null_value())
VORN_DEFINE_KIND(bool, vorn_bool_value(flag != 0), int flag)
VORN_DEFINE_KIND(resource, vorn_resource_value(resource), vorn_resource* resource)
VORN_DEFINE_KIND(double, vorn_double_value(number), double number)
VORN_DEFINE_KIND(str, vorn_string_value(text), vorn_string* text)
VORN_DEFINE_KIND(string, vorn_text_value(text), const char* text)
VORN_DEFINE_KIND(stringl, vorn_text_value({bytes, length}), const char* bytes, size_t length)
VORN_DEFINE_ADDERS(vval, *value, vval* value)

int add_property_vval_ex(vval* object, const char* key, size_t key_length, vval* value) {
    // The value is the caller's before and after: the object takes its own holder when it stores
    // it, and nothing is released here.
    set_property(object, key, key_length, value);
    return SUCCESS;
}

vval* add_get_assoc_string_ex(vval* array, const char* key, uint32_t key_length, const char* text) {
    // The length is counted up to the first zero byte; text that contains zero bytes needs the
    // stringl variant.
    return add_get_assoc_stringl_ex(array, key, key_length, text, std::strlen(text));
}
// Like add_assoc_stringl_ex, but returns the cell that the update gives back, so that the caller
// can go on working with the stored value.
vval* add_get_assoc_stringl_ex(vval* array, const char* key, uint32_t key_length, const char* bytes, size_t length) {
    vval value = vorn_text_value({bytes, length});
    return vorn_symtable_str_update(array->arr, {key, key_length}, &value);
}
vval* add_get_index_long(vval* array, uint64_t index, int64_t number) {
    vval value = vorn_long_value(number);
    return vorn_hash_index_update(array->arr, index, &value);
}
vval* add_get_index_double(vval* array, uint64_t index, double number) {
    vval value = vorn_double_value(number);
    return vorn_hash_index_update(array->arr, index, &value);
}
// No holder is added: the caller's goes to the array. Whoever wants to keep the string must copy
// it first.
vval* add_get_index_str(vval* array, uint64_t index, vorn_string* text) {
    vval value = vorn_string_value(text);
    return vorn_hash_index_update(array->arr, index, &value);
}
vval* add_get_index_string(vval* array, uint64_t index, const char* text) {
    // The new string has one holder, which passes straight on to the array.
    return add_get_index_str(array, index, vorn_string_init(std::string_view(text)));
}
vval* add_get_index_stringl(vval* array, uint64_t index, const char* bytes, size_t length) {
    return add_get_index_str(array, index, vorn_string_init(bytes, length));
}

// Stores a value under a key of any type that can serve as one, after turning it into a string or
// a number. The array gets its own holder, added only once the key is known to be good, so a
// refused key leaves the value untouched.
int array_set_vval_key(vorn_array* table, vval* key, vval* value) {
    uint64_t index;
    switch (key->tag) {
    case VVAL_STRING: vval_hold(value); return vorn_symtable_update(table, key->str, value) ? SUCCESS : FAILURE;
    // Null has a string for its key, not the number 0, so it doesn't collide with false.
    case VVAL_NULL: vval_hold(value); return vorn_hash_update(table, vorn_empty_string, value) ? SUCCESS : FAILURE;
    // False and true share their places with the numbers 0 and 1, so storing under true replaces
    // what lies under 1.
    case VVAL_FALSE: index = 0; break;
    case VVAL_TRUE: index = 1; break;
    // Indexes are passed as unsigned, with the same bits: -1 becomes 18446744073709551615.
    case VVAL_LONG: index = static_cast<uint64_t>(key->num); break;
    case VVAL_DOUBLE: index = static_cast<uint64_t>(vorn_dval_to_lval(key->dbl)); break;
    case VVAL_RESOURCE:
        // Only a notice: the value is stored all the same, under the handle's number.
        vorn_error(E_NOTICE, "Resource ID#%d used as offset, casting to integer (%d)", key->res->handle,
                   key->res->handle);
        index = static_cast<uint64_t>(int64_t{key->res->handle});
        break;
    // Arrays, objects and whatever else has no case above.
    default: vorn_error(E_WARNING, "Illegal offset type"); return FAILURE;
    }
    vval_hold(value);
    return vorn_hash_index_update(table, index, value) ? SUCCESS : FAILURE;
}
}
