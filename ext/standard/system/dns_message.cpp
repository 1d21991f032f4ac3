#include "dns_message.h"

#include <resolv.h>

#include <algorithm>
#include <cstdio>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/runtime/vorn_api.h"

using std::string_view;

namespace {

// A part of the message, read from its start. What isn't there reads as zero or empty, and marks the reader as failed.
struct field_reader {
    std::span<const unsigned char> message; // names may point to any place in it
    std::span<const unsigned char> rest;
    bool failed = false;

    string_view take(size_t count) {
        if (count > rest.size()) return fail();
        string_view taken{reinterpret_cast<const char*>(rest.data()), count};
        rest = rest.subspan(count);
        return taken;
    }
    uint32_t number(size_t size) {
        uint32_t value = 0;
        for (unsigned char c : take(size)) value = value << 8 | c;
        return value;
    }
    string_view text() { return take(number(1)); }
    string_view name(char (&buffer)[1024]) {
        int length = dn_expand(message.data(), message.data() + message.size(), rest.data(), buffer, sizeof buffer - 2);
        if (length < 0) return fail();
        take(static_cast<size_t>(length));
        return buffer;
    }
    void skip_name() {
        int length = dn_skipname(rest.data(), rest.data() + rest.size());
        length < 0 ? fail() : take(static_cast<size_t>(length));
    }
    field_reader part(size_t count) {
        field_reader inner{message, rest.first(std::min(count, rest.size()))};
        take(count);
        return inner;
    }
    string_view fail() {
        failed = true;
        rest = rest.last(0);
        return "";
    }
};

// What follows a record's name.
struct record_head {
    int type;
    uint32_t ttl;
    field_reader data;
};

record_head read_head(field_reader* reader) {
    auto type = static_cast<int>(reader->number(2));
    reader->take(2); // the class
    uint32_t ttl = reader->number(4);
    return {type, ttl, reader->part(reader->number(2))};
}

// The first run of zero groups is left out, even if a later one is longer. The bytes are the end of the address.
vorn_string* ipv6_text(string_view suffix) {
    unsigned char address[16] = {};
    suffix.copy(reinterpret_cast<char*>(address) + sizeof address - suffix.size(), suffix.size());
    enum { BEFORE_RUN, IN_RUN, BEHIND_RUN } place = BEFORE_RUN;
    smart_str text{};
    for (size_t at = 0; at < sizeof address; at += 2) {
        unsigned group = address[at] << 8 | address[at + 1];
        if (!group && place != BEHIND_RUN) {
            if (place == BEFORE_RUN) smart_str_append(&text, "::");
            place = IN_RUN;
            continue;
        }
        smart_str_append_printf(&text, "%s%x", at && place != IN_RUN ? ":" : "", group);
        if (place == IN_RUN) place = BEHIND_RUN;
    }
    return smart_str_extract(&text);
}

void add_texts(vval* record, field_reader* data) {
    smart_str joined{};
    vval entries;
    array_init(&entries);
    while (!data->rest.empty()) {
        size_t length = data->number(1);
        string_view entry = data->take(std::min(length, data->rest.size()));
        smart_str_append(&joined, entry);
        if (!entry.empty()) add_next_index_stringl(&entries, entry.data(), entry.size());
    }
    add_assoc_str(record, "txt", smart_str_extract(&joined));
    add_assoc_vval(record, "entries", &entries);
}

// False for a type that is not known here.
bool add_fields(vval* record, int type, field_reader* data) {
    char buffer[1024];
    auto called = [&](string_view name) { add_assoc_string(record, "type", name); };
    auto number = [&](string_view key, size_t size) { add_assoc_long(record, key, data->number(size)); };
    auto text = [&](string_view key) { add_assoc_string(record, key, data->text()); };
    auto name = [&](string_view key) { add_assoc_string(record, key, data->name(buffer)); };
    switch (type) {
    case ns_t_a: {
        uint32_t ip = data->number(4);
        std::snprintf(buffer, sizeof buffer, "%u.%u.%u.%u", ip >> 24, ip >> 16 & 255, ip >> 8 & 255, ip & 255);
        called("A");
        add_assoc_string(record, "ip", buffer);
        return true;
    }
    case ns_t_ns:
    case ns_t_cname:
    case ns_t_ptr:
        called(type == ns_t_ns ? "NS" : type == ns_t_cname ? "CNAME" : "PTR");
        name("target");
        return true;
    case ns_t_mx:
        called("MX");
        number("pri", 2);
        name("target");
        return true;
    case ns_t_soa:
        called("SOA");
        for (const char* key : {"mname", "rname"}) name(key);
        for (const char* key : {"serial", "refresh", "retry", "expire", "minimum-ttl"}) number(key, 4);
        return true;
    case ns_t_hinfo:
        called("HINFO");
        for (const char* key : {"cpu", "os"}) text(key);
        return true;
    case ns_t_txt:
        called("TXT");
        add_texts(record, data);
        return true;
    case ns_t_aaaa:
        called("AAAA");
        add_assoc_str(record, "ipv6", ipv6_text(data->take(16)));
        return true;
    case ns_t_a6: {
        uint32_t prefix = data->number(1);
        called("A6");
        add_assoc_long(record, "masklen", prefix);
        add_assoc_str(record, "ipv6", ipv6_text(data->take(prefix < 128 ? (128 - prefix + 7) / 8 : 0)));
        if (!data->rest.empty()) name("chain");
        return true;
    }
    case ns_t_srv:
        called("SRV");
        for (const char* key : {"pri", "weight", "port"}) number(key, 2);
        name("target");
        return true;
    case ns_t_naptr:
        called("NAPTR");
        for (const char* key : {"order", "pref"}) number(key, 2);
        for (const char* key : {"flags", "services", "regex"}) text(key);
        name("replacement");
        return true;
    case ns_t_caa:
        called("CAA");
        number("flags", 1);
        text("tag");
        add_assoc_string(record, "value", data->take(data->rest.size()));
        return true;
    default: return false;
    }
}

// False when the record is malformed.
bool read_record(field_reader* reader, int type, bool raw, vval* list) {
    char buffer[1024];
    string_view host = reader->name(buffer);
    record_head head = read_head(reader);
    if (reader->failed || head.data.rest.empty()) return false;
    if (!list || (type != ns_t_any && type != head.type)) return true;

    vval record;
    array_init(&record);
    add_assoc_string(&record, "host", host);
    add_assoc_string(&record, "class", "IN");
    add_assoc_long(&record, "ttl", head.ttl);
    if (raw) {
        add_assoc_long(&record, "type", head.type);
        add_assoc_string(&record, "data", head.data.take(head.data.rest.size()));
    }
    if ((raw || add_fields(&record, head.type, &head.data)) && !head.data.failed) add_next_index_vval(list, &record);
    else vval_release(&record);
    return !head.data.failed;
}

} // namespace

