#include <sys/mman.h>

#include "Vorn/runtime/vorn_api.h"
#include "main/kiv_upload.h"
#include "tests/native/engine_start.cpp"

namespace {
std::string_view body;
unsigned uploads;
} // namespace

// Names made by chance would steer the fuzzer another way in each run. The files exist in memory only.
extern "C" int mkostemp(char* name, int) {
    std::snprintf(name + std::strlen(name) - 6, 7, "%06u", ++uploads);
    return memfd_create("upload", 0);
}

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    engine_at_startup([] {
        const vorn_ini_entry_def entries[] = {ini_entry("max_file_uploads", "3", INI_ALL), ini_table_end};
        vorn_register_ini_entries(entries, 0);
    });
    engine_start();
    core_globals.upload_tmp_dir = const_cast<char*>("/proc"); // where no file can be deleted by mistake
    core_globals.file_uploads = true;
    core_globals.max_input_vars = 5;
    core_globals.max_input_nesting_level = 3;
    core_globals.upload_max_filesize = 100;
    zovu_module_record.zovu_error = vorn_error;
    zovu_module_record.input_filter = kiv_default_input_filter;
    zovu_module_record.read_post = [](char* buffer, size_t count) {
        size_t length = body.copy(buffer, count);
        body.remove_prefix(length);
        return length;
    };
    return 0;
}

// The first line is the content type, the rest the body.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t size) {
    std::string_view input{reinterpret_cast<const char*>(data), size};
    std::string type{input.substr(0, input.find('\n'))};
    body = input.substr(std::min(type.size() + 1, size));
    vval variables, &files = core_globals.http_globals[TRACK_VARS_FILES];
    array_init(&variables);
    files.set_undef();
    uploads = 0;
    rfc1867_post_handler(type.data(), &variables);
    destroy_uploaded_files_hash();
    vval_release(&variables);
    vval_release(&files);
    engine_take_errors();
    return 0;
}
