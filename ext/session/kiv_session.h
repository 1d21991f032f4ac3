// Sessions as other modules see them: the state of the request's session, and the registries of ways to store and to
// encode one. Results are SUCCESS or FAILURE unless a comment says otherwise.
#pragma once

#include "Vorn/runtime/vorn_api.h"

struct kiv_unserialize_data;
struct ks_upload_progress;

enum kiv_session_status : int32_t {
    KIV_SESSION_DISABLED = 0, // there is no usable save handler or serializer
    KIV_SESSION_NONE = 1,
    KIV_SESSION_ACTIVE = 2,
};

// A save handler. Each operation gets the address of a pointer that is the handler's own from open to close. Strings
// that are passed stay the caller's; those that come back are the caller's, too. A warning can run script code that
// closes the session, so a handler reports last and doesn't use its data afterwards.
struct ks_module {
    const char* name;
    int (*open)(void** data, const char* save_path, const char* session_name);
    int (*close)(void** data);
    int (*read)(void** data, vorn_string* id, vorn_string** text, int64_t max_lifetime); // empty when nothing is stored
    int (*write)(void** data, vorn_string* id, vorn_string* text, int64_t max_lifetime);
    int (*destroy)(void** data, vorn_string* id);
    int64_t (*gc)(void** data, int64_t max_lifetime, int64_t* removed); // the count, or -1
    vorn_string* (*create_sid)(void** data);                            // null when it fails
    int (*validate_sid)(void** data, vorn_string* id);                  // succeeds when the store knows the id
    int (*update_timestamp)(void** data, vorn_string* id, vorn_string* text, int64_t max_lifetime);
};

// A format of the stored text. Both operations work on the session array.
struct ks_serializer {
    const char* name;
    vorn_string* (*encode)(); // null when there is nothing to store, or the variables can't be written
    int (*decode)(const char* bytes, size_t length);
};

// The places of a script's own save handler in user_callables.
enum ks_user_callable : int {
    KS_OPEN,
    KS_CLOSE,
    KS_READ,
    KS_WRITE,
    KS_DESTROY,
    KS_GC,
    KS_CREATE_SID,
    KS_VALIDATE_SID,
    KS_UPDATE_TIMESTAMP,
    KS_USER_CALLABLE_COUNT,
};

// The first variables of a session: their number, and a hash over their names in turn.
struct ks_first_names {
    uint64_t hash;
    uint32_t count;
    bool operator==(const ks_first_names&) const = default;
};

// Fields without a comment hold the directive of their name.
struct kiv_session_globals {
    char* save_path;
    char* session_name;
    vorn_string* id; // null: there is none yet
    char* referer_check;
    char* cache_limiter;
    int64_t cookie_lifetime;
    char* cookie_path;
    char* cookie_domain;
    bool cookie_secure;
    bool cookie_httponly;
    char* cookie_samesite;
    const ks_module* handler;          // null: the directive names none
    const ks_module* previous_handler; // the one before the last switch, to which SessionHandler forwards
    void* handler_data;
    int32_t status; // kiv_session_status
    int64_t gc_probability;
    int64_t gc_divisor;
    int64_t gc_maxlifetime;
    int32_t module_number;
    int64_t cache_expire;
    vval user_callables[KS_USER_CALLABLE_COUNT]; // undefined where the script gave none
    int32_t user_handler_open;                   // the script's open has run, and its close hasn't
    int32_t parent_open;                         // the same for the methods of SessionHandler
    const ks_serializer* serializer;             // null: the directive names none
    vval session_array;                          // the reference that _SESSION is bound to, or undefined
    bool auto_start;
    bool use_cookies;
    bool use_only_cookies;
    uint8_t use_trans_sid;
    int64_t sid_length;
    int64_t sid_bits_per_character;
    int32_t cookie_pending;              // the session's cookie is still to be sent
    int32_t sid_constant_wanted;         // SID holds the name and the id, and not the empty string
    ks_upload_progress* upload_progress; // null unless a form with files is being read
    bool upload_progress_enabled;
    bool upload_progress_cleanup;
    char* upload_progress_prefix;
    char* upload_progress_name;
    int64_t upload_progress_freq; // bytes, or a percentage with a minus sign
    double upload_progress_min_freq;
    bool use_strict_mode;
    bool lazy_write;
    bool in_handler_call;        // one of user_callables is running
    bool handler_switch_allowed; // the directive accepts "user"
    vorn_string* read_data;      // under lazy write, the text that the session started with
    const ks_module* data_owner; // who made handler_data: under "user" that is the previous handler
    bool may_be_written;         // the stored text was read to its end, and no handler has been left by a long jump
    bool save_path_is_confined;  // the save path was set under open_basedir, which is asked again at every open
    bool id_changes;             // the handler destroys what has the old id, and the session goes on with a new one
    ks_first_names read_names;   // of the variables that were there when the session was read
    uint64_t left_ids[4];        // ks_hash_of_id for ids that are kept for others only: the first ones and the last
};

extern "C" {

extern kiv_session_globals ks_globals;
extern vorn_class_entry* kiv_session_iface_entry;
extern vorn_class_entry* kiv_session_id_iface_entry;
extern vorn_class_entry* kiv_session_update_timestamp_iface_entry;
extern vorn_class_entry* kiv_session_class_entry;

// These add a save handler or a format, and return FAILURE when the registry, which has room for 32, is full. The
// records and names must last as long as the process.
int kiv_session_register_module(const ks_module* module);
int kiv_session_register_serializer(const char* name, vorn_string* (*encode)(), int (*decode)(const char*, size_t));

// These return the registered record of this name in any case, or null when there is none.
const ks_module* _kiv_find_ks_module(const char* name);
const ks_serializer* _kiv_find_ks_serializer(const char* name);

// Finds or makes the id, reads the stored data and sends the headers; a script's save handler may run. It returns
// FAILURE when a session is active already or one of these steps fails.
int kiv_session_start();
// Ends the active session, with or without storing it. It fails only when none is active; a failed write is a warning.
int kiv_session_flush(int write);

// Ends the active session and has the handler delete its data. It returns FAILURE when none is active or the handler
// fails.
int kiv_session_destroy();

// The element stays the array's. Null when it is absent, or when there is no session array.
vval* kiv_get_session_var(vorn_string* name);
// Takes the value over, and gives the element or null. The state isn't used.
vval* kiv_set_session_var(vorn_string* name, vval* value, kiv_unserialize_data** state);
// Adds the name with null, unless it is there.
void kiv_add_session_var(vorn_string* name);

// Operations for handlers that have no way of their own. The first gives a random id, or null with an exception
// pending; the other two do nothing and succeed.
vorn_string* kiv_session_create_id(void** data);
int kiv_session_validate_sid(void** data, vorn_string* id);
int kiv_session_update_timestamp(void** data, vorn_string* id, vorn_string* text, int64_t max_lifetime);

// Succeeds for 1 to 256 letters, digits, commas and hyphens.
int kiv_session_valid_key(const char* key);
// Makes the id known: by the cookie, by the constant SID and to the URL rewriter.
int kiv_session_reset_id();
// When the id travels in URLs, gives the URL with it, in request memory that the caller frees. Else it sets nothing.
void session_adapt_url(const char* url, size_t length, char** new_url, size_t* new_length);
}
