// SklFileObject and SklTempFileObject: an open file, by lines, as CSV records, or through the stream operations.
#include <algorithm>

#include "Vorn/runtime/vorn.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/files/file.h"
#include "ext/standard/files/filestat.h"
#include "ext/standard/formats/csv.h"
#include "fs_object.h"
#include "main/kiv.h"

namespace {

// Each flag is one bit, so they can be combined; ALL_LINE_FLAGS is their sum, 1 + 2 + 4 + 8 = 15,
// and getFlags uses it as a mask.
enum line_flag : int64_t { DROP_NEW_LINE = 1, READ_AHEAD = 2, SKIP_EMPTY = 4, READ_CSV = 8, ALL_LINE_FLAGS = 0xF };

// A method's record and its stream.
struct open_file {
    skl_fs_object* self;
    kiv_stream* stream; // null: the method returns, as something has been reported

    // Needs a record whose file_name is set, as skl_fs_file_open does along with the stream.
    const char* name() const { return self->file_name->bytes; }
};

// After bad arguments both members are null; without a stream the record is there but an exception
// is pending. Callers therefore test only the stream before they go on.
template <class... To> open_file read_file_args(vorn_execute_data* frame, To&&... to) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self), to...)) return {};
    kiv_stream* stream = self->stream();
    if (!stream) vorn_throw_exception(skl_ce_RuntimeException, "Object not initialized", 0);
    return {self, stream};
}

// A record may be a line, a value or both. An undefined value means there is none, whereas null is
// a value that an override can give.
bool holds_record(const skl_fs_object& self) { return self.current_line || !self.current_value.is_undef(); }

// fgets and fgetcsv accept a stalled line as a result, but skl_fs_file_read_line stops at it, or a
// stream with no data ready could keep its loop going forever.
enum class outcome {
    failed,
    read,
    stalled, // an empty line stands in for data that the stream didn't give, though it isn't at its end: don't insist
};

// Makes the next line the current record. `whole`, if wanted, gets it with its line end, for the caller to release.
outcome skl_fs_file_read(skl_fs_object& self, kiv_stream* stream, vorn_string** whole = nullptr) {
    // Both are saved before the next line clears them: whether a record was held decides the
    // numbering, and the promise lets one read go past the end.
    bool had_record = holds_record(self), is_promised = self.is_promised;
    skl_fs_file_free_line(self);
    // At the end there is nothing to read, unless valid() has just promised a record; then the
    // read goes on and may yield an empty line.
    if (_kiv_stream_eof(stream) && !is_promised) return outcome::failed;
    // A maximum of 0 means no limit.
    vorn_string* line = kiv_stream_read_line(stream, self.max_line_len ? self.max_line_len : SIZE_MAX);
    bool is_stalled = !line && !stream->eof;
    if (!line) line = vorn_empty_string;
    // Taken before DROP_NEW_LINE shortens the line, since the CSV reader needs the line end.
    if (whole) skl_fs_store(*whole, vorn_string_copy(line));
    if (self.flags & DROP_NEW_LINE)
        skl_fs_store(line, vorn_string_init_fast({line->bytes, kiv_fgetcsv_line_end(line->bytes, line->len)}));
    skl_fs_store(self.current_line, line);
    // The number moves only if a record was held, so the first read after opening or rewinding
    // keeps 0, and three calls of fgets in a row give 0, 1 and 2.
    self.current_line_num += had_record;
    return is_stalled ? outcome::stalled : outcome::read;
}

outcome skl_fs_file_read_csv(skl_fs_object& self, kiv_stream* stream, skl_csv_control csv) {
    vorn_string* whole = nullptr; // a line end between quotes belongs to the field
    outcome done;
    // Blank lines are passed over here only if DROP_NEW_LINE has cut them to nothing, as a kept
    // line end gives a length of 1. Each one still counts in the line number, because it is held
    // as the record when the next is read.
    do {
        done = skl_fs_file_read(self, stream, &whole);
    } while (done == outcome::read && !self.current_line->len && self.flags & SKIP_EMPTY);
    if (done != outcome::failed) {
        vval record;
        // The stream goes along so that a quoted field can run over several lines. The line number
        // doesn't move for those, so such a record counts as one. The parser gets a copy of the
        // line, to which this function keeps no pointer.
        kiv_fgetcsv(stream, csv.delimiter, csv.enclosure, csv.escape, whole->len, _estrndup(whole->bytes, whole->len),
                    &record);
        vval_replace(&self.current_value, &record);
    }
    vorn_string_release_maybe(whole);
    return done;
}

