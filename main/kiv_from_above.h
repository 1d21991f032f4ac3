// All that the host calls in the folders above it. It is declared here, so that no include runs upward.
#pragma once

#include "Vorn/base/vorn_string.h"

// How text is escaped, as scripts pass it. The document type is the flags & ENT_DOCUMENT_TYPE.
enum kiv_entity_flag : int {
    ENT_NOQUOTES = 0,
    ENT_SINGLE_QUOTES = 1,
    ENT_COMPAT = 2,
    ENT_QUOTES = 3,
    ENT_IGNORE = 4,       // invalid bytes are dropped …
    ENT_SUBSTITUTE = 8,   // … or replaced; else nothing at all comes back
    ENT_DISALLOWED = 128, // replaces characters that the document type doesn't allow
    ENT_HTML401 = 0,
    ENT_XML1 = 16,
    ENT_XHTML = 32,
    ENT_HTML5 = 48,
    ENT_DOCUMENT_TYPE = 48,
};

extern "C" {

// The program registers the modules that are built into it: SUCCESS or FAILURE.
int kiv_register_internal_extensions();

// The standard module escapes text for HTML, references in it too; kiv_escape_html_entities_ex explains the parameters.
// The caller releases the result.
vorn_string* kiv_escape_html_entities(const char* text, size_t length, int all, int flags, const char* charset);

// The standard module runs what scripts and modules registered for the end of the request, and forgets it.
void kiv_call_shutdown_functions();
void kiv_free_shutdown_functions();

// In a child that a script has forked, the program lets go of whoever sent the request, and the session module of a
// session that is open.
void kiv_leave_client();
void kiv_leave_session();

// The process control module gives the process its signals back as they were before the request. Until the answer is
// sent they stay as the script wants them, or one that comes late would kill the process first.
void kiv_restore_signals();

// The standard module takes a new value of the directive browscap at this vorn_ini_stage: SUCCESS or FAILURE.
int kiv_browscap_change(const char* filename, int stage);

// The date module tells the seconds since 1970, and writes them as the script function date() does: in the default zone
// or, with local 0, in UTC. The caller releases the result.
int64_t kiv_time();
vorn_string* kiv_format_date(const char* format, size_t length, int64_t epoch, int local);
}

// The same with the format as a view.
inline vorn_string* kiv_format_date(std::string_view format, int64_t epoch, bool local) {
    return kiv_format_date(format.data(), format.size(), epoch, local);
}
