// The files that came with the request.
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"
#include "main/streams/kiv_files.h"
#include "main/streams/kiv_streams.h"
#include "main/zovu.h"

namespace {

// With no uploads in the request, the answer is false before the arguments are even read.
void fn_is_uploaded_file(vorn_execute_data* frame, vval* return_value) {
    vorn_array* uploads = zovu_globals.rfc1867_uploaded_files;
    if (!uploads) return return_value->set_false();
    vorn_string* path;
    if (read_args(frame, path)) return_value->set_bool(vorn_hash_exists(uploads, path));
}

void fn_move_uploaded_file(vorn_execute_data* frame, vval* return_value) {
    vorn_array* uploads = zovu_globals.rfc1867_uploaded_files;
    if (!uploads) return return_value->set_false();
    vorn_string *path, *new_path;
    if (!read_args(frame, path, as_path(new_path))) return;
    return_value->set_false();
    const char* target = new_path->bytes;
    char room[KIV_MAXPATHLEN];
    // A path that isn't in the table of this request's uploads is refused before the disk is
    // touched.
    if (!vorn_hash_exists(uploads, path) || !kiv_confine_name(&target, room)) return;
    if (std::rename(path->bytes, target) == 0) {
        // The mask can only be read by setting it, so it is put back at once. A rename keeps the
        // file's old mode; with a mask of 022 the file now gets 0644. If that fails, the move
        // still counts.
        mode_t mask = umask(077);
        umask(mask);
        if (chmod(target, 0666 & ~mask) != 0) kiv_warn("%s", std::strerror(errno));
    } else if (kiv_copy_file_ex(path->bytes, target, STREAM_SKIP_OPEN_BASEDIR) == SUCCESS) {
        // Here rename failed, as it does between file systems, and the copy left the original in
        // place.
        unlink(path->bytes);
    } else {
        return kiv_warn("Unable to move '%s' to '%s'", path->bytes, new_path->bytes);
    }
    // A second call for the same path gives false, while a failed move leaves the entry for
    // another try.
    vorn_hash_del(uploads, path);
    return_value->set_true();
}

} // namespace

extern const vorn_function_entry kiv_functions_uploads[] = {
    function<"is_uploaded_file($path)">(fn_is_uploaded_file),
    function<"move_uploaded_file($path, $new_path)">(fn_move_uploaded_file),
    function_table_end,
};
