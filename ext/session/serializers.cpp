// The session array, and the three formats in which it is stored:
//   kiv             name|value for each variable
//   kiv_binary      a byte with the name's length, the name and the value for each variable
//   kiv_serialize   the whole array as one value
// Values are written as serialize() does, in one state, so that variables can share objects and references.
#include "Vorn/base/vorn_undo.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/values/serialize.h"
#include "session.h"

using std::string_view;

namespace {

// Turns the session's variables into stored text and back. They live in one array behind a
// reference that ks_globals.session_array and the symbol table share, so what a script does to
// _SESSION is seen here. ks_encode_vars calls the chosen serializer's encoder, and ks_decode_vars
// its decoder, each under the serialize lock. decode_each fills the array that is bound already,
// so one must be bound first, while decode_whole binds a new one. Decoding, notices and releases
// can run script code that replaces the array, so pointers into it are fetched again afterwards.
constexpr string_view variable_name = "_SESSION";

// A stored text stands for itself: it must not refer to values of a serialize() or unserialize() that is under way.
template <class Body> auto apart_from_other_texts(Body body) {
    // A count and not a flag, since script code that runs inside the body may encode or decode the
    // session again.
    ++basic_globals.serialize_lock;
    auto result = body();
    --basic_globals.serialize_lock;
    return result;
}

// The body gets the session array as it is now, whatever script code does to _SESSION meanwhile.
template <class Body> void with_variables(Body body) {
    // The extra hold makes a write to _SESSION separate a new array, so a loop in the body never
    // walks one that changes. Without a session array the body doesn't run.
    const vval* variables = ks_session_variables();
    if (!variables) return;
    vval held;
    vval_copy(&held, variables);
    body(&held);
    vval_release(&held);
}

template <class Write> vorn_string* encode_with(Write write) {
    smart_str text{};
    kiv_serialize_data* state = kiv_var_serialize_init();
    with_variables([&](vval* variables) { write(&text, variables, &state); });
    return kiv_var_serialize_finish(&text, state);
}

// Reads a value from the front of the text into a cell that the state owns. Null when there is none.
vval* take_value(string_view* text, kiv_unserialize_data** state) {
    vval* cell = var_tmp_var(state);
    auto start = reinterpret_cast<const unsigned char*>(text->data()), cursor = start;
    // On failure the text isn't shortened. On success just the bytes of the value go, so the next
    // name is then at the front.
    if (!kiv_var_unserialize(cell, &cursor, start + text->size(), state)) return nullptr;
    text->remove_prefix(static_cast<size_t>(cursor - start));
    return cell;
}

// Unlike the two formats with names, this one keeps numeric keys.
vorn_string* encode_whole() { return encode_with(kiv_var_serialize); }

int decode_whole(const char* bytes, size_t length) {
    // An empty text stands for an empty array. When the text holds something else than an array,
    // the session array stays as it was.
    vval array = vorn_empty_array_value();
    if (string_view text{bytes, length}; !text.empty()) {
        kiv_unserialize_data* state = kiv_var_unserialize_init();
        vval* value = take_value(&text, &state);
        const bool is_array = value && vval_deref(value)->is_array();
        // The cell belongs to the state, so the array needs a hold of its own before the state is
        // destroyed.
        if (is_array) vval_copy_deref(&array, value);
        kiv_var_unserialize_destroy(state);
        if (!is_array) return FAILURE;
    }
    ks_bind_session_array(array);
    return SUCCESS;
}

// What a look for the next name can find. Only TEXT_ENDED makes decode_each succeed.
enum name_outcome { NAME_TAKEN, TEXT_ENDED, TEXT_BROKEN };

struct names_before_bars {
    // Reading stops at the first bar, so a variable "a|b" would come back as "a", with a value
    // that starts at "b".
    static bool can_hold(string_view name) { return name.find('|') == name.npos; }
    static void write(smart_str* text, string_view name) {
        smart_str_append(text, name);
        smart_str_append(text, '|');
    }
    static name_outcome take(string_view* text, string_view* name) {
        const size_t bar = text->find('|');
        if (bar == text->npos) return TEXT_ENDED;
        *name = text->substr(0, bar);
        text->remove_prefix(bar + 1);
        return NAME_TAKEN;
    }
};

// The name "id" is written as the byte 2, "i" and "d". Reading it takes two characters from offset
// 1 and removes three bytes, which leaves the value at the front.
struct counted_names {
    static constexpr size_t longest = 127;

