// Resources: native pointers that scripts hold.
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

int vorn_register_list_destructors_ex(vorn_rsrc_dtor_func regular, vorn_rsrc_dtor_func persistent,
                                      const char* type_name, int module_number);
int vorn_fetch_list_dtor_id(const char* type_name);
const char* vorn_rsrc_list_get_rsrc_type(const vorn_resource* resource); // null: closed
vval* vorn_list_insert(void* ptr, int type);
vorn_resource* vorn_register_resource(void* ptr, int type);
int vorn_list_delete(vorn_resource* resource);
int vorn_list_free(vorn_resource* resource);
int vorn_list_close(vorn_resource* resource);
void* vorn_fetch_resource(vorn_resource* resource, const char* type_name, int type);
void* vorn_fetch_resource2(vorn_resource* resource, const char* type_name, int type1, int type2);
void* vorn_fetch_resource_ex(vval* resource, const char* type_name, int type);
void* vorn_fetch_resource2_ex(vval* resource, const char* type_name, int type1, int type2);
vorn_resource* vorn_register_persistent_resource_ex(vorn_string* key, void* ptr, int type);
vorn_resource* vorn_register_persistent_resource(const char* key, size_t length, void* ptr, int type);
void vorn_list_entry_destructor(vval* value);
void vorn_plist_entry_destructor(vval* value);

int vorn_init_rsrc_list_dtors();
void vorn_destroy_rsrc_list_dtors();
int vorn_init_rsrc_plist();
int vorn_init_rsrc_list();
void vorn_close_rsrc_list(vorn_array* list);
void vorn_destroy_rsrc_list(vorn_array* list);
void vorn_clean_module_rsrc_dtors(int module_number);
}
