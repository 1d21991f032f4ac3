#include "stand_ins.h"

#include <cctype>
#include <ctime>

#include "vorn_smart_str.h"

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

STAND_IN vorn_string* kiv_escape_html_entities(const char* text, size_t length, int, int, const char*) {
    smart_str escaped{};
    for (char c : std::string_view{text, length}) switch (c) {
        case '&': smart_str_append(&escaped, "&amp;"); break;
        case '<': smart_str_append(&escaped, "&lt;"); break;
        case '>': smart_str_append(&escaped, "&gt;"); break;
        case '"': smart_str_append(&escaped, "&quot;"); break;
        default: smart_str_append(&escaped, c);
        }
    return smart_str_extract(&escaped);
}
