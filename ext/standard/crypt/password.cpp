// Hashing of passwords with salts made here: password_hash and what goes with it.
#include <argon2.h>
#include <openssl/crypto.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/vm/vorn_globals.h"
#include "crypt.h"
#include "ext/standard/formats/codecs.h"
#include "ext/standard/numbers/random.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// Makes, checks and describes password hashes in bcrypt and the two Argon2 forms. A hash carries
// its own algorithm, cost and salt: password_hash writes them into the text, and the other
// functions recognise the algorithm by prefix and read the rest back. Options are held in a
// counted array while they are read, then released. Both hashing paths check their costs before
// they ask for a salt, which comes from the options or from random bytes. These numbers are also
// what scripts pass and get as the algorithm.
enum password_algorithm : int64_t {
    PASSWORD_UNKNOWN = 0,
    PASSWORD_BCRYPT = 1,
    PASSWORD_ARGON2I = 2,
    PASSWORD_ARGON2ID = 3,
};
// Indexed by password_algorithm, so the order must follow the enum.
constexpr const char* names[] = {"unknown", "bcrypt", "argon2i", "argon2id"};

constexpr int64_t DEFAULT_COST = 10;
// The initial values are the defaults in three places: for options that aren't given, for the
// constants that scripts see, and for get_info when a hash can't be read. The comparison of all
// three fields is what needs_rehash relies on.
struct argon2_parameters {
    int64_t memory = 65536, time = 4, threads = 1;
    bool operator==(const argon2_parameters&) const = default;
};

// The closing "$" keeps the Argon2 prefixes apart: "$argon2id$v=19" doesn't start with
// "$argon2i$", so the order of the two tests doesn't matter. A "$2y" hash of any length but 60
// counts as unknown.
password_algorithm password_algo_identify(std::string_view hash) {
    if (hash.size() == 60 && hash.starts_with("$2y")) return PASSWORD_BCRYPT;
    if (hash.starts_with("$argon2id$")) return PASSWORD_ARGON2ID;
    if (hash.starts_with("$argon2i$")) return PASSWORD_ARGON2I;
    return PASSWORD_UNKNOWN;
}

int64_t read_cost(const char* hash, int64_t cost) {
    // The argument is both fallback and target: "$2y$12$..." gives 12, while text that doesn't
    // match leaves the cost as the caller set it.
    std::sscanf(hash, "$2y$%ld$", &cost);
    return cost;
}

// What can't be read stays as it is given.
argon2_parameters password_argon2_params_scan(const char* hash, argon2_parameters found) {
    long version;
    // The bracketed set matches any run of its letters, so one format reads both "argon2i" and
    // "argon2id". From "$argon2id$v=19$m=65536,t=4,p=1$..." it takes 65536, 4 and 1. Scanning
    // stops at the first mismatch, so later fields keep their given values. The version is read
    // only to get past it.
    std::sscanf(hash, "$%*[argon2id]$v=%ld$m=%ld,t=%ld,p=%ld", &version, &found.memory, &found.time, &found.threads);
    return found;
}

// The options while they are read. That may run script code, which may change the object whose properties they are.
vval hold_options(vorn_array* given) {
    vval options;
    if (given) options.set_array(given);
    else options.set_empty_array();
    // The caller must release this once the last option is read. Since an empty array stands in
    // for missing options, the readers need no test for null.
    vval_hold(&options);
    return options;
}

int64_t option(const vorn_array* options, std::string_view name, int64_t otherwise) {
    vval* value = vorn_hash_str_find_ind(options, name);
    // The conversion to a number can run script code, which is why callers hold the array.
    return value ? vval_get_long(vval_deref(value)) : otherwise;
}

argon2_parameters argon2_options(const vorn_array* options) {
    argon2_parameters given;
    // Each option falls back on its own: with only memory_cost 1024 given, the result is 1024, 4
    // and 1.
    given.memory = option(options, "memory_cost", given.memory);
    given.time = option(options, "time_cost", given.time);
    given.threads = option(options, "threads", given.threads);
    return given;
}

