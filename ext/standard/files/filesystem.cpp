// Script functions that change the file system by name, and those about links and names.
#include <fnmatch.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cctype>
#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/base/vorn_format.h"
#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/path.h"
#include "ext/standard/strings/transform.h"
#include "file.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"
#include "main/streams/kiv_files.h"
#include "main/streams/kiv_streams.h"

namespace {

// The result of a change to a name. What was known of that name doesn't hold any more, whichever wrapper it belongs to.
void return_change(vval* return_value, int succeeded) {
    // The change itself has already run by now, because its result is passed in as an argument.
    // Clearing at this point, even after a failure, drops whatever was cached before or during the
    // change.
    kiv_clear_stat_cache(false, nullptr, 0);
    return_value->set_bool(succeeded);
}

void fn_mkdir(vorn_execute_data* frame, vval* return_value) {
    vorn_string* pathname;
    int64_t mode = 0777;
    bool recursive = false;
    vorn_resource* context = nullptr;
    // This comes before the arguments are read, so a call with bad arguments gives false as well.
    // fn_copy and others set false only after reading, which leaves the result untouched in that
    // case.
    return_value->set_false();
    if (!read_args(frame, as_path(pathname), OPTIONAL, mode, recursive, or_null(context))) return;
    int options = STREAM_REPORT_ERRORS | (recursive ? STREAM_MKDIR_RECURSIVE : 0);
    return_value->set_bool(
        _kiv_stream_mkdir(pathname->bytes, static_cast<int>(mode), options, kiv_context_of(context)));
}

void fn_rmdir(vorn_execute_data* frame, vval* return_value) {
    vorn_string* dirname;
    vorn_resource* context = nullptr;
    return_value->set_false();
    if (!read_args(frame, as_path(dirname), OPTIONAL, or_null(context))) return;
    return_change(return_value, _kiv_stream_rmdir(dirname->bytes, STREAM_REPORT_ERRORS, kiv_context_of(context)));
}

void fn_rename(vorn_execute_data* frame, vval* return_value) {
    vorn_string *from, *to;
    vorn_resource* context = nullptr;
    return_value->set_false();
    if (!read_args(frame, as_path(from), as_path(to), OPTIONAL, or_null(context))) return;
    // The wrapper found for the old name does the work. Each check below returns with a warning
    // and leaves the result false, and the stat cache is not cleared on those paths.
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(from->bytes, nullptr, 0);
    if (!wrapper || !wrapper->wops) return kiv_warn("Unable to locate stream wrapper");
    if (!wrapper->wops->rename)
        return kiv_warn("%s wrapper does not support renaming", wrapper->wops->label ? wrapper->wops->label : "Source");
    // One wrapper's rename receives both names, so the new name has to lead to the very same
    // wrapper object.
    if (wrapper != kiv_stream_locate_url_wrapper(to->bytes, nullptr, 0))
        return kiv_warn("Cannot rename a file across wrapper types");
    return_change(return_value, wrapper->wops->rename(wrapper, from->bytes, to->bytes, 0, kiv_context_of(context)));
}

void fn_unlink(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    vorn_resource* given = nullptr;
    return_value->set_false();
    if (!read_args(frame, as_path(filename), OPTIONAL, or_null(given))) return;
    kiv_stream_context* context = kiv_context_of(given);
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(filename->bytes, nullptr, 0);
    if (!wrapper || !wrapper->wops) return kiv_warn("Unable to locate stream wrapper");
    // The operation is an optional pointer in the wrapper's table, so it is tested before the
    // call, as rename is above. The label may be null too and has a fallback word.
    if (!wrapper->wops->unlink)
        return kiv_warn("%s does not allow unlinking", wrapper->wops->label ? wrapper->wops->label : "Wrapper");
    return_change(return_value, wrapper->wops->unlink(wrapper, filename->bytes, STREAM_REPORT_ERRORS, context));
}

void fn_copy(vorn_execute_data* frame, vval* return_value) {
    vorn_string *from, *to;
    vorn_resource* context = nullptr;
    if (!read_args(frame, as_path(from), as_path(to), OPTIONAL, or_null(context))) return;
    return_value->set_false();
    const char* path;
    // Only a plain source file is checked against the base directories here, using the path that
    // the lookup hands back. A refusal returns false before anything is copied.
    if (kiv_stream_locate_url_wrapper(from->bytes, &path, 0) == &kiv_plain_files_wrapper &&
        kiv_check_open_basedir(path) != 0)
        return;
    return_value->set_bool(kiv_copy_file_ctx(from->bytes, to->bytes, 0, kiv_context_of(context)) == SUCCESS);
}

void fn_readlink(vorn_execute_data* frame, vval* return_value) {
    vorn_string* path;
    if (!read_args(frame, as_path(path))) return;
    return_value->set_false();
    const char* link = path->bytes;
    char room[KIV_MAXPATHLEN], target[KIV_MAXPATHLEN];
    // kiv_confine_link takes the address of the pointer because it may redirect it into room, so
    // room has to live until readlink has run.
    if (!kiv_confine_link(&link, room)) return;
    // readlink writes no NUL, so the string is built from the returned length. A target longer
    // than the buffer is cut off by the system call without an error.
    ssize_t length = readlink(link, target, sizeof target - 1);
    if (kiv_succeeded(length < 0)) return_value->set_string(vorn_string_init_fast(target, static_cast<size_t>(length)));
}

// The result is the link's device.
void fn_linkinfo(vorn_execute_data* frame, vval* return_value) {
    vorn_string* path;
    if (!read_args(frame, as_path(path))) return;
    // kiv_dirname shortens its argument in place, so it works on a copy and the script's own
    // string stays whole.
    char* given = _estrndup(path->bytes, path->len);
    const size_t length = kiv_dirname(given, path->len);
    const char *folder = given, *link = path->bytes;
    char room[KIV_MAXPATHLEN], joined[KIV_MAXPATHLEN];
    bool allowed = kiv_confine(&folder, room);
    if (folder == room) {
        qz_kiv_snprintf(joined, sizeof joined, "%s%s", room, path->bytes + length);
        link = joined;
    }
    // From here on only link is used, and it points into path or joined, so the copy can go.
    _efree(given);
    struct stat st;
    // A path that may not be looked at gives false, while one that lstat cannot examine gives -1.
    // lstat looks at the link itself and does not follow it.
    if (!allowed) return_value->set_false();
    else return_value->set_long(kiv_succeeded(lstat(link, &st)) ? static_cast<int64_t>(st.st_dev) : -1);
}

// With STREAM_LOCATE_ONLY, finding any wrapper is taken to mean that the name is a URL.
bool is_url(const vorn_string* path) { return kiv_stream_locate_url_wrapper(path->bytes, nullptr, STREAM_LOCATE_ONLY); }

// Both kinds of link share this code, and the template argument picks the system call and the
// warning. The target is made absolute only for the checks, while the link normally receives the
// text the script gave.
template <bool symbolic> void fn_link(vorn_execute_data* frame, vval* return_value) {
    vorn_string *target, *link;
    if (!read_args(frame, as_path(target), as_path(link))) return;
    return_value->set_false();
    char folder[KIV_MAXPATHLEN], joined[KIV_MAXPATHLEN], room[2][KIV_MAXPATHLEN];
    const char *to = target->bytes, *name = link->bytes;
    // An empty target counts as not found. Expanding the link's name also yields the absolute path
    // from which its folder is taken below.
    bool found = *to && expand_filepath(name, folder);
    if (found && symbolic && *to != '/') { // a relative target starts at the link
        // For the link "/srv/a/l" and the target "../b", folder is cut to "/srv/a" and joined
        // becomes "/srv/a/../b". A joined path that doesn't fit counts as not found. A hard link
        // skips this, as its relative target starts at the working directory.
        kiv_dirname(folder, std::strlen(folder));
        found = qz_kiv_snprintf(joined, sizeof joined, "%s/%s", folder, to) < KIV_MAXPATHLEN;
        to = joined;
    }
    if (!found) return kiv_warn("No such file or directory");
    if (is_url(target) || is_url(link))
        return kiv_warn(symbolic ? "Unable to symlink to a URL" : "Unable to link to a URL");
    // Both ends have to pass. Each gets its own buffer, because both pointers may lead into them
    // until the link is made.
    if (!kiv_confine(&to, room[0]) || !kiv_confine(&name, room[1])) return;
    // With "..", a link leads elsewhere once it is moved, so a confined one gets the path that was checked.
    if (to != room[0]) to = target->bytes;
    // Outside the confined case, a relative target is stored as it was written, so a symbolic link
    // keeps working when it is moved together with its target.
    return_value->set_bool(kiv_succeeded((symbolic ? symlink : ::link)(to, name)));
}

// The result is the previous mask.
void fn_umask(vorn_execute_data* frame, vval* return_value) {
    int64_t mask = 077;
    if (!read_args(frame, OPTIONAL, mask)) return return_value->set_false();
    // The mask can only be read by setting another. Without an argument, 077 is in force just
    // until the next line puts the old mask back.
    mode_t before = umask(static_cast<mode_t>(mask));
    if (!frame->num_args()) umask(before);
    // -1 means that nothing is saved yet. Only the first call stores a mask, so later calls don't
    // replace the one that was in force at the start.
    if (basic_globals.saved_umask == -1) basic_globals.saved_umask = static_cast<int32_t>(before);
    return_value->set_long(before);
}

void fn_realpath(vorn_execute_data* frame, vval* return_value) {
    vorn_string* path;
    if (!read_args(frame, as_path(path))) return;
    char resolved[KIV_MAXPATHLEN];
    // The check is made on the resolved path, so a link is judged by where it ends and not by
    // where it lies. Both failures give false.
    if (vare_realpath(path->bytes, resolved) && kiv_check_open_basedir(resolved) == 0)
        return_value->set_new_string(vorn_string_init(std::string_view(resolved)));
    else return_value->set_false();
}

void fn_fnmatch(vorn_execute_data* frame, vval* return_value) {
    vorn_string *pattern, *filename;
    int64_t flags = 0;
    if (!read_args(frame, as_path(pattern), as_path(filename), OPTIONAL, flags)) return;
    return_value->set_false();
    // A text of exactly KIV_MAXPATHLEN bytes is refused already. The filename is tested first, so
    // it is the one named when both are too long.
    for (auto [text, what] : {std::pair{filename, "Filename"}, std::pair{pattern, "Pattern"}})
        if (text->len >= KIV_MAXPATHLEN)
            return kiv_warn("%s exceeds the maximum allowed length of %d characters", what, KIV_MAXPATHLEN);
    flags &= FNM_NOESCAPE | FNM_PATHNAME | FNM_PERIOD | FNM_CASEFOLD; // with others, the C library recurses without end
    return_value->set_bool(fnmatch(pattern->bytes, filename->bytes, static_cast<int>(flags)) == 0);
}

void fn_sys_get_temp_dir(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame))
        return_value->set_string(vorn_string_init_fast(std::string_view(kiv_get_temporary_directory())));
}

