/*
 * Gives each request a working directory of its own and runs the system's file functions on paths
 * resolved from it. A path goes through resolve_in, which joins it to the directory, and then
 * resolve, which walks it part by part, calls follow_link at a link and is called back by it with
 * the new text. The mode decides whether links are followed and whether parts may be missing. The
 * directory and the cache of real paths live in cwd_globals, which virtual_cwd_startup sets up.
 * After that, each request lies between virtual_cwd_activate and virtual_cwd_deactivate.
 */
#include "vorn_virtual_cwd.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <cstring>

#include "Vorn/base/vorn_smart_str.h"

extern "C" {
vorn_cwd_globals cwd_globals;
}

namespace {

vorn_cwd_state vorn_main_cwd; // of the process when it started; every request begins there

constexpr uint64_t hash_start = 2166136261;
uint64_t hash_byte(uint64_t key, char c) {
    return key * 16777619 ^ static_cast<uint64_t>(static_cast<signed char>(c)); // bytes above 127 extend their sign
}
// Takes one byte at a time, as find_longest does when it carries the key along from prefix to
// prefix. Both must start at hash_start and use hash_byte, or a prefix would not match its entry.
uint64_t hash_path(const char* path, size_t length) {
    uint64_t key = hash_start;
    for (size_t i = 0; i < length; ++i) key = hash_byte(key, path[i]);
    return key;
}

realpath_cache_bucket** chain_of(uint64_t key) { return &cwd_globals.buckets[key % std::size(cwd_globals.buckets)]; }

// The bytes of an entry's single block: the record, the path with its terminator and, unless the
// two are equal, the real path with its own. add allocates and books this amount and drop
// subtracts it, so both must come to the same sum. "/a/b" with the real path "/c/b" takes 5 + 5
// bytes on top of the record.
int64_t charge(size_t path_len, size_t realpath_len, bool same) {
    return sizeof(realpath_cache_bucket) + path_len + 1 + (same ? 0 : realpath_len + 1);
}

// Takes the pointer that leads to the entry, be it the head of the chain or the next of another
// entry. Afterwards it leads to the following entry, so the loops that call this don't advance
// themselves.
void drop(realpath_cache_bucket** link) {
    realpath_cache_bucket* entry = *link;
    *link = entry->next;
    // Equal pointers tell that add stored one text for both paths.
    cwd_globals.cache_size -= charge(entry->path_len, entry->realpath_len, entry->realpath == entry->path);
    std::free(entry);
}

bool is_for(const realpath_cache_bucket* entry, uint64_t key, const char* path, size_t length) {
    return entry->key == key && entry->path_len == length && std::memcmp(entry->path, path, length) == 0;
}

// Drops the stale entries that it meets.
realpath_cache_bucket* find(uint64_t key, const char* path, size_t length, time_t now) {
    // With a cache_ttl of 0 nothing goes stale, and otherwise an entry is still good in the second
    // in which it expires.
    for (realpath_cache_bucket** link = chain_of(key); *link;) {
        if (cwd_globals.cache_ttl && (*link)->expires < now) drop(link);
        else if (is_for(*link, key, path, length)) return *link;
        else link = &(*link)->next;
    }
    return nullptr;
}

// The entry for the path or, without one, for as many of its first parts as possible.
realpath_cache_bucket* find_longest(const char* path, size_t length, time_t now) {
    if (realpath_cache_bucket* whole = realpath_cache_lookup(path, length, now)) return whole;
    // The entry kept here stays valid while the loop goes on: find drops only what is stale at the
    // same now, and realpath_cache_del removes only the entry of a file.
    realpath_cache_bucket* longest = nullptr;
    uint64_t key = hash_start;
    for (size_t i = 0; i < length; ++i) {
        // The key covers the bytes before this slash. For "/a/b/c" the loop asks for the empty
        // text, "/a" and "/a/b", and the last folder found wins.
        if (path[i] == '/')
            if (realpath_cache_bucket* entry = find(key, path, i, now)) {
                if (entry->is_dir) longest = entry;
                else realpath_cache_del(path, i); // another process may have put a folder in the file's place
            }
        key = hash_byte(key, path[i]);
    }
    return longest;
}

// Gives up silently when the limit would be passed or memory is short, since the cache only saves
// work; older entries are not pushed out. It doesn't look for an entry of the same path, because
// resolve comes here only with prefixes that find_longest did not find.
void add(const char* path, size_t length, const char* realpath, size_t realpath_len, bool is_dir, time_t now) {
    bool same = length == realpath_len && std::memcmp(path, realpath, length) == 0;
    int64_t size = charge(length, realpath_len, same);
    if (cwd_globals.cache_size + size > cwd_globals.cache_size_limit) return;
    auto* entry = static_cast<realpath_cache_bucket*>(std::malloc(size));
    if (!entry) return;
    time_t expires;
    // A lifetime that overflows becomes the latest possible time instead of one in the past.
    if (__builtin_add_overflow(now, cwd_globals.cache_ttl, &expires)) expires = INT64_MAX;
    // Both texts lie behind the record in the same block, so drop needs a single free.
    char* text = reinterpret_cast<char*>(entry + 1);
    uint64_t key = hash_path(path, length);
    realpath_cache_bucket** chain = chain_of(key);
    *entry = {.key = key,
              .path = text,
              .realpath = same ? text : text + length + 1,
              .next = *chain,
              .expires = expires,
              .path_len = static_cast<uint16_t>(length),
              .realpath_len = static_cast<uint16_t>(realpath_len),
              .is_dir = is_dir};
    std::memcpy(entry->path, path, length);
    entry->path[length] = 0;
    std::memcpy(entry->realpath, realpath, realpath_len);
    entry->realpath[realpath_len] = 0;
    *chain = entry;
    cwd_globals.cache_size += size;
}

// The state of one resolution. append and go_up keep a zero behind the path, on which lstat,
// readlink and the comparison in go_up rely. ENOENT is preset, so a plain false means that
// something isn't there. It takes about 28 KB of the stack, and the constructor leaves the arrays
// uncleared.
struct resolution {
    int mode;
    int links = 0; // that were followed
    int error = ENOENT;
    time_t now = 0; // read once, and only for the cache
    bool absolute = false;
    bool is_file = false; // the path is there and not a directory
    bool complete = true; // nothing was missing so far, and the cache may remember it
    size_t length = 0;    // an empty path is the root, or "." when it is relative
    char path[VCWD_PATH_MAX + 1];
    // The text to go on with behind a link. Each link reads the rest from one and writes the other. They aren't in the
    // frame of follow_link, since 32 of those would take 400 KB of the stack.
    char texts[2][3 * VCWD_PATH_MAX];

