// The methods of throwables, and their text with its trace, as users see it for every uncaught one.
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_list.h"
#include "throwable.h"

namespace {

using Frame = vorn_execute_data;

// Whatever is written ends in ", ", because append_arguments later drops the last two bytes; a new
// case has to keep to that. A tag without a case writes nothing.
void append_argument(smart_str* out, const vval* argument) {
    argument = vval_deref(argument);
    switch (argument->tag) {
    case VVAL_NULL: return smart_str_append(out, "NULL, ");
    case VVAL_FALSE: return smart_str_append(out, "false, ");
    case VVAL_TRUE: return smart_str_append(out, "true, ");
    case VVAL_LONG: return smart_str_append_printf(out, "%ld, ", argument->num);
    case VVAL_DOUBLE:
        return smart_str_append_printf(out, "%.*G, ", static_cast<int>(executor_globals.precision), argument->dbl);
    case VVAL_STRING: {
        // This counts bytes before escaping, not characters. A string of 15 bytes is shown whole;
        // one of 16 shows its first 15, then three dots inside the quotes.
        constexpr size_t shown = 15;
        const vorn_string* text = argument->str;
        smart_str_append(out, '\'');
        smart_str_append_escaped(out, text->bytes, text->len < shown ? text->len : shown);
        return smart_str_append(out, text->len <= shown ? "', " : "...', ");
    }
    case VVAL_ARRAY: return smart_str_append(out, "Array, ");
    case VVAL_OBJECT: {
        // The handler hands over a name that has to be released here, once it is printed.
        vorn_string* name = argument->obj->handlers->get_class_name(argument->obj);
        smart_str_append_printf(out, "Object(%s), ", name->bytes);
        return vorn_string_release(name);
    }
    case VVAL_RESOURCE: return smart_str_append_printf(out, "Resource id #%d, ", argument->res->handle);
    default: return;
    }
}

void append_arguments(smart_str* out, vorn_array* frame) {
    const vval* arguments = vorn_hash_find(frame, vorn_known(VORN_STR_ARGS));
    if (!arguments) return;
    if (!arguments->is_array()) return vorn_error(E_WARNING, "args element is no array");
    // The buffer exists by now, since append_frame has written "(" to it. Comparing lengths keeps
    // that bracket when no argument is written: 1 and 'a' give "1, 'a', " and lose two bytes,
    // while an empty list loses none and ends as "()".
    size_t before = out->s->len;
    for (const vorn_hash_bucket& argument : vorn_each(arguments->arr)) append_argument(out, &argument.val);
    if (out->s->len > before) out->s->len -= 2; // the last ", "
}

void append_place(smart_str* out, vorn_array* frame) {
    const vval* file = vorn_hash_find(frame, vorn_known(VORN_STR_FILE));
    if (!file) return smart_str_append(out, "[internal function]: ");
    if (!file->is_string()) {
        vorn_error(E_WARNING, "Function name is no string");
        return smart_str_append(out, "[unknown function]");
    }
    const vval* line = vorn_hash_find(frame, vorn_known(VORN_STR_LINE));
    if (line && !line->is_long()) {
        vorn_error(E_WARNING, "Line is no long");
        // A line of the wrong type is treated like a missing one and shown as 0, as in "/a.php(0):
        // ".
        line = nullptr;
    }
    smart_str_append_printf(out, "%s(%ld): ", file->str->bytes, line ? line->num : 0);
}

// Writes one line of the trace: number, place, then class, type and function as far as the frame
// has them, then the arguments. A method call may read "#0 /a.php(3): Foo->bar('x', 1)". The trace
// can come from stored data, so a part of the wrong type gives a warning and a placeholder, and
// the line is still finished.
void append_frame(smart_str* out, vorn_array* frame, uint32_t number) {
    smart_str_append_printf(out, "#%u ", number);
    append_place(out, frame);
    for (vorn_known_string key : {VORN_STR_CLASS, VORN_STR_TYPE, VORN_STR_FUNCTION}) {
        const vval* part = vorn_hash_find(frame, vorn_known(key));
        if (!part) continue;
        if (part->is_string()) {
            smart_str_append(out, part->str->bytes); // without what follows a NUL, as in names of anonymous classes
        } else {
            vorn_error(E_WARNING, "Value for %s is no string", vorn_known(key)->bytes);
            smart_str_append(out, "[unknown]");
        }
    }
    smart_str_append(out, '(');
    append_arguments(out, frame);
    smart_str_append(out, ")\n");
}

// Only frames that are arrays take a number, so the numbers run without gaps even when a bad
// element is passed over; the warning names the element's own key instead. The closing {main} gets
// the next number: two good frames are #0 and #1, then comes "#2 {main}".
vorn_string* trace_text(vorn_array* trace) {
    smart_str out{};
    uint32_t number = 0;
    for (const vorn_hash_bucket& frame : vorn_each(trace)) {
        if (frame.val.is_array()) append_frame(&out, frame.val.arr, number++);
        else vorn_error(E_WARNING, "Expected array for frame %lu", frame.h);
    }
    smart_str_append_printf(&out, "#%u {main}", number);
    return smart_str_extract(&out);
}

// Null when a script has put something else in the trace's place.
vorn_string* trace_text_of(vorn_object* exception) {
    vval trace; // held: warnings may run script code
    vval_copy(&trace, throwable_value(exception, THROWABLE_TRACE));
    vorn_string* text = trace.is_array() ? trace_text(trace.arr) : nullptr;
    vval_release(&trace);
    return text;
}

// Null with a notice, or what __get says, where a script has unset the property. The value gets a holder.
void read_property(vval* out, vorn_object* exception, vorn_known_string name) {
    vval object, made;
    object.set_object(exception);
    // This stays undefined unless the read has to make a value, for example through __get. Then it
    // owns that value, and so is released only after the result has its own hold.
    made.set_undef();
    // The scope is Exception or Error, not the object's class: some of these properties are
    // private to the root class and could not be reached from a subclass.
    vval* found = vorn_read_property_ex(vorn_get_exception_base(&object), &object, vorn_known(name), false, &made);
    vval_copy_deref(out, found);
    vval_release(&made);
}

// Subclasses can store any type in protected properties, so the value is converted here. The
// caller owns the string.
vorn_string* read_string(vorn_object* exception, vorn_known_string name) {
    vval value;
    read_property(&value, exception, name);
    vorn_string* text = vval_get_string(&value);
    vval_release(&value);
    return text;
}

int64_t read_long(vorn_object* exception, vorn_known_string name) {
    vval value;
    read_property(&value, exception, name);
    int64_t number = vval_get_long(&value);
    vval_release(&value);
    return number;
}

// Builds the text for one exception without its previous ones; chain_text joins these. Message,
// file and line are read as properties, so the read may run script code, and the trace text is
// taken last.
vorn_string* describe(vorn_object* exception) {
    vorn_string* message = read_string(exception, VORN_STR_MESSAGE);
    vorn_string* file = read_string(exception, VORN_STR_FILE);
    int64_t line = read_long(exception, VORN_STR_LINE);
    vorn_string* trace = trace_text_of(exception);

    bool incomplete = (exception->ce == vorn_ce_type_error || exception->ce == vorn_ce_argument_count_error) &&
                      std::strstr(message->bytes, ", called in ");
    vorn_string* text = vorn_strpprintf(0, "%s%s%s%s in %s:%ld\nStack trace:\n%s", exception->ce->name->bytes,
                                        message->len ? ": " : "", message->bytes, incomplete ? " and defined" : "",
                                        file->bytes, line, trace && trace->len ? trace->bytes : "#0 {main}\n");
    vorn_string_release_maybe(trace);
    vorn_string_release(file);
    vorn_string_release(message);
    return text;
}

// The first exception of the chain comes first, which is the last one that `exception` leads to.
vorn_string* chain_text(vorn_object* exception) {
    vval texts, links; // the links by handle: script code may cut the chain while it is described, or tie a ring
    texts.set_new_array(vorn_new_array());
    links.set_new_array(vorn_new_array());
    for (vorn_object* e = exception; e; e = throwable_previous(e)) {
        vval link, text;
        link.set_object(e);
        // Adding fails when the handle is there already, which means that the chain has come round
        // to an exception described before; the loop ends there.
        if (!vorn_hash_index_add(links.arr, e->handle, &link)) break;
        // The array owns this hold. It keeps the exception alive while script code runs, and so
        // its handle can't pass to a new object and look like a repeat.
        vval_hold(&link);
        text.set_string(describe(e));
        vorn_hash_next_index_insert(texts.arr, &text);
    }
    vval_release(&links);

    smart_str out{};
    // The texts were gathered from the outermost exception inwards and are written backwards. If A
    // has B as its previous one, the result is B's text, "Next ", then A's text; index 0 is the
    // last and gets no separator.
    for (uint32_t i = texts.arr->used; i-- > 0;) {
        smart_str_append(&out, texts.arr->data[i].val.str);
        if (i) smart_str_append(&out, "\n\nNext ");
    }
    vval_release(&texts);
    return smart_str_extract(&out);
}

// The class to name in a complaint about the constructor's arguments.
const char* constructed_class(Frame* frame, const vorn_class_entry* otherwise) {
    if (vorn_object* object = frame->this_object()) return object->ce->name->bytes;
    return (frame->This.ce ? frame->This.ce : otherwise)->name->bytes;
}

// Shared by both constructors. What is left out keeps the default that a subclass may have
// declared: with $code = 5 in the class, an omitted code, or an explicit 0, leaves 5. An empty
// message is not null and does replace the default.
void set_when_given(vorn_object* exception, vorn_string* message, int64_t code, vorn_object* previous) {
    if (message) throwable_set_string(exception, THROWABLE_MESSAGE, vorn_string_copy(message));
    if (code) throwable_set_long(exception, THROWABLE_CODE, code);
    if (previous) {
        vval link = vorn_object_value(previous);
        // The argument belongs to the caller, while throwable_set takes over what it is given, so
        // the link needs its own hold.
        vval_hold(&link);
        throwable_set(exception, THROWABLE_PREVIOUS, &link);
    }
}

void construct(Frame* frame, vval*) {
    vorn_string* message = nullptr;
    int64_t code = 0;
    vorn_object* previous = nullptr;
    vorn_object* exception = frame->this_object();
    // A call without an object and arguments that don't fit end in the same Error, which shows the
    // whole signature; no property has been touched by then.
    if (!exception ||
        !read_args_quietly(frame, OPTIONAL, message, code, or_null(of_class(previous, vorn_ce_throwable))))
        return vorn_throw_error(
            nullptr, "Wrong parameters for %s([string $message [, long $code [, Throwable $previous = NULL]]])",
            constructed_class(frame, vorn_ce_exception));
    set_when_given(exception, message, code, previous);
}

void construct_error_exception(Frame* frame, vval*) {
    vorn_string *message = nullptr, *filename = nullptr;
    int64_t code = 0, severity = E_ERROR, line = 0;
    vorn_object* previous = nullptr;
    vorn_object* exception = frame->this_object();
    if (!exception || !read_args_quietly(frame, OPTIONAL, message, code, severity, filename, line,
                                         or_null(of_class(previous, vorn_ce_throwable))))
        return vorn_throw_error(nullptr,
                                "Wrong parameters for %s([string $message [, long $code, [ long $severity, "
                                "[ string $filename, [ long $lineno  [, Throwable $previous = NULL]]]]]])",
                                constructed_class(frame, vorn_ce_error_exception));
    set_when_given(exception, message, code, previous);
    // Unlike message and code, the severity is written even when it was not passed, and is then
    // E_ERROR.
    vorn_update_property_long(vorn_ce_exception, &frame->This, "severity", severity);
    // The line counts only together with a file name. A file name alone sets the line to 0,
    // because the line where the object was made would not belong to that file.
    if (filename) {
        throwable_set_string(exception, THROWABLE_FILE, vorn_string_copy(filename));
        throwable_set_long(exception, THROWABLE_LINE, line);
    }
}

void refuse_clone(Frame*, vval*) { vorn_throw_exception(nullptr, "Cannot clone object using __clone()", 0); }

// Stored data may hold anything: what has the wrong type goes.
void wakeup(Frame* frame, vval*) {
    vorn_object* exception = frame->this_object();
    // The root class is the scope, because "string", "trace" and "previous" are private to it.
    auto unset = [&](std::string_view name) {
        vorn_unset_property(vorn_get_exception_base(&frame->This), &frame->This, name.data(), name.size());
    };
    struct {
        throwable_property property;
        vorn_tag type;
        std::string_view name;
    } constexpr typed[] = {
        {THROWABLE_MESSAGE, VVAL_STRING, "message"}, {THROWABLE_STRING, VVAL_STRING, "string"},
        {THROWABLE_CODE, VVAL_LONG, "code"},         {THROWABLE_FILE, VVAL_STRING, "file"},
        {THROWABLE_LINE, VVAL_LONG, "line"},         {THROWABLE_TRACE, VVAL_ARRAY, "trace"},
    };
    for (const auto& [property, type, name] : typed) {
        const vval* value = throwable_value(exception, property);
        // Null is allowed, as it is the declared default of file, line and trace. A code stored as
        // "12" is a string and is unset, not converted.
        if (!value->is_null() && value->tag != type) unset(name);
    }
    const vval* previous = throwable_value(exception, THROWABLE_PREVIOUS);
    // Drops a value that can't be followed as an exception, and an exception that names itself.
    // Longer rings pass here; chain_text and first_of_chain stop at those themselves.
    if (!previous->is_null() && (!throwable_previous(exception) || previous->obj == exception)) unset("previous");
}

// One getter for each property name, fixed at compile time. If the call has arguments, read_args
// fails and the result is left alone.
template <vorn_known_string Name> void get(Frame* frame, vval* result) {
    if (read_args(frame)) read_property(result, frame->This.obj, Name);
}

void get_previous(Frame* frame, vval* result) {
    if (read_args(frame)) vval_copy(result, throwable_value(frame->This.obj, THROWABLE_PREVIOUS));
}

void get_trace_as_string(Frame* frame, vval* result) {
    if (!read_args(frame)) return;
    // False tells the script that the trace is no array; an empty trace still gives "#0 {main}".
    if (vorn_string* text = trace_text_of(frame->This.obj)) result->set_string(text);
    else result->set_false();
}

void to_string(Frame* frame, vval* result) {
    if (!read_args(frame)) return;
    vorn_string* text = chain_text(frame->This.obj);
    // The text gets two owners, the property and the result. The property is where report_uncaught
    // looks for the text later.
    throwable_set_string(frame->This.obj, THROWABLE_STRING, vorn_string_copy(text));
    result->set_string(text);
}

// Final, so a getter on a subclass still answers from the property, as describe does.
constexpr uint32_t getter = VORN_FN_PUBLIC | VORN_FN_FINAL;

} // namespace

