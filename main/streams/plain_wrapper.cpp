// The wrapper of plain files: opening, directories, and everything that is done to a path.
#include <dirent.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utime.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/base/vorn_platform.h"
#include "Vorn/base/vorn_undo.h"
#include "glob_stream.h"
#include "kiv_files.h"
#include "main/kiv_basedir.h"
#include "stream_calls.h"

namespace {

// Some operations are given the whole URL.
const char* local_path(const char* path) {
    // The result points into the argument itself, so it lives no longer than the string it came
    // from.
    if (!vorn_starts_with_ci(path, "file://")) return path;
    return path + kiv_file_url_head(path).size();
}

// Removing or renaming can change what a name resolves to, so those callers pass true. Times,
// owner and rights can't, so plain_metadata passes false.
void forget_stat(bool with_realpath) { kiv_clear_stat_cache(with_realpath, nullptr, 0); }

kiv_stream* plain_open(kiv_stream_wrapper*, const char* path, const char* mode, int options, vorn_string** opened_path,
                       kiv_stream_context*) {
    path = local_path(path);
    char room[KIV_MAXPATHLEN];
    if (!(options & STREAM_SKIP_OPEN_BASEDIR) && !kiv_confine(&path, room)) return nullptr;
    return _kiv_stream_fopen(path, mode, opened_path, options);
}

int plain_url_stat(kiv_stream_wrapper*, const char* path, int flags, kiv_stream_statbuf* ssb, kiv_stream_context*) {
    path = local_path(path);
    char room[KIV_MAXPATHLEN];
    // The flag picks the check and the call together. If one followed the link and the other
    // didn't, the path checked would not be the file described.
    const bool of_link = flags & STREAM_URL_STAT_LINK;
    if (!(of_link ? kiv_confine_link : kiv_confine)(&path, room, !(flags & STREAM_URL_STAT_QUIET))) return -1;
    return (of_link ? lstat : stat)(path, ssb);
}

kiv_stream* plain_dir_open(kiv_stream_wrapper*, const char* path, const char* mode, int options,
                           vorn_string** opened_path, kiv_stream_context* context) {
    // This comes before local_path and the check, so the glob opener gets path and options as they
    // were given.
    if (options & STREAM_GLOB_DIR_OPEN)
        return kiv_glob_stream_wrapper.wops->dir_opener(&kiv_glob_stream_wrapper, path, mode, options, opened_path,
                                                        context);
    path = local_path(path);
    char room[KIV_MAXPATHLEN];
    if (!(options & STREAM_SKIP_OPEN_BASEDIR) && !kiv_confine(&path, room)) return nullptr;
    DIR* dir = opendir(path);
    if (!dir) return nullptr;
    kiv_stream* stream;
    // Until the stream exists, only this function holds the handle, so a fatal error during the
    // allocation has to close it. Afterwards it belongs to the stream, and dir_close closes it.
    vorn_undo_if_fatal([&] { stream = _kiv_stream_alloc(&kiv_plain_files_dir_ops, dir, nullptr, mode); },
                       [=] { closedir(dir); });
    return stream;
}

// One call gives one entry. Any other size than a whole kiv_stream_dirent gives 0 and leaves the
// directory where it stands.
size_t dir_read(kiv_stream* stream, char* buffer, size_t count) {
    if (count != sizeof(kiv_stream_dirent)) return 0;
    auto* dir = static_cast<DIR*>(stream->abstract);
    // readdir returns null at the end as well as on an error, and sets errno only for the error.
    // An older value left here would look like a failure.
    errno = 0;
    if (const dirent* entry = readdir(dir)) {
        kiv_strlcpy(buffer, entry->d_name, count);
        return count;
    }
    // On a share that has gone, the names so far must not pass for all of them. In /proc, an error is only the end.
    if (const int error = errno; error && !kiv_is_open_below("/proc/", dirfd(dir))) {
        stream->flags |= STREAM_FLAG_CORRUPT;
        kiv_warn("%s", std::strerror(error));
        errno = error; // callers report it, too
    }
    return 0;
}

int dir_close(kiv_stream* stream, int) { return closedir(static_cast<DIR*>(stream->abstract)); }

// Offset and whence are not looked at: each seek goes back to the first entry.
int dir_rewind(kiv_stream* stream, int64_t, int, int64_t*) {
    rewinddir(static_cast<DIR*>(stream->abstract));
    return 0;
}

// The system's reason as a warning about the path.
int refuse(const char* path) {
    // errno must still be that of the failed call. The 0 lets callers return this as their own
    // failure.
    kiv_error_docref1(nullptr, path, E_WARNING, "%s", std::strerror(errno));
    return 0;
}

int plain_unlink(kiv_stream_wrapper*, const char* url, int options, kiv_stream_context*) {
    const char* path = local_path(url);
    char room[KIV_MAXPATHLEN];
    // unlink, rmdir and rename act on the name itself, even when it is a symbolic link, while open
    // and stat follow it. These three share this check.
    if (!kiv_confine_name(&path, room)) return 0;
    if (unlink(path) != 0) return options & STREAM_REPORT_ERRORS ? refuse(local_path(url)) : 0;
    forget_stat(true);
    return 1;
}

int plain_rmdir(kiv_stream_wrapper*, const char* url, int, kiv_stream_context*) {
    const char* path = local_path(url);
    char room[KIV_MAXPATHLEN];
    if (!kiv_confine_name(&path, room)) return 0;
    if (rmdir(path) != 0) return refuse(local_path(url));
    forget_stat(true);
    return 1;
}

// A rename to another file system: owner and rights are taken along as far as the process may.
bool move_by_copy(const char* from, const char* to) {
    auto report = [=] { // True when the move may go on all the same.
        // Read first, since the warning may change errno.
        int error = errno;
        kiv_error_docref2(nullptr, from, to, E_WARNING, "%s", std::strerror(error));
        // An ordinary process may not give files away, so EPERM from chown or chmod warns and the
        // move goes on. Other errors end it.
        return error == EPERM;
    };
    struct stat st;
    if (kiv_copy_file(from, to) != SUCCESS || stat(from, &st) != 0) {
        report();
        return false;
    }
    if (chown(to, st.st_uid, st.st_gid) != 0 && !report()) return false;
    // After chown, because a change of owner can clear the set-user-ID and set-group-ID bits.
    if (chmod(to, st.st_mode) != 0 && !report()) return false;
    // The source goes last, so an earlier failure leaves it in place. Here even EPERM means
    // failure, so the result of report is dropped.
    if (unlink(from) == 0) return true;
    report();
    return false;
}

int plain_rename(kiv_stream_wrapper*, const char* from, const char* to, int, kiv_stream_context*) {
    if (!from || !to) return 0;
    from = local_path(from), to = local_path(to);
    // Warnings name the paths as the caller gave them, since the check may change from and to.
    const char *given_from = from, *given_to = to;
    char room[2][KIV_MAXPATHLEN];
    if (!kiv_confine_name(&from, room[0]) || !kiv_confine_name(&to, room[1])) return 0;
    if (rename(from, to) != 0) {
        if (errno != EXDEV) {
            kiv_error_docref2(nullptr, given_from, given_to, E_WARNING, "%s", std::strerror(errno));
            return 0;
        }
        // A file created with 0666 starts as 0600 under this mask, until move_by_copy sets the
        // rights of the source.
        mode_t mask = umask(077); // nobody else reads the copy before it has its rights
        bool moved;
        // The mask belongs to the whole process, so it is put back on both ways out, after a fatal
        // error too.
        vorn_undo_if_fatal([&] { moved = move_by_copy(from, to); }, [=] { umask(mask); });
        umask(mask);
        if (!moved) return 0;
    }
    forget_stat(true);
    return 1;
}

int plain_mkdir(kiv_stream_wrapper*, const char* path, int mode, int options, kiv_stream_context*) {
    path = local_path(path);
    auto rights = static_cast<mode_t>(mode);
    if (!(options & STREAM_MKDIR_RECURSIVE)) return kiv_mkdir(path, rights) == 0;

    char whole[KIV_MAXPATHLEN];
    if (!expand_filepath(path, whole)) {
        kiv_warn("Invalid path");
        return 0;
    }
    size_t length = std::strlen(whole);
    while (length > 1 && whole[length - 1] == '/') whole[--length] = 0;

    // The deepest folder that is there; those below it are made one by one.
    auto exists = [&whole](size_t end) {
        struct stat st;
        // The path is cut in place for stat, then mended. At the full length this only swaps the
        // final zero for itself.
        char behind = std::exchange(whole[end], 0);
        bool there = stat(whole, &st) == 0;
        whole[end] = behind;
        return there;
    };
    // With only /a there, /a/b/c gives known 4, where /a/b is missing, then 2, where /a exists.
    // The loop below makes /a/b and then /a/b/c. The whole path is never tested here, so if it
    // exists already, mkdir fails with EEXIST and the result is 0.
    size_t known = length;
    do known = std::string_view(whole, known).rfind('/');
    while (known && known != std::string_view::npos && !exists(known));
    // Only a removed working directory leaves the path relative, and nothing can be made there.
    if (known == std::string_view::npos) return kiv_mkdir(path, rights) == 0;

    while (known < length) {
        // For the last folder find returns npos, the largest value, and min turns it into length.
        size_t end = std::min(std::string_view(whole, length).find('/', known + 1), length);
        char behind = std::exchange(whole[end], 0);
        // Each is checked, since the folders above it may be others by now.
        const char* folder = whole;
        char room[KIV_MAXPATHLEN];
        if (!kiv_confine(&folder, room)) return 0;
        // Another process may make the same folders. Only the last one is the caller's alone.
        if (mkdir(folder, rights) != 0 && (end == length || errno != EEXIST)) {
            kiv_warn("%s", std::strerror(errno));
            return 0;
        }
        // Without the slash back in place, the next folder's path would still end here.
        whole[end] = behind;
        known = end;
    }
    return 1;
}

int warn_about(const char* path, const char* format, const char* what) {
    kiv_error_docref1(nullptr, path, E_WARNING, format, what);
    return 0;
}

// Returns 0 when the warning is already out, and -1 when the caller has to report errno. Null
// times mean the current time to utime.
int touch(const char* path, const utimbuf* times) {
    if (!kiv_create_missing_file(path)) {
        kiv_error_docref1(nullptr, path, E_WARNING, "Unable to create file %s because %s", path, std::strerror(errno));
        return 0;
    }
    return utime(path, times) == 0 ? 1 : -1;
}

int plain_metadata(kiv_stream_wrapper*, const char* path, int option, void* value, kiv_stream_context*) {
    path = local_path(path);
    char room[KIV_MAXPATHLEN];
    if (!kiv_confine(&path, room)) return 0;
    // chown leaves an id of -1 alone, so the owner and group cases each fill in one and share the
    // same call.
    uid_t uid = static_cast<uid_t>(-1); // unchanged
    gid_t gid = static_cast<gid_t>(-1);
    int result;
    // The option decides what value points to: a utimbuf for touch, text for names, an int64_t for
    // ids and rights.
    switch (option) {
    case STREAM_META_TOUCH:
        result = touch(path, static_cast<utimbuf*>(value));
        if (result == 0) return 0;
        break;
    case STREAM_META_OWNER_NAME:
    case STREAM_META_OWNER:
        if (option == STREAM_META_OWNER) uid = static_cast<uid_t>(*static_cast<int64_t*>(value));
        else if (kiv_get_uid_by_name(static_cast<char*>(value), &uid) != SUCCESS)
            return warn_about(path, "Unable to find uid for %s", static_cast<char*>(value));
        result = chown(path, uid, gid);
        break;
    case STREAM_META_GROUP_NAME:
    case STREAM_META_GROUP:
        if (option == STREAM_META_GROUP) gid = static_cast<gid_t>(*static_cast<int64_t*>(value));
        else if (kiv_get_gid_by_name(static_cast<char*>(value), &gid) != SUCCESS)
            return warn_about(path, "Unable to find gid for %s", static_cast<char*>(value));
        result = chown(path, uid, gid);
        break;
    case STREAM_META_ACCESS: result = chmod(path, static_cast<mode_t>(*static_cast<int64_t*>(value))); break;
    default: kiv_error_docref1(nullptr, path, E_WARNING, "Unknown option %d for stream_metadata", option); return 0;
    }
    // Nothing that may change errno can go between the system call and this line.
    if (result < 0) return warn_about(path, "Operation failed: %s", std::strerror(errno));
    forget_stat(false);
    return 1;
}

// Entries not named are null. Without stream_stat, _kiv_stream_stat turns to the stream's own ops.
constexpr kiv_stream_wrapper_ops plain_files_wops = {
    .stream_opener = plain_open,
    .url_stat = plain_url_stat,
    .dir_opener = plain_dir_open,
    .label = "plainfile",
    .unlink = plain_unlink,
    .rename = plain_rename,
    .mkdir = plain_mkdir,
    .rmdir = plain_rmdir,
    .metadata = plain_metadata,
};

} // namespace

extern "C" {

// There is no write entry, so _kiv_stream_write returns 0 for a directory.
const kiv_stream_ops kiv_plain_files_dir_ops = {
    .read = dir_read, .close = dir_close, .label = "dir", .seek = dir_rewind};

kiv_stream_wrapper kiv_plain_files_wrapper = {&plain_files_wops, nullptr, 0};
}