    explicit resolution(int mode) : mode(mode) {}
    const char* text() const { return length ? path : absolute ? "/" : "."; }
    size_t text_length() const { return length ? length : 1; }
};

bool fail(resolution* r, int error) {
    r->error = error;
    return false;
}

// The length stays below VCWD_PATH_MAX, which leaves room for the terminator. The leading slash of
// an absolute path comes with its first part: "usr" makes "/usr" of an empty absolute path, but
// "usr" of a relative one.
bool append(resolution* r, const char* part, size_t length) {
    bool slash = r->absolute || r->length;
    if (r->length + slash + length >= VCWD_PATH_MAX) return fail(r, ENAMETOOLONG);
    if (slash) r->path[r->length++] = '/';
    std::memcpy(r->path + r->length, part, length);
    r->length += length;
    r->path[r->length] = 0;
    return true;
}

// Works on the text alone. With VCWD_EXPAND, "link/../a" therefore becomes "a" wherever the link
// leads. The root is its own parent. A relative path shrinks from "a/b" to "a" to empty, and then
// grows to ".." and "../..".
bool go_up(resolution* r) {
    auto* slash = static_cast<char*>(memrchr(r->path, '/', r->length));
    const char* last = slash ? slash + 1 : r->path;
    if (!r->absolute && (!r->length || std::strcmp(last, "..") == 0)) return append(r, "..", 2);
    r->length = slash ? slash - r->path : 0;
    r->path[r->length] = 0;
    return true;
}

bool follow_link(resolution* r, size_t parent, std::string_view rest);

// Goes along the parts of the text, of which the path has the first `done` bytes already.
bool resolve(resolution* r, const char* text, size_t length, size_t done) {
    r->absolute = *text == '/';
    if (!done) r->length = 0;
    // A relative text would mean something else in another directory, so only absolute ones are
    // cached. VCWD_EXPAND must keep links as they are written, and an entry would replace them.
    bool cached = r->absolute && r->mode != VCWD_EXPAND && cwd_globals.cache_size_limit;
    if (cached) {
        if (!r->now && cwd_globals.cache_ttl) r->now = std::time(nullptr);
        realpath_cache_bucket* known = find_longest(text, length, r->now);
        // A shorter entry would only lead back into what the path already holds.
        if (known && known->path_len > done) {
            done = known->path_len;
            r->length = known->realpath_len == 1 ? 0 : known->realpath_len;
            std::memcpy(r->path, known->realpath, r->length);
            r->path[r->length] = 0;
            r->is_file = !known->is_dir;
        }
    }
    const char *p = text + done, *end = text + length;
    while (p < end) {
        // Even a slash alone fails here, so "/a/file/" is not found. With VCWD_EXPAND no file is
        // looked at and is_file stays false.
        if (r->is_file) return false; // nothing can lie in it
        while (p < end && *p == '/') ++p;
        const char* part = p;
        while (p < end && *p != '/') ++p;
        std::string_view name(part, p - part);
        if (name.empty() || name == ".") continue;
        if (name == "..") {
            if (!go_up(r)) return false;
            continue;
        }
        // follow_link needs the length without the link's name, to put the target in its place.
        size_t parent = r->length;
        if (!append(r, part, name.size())) return false;
        if (r->mode == VCWD_EXPAND) continue;

        struct stat st;
        if (lstat(r->path, &st) != 0) {
            if (r->mode == VCWD_REALPATH) return false;
            // VCWD_FILEPATH keeps the part as it is written, so that a file can be created there.
            // Nothing behind it is cached, as the part may appear later.
            r->complete = false;
            continue;
        }
        // A link can lead elsewhere at any moment, as when a site is published. So only what it leads to is remembered.
        if (S_ISLNK(st.st_mode)) return follow_link(r, parent, {p, end});
        r->is_file = !S_ISDIR(st.st_mode);
        // The key is the text as written up to here, so "/a/./b" and "/a/b" have an entry each,
        // both with the real path "/a/b" if no link is involved.
        if (cached && r->complete) add(text, p - text, r->text(), r->text_length(), !r->is_file, r->now);
    }
    return true;
}

// The path's last part is a link, behind which the text goes on with the rest. Recursion ends with the number of links
// that are followed at most.
bool follow_link(resolution* r, size_t parent, std::string_view rest) {
    // Counts the links of the whole path, not of one part, which also ends a circle of links.
    if (++r->links > VCWD_LINK_MAX) return false;
    char* text = r->texts[r->links % 2];
    // With "/srv/www" leading to "releases/7" and the rest "/index", parent is 4, the text becomes
    // "/srv/releases/7/index", and resolve goes on behind its first 4 bytes. An absolute target
    // starts over from its own first byte instead.
    std::memcpy(text, r->path, parent);
    size_t start = parent;
    if (parent || r->absolute) text[start++] = '/';
    // readlink writes no terminator. A text has room for three times VCWD_PATH_MAX, and start
    // takes less than one of them.
    ssize_t length = readlink(r->path, text + start, VCWD_PATH_MAX);
    if (length <= 0) return false;
    // Either the target or, for an open file without a usable name, the path itself will stand
    // before the rest, so the longer one counts.
    if (std::max<size_t>(r->length, start + length) + rest.size() >= sizeof r->texts[0]) return fail(r, ENAMETOOLONG);
    if (std::strncmp(r->path, "/proc/", 6) == 0) {
        r->complete = false; // for another process, or later, the link leads elsewhere
        cwd_globals.met_process_link = true;
        // What a process has open may have no name, such as a pipe, or a name that stands for another file here, when
        // the process runs in a container. The way to it ends with the link then, and it has no real path.
        text[start + length] = 0;
        const char* name = text[start] == '/' ? text + start : text;
        struct stat open_file, named;
        // The target is believed only if it has the same inode on the same device as the open
        // file. If the open file can't be examined, the link is treated like an ordinary one.
        if (stat(r->path, &open_file) == 0 &&
            (stat(name, &named) != 0 || named.st_ino != open_file.st_ino || named.st_dev != open_file.st_dev)) {
            r->is_file = !S_ISDIR(open_file.st_mode);
            std::memcpy(text, r->path, r->length);
            rest.copy(text + r->length, rest.size());
            // The path with the link in it counts as done already. If it is a file and more text
            // follows, resolve fails.
            return r->mode != VCWD_REALPATH && resolve(r, text, r->length + rest.size(), r->length);
        }
    }
    length += rest.copy(text + start + length, rest.size());
    if (text[start] == '/') return resolve(r, text + start, length, 0);
    r->length = parent;
    r->path[parent] = 0;
    return resolve(r, text, start + length, parent);
}

// Joins the path to the directory and resolves it. Where parts may be missing, a slash at the end stays.
bool resolve_in(resolution* r, const vorn_cwd_state* directory, const char* path) {
    size_t length = std::strlen(path);
    if (!length) return fail(r, EINVAL);
    if (length >= VCWD_PATH_MAX - 1) return fail(r, ENAMETOOLONG);
    char joined[VCWD_PATH_MAX];
    // Without a directory the path stays relative, and the system then takes it from the process's
    // own.
    if (*path != '/' && directory->cwd_length) {
        size_t start = directory->cwd_length;
        bool slash = directory->cwd[start - 1] != '/';
        if (start + slash + length >= VCWD_PATH_MAX - 2) return fail(r, ENAMETOOLONG);
        std::memcpy(joined, directory->cwd, start);
        if (slash) joined[start++] = '/';
        std::memcpy(joined + start, path, length + 1);
        path = joined;
        length += start;
    }
    if (!resolve(r, path, length, 0)) return false;
    // The root gets its slash only now, because append would have put a second one behind it.
    if (!r->length) r->path[r->length++] = r->absolute ? '/' : '.';
    // The system takes "name/" for a directory only, and without the slash a file of that name
    // would pass.
    if (r->mode != VCWD_REALPATH && path[length - 1] == '/' && r->path[r->length - 1] != '/') {
        // With the slash the path has at most 4095 bytes, so it fits VCWD_PATH_MAX with its
        // terminator.
        if (r->length >= VCWD_PATH_MAX - 1) return fail(r, ENAMETOOLONG);
        r->path[r->length++] = '/';
    }
    r->path[r->length] = 0;
    return true;
}

// Doesn't free the text that the state held before; that is up to the caller.
void set_directory(vorn_cwd_state* state, const char* path, size_t length) {
    *state = {_estrndup(path, length), length};
}

// A separate copy lets virtual_filepath_ex have the state replaced without moving the request's
// directory.
vorn_cwd_state copy_of_cwd() {
    vorn_cwd_state state{};
    if (cwd_globals.cwd.cwd) set_directory(&state, cwd_globals.cwd.cwd, cwd_globals.cwd.cwd_length);
    return state;
}

int vorn_is_dir_ok(const vorn_cwd_state* state) {
    struct stat st;
    if (stat(state->cwd, &st) != 0) return 1;
    if (S_ISDIR(st.st_mode)) return 0;
    errno = ENOTDIR;
    return 1;
}
// Follows links, and refuses a folder with EISDIR and devices, pipes or sockets with EINVAL. If
// stat fails, its errno stays.
int vorn_is_file_ok(const vorn_cwd_state* state) {
    struct stat st;
    if (stat(state->cwd, &st) != 0) return 1;
    if (S_ISREG(st.st_mode)) return 0;
    errno = S_ISDIR(st.st_mode) ? EISDIR : EINVAL;
    return 1;
}

// Calls the function with the resolved path.
template <class Result, class Call> Result with_path(const char* path, int mode, Result failure, Call call) {
    // The path handed to the call lies in this frame, so the call must not keep it.
    resolution r(mode);
    if (resolve_in(&r, &cwd_globals.cwd, path)) return call(r.path);
    errno = r.error;
    return failure;
}

char* real_path(const char* path, const vorn_cwd_state* directory, char* buffer) {
    char here[VCWD_PATH_MAX];
    if (!*path && getcwd(here, sizeof here)) path = here;
    resolution r(VCWD_REALPATH);
    if (!resolve_in(&r, directory, path)) {
        errno = r.error;
        return nullptr;
    }
    // resolve_in has ended the path with a zero, which the copy into the buffer takes along.
    if (!buffer) return _estrndup(r.path, r.length);
    return static_cast<char*>(std::memcpy(buffer, r.path, r.length + 1));
}

} // namespace

