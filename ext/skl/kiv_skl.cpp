/*
 * Registers classes, builds objects for native code and turns values into integer indexes. A class
 * without a parent is registered as a subclass of null. Building an object takes two steps,
 * instantiating and running the constructor, and a failure in either leaves the caller's cell
 * null.
 */
#include "kiv_skl.h"

#include "Vorn/objects/vorn_native_class.h"
#include "Vorn/vm/vorn_globals.h"

void skl_register_std_class(vorn_class_entry** ce, const char* name, skl_create_object_func create,
                            const vorn_function_entry* methods) {
    skl_register_sub_class(ce, nullptr, name, create, methods);
}

void skl_register_sub_class(vorn_class_entry** ce, vorn_class_entry* parent, const char* name,
                            skl_create_object_func create, const vorn_function_entry* methods) {
    *ce = vorn_register_class(name, methods, parent);
    if (create) (*ce)->create_object = create;
}

int skl_instantiate(vorn_class_entry* ce, vval* object) { return object_init_ex(object, ce); }

int64_t skl_offset_convert_to_long(vval* offset) {
    offset = vval_deref(offset);
    uint64_t index;
    // A float loses its fraction, so 2.9 gives 2. Text that is no integer key gives −1, as do the
    // kinds without a case, and a range check then rejects them.
    switch (offset->tag) {
    case VVAL_FALSE: return 0;
    case VVAL_TRUE: return 1;
    case VVAL_LONG: return offset->num;
    case VVAL_DOUBLE: return skl_index_of_double(offset->dbl);
    case VVAL_STRING:
        return vorn_handle_numeric_str(offset->str->bytes, offset->str->len, &index) ? static_cast<int64_t>(index) : -1;
    case VVAL_RESOURCE: return offset->res->handle;
    default: return -1;
    }
}

bool skl_new_with_arguments(vval* object, vorn_class_entry* ce, std::span<vval> arguments) {
    if (skl_instantiate(ce, object) != SUCCESS) {
        object->set_null();
        return false;
    }
    // A class without a constructor is fine; the arguments are then ignored.
    if (ce->constructor) vorn_override{ce->constructor}.call(object->obj, nullptr, arguments);
    if (!executor_globals.exception) return true;
    object->obj->gc.type_word |= OBJECT_DESTRUCTOR_CALLED; // as after `new`, since it never was whole
    vval null = vorn_null_value();
    vval_replace(object, &null);
    return false;
}
