// The status of files by name, the stat cache, and who may do what with a file.
#include "filestat.h"

#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <utime.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "ext/standard/standard.h"
#include "file.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"
#include "main/streams/kiv_streams.h"

namespace {

bool is_link_query(int query) { return query == KIV_STAT_TYPE || query == KIV_STAT_IS_LINK || query == KIV_STAT_LSTAT; }
bool is_quiet_query(int query) { return query >= KIV_STAT_IS_WRITABLE && query <= KIV_STAT_EXISTS; }

int access_mode(int query) { // −1: not for access()
    switch (query) {
    case KIV_STAT_IS_WRITABLE: return W_OK;
    case KIV_STAT_IS_READABLE: return R_OK;
    case KIV_STAT_IS_EXECUTABLE: return X_OK;
    case KIV_STAT_EXISTS: return F_OK;
    default: return -1;
    }
}

bool is_in_group(gid_t group) {
    if (group == getgid()) return true;
    int count = getgroups(0, nullptr);
    if (count <= 0) return false;
    auto* groups = emalloc_array<gid_t>(static_cast<size_t>(count));
    count = getgroups(count, groups);
    bool found = false;
    for (int i = 0; i < count && !found; ++i) found = groups[i] == group;
    _efree(groups);
    return found;
}

// By the mode alone, for what isn't a plain file.
bool mode_allows(const struct stat& st, int access) {
    int shift = st.st_uid == getuid() ? 6 : is_in_group(st.st_gid) ? 3 : 0;
    return st.st_mode >> shift & static_cast<mode_t>(access);
}

const char* type_name(mode_t mode) {
    switch (mode & S_IFMT) {
    case S_IFIFO: return "fifo";
    case S_IFCHR: return "char";
    case S_IFDIR: return "dir";
    case S_IFBLK: return "block";
    case S_IFREG: return "file";
    case S_IFLNK: return "link";
    case S_IFSOCK: return "socket";
    }
    kiv_error_docref0(nullptr, E_NOTICE, "Unknown file type (%d)", static_cast<int>(mode & S_IFMT));
    return "unknown";
}

void answer(const struct stat& st, int query, vval* result) {
    switch (query) {
    case KIV_STAT_PERMS: return result->set_long(st.st_mode);
    case KIV_STAT_INODE: return result->set_long(static_cast<int64_t>(st.st_ino));
    case KIV_STAT_SIZE: return result->set_long(st.st_size);
    case KIV_STAT_OWNER: return result->set_long(st.st_uid);
    case KIV_STAT_GROUP: return result->set_long(st.st_gid);
    case KIV_STAT_ATIME: return result->set_long(st.st_atime);
    case KIV_STAT_MTIME: return result->set_long(st.st_mtime);
    case KIV_STAT_CTIME: return result->set_long(st.st_ctime);
    case KIV_STAT_TYPE: return result->set_new_string(vorn_string_init(std::string_view(type_name(st.st_mode))));
    case KIV_STAT_IS_WRITABLE:
    case KIV_STAT_IS_READABLE:
    case KIV_STAT_IS_EXECUTABLE: return result->set_bool(mode_allows(st, access_mode(query)));
    case KIV_STAT_IS_FILE: return result->set_bool(S_ISREG(st.st_mode));
    case KIV_STAT_IS_DIR: return result->set_bool(S_ISDIR(st.st_mode));
    case KIV_STAT_IS_LINK: return result->set_bool(S_ISLNK(st.st_mode));
    case KIV_STAT_EXISTS: return result->set_true();
    case KIV_STAT_LSTAT:
    case KIV_STAT_STAT: return kiv_stat_to_array(&st, result);
    }
    kiv_warn("Didn't understand stat call");
}

template <int query> void fn_stat(vorn_execute_data* frame, vval* return_value) {
    std::string_view filename;
    if (read_args(frame, as_path(filename))) kiv_stat(filename.data(), filename.size(), query, return_value);
}

// Plain paths are changed directly. Null: the wrapper's own operation does it.
const char* plain_path(const kiv_stream_wrapper* wrapper, const char* filename) {
    return wrapper == &kiv_plain_files_wrapper && !vorn_starts_with_ci(filename, "file://") ? filename : nullptr;
}

bool change_by_wrapper(kiv_stream_wrapper* wrapper, const char* filename, int option, void* value,
                       const char* function) {
    if (wrapper && wrapper->wops->metadata) return wrapper->wops->metadata(wrapper, filename, option, value, nullptr);
    kiv_warn("Can not call %s() for a non-standard stream", function);
    return false;
}

// Owners and groups differ in these.
struct holder_kind {
    const char* function;
    int id_option, name_option;
    const char* unknown;
    int (*id_by_name)(const char* name, uint32_t* id);
};
constexpr holder_kind owners = {"chown", STREAM_META_OWNER, STREAM_META_OWNER_NAME, "Unable to find uid for %s",
                                kiv_get_uid_by_name};
constexpr holder_kind groups = {"chgrp", STREAM_META_GROUP, STREAM_META_GROUP_NAME, "Unable to find gid for %s",
                                kiv_get_gid_by_name};

bool change_holder(const holder_kind& kind, const char* filename, vval* holder, bool of_link) {
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(filename, nullptr, 0);
    const char* path = plain_path(wrapper, filename);
    bool by_name = holder->is_string();
    if (!path && !(wrapper && wrapper->wops->metadata))
        return change_by_wrapper(wrapper, filename, 0, nullptr, kind.function);
    if (!by_name && !holder->is_long()) {
        kiv_warn("parameter 2 should be string or int, %s given", vorn_vval_type_name(holder));
        return false;
    }
    if (!path)
        return change_by_wrapper(wrapper, filename, by_name ? kind.name_option : kind.id_option,
                                 by_name ? static_cast<void*>(holder->str->bytes) : &holder->num, kind.function);

    auto id = static_cast<uint32_t>(holder->num);
    if (by_name && kind.id_by_name(holder->str->bytes, &id) != SUCCESS) {
        kiv_warn(kind.unknown, holder->str->bytes);
        return false;
    }
    char room[KIV_MAXPATHLEN];
    if (!(of_link ? kiv_confine_name(&path, room) : kiv_confine(&path, room))) return false;
    constexpr uint32_t unchanged = UINT32_MAX;
    bool is_owner = &kind == &owners;
    return kiv_succeeded((of_link ? lchown : chown)(path, is_owner ? id : unchanged, is_owner ? unchanged : id));
}

// One function serves chown and chgrp, and their kin for links themselves.
template <const holder_kind& kind, bool of_link> void fn_change_holder(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    vval* holder;
    if (read_args(frame, as_path(filename), holder))
        return_value->set_bool(change_holder(kind, filename->bytes, vval_deref(holder), of_link));
    else if (&kind == &groups) return_value->set_false();
}

void fn_chmod(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    int64_t mode;
    if (!read_args(frame, as_path(filename), mode)) return;
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(filename->bytes, nullptr, 0);
    const char* path = plain_path(wrapper, filename->bytes);
    char room[KIV_MAXPATHLEN];
    return_value->set_bool(path ? kiv_confine(&path, room) && kiv_succeeded(chmod(path, static_cast<mode_t>(mode)))
                                : change_by_wrapper(wrapper, filename->bytes, STREAM_META_ACCESS, &mode, "chmod"));
}

bool touch(const char* filename, utimbuf* times) {
    if (!*filename) return false;
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(filename, nullptr, 0);
    if (const char* path = plain_path(wrapper, filename)) {
        char room[KIV_MAXPATHLEN];
        if (!kiv_confine(&path, room)) return false;
        if (!kiv_create_missing_file(path)) {
            kiv_warn("Unable to create file %s because %s", plain_path(wrapper, filename), std::strerror(errno));
            return false;
        }
        return utime(path, times) == 0 || (kiv_warn("Utime failed: %s", std::strerror(errno)), false);
    }
    if (times || (wrapper && wrapper->wops->metadata))
        return change_by_wrapper(wrapper, filename, STREAM_META_TOUCH, times, "touch");
    kiv_stream* stream = _kiv_stream_open_wrapper_ex(filename, "c", STREAM_REPORT_ERRORS, nullptr, nullptr);
    if (stream) kiv_stream_close(stream);
    return stream;
}

void fn_touch(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    int64_t time = 0, atime = 0;
    if (!read_args(frame, as_path(filename), OPTIONAL, time, atime)) return;
    uint32_t given = frame->num_args();
    utimbuf times{given > 2 ? atime : time, time};
    return_value->set_bool(touch(filename->bytes, given > 1 ? &times : nullptr));
}

// One function serves the total and the free space.
template <auto blocks> void fn_disk_space(vorn_execute_data* frame, vval* return_value) {
    vorn_string* directory;
    if (!read_args(frame, as_path(directory))) return;
    struct statvfs fs;
    return_value->set_false();
    const char* path = directory->bytes;
    char room[KIV_MAXPATHLEN];
    if (!kiv_confine(&path, room) || !kiv_succeeded(statvfs(path, &fs))) return;
    return_value->set_double(static_cast<double>(fs.*blocks) *
                             static_cast<double>(fs.f_frsize ? fs.f_frsize : fs.f_bsize));
}

void fn_clearstatcache(vorn_execute_data* frame, vval*) {
    bool clear_realpath_cache = false;
    std::string_view filename;
    if (read_args(frame, OPTIONAL, clear_realpath_cache, as_path(filename)))
        kiv_clear_stat_cache(clear_realpath_cache, filename.data(), filename.size());
}

void fn_realpath_cache_size(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_long(realpath_cache_size());
}

// The cache is the process's, and holds the names that other sites' scripts have used.
bool is_shown(const realpath_cache_bucket* bucket) {
    return kiv_is_within_open_basedir(bucket->path) && kiv_is_within_open_basedir(bucket->realpath);
}

void fn_realpath_cache_get(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    realpath_cache_bucket** buckets = realpath_cache_get_buckets();
    for (int64_t i = 0; i < realpath_cache_max_buckets(); ++i)
        for (const realpath_cache_bucket* b = buckets[i]; b; b = b->next) {
            if (!is_shown(b)) continue;
            vval entry;
            array_init(&entry);
            if (b->key <= INT64_MAX) add_assoc_long(&entry, "key", static_cast<int64_t>(b->key));
            else add_assoc_double(&entry, "key", static_cast<double>(b->key));
            add_assoc_bool(&entry, "is_dir", b->is_dir);
            add_assoc_string(&entry, "realpath", {b->realpath, b->realpath_len});
            add_assoc_long(&entry, "expires", b->expires);
            vorn_hash_str_update(return_value->arr, {b->path, b->path_len}, &entry);
        }
}

} // namespace