bool is_within(int64_t number, int64_t low, int64_t high, const char* complaint) {
    if (number >= low && number <= high) return true;
    kiv_warn("%s", complaint);
    return false;
}

// The first characters of the bytes in base 64, with "." for "+". False when there are too few.
bool password_salt_from_base64(std::string_view bytes, char* salt, size_t length) {
    // Capping the input keeps a very long salt from being encoded whole. The longest salt wanted
    // here has 22 characters, so 32 are plenty.
    size_t enough = std::min(bytes.size(), size_t{24}); // for 32 characters
    vorn_string* text = kiv_base64_encode(bytes.data(), enough);
    // Padding must not get into the salt, so the text ends at the first "=". 17 bytes give 23
    // characters and one "=", of which bcrypt takes 22. Without padding, find returns the largest
    // size_t and the length decides.
    std::string_view characters = vorn_view(text).substr(0, std::min(length, vorn_view(text).find('=')));
    // No closing NUL is written: the bcrypt setting is zeroed beforehand, and the Argon2 salt is
    // passed with its length.
    std::ranges::replace_copy(characters, salt, '+', '.');
    vorn_string_release(text);
    return characters.size() == length;
}

// The salt that the options ask for, as text. Null after a warning, or with an exception pending.
vorn_string* given_salt(vval* value) {
    if (value->is_string() || value->is_long() || value->is_double() || value->is_object())
        return vval_get_string(value);
    kiv_warn("Non-string salt parameter supplied");
    return nullptr;
}

bool use_given_salt(vval* option, char* salt, size_t length) {
    vval value;
    vval_copy_deref(&value, option); // an error handler may take it out of the options
    kiv_error_docref0(nullptr, E_DEPRECATED, "Use of the 'salt' option to password_hash is deprecated");
    vorn_string* given = given_salt(&value);
    vval_release(&value);
    if (!given) return false;
    bool is_usable = false;
    // The handler for the deprecation notice or the conversion of an object may have thrown. The
    // salt is then given up without a further warning, but the string still has to be released
    // below.
    if (executor_globals.exception) {
        // reported
    } else if (given->len > INT32_MAX) {
        kiv_warn("Supplied salt is too long");
    } else if (given->len < length) {
        kiv_warn("Provided salt is too short: %zd expecting %zd", given->len, length);
    } else if (std::strspn(given->bytes, crypt_salt_alphabet) == given->len) {
        // This is reached only if the whole salt, not just the part used, is in the crypt
        // alphabet. Characters beyond the length are dropped: of 30, bcrypt takes the first 22.
        // One foreign character anywhere sends the salt to the base 64 branch instead.
        std::copy_n(given->bytes, length, salt);
        is_usable = true;
    } else if (password_salt_from_base64(vorn_view(given), salt, length)) {
        is_usable = true;
    } else {
        kiv_warn("Provided salt is too short: %zd", given->len);
    }
    vorn_string_release(given);
    return is_usable;
}

// Fills the salt. False after a warning; the result is false, too, where the fault isn't the caller's.
bool password_salt_create(vval* result, char* salt, size_t length, const vorn_array* options) {
    if (vval* value = vorn_hash_str_find_ind(options, "salt")) return use_given_salt(value, salt, length);
    char bytes[32];
    // Three bytes make four characters, and the extra byte makes up for the rounding down.
    // Bcrypt's 22 characters take 17 bytes, Argon2's 16 take 13, and both fit the buffer of 32.
    size_t count = length * 3 / 4 + 1;
    if (kiv_random_bytes(bytes, count, false) == SUCCESS)
        return password_salt_from_base64({bytes, count}, salt, length);
    kiv_warn("Unable to generate salt");
    result->set_false();
    return false;
}