// Exception and Error are both registered with this table. The constructor, __wakeup and
// __toString are not final, so subclasses may replace them; make_text therefore can't count on
// to_string having run.
const vorn_function_entry vorn_throwable_methods[] = {
    function<"__clone()">(refuse_clone, VORN_FN_PRIVATE | VORN_FN_FINAL),
    function<"__construct($message=, $code=, $previous=)">(construct),
    function<"__wakeup()">(wakeup),
    function<"getMessage()">(get<VORN_STR_MESSAGE>, getter),
    function<"getCode()">(get<VORN_STR_CODE>, getter),
    function<"getFile()">(get<VORN_STR_FILE>, getter),
    function<"getLine()">(get<VORN_STR_LINE>, getter),
    function<"getTrace()">(get<VORN_STR_TRACE>, getter),
    function<"getPrevious()">(get_previous, getter),
    function<"getTraceAsString()">(get_trace_as_string, getter),
    function<"__toString()">(to_string),
    function_table_end,
};

// Only what differs from Exception is listed; the other methods are inherited from it.
const vorn_function_entry vorn_error_exception_methods[] = {
    function<"__construct($message=, $code=, $severity=, $filename=, $lineno=, $previous=)">(construct_error_exception),
    function<"getSeverity()">(get<VORN_STR_SEVERITY>, getter),
    function_table_end,
};
