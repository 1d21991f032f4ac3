// The module's record, its registry of algorithms, and the functions that hash in one call.
#include <openssl/crypto.h>

#include "Vorn/base/vorn_format.h"
#include "Vorn/runtime/vorn_constants.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/script/info.h"
#include "hash_module.h"
#include "main/kiv.h"

// Maps lower-case algorithm names to their operations. It is usable from hash_module_startup until
// hash_module_shutdown.
vorn_array kiv_hash_algo_registry;

// Lower-casing the name here and again in kiv_hash_fetch_ops makes look-ups ignore case: a name
// registered as "ABC" is found as "abc" or "Abc". The registry holds the pointer to `ops`, so that
// record must outlive it.
void kiv_hash_register_algo(const char* name, const kiv_hash_ops* ops) {
    size_t length = std::strlen(name);
    char* lower = vorn_str_tolower_dup(name, length);
    vorn_hash_add_ptr(&kiv_hash_algo_registry, vorn_string_init_interned(lower, length, true),
                      const_cast<kiv_hash_ops*>(ops));
    _efree(lower);
}

// Gives null for an unknown name and stays silent about it, which leaves the caller to decide
// whether to warn. The temporary copy is freed on both outcomes.
const kiv_hash_ops* kiv_hash_fetch_ops(const char* name, size_t length) {
    char* lower = vorn_str_tolower_dup(name, length);
    auto* ops = vorn_hash_str_find_ptr<const kiv_hash_ops>(&kiv_hash_algo_registry, {lower, length});
    _efree(lower);
    return ops;
}

const kiv_hash_ops* kiv_hash_named(std::string_view name) {
    const kiv_hash_ops* ops = kiv_hash_fetch_ops(name.data(), name.size());
    // The view's length is not passed to the message, so `name` must view text that ends in a null
    // byte.
    if (!ops) kiv_warn("Unknown hashing algorithm: %s", name.data());
    return ops;
}

const kiv_hash_ops* kiv_hash_named_for_hmac(std::string_view name) {
    const kiv_hash_ops* ops = kiv_hash_named(name);
    // An unknown name has already been reported by kiv_hash_named, so its null goes through
    // without a second warning. A known algorithm whose `crypto` flag is unset gets its own
    // message and also ends as null.
    if (!ops || ops->crypto) return ops;
    kiv_warn("Non-cryptographic hashing algorithm: %s", name.data());
    return nullptr;
}

// Hashes what a script gave: a text, or the file of that name.
static void hash_argument(vval* result, const kiv_hash_ops* ops, kiv_hash_of source, const vorn_string* argument,
                          const vorn_string* key, bool binary) {
    // Null means that the look-up has already warned, so the script just gets false.
    if (!ops) return result->set_false();
    if (source == kiv_hash_of::TEXT) return kiv_hash_text(result, ops, vorn_view(argument), key, binary);
    // Script strings may contain null bytes, but the file is opened by a C string that would end
    // at the first one. A name made of "a.txt", a null byte and ".png" has length 10 while strlen
    // gives 5, so it is refused. Text input returned earlier and may contain such bytes.
    if (std::strlen(argument->bytes) != argument->len) {
        kiv_warn("Invalid path");
        return result->set_false();
    }
    kiv_hash_file(result, ops, argument->bytes, file_globals.default_context, key, binary);
}

// `binary` arrives as the default for the optional last argument and read_args replaces it when
// the script passes one. If the arguments cannot be read, the function returns without touching
// return_value.
void kiv_hash_digest_call(vorn_execute_data* frame, vval* return_value, kiv_hash_of source, bool binary) {
    std::string_view algorithm;
    vorn_string* argument;
    if (!read_args(frame, algorithm, argument, OPTIONAL, binary)) return;
    hash_argument(return_value, kiv_hash_named(algorithm), source, argument, nullptr, binary);
}

// Differs from kiv_hash_digest_call in reading a key after the data and in using the look-up that
// refuses non-cryptographic algorithms. The order of the variables in read_args has to match the
// parameter order in the function table.
void kiv_hash_hmac_call(vorn_execute_data* frame, vval* return_value, kiv_hash_of source, bool binary) {
    std::string_view algorithm;
    vorn_string *argument, *key;
    if (!read_args(frame, algorithm, argument, key, OPTIONAL, binary)) return;
    hash_argument(return_value, kiv_hash_named_for_hmac(algorithm), source, argument, key, binary);
}

