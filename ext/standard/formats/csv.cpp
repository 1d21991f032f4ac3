/*
 * Turns lines of delimited text into arrays of strings, and arrays back into lines. Reading goes
 * through csv_reader, which walks the current line field by field and fetches further lines from
 * the stream while a quoted field is still open. Writing builds the whole record in memory with
 * append_field and hands it to the stream in one call. The script functions check their arguments
 * and then use the same reader and writer as the C functions, so both follow the same rules.
 */
#include "csv.h"

#include <algorithm>
#include <cctype>
#include <cwchar>

#include "Vorn/base/vorn_text_builder.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"

using std::string_view;

namespace {

struct csv_format {
    char delimiter = ',', enclosure = '"', escape = '\\';
};

// Holds the position in borrowed text. The first line belongs to the caller and must outlive
// read(); only lines fetched later are owned, through `line`. The position never passes the limit,
// and the line ending lies between limit and end.
struct csv_reader {
    csv_format format;
    kiv_stream* stream;
    const char *at, *limit, *end; // the current line; its text ends at the limit
    vorn_string* line = nullptr;  // the current one, unless it's the first
    text_builder field;

    csv_reader(csv_format format, kiv_stream* stream, string_view first) : format(format), stream(stream) {
        set(first);
    }

    void set(string_view text) {
        at = text.data();
        end = at + text.size();
        limit = kiv_fgetcsv_line_end(at, text.size());
    }

    // Bytes of the character, in the locale's encoding, as a delimiter inside one is none; 0 at the limit.
    size_t character() const {
        if (at == limit) return 0;
        if (!(*at & 0x80)) return 1;
        // A fresh state on each call keeps a broken sequence from affecting the next one. Errors
        // come back as the largest size_t values, which exceed the room left and so count as 1.
        mbstate_t state{};
        auto room = static_cast<size_t>(limit - at);
        size_t length = std::mbrlen(at, room, &state);
        return length <= room ? length : 1; // what is no character stands for itself
    }

    void pass_to_delimiter() {
        for (size_t length; (length = character()); at += length)
            if (length == 1 && *at == format.delimiter) return;
    }

    // Blanks before an opening enclosure don't count.
    bool open_enclosure() {
        // A delimiter counts as text even when it is a blank. With a tab as delimiter, the search
        // would otherwise run over an empty field into the next one.
        auto is_text = [this](char c) { return c == format.delimiter || !std::isspace(static_cast<unsigned char>(c)); };
        const char* start = std::find_if(at, limit, is_text);
        // Failure leaves the position alone, so an unquoted field keeps its leading blanks.
        if (start == limit || *start != format.enclosure) return false;
        at = start + 1;
        return true;
    }

    // Appends what stands between the enclosures, and goes behind the closing one. False when the data ended before.
    bool read_enclosed() {
        const char* start = at;
        for (bool escaped = false;;) {
            size_t length = character();
            if (!length) {
                // Up to the end, not the limit, as the line break is part of a quoted field.
                field.append({start, end});
                at = limit;
                if (!stream) return true;
                vorn_string* next = kiv_stream_read_line(stream, SIZE_MAX);
                // With nothing more to read, the open field is accepted if a later line was
                // already fetched or if the first one had a line ending.
                if (!next) return line || limit != end;
                // The old line may go only now that its text has been added to the field.
                vorn_string_release_maybe(line);
                line = next;
                set(vorn_view(line));
                start = at;
                escaped = false;
            } else if (length > 1 || escaped) {
                at += length;
                escaped = false;
            } else if (*at == format.enclosure) {
                // In "a""b" the quote after a is doubled: a" is appended, both quotes are passed
                // and reading goes on at b. The quote after b is single, so just b is added and
                // the field is complete.
                bool doubled = at + 1 < limit && at[1] == format.enclosure;
                field.append({start, at + doubled});
                at += 1 + doubled;
                if (!doubled) return true;
                start = at;
            } else {
                // The enclosure was tested first, so an escape character equal to it has no effect
                // here. The escape character itself stays in the field.
                escaped = *at++ == format.escape;
            }
        }
    }