// A space is a token of its own, while tabs and line breaks are skipped. A value is therefore
// recognised only when no space stands between it and the "=".
enum class meta_token { END, OPEN_TAG, CLOSE_TAG, EQUALS, SLASH, SPACE, STRING, IDENTIFIER, OTHER };

// The reader's state between tokens. One character can be given back, with -1 meaning none. The
// text of the last string or identifier is not NUL-terminated, so it is read through view().
struct kiv_meta_tags_data {
    kiv_stream* stream;
    int pushed_back = -1;
    size_t length = 0;
    char text[8192];

    int next() {
        int c = std::exchange(pushed_back, -1);
        return c >= 0 ? c : _kiv_stream_getc(stream);
    }
    std::string_view view() const { return {text, length}; }
    bool is(const char* word) const { return vorn_equals_ci(view(), word); }
};

meta_token kiv_next_meta_token(kiv_meta_tags_data* data) {
    int c;
    do c = data->next();
    while (c == '\n' || c == '\r' || c == '\t');

    data->length = 0;
    // Gathers characters while they belong and returns the one that stopped it, already taken from
    // the stream. A full buffer gives -1 with nothing lost, so the remainder is read as further
    // tokens.
    auto collect = [data](auto belongs) {
        while (data->length < sizeof data->text) {
            int next = data->next();
            // A NUL has to stop here, before belongs is asked: the strchr in the identifier test
            // would match it as the end of its own string.
            if (next <= 0 || !belongs(next)) return next;
            data->text[data->length++] = static_cast<char>(next);
        }
        return -1;
    };
    switch (c) {
    case -1:
    case 0: return meta_token::END;
    case '<': return meta_token::OPEN_TAG;
    case '>': return meta_token::CLOSE_TAG;
    case '=': return meta_token::EQUALS;
    case '/': return meta_token::SLASH;
    case ' ': return meta_token::SPACE;
    case '"':
    case '\'': {
        // A string also ends at "<" or ">", which is given back. A quote that is never closed then
        // cannot swallow the tags after it.
        int end = collect([c](int next) { return next != c && next != '<' && next != '>'; });
        if (end != c) data->pushed_back = end;
        return meta_token::STRING;
    }
    }
    if (!std::isalnum(c)) return meta_token::OTHER;
    // The first character is given back so that collect stores it with the others. Whatever ends
    // the identifier then takes its place.
    data->pushed_back = c;
    data->pushed_back = collect([](int next) { return std::isalnum(next) || std::strchr("-_.:", next); });
    return meta_token::IDENTIFIER;
}

