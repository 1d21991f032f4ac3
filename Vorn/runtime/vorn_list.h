// Resources: native pointers that scripts hold.
//
// The top of vorn_types.h explains the words for ownership.
#pragma once

#include "Vorn/base/vorn_hash.h"

struct vorn_resource {
    vorn_refcounted gc;
    int32_t handle; // −1: persistent
    int32_t type;   // −1: closed
    void* ptr;
};

using vorn_rsrc_dtor_func = void (*)(vorn_resource* resource);

struct vorn_list_destructors_entry {
    vorn_rsrc_dtor_func list_dtor;
    vorn_rsrc_dtor_func plist_dtor;
    const char* type_name;
    int32_t module_number;
    int32_t resource_id;
};

extern "C" {
extern vorn_array resource_types;

// Registers a type of resource and returns its number, or -1 if there is none left. The destructors, which may be null,
// free the pointer of a request's and of a persistent resource. The name is not copied.
int vorn_register_list_destructors_ex(vorn_rsrc_dtor_func regular, vorn_rsrc_dtor_func persistent,
                                      const char* type_name, int module_number);

// Returns the number of the type with this name, or 0.
int vorn_fetch_list_dtor_id(const char* type_name);

// Returns the borrowed name of the resource's type, or null if it is closed.
const char* vorn_rsrc_list_get_rsrc_type(const vorn_resource* resource);

// These make a resource of this request, which owns the pointer from now on. Its one count is the caller's, who usually
// passes it to vval::set_resource. The first returns the borrowed cell in the request's list.
vval* vorn_list_insert(void* ptr, int type);
vorn_resource* vorn_register_resource(void* ptr, int type);

// Lowers the reference count; at zero the resource is closed and freed. Like the next two it returns FAILURE only for a
// resource that is not in the request's list.
int vorn_list_delete(vorn_resource* resource);

// Closes and frees the resource if its count is zero, and does nothing otherwise.
int vorn_list_free(vorn_resource* resource);

// Runs the destructor now, unless that has happened. The record stays, as a closed resource, for those who hold it.
int vorn_list_close(vorn_resource* resource);

// These return the borrowed pointer of a resource that has the type, or one of the two. Otherwise, also for a null
// argument, they return null after a warning that uses type_name, or silently if that is null.
void* vorn_fetch_resource(vorn_resource* resource, const char* type_name, int type);
void* vorn_fetch_resource2(vorn_resource* resource, const char* type_name, int type1, int type2);
void* vorn_fetch_resource_ex(vval* resource, const char* type_name, int type);
void* vorn_fetch_resource2_ex(vval* resource, const char* type_name, int type1, int type2);

// These make a resource that outlives the request, and destroy one that had the same key. The list of persistent
// resources owns it and the pointer. A key given as a string must be persistent.
vorn_resource* vorn_register_persistent_resource_ex(vorn_string* key, void* ptr, int type);
vorn_resource* vorn_register_persistent_resource(const char* key, size_t length, void* ptr, int type);

// The destructors of the two lists' elements.
void vorn_list_entry_destructor(vval* value);
void vorn_plist_entry_destructor(vval* value);

// The engine calls these as the process, a request or a module starts and ends. Closing a list runs the destructors,
// newest first; destroying it frees the records.
int vorn_init_rsrc_list_dtors();
void vorn_destroy_rsrc_list_dtors();
int vorn_init_rsrc_plist();
int vorn_init_rsrc_list();
void vorn_close_rsrc_list(vorn_array* list);
void vorn_destroy_rsrc_list(vorn_array* list);
void vorn_clean_module_rsrc_dtors(int module_number);
}
