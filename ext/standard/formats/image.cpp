// What scripts learn about images: size, type, and the names of types.
#include "image.h"

#include "Vorn/base/vorn_convert.h"
#include "Vorn/runtime/vorn_constants.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"

namespace {

// Makes image type detection and size reading available to scripts, and turns type codes into
// constants, MIME types and file extensions through one table. The two size functions share a
// template that opens a file or a string as a stream, has kiv_getimagetype find the type, passes
// the same stream on to kiv_read_image_info, and lets describe build the array. Those two calls
// must stay in this order, since the second goes on where the first stopped reading.
struct image_type {
    const char* constant;
    const char* mime_type;
    const char* extension;
};

// The index is the kiv_image_type.
constexpr image_type types[IMAGETYPE_COUNT] = {
    {"IMAGETYPE_UNKNOWN", "application/octet-stream", nullptr},
    {"IMAGETYPE_GIF", "image/gif", ".gif"},
    {"IMAGETYPE_JPEG", "image/jpeg", ".jpeg"},
    {"IMAGETYPE_PNG", "image/png", ".png"},
    {"IMAGETYPE_SWF", "application/x-shockwave-flash", ".swf"},
    {"IMAGETYPE_PSD", "image/psd", ".psd"},
    {"IMAGETYPE_BMP", "image/bmp", ".bmp"},
    {"IMAGETYPE_TIFF_II", "image/tiff", ".tiff"},
    {"IMAGETYPE_TIFF_MM", "image/tiff", ".tiff"},
    {"IMAGETYPE_JPC", "application/octet-stream", ".jpc"},
    {"IMAGETYPE_JP2", "image/jp2", ".jp2"},
    {"IMAGETYPE_JPX", "application/octet-stream", ".jpx"},
    {"IMAGETYPE_JB2", "application/octet-stream", ".jb2"},
    {"IMAGETYPE_SWC", "application/x-shockwave-flash", ".swf"},
    {"IMAGETYPE_IFF", "image/iff", ".iff"},
    {"IMAGETYPE_WBMP", "image/vnd.wap.wbmp", ".bmp"},
    {"IMAGETYPE_XBM", "image/xbm", ".xbm"},
    {"IMAGETYPE_ICO", "image/vnd.microsoft.icon", ".ico"},
    {"IMAGETYPE_WEBP", "image/webp", ".webp"},
};

// Codes outside 1 to 18 end up at row 0, so a script's integer never indexes past the table. The
// comparison is made in 64 bits, before anything could cut the number short.
const image_type& type_of(int64_t code) { return types[code > 0 && code < IMAGETYPE_COUNT ? code : 0]; }

int kiv_imagetypes_module_startup(int, int module_number) {
    // The value of a constant is its row's distance from the start of the table. This needs the
    // loop variable to be a reference; a copy would have an unrelated address.
    for (const image_type& type : types) vorn_register_constants({{{type.constant, &type - types}}}, module_number);
    static constexpr vorn_constant_entry others[] = {
        {"IMAGETYPE_JPEG2000", IMAGETYPE_JPC},
        {"IMAGETYPE_COUNT", IMAGETYPE_COUNT},
    };
    vorn_register_constants(others, module_number);
    return SUCCESS;
}

void describe(vval* result, int type, const kiv_image_info& info) {
    // The fixed text takes 18 characters and two negative numbers up to 11 each, so 41 bytes with
    // the terminator are the most that is used.
    char attributes[59];
    std::snprintf(attributes, sizeof attributes, "width=\"%d\" height=\"%d\"", static_cast<int32_t>(info.width),
                  static_cast<int32_t>(info.height));
    array_init(result);
    add_index_long(result, 0, info.width);
    add_index_long(result, 1, info.height);
    add_index_long(result, 2, type);
    add_index_string(result, 3, attributes);
    // A 0 means that the format doesn't tell, and then the key is left out.
    if (info.bits) add_assoc_long(result, "bits", info.bits);
    if (info.channels) add_assoc_long(result, "channels", info.channels);
    add_assoc_string(result, "mime", kiv_image_type_to_mime_type(type));
}

template <bool from_file> void fn_getimagesize(vorn_execute_data* frame, vval* return_value) {
    vorn_string* image;
    vval* variable = nullptr;
    if (!read_args(frame, image, OPTIONAL, by_ref(variable))) return;
    // A path with a zero byte inside would be opened under the shorter name before it. This comes
    // before the variable is touched.
    if (from_file && std::strlen(image->bytes) != image->len) return kiv_warn("Invalid path");
    // Done before opening, so that a failure there leaves an empty array and not the variable's
    // former value.
    if (variable) vorn_store(variable, vorn_empty_array_value());
    return_value->set_false();
    kiv_stream* stream =
        from_file
            ? _kiv_stream_open_wrapper_ex(image->bytes, "rb", STREAM_REPORT_ERRORS | STREAM_MUST_SEEK, nullptr, nullptr)
            : _kiv_stream_memory_open(MEMORY_MODE_READONLY, image->bytes, image->len);
    if (!stream) return;

    vval segments;
    if (variable) array_init(&segments);
    kiv_image_info info;
    int type = kiv_getimagetype(stream, nullptr);
    if (kiv_read_image_info(stream, type, &info, variable ? &segments : nullptr)) describe(return_value, type, info);
    kiv_stream_close(stream);
    // Also done when reading failed, so segments collected before the damage still reach the
    // script.
    if (variable) vorn_store(variable, segments);
}

void fn_image_type_to_mime_type(vorn_execute_data* frame, vval* return_value) {
    int64_t type;
    if (read_args(frame, type)) set_text_or_false(return_value, type_of(type).mime_type);
}

void fn_image_type_to_extension(vorn_execute_data* frame, vval* return_value) {
    int64_t type;
    bool with_dot = true;
    if (!read_args(frame, type, OPTIONAL, with_dot)) return;
    const char* extension = type_of(type).extension;
    // Steps over the dot, ".jpeg" becoming "jpeg". Row 0 has no extension, and its null must not
    // be advanced.
    set_text_or_false(return_value, extension && !with_dot ? extension + 1 : extension);
}

} // namespace

const char* kiv_image_type_to_mime_type(int type) { return type_of(type).mime_type; }

extern const kiv_submodule kiv_submodule_image = {.name = "imagetypes", .startup = kiv_imagetypes_module_startup};

extern const vorn_function_entry kiv_functions_image[] = {
    function<"getimagesize($imagefile, &$info=)">(fn_getimagesize<true>),
    function<"getimagesizefromstring($imagefile, &$info=)">(fn_getimagesize<false>),
    function<"image_type_to_mime_type($imagetype)">(fn_image_type_to_mime_type),
    function<"image_type_to_extension($imagetype, $include_dot=)">(fn_image_type_to_extension),
    function_table_end,
};
