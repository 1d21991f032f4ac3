#include "kiv_upload.h"

#include <strings.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/base/vorn_undo.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"

using std::string_view;

int (*kiv_rfc1867_callback)(unsigned event, void* record, void** context);

namespace {

constexpr size_t smallest_window = 5120;
constexpr string_view white_space = " \t\n\v\f\r";

int file_in_hand = -1; // a fatal error may leave it open

const char* skip_space(const char* text) { return text + std::strspn(text, white_space.data()); }

// These warnings go through the front end and, unlike those of kiv_warn, name no origin.
template <class... T> void warn_plainly(const char* format, T... values) {
    zovu_module_record.zovu_error(E_WARNING, format, values...);
}

struct body_window {
    char* buffer;
    size_t capacity, begin, count;
    string_view marker; // line feed, two dashes, boundary
    bool is_at_end;     // nothing comes behind what is in the buffer
    bool is_in_line;    // what is unread doesn't begin a line

    string_view boundary_line() const { return marker.substr(1); }
    string_view unread() const { return {buffer + begin, count}; }
    void consume(size_t length) { begin += length, count -= length; }

    void fill() {
        std::memmove(buffer, buffer + begin, count);
        begin = 0;
        while (count < capacity && !is_at_end) {
            size_t got = zovu_module_record.read_post(buffer + count, capacity - count);
            count += got;
            zovu_globals.read_post_bytes += static_cast<int64_t>(got);
            is_at_end = got == 0;
        }
    }

    // False: there is none. A line longer than the window comes in pieces, of which the first one starts it.
    bool next_line(string_view* line, bool* is_start) {
        size_t end = unread().find('\n');
        if (end == string_view::npos) {
            fill();
            end = unread().find('\n');
        }
        const bool is_complete = end != string_view::npos;
        if (!is_complete && count < capacity) return false;
        *line = unread().substr(0, end);
        *is_start = !std::exchange(is_in_line, !is_complete);
        consume(line->size() + is_complete);
        if (is_complete && line->ends_with('\r')) line->remove_suffix(1);
        return true;
    }

    bool skip_to_next_part() {
        string_view line;
        for (bool is_start; next_line(&line, &is_start);)
            if (is_start && line == boundary_line()) return true;
        return false;
    }

    // The next piece of a part's data; empty: that was all, and if the part is complete, its end was seen.
    string_view next_data(bool* is_complete) {
        size_t end = unread().find(marker);
        if (end == string_view::npos) {
            fill();
            end = unread().find(marker);
        }
        *is_complete = end != string_view::npos;
        if (*is_complete) end -= end > 0 && buffer[begin + end - 1] == '\r';
        else end = is_at_end ? count : count - marker.size(); // the rest may be the beginning of "\r" and a marker
        string_view data = unread().substr(0, end);
        is_in_line |= end > 0;
        consume(end);
        return data;
    }
};

// Up to the stop, which may stand in quotes; the line goes on behind it.
char* read_word(const vorn_encoding*, char** line, char stop) {
    char *start = *line, *at = start;
    for (char quote = 0; *at && (quote || *at != stop); ++at)
        if (quote && *at == '\\' && at[1] == quote) ++at;
        else if (quote && *at == quote) quote = 0;
        else if (!quote && (*at == '"' || *at == '\'')) quote = *at;
    *line = at + (*at != 0);
    return _estrndup(start, static_cast<size_t>(at - start));
}

char* read_quoted_word(const vorn_encoding*, const char* text) {
    text = skip_space(text);
    const char quote = *text == '"' || *text == '\'' ? *text++ : 0;
    char *word = _estrdup(text), *to = word;
    for (; *text && (quote ? *text != quote : white_space.find(*text) == string_view::npos); ++text) {
        if (*text == '\\' && (text[1] == '\\' || (quote && text[1] == quote))) ++text;
        *to++ = *text;
    }
    *to = 0;
    return word;
}

// Some browsers send the whole path.
char* base_name(const vorn_encoding*, const char* path) {
    size_t separator = string_view{path}.find_last_of("/\\");
    return _estrdup(separator == string_view::npos ? path : path + separator + 1);
}

struct name_readers {
    kiv_upload_word_reader word;
    kiv_upload_text_reader quoted_word, base_name;
};
constexpr name_readers built_in_readers{read_word, read_quoted_word, base_name};

struct {
    int (*is_translating)();
    void (*get_detection_order)(const vorn_encoding*** list, size_t* count);
    name_readers readers;
} multibyte{};

struct part {
    char *name, *filename; // null: not given
    smart_string disposition, type;

