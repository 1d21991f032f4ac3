// While a form with files arrives, its progress is kept in the visitor's session, where other requests can read it.
// All of this happens before the page's script runs.
#include <chrono>

#include "Vorn/base/vorn_smart_str.h"
#include "ext/date/kiv_date.h"
#include "main/kiv_upload.h"
#include "session.h"

using std::string_view;

struct ks_upload_progress {
    vorn_string* id;  // of the session; null while none is known
    vorn_string* key; // the session variable; null until the form has named it
    int64_t content_length;
    int64_t bytes_processed;
    int64_t update_step;
    int64_t next_update; // no store comes before this many bytes, nor before this time
    double next_update_time;
    bool is_cancelled;
    bool has_read[2]; // the query and the cookies, which a form must not have parsed anew for each of its fields
    vval progress;    // what is stored; undefined until the first file begins
    vval files;       // these two point into it and hold nothing
    vval current_file;
};

namespace {

kiv_session_globals& g = ks_globals;
int (*earlier_hook)(unsigned event, void* record, void** context);

void set_id(ks_upload_progress* upload, vorn_string* id) { vorn_string_release_maybe(std::exchange(upload->id, id)); }

// The source is PARSE_COOKIE or PARSE_GET, whose variables may not have been read yet.
bool ks_upload_find_id_in(ks_upload_progress* upload, int source, int variables) {
    if (!std::exchange(upload->has_read[source == PARSE_COOKIE], true))
        zovu_module_record.treat_data(source, nullptr, nullptr);
    const vval& array = core_globals.http_globals[variables];
    const vval* id = array.is_array() ? vorn_hash_str_find(array.arr, g.session_name) : nullptr;
    if (!id || !id->is_string()) return false;
    set_id(upload, vorn_string_copy(id->str));
    return true;
}

void read_field(ks_upload_progress* upload, const kiv_upload_form_data& field) {
    if (!field.name || !field.value || !*field.value) return;
    const string_view name = field.name, value{*field.value, field.new_length ? *field.new_length : field.length};
    if (value.empty()) return;
    if (name == g.session_name) {
        set_id(upload, vorn_string_init(value));
    } else if (name == g.upload_progress_name) {
        smart_str key{};
        smart_str_append(&key, g.upload_progress_prefix);
        smart_str_append(&key, value);
        vorn_string_release_maybe(std::exchange(upload->key, smart_str_extract(&key)));
        const bool has_cookie = g.use_cookies && ks_upload_find_id_in(upload, PARSE_COOKIE, TRACK_VARS_COOKIE);
        if (!has_cookie && !g.use_only_cookies) ks_upload_find_id_in(upload, PARSE_GET, TRACK_VARS_GET);
    }
    if (upload->id && !ks_id_is_harmless(upload->id)) set_id(upload, nullptr);
}

// Opens the session, lets the step change its variables, and writes it, unless that would change more than the step
// does. The session is locked only meanwhile, and its array is dropped so that the progress array has no other holder
// when it changes next.
template <class Step> void change_session(ks_upload_progress* upload, Step step) {
    if (!g.id) ks_set_id(vorn_string_copy(upload->id));
    if (ks_open_and_read() == SUCCESS && ks_is_active())
        if (vval* variables = ks_session_variables()) {
            vval_separate(variables);
            step(variables->arr);
        }
    kiv_session_flush(true);
    ks_drop_session_array();
}

bool store_is_due(ks_upload_progress* upload) {
    if (upload->bytes_processed < upload->next_update) return false;
    if (g.upload_progress_min_freq > 0) {
        const double now = std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
        if (now < upload->next_update_time) return false;
        upload->next_update_time = now + g.upload_progress_min_freq;
    }
    upload->next_update = upload->bytes_processed + upload->update_step;
    return true;
}

bool asks_to_cancel(const vval* stored) {
    if (!stored || !vval_deref(stored)->is_array()) return false;
    const vval* wish = vorn_hash_str_find(vval_deref(stored)->arr, "cancel_upload");
    return wish && vval_deref(wish)->is_true();
}

void ks_upload_progress_store(ks_upload_progress* upload, bool is_forced) {
    if (!is_forced && !store_is_due(upload)) return;
    change_session(upload, [upload](vorn_array* variables) {
        upload->is_cancelled |= asks_to_cancel(vorn_symtable_find(variables, upload->key));
        vval progress;
        vval_copy(&progress, &upload->progress);
        vorn_hash_update(variables, upload->key, &progress);
    });
}

void count_bytes(ks_upload_progress* upload, size_t bytes_read) {
    upload->bytes_processed = static_cast<int64_t>(bytes_read);
    add_assoc_long(&upload->progress, "bytes_processed", upload->bytes_processed);
}

void begin_progress(ks_upload_progress* upload, size_t bytes_read) {
    const int64_t frequency = g.upload_progress_freq;
    upload->update_step = frequency >= 0 ? frequency : upload->content_length * -frequency / 100;
    vval* progress = &upload->progress;
    array_init(progress);
    array_init(&upload->files);
    add_assoc_long(progress, "start_time", vorn_dval_to_lval(zovu_get_request_time()));
    add_assoc_long(progress, "content_length", upload->content_length);
    count_bytes(upload, bytes_read);
    add_assoc_bool(progress, "done", false);
    add_assoc_vval(progress, "files", &upload->files);
    ks_request_begin(false);
    g.cookie_pending = false;
}

void begin_file(ks_upload_progress* upload, const kiv_upload_file_start& start) {
    if (upload->progress.is_undef()) begin_progress(upload, start.bytes_read);
    vval* file = &upload->current_file;
    array_init(file);
    add_assoc_string(file, "field_name", start.name);
    add_assoc_string(file, "name", *start.filename);
    add_assoc_null(file, "tmp_name");
    add_assoc_long(file, "error", 0);
    add_assoc_bool(file, "done", false);
    add_assoc_long(file, "start_time", kiv_time());
    add_assoc_long(file, "bytes_processed", static_cast<int64_t>(start.bytes_read));
    add_next_index_vval(&upload->files, file);
    ks_upload_progress_store(upload, false);
}

void continue_file(ks_upload_progress* upload, const kiv_upload_file_data& data) {
    add_assoc_long(&upload->current_file, "bytes_processed", data.offset + static_cast<int64_t>(data.length));
    count_bytes(upload, data.bytes_read);
    ks_upload_progress_store(upload, false);
}

void end_file(ks_upload_progress* upload, const kiv_upload_file_end& end) {
    if (end.temporary_name) add_assoc_string(&upload->current_file, "tmp_name", end.temporary_name);
    add_assoc_long(&upload->current_file, "error", end.error);
    add_assoc_bool(&upload->current_file, "done", true);
    count_bytes(upload, end.bytes_read);
    ks_upload_progress_store(upload, false);
}

void end_upload(ks_upload_progress* upload, const kiv_upload_end& end) {
    if (!upload->progress.is_undef()) {
        if (g.upload_progress_cleanup) {
            change_session(upload, [upload](vorn_array* variables) { vorn_hash_del(variables, upload->key); });
        } else {
            add_assoc_bool(&upload->progress, "done", true);
            count_bytes(upload, end.bytes_read);
            ks_upload_progress_store(upload, true);
        }
        ks_release_request_state();
    }
    g.upload_progress = nullptr;
    vval_release(&upload->progress);
    vorn_string_release_maybe(upload->id);
    vorn_string_release_maybe(upload->key);
    _efree(upload);
}

int ks_upload_progress_hook(unsigned event, void* record, void** context) {
    const int result = earlier_hook ? earlier_hook(event, record, context) : SUCCESS;
    if (!g.upload_progress_enabled) return result;
    if (event == UPLOAD_EVENT_START) {
        g.upload_progress = ecalloc<ks_upload_progress>();
        g.upload_progress->content_length =
            static_cast<int64_t>(static_cast<kiv_upload_start*>(record)->content_length);
    }
    ks_upload_progress* upload = g.upload_progress;
    if (!upload) return result;
    const bool is_wanted = upload->id && upload->key;
    switch (event) {
    case UPLOAD_EVENT_FORM_DATA:
        if (!is_wanted) read_field(upload, *static_cast<kiv_upload_form_data*>(record));
        break;
    case UPLOAD_EVENT_FILE_START:
        if (is_wanted) begin_file(upload, *static_cast<kiv_upload_file_start*>(record));
        break;
    case UPLOAD_EVENT_FILE_DATA:
        if (is_wanted) continue_file(upload, *static_cast<kiv_upload_file_data*>(record));
        break;
    case UPLOAD_EVENT_FILE_END:
        if (is_wanted) end_file(upload, *static_cast<kiv_upload_file_end*>(record));
        break;
    case UPLOAD_EVENT_END: end_upload(upload, *static_cast<kiv_upload_end*>(record)); return result;
    }
    return upload->is_cancelled ? FAILURE : result;
}

} // namespace

void ks_install_upload_hook() { earlier_hook = std::exchange(kiv_rfc1867_callback, ks_upload_progress_hook); }

void ks_remove_upload_hook() {
    earlier_hook = nullptr;
    if (kiv_rfc1867_callback == ks_upload_progress_hook) kiv_rfc1867_callback = nullptr;
}