extern "C" {

void virtual_cwd_startup() {
    char directory[VCWD_PATH_MAX];
    if (!getcwd(directory, sizeof directory)) *directory = 0;
    // Plain memory rather than request memory, since it outlives the requests;
    // virtual_cwd_shutdown frees it.
    vorn_main_cwd = {strdup(directory), std::strlen(directory)};
    // This also leaves cache_size_limit at 0, so nothing is cached until a limit is set.
    cwd_globals = {};
    cwd_globals.cache_ttl = 120;
    virtual_cwd_activate();
}
// Does nothing while there is a directory, so a second call keeps what virtual_chdir has set.
void virtual_cwd_activate() {
    if (!cwd_globals.cwd.cwd) set_directory(&cwd_globals.cwd, vorn_main_cwd.cwd, vorn_main_cwd.cwd_length);
}
// The null left here makes the next virtual_cwd_activate begin at vorn_main_cwd again. The cache
// stays for later requests.
void virtual_cwd_deactivate() {
    _efree(cwd_globals.cwd.cwd);
    cwd_globals.cwd = {};
}
void virtual_cwd_shutdown() {
    realpath_cache_clean();
    std::free(vorn_main_cwd.cwd);
    vorn_main_cwd = {};
}

char* virtual_getcwd_ex(size_t* length) {
    const vorn_cwd_state& cwd = cwd_globals.cwd;
    *length = cwd.cwd ? std::max<size_t>(cwd.cwd_length, 1) : 0;
    if (!cwd.cwd) return nullptr;
    return _estrndup(cwd.cwd_length ? cwd.cwd : "/", *length);
}
char* virtual_getcwd(char* buffer, size_t size) {
    size_t length;
    char* directory = virtual_getcwd_ex(&length);
    if (!buffer || !directory) return directory;
    // The size includes the terminator, so "/srv" needs 5.
    bool fits = length < size;
    if (fits) std::memcpy(buffer, directory, length + 1);
    _efree(directory);
    if (fits) return buffer;
    errno = ERANGE;
    return nullptr;
}

int virtual_file_ex(vorn_cwd_state* state, const char* path, vcwd_check check, int mode) {
    resolution r(mode);
    if (!resolve_in(&r, state, path)) {
        errno = r.error;
        return 1;
    }
    // The check reads the new directory from the state, so the old one is set aside until the
    // answer is known. A null check accepts whatever could be resolved.
    vorn_cwd_state old = *state;
    set_directory(state, r.path, r.length);
    if (check && check(state) != 0) {
        _efree(state->cwd);
        *state = old;
        return 1;
    }
    _efree(old.cwd);
    return 0;
}

int virtual_chdir(const char* path) {
    // With VCWD_REALPATH the directory has to exist, and later relative paths start from a place
    // without links.
    return virtual_file_ex(&cwd_globals.cwd, path, vorn_is_dir_ok, VCWD_REALPATH) == 0 ? 0 : -1;
}

int virtual_chdir_file(const char* path, int (*change)(const char* path)) {
    if (!*path) return 1;
    const char* slash = std::strrchr(path, '/');
    if (!slash) {
        errno = ENOENT;
        return -1;
    }
    // "/a/b" changes to "/a". For "/b" the slash itself is kept, which gives the root.
    char* directory = _estrndup(path, slash == path ? 1 : slash - path);
    int result = change(directory);
    _efree(directory);
    return result;
}

int virtual_filepath_ex(const char* path, char** out, vcwd_check check) {
    vorn_cwd_state state = copy_of_cwd();
    // VCWD_FILEPATH leaves it to the check to decide about a missing file.
    int result = virtual_file_ex(&state, path, check, VCWD_FILEPATH);
    *out = state.cwd; // where it failed, still the directory
    return result;
}
int virtual_filepath(const char* path, char** out) { return virtual_filepath_ex(path, out, vorn_is_file_ok); }

char* virtual_realpath(const char* path, char* buffer) { return real_path(path, &cwd_globals.cwd, buffer); }
char* vare_realpath(const char* path, char* buffer) {
    char here[VCWD_PATH_MAX];
    vorn_cwd_state directory{};
    // real_path only reads the state, so it can borrow this frame's buffer.
    if (*path != '/' && getcwd(here, sizeof here)) directory = {here, std::strlen(here)};
    return real_path(path, &directory, buffer);
}

realpath_cache_bucket* realpath_cache_lookup(const char* path, size_t length, time_t now) {
    return find(hash_path(path, length), path, length, now);
}
void realpath_cache_del(const char* path, size_t length) {
    uint64_t key = hash_path(path, length);
    for (realpath_cache_bucket** link = chain_of(key); *link; link = &(*link)->next)
        if (is_for(*link, key, path, length)) return drop(link);
}
void realpath_cache_clean() {
    // The loop variable is the bucket itself, so each drop moves the head on until it is null.
    for (realpath_cache_bucket*& chain : cwd_globals.buckets)
        while (chain) drop(&chain);
}
int64_t realpath_cache_size() { return cwd_globals.cache_size; }
int64_t realpath_cache_max_buckets() { return std::size(cwd_globals.buckets); }
realpath_cache_bucket** realpath_cache_get_buckets() { return cwd_globals.buckets; }

FILE* virtual_fopen(const char* path, const char* mode) {
    return with_path(path, VCWD_EXPAND, static_cast<FILE*>(nullptr), [&](const char* p) { return fopen(p, mode); });
}
int virtual_access(const char* path, int mode) {
    // A missing file fails with ENOENT in the resolution, before access is called.
    return with_path(path, VCWD_REALPATH, -1, [&](const char* p) { return access(p, mode); });
}
int virtual_utime(const char* path, const utimbuf* times) {
    return with_path(path, VCWD_REALPATH, -1, [&](const char* p) { return utime(p, times); });
}
int virtual_chmod(const char* path, mode_t mode) {
    return with_path(path, VCWD_REALPATH, -1, [&](const char* p) { return chmod(p, mode); });
}
int virtual_chown(const char* path, uid_t owner, gid_t group, int link) { // link: of the link itself
    // lchown needs the name of the link, which only VCWD_EXPAND leaves in place.
    return with_path(path, link ? VCWD_EXPAND : VCWD_REALPATH, -1,
                     [&](const char* p) { return link ? lchown(p, owner, group) : chown(p, owner, group); });
}
int virtual_open(const char* path, int flags, ...) {
    mode_t mode = 0;
    // The caller passes a third argument only with O_CREAT, and reading one that isn't there is
    // undefined.
    if (flags & O_CREAT) {
        va_list arguments;
        va_start(arguments, flags);
        mode = va_arg(arguments, mode_t);
        va_end(arguments);
    }
    return with_path(path, VCWD_FILEPATH, -1, [&](const char* p) { return open(p, flags, mode); });
}
int virtual_creat(const char* path, mode_t mode) {
    return with_path(path, VCWD_FILEPATH, -1, [&](const char* p) { return creat(p, mode); });
}
int virtual_rename(const char* from, const char* to) {
    // The second resolution runs inside the first one's call, so both paths are alive for rename.
    // A link is renamed itself, not what it leads to.
    return with_path(from, VCWD_EXPAND, -1, [&](const char* old_path) {
        return with_path(to, VCWD_EXPAND, -1, [&](const char* new_path) { return rename(old_path, new_path); });
    });
}
int virtual_stat(const char* path, struct stat* buffer) {
    return with_path(path, VCWD_REALPATH, -1, [&](const char* p) { return stat(p, buffer); });
}
int virtual_lstat(const char* path, struct stat* buffer) {
    return with_path(path, VCWD_EXPAND, -1, [&](const char* p) { return lstat(p, buffer); });
}
// A link at the end stays in the path, so the link is removed and not its target.
int virtual_unlink(const char* path) { return with_path(path, VCWD_EXPAND, -1, unlink); }
int virtual_mkdir(const char* path, mode_t mode) {
    return with_path(path, VCWD_FILEPATH, -1, [&](const char* p) { return mkdir(p, mode); });
}
int virtual_rmdir(const char* path) { return with_path(path, VCWD_EXPAND, -1, rmdir); }
DIR* virtual_opendir(const char* path) { return with_path(path, VCWD_REALPATH, static_cast<DIR*>(nullptr), opendir); }

FILE* virtual_popen(const char* command, const char* mode) {
    smart_str line{};
    smart_str_append(&line, "cd ");
    if (cwd_globals.cwd.cwd_length) {
        smart_str_append(&line, '\'');
        // Within single quotes only the quote itself is special to the shell. It closes them, adds
        // an escaped quote and opens them again: /it's becomes '/it'\''s'.
        for (char c : std::string_view(cwd_globals.cwd.cwd, cwd_globals.cwd.cwd_length))
            if (c == '\'') smart_str_append(&line, "'\\''");
            else smart_str_append(&line, c);
        smart_str_append(&line, '\'');
    } else {
        smart_str_append(&line, '/');
    }
    smart_str_append(&line, " ; ");
    smart_str_append(&line, std::string_view(command));
    smart_str_0(&line);
    FILE* pipe = popen(line.s->bytes, mode);
    smart_str_free(&line);
    return pipe;
}
}