// What a tag has said so far.
struct meta_tag {
    // NOTHING is zero, so wanted can be tested as a condition: it is true while an attribute waits
    // for its value.
    enum { NOTHING, NAME, CONTENT } wanted = NOTHING; // by the attribute before "="
    vorn_string* name = nullptr;
    vorn_string* content = nullptr;

    void set(std::string_view text) {
        vorn_string*& to = wanted == NAME ? name : content;
        // A repeated attribute replaces the earlier value, whose string is released here.
        vorn_string_release_maybe(std::exchange(to, vorn_string_init(text)));
        // Punctuation in a name turns into underscores, so "og.title" becomes "og_title". Content
        // is left as it is.
        if (wanted == NAME)
            for (char* c = name->bytes; *c; ++c)
                if (std::strchr(".\\+*?[^]$() ", *c)) *c = '_';
        wanted = NOTHING;
    }
    void forget() {
        vorn_string_release_maybe(name);
        vorn_string_release_maybe(content);
        *this = {};
    }
    void add_to(vval* tags) {
        // Content without a name is dropped, and a name without content gets an empty string. The
        // array receives its own hold on the content, as forget() then releases the tag's.
        if (name) {
            kiv_strtolower(name->bytes, name->len);
            add_assoc_str(tags, vorn_view(name), content ? vorn_string_copy(content) : vorn_empty_string);
        }
        forget();
    }
};

