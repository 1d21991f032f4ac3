// The module "zlib": its tables, its start and its end.
#include "zlib_module.h"

#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_ini.h"
#include "main/kiv.h"
#include "main/kiv_info.h"

// Ties the compression code to the engine through one module entry, whose hooks the engine calls
// when the module and each request start and end. Startup registers the file and output functions,
// the stream aliases, the "compress.zlib" wrapper, the "zlib.*" filters, the context types and the
// constants. The text functions take another way, as the entry names their table itself. Shutdown
// takes back the wrapper and the filters under the same names, so a name changed in one place must
// change in the other.
extern const vorn_function_entry kiv_functions_file_stream[];

namespace {

constexpr vorn_constant_entry constants[] = {
    {"FORCE_GZIP", ZLIB_ENCODING_GZIP},
    {"FORCE_DEFLATE", ZLIB_ENCODING_DEFLATE},
    {"ZLIB_ENCODING_RAW", ZLIB_ENCODING_RAW},
    {"ZLIB_ENCODING_GZIP", ZLIB_ENCODING_GZIP},
    {"ZLIB_ENCODING_DEFLATE", ZLIB_ENCODING_DEFLATE},
    {"ZLIB_FILTERED", Z_FILTERED},
    {"ZLIB_HUFFMAN_ONLY", Z_HUFFMAN_ONLY},
    {"ZLIB_RLE", Z_RLE},
    {"ZLIB_FIXED", Z_FIXED},
    {"ZLIB_DEFAULT_STRATEGY", Z_DEFAULT_STRATEGY},
    {"ZLIB_NO_FLUSH", Z_NO_FLUSH},
    {"ZLIB_PARTIAL_FLUSH", Z_PARTIAL_FLUSH},
    {"ZLIB_SYNC_FLUSH", Z_SYNC_FLUSH},
    {"ZLIB_FULL_FLUSH", Z_FULL_FLUSH},
    {"ZLIB_BLOCK", Z_BLOCK},
    {"ZLIB_FINISH", Z_FINISH},
    {"ZLIB_VERSION", ZLIB_VERSION},
    {"ZLIB_VERNUM", ZLIB_VERNUM},
    {"ZLIB_OK", Z_OK},
    {"ZLIB_STREAM_END", Z_STREAM_END},
    {"ZLIB_NEED_DICT", Z_NEED_DICT},
    {"ZLIB_ERRNO", Z_ERRNO},
    {"ZLIB_STREAM_ERROR", Z_STREAM_ERROR},
    {"ZLIB_DATA_ERROR", Z_DATA_ERROR},
    {"ZLIB_MEM_ERROR", Z_MEM_ERROR},
    {"ZLIB_BUF_ERROR", Z_BUF_ERROR},
    {"ZLIB_VERSION_ERROR", Z_VERSION_ERROR},
};

// What gzopen returns is a stream like any other, so these are the standard module's functions under other names.
void register_stream_functions(int type) {
    constexpr std::pair<const char*, std::string_view> names[] = {
        {"gzrewind", "rewind"}, {"gzclose", "fclose"}, {"gzeof", "feof"},     {"gzgetc", "fgetc"},
        {"gzgets", "fgets"},    {"gzgetss", "fgetss"}, {"gzread", "fread"},   {"gzpassthru", "fpassthru"},
        {"gzseek", "fseek"},    {"gztell", "ftell"},   {"gzwrite", "fwrite"}, {"gzputs", "fwrite"},
    };
    // The spare row stays all zero and ends the table: 12 names make 13 rows.
    vorn_function_entry rows[std::size(names) + 1] = {};
    for (vorn_function_entry* row = rows; auto [alias, original] : names) {
        // The search has no stop at the table's end, so every original listed above must exist in
        // the standard table.
        const vorn_function_entry* found = kiv_functions_file_stream;
        while (found->name != original) ++found;
        *row = *found;
        // Only the name is replaced; the rest of the row stays that of the original. Two aliases
        // may share one original, as gzwrite and gzputs do with fwrite.
        row++->name = alias;
    }
    // The rows die when this function returns, so nothing may point to them afterwards. The alias
    // names are literals and live on.
    vorn_register_functions(nullptr, rows, nullptr, type);
}

int kiv_zlib_module_startup(int type, int module_number) {
    for (const vorn_function_entry* functions : {kiv_zlib_file_functions, kiv_zlib_output_functions})
        vorn_register_functions(nullptr, functions, nullptr, type);
    register_stream_functions(type);
    kiv_register_url_stream_wrapper("compress.zlib", &kiv_stream_gzip_wrapper);
    kiv_stream_filter_register_factory("zlib.*", &kiv_zlib_filter_factory);
    kiv_zlib_register_context_types(module_number);
    vorn_register_constants(constants, module_number);
    kiv_zlib_output_startup(module_number);
    return SUCCESS;
}

int kiv_zlib_module_shutdown(int, int module_number) {
    kiv_unregister_url_stream_wrapper("compress.zlib");
    kiv_stream_filter_unregister_factory("zlib.*");
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

void kiv_zlib_module_info(vorn_module_entry* module) {
    kiv_info_print_table_start();
    kiv_info_print_table_header(2, "ZLib Support", "enabled");
    kiv_info_print_table_row(2, "Stream Wrapper", "compress.zlib://");
    kiv_info_print_table_row(2, "Stream Filter", "zlib.inflate, zlib.deflate");
    kiv_info_print_table_row(2, "Compiled Version", ZLIB_VERSION);
    // The row above shows the version of the header used in compiling, this one asks the library
    // that is running; the two can differ when zlib is linked dynamically.
    kiv_info_print_table_row(2, "Linked Version", zlibVersion());
    kiv_info_print_table_end();
    display_ini_entries(module);
}

} // namespace

extern "C" {
vorn_module_entry zlib_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "zlib",
    .functions = kiv_zlib_text_functions,
    .module_startup = kiv_zlib_module_startup,
    .module_shutdown = kiv_zlib_module_shutdown,
    .request_startup = kiv_zlib_output_request_startup,
    .info = kiv_zlib_module_info,
    .version = KIV_VERSION,
    .post_deactivate = kiv_zlib_output_after_request,
    .build_id = VORN_BUILD_ID,
};
}
