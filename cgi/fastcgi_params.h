// A request's parameters: names and values as the web server sent them, and what the request's set-up made of them.
#pragma once

#include <cstdint>
#include <string_view>

struct fcgi_param_entry {
    uint32_t hash;
    uint32_t name_length;
    char* name; // names and values end with a NUL
    uint32_t value_length;
    char* value; // null: removed
    fcgi_param_entry* next_in_chain;
    fcgi_param_entry* older;
};

// Entries and texts come from blocks that are released together.
struct fcgi_param_block {
    fcgi_param_block* before;
    uint32_t used;
    fcgi_param_entry entries[128];
};
struct fcgi_text_segment {
    fcgi_text_segment* before;
    char* position;
    char* end;
    char text[4096]; // or more
};

struct fcgi_param_table {
    fcgi_param_entry* chains[128];
    fcgi_param_entry* newest;
    fcgi_param_block* block;
    fcgi_text_segment* segment;
};

void fcgi_param_init(fcgi_param_table* table);
void fcgi_param_reset(fcgi_param_table* table);
void fcgi_param_free(fcgi_param_table* table);

char* fcgi_param_find(const fcgi_param_table* table, std::string_view name);                    // null: there is none
char* fcgi_param_store(fcgi_param_table* table, std::string_view name, std::string_view value); // the copy
void fcgi_param_remove(fcgi_param_table* table, std::string_view name);
void fcgi_param_each(const fcgi_param_table* table, void (*visit)(std::string_view name, char* value, void* argument),
                     void* argument);

// Stores the pairs of a record. False: they are malformed.
bool fcgi_parse_params(fcgi_param_table* table, const uint8_t* at, const uint8_t* end);
// A length as the protocol writes it: one byte, or four.
uint8_t* fcgi_write_length(uint8_t* at, uint32_t length);
