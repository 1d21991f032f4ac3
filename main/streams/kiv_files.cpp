/*
 * Holds the stream layer's shared state and does work on files by name: copying, making folders,
 * creating files, looking up owners and dropping cached answers. The shorter copy and mkdir forms
 * only fill in defaults for the fullest one, so a change there reaches them all. Copying goes
 * through stream wrappers, while making folders and creating files call the system directly.
 */
#include "kiv_files.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "kiv_streams.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"

kiv_file_globals file_globals = {.def_chunk_size = KIV_DEFAULT_CHUNK_SIZE};
kiv_stat_cache file_stat_cache;

namespace {

// Decides by inode and device if both sides have an inode number, else by comparing absolute
// paths. If the source's path can't be expanded, the answer is true, so that the copy is refused
// rather than risked.
bool is_same_file(const char* from, const kiv_stream_statbuf& source, const char* to,
                  const kiv_stream_statbuf& target) {
    if (source.st_ino && target.st_ino) return source.st_ino == target.st_ino && source.st_dev == target.st_dev;
    // Not every wrapper knows inodes.
    char absolute_from[KIV_MAXPATHLEN], absolute_to[KIV_MAXPATHLEN];
    if (!expand_filepath(from, absolute_from)) return true;
    return expand_filepath(to, absolute_to) && std::strcmp(absolute_from, absolute_to) == 0;
}

} // namespace

int kiv_copy_file_ctx(const char* from, const char* to, int source_options, kiv_stream_context* context) {
    // As they are now: opening the target would empty the source if both were the same file. What can't be reached is
    // reported when it is opened.
    constexpr int flags = STREAM_URL_STAT_QUIET | STREAM_URL_STAT_NO_CACHE;
    kiv_stream_statbuf source, target;
    int found = _kiv_stream_stat_path(from, flags, &source, context);
    if (found == 0 && S_ISDIR(source.st_mode)) {
        kiv_warn("The first argument to copy() function cannot be a directory");
        return FAILURE;
    }
    // The target is looked up only if the source was found; otherwise its status stays unset and
    // must not be read.
    if (found == 0) found = _kiv_stream_stat_path(to, flags, &target, context);
    if (found == 0 && S_ISDIR(target.st_mode)) {
        kiv_warn("The second argument to copy() function cannot be a directory");
        return FAILURE;
    }
    // A missing target gives -1, which passes this test and lets the copy go on. The same file, or
    // any result other than 0 and -1, ends it without a warning here.
    if (found == 0 ? is_same_file(from, source, to, target) : found != -1) return FAILURE;

    kiv_stream* input =
        _kiv_stream_open_wrapper_ex(from, "rb", source_options | STREAM_REPORT_ERRORS, nullptr, context);
    if (!input) return FAILURE;
    // Mode "wb" empties the target, so it is opened only once the source is open: a source that
    // can't be opened leaves the target as it was.
    kiv_stream* output = _kiv_stream_open_wrapper_ex(to, "wb", STREAM_REPORT_ERRORS, nullptr, context);
    int result = output ? _kiv_stream_copy_to_stream_ex(input, output, STREAM_COPY_ALL, nullptr) : FAILURE;
    kiv_stream_has_stalled(input);
    kiv_stream_close(input);
    // Closing can still lose the last of the data, so a negative result turns a finished copy into
    // a failure.
    return output && kiv_stream_close(output) < 0 ? FAILURE : result;
}

int kiv_copy_file_ex(const char* from, const char* to, int source_options) {
    return kiv_copy_file_ctx(from, to, source_options, nullptr);
}

int kiv_copy_file(const char* from, const char* to) { return kiv_copy_file_ctx(from, to, 0, nullptr); }

int kiv_mkdir_ex(const char* path, mode_t mode, int options) {
    char room[KIV_MAXPATHLEN];
    if (!kiv_confine(&path, room)) return -1;
    int result = mkdir(path, mode);
    if (result != 0 && options & STREAM_REPORT_ERRORS) kiv_warn("%s", std::strerror(errno));
    return result;
}

int kiv_mkdir(const char* path, mode_t mode) { return kiv_mkdir_ex(path, mode, STREAM_REPORT_ERRORS); }

bool kiv_create_missing_file(const char* path) {
    if (access(path, F_OK) == 0) return true;
    FILE* file = std::fopen(path, "a"); // it may be there by now, and not empty
    return file && std::fclose(file) == 0;
}

// A null path alone marks an answer as unknown, so the status buffers can keep their old content.
void kiv_clear_stat_cache(bool clear_realpath_cache, const char* filename, size_t length) {
    for (char** path : {&file_stat_cache.stat_path, &file_stat_cache.lstat_path}) _efree(std::exchange(*path, nullptr));
    if (!clear_realpath_cache) return;
    if (filename && realpath_cache_lookup(filename, length, 0)) realpath_cache_del(filename, length);
    else realpath_cache_clean(); // a path through a link isn't remembered itself, but what it leads to is
}

// The record belongs to the C library and later lookups may overwrite it, so the number is copied
// out at once. On failure *uid is left untouched.
int kiv_get_uid_by_name(const char* name, uid_t* uid) {
    const passwd* user = getpwnam(name);
    if (user) *uid = user->pw_uid;
    return user ? SUCCESS : FAILURE;
}

int kiv_get_gid_by_name(const char* name, gid_t* gid) {
    const group* found = getgrnam(name);
    if (found) *gid = found->gr_gid;
    return found ? SUCCESS : FAILURE;
}
