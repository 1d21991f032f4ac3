// The URL rewriter adds variables to the links and forms of a page's HTML. There are two, each with an output handler
// of its own: one carries the session's id, the other what scripts add. With `encode`, names and values are encoded for
// their places; without it they go there as they are.
#pragma once

#include "Vorn/base/vorn_smart_str.h"

struct url_rewriter_state;

extern "C" {

// The first variable of a request starts the output handler. These always succeed.
int kiv_url_scanner_add_var(const char* name, size_t name_length, const char* value, size_t value_length, int encode);
int kiv_url_scanner_add_session_var(const char* name, size_t name_length, const char* value, size_t value_length,
                                    int encode);
int kiv_url_scanner_reset_vars();
int kiv_url_scanner_reset_session_vars();

// Removes the first variable of this name. It fails when there are variables, but none of this name.
int kiv_url_scanner_reset_var(vorn_string* name, int encode);
int kiv_url_scanner_reset_session_var(vorn_string* name, int encode);

// The URL with one variable added, if it leads to a host that may see the session's id. The result is request memory
// that the caller frees. The length may be null.
char* kiv_url_scanner_adapt_single_url(const char* url, size_t url_length, const char* name, const char* value,
                                       size_t* new_length, int encode);
}

// Rewrites the next piece of a page, and gives request memory that the caller frees. A token that the piece leaves
// unfinished waits for the next one; with `flush` it goes out as it is.
char* url_rewriter_scan(std::string_view chunk, size_t* new_length, bool flush, url_rewriter_state* state);

// Appends the URL, with the query added if the URL is local or leads to one of the state's hosts.
void url_rewriter_rewrite_url(std::string_view url, smart_str* out, std::string_view query,
                              const url_rewriter_state* state);
