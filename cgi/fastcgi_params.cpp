#include "fastcgi_params.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "Vorn/base/vorn_alloc.h"

using std::string_view;

namespace {

uint32_t fcgi_param_hash(string_view name) {
    auto byte = [name](size_t i) { return static_cast<uint32_t>(static_cast<uint8_t>(name[i])); };
    const size_t length = name.size();
    if (length < 4) return static_cast<uint32_t>(length);
    return static_cast<uint32_t>(length) + 4 * byte(3) + 16 * byte(length - 2) + 4 * byte(length - 1);
}

// The link that leads to the entry, or the chain's end.
template <class Table> auto* find_link(Table* table, string_view name, uint32_t hash) {
    auto* link = &table->chains[hash % std::size(table->chains)];
    while (fcgi_param_entry* entry = *link) {
        if (entry->hash == hash && string_view{entry->name, entry->name_length} == name) break;
        link = &entry->next_in_chain;
    }
    return link;
}

void add_segment(fcgi_param_table* table, size_t capacity) {
    auto* segment = static_cast<fcgi_text_segment*>(__vorn_malloc(offsetof(fcgi_text_segment, text) + capacity));
    segment->before = table->segment;
    segment->position = segment->text;
    segment->end = segment->text + capacity;
    table->segment = segment;
}

char* copy_text(fcgi_param_table* table, string_view text) {
    if (static_cast<size_t>(table->segment->end - table->segment->position) <= text.size())
        add_segment(table, std::max(sizeof(fcgi_text_segment::text), text.size() + 1));
    char* copy = table->segment->position;
    std::copy(text.begin(), text.end(), copy);
    copy[text.size()] = 0;
    table->segment->position += text.size() + 1;
    return copy;
}

void add_block(fcgi_param_table* table) {
    auto* block = static_cast<fcgi_param_block*>(__vorn_malloc(sizeof(fcgi_param_block)));
    block->before = table->block;
    block->used = 0;
    table->block = block;
}

fcgi_param_entry* new_entry(fcgi_param_table* table) {
    if (table->block->used == std::size(table->block->entries)) add_block(table);
    return &table->block->entries[table->block->used++];
}

// Frees all but the first.
template <class T> void free_later(T*& newest) {
    while (newest->before) std::free(std::exchange(newest, newest->before));
}

} // namespace

void fcgi_param_init(fcgi_param_table* table) {
    *table = {};
    add_block(table);
    add_segment(table, sizeof(fcgi_text_segment::text));
}

void fcgi_param_reset(fcgi_param_table* table) {
    std::fill(std::begin(table->chains), std::end(table->chains), nullptr);
    table->newest = nullptr;
    free_later(table->block);
    free_later(table->segment);
    table->block->used = 0;
    table->segment->position = table->segment->text;
}

void fcgi_param_free(fcgi_param_table* table) {
    fcgi_param_reset(table);
    std::free(table->block);
    std::free(table->segment);
}

char* fcgi_param_find(const fcgi_param_table* table, string_view name) {
    const fcgi_param_entry* entry = *find_link(table, name, fcgi_param_hash(name));
    return entry ? entry->value : nullptr;
}

char* fcgi_param_store(fcgi_param_table* table, string_view name, string_view value) {
    const uint32_t hash = fcgi_param_hash(name);
    fcgi_param_entry* entry = *find_link(table, name, hash);
    if (!entry) {
        entry = new_entry(table);
        fcgi_param_entry*& chain = table->chains[hash % std::size(table->chains)];
        *entry = {.hash = hash,
                  .name_length = static_cast<uint32_t>(name.size()),
                  .name = copy_text(table, name),
                  .next_in_chain = chain,
                  .older = table->newest};
        chain = table->newest = entry;
    }
    entry->value_length = static_cast<uint32_t>(value.size());
    return entry->value = copy_text(table, value);
}

void fcgi_param_remove(fcgi_param_table* table, string_view name) {
    fcgi_param_entry** link = find_link(table, name, fcgi_param_hash(name));
    if (fcgi_param_entry* entry = *link) {
        *link = entry->next_in_chain;
        entry->value = nullptr;
        entry->value_length = 0;
    }
}

void fcgi_param_each(const fcgi_param_table* table, void (*visit)(string_view name, char* value, void* argument),
                     void* argument) {
    for (const fcgi_param_entry* entry = table->newest; entry; entry = entry->older)
        if (entry->value) visit({entry->name, entry->name_length}, entry->value, argument);
}

static bool read_length(const uint8_t** at, const uint8_t* end, uint32_t* length) {
    const uint8_t* p = *at;
    if (p == end) return false;
    const bool is_long = *p & 0x80;
    if (is_long && end - p < 4) return false;
    *length = is_long ? (p[0] & 0x7fu) << 24 | p[1] << 16 | p[2] << 8 | p[3] : *p;
    *at = p + (is_long ? 4 : 1);
    return true;
}

uint8_t* fcgi_write_length(uint8_t* at, uint32_t length) {
    if (length >= 0x80) {
        *at++ = static_cast<uint8_t>(length >> 24 | 0x80);
        *at++ = static_cast<uint8_t>(length >> 16);
        *at++ = static_cast<uint8_t>(length >> 8);
    }
    *at++ = static_cast<uint8_t>(length);
    return at;
}

bool fcgi_parse_params(fcgi_param_table* table, const uint8_t* at, const uint8_t* end) {
    while (at < end) {
        uint32_t name, value;
        if (!read_length(&at, end, &name) || !read_length(&at, end, &value)) return false;
        if (uint64_t{name} + value > static_cast<uint64_t>(end - at)) return false;
        const char* text = reinterpret_cast<const char*>(at);
        fcgi_param_store(table, {text, name}, {text + name, value});
        at += name + value;
    }
    return true;
}
