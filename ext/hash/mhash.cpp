// The functions of an older interface, which knows algorithms by numbers.
#include <algorithm>
#include <iterator>

#include "Vorn/runtime/vorn_constants.h"
#include "hash_module.h"
#include "main/kiv.h"

namespace {

// The type has no field for the number, because a row's position in the table below is its number.
// A gap leaves both pointers null, so a reader tests `constant` first.
struct mhash_id {
    const char* constant = nullptr; // null: a gap
    const char* algorithm = nullptr;

    // Steps over the six characters of the prefix inside the same literal, so MHASH_MD5 gives MD5
    // without a copy. It must not be called on a gap, whose pointer is null.
    const char* name() const { return constant + std::string_view("MHASH_").size(); }
};
// The order of the rows is the interface: MD5 is 1, and the gap at 4 keeps RIPEMD160 at 5.
// Removing a gap or inserting a row in the middle would renumber all that follow it.
constexpr mhash_id kiv_mhash_ids[] = {
    {"MHASH_CRC32", "crc32"},
    {"MHASH_MD5", "md5"},
    {"MHASH_SHA1", "sha1"},
    {"MHASH_HAVAL256", "haval256,3"},
    {},
    {"MHASH_RIPEMD160", "ripemd160"},
    {},
    {"MHASH_TIGER", "tiger192,3"},
    {"MHASH_GOST", "gost"},
    {"MHASH_CRC32B", "crc32b"},
    {"MHASH_HAVAL224", "haval224,3"},
    {"MHASH_HAVAL192", "haval192,3"},
    {"MHASH_HAVAL160", "haval160,3"},
    {"MHASH_HAVAL128", "haval128,3"},
    {"MHASH_TIGER128", "tiger128,3"},
    {"MHASH_TIGER160", "tiger160,3"},
    {"MHASH_MD4", "md4"},
    {"MHASH_SHA256", "sha256"},
    {"MHASH_ADLER32", "adler32"},
    {"MHASH_SHA224", "sha224"},
    {"MHASH_SHA512", "sha512"},
    {"MHASH_SHA384", "sha384"},
    {"MHASH_WHIRLPOOL", "whirlpool"},
    {"MHASH_RIPEMD128", "ripemd128"},
    {"MHASH_RIPEMD256", "ripemd256"},
    {"MHASH_RIPEMD320", "ripemd320"},
    {},
    {"MHASH_SNEFRU256", "snefru256"},
    {"MHASH_MD2", "md2"},
    {"MHASH_FNV132", "fnv132"},
    {"MHASH_FNV1A32", "fnv1a32"},
    {"MHASH_FNV164", "fnv164"},
    {"MHASH_FNV1A64", "fnv1a64"},
    {"MHASH_JOAAT", "joaat"},
};
constexpr int64_t highest_id = std::size(kiv_mhash_ids) - 1;
// The 34 rows, gaps included, end at 33. The check stops the build when a row is added or lost
// without this number being changed too.
static_assert(highest_id == 33);

const mhash_id* find(int64_t id) {
    // The range is tested before the table is read. A gap gives the same null as a number outside,
    // so -1, 4 and 34 all come back as unknown.
    return id >= 0 && id <= highest_id && kiv_mhash_ids[id].constant ? &kiv_mhash_ids[id] : nullptr;
}

const kiv_hash_ops* find_ops(int64_t id) {
    const mhash_id* found = find(id);
    return found ? kiv_hash_fetch_ops(found->algorithm, std::strlen(found->algorithm)) : nullptr;
}

} // namespace

void kiv_hash_register_mhash_constants(int module_number) {
    for (int64_t id = 0; id <= highest_id; ++id) {
        // Gaps have no name to register, so a script sees no constant for 4, 6 or 26.
        if (const char* name = kiv_mhash_ids[id].constant) {
            vorn_register_persistent_constant(name, id, VORN_CONST_CASE_SENSITIVE, module_number);
        }
    }
}