    static bool can_hold(string_view name) { return name.size() <= longest; }
    static void write(smart_str* text, string_view name) {
        smart_str_append(text, static_cast<char>(name.size()));
        smart_str_append(text, name);
    }
    static name_outcome take(string_view* text, string_view* name) {
        if (text->empty()) return TEXT_ENDED;
        // Only the low seven bits count as the length: a byte of 131 is read as 3.
        const size_t length = static_cast<unsigned char>(text->front()) & longest;
        // The size still includes the length byte. With a length of 2, three bytes are enough for
        // the name, but two are not.
        if (length >= text->size()) return TEXT_BROKEN;
        *name = text->substr(1, length);
        text->remove_prefix(length + 1);
        return NAME_TAKEN;
    }
};

void report_numeric_key(uint64_t key) {
    kiv_error_docref0(nullptr, E_NOTICE, "Skipping numeric key %ld", static_cast<int64_t>(key));
}

// Names decides how a name is written and which names fit. A variable that doesn't fit is left out
// with a notice, and the others are still stored.
template <class Names> vorn_string* encode_each() {
    return encode_with([](smart_str* text, vval* variables, kiv_serialize_data** state) {
        for (vorn_hash_bucket& variable : vorn_each(variables->arr)) {
            vval* value = vval_follow(&variable.val);
            if (value->is_undef()) continue;
            if (!variable.key) {
                report_numeric_key(variable.h);
            } else if (!Names::can_hold(vorn_view(variable.key))) {
                kiv_error_docref0(nullptr, E_NOTICE, "Skipping key '%s', which session.serialize_handler cannot store",
                                  variable.key->bytes);
            } else {
                Names::write(text, vorn_view(variable.key));
                kiv_var_serialize(text, value, state);
            }
        }
    });
}

// The table leads from names to cells of an unserialize state.
void ks_settle_decoded_values(const vorn_array* decoded) {
    // Merges into the session array: a variable of the same name is replaced, and the others stay.
    // Each value is copied, so it outlives the state that owns the cell.
    for (vorn_hash_bucket& variable : vorn_each(decoded)) {
        vval value;
        vval_copy(&value, static_cast<vval*>(variable.val.ptr));
        kiv_set_session_var(variable.key, &value, nullptr);
    }
    with_variables([](vval* variables) {
        for (vorn_hash_bucket& variable : vorn_each(variables->arr))
            if (!variable.key) report_numeric_key(variable.h);
    });
}

// A later value may turn an earlier one into a reference, so all stay in the state's cells until the text is read.
template <class Names> int decode_each(const char* bytes, size_t length) {
    vorn_array decoded;
    // The table has no destructor, as it only points to cells that the state frees.
    vorn_hash_init(&decoded, 8, nullptr);
    kiv_unserialize_data* state = kiv_var_unserialize_init();
    string_view text{bytes, length}, name;
    name_outcome outcome;
    while ((outcome = Names::take(&text, &name)) == NAME_TAKEN) {
        vval place = vorn_ptr_value(take_value(&text, &state));
        // The outcome is still NAME_TAKEN here, so a name without a readable value ends in
        // FAILURE.
        if (!place.ptr) break;
        // When a name occurs twice, the later value counts.
        vorn_hash_str_update(&decoded, name, &place);
    }
    // This must come before the state is destroyed, which frees the cells. It also runs for a
    // broken text, so the variables before the break reach the array; ks_decode_vars throws them
    // away.
    ks_settle_decoded_values(&decoded);
    vorn_hash_destroy(&decoded);
    kiv_var_unserialize_destroy(state);
    return outcome == TEXT_ENDED ? SUCCESS : FAILURE;
}

// Separates the array before a change, so that whoever else holds it, such as with_variables,
// keeps the old contents.
vorn_array* writable_variables() {
    vval* variables = ks_session_variables();
    if (!variables) return nullptr;
    vval_separate(variables);
    return variables->arr;
}

void fn_session_encode(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    vorn_string* text = ks_encode_vars();
    // An empty session gives false here, although ks_encode_vars returns an empty text for it.
    if (text && text->len) return return_value->set_string(text);
    vorn_string_release_maybe(text);
    return_value->set_false();
}

void fn_session_decode(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    if (!read_args(frame, text)) return;
    return_value->set_false();
    if (!ks_is_active()) return kiv_warn("Session is not active. You cannot decode session data");
    // A text that can't be read costs the script its session, as ks_decode_vars then destroys or
    // closes it.
    return_value->set_bool(ks_decode_vars(text) == SUCCESS);
}

} // namespace

