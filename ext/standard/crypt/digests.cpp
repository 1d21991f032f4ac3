// The script functions md5, md5_file, sha1 and sha1_file. The algorithms are in ext/hash/.
#include "ext/hash/hash_module.h"
#include "ext/standard/standard.h"

namespace {

// Turns script arguments into calls of the shared hash code: each table entry instantiates
// fn_digest or fn_digest_file with one set of operations, so both algorithms run through the same
// two templates, and arguments that can't be read end the call before anything is hashed.
template <const kiv_hash_ops& ops> void fn_digest(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    bool binary = false;
    if (read_args(frame, text, OPTIONAL, binary)) kiv_hash_text(return_value, &ops, text, nullptr, binary);
}

template <const kiv_hash_ops& ops> void fn_digest_file(vorn_execute_data* frame, vval* return_value) {
    vorn_string* path;
    bool binary = false;
    // The path goes on as a plain C string, without its length, unlike the text above.
    if (read_args(frame, as_path(path), OPTIONAL, binary))
        kiv_hash_file(return_value, &ops, path->bytes, nullptr, nullptr, binary);
}

} // namespace

extern const vorn_function_entry kiv_functions_md5[] = {
    function<"md5($str, $raw_output=)">(fn_digest<kiv_hash_md5>),
    function<"md5_file($filename, $raw_output=)">(fn_digest_file<kiv_hash_md5>),
    function_table_end,
};
extern const vorn_function_entry kiv_functions_sha1[] = {
    function<"sha1($str, $raw_output=)">(fn_digest<kiv_hash_sha1>),
    function<"sha1_file($filename, $raw_output=)">(fn_digest_file<kiv_hash_sha1>),
    function_table_end,
};
