// Configuration directives: their registry, and the syntax of ini files.
//
// The top of vorn_types.h explains the words for ownership. A result of type int is SUCCESS or FAILURE.
#pragma once

#include "Vorn/base/vorn_hash.h"
#include "vorn_stream.h"

enum vorn_ini_permission : int { INI_USER = 1, INI_PERDIR = 2, INI_SYSTEM = 4, INI_ALL = 7 };

enum vorn_ini_stage : int {
    VORN_INI_STAGE_STARTUP = 1,
    VORN_INI_STAGE_SHUTDOWN = 2,
    VORN_INI_STAGE_ACTIVATE = 4,
    VORN_INI_STAGE_DEACTIVATE = 8,
    VORN_INI_STAGE_RUNTIME = 16,
    VORN_INI_STAGE_PERDIR_FILE = 32,
    VORN_INI_STAGE_IN_REQUEST = 0x3c,
};

enum vorn_ini_display : int { VORN_INI_DISPLAY_ORIG = 1, VORN_INI_DISPLAY_ACTIVE = 2 };

struct vorn_ini_entry;

// Answers −1 to refuse the value. A null value is handled as the empty text.
using vorn_ini_mh = int (*)(vorn_ini_entry* entry, vorn_string* value, void* mh_offset, void* mh_base, void* mh_extra,
                            int stage);
using vorn_ini_displayer = void (*)(vorn_ini_entry* entry, int type);

struct vorn_ini_entry_def {
    const char* name; // null ends the table
    vorn_ini_mh on_modify;
    void* mh_offset; // the standard handlers: offset of the field …
    void* mh_base;   // … in this record
    void* mh_extra;
    const char* value; // default; may be null
    vorn_ini_displayer displayer;
    uint32_t value_length;
    uint16_t name_length;
    uint8_t modifiable;
};

struct vorn_ini_entry {
    vorn_string* name;
    vorn_ini_mh on_modify;
    void* mh_offset;
    void* mh_base;
    void* mh_extra;
    vorn_string* value;
    vorn_string* orig_value;
    vorn_ini_displayer displayer;
    int32_t module_number;
    uint8_t modifiable;
    uint8_t orig_modifiable;
    uint8_t modified;
};

enum vorn_ini_parser_kind : int {
    VORN_INI_PARSER_ENTRY = 1,
    VORN_INI_PARSER_SECTION = 2,
    VORN_INI_PARSER_POP_ENTRY = 3,
};
enum vorn_ini_scanner_mode : int { INI_SCANNER_NORMAL = 0, INI_SCANNER_RAW = 1, INI_SCANNER_TYPED = 2 };

using vorn_ini_parser_cb = void (*)(vval* first, vval* second, vval* third, int kind, void* argument);
struct vorn_ini_parser_param {
    vorn_ini_parser_cb callback;
    void* argument;
};

