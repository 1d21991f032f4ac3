// Properties and constants that classes declare, native ones at start-up and script classes while they are compiled.
#include "Vorn/objects/linking.h"
#include "vorn_api.h"

namespace {

// Swaps a string that isn't interned for its interned twin; other kinds of value pass through
// unchanged. Both declaring functions call it before they copy or move the value, so what the
// class keeps is the interned string.
void intern(vval* value) {
    if (value->is_string() && !value->str->is_interned()) value->set_string(vorn_new_interned_string(value->str));
}

// Native classes and script classes keep their values in different kinds of memory, and each kind
// has its own way to let go. The same is_native test picks the allocation in append, key_of and
// text_default, so the two choices have to agree.
void release_value(const vorn_class_entry* ce, vval* value) {
    if (is_native(ce)) vval_internal_ptr_dtor(value);
    else vval_release(value);
}

// The records of script classes lie in an arena: their tables don't free them.
void forget_property(vorn_class_entry* ce, vorn_property_info* info, vorn_string* name) {
    // The two strings are reached through the record, so they are released before the entry that
    // leads to it is deleted.
    if (!is_native(ce)) {
        vorn_string_release(info->name);
        vorn_string_release_maybe(info->doc_comment);
    }
    vorn_hash_del(&ce->properties_info, name);
}

// A place for a value behind the others.
int32_t append(vorn_class_entry* ce, vval** table, int32_t* count) {
    *table = static_cast<vval*>(perealloc(*table, sizeof(vval) * (size_t(*count) + 1), is_native(ce)));
    (*table)[*count].set_null();
    // The count is raised after it is read, so the caller gets the index of the new place. With a
    // count of 2 the table grows to three values, index 2 is set to null, 2 is returned and the
    // count becomes 3.
    return (*count)++;
}

// The name a property has in property tables. A public one keeps its plain name, while a private
// one carries its class and a protected one "*", so private properties of the same name in a
// parent and a child get different keys.
vorn_string* key_of(const vorn_class_entry* ce, vorn_string* name, uint32_t flags) {
    if (flags & VORN_FN_PUBLIC) return vorn_string_copy(name);
    std::string_view owner = flags & VORN_FN_PRIVATE ? vorn_view(ce->name) : "*";
    return vorn_mangle_property_name(owner.data(), owner.size(), name->bytes, name->len, is_native(ce));
}

vval text_default(const vorn_class_entry* ce, std::string_view text) {
    return vorn_string_value(vorn_string_init(text, is_native(ce)));
}

// The value is a temporary, and vorn_declare_property_ex moves it into the class's table, so
// nothing is released here.
int declare(vorn_class_entry* ce, const char* name, size_t length, vval value, uint32_t flags) {
    return vorn_declare_property(ce, name, length, &value, flags);
}
int declare_constant(vorn_class_entry* ce, const char* name, size_t length, vval value) {
    return vorn_declare_class_constant(ce, name, length, &value);
}

} // namespace

