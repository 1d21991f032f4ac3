#include "class_functions.h"

#include "Vorn/runtime/vorn.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/numbers/random.h"
#include "main/kiv.h"
#include "skl_module.h"

namespace {

vorn_class_entry* skl_lookup_class_arg(vorn_string* name, bool autoload) {
    vorn_class_entry* ce;
    if (autoload) {
        ce = vorn_lookup_class(name);
    } else {
        vorn_string* lower_name = vorn_string_tolower(name);
        ce = vorn_hash_find_ptr<vorn_class_entry>(executor_globals.class_table, lower_name);
        vorn_string_release(lower_name);
    }
    if (!ce) kiv_warn("Class %s does not exist%s", name->bytes, autoload ? " and could not be loaded" : "");
    return ce;
}

// The class that the arguments ask about, with an empty list as the result; or null, with false as the result.
vorn_class_entry* start_list(vorn_execute_data* frame, vval* return_value) {
    vval* subject;
    bool autoload = true;
    return_value->set_false();
    if (!read_args(frame, subject, OPTIONAL, autoload)) return nullptr;
    vorn_class_entry* ce = nullptr;
    if (subject->is_object()) ce = subject->obj->ce;
    else if (subject->is_string()) ce = skl_lookup_class_arg(subject->str, autoload);
    else kiv_warn("object or string expected");
    if (ce) array_init(return_value);
    return ce;
}

void add_classes(vorn_array* list, std::span<vorn_class_entry*> classes, uint32_t flag) {
    for (const vorn_class_entry* ce : classes)
        if (ce && ce->has(flag)) skl_list_add_class(list, ce);
}

} // namespace

void skl_list_add_class(vorn_array* list, const vorn_class_entry* ce) {
    vval name = vorn_string_value(ce->name);
    if (vorn_hash_add(list, ce->name, &name)) vval_hold(&name);
}

void fn_class_parents(vorn_execute_data* frame, vval* return_value) {
    if (const vorn_class_entry* ce = start_list(frame, return_value))
        while ((ce = ce->parent)) skl_list_add_class(return_value->arr, ce);
}

void fn_class_implements(vorn_execute_data* frame, vval* return_value) {
    if (const vorn_class_entry* ce = start_list(frame, return_value))
        add_classes(return_value->arr, {ce->interfaces, ce->num_interfaces}, VORN_CLASS_INTERFACE);
}

void fn_class_uses(vorn_execute_data* frame, vval* return_value) {
    if (const vorn_class_entry* ce = start_list(frame, return_value))
        add_classes(return_value->arr, {ce->traits, ce->num_traits}, VORN_CLASS_TRAIT);
}

vorn_string* kiv_skl_object_hash(vval* object) {
    if (!skl_globals.object_hash_masks_drawn) {
        skl_globals.object_hash_mask_first = kiv_mt_rand() >> 1;
        skl_globals.object_hash_mask_second = kiv_mt_rand() >> 1;
        skl_globals.object_hash_masks_drawn = 1;
    }
    return vorn_strpprintf(0, "%016zx%016zx", object->obj->handle ^ skl_globals.object_hash_mask_first,
                           skl_globals.object_hash_mask_second);
}

void fn_skl_object_hash(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object;
    if (!read_args(frame, object)) return;
    vval value = vorn_object_value(object);
    return_value->set_new_string(kiv_skl_object_hash(&value));
}

void fn_skl_object_id(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object;
    if (read_args(frame, object)) return_value->set_long(object->handle);
}