extern "C" {

// The engine calls these as it starts and ends; vorn_ini_deactivate undoes a request's changes. None of them fails.
int vorn_ini_startup();
int vorn_ini_shutdown();
int vorn_ini_global_shutdown();
int vorn_ini_deactivate();
void vorn_ini_dtor(vorn_array* directives);

// Registers a module's directives and calls each one's handler with the configured value or the default. Names and
// defaults are copied. When a name is taken it fails silently and removes all the module's directives.
int vorn_register_ini_entries(const vorn_ini_entry_def* entries, int module_number);

// Removes the directives of a module.
void vorn_unregister_ini_entries(int module_number);

// These change a directive until the request ends; the value stays the caller's. They fail when the name is unknown,
// when the directive may not be changed from modify_type (a vorn_ini_permission, which force overrides), or when its
// handler refuses the value. Only the handler may report anything.
int vorn_alter_ini_entry(vorn_string* name, vorn_string* value, int modify_type, int stage);
int vorn_alter_ini_entry_ex(vorn_string* name, vorn_string* value, int modify_type, int stage, bool force);
int vorn_alter_ini_entry_chars(vorn_string* name, const char* value, size_t length, int modify_type, int stage);
int vorn_alter_ini_entry_chars_ex(vorn_string* name, const char* value, size_t length, int modify_type, int stage,
                                  bool force);

// Gives a directive back the value that it had before the request. It fails for the same reasons.
int vorn_restore_ini_entry(vorn_string* name, int stage);

// Sorts the registry by name, for listings.
void vorn_ini_sort_entries();

// Sets the function that prints the directive on the information page. It fails for an unknown name.
int vorn_ini_register_displayer(const char* name, uint32_t length, vorn_ini_displayer displayer);

// These read a directive as a number; with orig, as it was before the request changed it. They return 0 when it is
// unknown or has no value.
int64_t vorn_ini_long(const char* name, size_t length, int orig);
double vorn_ini_double(const char* name, size_t length, int orig);

// These return the borrowed text, which is valid until the directive changes, or null for an unknown name. A directive
// without a value gives the empty text, but null in vorn_ini_string_ex.
const char* vorn_ini_string(const char* name, size_t length, int orig);
const char* vorn_ini_string_ex(const char* name, size_t length, int orig, bool* exists);
vorn_string* vorn_ini_get_value(vorn_string* name);

// True for "true", "yes" and "on" in any case, and for a number other than 0. The value may be null.
bool vorn_ini_parse_bool(vorn_string* value);

// These print a directive as On or Off, as a colour, and as a limit where -1 is "Unlimited".
void vorn_ini_boolean_displayer_cb(vorn_ini_entry* entry, int type);
void vorn_ini_color_displayer_cb(vorn_ini_entry* entry, int type);
void display_link_numbers(vorn_ini_entry* entry, int type);

// The standard handlers store the value in the directive's field: a bool, an int64_t, a double, or a char* that borrows
// the directive's text. OnUpdateLongGEZero refuses negative numbers, OnUpdateStringUnempty the empty text.
#define VORN_INI_HANDLER(name)                                                                                         \
    int name(vorn_ini_entry* entry, vorn_string* value, void* mh_offset, void* mh_base, void* mh_extra, int stage)
VORN_INI_HANDLER(OnUpdateBool);
VORN_INI_HANDLER(OnUpdateLong);
VORN_INI_HANDLER(OnUpdateLongGEZero);
VORN_INI_HANDLER(OnUpdateReal);
VORN_INI_HANDLER(OnUpdateString);
VORN_INI_HANDLER(OnUpdateStringUnempty);

// These call the callback for each entry and section, with borrowed values; mode is a vorn_ini_scanner_mode. They fail
// when the file cannot be read, and after a report when the mode or the syntax is wrong; the entries before a syntax
// error have been delivered by then. A file that could be read is closed.
int vorn_parse_ini_file(vorn_file_handle* file, bool startup, int mode, vorn_ini_parser_cb callback, void* argument);
int vorn_parse_ini_string(const char* text, bool startup, int mode, vorn_ini_parser_cb callback, void* argument);
}

// These read the current value of a directive as their namesakes above do.
inline int64_t vorn_ini_long(std::string_view name) { return vorn_ini_long(name.data(), name.size(), false); }
inline double vorn_ini_double(std::string_view name) { return vorn_ini_double(name.data(), name.size(), false); }
inline const char* vorn_ini_string(std::string_view name) { return vorn_ini_string(name.data(), name.size(), false); }

// Changes a directive as ini_set() would. It returns false where vorn_alter_ini_entry fails.
bool vorn_ini_set(std::string_view name, std::string_view value);

// Rows of a directive table:
//   ini_field("user_agent", nullptr, INI_ALL, OnUpdateString, &settings, &basic_settings::user_agent)
constexpr vorn_ini_entry_def ini_entry(const char* name, const char* value, int permission,
                                       vorn_ini_mh on_modify = nullptr, void* mh_offset = nullptr,
                                       void* mh_base = nullptr, void* mh_extra = nullptr,
                                       vorn_ini_displayer displayer = nullptr) {
    return {name,
            on_modify,
            mh_offset,
            mh_base,
            mh_extra,
            value,
            displayer,
            value ? static_cast<uint32_t>(std::char_traits<char>::length(value)) : 0,
            static_cast<uint16_t>(std::char_traits<char>::length(name)),
            static_cast<uint8_t>(permission)};
}
// A directive whose handler writes into one field of a record. (Not constexpr: an offset becomes a pointer.)
template <class Record, class Field>
inline vorn_ini_entry_def ini_field(const char* name, const char* value, int permission, vorn_ini_mh on_modify,
                                    Record* record, Field Record::*field, vorn_ini_displayer displayer = nullptr) {
    auto offset = reinterpret_cast<char*>(&(record->*field)) - reinterpret_cast<char*>(record);
    return ini_entry(name, value, permission, on_modify, reinterpret_cast<void*>(offset), record, nullptr, displayer);
}
template <class Record>
inline vorn_ini_entry_def ini_bool(const char* name, const char* value, int permission, Record* record,
                                   bool Record::*field) {
    return ini_field(name, value, permission, OnUpdateBool, record, field, vorn_ini_boolean_displayer_cb);
}
inline constexpr vorn_ini_entry_def ini_table_end{};