void fn_get_meta_tags(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    bool use_include_path = false;
    if (!read_args(frame, as_path(filename), OPTIONAL, use_include_path)) return;
    return_value->set_false();
    int options = STREAM_REPORT_ERRORS | (use_include_path ? STREAM_USE_PATH : 0);
    kiv_meta_tags_data data{_kiv_stream_open_wrapper_ex(filename->bytes, "rb", options, nullptr, nullptr)};
    if (!data.stream) return;

    // From here the result is an array, so a readable file without such tags gives an empty one,
    // and false is left for a file that doesn't open.
    array_init(return_value);
    meta_tag tag;
    bool in_tag = false, in_meta = false;
    meta_token token, before = meta_token::OTHER;
    // Only the previous token is remembered. In <meta name="Author" content="Ann">, "meta" after
    // "<" sets in_meta, "name" sets wanted, and the string after "=" is stored. The ">" then adds
    // "author" with "Ann".
    for (; (token = kiv_next_meta_token(&data)) != meta_token::END; before = token) {
        bool is_identifier = token == meta_token::IDENTIFIER;
        if (token == meta_token::OPEN_TAG) {
            // A "<" that arrives while a value is still awaited discards what the unfinished tag
            // had gathered.
            if (tag.wanted) tag.forget();
            in_tag = true;
        } else if (token == meta_token::CLOSE_TAG) {
            tag.add_to(return_value);
            in_tag = in_meta = false;
        } else if (is_identifier && before == meta_token::OPEN_TAG) {
            in_meta = data.is("meta");
        } else if (is_identifier && before == meta_token::SLASH && in_tag) {
            // "</head" ends the search, so the body of the page is not scanned.
            if (data.is("head")) break;
        } else if ((is_identifier || token == meta_token::STRING) && before == meta_token::EQUALS && tag.wanted) {
            tag.set(data.view());
        } else if (is_identifier && in_meta) {
            if (data.is("name")) tag.wanted = meta_tag::NAME;
            else if (data.is("content")) tag.wanted = meta_tag::CONTENT;
        }
    }
    // The loop can end inside a tag, which would leave its strings unreleased.
    tag.forget();
    kiv_stream_close(data.stream);
}

} // namespace

// Parameters marked "=" are those after OPTIONAL in the function's read_args, so the two have to
// be changed together. Without extern, a const table would be invisible to other source files.
extern const vorn_function_entry kiv_functions_filesystem[] = {
    function<"mkdir($pathname, $mode=, $recursive=, $context=)">(fn_mkdir),
    function<"rmdir($dirname, $context=)">(fn_rmdir),
    function<"rename($oldname, $newname, $context=)">(fn_rename),
    function<"unlink($filename, $context=)">(fn_unlink),
    function<"copy($source, $dest, $context=)">(fn_copy),
    function<"readlink($path)">(fn_readlink),
    function<"linkinfo($path)">(fn_linkinfo),
    function<"symlink($target, $link)">(fn_link<true>),
    function<"link($target, $link)">(fn_link<false>),
    function<"umask($mask=)">(fn_umask),
    function<"realpath($path)">(fn_realpath),
    function<"fnmatch($pattern, $filename, $flags=)">(fn_fnmatch),
    function<"sys_get_temp_dir()">(fn_sys_get_temp_dir),
    function<"get_meta_tags($filename, $use_include_path=)">(fn_get_meta_tags),
    function_table_end,
};