// Null before an array is bound, and also when the script has assigned something else than an
// array to _SESSION. The pointer is good only until the array is bound anew or dropped.
vval* ks_session_variables() {
    vval& cell = ks_globals.session_array;
    return cell.is_reference() && cell.ref->val.is_array() ? &cell.ref->val : nullptr;
}

void ks_bind_session_array(vval array) {
    vval_make_reference(&array);
    // The new reference starts with one count. The second is for the symbol table, as the cell and
    // _SESSION each own one.
    vval_hold(&array);
    vval before = std::exchange(ks_globals.session_array, array);
    vorn_hash_str_update_ind(&executor_globals.symbol_table, variable_name.data(), variable_name.size(), &array);
    // Released last, so that a destructor in the old variables already finds the new array in both
    // places.
    vval_release(&before);
}

void ks_drop_session_array() {
    vorn_hash_str_del_ind(&executor_globals.symbol_table, variable_name.data(), variable_name.size());
    vval before = std::exchange(ks_globals.session_array, vval{});
    vval_release(&before);
}

void ks_reset_session_array() {
    // Dropping first lets the old variables' destructors run before the empty array is bound, so
    // what they write to _SESSION doesn't end up in it.
    ks_drop_session_array();
    ks_bind_session_array(vorn_empty_array_value());
}

ks_first_names ks_names_of_first(uint32_t most) {
    ks_first_names names{};
    const vval* variables = ks_session_variables();
    if (!variables) return names;
    for (vorn_hash_bucket& variable : vorn_each(variables->arr)) {
        if (names.count == most) break;
        if (vval_follow(&variable.val)->is_undef()) continue;
        // The order counts: with a factor f, hashes 2 and 3 give 2f² + 3f, but 3 and 2 give 3f² +
        // 2f. Overflow just wraps.
        names.hash = (names.hash + variable.h) * kiv_secret_factor;
        ++names.count;
    }
    return names;
}

vorn_string* ks_encode_vars() {
    if (!ks_session_variables()) {
        kiv_warn("Cannot encode non-existent session");
        return nullptr;
    }
    if (!ks_globals.serializer) {
        kiv_warn("Unknown session.serialize_handler. Failed to encode session object");
        return nullptr;
    }
    // Asked before encoding, which may run script code that changes the array. An empty array
    // yields an empty text that is stored. Null from a filled one means that nothing could be
    // encoded, and write_session then leaves the old text in place.
    const bool is_empty = !ks_session_variables()->arr->count;
    vorn_string* text = apart_from_other_texts(ks_globals.serializer->encode);
    if (executor_globals.exception) vorn_string_release_maybe(std::exchange(text, nullptr));
    else if (!text && is_empty) return vorn_empty_string;
    return text;
}

// Whether the text was read; if not, whether it is damaged. Else an exception, a missing class or the depth of the
// stack were in the way.
static bool decode(const vorn_string* text, bool* is_damaged) {
    return apart_from_other_texts([=] {
        kiv_unserialize_data* state = kiv_var_unserialize_init(); // the decoder continues it
        const bool is_read = ks_globals.serializer->decode(text->bytes, text->len) == SUCCESS;
        *is_damaged = !is_read && !executor_globals.exception && !kiv_var_unserialize_may_succeed_later(state);
        // Comes before the test for an exception, so one that arises while the state is destroyed
        // counts as a failure too. The text isn't called damaged then, so its stored data
        // survives.
        kiv_var_unserialize_destroy(state);
        return is_read &&
               !executor_globals.exception; // objects that didn't wake up could be written without their data
    });
}

