// Wiping, arithmetic, comparison, codecs and padding, all in a time that doesn't depend on the bytes.
#include "sodium_module.h"

namespace {

// Wipes the bytes only where this variable is their sole holder, and sets the variable to null in
// either case.
void fn_memzero(vorn_execute_data* frame, vval*) {
    vval* variable;
    if (!sodium_args(frame, by_ref(variable)) || !sodium_require(variable->is_string(), "a KIV string is required"))
        return;
    // Zeroing a string that is shared or not counted would change it for everyone else who uses
    // it.
    if (variable->is_counted() && variable->str->gc.refcount == 1)
        sodium_memzero(variable->str->bytes, variable->str->len);
    convert_to_null(variable);
}

// libsodium reads the string as a little-endian number, so the bytes ff 00 become 00 01. The
// length never grows: when all bytes are ff, the result is all zeros.
void fn_increment(vorn_execute_data* frame, vval*) {
    vval* variable;
    if (!sodium_args(frame, by_ref(variable))) return;
    if (vorn_string* number = kiv_sodium_separate_string(variable, "a KIV string is required"))
        sodium_increment(bytes_of(number), number->len);
}

// Little-endian addition in the variable's own string. A carry out of the last byte is dropped: in
// one byte, ff + 02 gives 01.
void fn_add(vorn_execute_data* frame, vval*) {
    vval* variable;
    vorn_string* addend;
    if (!sodium_args(frame, by_ref(variable), addend)) return;
    vorn_string* sum = kiv_sodium_separate_string(variable, "KIV strings are required");
    // Testing sum first keeps a second exception from being thrown when the variable held no
    // string.
    if (sum && sodium_require(sum->len == addend->len, "values must have the same length"))
        sodium_add(bytes_of(sum), bytes_of(addend), sum->len);
}

// Serves two functions. sodium_compare orders little-endian numbers and gives -1, 0 or 1: 01 00
// against 00 01 is 1 against 256, so -1. sodium_memcmp only tells equal, 0, from different, -1.
// Both read the same number of bytes from each side, hence the check of the lengths.
template <auto compare> void fn_compare(vorn_execute_data* frame, vval* return_value) {
    vorn_string *a, *b;
    if (sodium_args(frame, a, b) && sodium_require(a->len == b->len, "arguments have different sizes"))
        return_value->set_long(compare(bytes_of(a), bytes_of(b), a->len));
}

void fn_bin2hex(vorn_execute_data* frame, vval* return_value) {
    vorn_string* binary;
    if (!sodium_args(frame, binary)) return;
    size_t length = binary->len * 2;
    // The encoder also writes a NUL, so it is told of one more byte than the string's length. Two
    // bytes give 4 digits in a room of 5.
    sodium_bin2hex(reinterpret_cast<char*>(sodium_new_bytes(return_value, length)), length + 1, bytes_of(binary),
                   binary->len);
}

// The result is what decode(bytes, room, length, end) makes of the text, which it must read to its end.
template <class Decode>
void return_decoded(vval* return_value, const vorn_string* text, size_t room, const char* failure, Decode decode) {
    size_t length = 0;
    // With an end pointer, libsodium can report success although it stopped at a character it
    // couldn't read. Comparing that pointer with the text's end turns such a partial result into a
    // failure.
    auto fill = [&](unsigned char* bytes) {
        const char* end = nullptr;
        return decode(bytes, &length, &end) != 0 || end != text->bytes + text->len;
    };
    sodium_return(return_value, room, fill, failure);
    // After a failure the result is false, not a string, and must not be cut.
    if (return_value->is_string()) sodium_cut(return_value, length);
}

void fn_hex2bin(vorn_execute_data* frame, vval* return_value) {
    vorn_string *hex, *ignored = nullptr;
    if (!sodium_args(frame, hex, OPTIONAL, ignored)) return;
    // Two digits make one byte, and ignored characters only lower the need, so "4a:4b" with ":"
    // ignored has room for 2 bytes and uses both.
    size_t room = hex->len / 2;
    return_decoded(return_value, hex, room, "invalid hex string", [=](auto bytes, auto length, auto end) {
        return sodium_hex2bin(bytes, room, hex->bytes, hex->len, ignored ? ignored->bytes : nullptr, length, end);
    });
}

bool is_base64_variant(int64_t variant) {
    // Clearing bits 1 and 2 must leave exactly 1, which admits 1, 3, 5 and 7. For example 3 & ~6
    // is 1, but 4 gives 0 and 9 gives 9.
    return sodium_require((static_cast<uint32_t>(variant) & ~6u) == 1, "invalid base64 variant identifier");
}

void fn_bin2base64(vorn_execute_data* frame, vval* return_value) {
    vorn_string* binary;
    int64_t variant;
    if (!sodium_args(frame, binary, variant) || !is_base64_variant(variant)) return;
    size_t room = sodium_base64_encoded_len(binary->len, static_cast<int>(variant)); // with the NUL
    // The encoded length is known exactly, so nothing is cut afterwards. One byte in the padded
    // variant needs a room of 5, which makes a string of 4.
    sodium_bin2base64(reinterpret_cast<char*>(sodium_new_bytes(return_value, room - 1)), room, bytes_of(binary),
                      binary->len, static_cast<int>(variant));
}

void fn_base642bin(vorn_execute_data* frame, vval* return_value) {
    vorn_string *text, *ignored = nullptr;
    int64_t variant;
    if (!sodium_args(frame, text, variant, OPTIONAL, ignored) || !is_base64_variant(variant)) return;
    // An upper bound: 3 bytes for every 4 characters, and at most 2 for an unpadded rest. Seven
    // characters give 3 + 2 = 5; four give 5 as well, of which 3 are used and the rest is cut.
    size_t room = text->len / 4 * 3 + 2;
    return_decoded(return_value, text, room, "invalid base64 string", [=](auto bytes, auto length, auto end) {
        return sodium_base642bin(bytes, room, text->bytes, text->len, ignored ? ignored->bytes : nullptr, length, end,
                                 static_cast<int>(variant));
    });
}

// When this gives false, block may hold 0 or a converted negative number and must not be used;
// fn_pad would divide by it.
bool read_text_and_block(vorn_execute_data* frame, vorn_string*& text, size_t& block) {
    int64_t size = 0;
    bool fits = sodium_args(frame, text, size) && sodium_require(size >= 1, "block size cannot be less than 1");
    block = static_cast<size_t>(size);
    return fits;
}

void fn_pad(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    size_t block;
    if (!read_text_and_block(frame, text, block)) return;
    // At least one byte is added, as the padding needs its marker. With blocks of 16, a text of 10
    // grows to 16 and one of 16 grows to 32.
    size_t length = text->len + (block - text->len % block);
    sodium_return(return_value, length, [=](unsigned char* padded) {
        // Padding is to hide the text's length, so the copy takes as long for every length. It stops at the NUL.
        for (size_t to = 0, from = 0; to < length; ++to) {
            padded[to] = bytes_of(text)[from];
            // While from is less than the length, the unsigned difference wraps and its top bit is
            // 1, so from moves on. At the length the difference is 0 and from stays. For a text of
            // 3 it runs 0, 1, 2, 3, 3 and so on, without a branch.
            from += (from - text->len) >> 63;
        }
        return sodium_pad(nullptr, padded, text->len, block, length);
    });
}

void fn_unpad(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    size_t block, length;
    // sodium_unpad sets length only when it succeeds, so it must come before the copy that uses
    // it.
    if (read_text_and_block(frame, text, block) &&
        sodium_require(sodium_unpad(&length, bytes_of(text), text->len, block) == 0, "invalid padding"))
        std::memcpy(sodium_new_bytes(return_value, length), text->bytes, length);
}

} // namespace

// An & in a signature goes with by_ref in the function, and a trailing = with what the function
// reads after OPTIONAL. Change both together.
const vorn_function_entry kiv_sodium_utilities[] = {
    function<"sodium_memzero(&$string)">(fn_memzero),
    function<"sodium_increment(&$string)">(fn_increment),
    function<"sodium_add(&$string, $addend)">(fn_add),
    function<"sodium_compare($string1, $string2)">(fn_compare<sodium_compare>),
    function<"sodium_memcmp($string1, $string2)">(fn_compare<sodium_memcmp>),
    function<"sodium_bin2hex($string)">(fn_bin2hex),
    function<"sodium_hex2bin($hex, $ignore=)">(fn_hex2bin),
    function<"sodium_bin2base64($string, $variant)">(fn_bin2base64),
    function<"sodium_base642bin($string, $variant, $ignore=)">(fn_base642bin),
    function<"sodium_pad($string, $block_size)">(fn_pad),
    function<"sodium_unpad($string, $block_size)">(fn_unpad),
    function_table_end,
};
