// The information page. A module's information hook prints its section with these: as HTML, or as plain text where the
// server interface asks for it.
#pragma once

#include "Vorn/runtime/vorn_modules.h"

enum kiv_info_section : uint32_t {
    INFO_GENERAL = 1,
    INFO_CREDITS = 2,
    INFO_CONFIGURATION = 4,
    INFO_MODULES = 8,
    INFO_ENVIRONMENT = 16,
    INFO_VARIABLES = 32,
    INFO_LICENSE = 64,
    INFO_ALL = 0xFFFFFFFF,
};
enum kiv_credits_section : uint32_t {
    CREDITS_GROUP = 1,
    CREDITS_GENERAL = 2,
    CREDITS_ZOVU = 4,
    CREDITS_MODULES = 8,
    CREDITS_DOCS = 16,
    CREDITS_FULLPAGE = 32,
    CREDITS_QA = 64,
    CREDITS_WEB = 128,
    CREDITS_ALL = 0xFFFFFFFF,
};

extern "C" {

// Tables. Rows take as many texts as they have columns; null is an empty one. Values are escaped, headers aren't.
void kiv_info_print_table_start();
void kiv_info_print_table_end();
void kiv_info_print_table_colspan_header(int num_cols, const char* header);
void kiv_info_print_table_header(int num_cols, ...);
void kiv_info_print_table_row(int num_cols, ...);
void kiv_info_print_table_row_ex(int num_cols, const char* value_class, ...);
void kiv_info_print_box_start(int flag); // not 0: in the colour of headers
void kiv_info_print_box_end();
void kiv_info_print_hr();
void kiv_info_print_module(vorn_module_entry* module);

// Parts of an HTML page.
void kiv_info_print_css();
void kiv_info_print_style();
void kiv_print_info_htmlhead();
vorn_string* kiv_info_html_esc(const char* text);

// The pages.
void kiv_print_info(int flag);         // kiv_info_section; -1 for all
void kiv_print_credits(int flag);      // kiv_credits_section
vorn_string* kiv_get_uname(char mode); // s, n, r, v, m: one part of the system's name; else all
int kiv_info_module_startup(int type, int module_number);
}