void hash_with_bcrypt(vval* result, const vorn_string* password, const vorn_array* options) {
    constexpr size_t prefix_length = 7, salt_length = 22;
    int64_t cost = option(options, "cost", DEFAULT_COST);
    if (cost < 4 || cost > 31) return kiv_warn("Invalid bcrypt cost parameter specified: %ld", cost);
    if (std::strlen(password->bytes) != password->len) // the rest wouldn't count
        return kiv_warn("Bcrypt password must not contain a NUL byte");
    char setting[prefix_length + salt_length + 1]{};
    // Two digits keep the prefix at seven characters, as prefix_length demands: cost 4 becomes
    // "$2y$04$". The NUL that snprintf adds is overwritten by the first character of the salt.
    std::snprintf(setting, sizeof setting, "$2y$%02d$", static_cast<int>(cost));
    if (!password_salt_create(result, setting + prefix_length, salt_length, options)) return;
    vorn_string* hash = kiv_crypt(password->bytes, password->len, setting, sizeof setting - 1, true);
    if (hash) result->set_new_string(hash);
    else result->set_false();
}

void hash_with_argon2(vval* result, const vorn_string* password, argon2_type type, const vorn_array* options) {
    constexpr size_t salt_length = 16, hash_length = 32;
    const argon2_parameters given = argon2_options(options);
    // The ranges are checked on 64-bit numbers, before the casts below could wrap them: 4294967297
    // threads would become 1. The first failure ends the chain, so there is one warning at most.
    if (!is_within(given.memory, ARGON2_MIN_MEMORY, ARGON2_MAX_MEMORY,
                   "Memory cost is outside of allowed memory range") ||
        !is_within(given.time, ARGON2_MIN_TIME, ARGON2_MAX_TIME, "Time cost is outside of allowed time range") ||
        !is_within(given.threads, ARGON2_MIN_LANES, ARGON2_MAX_LANES, "Invalid number of threads"))
        return;
    char salt[salt_length];
    if (!password_salt_create(result, salt, salt_length, options)) return;
    auto memory = static_cast<uint32_t>(given.memory), time = static_cast<uint32_t>(given.time),
         threads = static_cast<uint32_t>(given.threads);
    size_t size = argon2_encodedlen(time, memory, threads, salt_length, hash_length, type);
    // The encoded length includes the closing NUL, which the string's own length leaves out.
    // argon2_hash gets the full size as its room.
    vorn_string* text = vorn_string_alloc(size - 1);
    int status = argon2_hash(time, memory, threads, password->bytes, password->len, salt, salt_length, nullptr,
                             hash_length, text->bytes, size, type, ARGON2_VERSION_13);
    // On success the result takes the string over; on failure it has to be released here.
    if (status == ARGON2_OK) return result->set_new_string(text);
    vorn_string_release(text);
    kiv_warn("%s", argon2_error_message(status));
    result->set_false();
}

void fn_password_hash(vorn_execute_data* frame, vval* return_value) {
    vorn_string* password;
    int64_t algorithm;
    vorn_array* given = nullptr;
    if (!read_args(frame, password, algorithm, OPTIONAL, array_or_object(given))) return;
    vval options = hold_options(given);
    switch (algorithm) {
    case PASSWORD_BCRYPT: hash_with_bcrypt(return_value, password, options.arr); break;
    case PASSWORD_ARGON2I: hash_with_argon2(return_value, password, Argon2_i, options.arr); break;
    case PASSWORD_ARGON2ID: hash_with_argon2(return_value, password, Argon2_id, options.arr); break;
    default: kiv_warn("Unknown password hashing algorithm: %ld", algorithm);
    }
    // Reached after each case, so a warning inside a hashing function doesn't leave the array
    // held.
    vval_release(&options);
}

// Hashes of every format that crypt() knows are accepted.
void fn_password_verify(vorn_execute_data* frame, vval* return_value) {
    constexpr size_t shortest = 13;
    vorn_string *password, *hash;
    // Set first, so that each early return means "doesn't match".
    return_value->set_false();
    if (!read_args(frame, password, hash)) return;
    password_algorithm algorithm = password_algo_identify(vorn_view(hash));
    if (algorithm == PASSWORD_ARGON2I || algorithm == PASSWORD_ARGON2ID) {
        argon2_type type = algorithm == PASSWORD_ARGON2I ? Argon2_i : Argon2_id;
        // argon2_verify takes the costs and the salt from the hash itself, so hashes made with
        // other options still verify.
        return return_value->set_bool(argon2_verify(hash->bytes, password->bytes, password->len, type) == ARGON2_OK);
    }
    // The stored hash serves as the setting: its salt and cost are used again, so the right
    // password gives the same text.
    vorn_string* made = kiv_crypt(password->bytes, password->len, hash->bytes, hash->len, true);
    if (!made) return;
    // The lengths must be equal before the comparison, which reads hash->len bytes from both
    // sides. Its running time doesn't depend on where they differ. Texts under 13 characters fail
    // even when equal.
    return_value->set_bool(made->len == hash->len && hash->len >= shortest &&
                           CRYPTO_memcmp(made->bytes, hash->bytes, hash->len) == 0);
    vorn_string_release(made);
}