// What the subclass's getCurrentLine gives is one record, whatever it has read to make it.
outcome read_by_override(skl_fs_object& self) {
    // Worked out before the call, since the override may itself read lines and move the number.
    // From a record at 4, an override that calls fgets twice would leave 6; the single record it
    // gives is numbered 5.
    int64_t number = self.current_line_num + holds_record(self);
    vval record;
    if (!self.get_current_line.call(&self.std, &record)) return outcome::failed;
    // Drops whatever the override's own reads left as the record, so that only its result remains.
    skl_fs_file_free_line(self);
    self.current_line_num = number;
    if (record.is_string()) skl_fs_store(self.current_line, record.str);
    else vval_replace(&self.current_value, &record);
    return outcome::read;
}

bool is_empty_record(skl_fs_object& self) {
    // A held line decides alone, even if a CSV array is held with it. A line that still has its
    // line end isn't empty, so SKIP_EMPTY passes over it only together with DROP_NEW_LINE.
    if (self.current_line) return !self.current_line->len;
    const vval& value = self.current_value;
    // Of the values that aren't arrays only null, or none at all, is empty; false and 0 are
    // records.
    if (!value.is_array()) return value.is_undef() || value.is_null();
    // An array without elements is empty. With READ_CSV so is one whose sole field is an empty
    // string, while two empty fields make a record.
    if (!(self.flags & READ_CSV) || value.arr->count != 1) return !value.arr->count;
    const vval* only = vval_deref(&(*vorn_each(value.arr).begin()).val);
    return only->is_string() && !only->str->len;
}

// Reads the next record of the iteration. False at the end, and when it is no use to read on.
bool skl_fs_file_read_line(skl_fs_object& self, kiv_stream* stream) {
    // A null stream ends the loop at once; fn_next relies on this, as it passes its stream on
    // unchecked.
    while (stream) {
        outcome done;
        // The plain path leaves the test for the end to skl_fs_file_read, which knows about the
        // promise made by valid(). The other two are tested here first and then keep the old
        // record. READ_CSV goes before an overridden getCurrentLine.
        if (!(self.flags & READ_CSV) && !self.get_current_line) done = skl_fs_file_read(self, stream);
        else if (_kiv_stream_eof(stream)) done = outcome::failed;
        else done = self.flags & READ_CSV ? skl_fs_file_read_csv(self, stream, self.csv) : read_by_override(self);
        bool skips = done != outcome::failed && self.flags & SKIP_EMPTY && is_empty_record(self);
        // Freeing the skipped record also keeps it out of the count, as the next read then finds
        // none held. With READ_AHEAD, DROP_NEW_LINE and SKIP_EMPTY, the lines a, blank and b get
        // the keys 0 for a and 1 for b.
        if (skips) skl_fs_file_free_line(self);
        // A pending exception ends the loop too, so a script's override that threw isn't called
        // again.
        if (done != outcome::read || executor_globals.exception) break;
        if (!skips) return true;
    }
    return false;
}

void skl_fs_file_rewind(open_file file) {
    if (_kiv_stream_seek(file.stream, 0, SEEK_SET) == -1) {
        vorn_throw_exception_ex(skl_ce_RuntimeException, 0, "Cannot rewind file %s", file.name());
    } else {
        // Happens only after the seek has worked; if it fails, the record and its number stay.
        skl_fs_file_free_line(*file.self);
        file.self->current_line_num = 0;
    }
    // With READ_AHEAD valid() looks only at the held record, so the first one has to be read now.
    // It keeps the number 0, because none was held before.
    if (file.self->flags & READ_AHEAD) skl_fs_file_read_line(*file.self, file.stream);
}

void fn_construct(vorn_execute_data* frame, vval*) {
    skl_fs_object& self = *vorn_unchecked_this<skl_fs_object>(frame);
    vorn_string* name;
    std::string_view mode = "r";
    bool use_include_path = false;
    vorn_resource* context = nullptr;
    if (!read_args_or_throw(frame, as_path(name), OPTIONAL, mode, use_include_path, or_null(context))) return;
    // If opening fails an exception is pending, and the path below must not be worked out from a
    // file that isn't there.
    if (!skl_fs_file_open(self, name, mode, use_include_path, context)) return;
    // The end slash goes first, so that the last part of the path is a name: /srv/data/a.csv gives
    // /srv/data.
    std::string_view path = skl_fs_directory_part(skl_fs_without_end_slash(vorn_view(self.opened_path)));
    skl_fs_store(self.path, vorn_string_init_fast(path));
}

