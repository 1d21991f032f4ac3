#include "iptc.h"

#include <algorithm>

#include "Vorn/base/vorn_smart_str.h"
#include "ext/standard/standard.h"
#include "image.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"
#include "main/kiv_output.h"
#include "main/streams/kiv_streams.h"

using namespace std::string_view_literals;
using std::string_view;

namespace {

constexpr string_view start_of_image = "\xFF\xD8";

// The big-endian number in so many bytes of the text.
size_t number_at(string_view text, size_t at, size_t size) {
    size_t number = 0;
    for (unsigned char c : text.substr(at, size)) number = number << 8 | c;
    return number;
}

void append_length(smart_str* to, size_t length) {
    smart_str_append(to, static_cast<char>(length >> 8));
    smart_str_append(to, static_cast<char>(length));
}

void append_segment(smart_str* to, string_view block) {
    // The segment's owner, then a resource of the kind 0x0404 without a name, and the upper half of its size.
    constexpr string_view head = "Photoshop 3.0\0008BIM\4\4\0\0\0\0"sv;
    size_t padded = block.size() + block.size() % 2;
    smart_str_append(to, "\xFF\xED");
    append_length(to, 2 + head.size() + 2 + padded);
    smart_str_append(to, head);
    append_length(to, padded);
    smart_str_append(to, block);
    if (padded > block.size()) smart_str_append(to, '\0');
}

// Calls visit(marker, start, end) for every whole segment before the picture's data.
template <class Visit> void each_segment(string_view file, Visit visit) {
    for (size_t at = start_of_image.size();;) {
        size_t start = file.find('\xFF', at), code = file.find_first_not_of('\xFF', start);
        if (code == file.npos) return;
        int marker = static_cast<unsigned char>(file[code]);
        if (marker == JPEG_SOS || marker == JPEG_EOI) return;
        at = code + 1;
        if (marker <= 1 || (marker >= 0xD0 && marker <= JPEG_SOI)) continue; // these have no segment
        size_t length = number_at(file, at, 2);
        if (length < 2 || length > file.size() - at) return;
        at += length;
        visit(marker, start, at);
    }
}

// Null, perhaps after a warning, unless it is a JPEG file. The name is never that of a URL.
vorn_string* read_jpeg_file(const char* path) {
    kiv_stream* stream = _kiv_stream_fopen(path, "rb", nullptr, 0);
    if (!stream) {
        kiv_warn("Unable to open %s", path);
        return nullptr;
    }
    smart_str file{};
    char piece[8192];
    bool is_jpeg = _kiv_stream_getc(stream) == 0xFF && _kiv_stream_getc(stream) == JPEG_SOI;
    if (is_jpeg) {
        smart_str_append(&file, start_of_image);
        while (size_t got = _kiv_stream_read(stream, piece, sizeof piece)) smart_str_append(&file, {piece, got});
    }
    kiv_stream_close(stream);
    return is_jpeg ? smart_str_extract(&file) : nullptr;
}

void fn_iptcparse(vorn_execute_data* frame, vval* return_value) {
    string_view block;
    if (read_args(frame, block)) kiv_iptc_parse(block, return_value);
}

// With a spool of 1 the new file is printed as well as returned; from 2 on it is only printed.
void fn_iptcembed(vorn_execute_data* frame, vval* return_value) {
    string_view block, path;
    int64_t spool = 0;
    if (!read_args(frame, block, as_path(path), OPTIONAL, spool)) return;
    return_value->set_false();
    const char* name = path.data();
    char room[KIV_MAXPATHLEN];
    if (!kiv_confine(&name, room)) return;
    if (block.size() > KIV_IPTC_MAX_LENGTH) return kiv_warn("IPTC data too large");
    vorn_string* file = read_jpeg_file(name);
    if (!file) return;
    vorn_string* result = kiv_iptc_embed(block, vorn_view(file));
    vorn_string_release(file);
    if (spool > 0) kiv_output_write(result->bytes, result->len);
    if (spool < 2) return return_value->set_string(result);
    vorn_string_release(result);
    return_value->set_true();
}

} // namespace

// A dataset is 0x1C, its record's number, its own, and a length of two bytes. With the high bit set in these, the real
// length follows in four more.
void kiv_iptc_parse(string_view block, vval* result) {
    result->set_false();
    block.remove_prefix(std::min({block.find("\x1C\1"), block.find("\x1C\2"), block.size()}));
    while (block.size() > 5 && block[0] == '\x1C') {
        bool is_extended = block[3] & 0x80;
        size_t head = is_extended ? 9 : 5;
        if (block.size() <= head) return;
        size_t length = is_extended ? number_at(block, 5, 4) : number_at(block, 3, 2);
        if (length > block.size() - head) return;

        char key[8];
        std::snprintf(key, sizeof key, "%d#%03d", static_cast<unsigned char>(block[1]),
                      static_cast<unsigned char>(block[2]));
        if (!result->is_array()) array_init(result);
        vval* list = vorn_hash_str_find(result->arr, key);
        if (!list) {
            vval empty;
            array_init(&empty);
            list = vorn_hash_str_update(result->arr, key, &empty);
        }
        add_next_index_stringl(list, block.data() + head, length);
        block.remove_prefix(head + length);
    }
}

// The new segment takes the place of the first old one. Without one it follows the first APP0 or APP1 segment, which
// readers expect at the very start, or else the start of the image.
vorn_string* kiv_iptc_embed(string_view block, string_view file) {
    size_t old_place = 0, behind_header = 0;
    each_segment(file, [&](int marker, size_t start, size_t end) {
        if (marker == JPEG_APP13 && !old_place) old_place = start;
        if ((marker == JPEG_APP0 || marker == JPEG_APP1) && !behind_header) behind_header = end;
    });
    size_t copied = old_place ? old_place : std::max(behind_header, start_of_image.size());
    smart_str result{};
    smart_str_append(&result, file.substr(0, copied));
    append_segment(&result, block);
    each_segment(file, [&](int marker, size_t start, size_t end) {
        if (marker != JPEG_APP13) return;
        smart_str_append(&result, file.substr(copied, start - copied));
        copied = end;
    });
    smart_str_append(&result, file.substr(copied));
    return smart_str_extract(&result);
}

extern const vorn_function_entry kiv_functions_iptc[] = {
    function<"iptcembed($iptcdata, $jpeg_file_name, $spool=)">(fn_iptcembed),
    function<"iptcparse($iptcdata)">(fn_iptcparse),
    function_table_end,
};
