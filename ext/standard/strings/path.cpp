/*
 * Splits paths into directory, name, extension and the name without it, working on the text alone
 * without looking at the file system. The three script functions share kiv_basename and
 * kiv_dirname, which C callers can use too. pathinfo builds on both and either returns its array
 * or picks one string out of it.
 */
#include "path.h"

#include "Vorn/compiler/vorn_compile.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// Bits that can be combined; only the full 15 makes pathinfo return an array.
enum pathinfo_part : int64_t { DIRNAME = 1, BASENAME = 2, EXTENSION = 4, FILENAME = 8, ALL_PARTS = 15 };

void fn_basename(vorn_execute_data* frame, vval* return_value) {
    std::string_view path, suffix;
    if (!read_args(frame, path, OPTIONAL, suffix)) return;
    return_value->set_new_string(kiv_basename(path.data(), path.size(), suffix.data(), suffix.size()));
}

// The directory above, as many levels up.
vorn_string* directory_of(std::string_view path, int64_t levels) {
    vorn_string* directory = vorn_string_init(path);
    for (; levels > 0; --levels) {
        size_t length = kiv_dirname(directory->bytes, directory->len);
        // When a step no longer shortens the path there is nothing above it, so a huge number of
        // levels ends early.
        bool at_top = length >= directory->len;
        directory->len = length;
        if (at_top) break;
    }
    return directory;
}

void fn_dirname(vorn_execute_data* frame, vval* return_value) {
    std::string_view path;
    int64_t levels = 1;
    if (!read_args(frame, path, OPTIONAL, levels)) return;
    if (levels < 1) return kiv_warn("Invalid argument, levels must be >= 1");
    return_value->set_new_string(directory_of(path, levels));
}

void fn_pathinfo(vorn_execute_data* frame, vval* return_value) {
    std::string_view path;
    int64_t options = ALL_PARTS;
    if (!read_args(frame, path, OPTIONAL, options)) return;

    vval parts;
    array_init(&parts);
    if (options & DIRNAME) {
        vorn_string* directory = directory_of(path, 1);
        if (directory->len) add_assoc_str(&parts, "dirname", directory);
        else vorn_string_free(directory);
    }
    vorn_string* name = kiv_basename(path.data(), path.size(), nullptr, 0);
    std::string_view file = vorn_view(name);
    // The last dot counts: "a.tar.gz" has the extension gz and the filename a.tar. Without a dot
    // there is no extension, and the filename is the whole name.
    size_t dot = file.rfind('.');
    if (options & BASENAME) add_assoc_str(&parts, "basename", vorn_string_copy(name));
    if (options & EXTENSION && dot != file.npos) add_assoc_string(&parts, "extension", file.substr(dot + 1));
    if (options & FILENAME) add_assoc_string(&parts, "filename", file.substr(0, dot));
    vorn_string_release(name);

    if (options == ALL_PARTS) return vval_move(return_value, &parts);
    // For other options the first part that was added is the answer, in the order of the blocks
    // above. With 12 and the path "a" there is no extension, so the filename is returned.
    if (parts.arr->count) vval_copy(return_value, &parts.arr->data[0].val);
    else return_value->set_empty_string();
    vval_release(&parts);
}

} // namespace

extern "C" {

// No character set of a locale has "/" inside a character, so bytes are enough.
vorn_string* kiv_basename(const char* path, size_t length, const char* suffix, size_t suffix_length) {
    std::string_view name{path, length}, ending{suffix, suffix_length};
    // Slashes at the end don't count, so "/a/b/" gives b. For a path of nothing but slashes npos +
    // 1 wraps to 0, which leaves an empty name.
    name = name.substr(0, name.find_last_not_of('/') + 1);
    name.remove_prefix(name.rfind('/') + 1);
    // A suffix that is the whole name stays, so the result isn't emptied: ".txt" without ".txt" is
    // still ".txt".
    if (ending.size() < name.size() && name.ends_with(ending)) name.remove_suffix(ending.size());
    return vorn_string_init(name);
}

size_t kiv_dirname(char* path, size_t length) { return vorn_dirname(path, length); }
}

extern const vorn_function_entry kiv_functions_string_path[] = {
    function<"basename($path, $suffix=)">(fn_basename),
    function<"dirname($path, $levels=)">(fn_dirname),
    function<"pathinfo($path, $options=)">(fn_pathinfo),
    function_table_end,
};