    void read(body_window* body) {
        smart_string* current = nullptr; // null: a field that nobody wants
        string_view line;
        for (bool is_start; body->next_line(&line, &is_start);) {
            if (line.empty() && is_start) break;
            size_t colon = line.find(':');
            if (is_start && colon != line.npos && white_space.find(line[0]) == line.npos) {
                current = start_field(line.substr(0, colon));
                line.remove_prefix(std::min(line.find_first_not_of(white_space, colon + 1), line.size()));
            }
            if (current) smart_string_append(current, line);
        }
        smart_string_0(&disposition);
        smart_string_0(&type);
    }

    void read_names(const name_readers& readers, const vorn_encoding* encoding) {
        for (char* at = disposition.c; *at;) {
            at += std::strspn(at, white_space.data());
            char* word = readers.word(encoding, &at, ';');
            if (char* equals = std::strchr(word, '=')) {
                *equals = 0;
                char** wanted = vorn_equals_ci(word, "name")       ? &name
                                : vorn_equals_ci(word, "filename") ? &filename
                                                                   : nullptr;
                if (wanted) _efree(std::exchange(*wanted, readers.quoted_word(encoding, equals + 1)));
            }
            _efree(word);
        }
    }

    void free() {
        for (char* text : {name, filename, disposition.c, type.c}) _efree(text);
    }

private:
    smart_string* start_field(string_view key) { // the first of a name counts
        auto is = [key](string_view wanted) { return vorn_equals_ci(key, wanted); };
        smart_string* field = is("Content-Disposition") ? &disposition : is("Content-Type") ? &type : nullptr;
        if (!field || field->c) return nullptr;
        smart_string_extend(field, 0);
        return field;
    }
};

// "a.b[ c]d" → "a_b[c]", so that nobody gets past the protection by another spelling.
char* normalised(const char* name) {
    name += std::strspn(name, " ");
    char *copy = _estrdup(name), *to = copy;
    for (; *name && *name != '['; ++name) *to++ = *name == ' ' || *name == '.' ? '_' : *name;
    while (*name == '[') {
        *to++ = *name++;
        name += std::strspn(name, " \t\r\n");
        while (*name && *name != ']') *to++ = *name++;
        if (*name) *to++ = *name++;
    }
    *to = 0;
    return copy;
}

void protect(const char* name) {
    char* key = normalised(name);
    vorn_hash_str_add_empty_element(&core_globals.rfc1867_protected_variables, key, std::strlen(key));
    _efree(key);
}

bool is_protected(const char* normalised_name) {
    return vorn_hash_str_exists(&core_globals.rfc1867_protected_variables, normalised_name,
                                std::strlen(normalised_name));
}

// "a[b][c]": each bracket is closed before the next one opens, and nothing stands between or behind them.
bool has_sound_brackets(const char* name) {
    int depth = 0;
    for (; *name; ++name) {
        depth += *name == '[' ? 1 : *name == ']' ? -1 : 0;
        if (depth < 0 || (*name == ']' && name[1] && name[1] != '[')) return false;
    }
    return depth == 0;
}

// The element of _FILES for one of a file's properties: "a[b]" → "a[size][b]".
char* entry_name(const char* field, const char* property) {
    const char* bracket = std::strchr(field, '[');
    char* name;
    if (bracket && string_view{field}.ends_with(']'))
        vorn_spprintf(&name, 0, "%.*s[%s]%s", static_cast<int>(bracket - field), field, property, bracket);
    else vorn_spprintf(&name, 0, "%s[%s]", field, property);
    return name;
}

void register_entry(const char* field, const char* property, vval value, bool is_always_stored = false) {
    char *name = entry_name(field, property), *key = normalised(name);
    if (is_always_stored || !is_protected(key))
        kiv_register_variable_ex(name, &value, &core_globals.http_globals[TRACK_VARS_FILES]);
    else vval_release(&value);
    _efree(key);
    _efree(name);
}

struct upload {
    body_window body;
    name_readers readers;
    const vorn_encoding** encodings;
    size_t encoding_count;
    void* hook_context;
    vval* variables;
    int64_t variable_count;
    int64_t files_left;
    int64_t form_size_limit; // 0: none
    unsigned anonymous_count;
    bool skips_files;