void fn_mhash(vorn_execute_data* frame, vval* return_value) {
    uint32_t count = frame->num_args();
    // Only the count is checked here. The arguments stay in the frame, which goes on as a whole to
    // the function for two or three arguments.
    if (count != 2 && count != 3) return vorn_wrong_param_count();
    vval* id = frame->arg(1);
    // The number becomes a name; one that stands for none stays, for the warning.
    if (const mhash_id* found = find(vval_get_long(id))) {
        // The old value is kept aside and released last, once the slot holds the new string, so
        // the slot never refers to a value already given up.
        vval old = *id;
        id->set_string(vorn_string_init_fast(std::string_view(found->algorithm)));
        vval_release(&old);
    }
    (count == 3 ? kiv_hash_hmac_call : kiv_hash_digest_call)(frame, return_value, kiv_hash_of::TEXT, true);
}

// The result is the highest number of an algorithm.
void fn_mhash_count(vorn_execute_data* frame, vval* return_value) {
    // This gives 33, not the number of rows, so a loop over the algorithms must include the result
    // itself.
    if (read_args(frame)) return_value->set_long(highest_id);
}

void fn_mhash_get_hash_name(vorn_execute_data* frame, vval* return_value) {
    int64_t id;
    if (!read_args(frame, id)) return;
    if (const mhash_id* found = find(id))
        return_value->set_new_string(vorn_string_init(std::string_view(found->name())));
    else return_value->set_false();
}

// In spite of its name, the function gives the size of the digest, in bytes.
void fn_mhash_get_block_size(vorn_execute_data* frame, vval* return_value) {
    int64_t id;
    if (!read_args(frame, id)) return;
    if (const kiv_hash_ops* ops = find_ops(id)) return_value->set_long(ops->digest_size);
    else return_value->set_false();
}

// The result is OpenPGP's salted key.
void fn_mhash_keygen_s2k(vorn_execute_data* frame, vval* return_value) {
    int64_t id, bytes;
    std::string_view password, salt;
    if (!read_args(frame, id, password, salt, bytes)) return;
    return_value->set_false();
    // The test looks at the low 32 bits: 2^31 turns negative and is refused, while 2^32 + 5 counts
    // as 5. False is already set as the result, so both early returns deliver it.
    if (static_cast<int32_t>(bytes) < 1) return kiv_warn("the byte parameter must be greater than 0");
    const kiv_hash_ops* ops = find_ops(id);
    if (!ops) return;

    auto wanted = static_cast<size_t>(static_cast<int32_t>(bytes)), size = static_cast<size_t>(ops->digest_size);
    // The salt is always eight bytes: a shorter one is filled up with zeros, and a longer one
    // loses its tail, since the copy stops at the size of the array.
    unsigned char padded_salt[8]{};
    salt.copy(reinterpret_cast<char*>(padded_salt), sizeof padded_salt);
    vorn_string* key = vorn_string_alloc(wanted);
    auto* digest = static_cast<unsigned char*>(_emalloc(size));
    // Each round makes one digest, with one more leading byte than the round before, so equal
    // input still gives different pieces. For 40 bytes from a digest of 16, the rounds write at 0,
    // 16 and 32, and the last copies only 8.
    for (size_t at = 0, zeros = 0; at < wanted; at += size, ++zeros) {
        void* context = kiv_hash_open(ops);
        for (size_t i = 0; i < zeros; ++i) ops->update(context, reinterpret_cast<const unsigned char*>(""), 1);
        ops->update(context, padded_salt, sizeof padded_salt);
        kiv_hash_feed(ops, context, reinterpret_cast<const unsigned char*>(password.data()), password.size());
        kiv_hash_finish(ops, context, nullptr, digest);
        std::memcpy(key->bytes + at, digest, std::min(size, wanted - at));
    }
    // The buffer still holds the last piece of the key in full, including bytes that were cut off,
    // so it is wiped before it is freed.
    kiv_hash_wipe_and_free(digest, size);
    return_value->set_new_string(key);
}
