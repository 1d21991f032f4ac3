#include "vorn_list.h"

#include <cstdlib>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/vm/vorn_globals.h"

vorn_array resource_types;

namespace {

vorn_list_destructors_entry* type_of(int id) {
    return vorn_hash_index_find_ptr<vorn_list_destructors_entry>(&resource_types, static_cast<uint64_t>(id));
}

void free_type(vval* value) { std::free(value->ptr); }

void init_resource(vorn_resource* resource, uint32_t flags, int64_t handle, int type, void* ptr) {
    resource->gc = {1, VVAL_RESOURCE | flags};
    resource->handle = static_cast<int32_t>(handle);
    resource->type = type;
    resource->ptr = ptr;
}

// The record is marked first: a destructor that comes back finds the resource closed.
void vorn_resource_dtor(vorn_resource* resource) {
    vorn_resource closing = *resource;
    resource->type = -1;
    resource->ptr = nullptr;
    vorn_list_destructors_entry* type = type_of(closing.type);
    if (!type) vorn_error(E_WARNING, "Unknown list entry type (%d)", closing.type);
    else if (type->list_dtor) type->list_dtor(&closing);
}

void* refuse(const char* type_name, const char* before, const char* after = "") {
    if (!type_name) return nullptr;
    const char* separator;
    const char* class_name = get_active_class_name(&separator);
    vorn_error(E_WARNING, "%s%s%s(): %s %s resource%s", class_name, separator, get_active_function_name(), before,
               type_name, after);
    return nullptr;
}

} // namespace

int vorn_init_rsrc_list_dtors() {
    vorn_hash_init(&resource_types, 64, free_type, true);
    resource_types.next_free = 1;
    return SUCCESS;
}

void vorn_destroy_rsrc_list_dtors() { vorn_hash_destroy(&resource_types); }

int vorn_register_list_destructors_ex(vorn_rsrc_dtor_func regular, vorn_rsrc_dtor_func persistent,
                                      const char* type_name, int module_number) {
    auto* type = static_cast<vorn_list_destructors_entry*>(__vorn_malloc(sizeof(vorn_list_destructors_entry)));
    int id = static_cast<int>(resource_types.next_free);
    *type = {regular, persistent, type_name, module_number, id};
    vval value;
    value.set_ptr(type);
    if (vorn_hash_next_index_insert(&resource_types, &value)) return id;
    std::free(type);
    return -1;
}

int vorn_fetch_list_dtor_id(const char* type_name) {
    for (vorn_hash_bucket& bucket : vorn_each(&resource_types)) {
        auto* type = static_cast<vorn_list_destructors_entry*>(bucket.val.ptr);
        if (type->type_name && std::strcmp(type->type_name, type_name) == 0) return type->resource_id;
    }
    return 0;
}

const char* vorn_rsrc_list_get_rsrc_type(const vorn_resource* resource) {
    vorn_list_destructors_entry* type = resource->type < 0 ? nullptr : type_of(resource->type);
    return type ? type->type_name : nullptr;
}

// A module leaves: its persistent resources go first, while their destructors are still known.
void vorn_clean_module_rsrc_dtors(int module_number) {
    vorn_array* persistent = &executor_globals.persistent_resource_list;
    for (vorn_hash_bucket& bucket : vorn_each(&resource_types)) {
        auto* type = static_cast<vorn_list_destructors_entry*>(bucket.val.ptr);
        if (type->module_number != module_number) continue;
        for (vorn_hash_bucket& element : vorn_each(persistent))
            if (element.val.res->type == type->resource_id) vorn_hash_del_bucket(persistent, &element);
        vorn_hash_del_bucket(&resource_types, &bucket);
    }
}

int vorn_init_rsrc_list() {
    vorn_hash_init(&executor_globals.resource_list, 8, vorn_list_entry_destructor);
    return SUCCESS;
}

