// The standard module's state.
#pragma once

#include "Vorn/base/vorn_llist.h"
#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/vm/vorn_execute.h"
#include "main/streams/kiv_files.h"

struct kiv_serialize_data;
struct kiv_unserialize_data;
struct vorn_class_entry;

enum url_rewriter_scan_state : int32_t {
    URL_SCAN_TEXT,
    URL_SCAN_TAG_NAME,
    URL_SCAN_ATTR_GAP,
    URL_SCAN_ATTR_NAME,
    URL_SCAN_BEFORE_VALUE,
    URL_SCAN_VALUE,
};

// One of the two URL rewriters: what it adds to links and forms, and how far it has read the page.
struct url_rewriter_state {
    smart_str tag_name; // in lower case
    smart_str attr_name;
    smart_str pending_input; // output that ended inside a token and waits for the rest
    smart_str output_text;
    smart_str form_inputs;   // a hidden input for each variable
    smart_str query_vars;    // name=value for each variable, with arg_separator.output between them
    bool active;             // the output handler was started in this request
    smart_str tag_attribute; // the one that holds the current tag's URL; a copy, as the table may change
    url_rewriter_scan_state scan_state;
    bool is_session;
    smart_str form_action;
    bool in_form_tag;
    bool at_action_attr;
    vorn_array* tag_table; // persistent: a tag's name in lower case → the name of its attribute
};

// A variable of the environment that this request changed; kept in basic_globals.putenv_table by its name.
struct kiv_putenv_entry {
    char* setting;  // "NAME=value", which the C library points to, or "NAME"; request memory, as the key
    char* previous; // "NAME=value" from before the request, the environment's own; null: there was none
    char* key;
    size_t key_length;
};

// The destructor of the table of such entries: it gives the variable back the value that it had before.
void kiv_putenv_destructor(vval* value);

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
    vorn_llist* ended_tick_functions; // the page's own, from the request's end on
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