extern "C" {

void kiv_stat(const char* filename, size_t length, int query, vval* result) {
    result->set_false();
    if (!length) return;
    const char* path;
    if (kiv_stream_locate_url_wrapper(filename, &path, 0) == &kiv_plain_files_wrapper) {
        char room[KIV_MAXPATHLEN];
        if (!kiv_confine(&path, room)) return;
        if (int mode = access_mode(query); mode >= 0) return result->set_bool(access(path, mode) == 0);
    }
    bool link = is_link_query(query), quiet = is_quiet_query(query);
    kiv_stream_statbuf ssb;
    if (_kiv_stream_stat_path(filename, (link ? STREAM_URL_STAT_LINK : 0) | (quiet ? STREAM_URL_STAT_QUIET : 0), &ssb,
                              nullptr) == 0)
        return answer(ssb, query, result);
    if (!quiet) kiv_warn("%sstat failed for %s", link ? "L" : "", filename);
}
}

extern const kiv_submodule kiv_submodule_filestat = {
    .name = "filestat",
    .after_request = [] { kiv_clear_stat_cache(false, nullptr, 0); },
};

extern const vorn_function_entry kiv_functions_filestat[] = {
    function<"fileperms($filename)">(fn_stat<KIV_STAT_PERMS>),
    function<"fileinode($filename)">(fn_stat<KIV_STAT_INODE>),
    function<"filesize($filename)">(fn_stat<KIV_STAT_SIZE>),
    function<"fileowner($filename)">(fn_stat<KIV_STAT_OWNER>),
    function<"filegroup($filename)">(fn_stat<KIV_STAT_GROUP>),
    function<"fileatime($filename)">(fn_stat<KIV_STAT_ATIME>),
    function<"filemtime($filename)">(fn_stat<KIV_STAT_MTIME>),
    function<"filectime($filename)">(fn_stat<KIV_STAT_CTIME>),
    function<"filetype($filename)">(fn_stat<KIV_STAT_TYPE>),
    function<"is_writable($filename)">(fn_stat<KIV_STAT_IS_WRITABLE>),
    function<"is_writeable($filename)">(fn_stat<KIV_STAT_IS_WRITABLE>),
    function<"is_readable($filename)">(fn_stat<KIV_STAT_IS_READABLE>),
    function<"is_executable($filename)">(fn_stat<KIV_STAT_IS_EXECUTABLE>),
    function<"is_file($filename)">(fn_stat<KIV_STAT_IS_FILE>),
    function<"is_dir($filename)">(fn_stat<KIV_STAT_IS_DIR>),
    function<"is_link($filename)">(fn_stat<KIV_STAT_IS_LINK>),
    function<"file_exists($filename)">(fn_stat<KIV_STAT_EXISTS>),
    function<"lstat($filename)">(fn_stat<KIV_STAT_LSTAT>),
    function<"stat($filename)">(fn_stat<KIV_STAT_STAT>),
    function<"chown($filename, $user)">(fn_change_holder<owners, false>),
    function<"chgrp($filename, $group)">(fn_change_holder<groups, false>),
    function<"lchown($filename, $user)">(fn_change_holder<owners, true>),
    function<"lchgrp($filename, $group)">(fn_change_holder<groups, true>),
    function<"chmod($filename, $mode)">(fn_chmod),
    function<"touch($filename, $time=, $atime=)">(fn_touch),
    function<"disk_total_space($directory)">(fn_disk_space<&statvfs::f_blocks>),
    function<"disk_free_space($directory)">(fn_disk_space<&statvfs::f_bavail>),
    function<"diskfreespace($directory)">(fn_disk_space<&statvfs::f_bavail>),
    function<"clearstatcache($clear_realpath_cache=, $filename=)">(fn_clearstatcache),
    function<"realpath_cache_size()">(fn_realpath_cache_size),
    function<"realpath_cache_get()">(fn_realpath_cache_get),
    function_table_end,
};