void fn_construct_temporary(vorn_execute_data* frame, vval*) {
    skl_fs_object& self = *vorn_unchecked_this<skl_fs_object>(frame);
    int64_t max_memory = 0;
    if (!read_args_or_throw(frame, OPTIONAL, max_memory)) return;
    vorn_string* name = max_memory < 0      ? vorn_string_init("kiv://memory", false)
                        : frame->num_args() ? vorn_strpprintf(0, "kiv://temp/maxmemory:%ld", max_memory)
                                            : vorn_string_init("kiv://temp", false);
    if (skl_fs_file_open(self, name, "wb", false, nullptr)) skl_fs_store(self.path, vorn_empty_string);
    // Needed whether or not the open worked, as skl_fs_file_open makes its own strings from the
    // name.
    vorn_string_release(name);
}

void fn_rewind(vorn_execute_data* frame, vval*) {
    if (open_file file = read_file_args(frame); file.stream) skl_fs_file_rewind(file);
}

void fn_eof(vorn_execute_data* frame, vval* return_value) {
    if (kiv_stream* stream = read_file_args(frame).stream) return_value->set_bool(_kiv_stream_eof(stream));
}

void fn_valid(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    // A record read ahead is the answer here. After a seek beyond the end a record may still be
    // held, which is_behind_end rules out.
    if (self->flags & READ_AHEAD) return return_value->set_bool(holds_record(*self) && !self->is_behind_end);
    kiv_stream* stream = self->stream();
    bool has_more = stream && !_kiv_stream_eof(stream);
    // When seek has read the last line, the stream is at its end although nobody has had that
    // record yet. The promise makes valid() true once more and lets a following read past the test
    // for the end.
    self->is_promised = stream && !has_more && self->is_unread;
    return_value->set_bool(has_more || self->is_promised);
}

void fn_current(vorn_execute_data* frame, vval* return_value) {
    auto [self, stream] = read_file_args(frame);
    if (!stream) return;
    // Without READ_AHEAD the record is read only now, when it is first wanted; a second call finds
    // it held and reads nothing.
    if (!holds_record(*self)) skl_fs_file_read_line(*self, stream);
    // The record has now been handed out, so valid() at the end of the stream no longer counts on
    // it.
    self->is_unread = false;
    bool has_value = !self->current_value.is_undef();
    // fgetcsv leaves both a line and an array. The array is given only if READ_CSV is set,
    // otherwise the line.
    if (self->current_line && !(has_value && self->flags & READ_CSV))
        return_value->set_string(vorn_string_copy(self->current_line));
    else if (has_value) vval_copy(return_value, &self->current_value);
    else return_value->set_false();
}

void fn_key(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->current_line_num);
}

void fn_next(vorn_execute_data* frame, vval*) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    skl_fs_file_free_line(*self);
    if (self->flags & READ_AHEAD) skl_fs_file_read_line(*self, self->stream());
    // Counted by hand: the record was freed above, so a read ahead found none held and left the
    // number alone.
    ++self->current_line_num;
}

void fn_seek(vorn_execute_data* frame, vval* return_value) {
    int64_t line;
    open_file file = read_file_args(frame, line);
    if (!file.stream) return;
    if (line < 0) {
        vorn_throw_exception_ex(skl_ce_LogicException, 0, "Can't seek file %s to negative line %ld", file.name(), line);
        return return_value->set_false();
    }
    skl_fs_file_rewind(file);
    skl_fs_object& self = *file.self;
    int64_t start = file.stream->position;
    bool goes_on = !executor_globals.exception;
    while (goes_on && self.current_line_num < line) {
        start = file.stream->position;
        goes_on = skl_fs_file_read_line(self, file.stream);
    }
    // The empty line that follows the file's last line end counts as read already: nothing was left to read.
    self.is_unread = goes_on && file.stream->position > start;
    // Set after the loop, because each freed line clears it. It is needed because a CSV or
    // override read that meets the end leaves the last record in place, and valid() would
    // otherwise accept it.
    self.is_behind_end = !executor_globals.exception && self.current_line_num < line;
}