void fn_password_needs_rehash(vorn_execute_data* frame, vval* return_value) {
    vorn_string* hash;
    int64_t algorithm;
    vorn_array* given = nullptr;
    if (!read_args(frame, hash, algorithm, OPTIONAL, array_or_object(given))) return;
    vval options = hold_options(given);
    bool is_outdated = algorithm != password_algo_identify(vorn_view(hash));
    // A cost that can't be read counts as 0 and so differs from the default of 10. For Argon2,
    // zeros do the same. An unknown hash asked about as algorithm 0 isn't outdated.
    if (!is_outdated && algorithm == PASSWORD_BCRYPT)
        is_outdated = option(options.arr, "cost", DEFAULT_COST) != read_cost(hash->bytes, 0);
    else if (!is_outdated && algorithm != PASSWORD_UNKNOWN)
        is_outdated = argon2_options(options.arr) != password_argon2_params_scan(hash->bytes, {0, 0, 0});
    vval_release(&options);
    return_value->set_bool(is_outdated);
}

void fn_password_get_info(vorn_execute_data* frame, vval* return_value) {
    vorn_string* hash;
    if (!read_args(frame, hash)) return;
    password_algorithm algorithm = password_algo_identify(vorn_view(hash));
    vval options;
    array_init(&options);
    if (algorithm == PASSWORD_BCRYPT) {
        // Unlike in needs_rehash, what can't be read is reported as the default.
        add_assoc_long(&options, "cost", read_cost(hash->bytes, DEFAULT_COST));
    } else if (algorithm != PASSWORD_UNKNOWN) {
        const argon2_parameters found = password_argon2_params_scan(hash->bytes, {});
        add_assoc_long(&options, "memory_cost", found.memory);
        add_assoc_long(&options, "time_cost", found.time);
        add_assoc_long(&options, "threads", found.threads);
    }
    array_init(return_value);
    add_assoc_long(return_value, "algo", algorithm);
    // The index comes from password_algo_identify, so it is within the table.
    add_assoc_string(return_value, "algoName", names[algorithm]);
    add_assoc_vval(return_value, "options", &options);
}

int kiv_password_module_startup(int, int module_number) {
    constexpr argon2_parameters argon2;
    static constexpr vorn_constant_entry constants[] = {
        {"PASSWORD_DEFAULT", PASSWORD_BCRYPT},
        {"PASSWORD_BCRYPT", PASSWORD_BCRYPT},
        {"PASSWORD_ARGON2I", PASSWORD_ARGON2I},
        {"PASSWORD_ARGON2ID", PASSWORD_ARGON2ID},
        {"PASSWORD_BCRYPT_DEFAULT_COST", DEFAULT_COST},
        {"PASSWORD_ARGON2_DEFAULT_MEMORY_COST", argon2.memory},
        {"PASSWORD_ARGON2_DEFAULT_TIME_COST", argon2.time},
        {"PASSWORD_ARGON2_DEFAULT_THREADS", argon2.threads},
    };
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

} // namespace

extern const vorn_function_entry kiv_functions_password[] = {
    function<"password_hash($password, $algo, $options=)">(fn_password_hash),
    function<"password_verify($password, $hash)">(fn_password_verify),
    function<"password_needs_rehash($hash, $algo, $options=)">(fn_password_needs_rehash),
    function<"password_get_info($hash)">(fn_password_get_info),
    function_table_end,
};
extern const kiv_submodule kiv_submodule_password = {.name = "password", .startup = kiv_password_module_startup};