    // False: the hook refuses.
    bool tell(unsigned event, auto record) {
        return !kiv_rfc1867_callback || kiv_rfc1867_callback(event, &record, &hook_context) >= 0;
    }
    static size_t bytes_read() { return static_cast<size_t>(zovu_globals.read_post_bytes); }

    void read_parts() {
        for (bool goes_on = true; goes_on && body.skip_to_next_part();) {
            part p{};
            p.read(&body);
            if (p.disposition.c) {
                p.read_names(readers, detect_encoding(p.disposition));
                if (p.name && !p.filename) read_field(p.name);
                else goes_on = read_file_part(&p);
            }
            p.free();
        }
    }

private:
    const vorn_encoding* detect_encoding(const smart_string& text) const {
        const vorn_multibyte_provider* provider = encoding_count ? vorn_multibyte_get_functions() : nullptr;
        return provider ? provider->detect(reinterpret_cast<const unsigned char*>(text.c), text.len, encodings,
                                           encoding_count)
                        : nullptr;
    }

    // Counts one more variable. False: it is one too many.
    bool admit_variable() {
        const int64_t limit = core_globals.max_input_vars;
        if (variable_count++ == limit)
            kiv_warn("Input variables exceeded %ld. To increase the limit change max_input_vars in kiv.ini.", limit);
        return variable_count <= limit;
    }

    void read_field(const char* name) {
        smart_string text{};
        smart_string_extend(&text, 0);
        bool is_complete;
        for (string_view data; !(data = body.next_data(&is_complete)).empty();) smart_string_append(&text, data);
        smart_string_0(&text);

        size_t length = text.len;
        if (admit_variable() && zovu_module_record.input_filter(PARSE_POST, name, &text.c, text.len, &length)) {
            size_t new_length = length;
            if (!tell(UPLOAD_EVENT_FORM_DATA, kiv_upload_form_data{bytes_read(), name, &text.c, length, &new_length}))
                return smart_string_free(&text);
            char* key = normalised(name);
            if (!is_protected(key)) kiv_register_variable_safe(key, text.c, new_length, variables);
            _efree(key);
        } else {
            tell(UPLOAD_EVENT_FORM_DATA, kiv_upload_form_data{bytes_read(), name, &text.c, length, nullptr});
        }
        if (vorn_equals_ci(name, "MAX_FILE_SIZE")) form_size_limit = std::strtoll(text.c, nullptr, 10);
        smart_string_free(&text);
    }

    // False: the rest of the body cannot be understood.
    bool read_file_part(part* p) {
        if (!skips_files && core_globals.file_uploads && files_left <= 0)
            warn_plainly("Maximum number of allowable file uploads has been exceeded");
        skips_files |= !core_globals.file_uploads || files_left <= 0;
        if (skips_files) return true;
        if (!p->name && !p->filename) {
            warn_plainly("File Upload Mime headers garbled");
            return false;
        }
        if (!*p->filename && !admit_variable()) return true; // it is no upload, but fills _FILES all the same
        if (!p->name) vorn_spprintf(&p->name, 0, "%u", anonymous_count++);
        skips_files = !has_sound_brackets(p->name);
        if (skips_files || !tell(UPLOAD_EVENT_FILE_START, kiv_upload_file_start{bytes_read(), p->name, &p->filename}))
            return true;

        vorn_string* path = nullptr;
        int64_t size = 0;
        int error = *p->filename ? receive_file(&path, &size) : UPLOAD_NO_FILE;
        if (file_in_hand >= 0 && close(std::exchange(file_in_hand, -1)) != 0 && !error) error = UPLOAD_CANT_WRITE;
        if (!tell(UPLOAD_EVENT_FILE_END, kiv_upload_file_end{bytes_read(), path ? path->bytes : nullptr, error}))
            error = UPLOAD_CANCELLED;
        if (error && path) {
            unlink(path->bytes);
            vorn_hash_del(zovu_globals.rfc1867_uploaded_files, path);
            vorn_string_release(std::exchange(path, nullptr));
        }
        describe_file(*p, path, error, error ? 0 : size);
        vorn_string_release_maybe(path);
        return true;
    }