void fn_fgets(vorn_execute_data* frame, vval* return_value) {
    open_file file = read_file_args(frame);
    if (!file.stream) return;
    // Calls the plain reader, so SKIP_EMPTY, READ_CSV and an overridden getCurrentLine have no
    // effect here. An override can thus call its parent method without coming back to itself.
    if (skl_fs_file_read(*file.self, file.stream) != outcome::failed)
        return return_value->set_string(vorn_string_copy(file.self->current_line));
    vorn_throw_exception_ex(skl_ce_RuntimeException, 0, "Cannot read from file %s", file.name());
    return_value->set_false();
}

void fn_fgetc(vorn_execute_data* frame, vval* return_value) {
    auto [self, stream] = read_file_args(frame);
    if (!stream) return;
    // The held line no longer matches the stream's position once single bytes are taken from it.
    skl_fs_file_free_line(*self);
    int byte = _kiv_stream_getc(stream);
    if (byte == EOF) return return_value->set_false();
    // Only a line feed moves the number here, as no record is read.
    self->current_line_num += byte == '\n';
    return_value->set_interned(vorn_one_char_string[byte & 0xFF]);
}

void fn_fread(vorn_execute_data* frame, vval* return_value) {
    int64_t length;
    auto [self, stream] = read_file_args(frame, length);
    if (!stream) return;
    // The record and the line number stay; only the mark left by seek goes, as the script now
    // reads the stream directly.
    self->is_unread = false;
    kiv_fread(stream, length, return_value);
}

void fn_fwrite(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    int64_t length = INT64_MAX;
    kiv_stream* stream = read_file_args(frame, text, OPTIONAL, length).stream;
    if (!stream) return;
    // A negative length counts as 0 and writes nothing, and one beyond the text takes all of it:
    // hello with 3 writes hel.
    text = text.substr(0, static_cast<size_t>(std::max<int64_t>(length, 0)));
    return_value->set_long(text.empty() ? 0
                                        : static_cast<int64_t>(_kiv_stream_write(stream, text.data(), text.size())));
}

void fn_fseek(vorn_execute_data* frame, vval* return_value) {
    int64_t position, whence = SEEK_SET;
    auto [self, stream] = read_file_args(frame, position, OPTIONAL, whence);
    if (!stream) return;
    // Clears the record, so the next read starts at the new position. The line number stays, since
    // a byte offset doesn't tell which line it is in.
    skl_fs_file_free_line(*self);
    return_value->set_long(_kiv_stream_seek(stream, position, static_cast<int>(whence)));
}

void fn_ftell(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = read_file_args(frame).stream;
    if (!stream) return;
    // A position of -1 means that it isn't known, and becomes false.
    if (int64_t position = _kiv_stream_tell(stream); position != -1) return_value->set_long(position);
    else return_value->set_false();
}

void fn_fflush(vorn_execute_data* frame, vval* return_value) {
    if (kiv_stream* stream = read_file_args(frame).stream)
        return_value->set_bool(_kiv_stream_flush(stream, false) == 0);
}

void fn_fpassthru(vorn_execute_data* frame, vval* return_value) {
    auto [self, stream] = read_file_args(frame);
    if (!stream) return;
    self->is_unread = false;
    return_value->set_long(static_cast<int64_t>(_kiv_stream_passthru(stream)));
}

void fn_ftruncate(vorn_execute_data* frame, vval* return_value) {
    int64_t size;
    open_file file = read_file_args(frame, size);
    if (!file.stream) return;
    return_value->set_false();
    // Asks first whether the stream can be truncated at all, which is a LogicException if not. A
    // negative size then just leaves the false set above.
    if (_kiv_stream_set_option(file.stream, STREAM_OPTION_TRUNCATE, 0, nullptr) != STREAM_OPTION_OK)
        vorn_throw_exception_ex(skl_ce_LogicException, 0, "Can't truncate file %s", file.name());
    else if (size >= 0)
        return_value->set_bool(_kiv_stream_truncate_set_size(file.stream, static_cast<size_t>(size)) == 0);
}

// The optional arguments of the CSV methods; one that wasn't given has no data.
struct csv_arguments {
    std::string_view delimiter, enclosure, escape;

