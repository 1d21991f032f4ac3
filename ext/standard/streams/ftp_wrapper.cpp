// ftp:// and ftps://: every operation logs in on a control connection of its own.
#include <cerrno>
#include <ctime>
#include <utility>

#include "Vorn/base/vorn_platform.h"
#include "ext/standard/strings/path.h"
#include "ftp_control.h"
#include "main/kiv.h"
#include "main/streams/context_options.h"

using std::string_view;

namespace {

enum class direction { read, write, append };

// Ends the open of a file or a directory. The data connection may be null.
std::nullptr_t give_up(kiv_ftp_control* control, kiv_stream* data) {
    const int error = errno;
    if (data) kiv_stream_close(data);
    kiv_notify(control->context, STREAM_NOTIFY_FAILURE, control->reply, control->code, STREAM_NOTIFY_SEVERITY_ERR);
    control->close();
    if (*control->reply)
        kiv_stream_wrapper_log_error(control->wrapper, control->options, "FTP server reports %s", control->reply);
    errno = error;
    return nullptr;
}

// The number in the reply to SIZE.
int64_t reported_size(const kiv_ftp_control* control) {
    const char* blank = std::strchr(control->reply, ' ');
    const int64_t size = blank ? kiv_parse_size(blank) : 0;
    if (size < 0) kiv_warn("Invalid file size in the FTP reply");
    return std::max<int64_t>(size, 0);
}

// Finds out whether the file is there, and acts on that.
bool prepare_file(kiv_ftp_control* control, direction way, size_t* size) {
    const bool exists = control->does("SIZE", control->path());
    if (way == direction::read) {
        if (!exists) {
            errno = ENOENT;
            return false;
        }
        *size = static_cast<size_t>(reported_size(control));
        if (std::strchr(control->reply, ' '))
            kiv_stream_notification_notify(control->context, STREAM_NOTIFY_FILE_SIZE_IS, STREAM_NOTIFY_SEVERITY_INFO,
                                           control->reply, control->code, 0, *size, nullptr);
    } else if (way == direction::write && exists) {
        if (kiv_context_options{control->context, "ftp"}.is_on("overwrite"))
            return control->does("DELE", control->path());
        kiv_stream_wrapper_log_error(control->wrapper, control->options,
                                     "Remote file already exists and overwrite context option not specified");
        errno = EEXIST;
        return false;
    }
    return true;
}

// The number of bytes to come sinks by those that are passed over.
bool resume(kiv_ftp_control* control, size_t* to_come) {
    const vval* option = kiv_context_options{control->context, "ftp"}.find("resume_pos");
    if (!option || !option->is_long() || option->num <= 0) return true;
    *to_come -= std::min(*to_come, static_cast<size_t>(option->num));
    char offset[24];
    std::snprintf(offset, sizeof offset, "%ld", option->num);
    control->ask("REST", offset);
    if (!control->wants_more())
        kiv_stream_wrapper_log_error(control->wrapper, control->options, "Unable to resume from offset %s", offset);
    return control->wants_more();
}

kiv_stream* kiv_ftp_wrapper_open(kiv_stream_wrapper* wrapper, const char* url, const char* mode, int options,
                                 vorn_string** opened_path, kiv_stream_context* context) {
    auto refuse = [=](const char* reason) {
        kiv_stream_wrapper_log_error(wrapper, options, "%s", reason);
        return nullptr;
    };
    const bool reads = std::strchr(mode, 'r'), writes = std::strpbrk(mode, "wa");
    if (std::strchr(mode, '+') || (reads && writes))
        return refuse("FTP does not support simultaneous read/write connections");
    if (!reads && !writes) return refuse("Unknown file open mode");
    if (kiv_context_options{context, "ftp"}.find("proxy"))
        return reads ? kiv_http_wrapper_open(wrapper, url, mode, options, opened_path, context)
                     : refuse("FTP proxy may only be used in read mode");
    const direction way = reads ? direction::read : std::strchr(mode, 'a') ? direction::append : direction::write;

    kiv_ftp_control control{wrapper, options, context};
    if (!kiv_ftp_connect(&control, url)) return nullptr;
    size_t size = 0;
    if (!control.does("TYPE", "I") || !prepare_file(&control, way, &size)) return give_up(&control, nullptr);
    const uint16_t port = kiv_ftp_passive(&control);
    size_t to_come = size;
    if (!port || (reads && !resume(&control, &to_come))) return give_up(&control, nullptr);
    control.send(reads ? "RETR" : way == direction::write ? "STOR" : "APPE", control.path());
    kiv_stream* data = kiv_ftp_connect_data(&control, port);
    if (!data || !kiv_ftp_begin_transfer(&control, data)) return give_up(&control, data);

    // What is said on the control connection from now on is no progress of the transfer.
    kiv_stream_context_set(control.stream, nullptr);
    kiv_strlcpy(data->mode, mode, sizeof data->mode);
    data->wrapper = wrapper;
    data->wrapperthis = std::exchange(control.stream, nullptr);
    control.close();
    if (reads)
        kiv_expect_body(data, to_come ? std::optional{to_come} : std::nullopt); // some servers say 0 of all files
    kiv_announce_transfer(context, size);
    return data;
}

// The data connection is closed by now, which tells the server that a file is complete.
int kiv_ftp_stream_close(kiv_stream_wrapper*, kiv_stream* stream) {
    kiv_ftp_control control{.stream = static_cast<kiv_stream*>(std::exchange(stream->wrapperthis, nullptr))};
    if (!control.stream) return 0;
    if (stream->flags & STREAM_FLAG_INHERITED) { // the server's reply is for the parent
        control.close();
        return 0;
    }
    const bool failed = std::strpbrk(stream->mode, "wa+") && control.read_reply() != 226 && control.code != 250;
    if (!_kiv_stream_eof(control.stream)) control.send("QUIT");
    control.close();
    if (failed) kiv_warn("FTP server error %d:%s", control.code, control.reply);
    return failed ? -1 : 0;
}

int kiv_ftp_stream_stat(kiv_stream_wrapper*, kiv_stream*, kiv_stream_statbuf*) { return -1; }

struct kiv_ftp_dirstream_data {
    kiv_stream* data;
    kiv_stream* control;
    kiv_stream* directory;
};

size_t kiv_ftp_dir_read(kiv_stream* stream, char* buffer, size_t count) {
    kiv_stream* data = static_cast<kiv_ftp_dirstream_data*>(stream->abstract)->data;
    size_t length;
    if (count != sizeof(kiv_stream_dirent) || !_kiv_stream_get_line(data, buffer, count, &length)) length = 0;
    stream->flags |= data->flags & STREAM_FLAG_STALLED;
    if (!length || data->flags & STREAM_FLAG_STALLED) return 0; // the name may lack its end
    length = string_view{buffer, length}.find_last_not_of(" \t\r\n") + 1;
    vorn_string* name = kiv_basename(buffer, length, nullptr, 0);
    kiv_strlcpy(buffer, name->bytes, count);
    vorn_string_release(name);
    return count;
}

int kiv_ftp_dir_close(kiv_stream* stream, int) {
    auto* listing = static_cast<kiv_ftp_dirstream_data*>(stream->abstract);
    kiv_stream_close(listing->control);
    kiv_stream_close(listing->data);
    _efree(listing);
    return 0;
}

constexpr kiv_stream_ops ftp_dir_ops = {.read = kiv_ftp_dir_read, .close = kiv_ftp_dir_close, .label = "ftpdir"};

kiv_stream* kiv_ftp_opendir(kiv_stream_wrapper* wrapper, const char* url, const char* mode, int options, vorn_string**,
                            kiv_stream_context* context) {
    kiv_ftp_control control{wrapper, options, context};
    if (!kiv_ftp_connect(&control, url)) return nullptr;
    const uint16_t port = control.does("TYPE", "A") ? kiv_ftp_passive(&control) : 0;
    kiv_stream* data = port ? kiv_ftp_connect_data(&control, port) : nullptr;
    if (data) control.send("NLST", control.path());
    if (!data || !kiv_ftp_begin_transfer(&control, data)) return give_up(&control, data);

    kiv_expect_body(data, {});
    auto* listing = emalloc<kiv_ftp_dirstream_data>();
    *listing = {data, std::exchange(control.stream, nullptr)};
    control.close();
    return listing->directory = _kiv_stream_alloc(&ftp_dir_ops, listing, nullptr, mode);
}

time_t modification_time(kiv_ftp_control* control) { // -1: it isn't known
    if (control->ask("MDTM", control->path()) != 213) return -1;
    const char* digits = std::strpbrk(control->reply + 3, "0123456789");
    tm utc{};
    if (!digits || std::sscanf(digits, "%4d%2d%2d%2d%2d%2d", &utc.tm_year, &utc.tm_mon, &utc.tm_mday, &utc.tm_hour,
                               &utc.tm_min, &utc.tm_sec) != 6)
        return -1;
    utc.tm_year -= 1900;
    --utc.tm_mon;
    return timegm(&utc);
}

// FTP doesn't tell the rights, so they are what is usual for something that could be reached.
bool describe(kiv_ftp_control* control, kiv_stream_statbuf* ssb) {
    const bool is_directory = control->does("CWD", control->path());
    if (!control->does("TYPE", "I")) return false;
    const bool has_size = control->does("SIZE", control->path());
    if (!has_size && !is_directory) return false;
    *ssb = {};
    ssb->st_mode = is_directory ? S_IFDIR | 0755 : S_IFREG | 0644;
    ssb->st_size = has_size ? reported_size(control) : 0;
    ssb->st_mtime = modification_time(control);
    ssb->st_atime = ssb->st_ctime = -1;
    ssb->st_nlink = 1;
    ssb->st_rdev = static_cast<dev_t>(-1);
    ssb->st_blksize = 4096;
    ssb->st_blocks = ssb->st_size / 4096 + (ssb->st_size % 4096 != 0);
    return true;
}

int kiv_ftp_url_stat(kiv_stream_wrapper* wrapper, const char* url, int, kiv_stream_statbuf* ssb,
                     kiv_stream_context* context) {
    kiv_ftp_control control{wrapper, 0, context};
    if (!ssb) return -1;
    const bool is_described = kiv_ftp_connect(&control, url) && describe(&control, ssb);
    control.close();
    kiv_stream_forget_wrapper_errors(wrapper);
    return is_described ? 0 : -1;
}

// Something that is done to a path, on a connection of its own.
struct change {
    kiv_stream_wrapper* wrapper;
    const char* url;
    int options;
    kiv_stream_context* context;
    const char* complaint = ""; // stands before the server's reply in a warning; null: there is no warning
    const char* server_name = url;

