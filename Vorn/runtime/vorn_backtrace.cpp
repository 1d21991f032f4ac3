// The chain of calls that led here, as an array or as text.
#include <algorithm>
#include <climits>

#include "Vorn/objects/vorn_generators.h"
#include "Vorn/vm/call.h"
#include "core.h"
#include "vorn.h"
#include "vorn_api.h"
#include "vorn_builtin_functions.h"

namespace {

// A frame may have no function at all, so this is tested before its kind is asked. The code below
// reads opline and op_array only of frames that pass this test.
bool runs_user_code(const Frame* frame) { return frame->func && frame->func->is_user_code(); }

// Is the frame in the middle of an instruction that calls?
bool is_calling(const Frame* frame) {
    // Reads the current instruction, so the frame must be one that runs user code.
    switch (frame->opline->opcode) {
    case VORN_DO_FCALL:
    case VORN_DO_ICALL:
    case VORN_DO_UCALL:
    case VORN_DO_FCALL_BY_NAME:
    case VORN_INCLUDE_OR_EVAL: return true;
    default: return false;
    }
}

// While an exception is being handled, the current instruction is the one for handling it, and its
// line says nothing about the source. The instruction before it is used then, or the last line of
// the function if none is recorded.
uint32_t line_of(const Frame* frame) {
    if (frame->opline->opcode != VORN_HANDLE_EXCEPTION) return frame->opline->lineno;
    const vorn_op* before = executor_globals.instruction_before_exception;
    return before ? before->lineno : frame->func->op_array.line_end;
}

vorn_string* class_name_of(const vorn_object* object) { // the string is the caller's
    // The standard name is the class's own string, so a holder is added. What a handler returns is
    // passed on as it is.
    if (object->handlers->get_class_name == vorn_std_get_class_name) return vorn_string_copy(object->ce->name);
    return object->handlers->get_class_name(object);
}

// What stands for code that isn't a function.
vorn_known_string pseudo_function(const Frame* caller) {
    // Code without a name was brought in by the caller's current instruction, and that instruction
    // tells how. A caller that isn't user code, or is doing something else, gives no answer.
    if (!runs_user_code(caller) || caller->opline->opcode != VORN_INCLUDE_OR_EVAL) return VORN_STR_UNKNOWN;
    switch (caller->opline->extended_value) {
    case INCLUDE_EVAL: return VORN_STR_EVAL;
    case INCLUDE_INCLUDE: return VORN_STR_INCLUDE;
    case INCLUDE_INCLUDE_ONCE: return VORN_STR_INCLUDE_ONCE;
    case INCLUDE_REQUIRE: return VORN_STR_REQUIRE;
    case INCLUDE_REQUIRE_ONCE: return VORN_STR_REQUIRE_ONCE;
    default: return VORN_STR_UNKNOWN;
    }
}

struct backtrace_entry {
    // Borrowed, like function, object and included: whoever keeps one beyond the walk must add a
    // holder.
    vorn_string* file; // of the call; null: not known
    uint32_t line;
    vorn_string* function;
    vorn_string* class_name; // owned; null outside classes
    vorn_object* object;
    bool is_function;      // else included code and the like
    bool has_args;         // eval code has none
    vorn_string* included; // the file that include was given
};

// Walks over the calls, innermost first.
struct backtrace {
    Frame* call = nullptr;   // what is described next
    Frame* caller = nullptr; // null: the end
    // The file in which the step described just before took place. Going outwards, that is the
    // file which the next include brought in.
    vorn_string* file_before = nullptr;

    // Finds the first call to describe. Say that g calls f and f calls debug_backtrace: the first
    // step puts debug_backtrace in call and f in caller, and skip_last moves on to f and g, so the
    // list starts with f called from g.
    explicit backtrace(bool skip_last) {
        caller = executor_globals.current_execute_data;
        if (!caller) return;
        auto step = [this] {
            call = caller;
            caller = caller->prev_execute_data;
        };
        // A native function on top is the one that asked; stepping makes the user code that called
        // it the caller.
        if (!runs_user_code(caller)) step();
        if (!caller) return;
        // With an object being created by the caller, the frame on top is passed over even when
        // skip_last isn't set.
        if (skip_last || (runs_user_code(caller) && caller->opline->opcode == VORN_NEW)) step();
        // Nothing was stepped over, so the current user code is itself the first call to be
        // described.
        if (!call) step();
    }

    // The nearest user code that called, as long as no native function stands between.
    void locate(const Frame* frame, backtrace_entry* entry, bool through_trampolines) {
        for (; frame; frame = frame->prev_execute_data) {
            if (runs_user_code(frame)) {
                entry->file = frame->func->op_array.filename;
                entry->line = line_of(frame);
                return;
            }
            // A native function ends the search and the entry stays without a file. Frames without
            // a function are passed over, and trampolines are too if the caller wants that.
            if (frame->func && !(through_trampolines && frame->func->has(VORN_FN_TRAMPOLINE))) return;
        }
    }

