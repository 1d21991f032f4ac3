// The tables of the information page. A module's information hook prints its section with these: as HTML, or as plain
// text where the server interface asks for it.
#pragma once

#include <string_view>

extern "C" {

// Rows take as many texts as they have columns; null is an empty one. Values are escaped, headers aren't.
void kiv_info_print_table_start();
void kiv_info_print_table_end();
void kiv_info_print_table_colspan_header(int num_cols, const char* header);
void kiv_info_print_table_header(int num_cols, ...);
void kiv_info_print_table_row(int num_cols, ...);
void kiv_info_print_table_row_ex(int num_cols, const char* value_class, ...);
void kiv_info_print_box_start(int flag); // not 0: in the colour of headers
void kiv_info_print_box_end();
void kiv_info_print_hr();

// Prints a text as the highlighter does: escaped, and with its blanks and line ends kept.
void kiv_html_puts(const char* text, size_t length);
}

// For what stands between the tables.
namespace kiv_info {
bool is_text();
void print(std::string_view text);
void print_either(std::string_view html, std::string_view text);
void print_value(std::string_view value); // escaped, if the page is HTML
} // namespace kiv_info
