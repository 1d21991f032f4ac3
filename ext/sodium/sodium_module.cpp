// The module "sodium": its exception, its constants, and what its functions share.
#include "sodium_module.h"

#include "Vorn/objects/throwable.h"
#include "Vorn/objects/vorn_native_class.h"
#include "main/kiv.h"
#include "main/kiv_info.h"

// Stays null until kiv_sodium_module_startup declares the class. sodium_require throws through
// this pointer, so it must be set before the first function checks an argument.
vorn_class_entry* sodium_exception_ce;

namespace {

// Becomes true only after sodium_init has succeeded. kiv_sodium_start_library reads it to return
// early, and the shutdown reads it to learn whether there is a library to close.
bool library_started;

// The create handler of SodiumException. The parent's handler builds the object for the class that
// was asked for, and whatever trace it has by then loses its argument lists before the caller gets
// to see it. The exception therefore needs no further scrubbing where it is thrown.
vorn_object* kiv_sodium_exception_create(vorn_class_entry* ce) {
    vorn_object* exception = vorn_ce_exception->create_object(ce);
    kiv_sodium_scrub_trace(exception);
    return exception;
}

// Only compile-time values can stand here, as the table is constexpr; the versions that the
// library reports at run time have a table of their own in kiv_sodium_module_startup. The three
// KEYPAIRBYTES entries are sums of a secret and a public key, for example 64 + 32 = 96 bytes for
// signing. Whoever changes how a pair is laid out must keep them in step.
constexpr vorn_constant_entry constants[] = {
    {"SODIUM_CRYPTO_AEAD_AES256GCM_KEYBYTES", crypto_aead_aes256gcm_KEYBYTES},
    {"SODIUM_CRYPTO_AEAD_AES256GCM_NSECBYTES", crypto_aead_aes256gcm_NSECBYTES},
    {"SODIUM_CRYPTO_AEAD_AES256GCM_NPUBBYTES", crypto_aead_aes256gcm_NPUBBYTES},
    {"SODIUM_CRYPTO_AEAD_AES256GCM_ABYTES", crypto_aead_aes256gcm_ABYTES},
    {"SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_KEYBYTES", crypto_aead_chacha20poly1305_KEYBYTES},
    {"SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_NSECBYTES", crypto_aead_chacha20poly1305_NSECBYTES},
    {"SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_NPUBBYTES", crypto_aead_chacha20poly1305_NPUBBYTES},
    {"SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_ABYTES", crypto_aead_chacha20poly1305_ABYTES},
    {"SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_IETF_KEYBYTES", crypto_aead_chacha20poly1305_ietf_KEYBYTES},
    {"SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_IETF_NSECBYTES", crypto_aead_chacha20poly1305_ietf_NSECBYTES},
    {"SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_IETF_NPUBBYTES", crypto_aead_chacha20poly1305_ietf_NPUBBYTES},
    {"SODIUM_CRYPTO_AEAD_CHACHA20POLY1305_IETF_ABYTES", crypto_aead_chacha20poly1305_ietf_ABYTES},
    {"SODIUM_CRYPTO_AEAD_XCHACHA20POLY1305_IETF_KEYBYTES", crypto_aead_xchacha20poly1305_ietf_KEYBYTES},
    {"SODIUM_CRYPTO_AEAD_XCHACHA20POLY1305_IETF_NSECBYTES", crypto_aead_xchacha20poly1305_ietf_NSECBYTES},
    {"SODIUM_CRYPTO_AEAD_XCHACHA20POLY1305_IETF_NPUBBYTES", crypto_aead_xchacha20poly1305_ietf_NPUBBYTES},
    {"SODIUM_CRYPTO_AEAD_XCHACHA20POLY1305_IETF_ABYTES", crypto_aead_xchacha20poly1305_ietf_ABYTES},
    {"SODIUM_CRYPTO_AUTH_BYTES", crypto_auth_BYTES},
    {"SODIUM_CRYPTO_AUTH_KEYBYTES", crypto_auth_KEYBYTES},
    {"SODIUM_CRYPTO_BOX_SEALBYTES", crypto_box_SEALBYTES},
    {"SODIUM_CRYPTO_BOX_SECRETKEYBYTES", crypto_box_SECRETKEYBYTES},
    {"SODIUM_CRYPTO_BOX_PUBLICKEYBYTES", crypto_box_PUBLICKEYBYTES},
    {"SODIUM_CRYPTO_BOX_KEYPAIRBYTES", crypto_box_SECRETKEYBYTES + crypto_box_PUBLICKEYBYTES},
    {"SODIUM_CRYPTO_BOX_MACBYTES", crypto_box_MACBYTES},
    {"SODIUM_CRYPTO_BOX_NONCEBYTES", crypto_box_NONCEBYTES},
    {"SODIUM_CRYPTO_BOX_SEEDBYTES", crypto_box_SEEDBYTES},
    {"SODIUM_CRYPTO_KDF_BYTES_MIN", crypto_kdf_BYTES_MIN},
    {"SODIUM_CRYPTO_KDF_BYTES_MAX", crypto_kdf_BYTES_MAX},
    {"SODIUM_CRYPTO_KDF_CONTEXTBYTES", crypto_kdf_CONTEXTBYTES},
    {"SODIUM_CRYPTO_KDF_KEYBYTES", crypto_kdf_KEYBYTES},
    {"SODIUM_CRYPTO_KX_SEEDBYTES", crypto_kx_SEEDBYTES},
    {"SODIUM_CRYPTO_KX_SESSIONKEYBYTES", crypto_kx_SESSIONKEYBYTES},
    {"SODIUM_CRYPTO_KX_PUBLICKEYBYTES", crypto_kx_PUBLICKEYBYTES},
    {"SODIUM_CRYPTO_KX_SECRETKEYBYTES", crypto_kx_SECRETKEYBYTES},
    {"SODIUM_CRYPTO_KX_KEYPAIRBYTES", crypto_kx_SECRETKEYBYTES + crypto_kx_PUBLICKEYBYTES},
    {"SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_ABYTES", crypto_secretstream_xchacha20poly1305_ABYTES},
    {"SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_HEADERBYTES", crypto_secretstream_xchacha20poly1305_HEADERBYTES},
    {"SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_KEYBYTES", crypto_secretstream_xchacha20poly1305_KEYBYTES},
    {"SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_MESSAGEBYTES_MAX",
     crypto_secretstream_xchacha20poly1305_MESSAGEBYTES_MAX},
    {"SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_TAG_MESSAGE", crypto_secretstream_xchacha20poly1305_TAG_MESSAGE},
    {"SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_TAG_PUSH", crypto_secretstream_xchacha20poly1305_TAG_PUSH},
    {"SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_TAG_REKEY", crypto_secretstream_xchacha20poly1305_TAG_REKEY},
    {"SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_TAG_FINAL", crypto_secretstream_xchacha20poly1305_TAG_FINAL},
    {"SODIUM_CRYPTO_GENERICHASH_BYTES", crypto_generichash_BYTES},
    {"SODIUM_CRYPTO_GENERICHASH_BYTES_MIN", crypto_generichash_BYTES_MIN},
    {"SODIUM_CRYPTO_GENERICHASH_BYTES_MAX", crypto_generichash_BYTES_MAX},
    {"SODIUM_CRYPTO_GENERICHASH_KEYBYTES", crypto_generichash_KEYBYTES},
    {"SODIUM_CRYPTO_GENERICHASH_KEYBYTES_MIN", crypto_generichash_KEYBYTES_MIN},
    {"SODIUM_CRYPTO_GENERICHASH_KEYBYTES_MAX", crypto_generichash_KEYBYTES_MAX},
    {"SODIUM_CRYPTO_PWHASH_ALG_ARGON2I13", crypto_pwhash_ALG_ARGON2I13},
    {"SODIUM_CRYPTO_PWHASH_ALG_ARGON2ID13", crypto_pwhash_ALG_ARGON2ID13},
    {"SODIUM_CRYPTO_PWHASH_ALG_DEFAULT", crypto_pwhash_ALG_DEFAULT},
    {"SODIUM_CRYPTO_PWHASH_SALTBYTES", crypto_pwhash_SALTBYTES},
    {"SODIUM_CRYPTO_PWHASH_STRPREFIX", crypto_pwhash_STRPREFIX},
    {"SODIUM_CRYPTO_PWHASH_OPSLIMIT_INTERACTIVE", crypto_pwhash_OPSLIMIT_INTERACTIVE},
    {"SODIUM_CRYPTO_PWHASH_MEMLIMIT_INTERACTIVE", crypto_pwhash_MEMLIMIT_INTERACTIVE},
    {"SODIUM_CRYPTO_PWHASH_OPSLIMIT_MODERATE", crypto_pwhash_OPSLIMIT_MODERATE},
    {"SODIUM_CRYPTO_PWHASH_MEMLIMIT_MODERATE", crypto_pwhash_MEMLIMIT_MODERATE},
    {"SODIUM_CRYPTO_PWHASH_OPSLIMIT_SENSITIVE", crypto_pwhash_OPSLIMIT_SENSITIVE},
    {"SODIUM_CRYPTO_PWHASH_MEMLIMIT_SENSITIVE", crypto_pwhash_MEMLIMIT_SENSITIVE},
    {"SODIUM_CRYPTO_PWHASH_SCRYPTSALSA208SHA256_SALTBYTES", crypto_pwhash_scryptsalsa208sha256_SALTBYTES},
    {"SODIUM_CRYPTO_PWHASH_SCRYPTSALSA208SHA256_STRPREFIX", crypto_pwhash_scryptsalsa208sha256_STRPREFIX},
    {"SODIUM_CRYPTO_PWHASH_SCRYPTSALSA208SHA256_OPSLIMIT_INTERACTIVE",
     crypto_pwhash_scryptsalsa208sha256_OPSLIMIT_INTERACTIVE},
    {"SODIUM_CRYPTO_PWHASH_SCRYPTSALSA208SHA256_MEMLIMIT_INTERACTIVE",
     crypto_pwhash_scryptsalsa208sha256_MEMLIMIT_INTERACTIVE},
    {"SODIUM_CRYPTO_PWHASH_SCRYPTSALSA208SHA256_OPSLIMIT_SENSITIVE",
     crypto_pwhash_scryptsalsa208sha256_OPSLIMIT_SENSITIVE},
    {"SODIUM_CRYPTO_PWHASH_SCRYPTSALSA208SHA256_MEMLIMIT_SENSITIVE",
     crypto_pwhash_scryptsalsa208sha256_MEMLIMIT_SENSITIVE},
    {"SODIUM_CRYPTO_SCALARMULT_BYTES", crypto_scalarmult_BYTES},
    {"SODIUM_CRYPTO_SCALARMULT_SCALARBYTES", crypto_scalarmult_SCALARBYTES},
    {"SODIUM_CRYPTO_SHORTHASH_BYTES", crypto_shorthash_BYTES},
    {"SODIUM_CRYPTO_SHORTHASH_KEYBYTES", crypto_shorthash_KEYBYTES},
    {"SODIUM_CRYPTO_SECRETBOX_KEYBYTES", crypto_secretbox_KEYBYTES},
    {"SODIUM_CRYPTO_SECRETBOX_MACBYTES", crypto_secretbox_MACBYTES},
    {"SODIUM_CRYPTO_SECRETBOX_NONCEBYTES", crypto_secretbox_NONCEBYTES},
    {"SODIUM_CRYPTO_SIGN_BYTES", crypto_sign_BYTES},
    {"SODIUM_CRYPTO_SIGN_SEEDBYTES", crypto_sign_SEEDBYTES},
    {"SODIUM_CRYPTO_SIGN_PUBLICKEYBYTES", crypto_sign_PUBLICKEYBYTES},
    {"SODIUM_CRYPTO_SIGN_SECRETKEYBYTES", crypto_sign_SECRETKEYBYTES},
    {"SODIUM_CRYPTO_SIGN_KEYPAIRBYTES", crypto_sign_SECRETKEYBYTES + crypto_sign_PUBLICKEYBYTES},
    {"SODIUM_CRYPTO_STREAM_NONCEBYTES", crypto_stream_NONCEBYTES},
    {"SODIUM_CRYPTO_STREAM_KEYBYTES", crypto_stream_KEYBYTES},
    {"SODIUM_BASE64_VARIANT_ORIGINAL", sodium_base64_VARIANT_ORIGINAL},
    {"SODIUM_BASE64_VARIANT_ORIGINAL_NO_PADDING", sodium_base64_VARIANT_ORIGINAL_NO_PADDING},
    {"SODIUM_BASE64_VARIANT_URLSAFE", sodium_base64_VARIANT_URLSAFE},
    {"SODIUM_BASE64_VARIANT_URLSAFE_NO_PADDING", sodium_base64_VARIANT_URLSAFE_NO_PADDING},
};

// Does only what needs no started library: it registers functions, the exception class and
// constants. sodium_init waits for the first call of a sodium function.
int kiv_sodium_module_startup(int type, int module_number) {
    // The fourth table, kiv_sodium_utilities, is missing here because the module entry at the end
    // already names it. Listing it in both places would register the same names twice.
    for (const vorn_function_entry* functions : {kiv_sodium_keys, kiv_sodium_ciphers, kiv_sodium_hashes})
        vorn_register_functions(nullptr, functions, nullptr, type);
    sodium_exception_ce = vorn_declare_class({.name = "SodiumException", .parent = vorn_ce_exception});
    // The handler can be set only once the class exists, and it must be in place before any
    // SodiumException is made, or that exception would keep the arguments in its trace.
    sodium_exception_ce->create_object = kiv_sodium_exception_create;
    // These come from calls into the linked library, so they can't be in the constexpr table.
    // libsodium answers them without sodium_init.
    const vorn_constant_entry versions[] = {
        {"SODIUM_LIBRARY_VERSION", sodium_version_string()},
        {"SODIUM_LIBRARY_MAJOR_VERSION", sodium_library_version_major()},
        {"SODIUM_LIBRARY_MINOR_VERSION", sodium_library_version_minor()},
    };
    vorn_register_constants(versions, module_number);
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

int kiv_sodium_module_shutdown(int, int) {
    // When no sodium function was called, sodium_init never ran and there is nothing to close.
    if (library_started) randombytes_close();
    return SUCCESS;
}

void kiv_sodium_module_info(vorn_module_entry*) {
    kiv_info_print_table_start();
    kiv_info_print_table_header(2, "sodium support", "enabled");
    // The first row is fixed when the module is built, the next one is asked of the library that
    // is loaded. The two can differ where libsodium is linked dynamically.
    kiv_info_print_table_row(2, "libsodium headers version", SODIUM_VERSION_STRING);
    kiv_info_print_table_row(2, "libsodium library version", sodium_version_string());
    kiv_info_print_table_end();
}

} // namespace

// Starting asks the processor what it can do and the kernel for random bytes. Most requests need neither.
void kiv_sodium_start_library() {
    if (library_started) return;
    // sodium_init gives 0 for success, 1 when the library was started before, and -1 for failure.
    // Only the negative result is fatal, so code elsewhere in the process may have started it
    // first.
    if (sodium_init() < 0) vorn_error_noreturn(E_ERROR, "sodium_init()");
    // Set last: after a failure the line above doesn't return, and the flag stays false.
    library_started = true;
}

// Builds a changed copy of the trace and puts it in place of the old one, so that anything else
// holding the old array doesn't see it change. Each call keeps its other entries; only what is
// under "args" becomes an empty array.
void kiv_sodium_scrub_trace(vorn_object* exception) {
    vval* trace = throwable_value(exception, THROWABLE_TRACE);
    // An exception whose trace is no array has no argument lists to empty, so it is left as it is.
    if (!trace->is_array()) return;
    vval scrubbed = vorn_array_value(vorn_array_dup(trace->arr));
    for (vorn_hash_bucket& call : vorn_each(scrubbed.arr)) {
        // The key is looked up first so that a call recorded without "args" doesn't gain an empty
        // one.
        if (!call.val.is_array() || !vorn_hash_str_find(call.val.arr, "args")) continue;
        vval none = vorn_empty_array_value();
        // Duplicating the outer array doesn't make the inner ones private. Without this step the
        // update below could write into an array that the old trace still uses.
        vval_separate(&call.val);
        vorn_hash_str_update(call.val.arr, "args", &none);
    }
    // Stored after the loop, so the exception holds either the old trace or one in which every
    // call has been dealt with.
    throwable_set(exception, THROWABLE_TRACE, &scrubbed);
}

// For exceptions that come from reading the arguments, which sodium_args reports. They needn't be
// SodiumExceptions, so the create handler above may not have seen them.
void kiv_sodium_scrub_pending_trace() {
    if (executor_globals.exception) kiv_sodium_scrub_trace(executor_globals.exception);
}

// Throwing doesn't leave the function: control comes back here and goes on in the caller. The
// caller must therefore test the result and stop, which is why the checks are chained with && and
// later ones are skipped after the first failure.
bool sodium_require(bool condition, const char* message) {
    if (!condition) vorn_throw_exception(sodium_exception_ce, message, 0);
    return condition;
}

// The allocation computes length * 1 + 0 with a check for overflow. Only the closing NUL is
// written here, so the caller has to fill the bytes before a script can see them, or release the
// string as sodium_return_verified does. The room for that NUL is also what lets the hex and
// base64 encoders write their own.
unsigned char* sodium_new_bytes(vval* cell, size_t length) {
    vorn_string* text = vorn_string_safe_alloc(length, 1, 0);
    text->bytes[length] = 0;
    cell->set_new_string(text);
    return bytes_of(text);
}

// The length must not be greater than the present one, and the string must have no other holder,
// since it is changed in place. The memory isn't given back: a string made for 5 bytes and cut to
// 3 keeps its allocation.
void sodium_cut(vval* cell, size_t length) {
    cell->str->len = length;
    cell->str->bytes[length] = 0;
}

// The first value gets index 0 and the second index 1. No further hold is taken on either, so the
// caller must not release them afterwards.
void sodium_return_pair(vval* return_value, vval first, vval second) {
    array_init(return_value);
    add_next_index_vval(return_value, &first);
    add_next_index_vval(return_value, &second);
}

vorn_string* kiv_sodium_separate_string(vval* variable, const char* message) {
    if (!sodium_require(variable->is_string(), message)) return nullptr;
    // A string that isn't counted has no number to tell how many use it, so it is copied as if it
    // were shared. With a count of 2 the variable gets its own copy and the other holder keeps the
    // old bytes; with 1 nothing is copied.
    if (!variable->is_counted() || variable->str->gc.refcount > 1) {
        // A new string even for a single letter: vorn_text_value would give the one that the whole process shares.
        vval copy = vorn_string_value(vorn_string_init(vorn_view(variable->str)));
        vval_replace(variable, &copy);
    }
    // The callers change the bytes right after this, and a hash remembered from the old bytes
    // would then be wrong. The string is read from the variable again because the replacement
    // above may have changed it.
    vorn_string_forget_hash(variable->str);
    return variable->str;
}

// Null means that an exception is already pending. When the first check fails, the test of state
// skips the second, so only one exception is thrown. A pointer that is returned lives as long as
// the variable keeps this string.
unsigned char* sodium_state_in(vval* variable, size_t length) {
    vorn_string* state = kiv_sodium_separate_string(variable, "a reference to a state is required");
    return state && sodium_require(state->len == length, "incorrect state length") ? bytes_of(state) : nullptr;
}

extern "C" {
// Names only the functions of utilities.cpp; the startup adds the other tables.
vorn_module_entry sodium_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "sodium",
    .functions = kiv_sodium_utilities,
    .module_startup = kiv_sodium_module_startup,
    .module_shutdown = kiv_sodium_module_shutdown,
    .info = kiv_sodium_module_info,
    .version = KIV_VERSION,
    .build_id = VORN_BUILD_ID,
};
}