    void read(vval* result) {
        array_init(result);
        if (at == limit) return void(add_next_index_null(result));
        // `more` is also the step over the delimiter. After the a of "a," the position is on the
        // comma, so another round follows and adds an empty string at the limit.
        for (bool more = true; more; at += more) {
            vorn_string* text;
            if (open_enclosure()) {
                field.clear();
                if (!read_enclosed()) {
                    vval_release(result);
                    result->set_false();
                    break;
                }
                // Text between the closing enclosure and the delimiter is added as it is: "a"b
                // gives ab.
                const char* start = at;
                pass_to_delimiter();
                field.append({start, at});
                text = vorn_string_init_fast(field.view());
            } else {
                const char* start = at;
                pass_to_delimiter();
                // The limit already excludes the line's ending; this also takes a CR or LF off the
                // end of the field itself.
                text = vorn_string_init_fast({start, kiv_fgetcsv_line_end(start, static_cast<size_t>(at - start))});
            }
            add_next_index_str(result, text);
            more = at != limit;
        }
        field.discard();
        vorn_string_release_maybe(line);
    }
};

// Text goes out bare unless it holds one of the special bytes. With the default format, say "hi"
// has a blank and quotes and becomes "say ""hi""".
void append_field(text_builder* record, string_view text, csv_format format) {
    const char special[] = {format.delimiter, format.enclosure, format.escape, '\n', '\r', '\t', ' '};
    if (text.find_first_of({special, sizeof special}) == text.npos) return record->append(text);
    record->append(format.enclosure);
    bool escaped = false;
    for (char c : text) {
        if (c == format.enclosure && !escaped) record->append(c);
        record->append(c);
        escaped = c == format.escape && c != format.enclosure;
    }
    record->append(format.enclosure);
}

// Takes over the first byte of each text. False after a warning; the message about the escape character varies.
bool read_format(csv_format* format, string_view delimiter, string_view enclosure, string_view escape,
                 const char* no_escape) {
    auto take = [](string_view text, char* to, const char* name, const char* none) {
        if (text.empty()) {
            kiv_warn("%s", none);
            return false;
        }
        // Further bytes only bring a notice, while an empty text is refused. The chain of && below
        // stops at the first refusal.
        if (text.size() > 1) kiv_error_docref0(nullptr, E_NOTICE, "%s must be a single character", name);
        *to = text[0];
        return true;
    };
    return take(delimiter, &format->delimiter, "delimiter", "delimiter must be a character") &&
           take(enclosure, &format->enclosure, "enclosure", "enclosure must be a character") &&
           take(escape, &format->escape, "escape", no_escape);
}

void fn_fgetcsv(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    vval* length = nullptr;
    string_view delimiter = ",", enclosure = "\"", escape = "\\";
    if (!read_args(frame, handle, OPTIONAL, length, delimiter, enclosure, escape)) return;
    return_value->set_false();
    csv_format format;
    if (!read_format(&format, delimiter, enclosure, escape, "escape must be character")) return;
    // Zero means no limit, just like a missing length.
    int64_t limit = length ? vval_get_long(vval_deref(length)) : 0;
    if (limit < 0) return kiv_warn("Length parameter may not be negative");
    kiv_stream* stream = kiv_given_stream(handle);
    vorn_string* line = stream ? kiv_stream_read_line(stream, limit ? static_cast<size_t>(limit) : SIZE_MAX) : nullptr;
    if (!line) return;
    // The reader borrows this line, so it is released only after the call.
    csv_reader(format, stream, vorn_view(line)).read(return_value);
    vorn_string_release(line);
}

void fn_fputcsv(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    vorn_array* fields;
    string_view delimiter = ",", enclosure = "\"", escape = "\\";
    if (!read_args(frame, handle, fields, OPTIONAL, delimiter, enclosure, escape)) return;
    return_value->set_false();
    csv_format format;
    if (!read_format(&format, delimiter, enclosure, escape, "escape must be a character")) return;
    kiv_stream* stream = kiv_given_stream(handle);
    if (!stream) return;
    vval list = vorn_array_value(fields);
    return_value->set_long(
        static_cast<int64_t>(kiv_fputcsv(stream, &list, format.delimiter, format.enclosure, format.escape)));
}

} // namespace

extern "C" {

void kiv_fgetcsv(kiv_stream* stream, char delimiter, char enclosure, char escape, size_t length, char* buffer,
                 vval* result) {
    csv_reader({delimiter, enclosure, escape}, stream, {buffer, length}).read(result);
    if (stream) _efree(buffer);
}

size_t kiv_fputcsv(kiv_stream* stream, vval* fields, char delimiter, char enclosure, char escape) {
    text_builder record;
    bool is_first = true;
    for (vorn_hash_bucket& element : vorn_each(fields->arr)) {
        if (!std::exchange(is_first, false)) record.append(delimiter);
        vorn_string* text = vval_get_string(vval_deref(vval_follow(&element.val)));
        append_field(&record, vorn_view(text), {delimiter, enclosure, escape});
        vorn_string_release(text);
    }
    record.append('\n');
    size_t written = 0;
    // Converting a value to a string can raise an exception. The record is therefore completed
    // first, and nothing of it is written while one is pending.
    if (!executor_globals.exception) written = _kiv_stream_write(stream, record.view().data(), record.length());
    record.discard();
    return written;
}

const char* kiv_fgetcsv_line_end(const char* text, size_t length) {
    string_view line{text, length};
    if (line.ends_with("\r\n")) return text + length - 2;
    // The comparisons count as 0 or 1. One ending goes at most: of "a\n\n" the first line feed
    // stays.
    return text + length - (line.ends_with('\n') || line.ends_with('\r'));
}
}

extern const vorn_function_entry kiv_functions_csv[] = {
    function<"fgetcsv($handle, $length=, $delimiter=, $enclosure=, $escape=)">(fn_fgetcsv),
    function<"fputcsv($handle, $fields, $delimiter=, $enclosure=, $escape=)">(fn_fputcsv),
    function_table_end,
};