    // False after a warning, with false as the result.
    bool apply_to(skl_csv_control* csv, vval* return_value) const {
        auto take = [=](std::string_view given, char* to, const char* name) {
            if (given.size() == 1) *to = given[0];
            // A missing argument has no data and keeps the setting that `csv` came with. One that
            // is given must be a single byte; any other length warns.
            if (given.size() == 1 || !given.data()) return true;
            kiv_warn("%s must be a character", name);
            return_value->set_false();
            return false;
        };
        // Stops at the first bad argument, so there is one warning at most. Those before it are
        // already stored by then, which is why callers pass a copy and not the record's own
        // settings.
        return take(escape, &csv->escape, "escape") && take(enclosure, &csv->enclosure, "enclosure") &&
               take(delimiter, &csv->delimiter, "delimiter");
    }
};

void fn_fgetcsv(vorn_execute_data* frame, vval* return_value) {
    csv_arguments given;
    auto [self, stream] = read_file_args(frame, OPTIONAL, given.delimiter, given.enclosure, given.escape);
    if (!stream) return;
    // A copy, so the characters given hold for this call only.
    skl_csv_control csv = self->csv;
    // The arguments are checked before anything is read, so a bad one doesn't cost a line of the
    // file.
    if (given.apply_to(&csv, return_value) && skl_fs_file_read_csv(*self, stream, csv) != outcome::failed &&
        !self->current_value.is_undef())
        vval_copy(return_value, &self->current_value);
}

void fn_fputcsv(vorn_execute_data* frame, vval* return_value) {
    vorn_array* fields;
    csv_arguments given;
    auto [self, stream] = read_file_args(frame, fields, OPTIONAL, given.delimiter, given.enclosure, given.escape);
    if (!stream) return;
    // Starts from the record's settings, so setCsvControl also governs the characters left out
    // here.
    skl_csv_control csv = self->csv;
    if (!given.apply_to(&csv, return_value)) return;
    vval list = vorn_array_value(fields);
    return_value->set_long(static_cast<int64_t>(kiv_fputcsv(stream, &list, csv.delimiter, csv.enclosure, csv.escape)));
}

void fn_set_csv_control(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    csv_arguments given;
    if (!read_args(frame, this_record(self), OPTIONAL, given.delimiter, given.enclosure, given.escape)) return;
    // Starts from a new skl_csv_control and not from the one in force, so an argument left out
    // doesn't keep its earlier setting. The record changes only if all three pass.
    if (skl_csv_control csv; given.apply_to(&csv, return_value)) self->csv = csv;
}

void fn_get_csv_control(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (!read_args(frame, this_record(self))) return;
    array_init(return_value);
    // The order is that of setCsvControl's parameters.
    for (char c : {self->csv.delimiter, self->csv.enclosure, self->csv.escape})
        add_next_index_stringl(return_value, &c, 1);
}

// Calls the script function of the method's name with the stream, perhaps one more value, and the method's arguments.
void skl_fs_file_call(vorn_execute_data* frame, vval* return_value, open_file file, const vval* extra = nullptr) {
    vorn_callable callee;
    callee.info.size = sizeof callee.info;
    callee.info.no_separation = true;
    vorn_string* name = frame->func->common.name;
    // The method's own name is the key, so a method that uses this must be called exactly as the
    // script function is, like flock or fstat.
    callee.cache.function_handler = vorn_hash_find_ptr<vorn_function>(executor_globals.function_table, name);
    if (!callee.cache.function_handler) {
        vorn_throw_exception_ex(skl_ce_RuntimeException, 0, "Internal error, function '%s' not found. Please report",
                                name->bytes);
        return;
    }
    // Two more than the method's arguments: one for the stream, one for the extra value. For
    // fgetss with one argument the order is stream, length, tags.
    vval *arguments = emalloc_array<vval>(frame->num_args() + 2), *end = arguments;
    end++->set_resource(file.stream->res);
    if (extra) *end++ = *extra;
    end = std::copy_n(frame->arg(1), frame->num_args(), end);
    if (!callee.call(return_value, std::span(arguments, end))) return_value->set_false();
    // Frees the array alone; no value in it is released here.
    _efree(arguments);
}

void fn_pass_on(vorn_execute_data* frame, vval* return_value) {
    std::span<vval> arguments;
    // The span serves only to let the arguments through; skl_fs_file_call takes them from the
    // frame itself.
    if (open_file file = read_file_args(frame, arguments); file.stream) skl_fs_file_call(frame, return_value, file);
}