    // The steps say whether they succeeded, and so does the result.
    template <class Steps> int run(Steps steps) {
        kiv_ftp_control control{wrapper, 0, context};
        const bool is_connected = kiv_ftp_connect(&control, url);
        const bool succeeded = is_connected && steps(&control);
        control.close();
        kiv_stream_forget_wrapper_errors(wrapper);
        if (succeeded || !(options & STREAM_REPORT_ERRORS)) return succeeded;
        if (!is_connected) {
            char* shown = kiv_strip_url_passwd(_estrdup(server_name));
            kiv_warn("Unable to connect to %s", shown);
            _efree(shown);
        } else if (complaint) {
            kiv_warn("%s%s", complaint, control.reply);
        }
        return false;
    }
    int run_command(const char* verb) {
        return run([=](kiv_ftp_control* control) { return control->does(verb, control->path()); });
    }
};

int kiv_ftp_unlink(kiv_stream_wrapper* wrapper, const char* url, int options, kiv_stream_context* context) {
    return change{wrapper, url, options, context, "Error Deleting file: "}.run_command("DELE");
}

int kiv_ftp_rmdir(kiv_stream_wrapper* wrapper, const char* url, int options, kiv_stream_context* context) {
    return change{wrapper, url, options, context}.run_command("RMD");
}

bool are_on_one_server(const kiv_url* a, const kiv_url* b) {
    for (const kiv_url* url : {a, b})
        if (!url || !url->scheme || !url->host || !url->path) return false;
    return vorn_string_equals(a->scheme, b->scheme) && vorn_string_equals(a->host, b->host) &&
           (a->port == b->port || !a->port || !b->port);
}

int kiv_ftp_rename(kiv_stream_wrapper* wrapper, const char* from_text, const char* to_text, int options,
                   kiv_stream_context* context) {
    kiv_url *from = kiv_ftp_url_parse(from_text), *to = kiv_ftp_url_parse(to_text);
    auto steps = [=](kiv_ftp_control* control) {
        control->ask("RNFR", control->path());
        return control->wants_more() && control->does("RNTO", to->path->bytes);
    };
    const bool succeeded =
        are_on_one_server(from, to) &&
        change{wrapper, from_text, options, context, "Error Renaming file: ", from->host->bytes}.run(steps);
    for (kiv_url* url : {from, to})
        if (url) kiv_url_free(url);
    return succeeded;
}

// Sends a command with the first bytes of the path.
bool does_with_start(kiv_ftp_control* control, const char* verb, size_t length) {
    char* start = _estrndup(control->path(), length);
    const bool is_done = control->does(verb, length ? start : "/");
    _efree(start);
    return is_done;
}

// Goes up to a directory that exists, and makes those below it.
bool make_directories(kiv_ftp_control* control) {
    string_view path = vorn_view(control->url->path);
    while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
    size_t end = path.size(); // of the first one to make
    for (size_t slash; (slash = path.substr(0, end).rfind('/')) != path.npos; end = slash)
        if (does_with_start(control, "CWD", slash)) break;
    while (does_with_start(control, "MKD", end)) {
        if (end == path.size()) return true;
        end = std::min(path.find('/', path.find_first_not_of('/', end)), path.size());
    }
    return false;
}

int kiv_ftp_mkdir(kiv_stream_wrapper* wrapper, const char* url, int, int options, kiv_stream_context* context) {
    if (options & STREAM_MKDIR_RECURSIVE) return change{wrapper, url, options, context}.run(make_directories);
    return change{wrapper, url, options, context, nullptr}.run_command("MKD");
}

constexpr kiv_stream_wrapper_ops ftp_wops = {
    .stream_opener = kiv_ftp_wrapper_open,
    .stream_closer = kiv_ftp_stream_close,
    .stream_stat = kiv_ftp_stream_stat,
    .url_stat = kiv_ftp_url_stat,
    .dir_opener = kiv_ftp_opendir,
    .label = "ftp",
    .unlink = kiv_ftp_unlink,
    .rename = kiv_ftp_rename,
    .mkdir = kiv_ftp_mkdir,
    .rmdir = kiv_ftp_rmdir,
};

} // namespace

extern "C" {
kiv_stream_wrapper kiv_stream_ftp_wrapper = {&ftp_wops, nullptr, 1};
}