    // The path is in the table of uploads as soon as there is a file, so that nothing leaves it behind.
    int receive_file(vorn_string** path, int64_t* size) {
        bool is_complete;
        string_view data = body.next_data(&is_complete);
        --files_left;
        file_in_hand =
            kiv_open_temporary_fd_ex(core_globals.upload_tmp_dir, "kiv", path, KIV_TMP_FILE_OPEN_BASEDIR_CHECK);
        if (file_in_hand < 0) {
            warn_plainly("File upload error - unable to create a temporary file");
            return UPLOAD_NO_TMP_DIR;
        }
        vval name = vorn_string_value(vorn_string_copy(*path));
        vorn_undo_if_fatal([&] { vorn_hash_add(zovu_globals.rfc1867_uploaded_files, *path, &name); },
                           [=] { unlink((*path)->bytes); });

        for (; !data.empty(); data = body.next_data(&is_complete)) {
            size_t length = data.size();
            if (!tell(UPLOAD_EVENT_FILE_DATA,
                      kiv_upload_file_data{bytes_read(), *size, data.data(), data.size(), &length}))
                return UPLOAD_CANCELLED;
            data = data.substr(0, length);
            const int64_t new_size = *size + static_cast<int64_t>(data.size());
            if (core_globals.upload_max_filesize > 0 && new_size > core_globals.upload_max_filesize)
                return UPLOAD_ABOVE_INI_SIZE;
            if (form_size_limit > 0 && new_size > form_size_limit) return UPLOAD_ABOVE_FORM_SIZE;
            if (!write_all(data)) return UPLOAD_CANT_WRITE;
            *size = new_size;
        }
        if (is_complete) return UPLOAD_OK;
        zovu_globals.post_cut_off = false;
        return UPLOAD_PARTIAL;
    }

    static bool write_all(string_view data) {
        while (!data.empty()) {
            ssize_t written = write(file_in_hand, data.data(), data.size());
            if (written < 0 && errno == EINTR) continue;
            if (written <= 0) return false;
            data.remove_prefix(static_cast<size_t>(written));
        }
        return true;
    }

    void describe_file(const part& p, vorn_string* path, int error, int64_t size) const {
        char* filename = readers.base_name(nullptr, p.filename);
        string_view type = error || !p.type.c ? "" : p.type.c;
        register_entry(p.name, "name", vorn_text_value(filename));
        register_entry(p.name, "type", vorn_text_value(type.substr(0, type.find(';'))));
        register_entry(p.name, "tmp_name", vorn_text_value(path ? vorn_view(path) : ""), true);
        register_entry(p.name, "error", vorn_long_value(error));
        register_entry(p.name, "size", vorn_long_value(size));
        _efree(filename);

        char* temporary = entry_name(p.name, "tmp_name");
        protect(p.name);
        protect(temporary);
        _efree(temporary);
    }
};

// Cut out of the content type in place. Null: reported as missing or broken.
char* find_boundary(char* content_type) {
    char* at = std::strstr(content_type, "boundary");
    if (!at) at = const_cast<char*>(vorn_find_ci(content_type, "boundary"));
    if (at) at = std::strchr(at, '=');
    if (!at) {
        warn_plainly("Missing boundary in multipart/form-data POST data");
        return nullptr;
    }
    ++at;
    if (*at != '"') {
        at[std::strcspn(at, ",;")] = 0;
        return at;
    }
    char* quote = std::strchr(++at, '"');
    if (quote) *quote = 0;
    else warn_plainly("Invalid boundary in multipart/form-data POST data");
    return quote ? at : nullptr;
}

void create_uploaded_files_table() {
    destroy_uploaded_files_hash();
    auto* table = static_cast<vorn_array*>(_emalloc(sizeof(vorn_array)));
    vorn_hash_init(table, 8, vval_ptr_dtor);
    zovu_globals.rfc1867_uploaded_files = table;
}

} // namespace