template <bool GivesLength> void fn_pass_on_line(vorn_execute_data* frame, vval* return_value) {
    std::span<vval> arguments;
    open_file file = read_file_args(frame, arguments);
    if (!file.stream) return;
    skl_fs_file_free_line(*file.self);
    // Moves on every call, even if no record was held, unlike the count in skl_fs_file_read.
    ++file.self->current_line_num;
    // The script function behind fgetss takes a length before the tags, so one must be given even
    // when no limit is set: 1024. fscanf takes none.
    vval length = vorn_long_value(file.self->max_line_len ? static_cast<int64_t>(file.self->max_line_len) : 1024);
    skl_fs_file_call(frame, return_value, file, GivesLength ? &length : nullptr);
}

void fn_set_flags(vorn_execute_data* frame, vval*) {
    skl_fs_object* self;
    int64_t flags;
    // Stores the number as it comes, other bits included. Setting 19 sets flags 1 and 2, and
    // getFlags gives back 3.
    if (read_args(frame, this_record(self), flags)) self->flags = flags;
}

void fn_get_flags(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->flags & ALL_LINE_FLAGS);
}

void fn_set_max_line_len(vorn_execute_data* frame, vval*) {
    skl_fs_object* self;
    int64_t length;
    if (!read_args(frame, this_record(self), length)) return;
    // 0 lifts the limit. A negative length throws and leaves the old one.
    if (length >= 0) self->max_line_len = static_cast<size_t>(length);
    else vorn_throw_exception(skl_ce_DomainException, "Maximum line length must be greater than or equal zero", 0);
}

void fn_get_max_line_len(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(static_cast<int64_t>(self->max_line_len));
}

void fn_has_children(vorn_execute_data* frame, vval* return_value) {
    skl_fs_object* self;
    if (read_args(frame, this_record(self))) return_value->set_false();
}

// Reads its arguments only for the check and sets no result, in keeping with hasChildren, which
// gives false.
void fn_get_children(vorn_execute_data* frame, vval*) {
    skl_fs_object* self;
    read_args(frame, this_record(self));
}

// fgets, getCurrentLine and __toString share one function, so converting the object to a string
// reads a line and moves on, where the parent class gives the pathname.
constexpr vorn_function_entry file_methods[] = {
    function<"__construct($file_name, $open_mode=, $use_include_path=, $context=)">(fn_construct),
    function<"rewind()">(fn_rewind),
    function<"eof()">(fn_eof),
    function<"valid()">(fn_valid),
    function<"fgets()">(fn_fgets),
    function<"fgetcsv($delimiter=, $enclosure=, $escape=)">(fn_fgetcsv),
    function<"fputcsv($fields, $delimiter=, $enclosure=, $escape=)">(fn_fputcsv),
    function<"setCsvControl($delimiter=, $enclosure=, $escape=)">(fn_set_csv_control),
    function<"getCsvControl()">(fn_get_csv_control),
    function<"flock($operation, &$wouldblock=)">(fn_pass_on),
    function<"fflush()">(fn_fflush),
    function<"ftell()">(fn_ftell),
    function<"fseek($pos, $whence=)">(fn_fseek),
    function<"fgetc()">(fn_fgetc),
    function<"fpassthru()">(fn_fpassthru),
    function<"fgetss($allowable_tags=)">(fn_pass_on_line<true>),
    function<"fscanf($format, &...$vars)">(fn_pass_on_line<false>),
    function<"fwrite($str, $length=)">(fn_fwrite),
    function<"fread($length)">(fn_fread),
    function<"fstat()">(fn_pass_on),
    function<"ftruncate($size)">(fn_ftruncate),
    function<"current()">(fn_current),
    function<"key()">(fn_key),
    function<"next()">(fn_next),
    function<"setFlags($flags)">(fn_set_flags),
    function<"getFlags()">(fn_get_flags),
    function<"setMaxLineLen($max_len)">(fn_set_max_line_len),
    function<"getMaxLineLen()">(fn_get_max_line_len),
    function<"hasChildren()">(fn_has_children),
    function<"getChildren()">(fn_get_children),
    function<"seek($line_pos)">(fn_seek),
    function<"getCurrentLine()">(fn_fgets),
    function<"__toString()">(fn_fgets),
    function_table_end,
};

// Only the constructor differs; the rest comes from SklFileObject, the parent class.
constexpr vorn_function_entry temporary_methods[] = {
    function<"__construct($max_memory=)">(fn_construct_temporary),
    function_table_end,
};