    // Describes one call and moves outwards. It must not be called once caller is null. The
    // entry's class name has to be released or handed on by whoever receives it.
    backtrace_entry next(bool through_trampolines) {
        // A running generator has a placeholder in the chain, which must be exchanged for the real
        // frame before prev_execute_data is followed.
        caller = vorn_generator_check_placeholder_frame(caller);
        // A native function that the engine called, not the script, is passed over.
        Frame *place = caller, *before = caller->prev_execute_data;
        // If the user code before it isn't at a calling instruction, the script didn't call this
        // native function itself. The place of the call is then that user code, and the native
        // frame gets no entry.
        if (!runs_user_code(caller) && before && runs_user_code(before) && !is_calling(before)) place = before;

        backtrace_entry entry{};
        locate(place, &entry, through_trampolines);

        const vorn_function* function = call ? call->func : nullptr;
        // Included files, eval code and the main script have no name and are described in the
        // other branch.
        if (function && function->common.name) {
            vorn_class_entry* scope = function->common.scope;
            entry.is_function = true;
            entry.has_args = function->type != VORN_EVAL_CODE;
            entry.object = call->this_object();
            // A method from a trait may have been given another name, so the name is looked up in
            // the object's class, or in the scope for static calls.
            entry.function = scope && scope->trait_aliases
                                 ? vorn_resolve_method_name(entry.object ? entry.object->ce : scope, call->func)
                                 : function->common.name;
            // The class that declares the method, not that of the object, which may be a child.
            if (scope) entry.class_name = vorn_string_copy(scope->name);
            else if (entry.object) entry.class_name = class_name_of(entry.object);
        } else {
            vorn_known_string which = pseudo_function(caller);
            entry.function = vorn_known(which);
            // If a.php includes b.php and b.php calls f, the entry for f leaves b.php in
            // file_before. The next entry is the include at its line in a.php, and b.php is what
            // it was given.
            if (which != VORN_STR_UNKNOWN && which != VORN_STR_EVAL) entry.included = file_before;
        }
        // When the place is native, the file that was found belongs to a frame further out and
        // would be wrong for an include.
        file_before = runs_user_code(place) ? entry.file : nullptr;
        // Going on from place and not from caller is what drops the passed-over native frame.
        call = place;
        caller = place->prev_execute_data;
        return entry;
    }
};

void add_string(vorn_array* array, vorn_known_string key, vorn_string* text) { // takes a holder
    vval value = vorn_string_value(text);
    // Added as new, without a search for an older element, so each key may be put into an array
    // only once.
    vorn_hash_add_new(array, vorn_known(key), &value);
}

vval one_element(vorn_string* text) {
    vval list;
    array_init(&list, 1);
    // The list takes over a holder and the file name is only borrowed, hence the copy.
    add_next_index_str(&list, vorn_string_copy(text));
    return list;
}

} // namespace

// Finds where the argument with this number, counted from 0, lies now. Values passed beyond the
// declared parameters are kept apart: with two parameters, argument 2 is extra argument 0. The
// result can be null when the variables are in a symbol table and the name is gone from it.
vval* vorn_passed_argument(vorn_execute_data* frame, uint32_t n) {
    if (!runs_user_code(frame) || frame->func->has(VORN_FN_TRAMPOLINE)) return frame->cv(n);
    const vorn_op_array& code = frame->func->op_array;
    if (n >= code.arg_count) return vm_extra_arg(frame, n - code.arg_count);
    return frame->has(FRAME_HAS_SYMBOL_TABLE) ? vorn_hash_find_ind(frame->symbol_table, code.cv_names[n])
                                              : frame->cv(n);
}

