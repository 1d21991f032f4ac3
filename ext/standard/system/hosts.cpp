#include "hosts.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <unistd.h>

#include <cerrno>

#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_network.h"

namespace {

void fn_gethostname(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    char name[65];
    bool is_known = gethostname(name, sizeof name) == 0;
    if (!is_known) kiv_warn("unable to fetch host [%d]: %s", errno, std::strerror(errno));
    set_text_or_false(return_value, is_known ? name : nullptr);
}

void fn_gethostbyaddr(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    if (!read_args(frame, text)) return;
    in6_addr address;
    const hostent* host;
    if (inet_pton(AF_INET6, text->bytes, &address) == 1) {
        host = gethostbyaddr(&address, sizeof(in6_addr), AF_INET6);
    } else if (inet_pton(AF_INET, text->bytes, &address) == 1) {
        host = gethostbyaddr(&address, sizeof(in_addr), AF_INET);
    } else {
        kiv_warn("Address is not a valid IPv4 or IPv6 address");
        return return_value->set_false();
    }
    if (host && host->h_name && *host->h_name) set_text_or_false(return_value, host->h_name);
    else return_value->set_string(vorn_string_copy(text));
}

// The host's IPv4 addresses up to a null pointer, valid until the next call. Null when it is unknown.
char** addresses_of(const vorn_string* name) {
    constexpr int longest_name = 255;
    if (name->len > longest_name) {
        kiv_warn("Host name is too long, the limit is %d characters", longest_name);
        return nullptr;
    }
    const hostent* host = kiv_network_gethostbyname(name->bytes);
    return host ? host->h_addr_list : nullptr;
}

vorn_string* address_text(int family, const void* address) {
    char text[INET6_ADDRSTRLEN];
    return vorn_string_init(std::string_view{inet_ntop(family, address, text, sizeof text)});
}

void fn_gethostbyname(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    char** addresses = addresses_of(name);
    return_value->set_string(addresses && *addresses ? address_text(AF_INET, *addresses) : vorn_string_copy(name));
}

void fn_gethostbynamel(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    char** addresses = addresses_of(name);
    if (!addresses) return return_value->set_false();
    array_init(return_value);
    for (; *addresses; ++addresses) add_next_index_str(return_value, address_text(AF_INET, *addresses));
}

// The array under this key, which is made if there is none yet.
vval* array_at(vval* array, std::string_view key) {
    if (vval* found = vorn_symtable_str_find(array->arr, key)) return found;
    vval empty;
    array_init(&empty);
    return vorn_symtable_str_update(array->arr, key, &empty);
}

void add_interface_address(vval* interfaces, const ifaddrs& record) {
    vval entry;
    auto add_address = [&entry](std::string_view key, const sockaddr* address) {
        if (vorn_string* text = kiv_inet_ntop(address)) add_assoc_str(&entry, key, text);
    };
    array_init(&entry);
    add_assoc_long(&entry, "flags", record.ifa_flags);
    if (record.ifa_addr) add_assoc_long(&entry, "family", record.ifa_addr->sa_family);
    add_address("address", record.ifa_addr);
    add_address("netmask", record.ifa_netmask);
    if (record.ifa_flags & IFF_BROADCAST) add_address("broadcast", record.ifa_broadaddr);
    if (record.ifa_flags & IFF_POINTOPOINT) add_address("ptp", record.ifa_dstaddr);
    add_next_index_vval(array_at(array_at(interfaces, record.ifa_name), "unicast"), &entry);
}

void fn_net_get_interfaces(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    ifaddrs* first;
    if (getifaddrs(&first) != 0) {
        vorn_error(E_WARNING, "getifaddrs() failed %d: %s", errno, std::strerror(errno));
        return return_value->set_false();
    }
    bool survived = vorn_guard([=] {
        array_init(return_value);
        for (const ifaddrs* record = first; record; record = record->ifa_next)
            add_interface_address(return_value, *record);
    });
    freeifaddrs(first);
    if (!survived) vorn_bailout();
}

} // namespace

vorn_string* kiv_inet_ntop(const sockaddr* address) {
    switch (address ? address->sa_family : AF_UNSPEC) {
    case AF_INET: return address_text(AF_INET, &reinterpret_cast<const sockaddr_in*>(address)->sin_addr);
    case AF_INET6: return address_text(AF_INET6, &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr);
    default: return nullptr;
    }
}

extern const vorn_function_entry kiv_functions_hosts[] = {
    function<"gethostbyaddr($ip_address)">(fn_gethostbyaddr), function<"gethostbyname($hostname)">(fn_gethostbyname),
    function<"gethostbynamel($hostname)">(fn_gethostbynamel), function<"gethostname()">(fn_gethostname),
    function<"net_get_interfaces()">(fn_net_get_interfaces),  function_table_end,
};