namespace {

using hash_call = void(vorn_execute_data*, vval*, kiv_hash_of, bool);
// The template arguments fix the call and the source at compile time, so each pairing becomes a
// plain function with the two parameters that the function table expects. Four entries of the
// table are made this way, all with raw output off by default.
template <hash_call call, kiv_hash_of source> void fn_hash(vorn_execute_data* frame, vval* return_value) {
    call(frame, return_value, source, false);
}

template <bool for_hmac> void fn_algos(vorn_execute_data*, vval* return_value) {
    // The size is that of the whole registry, an upper limit for the HMAC list, which leaves out
    // algorithms without the `crypto` flag.
    array_init(return_value, vorn_hash_num_elements(&kiv_hash_algo_registry));
    for (vorn_hash_bucket& b : vorn_each(&kiv_hash_algo_registry)) {
        if (!for_hmac || static_cast<const kiv_hash_ops*>(b.val.ptr)->crypto) add_next_index_str(return_value, b.key);
    }
}

// The time that the comparison takes depends on the length alone.
void fn_hash_equals(vorn_execute_data* frame, vval* return_value) {
    // Read as raw values, so that a number or null reaches the type check below as it is and is
    // not taken as text.
    vval *known, *user;
    if (!read_args(frame, known, user)) return;
    // Set before the checks, so a wrong type or a difference in length ends as false without
    // further code.
    return_value->set_false();
    auto is_text = [](const vval* value, const char* name) {
        if (value->is_string()) return true;
        kiv_warn("Expected %s to be a string, %s given", name, vorn_vval_type_name(value));
        return false;
    };
    // The known string is checked first. If it is not a string, the second check is skipped and
    // just one warning appears.
    if (!is_text(known, "known_string") || !is_text(user, "user_string")) return;
    // CRYPTO_memcmp reads the same number of bytes from both sides, so the lengths must be equal
    // before it runs.
    if (known->str->len == user->str->len)
        return_value->set_bool(CRYPTO_memcmp(known->str->bytes, user->str->bytes, known->str->len) == 0);
}

int hash_module_startup(int, int module_number) {
    // The table must exist before the loop, because kiv_hash_register_algo inserts into it.
    vorn_hash_init(&kiv_hash_algo_registry, 35, nullptr, true);
    for (size_t i = 0; i < kiv_hash_algorithm_count; ++i)
        kiv_hash_register_algo(kiv_hash_algorithms[i].name, kiv_hash_algorithms[i].ops);
    static constexpr vorn_constant_entry constants[] = {{"HASH_HMAC", HASH_HMAC}};
    vorn_register_constants(constants, module_number);
    kiv_hash_register_context_class();
    kiv_hash_register_mhash_constants(module_number);
    return SUCCESS;
}

int hash_module_shutdown(int, int) {
    vorn_hash_destroy(&kiv_hash_algo_registry);
    return SUCCESS;
}

void hash_module_info(vorn_module_entry*) {
    // Starts as an empty string, so a registry without entries still prints a valid row.
    char engines[2048] = "";
    char* end = engines;
    // Each name is written where the last one ended, and the space passed on shrinks with it: a
    // first name of three letters and its blank take 4 of the 2048 bytes and leave 2044.
    for (vorn_hash_bucket& b : vorn_each(&kiv_hash_algo_registry))
        end += qz_kiv_slprintf(end, static_cast<size_t>(std::end(engines) - end), "%s ", b.key->bytes);
    kiv_info_print_table_start();
    kiv_info_print_table_row(2, "hash support", "enabled");
    kiv_info_print_table_row(2, "Hashing Engines", engines);
    kiv_info_print_table_end();
    kiv_info_print_table_start();
    kiv_info_print_table_row(2, "MHASH support", "Enabled");
    kiv_info_print_table_row(2, "MHASH API Version", "Emulated Support");
    kiv_info_print_table_end();
}

// A parameter followed by "=" is optional. The module record below receives this table without a
// length, so function_table_end has to stay the last entry.
constexpr vorn_function_entry functions[] = {
    function<"hash($algo, $data, $raw_output=)">(fn_hash<kiv_hash_digest_call, kiv_hash_of::TEXT>),
    function<"hash_file($algo, $filename, $raw_output=)">(fn_hash<kiv_hash_digest_call, kiv_hash_of::FILE>),
    function<"hash_hmac($algo, $data, $key, $raw_output=)">(fn_hash<kiv_hash_hmac_call, kiv_hash_of::TEXT>),
    function<"hash_hmac_file($algo, $filename, $key, $raw_output=)">(fn_hash<kiv_hash_hmac_call, kiv_hash_of::FILE>),
    function<"hash_init($algo, $options=, $key=)">(fn_hash_init),
    function<"hash_update($context, $data)">(fn_hash_update),
    function<"hash_update_stream($context, $handle, $length=)">(fn_hash_update_stream),
    function<"hash_update_file($context, $filename, $stream_context=)">(fn_hash_update_file),
    function<"hash_final($context, $raw_output=)">(fn_hash_final),
    function<"hash_copy($context)">(fn_hash_copy),
    function<"hash_algos()">(fn_algos<false>),
    function<"hash_hmac_algos()">(fn_algos<true>),
    function<"hash_pbkdf2($algo, $password, $salt, $iterations, $length=, $raw_output=)">(fn_hash_pbkdf2),
    function<"hash_equals($known_string, $user_string)">(fn_hash_equals),
    function<"hash_hkdf($algo, $ikm, $length=, $string=, $salt=)">(fn_hash_hkdf),
    function<"mhash_keygen_s2k($hash, $input_password, $salt, $bytes)">(fn_mhash_keygen_s2k),
    function<"mhash_get_block_size($hash)">(fn_mhash_get_block_size),
    function<"mhash_get_hash_name($hash)">(fn_mhash_get_hash_name),
    function<"mhash_count()">(fn_mhash_count),
    function<"mhash($hash, $data, $key=)">(fn_mhash),
    function_table_end,
};

} // namespace

// This declaration gives the record C linkage, and the definition below inherits it, so the symbol
// keeps its plain name. It stands outside the unnamed namespace to be visible to other parts of
// the program.
extern "C" vorn_module_entry hash_module;
vorn_module_entry hash_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "hash",
    .functions = functions,
    .module_startup = hash_module_startup,
    .module_shutdown = hash_module_shutdown,
    .info = hash_module_info,
    .version = KIV_VERSION,
    .build_id = VORN_BUILD_ID,
};
