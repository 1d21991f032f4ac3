// Questions to the name servers.
#include <netdb.h>
#include <resolv.h>

#include <algorithm>

#include "Vorn/base/vorn_convert.h"
#include "Vorn/runtime/vorn_constants.h"
#include "dns_message.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

struct record_type {
    const char* constant;
    int64_t bit;
    int number;
};

// In the order in which they are asked for.
constexpr record_type record_types[] = {
    {"DNS_A", 0x1, ns_t_a},
    {"DNS_NS", 0x2, ns_t_ns},
    {"DNS_CNAME", 0x10, ns_t_cname},
    {"DNS_SOA", 0x20, ns_t_soa},
    {"DNS_PTR", 0x800, ns_t_ptr},
    {"DNS_HINFO", 0x1000, ns_t_hinfo},
    {"DNS_MX", 0x4000, ns_t_mx},
    {"DNS_TXT", 0x8000, ns_t_txt},
    {"DNS_AAAA", 0x8000000, ns_t_aaaa},
    {"DNS_SRV", 0x2000000, ns_t_srv},
    {"DNS_NAPTR", 0x4000000, ns_t_naptr},
    {"DNS_A6", 0x1000000, ns_t_a6},
    {"DNS_CAA", 0x2000, ns_t_caa},
    {"DNS_ANY", 0x10000000, ns_t_any},
};
constexpr int64_t DNS_ANY = 0x10000000;
constexpr int64_t DNS_ALL = 0xF00F833; // all the others

int kiv_dns_module_startup(int, int module_number) {
    for (const record_type& type : record_types) vorn_register_constants({{{type.constant, type.bit}}}, module_number);
    vorn_register_constants({{{"DNS_ALL", DNS_ALL}}}, module_number);
    return SUCCESS;
}

// One question and what came back. The resolver's state is closed again before anything can end the request.
struct dns_query {
    unsigned char answer[65536];
    int length = -1;
    int error = NETDB_SUCCESS; // the resolver's; it stays so if the resolver could not be started

    dns_query(const char* name, int type) {
        struct __res_state state {};
        if (res_ninit(&state) != 0) return;
        length = std::min<int>(res_nsearch(&state, name, ns_c_in, type, answer, sizeof answer), sizeof answer);
        if (length < 0) error = state.res_h_errno ? state.res_h_errno : NETDB_INTERNAL;
        res_nclose(&state);
    }
    kiv_dns_message message() const { return kiv_dns_message({answer, static_cast<size_t>(std::max(length, 0))}); }
};

void fn_dns_check_record(vorn_execute_data* frame, vval* return_value) {
    vorn_string *host, *name = nullptr;
    if (!read_args(frame, host, OPTIONAL, name)) return;
    return_value->set_false();
    if (!host->len) return kiv_warn("Host cannot be empty");
    int number = ns_t_mx;
    if (name) {
        auto type = std::ranges::find_if(record_types, [=](const record_type& known) {
            return known.number != ns_t_hinfo && vorn_string_equals_ci(name, known.constant + std::strlen("DNS_"));
        });
        if (type == std::end(record_types)) return kiv_warn("Type '%s' not supported", name->bytes);
        number = type->number;
    }
    return_value->set_bool(dns_query(host->bytes, number).message().count(ns_s_an) != 0);
}

// The lists that the records of several queries are added to. What is null isn't wanted.
struct record_lists {
    vval* answers;
    vval* authorities;
    vval* additional;
};

// False, mostly after a warning, when the query failed. A name without such records is no failure.
bool collect_records(const char* host, int type, bool raw, const record_lists& lists) {
    dns_query query(host, type);
    switch (query.error) {
    case NETDB_SUCCESS: break;
    case HOST_NOT_FOUND:
    case NO_DATA: return true;
    case NO_RECOVERY: kiv_warn("An unexpected server failure occurred."); break;
    case TRY_AGAIN: kiv_warn("A temporary server error occurred."); break;
    default: kiv_warn("DNS Query failed");
    }
    if (query.length < 0) return false;
    kiv_dns_message message = query.message();
    if (!message.skip_questions()) {
        kiv_warn("Unable to parse DNS data received");
        return false;
    }
    message.read_records(ns_s_an, type, raw, lists.answers);
    message.read_records(ns_s_ns, ns_t_any, raw, lists.authorities);
    message.read_records(ns_s_ar, ns_t_any, raw, lists.additional);
    return true;
}

bool collect_all_records(const char* host, int64_t types, bool raw, record_lists lists) {
    if (raw && !collect_records(host, static_cast<int>(types), raw, lists)) return false;
    for (const record_type& type : record_types)
        if (!raw && types & type.bit && !collect_records(host, type.number, raw, lists)) return false;
    if (!lists.additional || (!raw && types == DNS_ANY)) return true;
    lists.answers = nullptr;
    return collect_records(host, ns_t_any, raw, lists);
}

void empty_variables(std::initializer_list<vval*> variables) {
    for (vval* variable : variables)
        if (variable) vorn_store(variable, vorn_empty_array_value());
}

// Takes the list over.
void store_if_wanted(vval* variable, vval list) {
    if (variable) vorn_store(variable, list);
    else vval_release(&list);
}

void fn_dns_get_record(vorn_execute_data* frame, vval* return_value) {
    vorn_string* host;
    int64_t types = DNS_ANY;
    vval *authns = nullptr, *addtl = nullptr;
    bool raw = false;
    if (!read_args(frame, host, OPTIONAL, types, by_ref(authns), by_ref(addtl), raw)) return;
    empty_variables({authns, addtl});
    return_value->set_false();
    if (raw && (types < 1 || types > 65535))
        return kiv_warn("Numeric DNS record type must be between 1 and 65535, '%ld' given", types);
    if (!raw && types & ~DNS_ALL && types != DNS_ANY) return kiv_warn("Type '%ld' not supported", types);

    vval answers, authorities, additional;
    for (vval* list : {&answers, &authorities, &additional}) array_init(list);
    bool succeeded = collect_all_records(host->bytes, types, raw,
                                         {&answers, authns ? &authorities : nullptr, addtl ? &additional : nullptr});
    store_if_wanted(succeeded ? return_value : nullptr, answers);
    store_if_wanted(authns, authorities);
    store_if_wanted(addtl, additional);
}

void fn_dns_get_mx(vorn_execute_data* frame, vval* return_value) {
    vorn_string* host;
    vval *mxhosts, *weight = nullptr;
    if (!read_args(frame, host, by_ref(mxhosts), OPTIONAL, by_ref(weight))) return;
    vval hosts, weights;
    array_init(&hosts);
    array_init(&weights);
    dns_query query(host->bytes, ns_t_mx);
    kiv_dns_message message = query.message();
    return_value->set_bool(message.skip_questions() && message.read_exchanges(&hosts, &weights) && hosts.arr->count);
    vorn_store(mxhosts, hosts);
    store_if_wanted(weight, weights);
}

} // namespace

extern const kiv_submodule kiv_submodule_dns = {.name = "dns", .startup = kiv_dns_module_startup};

extern const vorn_function_entry kiv_functions_dns[] = {
    function<"dns_check_record($host, $type=)">(fn_dns_check_record),
    function<"checkdnsrr($host, $type=)">(fn_dns_check_record),
    function<"dns_get_mx($hostname, &$mxhosts, &$weight=)">(fn_dns_get_mx),
    function<"getmxrr($hostname, &$mxhosts, &$weight=)">(fn_dns_get_mx),
    function<"dns_get_record($hostname, $type=, &$authns=, &$addtl=, $raw=)">(fn_dns_get_record),
    function_table_end,
};
