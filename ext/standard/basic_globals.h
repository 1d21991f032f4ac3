// The standard module's state.
#pragma once

#include "Vorn/base/vorn_llist.h"
#include "Vorn/vm/vorn_execute.h"
#include "main/streams/kiv_files.h"

struct kiv_serialize_data;
struct kiv_unserialize_data;
struct vorn_class_entry;

// URL rewriting: what is added to links and forms.
struct url_rewriter_state {
    // Output that ended inside a tag waits here for the rest.
    struct smart_str_pair {
        vorn_string* s;
        size_t a;
    } buf, result, form_app, url_app;
    int active;
    char* lookup_data;
    int state;
    int type; // 1: session ids, 0: variables that scripts add
    smart_str_pair attr_val;
    int tag_type;
    int attr_type;
    vorn_array* tags; // tag → attribute
};

// A variable of the environment that this request changed; kept in basic_globals.putenv_table by its name.
struct kiv_putenv_entry {
    char* setting;  // "NAME=value", which the C library points to, or "NAME"; request memory, as the key
    char* previous; // "NAME=value" from before the request, the environment's own; null: there was none
    char* key;
    size_t key_length;
};
void kiv_putenv_destructor(vval* value); // puts it back

struct kiv_basic_globals {
    vorn_array* shutdown_functions; // null until the first registration of a request
    vorn_array putenv_table;
    vval strtok_value;
    char* strtok_start;
    vorn_string* locale_name; // the last that setlocale returned
    bool locale_changed;
    char* strtok_next;
    char strtok_table[256];
    size_t strtok_length;
    vorn_fcall_info array_walk_fci;
    vorn_fcall_info_cache array_walk_fci_cache;
    vorn_fcall_info user_compare_fci;
    vorn_fcall_info_cache user_compare_fci_cache;
    vorn_llist* tick_functions;
    vval ini_section;
    int64_t page_uid; // −1: not read yet, as the next three
    int64_t page_gid;
    int64_t page_inode;
    int64_t page_mtime;
    uint32_t mt_state[624];
    uint32_t* mt_next;
    int32_t mt_left;
    bool mt_seeded;
    int64_t mt_mode;
    char* syslog_ident;
    vorn_class_entry* incomplete_class;
    uint32_t serialize_lock; // above 0: nested calls don't join the outer state
    struct {
        kiv_serialize_data* data;
        uint32_t level;
    } serialize;
    struct {
        kiv_unserialize_data* data;
        uint32_t level;
    } unserialize;
    url_rewriter_state url_rewriter_session;
    vorn_array url_rewriter_session_hosts;
    url_rewriter_state url_rewriter_output;
    vorn_array url_rewriter_output_hosts;
    vorn_array* user_filter_map;
    int32_t saved_umask; // −1: never changed
};

extern "C" {
extern kiv_basic_globals basic_globals;
}