size_t kiv_dns_message::count(ns_sect section) const {
    field_reader header{bytes, bytes};
    header.take(4 + 2 * size_t{section});
    return header.number(2);
}

bool kiv_dns_message::skip_questions() {
    field_reader reader{bytes, bytes};
    reader.take(NS_HFIXEDSZ);
    for (size_t left = count(ns_s_qd); left && !reader.failed; --left) {
        reader.skip_name();
        reader.take(NS_QFIXEDSZ);
    }
    at = bytes.size() - reader.rest.size();
    return !reader.failed;
}

void kiv_dns_message::read_records(ns_sect section, int type, bool raw, vval* list) {
    field_reader reader{bytes, bytes.subspan(at)};
    for (size_t left = count(section); left && !reader.rest.empty(); --left)
        if (!read_record(&reader, type, raw, list)) reader.fail();
    at = bytes.size() - reader.rest.size();
}

bool kiv_dns_message::read_exchanges(vval* hosts, vval* weights) {
    field_reader reader{bytes, bytes.subspan(at)};
    for (size_t left = count(ns_s_an); left && !reader.rest.empty(); --left) {
        reader.skip_name();
        if (reader.failed) return false;
        record_head head = read_head(&reader);
        if (reader.failed || head.type != ns_t_mx) continue;
        char buffer[1024];
        uint32_t weight = head.data.number(2);
        string_view host = head.data.name(buffer);
        if (head.data.failed) return false;
        add_next_index_stringl(hosts, host.data(), host.size());
        add_next_index_long(weights, weight);
    }
    return true;
}