vval* vorn_list_insert(void* ptr, int type) {
    vorn_array* list = &executor_globals.resource_list;
    int64_t handle = list->next_free ? list->next_free : 1;
    auto* resource = emalloc<vorn_resource>();
    init_resource(resource, 0, handle, type, ptr);
    vval value;
    value.set_resource(resource);
    return vorn_hash_index_add_new(list, static_cast<uint64_t>(handle), &value);
}

vorn_resource* vorn_register_resource(void* ptr, int type) { return vorn_list_insert(ptr, type)->res; }

int vorn_list_delete(vorn_resource* resource) { return --resource->gc.refcount == 0 ? vorn_list_free(resource) : 0; }

int vorn_list_free(vorn_resource* resource) {
    if (resource->gc.refcount > 0) return SUCCESS;
    return vorn_hash_index_del(&executor_globals.resource_list, static_cast<uint64_t>(resource->handle));
}

int vorn_list_close(vorn_resource* resource) {
    if (resource->gc.refcount == 0) return vorn_list_free(resource);
    if (resource->type >= 0) vorn_resource_dtor(resource);
    return SUCCESS;
}

void vorn_list_entry_destructor(vval* value) {
    vorn_resource* resource = value->res;
    value->set_undef();
    if (resource->type >= 0) vorn_resource_dtor(resource);
    efree_sized<sizeof(vorn_resource)>(resource);
}

// The newest first. The records stay, closed, for the values that hold them. What a destructor opens meanwhile goes
// when the list is destroyed.
void vorn_close_rsrc_list(vorn_array* list) {
    for (uint32_t i = list->used; i-- > 0;) {
        if (i >= list->used) continue; // destructors may also free resources
        vval* value = &list->data[i].val;
        if (!value->is_undef() && value->res->type >= 0) vorn_resource_dtor(value->res);
    }
}

void vorn_destroy_rsrc_list(vorn_array* list) { vorn_hash_graceful_reverse_destroy(list); }

int vorn_init_rsrc_plist() {
    vorn_hash_init(&executor_globals.persistent_resource_list, 8, vorn_plist_entry_destructor, true);
    return SUCCESS;
}

vorn_resource* vorn_register_persistent_resource_ex(vorn_string* key, void* ptr, int type) {
    auto* resource = static_cast<vorn_resource*>(__vorn_malloc(sizeof(vorn_resource)));
    init_resource(resource, GC_FLAG_PERSISTENT, -1, type, ptr);
    vval value;
    value.set_resource(resource);
    return vorn_hash_update(&executor_globals.persistent_resource_list, key, &value)->res;
}

vorn_resource* vorn_register_persistent_resource(const char* key, size_t length, void* ptr, int type) {
    vorn_string* text = vorn_string_init(key, length, true);
    vorn_resource* resource = vorn_register_persistent_resource_ex(text, ptr, type);
    vorn_string_release(text);
    return resource;
}

void vorn_plist_entry_destructor(vval* value) {
    vorn_resource* resource = value->res;
    if (resource->type >= 0) {
        vorn_list_destructors_entry* type = type_of(resource->type);
        if (!type) vorn_error(E_WARNING, "Unknown list entry type (%d)", resource->type);
        else if (type->plist_dtor) type->plist_dtor(resource);
    }
    std::free(resource);
}

void* vorn_fetch_resource2(vorn_resource* resource, const char* type_name, int type1, int type2) {
    if (resource && (resource->type == type1 || resource->type == type2)) return resource->ptr;
    return refuse(type_name, "supplied resource is not a valid");
}

void* vorn_fetch_resource(vorn_resource* resource, const char* type_name, int type) {
    return vorn_fetch_resource2(resource, type_name, type, type);
}

void* vorn_fetch_resource2_ex(vval* resource, const char* type_name, int type1, int type2) {
    if (!resource) return refuse(type_name, "no", " supplied");
    if (!resource->is_resource()) return refuse(type_name, "supplied argument is not a valid");
    return vorn_fetch_resource2(resource->res, type_name, type1, type2);
}

void* vorn_fetch_resource_ex(vval* resource, const char* type_name, int type) {
    return vorn_fetch_resource2_ex(resource, type_name, type, type);
}
