#include "stand_ins.h"

#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <ctime>

#include "kiv_output.h"
#include "kiv_streams.h"
#include "standard/basic_globals.h"
#include "vorn_compile.h"
#include "vorn_highlight.h"
#include "vorn_operators.h"
#include "vorn_smart_str.h"
#include "vorn_virtual_cwd.h"
#include "zovu.h"

#define STAND_IN extern "C" __attribute__((weak))

STAND_IN vorn_string* kiv_format_date(const char* format, size_t length, int64_t timestamp, int) {
    static constexpr const char* days[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    static constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                             "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    time_t seconds = timestamp;
    tm t{};
    gmtime_r(&seconds, &t);
    smart_str text{};
    for (char c : std::string_view{format, length}) switch (c) {
        case 'D': smart_str_append(&text, days[t.tm_wday]); break;
        case 'd': smart_str_append_printf(&text, "%02d", t.tm_mday); break;
        case 'M': smart_str_append(&text, months[t.tm_mon]); break;
        case 'Y': smart_str_append_printf(&text, "%d", t.tm_year + 1900); break;
        case 'H': smart_str_append_printf(&text, "%02d", t.tm_hour); break;
        case 'i': smart_str_append_printf(&text, "%02d", t.tm_min); break;
        case 's': smart_str_append_printf(&text, "%02d", t.tm_sec); break;
        case 'T': smart_str_append(&text, "GMT"); break;
        case 'e': smart_str_append(&text, "UTC"); break;
        default: smart_str_append(&text, c);
        }
    return smart_str_extract(&text);
}

STAND_IN vorn_string* kiv_url_encode(const char* text, size_t length) {
    smart_str encoded{};
    for (char c : std::string_view{text, length})
        if (c == ' ') smart_str_append(&encoded, '+');
        else if (std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '_' || c == '.')
            smart_str_append(&encoded, c);
        else smart_str_append_printf(&encoded, "%%%02X", static_cast<unsigned char>(c));
    return smart_str_extract(&encoded);
}

STAND_IN vorn_string* kiv_base64_decode_ex(const char* bytes, size_t length, bool) {
    static constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    smart_str decoded{};
    uint32_t bits = 0, count = 0;
    while (length && bytes[length - 1] == '=') --length;
    for (char c : std::string_view{bytes, length}) {
        size_t value = alphabet.find(c);
        if (value == alphabet.npos) return smart_str_free(&decoded), nullptr;
        bits = bits << 6 | static_cast<uint32_t>(value);
        if ((count += 6) < 8) continue;
        count -= 8;
        smart_str_append(&decoded, static_cast<char>(bits >> count));
    }
    return smart_str_extract(&decoded);
}

STAND_IN size_t kiv_url_decode(char* text, size_t length) {
    char* to = text;
    for (size_t i = 0; i < length; ++i) {
        char* end;
        char digits[3] = {};
        if (text[i] == '%' && i + 2 < length) std::memcpy(digits, text + i + 1, 2);
        char code = static_cast<char>(std::strtol(digits, &end, 16));
        if (end == digits + 2) *to++ = code, i += 2;
        else *to++ = text[i] == '+' ? ' ' : text[i];
    }
    *to = 0;
    return static_cast<size_t>(to - text);
}

// ---- files ----

STAND_IN void kiv_clear_stat_cache(bool clear_realpath_cache, const char* filename, size_t length) {
    for (char** path : {&basic_globals.stat_path, &basic_globals.lstat_path}) {
        _efree(*path);
        *path = nullptr;
    }
    if (clear_realpath_cache) filename ? realpath_cache_del(filename, length) : realpath_cache_clean();
}

STAND_IN int kiv_mkdir(const char* path, mode_t mode) {
    if (kiv_check_open_basedir(path) != 0) return -1;
    int result = mkdir(path, mode);
    if (result != 0) kiv_error_docref0(nullptr, E_WARNING, "%s", std::strerror(errno));
    return result;
}

STAND_IN int kiv_copy_file(const char* from, const char* to) {
    kiv_stream* source = _kiv_stream_open_wrapper_ex(from, "rb", STREAM_REPORT_ERRORS, nullptr, nullptr);
    if (!source) return FAILURE;
    kiv_stream* target = _kiv_stream_open_wrapper_ex(to, "wb", STREAM_REPORT_ERRORS, nullptr, nullptr);
    int result = target ? _kiv_stream_copy_to_stream_ex(source, target, STREAM_COPY_ALL, nullptr) : FAILURE;
    if (target) kiv_stream_close(target);
    kiv_stream_close(source);
    return result;
}

STAND_IN int kiv_get_uid_by_name(const char* name, uid_t* uid) {
    const passwd* user = getpwnam(name);
    if (user) *uid = user->pw_uid;
    return user ? SUCCESS : FAILURE;
}

STAND_IN int kiv_get_gid_by_name(const char* name, gid_t* gid) {
    const group* found = getgrnam(name);
    if (found) *gid = found->gr_gid;
    return found ? SUCCESS : FAILURE;
}