extern "C" {

// Puts the default value into one of two tables, static or per object, and a record that says
// where it lies into properties_info. The value is moved: the caller must not release it
// afterwards. The doc comment goes into the record without another holder.
int vorn_declare_property_ex(vorn_class_entry* ce, vorn_string* name, vval* value, uint32_t flags,
                             vorn_string* doc_comment) {
    if (is_native(ce) && (value->is_array() || value->is_object() || value->is_resource()))
        vorn_error_noreturn(E_CORE_ERROR, "Internal vval's can't be arrays, objects or resources");
    // An expression can't be evaluated yet. Clearing the flag makes vorn_update_class_constants go
    // through the class before it is next used.
    if (value->tag == VVAL_CONSTANT_AST) ce->ce_flags &= ~uint32_t{VORN_CLASS_CONSTANTS_UPDATED};
    intern(value);
    // Flags without any visibility mean public; key_of and the stored record rely on one being
    // set.
    if (!(flags & VORN_FN_VISIBILITY)) flags |= VORN_FN_PUBLIC;
    // The copy gives this function a holder of its own, so callers may still release the name they
    // passed.
    name = vorn_new_interned_string(vorn_string_copy(name));

    // A property that is declared again keeps its place.
    bool is_static = flags & VORN_FN_STATIC;
    // A reference to the pointer in the class, because append may move the table and has to write
    // its new address back.
    vval*& table = is_static ? ce->default_static_members_table : ce->default_properties_table;
    auto* declared = vorn_hash_find_ptr<vorn_property_info>(&ce->properties_info, name);
    uint32_t offset;
    // The old place can be used only if the property was and stays static, or was and stays per
    // object, since the two kinds lie in different tables and count offsets differently.
    if (declared && !(declared->flags & VORN_FN_STATIC) == !is_static) {
        offset = declared->offset;
        // The old default goes before the new one is moved over it, and before the record that
        // tells where it lies is forgotten.
        release_value(ce, is_static ? &table[offset] : default_of(ce, declared));
        forget_property(ce, declared, name);
    } else {
        int32_t* count = is_static ? &ce->default_static_members_count : &ce->default_properties_count;
        auto position = static_cast<uint32_t>(append(ce, &table, count));
        // Static offsets are plain indexes into the table. The others are byte offsets from the
        // start of the object, so position 2 becomes sizeof(vorn_object) + 2 * sizeof(vval).
        offset = is_static ? position : sizeof(vorn_object) + position * sizeof(vval);
    }

    vorn_property_info info{offset, flags, vorn_new_interned_string(key_of(ce, name, flags)), doc_comment, ce};
    vval_move(is_static ? &table[offset] : default_of(ce, &info), value);
    // Script classes use the table of defaults as their live static members, and append may just
    // have moved it. For native classes the live table is set up later, in
    // vorn_update_class_constants.
    if (is_static && !is_native(ce)) ce->static_members_table = table;
    vorn_hash_update_ptr(&ce->properties_info, name, copy_record(ce, &info));
    return SUCCESS;
}

int vorn_declare_property(vorn_class_entry* ce, const char* name, size_t length, vval* value, uint32_t flags) {
    vorn_string* text = vorn_string_init(name, length, is_native(ce));
    int result = vorn_declare_property_ex(ce, text, value, flags, nullptr);
    // The table of properties has its own holder of the name by now.
    vorn_string_release(text);
    return result;
}
int vorn_declare_property_null(vorn_class_entry* ce, const char* name, size_t length, uint32_t flags) {
    return declare(ce, name, length, vorn_null_value(), flags);
}
int vorn_declare_property_bool(vorn_class_entry* ce, const char* name, size_t length, int64_t value, uint32_t flags) {
    return declare(ce, name, length, vorn_bool_value(value != 0), flags);
}
int vorn_declare_property_long(vorn_class_entry* ce, const char* name, size_t length, int64_t value, uint32_t flags) {
    return declare(ce, name, length, vorn_long_value(value), flags);
}
int vorn_declare_property_double(vorn_class_entry* ce, const char* name, size_t length, double value, uint32_t flags) {
    return declare(ce, name, length, vorn_double_value(value), flags);
}
int vorn_declare_property_string(vorn_class_entry* ce, const char* name, size_t length, const char* value,
                                 uint32_t flags) {
    return declare(ce, name, length, text_default(ce, value), flags);
}
int vorn_declare_property_stringl(vorn_class_entry* ce, const char* name, size_t length, const char* value,
                                  size_t value_length, uint32_t flags) {
    // The length is given, so the text may contain zero bytes, which the variant above would stop
    // at.
    return declare(ce, name, length, text_default(ce, {value, value_length}), flags);
}

// Stores the constant together with the class that declares it, because inherited constants are
// later evaluated in the scope of that class. Unlike properties, constants can't be declared twice
// in one class.
int vorn_declare_class_constant_ex(vorn_class_entry* ce, vorn_string* name, vval* value, uint32_t flags,
                                   vorn_string* doc_comment) {
    int level = is_native(ce) ? E_CORE_ERROR : E_COMPILE_ERROR;
    if (ce->has(VORN_CLASS_INTERFACE) && flags != VORN_FN_PUBLIC)
        vorn_error_noreturn(E_COMPILE_ERROR, "Access type for interface constant %s::%s must be public",
                            ce->name->bytes, name->bytes);
    // The comparison ignores case, so "CLASS" is refused as well.
    if (vorn_string_equals_ci(name, "class"))
        vorn_error_noreturn(level,
                            "A class constant must not be called 'class'; it is reserved for class name fetching");
    intern(value);
    vorn_class_constant constant{*value, doc_comment, ce};
    // The access flags travel in the spare field of the constant's own value, so they must be set
    // after the value is copied in.
    constant.value.aux = flags;
    if (value->tag == VVAL_CONSTANT_AST) ce->ce_flags &= ~uint32_t{VORN_CLASS_CONSTANTS_UPDATED};
    // Adding, unlike updating, gives null when the name is already there, and that is how a second
    // declaration is noticed.
    if (!vorn_hash_add_ptr(&ce->constants_table, name, copy_record(ce, &constant)))
        vorn_error_noreturn(level, "Cannot redefine class constant %s::%s", ce->name->bytes, name->bytes);
    return SUCCESS;
}

int vorn_declare_class_constant(vorn_class_entry* ce, const char* name, size_t length, vval* value) {
    // The name is interned as it is made, so no release follows here as it does in
    // vorn_declare_property.
    vorn_string* text = vorn_string_init_interned(name, length, is_native(ce));
    return vorn_declare_class_constant_ex(ce, text, value, VORN_FN_PUBLIC, nullptr);
}
int vorn_declare_class_constant_null(vorn_class_entry* ce, const char* name, size_t length) {
    return declare_constant(ce, name, length, vorn_null_value());
}
int vorn_declare_class_constant_long(vorn_class_entry* ce, const char* name, size_t length, int64_t value) {
    return declare_constant(ce, name, length, vorn_long_value(value));
}
int vorn_declare_class_constant_bool(vorn_class_entry* ce, const char* name, size_t length, bool value) {
    return declare_constant(ce, name, length, vorn_bool_value(value));
}
int vorn_declare_class_constant_double(vorn_class_entry* ce, const char* name, size_t length, double value) {
    return declare_constant(ce, name, length, vorn_double_value(value));
}
int vorn_declare_class_constant_string(vorn_class_entry* ce, const char* name, size_t length, const char* value) {
    return declare_constant(ce, name, length, text_default(ce, value));
}
int vorn_declare_class_constant_stringl(vorn_class_entry* ce, const char* name, size_t length, const char* value,
                                        size_t value_length) {
    return declare_constant(ce, name, length, text_default(ce, {value, value_length}));
}
}