extern "C" {

void kiv_rfc1867_set_multibyte_callbacks(int (*is_translating)(),
                                         void (*get_detection_order)(const vorn_encoding*** list, size_t* count),
                                         void (*)(const vorn_encoding*), kiv_upload_word_reader read_word,
                                         kiv_upload_text_reader read_quoted_word, kiv_upload_text_reader base_name) {
    multibyte = {is_translating, get_detection_order, {read_word, read_quoted_word, base_name}};
}

void kiv_register_upload_constants() {
    static constexpr vorn_constant_entry constants[] = {
        {"UPLOAD_ERR_OK", UPLOAD_OK},
        {"UPLOAD_ERR_INI_SIZE", UPLOAD_ABOVE_INI_SIZE},
        {"UPLOAD_ERR_FORM_SIZE", UPLOAD_ABOVE_FORM_SIZE},
        {"UPLOAD_ERR_PARTIAL", UPLOAD_PARTIAL},
        {"UPLOAD_ERR_NO_FILE", UPLOAD_NO_FILE},
        {"UPLOAD_ERR_NO_TMP_DIR", UPLOAD_NO_TMP_DIR},
        {"UPLOAD_ERR_CANT_WRITE", UPLOAD_CANT_WRITE},
        {"UPLOAD_ERR_EXTENSION", UPLOAD_CANCELLED},
    };
    vorn_register_constants(constants, 0);
}

void rfc1867_post_handler(char* content_type, void* target) {
    const int64_t length = zovu_globals.request_info.content_length, limit = zovu_globals.post_max_size;
    if (limit > 0 && length > limit)
        return warn_plainly("POST Content-Length of %ld bytes exceeds the limit of %ld bytes", length, limit);
    const char* boundary = find_boundary(content_type);
    if (!boundary) return;

    upload u{};
    char* marker;
    size_t marker_length = vorn_spprintf(&marker, 0, "\n--%s", boundary);
    u.body.marker = {marker, marker_length};
    u.body.capacity = std::max(smallest_window, 2 * marker_length); // a step is at least half a window
    u.body.buffer = static_cast<char*>(_emalloc(u.body.capacity));
    u.readers = built_in_readers;
    if (multibyte.is_translating && multibyte.is_translating() && vorn_multibyte_get_internal_encoding()) {
        u.readers = multibyte.readers;
        multibyte.get_detection_order(&u.encodings, &u.encoding_count);
    }
    u.variables = static_cast<vval*>(target);
    u.files_left = vorn_ini_long("max_file_uploads");

    vorn_hash_init(&core_globals.rfc1867_protected_variables, 8, nullptr);
    create_uploaded_files_table();
    vval* files = &core_globals.http_globals[TRACK_VARS_FILES];
    if (!files->is_array()) array_init(files);

    if (u.tell(UPLOAD_EVENT_START, kiv_upload_start{static_cast<size_t>(length)})) u.read_parts();
    u.tell(UPLOAD_EVENT_END, kiv_upload_end{upload::bytes_read()});

    vorn_hash_destroy(&core_globals.rfc1867_protected_variables);
    _efree(u.body.buffer);
    _efree(marker);
}

void destroy_uploaded_files_hash() {
    if (file_in_hand >= 0) close(std::exchange(file_in_hand, -1));
    vorn_array* files = std::exchange(zovu_globals.rfc1867_uploaded_files, nullptr);
    if (!files) return;
    if (kiv_has_request)
        for (vorn_hash_bucket& file : vorn_each(files)) unlink(file.key->bytes);
    vorn_hash_destroy(files);
    _efree(files);
}
}
