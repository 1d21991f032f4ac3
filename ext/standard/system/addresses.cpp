// Network addresses as text and as numbers; the names of services and protocols.
#include <arpa/inet.h>
#include <netdb.h>

#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/standard.h"

namespace {

void fn_ip2long(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    if (!read_args(frame, text)) return;
    in_addr address;
    if (inet_pton(AF_INET, text.data(), &address) == 1) return_value->set_long(ntohl(address.s_addr));
    else return_value->set_false();
}

void fn_long2ip(vorn_execute_data* frame, vval* return_value) {
    int64_t number;
    if (!read_args(frame, number)) return;
    in_addr address{htonl(static_cast<uint32_t>(number))};
    char text[INET_ADDRSTRLEN];
    set_text_or_false(return_value, inet_ntop(AF_INET, &address, text, sizeof text));
}

void fn_inet_ntop(vorn_execute_data* frame, vval* return_value) {
    std::string_view packed;
    return_value->set_false();
    if (!read_args(frame, packed) || (packed.size() != 4 && packed.size() != 16)) return;
    char text[INET6_ADDRSTRLEN];
    int family = packed.size() == 4 ? AF_INET : AF_INET6;
    set_text_or_false(return_value, inet_ntop(family, packed.data(), text, sizeof text));
}

void fn_inet_pton(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    return_value->set_false();
    if (!read_args(frame, text)) return;
    bool version6 = text.find(':') != text.npos;
    char packed[16];
    if (inet_pton(version6 ? AF_INET6 : AF_INET, text.data(), packed) == 1)
        return_value->set_new_string(vorn_string_init(packed, version6 ? 16 : 4));
}

void fn_getservbyname(vorn_execute_data* frame, vval* return_value) {
    std::string_view service, protocol;
    if (!read_args(frame, service, protocol)) return;
    if (const servent* found = getservbyname(service.data(), protocol.data()))
        return_value->set_long(ntohs(static_cast<uint16_t>(found->s_port)));
    else return_value->set_false();
}

void fn_getservbyport(vorn_execute_data* frame, vval* return_value) {
    int64_t port;
    std::string_view protocol;
    if (!read_args(frame, port, protocol)) return;
    const servent* found = port == static_cast<uint16_t>(port)
                               ? getservbyport(htons(static_cast<uint16_t>(port)), protocol.data())
                               : nullptr;
    set_text_or_false(return_value, found ? found->s_name : nullptr);
}

void fn_getprotobyname(vorn_execute_data* frame, vval* return_value) {
    std::string_view name;
    if (!read_args(frame, name)) return;
    if (const protoent* found = getprotobyname(name.data())) return_value->set_long(found->p_proto);
    else return_value->set_false();
}

void fn_getprotobynumber(vorn_execute_data* frame, vval* return_value) {
    int64_t number;
    if (!read_args(frame, number)) return;
    const protoent* found = number == static_cast<int>(number) ? getprotobynumber(static_cast<int>(number)) : nullptr;
    set_text_or_false(return_value, found ? found->p_name : nullptr);
}

} // namespace

extern const vorn_function_entry kiv_functions_addresses[] = {
    function<"ip2long($ip_address)">(fn_ip2long),
    function<"long2ip($proper_address)">(fn_long2ip),
    function<"inet_ntop($in_addr)">(fn_inet_ntop),
    function<"inet_pton($ip_address)">(fn_inet_pton),
    function<"getservbyname($service, $protocol)">(fn_getservbyname),
    function<"getservbyport($port, $protocol)">(fn_getservbyport),
    function<"getprotobyname($name)">(fn_getprotobyname),
    function<"getprotobynumber($proto)">(fn_getprotobynumber),
    function_table_end,
};
