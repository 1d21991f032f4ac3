// The hash module as the rest of the program sees it: the registry of algorithms, digests in one call, the contexts
// that scripts hold. kiv_hash.h has the algorithms themselves, which need nothing of the engine.
#pragma once

#include "Vorn/runtime/vorn_api.h"
#include "kiv_hash.h"

struct kiv_stream;
struct kiv_stream_context;

inline constexpr int64_t HASH_HMAC = 1; // option of hash_init

// An object of the class HashContext.
struct kiv_hashctx {
    const kiv_hash_ops* ops; // null until hash_init sets it
    void* context;           // null: spent
    int64_t options;         // as given to hash_init
    unsigned char* key;      // of an HMAC, see kiv_hash_hmac_start; else null

    void release();
    void copy_from(const kiv_hashctx& other);
    vorn_object std;
};

extern "C" {

extern vorn_array kiv_hash_algo_registry; // lower-case name → kiv_hash_ops*, in the order in which scripts see them
extern vorn_class_entry* kiv_hashcontext_ce;

// The record must live as long as the process. A name that is taken keeps its record.
void kiv_hash_register_algo(const char* name, const kiv_hash_ops* ops);
// In any case of letters; null when there is none.
const kiv_hash_ops* kiv_hash_fetch_ops(const char* name, size_t length);
}

// Running an algorithm: kiv_hash_open, perhaps kiv_hash_hmac_start, any input, kiv_hash_finish.

// Returns a new context in its start state, in request memory that kiv_hash_finish frees.
void* kiv_hash_open(const kiv_hash_ops* ops);

// Makes the context that of an HMAC, which is a hash within a hash. Gives back a block made of the key, which the outer
// one needs as well; kiv_hash_finish sees to that and frees it.
unsigned char* kiv_hash_hmac_start(const kiv_hash_ops* ops, void* context, std::string_view key);
void kiv_hash_hmac_start_outer(const kiv_hash_ops* ops, void* context, unsigned char* key);

// Feeds at most `limit` bytes of a stream and returns how many there were. Script code that the stream runs may set
// *context to null, which ends it.
size_t kiv_hash_feed_stream(const kiv_hash_ops* ops, void* const* context, kiv_stream* stream, size_t limit);

// Writes the digest, or the HMAC if there is a key; wipes and frees context and key.
void kiv_hash_finish(const kiv_hash_ops* ops, void* context, unsigned char* key, unsigned char* digest);

// Frees request memory that has held a secret, after overwriting it.
void kiv_hash_wipe_and_free(void* block, size_t size);

// Finishes as above, and returns the digest in binary or as hexadecimal text. The string is the caller's.
vorn_string* kiv_hash_finish_as_string(const kiv_hash_ops* ops, void* context, unsigned char* key, bool binary);

// All of it at once, for a text. With a key it is the HMAC.
void kiv_hash_text(vval* result, const kiv_hash_ops* ops, std::string_view text, const vorn_string* key, bool binary);
// The same for a file. False when it can't be opened or read to its end, which the stream reports.
void kiv_hash_file(vval* result, const kiv_hash_ops* ops, const char* path, kiv_stream_context* stream_context,
                   const vorn_string* key, bool binary);

enum class kiv_hash_of { TEXT, FILE };
// hash(algorithm, text [, binary]) and hash_hmac(algorithm, text, key [, binary]), also for files; `binary` is what
// counts when the script doesn't say.
void kiv_hash_digest_call(vorn_execute_data* frame, vval* return_value, kiv_hash_of source, bool binary);
void kiv_hash_hmac_call(vorn_execute_data* frame, vval* return_value, kiv_hash_of source, bool binary);

// The algorithm that a script named, or null after a warning.
const kiv_hash_ops* kiv_hash_named(std::string_view name);
const kiv_hash_ops* kiv_hash_named_for_hmac(std::string_view name); // no mere checksum either

// The module calls these as it starts.
void kiv_hash_register_context_class();
void kiv_hash_register_mhash_constants(int module_number);

// The handlers of the script functions of the same names, for the module's table.
void fn_hash_init(vorn_execute_data* frame, vval* return_value);
void fn_hash_update(vorn_execute_data* frame, vval* return_value);
void fn_hash_update_stream(vorn_execute_data* frame, vval* return_value);
void fn_hash_update_file(vorn_execute_data* frame, vval* return_value);
void fn_hash_final(vorn_execute_data* frame, vval* return_value);
void fn_hash_copy(vorn_execute_data* frame, vval* return_value);
void fn_hash_pbkdf2(vorn_execute_data* frame, vval* return_value);
void fn_hash_hkdf(vorn_execute_data* frame, vval* return_value);
void fn_mhash(vorn_execute_data* frame, vval* return_value);
void fn_mhash_count(vorn_execute_data* frame, vval* return_value);
void fn_mhash_get_hash_name(vorn_execute_data* frame, vval* return_value);
void fn_mhash_get_block_size(vorn_execute_data* frame, vval* return_value);
void fn_mhash_keygen_s2k(vorn_execute_data* frame, vval* return_value);
