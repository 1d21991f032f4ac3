// The library's errors, on their way to a warning or into the script's list.
#include <utility>

#include "Vorn/runtime/vorn.h"
#include "bridge.h"
#include "main/kiv.h"

namespace {

// The kind decides how a finished message is reported when no list collects it: generic ones go
// out as plain warnings, the others with the parser's file and line.
enum class error_kind { generic, context_error, context_warning };

// The record is in the list before the library allocates its texts, so that a fatal error can't lose them.
xmlError* new_record() {
    vorn_llist* list = kiv_libxml_globals.error_list;
    const xmlError empty{};
    vorn_llist_add_element(list, &empty);
    // Points at the list's own copy, so what the caller fills in is what the script will see. The
    // list must exist.
    return reinterpret_cast<xmlError*>(list->tail->data);
}

void kiv_libxml_record_error(const char* text) {
    xmlError* record = new_record();
    record->code = XML_ERR_INTERNAL_ERROR;
    record->level = XML_ERR_ERROR;
    // Copied with the library's allocator, because xmlResetError later frees the text with the
    // library's own function.
    record->message = reinterpret_cast<char*>(xmlStrdup(BAD_CAST text));
}

void kiv_libxml_ctx_error_level(int level, const xmlParserCtxt* parser, const char* text) {
    if (!parser || !parser->input) return;
    const char* file = parser->input->filename;
    kiv_error_docref0(nullptr, level, "%s in %s, line: %d", text, file ? file : "Entity", parser->input->line);
}

void kiv_libxml_internal_error_handler(error_kind kind, void* parser, const char* format, va_list arguments) {
    char* formatted;
    size_t length = vorn_vspprintf(&formatted, 0, format, arguments);
    std::string_view piece{formatted, length};
    while (piece.ends_with('\n')) piece.remove_suffix(1);
    smart_str_append(&kiv_libxml_globals.error_buffer, piece);
    _efree(formatted);
    // Only a piece that lost a line feed completes the message. "abc" has size and length 3 and
    // waits in the buffer; a following "\n" shrinks from 1 to 0 and sends "abc" on.
    if (piece.size() == length) return;

    // The buffer is empty again before an error handler gets to parse something else.
    vorn_string* message = smart_str_extract(&kiv_libxml_globals.error_buffer);
    // While errors are collected, context messages take this path too, and are recorded without
    // file or line.
    if (kiv_libxml_globals.error_list || kind == error_kind::generic) {
        kiv_libxml_issue_error(E_WARNING, message->bytes);
    } else {
        int level = kind == error_kind::context_error ? E_WARNING : E_NOTICE;
        kiv_libxml_ctx_error_level(level, static_cast<xmlParserCtxt*>(parser), message->bytes);
    }
    vorn_string_release(message);
}

} // namespace

void kiv_libxml_collect_errors(bool collect) {
    xmlSetStructuredErrorFunc(nullptr, collect ? kiv_libxml_structured_error_handler : nullptr);
    vorn_llist*& list = kiv_libxml_globals.error_list;
    // Switching on twice keeps the errors collected so far, as an existing list is left alone.
    if (collect && !list) {
        list = emalloc<vorn_llist>();
        auto reset = [](void* record) { xmlResetError(static_cast<xmlError*>(record)); };
        vorn_llist_init(list, sizeof(xmlError), reset, false);
    } else if (!collect && list) {
        // Destroying the list runs reset on each record, which frees its texts, before the list's
        // own memory goes.
        vorn_llist_destroy(list);
        _efree(std::exchange(list, nullptr));
    }
}

void kiv_libxml_error_handler(void*, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    kiv_libxml_internal_error_handler(error_kind::generic, nullptr, format, arguments);
    va_end(arguments);
}

void kiv_libxml_ctx_error(void* parser, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    kiv_libxml_internal_error_handler(error_kind::context_error, parser, format, arguments);
    va_end(arguments);
}

void kiv_libxml_ctx_warning(void* parser, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    kiv_libxml_internal_error_handler(error_kind::context_warning, parser, format, arguments);
    va_end(arguments);
}

void kiv_libxml_structured_error_handler(void*, kiv_libxml_given_error* error) {
    if (!kiv_libxml_globals.error_list) return;
    // A deep copy, since the library reuses its record for the next error. If copying fails, the
    // blank record is taken off again.
    if (xmlCopyError(error, new_record()) != 0) vorn_llist_remove_tail(kiv_libxml_globals.error_list);
}

void kiv_libxml_issue_error(int level, const char* text) {
    // The level is lost when the text is collected: kiv_libxml_record_error stores XML_ERR_ERROR
    // for each. Passing the text through "%s" keeps percent signs in it from being read as a
    // format.
    if (kiv_libxml_globals.error_list) kiv_libxml_record_error(text);
    else kiv_error_docref0(nullptr, level, "%s", text);
}
