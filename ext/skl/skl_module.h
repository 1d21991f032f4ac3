// What the files of the object library share with the module's entry.
#pragma once

#include "kiv_skl.h"

struct skl_module_globals {
    vorn_string* autoload_extension_list; // null: the default
    vorn_array* autoload_table;           // of skl_autoload_entry, in calling order; null until one is registered
    uint64_t object_hash_mask_first;
    uint64_t object_hash_mask_second;
    int32_t object_hash_masks_drawn;
    int32_t autoload_in_progress;
};
extern skl_module_globals skl_globals;

// Each declares a family of classes.
void skl_exceptions_module_startup();
void skl_iterators_module_startup();
void skl_array_module_startup();
void skl_directory_module_startup();
void skl_dllist_module_startup();
void skl_heap_module_startup();
void skl_fixedarray_module_startup();
void skl_observer_module_startup();
