// The script functions that work the stack of output buffers.
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_output.h"

namespace {

constexpr const char* docref = "ref.outcontrol";

// Reads the name and level from the buffer itself, so it may be called only while that buffer
// still exists, which here means after an operation that failed to remove it.
void report_buffer(const char* action, const kiv_output_handler* buffer) {
    kiv_error_docref0(docref, E_NOTICE, "failed to %s buffer of %s (%d)", action, buffer->name->bytes, buffer->level);
}

// The active buffer, or null after a notice.
kiv_output_handler* require_buffer(const char* action, const char* purpose) {
    // The two wordings differ for some callers: "failed to delete and flush buffer. No buffer to
    // delete or flush".
    kiv_output_handler* buffer = kiv_output_get_active_handler();
    if (!buffer) kiv_error_docref0(docref, E_NOTICE, "failed to %s buffer. No buffer to %s", action, purpose);
    return buffer;
}

void fn_ob_start(vorn_execute_data* frame, vval* return_value) {
    vval* handler = nullptr;
    int64_t chunk_size = 0, flags = KIV_OUTPUT_HANDLER_STDFLAGS;
    if (!read_args(frame, OPTIONAL, handler, chunk_size, flags)) return;
    // Must come before the cast to size_t, which would turn -1 into the largest possible size.
    if (chunk_size < 0) chunk_size = 0;
    bool started = kiv_output_start_user(handler, static_cast<size_t>(chunk_size), static_cast<int>(flags)) == SUCCESS;
    if (!started) kiv_error_docref0(docref, E_NOTICE, "failed to create buffer");
    return_value->set_bool(started);
}

// ob_flush and ob_clean: the buffer stays.
template <int (*act)()> void empty_buffer(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    // The template argument picks the word for the notices, so cleaning is reported as "delete".
    const char* action = act == kiv_output_flush ? "flush" : "delete";
    return_value->set_false();
    // Fetched before acting, since the notice about a failure needs its name and level.
    kiv_output_handler* buffer = require_buffer(action, action);
    if (!buffer) return;
    if (act() == SUCCESS) return_value->set_true();
    else report_buffer(action, buffer);
}

void fn_ob_end_flush(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    // Without a buffer the && stops after the notice, and kiv_output_end is not called. If ending
    // fails, the script gets false and no notice from report_buffer.
    return_value->set_bool(require_buffer("delete and flush", "delete or flush") && kiv_output_end() == SUCCESS);
}

void fn_ob_end_clean(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    return_value->set_bool(require_buffer("delete", "delete") && kiv_output_discard() == SUCCESS);
}

// ob_get_flush and ob_get_clean: the contents come back even where the buffer stays.
template <int (*remove)()> void take_contents(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    return_value->set_false();
    // Only ob_get_flush complains about a missing buffer; ob_get_clean quietly returns false.
    kiv_output_handler* buffer = remove == kiv_output_end ? require_buffer("delete and flush", "delete or flush")
                                                          : kiv_output_get_active_handler();
    if (!buffer) return;
    // The contents have to be fetched first, because a successful removal takes the buffer away.
    // They replace the false set above, and a failed removal adds a notice without changing them
    // back.
    kiv_output_get_contents(return_value);
    if (remove() != SUCCESS) report_buffer("delete", buffer);
}

// The getter writes straight into the return value, so false has to be set after a failure, not
// before the call.
template <int (*get)(vval*)> void buffer_query(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    if (get(return_value) != SUCCESS) return_value->set_false();
}

void fn_ob_get_level(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    return_value->set_long(kiv_output_get_level());
}

// The target is initialised here without releasing what it held, so callers pass a fresh value.
// The name gets a reference of its own, as the array can outlive the buffer.
void describe(vval* array, const kiv_output_handler* buffer) {
    array_init(array);
    add_assoc_str(array, "name", vorn_string_copy(buffer->name));
    add_assoc_long(array, "type", buffer->flags & KIV_OUTPUT_HANDLER_TYPE);
    add_assoc_long(array, "flags", buffer->flags & ~KIV_OUTPUT_HANDLER_INHERITED);
    add_assoc_long(array, "level", buffer->level);
    add_assoc_long(array, "chunk_size", static_cast<int64_t>(buffer->chunk_size));
    // The size is the room allocated, the used figure how much of it is filled.
    add_assoc_long(array, "buffer_size", static_cast<int64_t>(buffer->buffer.size));
    add_assoc_long(array, "buffer_used", static_cast<int64_t>(buffer->buffer.used));
}

// Every buffer, from the one nearest to the server.
template <class Add> void for_each_buffer(Add add) {
    // The count is read once and the stack is indexed directly, so "add" must not start or end a
    // buffer.
    int count = kiv_output_get_level();
    for (int level = 0; level < count; ++level)
        add(static_cast<kiv_output_handler**>(vorn_stack_base(&output_globals.handlers))[level]);
}

void fn_ob_get_status(vorn_execute_data* frame, vval* return_value) {
    bool full_status = false;
    if (!read_args(frame, OPTIONAL, full_status)) return;
    const kiv_output_handler* active = kiv_output_get_active_handler();
    // There are two shapes of result: by default the fields of the active buffer alone, with
    // full_status a list holding one such array per buffer. Without any buffer both give an empty
    // array.
    if (active && !full_status) return describe(return_value, active);
    array_init(return_value);
    for_each_buffer([return_value](const kiv_output_handler* buffer) {
        vval status;
        describe(&status, buffer);
        // The status array is handed over to the list, so it is not released here.
        add_next_index_vval(return_value, &status);
    });
}

void fn_ob_list_handlers(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    for_each_buffer([return_value](const kiv_output_handler* buffer) {
        // The list takes its own reference to the name, which must stay valid after the buffer has
        // ended.
        add_next_index_str(return_value, vorn_string_copy(buffer->name));
    });
}

void fn_ob_implicit_flush(vorn_execute_data* frame, vval*) {
    // A call without an argument therefore turns implicit flushing on.
    int64_t flag = 1;
    if (!read_args(frame, OPTIONAL, flag)) return;
    kiv_output_set_implicit_flush(static_cast<int>(flag));
}

} // namespace

// The templates compare their argument with one function and treat any other as the second case:
// empty_buffer knows flush and clean, take_contents end and discard. Another function here would
// get the wrong wording in its notices.
extern const vorn_function_entry kiv_functions_output[] = {
    function<"ob_start($user_function=, $chunk_size=, $flags=)">(fn_ob_start),
    function<"ob_flush()">(empty_buffer<kiv_output_flush>),
    function<"ob_clean()">(empty_buffer<kiv_output_clean>),
    function<"ob_end_flush()">(fn_ob_end_flush),
    function<"ob_end_clean()">(fn_ob_end_clean),
    function<"ob_get_flush()">(take_contents<kiv_output_end>),
    function<"ob_get_clean()">(take_contents<kiv_output_discard>),
    function<"ob_get_contents()">(buffer_query<kiv_output_get_contents>),
    function<"ob_get_length()">(buffer_query<kiv_output_get_length>),
    function<"ob_get_level()">(fn_ob_get_level),
    function<"ob_get_status($full_status=)">(fn_ob_get_status),
    function<"ob_list_handlers()">(fn_ob_list_handlers),
    function<"ob_implicit_flush($flag=)">(fn_ob_implicit_flush),
    function_table_end,
};