extern "C" {

void vorn_collect_call_args(vorn_execute_data* frame, vval* result) {
    // Counts what was passed, not what is declared, so defaults that were filled in don't show up.
    uint32_t count = frame->num_args();
    if (!count) return result->set_empty_array();
    array_init(result, count);
    vorn_hash_real_init_packed(result->arr);
    for (uint32_t n = 0; n < count; ++n) {
        vval copy, *argument = vorn_passed_argument(frame, n);
        // An argument that was unset still gets an element, so the others keep their positions.
        if (!argument || argument->is_undef()) copy.set_null();
        else vval_copy(&copy, argument);
        vorn_hash_next_index_insert_new(result->arr, &copy);
    }
}

void vorn_fetch_debug_backtrace(vval* result, int skip_last, int options, int limit) {
    array_init(result);
    backtrace trace(skip_last > 0);
    // A limit of 0 means all calls, and a negative one ends the loop before the first.
    for (int n = 0; trace.caller && (limit == 0 || n < limit); ++n) {
        // Must be read before next() moves on, as the arguments are fetched from this frame
        // further down.
        Frame* call = trace.call;
        backtrace_entry entry = trace.next(true);
        vval element, args;
        array_init(&element);
        vorn_array* array = element.arr;
        // File and line come together or not at all; calls from native code have neither.
        if (entry.file) {
            vval line = vorn_long_value(entry.line);
            add_string(array, VORN_STR_FILE, vorn_string_copy(entry.file));
            vorn_hash_add_new(array, vorn_known(VORN_STR_LINE), &line);
        }
        // An include shows its file as its only argument. Such an entry has has_args unset, so the
        // key isn't added twice.
        if (entry.included) {
            args = one_element(entry.included);
            vorn_hash_add_new(array, vorn_known(VORN_STR_ARGS), &args);
        }
        add_string(array, VORN_STR_FUNCTION, vorn_string_copy(entry.function));
        // The entry's holder goes to the array without a copy. Later lines only ask whether there
        // was a class.
        if (entry.class_name) add_string(array, VORN_STR_CLASS, entry.class_name);
        if (entry.object && options & DEBUG_BACKTRACE_PROVIDE_OBJECT) {
            // The array needs its own holder, since the entry merely borrows the object from the
            // frame.
            ++entry.object->gc.refcount;
            vval object = vorn_object_value(entry.object);
            vorn_hash_add_new(array, vorn_known(VORN_STR_OBJECT), &object);
        }
        if (entry.class_name)
            add_string(array, VORN_STR_TYPE,
                       vorn_known(entry.object ? VORN_STR_OBJECT_OPERATOR : VORN_STR_DOUBLE_COLON));
        if (entry.has_args && !(options & DEBUG_BACKTRACE_IGNORE_ARGS)) {
            vorn_collect_call_args(call, &args);
            vorn_hash_add_new(array, vorn_known(VORN_STR_ARGS), &args);
        }
        vorn_hash_next_index_insert_new(result->arr, &element);
    }
}

void vorn_print_backtrace_args(vorn_array* arguments) {
    bool first = true;
    for (vorn_hash_bucket& argument : vorn_each(arguments)) {
        // The exchange is true only the first time, so separators stand between the arguments and
        // not before them.
        if (!std::exchange(first, false)) vorn_write_text(", ");
        vorn_print_flat_vval_r(&argument.val);
    }
}
}

void fn_debug_backtrace(vorn_execute_data* frame, vval* return_value) {
    int64_t options = DEBUG_BACKTRACE_PROVIDE_OBJECT, limit = 0;
    if (!read_args(frame, OPTIONAL, options, limit)) return;
    // The limit is narrowed to int, and a plain cast could change its meaning: 4294967296 would
    // turn into 0, which is no limit. Clamped, it becomes INT_MAX, and every negative number
    // becomes -1.
    int entries = static_cast<int>(std::clamp<int64_t>(limit, -1, INT_MAX));
    // Skipping one leaves this function itself out of the list.
    vorn_fetch_debug_backtrace(return_value, 1, static_cast<int>(options), entries);
}

void fn_debug_print_backtrace(vorn_execute_data* frame, vval*) {
    int64_t options = 0, limit = 0;
    if (!read_args(frame, OPTIONAL, options, limit)) return;
    backtrace trace(true);
    for (int64_t n = 0; trace.caller && (limit == 0 || n < limit); ++n) {
        Frame* call = trace.call;
        // With false, a trampoline ends the search for a file like any native function, so such a
        // call is printed without a place.
        backtrace_entry entry = trace.next(false);
        vorn_printf("#%-2d ", static_cast<int>(n));
        if (entry.class_name) {
            vorn_printf("%s%s", entry.class_name->bytes, entry.object ? "->" : "::");
            // Here no array takes over the name, so it is released once it is printed.
            vorn_string_release(entry.class_name);
        }
        vorn_printf("%s(", entry.function->bytes);
        vval args;
        // Stays undefined when there is nothing to print, so that the test and the release below
        // work for each case.
        args.set_undef();
        if (entry.included) args = one_element(entry.included);
        else if (entry.has_args && !(options & DEBUG_BACKTRACE_IGNORE_ARGS)) vorn_collect_call_args(call, &args);
        if (args.is_array()) vorn_print_backtrace_args(args.arr);
        vval_release(&args);
        if (entry.file) vorn_printf(") called at [%s:%d]\n", entry.file->bytes, static_cast<int>(entry.line));
        else vorn_write_text(")\n");
    }
}
