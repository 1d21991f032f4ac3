// Headers in both directions: how an answer's leave, and what scripts are told of them.
#include <strings.h>

#include <algorithm>
#include <cstdlib>

#include "Vorn/runtime/vorn_api.h"
#include "cgi_front.h"
#include "main/kiv_output.h"

using std::string_view;

namespace {

constexpr std::pair<int, const char*> status_phrases[] = {
    {100, "Continue"},
    {101, "Switching Protocols"},
    {200, "OK"},
    {201, "Created"},
    {202, "Accepted"},
    {203, "Non-Authoritative Information"},
    {204, "No Content"},
    {205, "Reset Content"},
    {206, "Partial Content"},
    {300, "Multiple Choices"},
    {301, "Moved Permanently"},
    {302, "Found"},
    {303, "See Other"},
    {304, "Not Modified"},
    {305, "Use Proxy"},
    {307, "Temporary Redirect"},
    {308, "Permanent Redirect"},
    {400, "Bad Request"},
    {401, "Unauthorized"},
    {402, "Payment Required"},
    {403, "Forbidden"},
    {404, "Not Found"},
    {405, "Method Not Allowed"},
    {406, "Not Acceptable"},
    {407, "Proxy Authentication Required"},
    {408, "Request Timeout"},
    {409, "Conflict"},
    {410, "Gone"},
    {411, "Length Required"},
    {412, "Precondition Failed"},
    {413, "Request Entity Too Large"},
    {414, "Request-URI Too Long"},
    {415, "Unsupported Media Type"},
    {416, "Requested Range Not Satisfiable"},
    {417, "Expectation Failed"},
    {426, "Upgrade Required"},
    {428, "Precondition Required"},
    {429, "Too Many Requests"},
    {431, "Request Header Fields Too Large"},
    {451, "Unavailable For Legal Reasons"},
    {500, "Internal Server Error"},
    {501, "Not Implemented"},
    {502, "Bad Gateway"},
    {503, "Service Unavailable"},
    {504, "Gateway Timeout"},
    {505, "HTTP Version Not Supported"},
    {506, "Variant Also Negotiates"},
    {511, "Network Authentication Required"},
};

void send(string_view text) { kiv_output_write_unbuffered(text.data(), text.size()); }
void send_line(string_view text) {
    send(text);
    send("\r\n");
}

bool is_field(string_view header, string_view name) {
    return header.size() > name.size() && vorn_starts_with_ci(header, name);
}

string_view text_of(const vorn_llist_element* element) {
    const auto* header = reinterpret_cast<const zovu_header*>(element->data);
    return {header->header, header->header_len};
}

void send_phrase(int code) {
    char line[64];
    auto* row = std::find_if(std::begin(status_phrases), std::end(status_phrases),
                             [code](const auto& row) { return row.first == code; });
    const bool is_known = row != std::end(status_phrases);
    std::snprintf(line, sizeof line, "Status: %d%s%s", code, is_known ? " " : "", is_known ? row->second : "");
    send_line(line);
}

// False: one of the headers does it. The code may turn out to be another.
bool send_status(const zovu_response_headers& response, int* code) {
    const string_view line = response.http_status_line ? response.http_status_line : "";
    const size_t blank = line.find(' ');
    if (cgi_front_globals.rfc2616_headers && !line.empty()) {
        send_line(line);
    } else if (blank != line.npos && blank >= 5 && is_field(line, "HTTP/")) {
        send("Status:");
        send_line(line.substr(blank));
    } else {
        for (const vorn_llist_element* e = response.headers.head; e; e = e->next)
            if (is_field(text_of(e), "Status:")) return false;
        send_phrase(*code);
        return true;
    }
    if (blank != line.npos) *code = std::atoi(line.data() + blank);
    return true;
}

void fn_child_terminate(vorn_execute_data* frame, vval*) {
    if (read_args(frame)) cgi_channel_in_use->stop();
}

void fn_request_headers(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    cgi_channel_in_use->each(
        [](string_view name, char* value, void* headers) {
            zovu_add_request_header(name.data(), static_cast<uint32_t>(name.size()), value,
                                    static_cast<uint32_t>(std::strlen(value)), static_cast<vval*>(headers));
        },
        return_value);
}

void fn_response_headers(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    for (const vorn_llist_element* e = zovu_globals.zovu_headers.headers.head; e; e = e->next) {
        const string_view header = text_of(e);
        const size_t colon = header.find(':');
        if (colon == header.npos) continue;
        const string_view name = header.substr(0, header.substr(0, colon).find_last_not_of(" \t") + 1);
        if (name.empty()) continue;
        const string_view value = header.substr(std::min(header.find_first_not_of(" \t", colon + 1), header.size()));
        add_assoc_stringl_ex(return_value, name.data(), name.size(), value.data(), value.size());
    }
}

} // namespace

int cgi_front_send_headers(zovu_response_headers* response) {
    if (zovu_globals.request_info.no_headers) return HEADERS_SENT_OK;
    int code = response->http_response_code;
    bool has_status = (cgi_front_globals.nph || code != 200) && send_status(*response, &code);
    for (const vorn_llist_element* e = response->headers.head; e; e = e->next) {
        const string_view header = text_of(e);
        if (header.empty() || (code == 304 && is_field(header, "Content-Type:"))) continue;
        if (is_field(header, "Status:") && std::exchange(has_status, true)) continue;
        send_line(header);
    }
    send("\r\n");
    return HEADERS_SENT_OK;
}

const vorn_function_entry cgi_functions[] = {
    function<"tollan_child_terminate()">(fn_child_terminate),
    function<"tollan_request_headers()">(fn_request_headers),
    function<"getallheaders()">(fn_request_headers),
    function<"tollan_response_headers()">(fn_response_headers),
    function_table_end,
};