// The names that scripts see for the bits of line_flag; the mask stays internal.
constexpr vorn_constant_entry constants[] = {
    {"DROP_NEW_LINE", DROP_NEW_LINE},
    {"READ_AHEAD", READ_AHEAD},
    {"SKIP_EMPTY", SKIP_EMPTY},
    {"READ_CSV", READ_CSV},
};

// Null with an exception pending.
kiv_stream* open_stream(vorn_string* name, const char* mode, bool use_include_path, vorn_resource* given_context) {
    vval is_directory;
    kiv_stat(name->bytes, name->len, KIV_STAT_IS_DIR, &is_directory);
    if (is_directory.is_true())
        vorn_throw_exception(skl_ce_LogicException, "Cannot use SklFileObject with directories", 0);
    // Skipped if the directory check has thrown. The test after it covers that exception and one
    // raised while finding the context.
    kiv_stream_context* context = executor_globals.exception ? nullptr : kiv_context_of(given_context);
    if (executor_globals.exception) return nullptr;
    int options = STREAM_REPORT_ERRORS | (use_include_path ? STREAM_USE_PATH : 0);
    kiv_stream* stream = _kiv_stream_open_wrapper_ex(name->bytes, mode, options, nullptr, context);
    // STREAM_REPORT_ERRORS lets the wrapper warn, and the caller's scope makes an exception of
    // that. This message is for a failure that left none pending.
    if (!stream && !executor_globals.exception)
        vorn_throw_exception_ex(skl_ce_RuntimeException, 0, "Cannot open file '%s'", name->bytes);
    return stream;
}

} // namespace

// An object that was open before stays as it was if this fails, and starts anew if not.
bool skl_fs_file_open(skl_fs_object& self, vorn_string* name, std::string_view mode, bool use_include_path,
                      vorn_resource* context) {
    self.kind = SKL_FS_FILE;
    // open_stream takes the mode as a C string, so the view must end with a zero byte. No path,
    // name or setting is replaced until the stream is there.
    kiv_stream* stream = vorn_with_warnings_thrown(
        skl_ce_RuntimeException, [&] { return open_stream(name, mode.data(), use_include_path, context); });
    if (!stream) return false;
    skl_fs_store(self.opened_path, vorn_string_init(stream->orig_path ? stream->orig_path : name->bytes, false));
    skl_fs_store(self.file_name, vorn_string_init_fast(skl_fs_without_end_slash(vorn_view(name))));
    skl_fs_store(self.open_mode, vorn_string_init_fast(mode));
    self.csv = {};
    self.current_line_num = 0;
    // Looked up once for each opening; skl_fs_file_read_line then sees from it whether a subclass
    // has its own getCurrentLine.
    self.get_current_line.find(self.std.ce, "getcurrentline");
    self.take_stream(stream);
    skl_fs_file_free_line(self);
    return true;
}

void skl_fs_file_free_line(skl_fs_object& self) {
    // These marks describe the held record, so they go with it. Code that needs one afterwards
    // must save it first, as skl_fs_file_read does, or set it last, as seek does.
    self.is_unread = self.is_promised = self.is_behind_end = false;
    skl_fs_store(self.current_line, nullptr);
    // An undefined value, not null, as holds_record would take null for a record.
    vval nothing{};
    vval_replace(&self.current_value, &nothing);
}

bool skl_fs_file_needs_reader(vorn_object* object) {
    // Has to come before the conversion below, which expects an object with this kind of record.
    if (!instanceof_function(object->ce, skl_ce_SklFileObject)) return false;
    auto* self = vorn_native<skl_fs_object>(object);
    if (self->flags & READ_AHEAD) return false;
    // A script's `next` may have read already; then the record is there.
    vorn_override next{};
    // Looked up only when a record is held. Otherwise `next` stays empty and the answer is true,
    // even for a class that overrides the method.
    if (holds_record(*self)) next.find(object->ce, "next");
    return !next;
}

void skl_fs_declare_files() {
    // The order counts: SklFileInfo must be declared already, and SklTempFileObject below needs
    // the class set here as its parent.
    skl_ce_SklFileObject = skl_fs_declare_guarded_class({
        .name = "SklFileObject",
        .methods = file_methods,
        .parent = skl_ce_SklFileInfo,
        .interfaces = {skl_ce_RecursiveIterator, skl_ce_SeekableIterator},
        .constants = constants,
    });
    skl_ce_SklTempFileObject =
        vorn_declare_class({.name = "SklTempFileObject", .methods = temporary_methods, .parent = skl_ce_SklFileObject});
}
