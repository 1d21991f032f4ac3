// The save handler "files": a file for each session, locked from the first read until the session is closed, so that
// the requests of one visitor take turns.
#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "Vorn/base/vorn_platform.h"
#include "ext/date/kiv_date.h"
#include "main/kiv_basedir.h"
#include "session.h"

using std::string_view;

namespace {

constexpr string_view file_prefix = "sess_";
constexpr size_t unknown_size = SIZE_MAX;

struct ks_files_data {
    char* last_key;   // the id whose file is open, or null
    char* known_path; // of the file for which strict mode accepted the session's id, or null
    char* directory;
    size_t directory_length;
    size_t depth;     // levels of folders, named by the id's first characters
    size_t file_size; // of the open file, or unknown_size
    int32_t mode;     // of a new file
    int32_t descriptor;
    bool is_confined; // by open_basedir

    // `open_basedir` is asked for every path, since a script can put a link in the place of the folder, or of one below
    // it.
    bool may_reach(const char* path) const { return !is_confined || kiv_check_open_basedir_ex(path, false) == 0; }
    bool has_open(const vorn_string* id) const { return descriptor >= 0 && std::strcmp(last_key, id->bytes) == 0; }
    bool knows(const char* path) const { return known_path && std::strcmp(known_path, path) == 0; }
    void close_file() {
        if (descriptor >= 0) close(std::exchange(descriptor, -1));
        _efree(std::exchange(last_key, nullptr));
    }
    // On a network file system, `fstat` may fail for a file that another machine has deleted.
    bool measure() {
        const off_t size = lseek(descriptor, 0, SEEK_END);
        if (size < 0) return false;
        file_size = static_cast<size_t>(size);
        return true;
    }
};

// Null when script code has closed the handler in the middle of a step.
ks_files_data* data_of(void** handler_data) { return static_cast<ks_files_data*>(*handler_data); }

using path_buffer = char[KIV_MAXPATHLEN];

// False when the id is no valid key, is too short or too long for a path, or leads out of open_basedir.
bool ks_files_path(const ks_files_data* data, const vorn_string* id, path_buffer& path) {
    if (!data || kiv_session_valid_key(id->bytes) != SUCCESS) return false;
    const string_view key = id->bytes;
    if (key.size() <= data->depth || data->directory_length + 2 * data->depth + key.size() + 11 > sizeof path)
        return false;
    char* at = vorn_copy_bytes(path, data->directory, data->directory_length);
    *at++ = '/';
    for (char c : key.substr(0, data->depth)) {
        *at++ = c;
        *at++ = '/';
    }
    at += file_prefix.copy(at, file_prefix.size());
    std::strcpy(at, id->bytes);
    return data->may_reach(path);
}

// In a shared folder another user could lay a file ready and read what is written to it.
bool is_trusted(uid_t owner) { return owner == 0 || owner == getuid() || owner == geteuid() || getuid() == 0; }
bool has_trusted_owner(int descriptor) {
    struct stat st;
    return fstat(descriptor, &st) == 0 && is_trusted(st.st_uid);
}

// The mode of a deleted file whose session goes on with a new id. Requests that waited for the file read it all the
// same, as if they had come first. On a network file system, one that has only found the name so far must still be able
// to open it.
constexpr mode_t left_to_waiters = S_ISVTX | S_IRUSR | S_IWUSR;

// Any other deleted file belonged to a session that has ended. On a network file system it may still have a link, since
// a deleted file that is open keeps a name of its own. When nothing else can be learnt there, it is empty.
bool is_over(int descriptor, const path_buffer& path) {
    struct stat opened, named;
    if (fstat(descriptor, &opened) != 0) return lseek(descriptor, 0, SEEK_END) == 0;
    if ((opened.st_mode & 07777) == left_to_waiters) return false;
    return !opened.st_nlink || (lstat(path, &named) == 0 ? named.st_ino != opened.st_ino : errno == ENOENT);
}

// Waits for the lock. False when the session in the file has ended meanwhile.
bool lock_existing(int descriptor, const path_buffer& path) {
    vorn_uninterrupted([=] { return flock(descriptor, LOCK_EX); });
    return !is_over(descriptor, path);
}

// Opens and locks the id's file. False after a warning, when the data may be gone.
//
// When strict mode has accepted an id and its file is gone now, another request has just ended the session. A new file
// would make the id valid again for whoever knows it, so this request goes on with an empty session in memory.
bool ks_files_open_key(ks_files_data* data, const vorn_string* id) {
    if (!data) return false;
    if (data->has_open(id)) return true;
    data->close_file();
    path_buffer path;
    if (!ks_files_path(data, id, path)) {
        if (kiv_session_valid_key(id->bytes) != SUCCESS)
            kiv_warn("The session id is too long or contains illegal characters, valid characters are a-z, A-Z, 0-9 "
                     "and '-,'");
        else
            kiv_warn("Failed to create session data file path. Too short session ID, invalid save_path or path "
                     "lentgth exceeds MAXPATHLEN(%d)",
                     KIV_MAXPATHLEN);
        return false;
    }
    data->last_key = _estrdup(id->bytes);
    data->file_size = unknown_size;
    const bool is_known = data->knows(path);
    const int creates = is_known ? 0 : O_CREAT;
    for (;;) {
        data->descriptor = open(path, O_RDWR | creates | O_NOFOLLOW | O_CLOEXEC, data->mode);
        if (data->descriptor < 0 && is_known && errno == ENOENT) {
            data->descriptor = memfd_create("ended session", MFD_CLOEXEC);
            if (data->descriptor >= 0) return true;
        }
        if (data->descriptor < 0) {
            kiv_warn("open(%s, O_RDWR) failed: %s (%d)", path, std::strerror(errno), errno);
            return false;
        }
        errno = 0;
        const bool is_trusted = has_trusted_owner(data->descriptor);
        if (!is_trusted && errno != ESTALE) { // which means that another machine has just deleted the file
            data->close_file();
            kiv_warn("Session data file is not created by your uid");
            return false;
        }
        if (is_trusted && lock_existing(data->descriptor, path)) return true;
        close(std::exchange(data->descriptor, -1));
    }
}

// The save path is DIRECTORY, DEPTH;DIRECTORY or DEPTH;MODE;DIRECTORY. False after a warning.
bool read_depth_and_mode(const char* save_path, ks_files_data* data) {
    const char* first = std::strchr(save_path, ';');
    if (!first) return true;
    errno = 0;
    data->depth = static_cast<size_t>(std::strtol(save_path, nullptr, 10));
    const char* invalid = errno == ERANGE ? "first" : nullptr;
    if (!invalid && std::strchr(first + 1, ';')) {
        const long mode = std::strtol(first + 1, nullptr, 8);
        if (mode < 0 || mode > 07777) invalid = "second";
        data->mode = static_cast<int32_t>(mode & ~S_ISVTX); // which is the mark of files that are left to waiters
    }
    if (invalid) vorn_error(E_WARNING, "The %s parameter in session.save_path is invalid", invalid);
    return !invalid;
}

int close_files(void** handler_data) {
    ks_files_data* data = data_of(handler_data);
    if (!data) return SUCCESS;
    *handler_data = nullptr;
    data->close_file();
    _efree(data->known_path);
    _efree(data->directory);
    _efree(data);
    return SUCCESS;
}

int open_files(void** handler_data, const char* save_path, const char*) {
    // Only the administrator's own path may lie outside open_basedir. SessionHandler::open takes any other.
    const bool is_confined = kiv_has_open_basedir() && (!*save_path || ks_globals.save_path_is_confined ||
                                                        std::strcmp(save_path, ks_globals.save_path) != 0);
    ks_files_data settings{.mode = 0600, .descriptor = -1, .is_confined = is_confined};
    if (!read_depth_and_mode(save_path, &settings)) return FAILURE;
    const char* directory = *save_path ? ks_directory_of(save_path) : kiv_get_temporary_directory();
    // The working directory may be another when the session is written or destroyed.
    path_buffer absolute;
    if (*directory && *directory != '/' && expand_filepath(directory, absolute)) directory = absolute;
    const char* confined = *directory ? directory : "/";
    path_buffer room;
    if (is_confined && !kiv_confine(&confined, room)) return FAILURE;
    if (*directory) directory = confined;

    if (ks_files_data* before = data_of(handler_data)) // The session is read again.
        settings.known_path = std::exchange(before->known_path, nullptr);
    settings.directory = _estrdup(directory);
    settings.directory_length = std::strlen(directory);
    auto* data = emalloc<ks_files_data>();
    *data = settings;
    close_files(handler_data);
    *handler_data = data;
    return SUCCESS;
}

int read_file(void** handler_data, vorn_string* id, vorn_string** text, int64_t) {
    ks_files_data* data = data_of(handler_data);
    if (!ks_files_open_key(data, id) || !data->measure()) return FAILURE;
    *text = vorn_empty_string;
    if (!data->file_size) return SUCCESS;
    vorn_string* bytes = vorn_string_alloc(data->file_size);
    const ssize_t count = pread(data->descriptor, bytes->bytes, bytes->len, 0);
    const int error = errno;
    if (static_cast<size_t>(count) == bytes->len) {
        *text = bytes;
        return SUCCESS;
    }
    vorn_string_release(bytes);
    if (count < 0) kiv_warn("read failed: %s (%d)", std::strerror(error), error);
    else kiv_warn("read returned less bytes than requested");
    return FAILURE;
}

constexpr int written_in_part = -1;

// A share may write only when a file is closed, and doesn't tell before that its disk is full. The lock stays.
int write_through(int descriptor) {
    const int copy = dup(descriptor);
    if (copy < 0 || close(copy) == 0 || errno == EINTR) return 0;
    const int error = errno;
    fsync(descriptor); // or the next requests are told of it, too, whatever becomes of their text
    return error;
}

// Writes these bytes of the text to their place. The result is 0, an error number or written_in_part.
int write_range(int descriptor, const vorn_string* text, size_t start, size_t end) {
    const ssize_t count = pwrite(descriptor, text->bytes + start, end - start, static_cast<off_t>(start));
    if (count < 0) return errno;
    return static_cast<size_t>(count) == end - start ? write_through(descriptor) : written_in_part;
}

int cut_to(int descriptor, size_t size) { return ftruncate(descriptor, static_cast<off_t>(size)) == 0 ? 0 : errno; }

// The file is never empty in between. When it needs new blocks its new end is written first, so that a full disk is
// noticed while the old text is still whole. A disk that copies what it changes may be full only after that.
int replace_contents(int descriptor, size_t old_size, const vorn_string* text) {
    constexpr size_t block = 4096;
    const bool needs_blocks = text->len > (old_size + block - 1) / block * block;
    const size_t left = needs_blocks ? old_size : text->len;
    int error = needs_blocks ? write_range(descriptor, text, old_size, text->len) : 0;
    if (!error && left) error = write_range(descriptor, text, 0, left);
    if (error && text->len > old_size) cut_to(descriptor, old_size); // else the new end would stay behind the old text
    return !error && text->len < old_size ? cut_to(descriptor, text->len) : error;
}

int ks_files_store(void** handler_data, vorn_string* id, vorn_string* text, int64_t) {
    ks_files_data* data = data_of(handler_data);
    if (!ks_files_open_key(data, id) || (data->file_size == unknown_size && !data->measure())) return FAILURE;
    const int error = replace_contents(data->descriptor, data->file_size, text);
    data->file_size = error ? unknown_size : text->len;
    if (!error) return SUCCESS;
    if (error == written_in_part) kiv_warn("write wrote less bytes than requested");
    else kiv_warn("write failed: %s (%d)", std::strerror(error), error);
    return FAILURE;
}

// The file that is about to take the place of the one at the path, which has room for the dot. No id has a dot in it.
void name_successor(const path_buffer& path, path_buffer& successor) { std::strcat(std::strcpy(successor, path), "."); }

// Keeps an id valid by an empty file, which takes the old one's place in one step: a request that found none in between
// would take the session for ended. Only requests that are on their way still bring the id, so the file gets a time at
// which it may be collected in ten minutes: a site that changes the id on every page would soon have very many of them.
bool leave_empty(const path_buffer& path, int32_t mode) {
    path_buffer made;
    name_successor(path, made);
    if (mknod(made, S_IFREG | static_cast<mode_t>(mode), 0) != 0) return false;
    const int64_t age = std::max<int64_t>(ks_globals.gc_maxlifetime - 600, 0);
    const timespec times[] = {{.tv_nsec = UTIME_OMIT}, {.tv_sec = kiv_time() - age}};
    utimensat(AT_FDCWD, made, times, AT_SYMLINK_NOFOLLOW);
    if (rename(made, path) == 0) return true;
    unlink(made);
    return false;
}

// When the session goes on with a new id, other requests of its visitor still bring the old one. In strict mode an
// empty file keeps that valid: else each of them would get an id of its own, whose cookie takes the new one's place.
// Those that wait for the old file may read it, unless a variable was removed from the session: a token that counts
// once, or all of them at a log-out. New variables come last, so all are there when the first ones have the same names.
// An empty session has nothing to read, and what the others put into the next one is kept. The page itself doesn't
// take the old id from its request again: who logs in there would be open to whoever knows that id.
int destroy_file(void** handler_data, vorn_string* id) {
    kiv_session_globals& g = ks_globals;
    ks_files_data* data = data_of(handler_data);
    path_buffer path;
    if (!ks_files_path(data, id, path)) return FAILURE;
    const bool is_open = data->has_open(id), is_alive = is_open && !is_over(data->descriptor, path);
    const bool goes_on = g.id_changes && is_alive;
    const bool is_replaced = goes_on && g.use_strict_mode && leave_empty(path, data->mode);
    if (is_replaced && g.id) *std::find(g.left_ids, std::end(g.left_ids) - 1, 0) = ks_hash_of_id();
    const bool is_gone = is_replaced || unlink(path) == 0 || access(path, F_OK) != 0;
    if (is_open && is_gone) {
        const bool is_whole = g.read_names.count && ks_names_of_first(g.read_names.count) == g.read_names;
        const bool is_left = goes_on && is_whole;
        fchmod(data->descriptor, is_left ? left_to_waiters : 0600);
        // Another machine may remember the deleted name for a while, and take the session for one that goes on. But
        // whoever has moved the file away keeps its text.
        if (is_alive && !is_left) cut_to(data->descriptor, 0);
    }
    data->close_file();
    if (data->knows(path)) _efree(std::exchange(data->known_path, nullptr));
    return is_gone ? SUCCESS : FAILURE;
}

// False, too, for a file that has been deleted: it may have left its name to a new session.
bool has_expired(int descriptor, int64_t now, int64_t max_lifetime) {
    struct stat st;
    return fstat(descriptor, &st) == 0 && st.st_nlink && now - st.st_mtime > max_lifetime;
}

// Deletes a file that nobody has changed for so long. One that is locked belongs to a session that is open; whoever
// opens it now waits for the lock, and then finds it deleted.
bool remove_expired(int folder, const char* name, int64_t now, int64_t max_lifetime) {
    struct stat st;
    if (fstatat(folder, name, &st, 0) != 0 || now - st.st_mtime <= max_lifetime) return false;
    const int descriptor = openat(folder, name, O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    const bool is_in_use = descriptor >= 0 && ((flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) ||
                                               !has_expired(descriptor, now, max_lifetime));
    const bool is_removed = !is_in_use && unlinkat(folder, name, 0) == 0;
    if (descriptor >= 0) close(descriptor);
    return is_removed;
}

// False when another process is collecting in the folder. That can take long, and if all joined in, none would be left
// to answer visitors. The lock lasts until the folder is closed. A lock on a folder like /tmp tells nothing, since any
// program may hold one there for as long as it runs.
bool lock_to_collect(int folder) {
    constexpr mode_t as_tmp = S_ISVTX | S_IROTH;
    struct stat st;
    const bool is_like_tmp = fstat(folder, &st) == 0 && (st.st_mode & as_tmp) == as_tmp;
    return is_like_tmp || flock(folder, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

int64_t ks_files_cleanup_dir(const char* directory, int64_t max_lifetime) {
    DIR* folder = opendir(directory);
    if (!folder) {
        kiv_error_docref0(nullptr, E_NOTICE, "ks_files_cleanup_dir: opendir(%s) failed: %s (%d)", directory,
                          std::strerror(errno), errno);
        return 0;
    }
    if (!lock_to_collect(dirfd(folder))) {
        closedir(folder);
        return 0;
    }
    const int64_t now = kiv_time();
    int64_t removed = 0;
    while (const dirent* entry = readdir(folder))
        if (string_view{entry->d_name}.starts_with(file_prefix))
            removed += remove_expired(dirfd(folder), entry->d_name, now, max_lifetime);
    closedir(folder);
    return removed;
}

// Trees of folders are left to the administrator's own job.
int64_t collect_files(void** handler_data, int64_t max_lifetime, int64_t* removed) {
    const ks_files_data* data = data_of(handler_data);
    const bool may_collect = data && !data->depth && data->may_reach(data->directory);
    return *removed = may_collect ? ks_files_cleanup_dir(data->directory, max_lifetime) : -1;
}

// A file that the pages may not use doesn't count: when they have got another account, it would lock out its visitor.
// While the disk can't be written, he keeps his id.
bool is_stored(const path_buffer& path) {
    struct stat st;
    return stat(path, &st) == 0 && is_trusted(st.st_uid) && (eaccess(path, R_OK | W_OK) == 0 || errno != EACCES);
}

// On a network file system, `leave_empty` needs two steps to replace an open file, and its name is free in between. The
// second step may come while this looks, so it asks for the name itself once more.
bool is_being_replaced(const path_buffer& path) {
    path_buffer successor;
    name_successor(path, successor);
    return is_stored(successor) || is_stored(path);
}

// Of a save path that can't be reached nobody can tell what is in it: there the visitor keeps the id.
int ks_files_id_known(void** handler_data, vorn_string* id) {
    ks_files_data* data = data_of(handler_data);
    path_buffer path;
    if (!id || !ks_files_path(data, id, path)) return FAILURE;
    if (is_stored(path) || is_being_replaced(path)) {
        _efree(std::exchange(data->known_path, _estrdup(path)));
        return SUCCESS;
    }
    path[data->directory_length + 1] = '\0'; // without the folders that are named by the id
    return access(path, X_OK) == 0 ? FAILURE : SUCCESS;
}

vorn_string* create_id(void** handler_data) {
    for (int attempt = 0; attempt < 4; ++attempt) {
        path_buffer path;
        vorn_string* id = kiv_session_create_id(handler_data);
        if (id && !(ks_files_path(data_of(handler_data), id, path) && is_stored(path))) return id;
        vorn_string_release_maybe(id);
    }
    return nullptr;
}

int touch_file(void** handler_data, vorn_string* id, vorn_string* text, int64_t max_lifetime) {
    const ks_files_data* data = data_of(handler_data);
    path_buffer path;
    const bool is_open = data && data->has_open(id);
    if (!is_open && !ks_files_path(data, id, path)) return FAILURE;
    const int result = is_open ? futimens(data->descriptor, nullptr) : utimensat(AT_FDCWD, path, nullptr, 0);
    return result == 0 ? SUCCESS : ks_files_store(handler_data, id, text, max_lifetime);
}

} // namespace

void ks_files_remove_expired(const vorn_string* id) {
    if (ks_globals.handler != &ks_files_module) return;
    const ks_files_data* data = data_of(&ks_globals.handler_data);
    path_buffer path;
    if (data && data->has_open(id) && has_expired(data->descriptor, kiv_time(), ks_globals.gc_maxlifetime) &&
        ks_files_path(data, id, path))
        unlink(path);
}

extern const ks_module ks_files_module = {
    .name = "files",
    .open = open_files,
    .close = close_files,
    .read = read_file,
    .write = ks_files_store,
    .destroy = destroy_file,
    .gc = collect_files,
    .create_sid = create_id,
    .validate_sid = ks_files_id_known,
    .update_timestamp = touch_file,
};
