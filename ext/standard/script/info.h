// The information page and the credits.
#pragma once

#include "Vorn/runtime/vorn_modules.h"
#include "main/kiv_info.h"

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

// The section of one module.
void kiv_info_print_module(vorn_module_entry* module);

// Parts of an HTML page.
void kiv_info_print_css();
void kiv_info_print_style();
void kiv_print_info_htmlhead();

// Returns the text escaped for HTML, as a string that is the caller's.
vorn_string* kiv_info_html_esc(const char* text);

// These print a whole page, with the sections that the flag selects.
void kiv_print_info(int flag);    // kiv_info_section; -1 for all
void kiv_print_credits(int flag); // kiv_credits_section

// Returns one part of the system's name for the modes s, n, r, v and m, and all of it for any other. The string is the
// caller's.
vorn_string* kiv_get_uname(char mode);

// The standard module calls this as it starts, to register the constants above.
int kiv_info_module_startup(int type, int module_number);
}