int ks_decode_vars(vorn_string* text, bool is_starting) {
    if (!ks_globals.serializer) {
        kiv_warn("Unknown session.serialize_handler. Failed to decode session object");
        return FAILURE;
    }
    // Copied because the session may be ended during decoding, which would release the id.
    vorn_string* id = is_starting && ks_globals.id ? vorn_string_copy(ks_globals.id) : nullptr;
    const auto remove_expired = [=] {
        if (id) ks_files_remove_expired(id);
    };
    bool is_read, is_damaged;
    // A fatal error leaves by a long jump past the lines below, so the same step is handed over to
    // run in that case.
    vorn_undo_if_fatal([&] { is_read = decode(text, &is_damaged); }, remove_expired);
    if (!is_read && !is_damaged) remove_expired();
    vorn_string_release_maybe(id);
    if (is_read) return SUCCESS;
    // Only a damaged text is deleted from the store. In the other cases a later request may be
    // able to read it, so the session is closed without a write.
    if (is_damaged) kiv_session_destroy();
    else ks_close_without_write();
    // Removes what was decoded before the failure, so the script goes on with an empty _SESSION.
    ks_reset_session_array();
    if (!executor_globals.exception)
        kiv_warn("Failed to decode session object. Session has been %s", is_damaged ? "destroyed" : "closed");
    return FAILURE;
}

// Tells whether the text, once decoded, is encoded to the same bytes again. If not,
// ks_open_and_read closes the session unwritten, so the stored text stays as it is. Call it only
// while no frame is current, because it leaves that pointer null.
bool ks_decode_own_text(const vorn_string* text) {
    if (!ks_globals.serializer) return false;
    const int reported = executor_globals.error_reporting;
    const auto report_again = [=] { executor_globals.error_reporting = reported; };
    bool is_own = false;
    executor_globals.error_reporting &= ~(E_WARNING | E_NOTICE);
    // An exception that is thrown while no frame is current would end the request before its page runs.
    vorn_execute_data outermost{};
    executor_globals.current_execute_data = &outermost;
    vorn_undo_if_fatal(
        [&] {
            bool is_damaged;
            if (!decode(text, &is_damaged)) return vorn_clear_exception();
            vorn_string* again = ks_encode_vars();
            // An empty text passes without a comparison.
            is_own = !text->len || (again && vorn_string_equals(again, text));
            vorn_string_release_maybe(again);
            vorn_clear_exception();
        },
        report_again);
    // The frame is a local, so the pointer must not outlive this call.
    executor_globals.current_execute_data = nullptr;
    report_again();
    return is_own;
}

vval* kiv_get_session_var(vorn_string* name) {
    const vval* variables = ks_session_variables();
    return variables ? vorn_hash_find(variables->arr, name) : nullptr;
}

vval* kiv_set_session_var(vorn_string* name, vval* value, kiv_unserialize_data**) {
    if (!writable_variables()) {
        // The value was handed over, so it is released even when there is no array to take it.
        vval_release(value);
        return nullptr;
    }
    // The old value is released last, as its destructor may take the array away.
    vval before{};
    if (const vval* old = kiv_get_session_var(name)) vval_copy(&before, old);
    vval* stored = vorn_hash_update(ks_session_variables()->arr, name, value);
    // A value that isn't counted has no destructor, so nothing can have moved the new element.
    if (!before.is_counted()) return stored;
    vval_release(&before);
    // Looked up again, since the destructor may have removed the element or replaced the array.
    // The result can be null.
    return kiv_get_session_var(name);
}

void kiv_add_session_var(vorn_string* name) {
    if (vorn_array* variables = writable_variables()) vorn_hash_add_empty_element(variables, name);
}

extern const ks_serializer ks_built_in_serializers[3] = {
    {"kiv_serialize", encode_whole, decode_whole},
    {"kiv", encode_each<names_before_bars>, decode_each<names_before_bars>},
    {"kiv_binary", encode_each<counted_names>, decode_each<counted_names>},
};

extern const vorn_function_entry ks_serializer_functions[] = {
    function<"session_decode($data)">(fn_session_decode),
    function<"session_encode()">(fn_session_encode),
    function_table_end,
};
