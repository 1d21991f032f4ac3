#include "vorn_generators.h"

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/call.h"
#include "vorn_exceptions.h"

extern "C" {
vorn_class_entry* vorn_ce_generator;
vorn_class_entry* vorn_ce_ClosedGeneratorException;
}

namespace {

vorn_object_handlers generator_object_handlers;

vorn_generator* as_generator(vorn_object* object) { return reinterpret_cast<vorn_generator*>(object); }
vorn_generator* this_generator(Frame* frame) { return as_generator(frame->This.obj); }

void release(vorn_generator* generator) {
    if (generator) vorn_release(&generator->std.gc);
}

void clear(vval* value) {
    vval old = *value;
    value->set_undef();
    vval_release(&old);
}

uint32_t last_executed(const Frame* frame) {
    return static_cast<uint32_t>(frame->opline - frame->func->op_array.opcodes) - 1;
}

// ---- entering a generator's frame ----

// Makes the frame the current one, as if whoever runs now had called it. When `asked` delegates to it, a placeholder in
// between stands for all that wait. Gives the frame to go back to.
Frame* enter(vorn_generator* generator, vorn_generator* asked) {
    Frame *caller = executor_globals.current_execute_data, *frame = generator->execute_data;
    frame->prev_execute_data = generator == asked ? caller : &asked->execute_fake;
    asked->execute_fake.prev_execute_data = caller;
    executor_globals.current_execute_data = frame;
    return caller;
}

// An exception comes out of the suspended yield: a new one, or the pending one.
template <class Raise> void throw_at_yield(vorn_generator* generator, vorn_generator* asked, Raise raise) {
    clear(&generator->values); // whatever is left of them, the exception comes first
    Frame *frame = generator->execute_data, *caller = enter(generator, asked);
    --frame->opline;
    raise(frame);
    if (frame->opline->opcode != VORN_HANDLE_EXCEPTION) ++frame->opline;
    executor_globals.current_execute_data = caller;
}

// ---- delegation ----

// Both give back a holder of the one that was there.
vorn_generator* replace_root(vorn_generator* generator, vorn_generator* root) {
    if (root == generator) root = nullptr;
    if (root) ++root->std.gc.refcount;
    return std::exchange(generator->node.root, root);
}
vorn_generator* stop_delegating(vorn_generator* generator) {
    vorn_generator* parent = std::exchange(generator->node.parent, nullptr);
    if (parent && parent->node.child == generator) parent->node.child = nullptr;
    return parent;
}
// A generator ends, and with it those that only it kept waiting: the innermost first.
void leave_tree(vorn_generator* generator) {
    release(replace_root(generator, nullptr));
    vorn_generator* at = generator;
    while (at->node.parent && at->node.parent->std.gc.refcount == 1) {
        at->node.parent->node.child = at;
        at = at->node.parent;
    }
    if (at == generator) return release(stop_delegating(generator));
    while (at != generator) {
        at = at->node.child;
        release(stop_delegating(at));
    }
}

// The return value of one that has ended becomes that of the `yield from` that waited for it. Gives the old value.
vval receive_return_value(vorn_generator* generator, const vorn_generator* ended) {
    Frame* frame = generator->execute_data;
    const vorn_op* yield_from = frame->opline - 1;
    if (yield_from->result_type != OPERAND_UNUSED) vval_copy(frame->slot(yield_from->result), &ended->retval);
    vval old = generator->value;
    vval_copy(&generator->value, &ended->value);
    return old;
}

// Finds the generator that runs on behalf of `asked`. An exception may be pending afterwards, which comes out of its
// `yield from` when it is resumed.
vorn_generator* find_running(vorn_generator* asked) {
    vorn_generator* at = asked->node.root ? asked->node.root : asked;
    if (!at->execute_data) at = at->node.child ? at->node.child : asked;
    while (at->node.parent && at->node.parent->execute_data) at = at->node.parent;

    vorn_generator *old_root = replace_root(asked, at), *ended = stop_delegating(at);
    vval old_value;
    old_value.set_undef();
    if (ended && !has_exception()) {
        if (!ended->retval.is_undef()) old_value = receive_return_value(at, ended);
        else
            throw_at_yield(at, asked, [](Frame*) {
                vorn_throw_exception(vorn_ce_ClosedGeneratorException,
                                     "Generator yielded from aborted, no return value available", 0);
            });
    }
    vval_release(&old_value); // destructors may run from here on
    release(ended);
    release(old_root);
    return asked->node.parent ? asked->node.root : asked;
}

vorn_generator* running_for(vorn_generator* asked) {
    if (!asked->node.parent) return asked;
    vorn_generator* root = asked->node.root;
    return root && root->execute_data && !root->node.parent ? root : find_running(asked);
}

// Moves on to the next value of what `yield from` drains; false at the end.
bool next_delegated_value(vorn_generator* generator) {
    vval next;
    if (generator->values.is_array()) {
        const vorn_array* array = generator->values.arr;
        uint32_t& position = generator->values.aux;
        const vval* found = nullptr;
        vorn_hash_bucket* bucket = nullptr;
        while (position < array->used && !found) {
            bucket = &array->data[position++];
            vval* value = vval_follow(&bucket->val);
            if (!value->is_undef()) found = value;
        }
        if (!found) return false;
        vval key;
        if (bucket->key) key.set_string(vorn_string_copy(bucket->key));
        else key.set_long(static_cast<int64_t>(bucket->h));
        vval_copy(&next, found);
        vval_replace(&generator->key, &key);
        vval_replace(&generator->value, &next);
        return true;
    }

    auto* iter = reinterpret_cast<vorn_iterator*>(generator->values.obj);
    if (iter->index++ > 0) {
        iter->funcs->move_forward(iter);
        if (has_exception()) return false;
    }
    if (iter->funcs->valid(iter) != SUCCESS || has_exception()) return false;
    const vval* value = iter->funcs->get_current_data(iter);
    if (!value || has_exception()) return false;
    vval_copy(&next, value);
    vval_replace(&generator->value, &next);
    vval key;
    if (iter->funcs->get_current_key) {
        iter->funcs->get_current_key(iter, &key);
        if (has_exception()) {
            key.set_undef();
            clear(&generator->key);
            return false;
        }
    } else {
        key.set_long(static_cast<int64_t>(iter->index));
    }
    vval_replace(&generator->key, &key);
    return true;
}

// True when there was another value, and the generator stays where it is. The iterator runs as if the `yield from`
// called it, so what it throws comes out there.
bool drain(vorn_generator* generator, vorn_generator* asked) {
    Frame *caller = enter(generator, asked), *frame = generator->execute_data;
    --frame->opline;
    generator->flags |= GEN_RUNNING; // the iterator may try to resume it
    bool more = next_delegated_value(generator) && !has_exception();
    generator->flags &= ~GEN_RUNNING;
    if (!more) clear(&generator->values);
    if (has_exception()) vm_rethrow(frame);
    else ++frame->opline;
    executor_globals.current_execute_data = caller;
    return more;
}

// Runs the frame up to its next yield or its end.
void run(vorn_generator* generator, vorn_generator* asked) {
    Frame* caller = enter(generator, asked);
    if (generator->frozen_call_stack) vorn_generator_restore_call_stack(generator);
    generator->flags |= GEN_RUNNING;
    vorn_execute_ex(generator->execute_data);
    generator->flags &= ~GEN_RUNNING;
    if (generator->execute_data && generator->execute_data->call)
        generator->frozen_call_stack = vorn_generator_freeze_call_stack(generator->execute_data);
    executor_globals.current_execute_data = caller;
}

// ---- the end ----

void restore_calls(vorn_generator* generator, Frame* frame) {
    Frame* outer = nullptr;
    for (Frame* frozen = generator->frozen_call_stack; frozen; frozen = frozen->prev_execute_data) {
        Frame* call =
            vm_push_frame(frozen->call_info() & ~FRAME_OWN_PAGE, frozen->func, frozen->num_args(), frozen->This.ptr);
        std::memcpy(static_cast<void*>(call->arg(1)), frozen->arg(1), frozen->num_args() * sizeof(vval));
        call->prev_execute_data = std::exchange(outer, call);
    }
    frame->call = outer;
    _efree(std::exchange(generator->frozen_call_stack, nullptr));
}

// Releases what an unfinished frame holds at the instruction where it stopped.
void release_unfinished(vorn_generator* generator, Frame* frame, uint32_t goes_on) {
    if (frame->opline == frame->func->op_array.opcodes) return;
    if (generator->frozen_call_stack) restore_calls(generator, frame);
    vorn_cleanup_unfinished_execution(frame, last_executed(frame), goes_on);
}

// The innermost finally block that the frame is in front of.
const vorn_try_catch_element* pending_finally(const Frame* frame) {
    const vorn_op_array& code = frame->func->op_array;
    const vorn_try_catch_element* found = nullptr;
    uint32_t at = last_executed(frame);
    for (int i = 0; i < code.try_catch_count && code.try_catch[i].try_op <= at; ++i)
        if (at < code.try_catch[i].finally_op) found = &code.try_catch[i];
    return found;
}

bool is_unwinding(const Frame* f) {
    return f && f->func && f->func->is_user_code() && f->opline->opcode == VORN_HANDLE_EXCEPTION;
}

void generator_destroy_object(vorn_object* object) {
    vorn_generator* generator = as_generator(object);
    clear(&generator->values);
    leave_tree(generator);

    Frame* frame = generator->execute_data;
    if (!frame || !frame->func->has(VORN_FN_HAS_FINALLY_BLOCK) || compiler_globals.unclean_shutdown) return;
    const vorn_try_catch_element* region = pending_finally(frame);
    if (!region) return;
    const vorn_op* opcodes = frame->func->op_array.opcodes;
    release_unfinished(generator, frame, region->finally_op);
    vval* fast_call = frame->slot(opcodes[region->finally_end].op1);
    fast_call->obj = std::exchange(executor_globals.exception, nullptr);
    fast_call->aux = VORN_INVALID_INDEX; // nowhere to return to
    frame->opline = opcodes + region->finally_op;
    generator->flags |= GEN_FORCED_CLOSE;
    bool open = vorn_destruction_suspend();
    const vorn_op* before = executor_globals.instruction_before_exception;
    bool was_unwinding = is_unwinding(executor_globals.current_execute_data);
    vorn_generator_resume(generator);
    // What the block threw and caught is no business of a frame that unwinds already.
    if (was_unwinding || !is_unwinding(executor_globals.current_execute_data))
        executor_globals.instruction_before_exception = before;
    vorn_destruction_resume(open);
}

void generator_free_object(vorn_object* object) {
    vorn_generator* generator = as_generator(object);
    vorn_generator_close(generator, false);
    clear(&generator->values);
    clear(&generator->value);
    clear(&generator->key);
    clear(&generator->retval);
    leave_tree(generator);
    _efree(generator->gc_buffer);
    vorn_object_std_dtor(object);
}

// ---- what the cycle collector sees ----

struct cell_list {
    vorn_generator* generator;
    uint32_t count = 0;

    void add(const vval* cell) {
        if (count == generator->gc_buffer_size) {
            generator->gc_buffer_size = count ? count * 2 : 16;
            generator->gc_buffer = erealloc_array(generator->gc_buffer, generator->gc_buffer_size);
        }
        generator->gc_buffer[count++] = *cell;
    }
    void add(vorn_object* object) {
        vval cell;
        cell.set_object(object);
        add(&cell);
    }
    void add(vorn_generator* other) {
        if (other) add(&other->std);
    }
};

void list_frame(cell_list* cells, Frame* frame) {
    const vorn_op_array& code = frame->func->op_array;
    if (!frame->has(FRAME_HAS_SYMBOL_TABLE))
        for (int i = 0; i < code.cv_count; ++i) cells->add(frame->cv(i));
    if (frame->has(FRAME_EXTRA_ARGS))
        for (uint32_t k = 0; k < frame->num_args() - code.arg_count; ++k) cells->add(vm_extra_arg(frame, k));
    if (frame->has(FRAME_RELEASE_THIS)) cells->add(frame->This.obj);
    if (frame->has(FRAME_CLOSURE)) cells->add(closure_of(frame->func));
    if (frame->opline == code.opcodes) return;
    uint32_t at = last_executed(frame);
    for (int i = 0; i < code.live_range_count && code.live_ranges[i].start <= at; ++i) {
        const vorn_live_range& range = code.live_ranges[i];
        uint32_t kind = range.var & LIVE_MASK;
        if (at < range.end && (kind == LIVE_TMPVAR || kind == LIVE_LOOP))
            cells->add(frame->slot(range.var & ~uint32_t{LIVE_MASK}));
    }
}

vorn_array* generator_get_gc(vval* object, vval** table, int* count) {
    vorn_generator* generator = as_generator(object->obj);
    Frame* frame = generator->execute_data;
    *count = 0;
    if (generator->flags & GEN_RUNNING) return nullptr; // its temporaries are on the move, and it is in use anyway
    cell_list cells{generator};
    cells.add(&generator->value);
    cells.add(&generator->key);
    cells.add(&generator->retval);
    cells.add(&generator->values);
    cells.add(generator->node.parent);
    cells.add(generator->node.root);
    if (frame) list_frame(&cells, frame);
    *table = generator->gc_buffer;
    *count = static_cast<int>(cells.count);
    return frame && frame->has(FRAME_HAS_SYMBOL_TABLE) ? frame->symbol_table : nullptr;
}

vorn_object* generator_create_object(vorn_class_entry* ce) {
    auto* generator = ecalloc<vorn_generator>();
    generator->largest_used_integer_key = -1;
    vorn_object_std_init(&generator->std, ce);
    generator->std.handlers = &generator_object_handlers;
    return &generator->std;
}

vorn_function* generator_get_constructor(vorn_object*) {
    vorn_throw_error(nullptr,
                     "The \"Generator\" class is reserved for internal use and cannot be manually instantiated");
    return nullptr;
}

// ---- using a generator ----

// The first use runs it to its first yield.
void generator_ensure_initialized(vorn_generator* generator) {
    if (!generator->value.is_undef() || !generator->execute_data || generator->node.parent) return;
    generator->flags |= GEN_INITIALIZING;
    vorn_generator_resume(generator);
    generator->flags &= ~GEN_INITIALIZING;
    generator->flags |= GEN_AT_FIRST_YIELD;
}

void rewind_generator(vorn_generator* generator) {
    generator_ensure_initialized(generator);
    if (!(generator->flags & GEN_AT_FIRST_YIELD))
        vorn_throw_exception(nullptr, "Cannot rewind a generator that was already run", 0);
}

bool is_valid(vorn_generator* generator) {
    generator_ensure_initialized(generator);
    vorn_generator_current(generator);
    return generator->execute_data;
}

// The value or key that the generator stands at; leaves the result alone when it has ended.
void copy_current(vval* result, vorn_generator* generator, vval vorn_generator::*what) {
    const vval* found = &(vorn_generator_current(generator)->*what);
    if (generator->execute_data && !found->is_undef()) vval_copy_deref(result, found);
}

void generator_rewind(Frame* frame, vval*) {
    if (vorn_parse_no_parameters(frame)) rewind_generator(this_generator(frame));
}

void generator_valid(Frame* frame, vval* result) {
    if (vorn_parse_no_parameters(frame)) result->set_bool(is_valid(this_generator(frame)));
}

template <vval vorn_generator::*What> void generator_get(Frame* frame, vval* result) {
    if (!vorn_parse_no_parameters(frame)) return;
    generator_ensure_initialized(this_generator(frame));
    copy_current(result, this_generator(frame), What);
}

void generator_next(Frame* frame, vval*) {
    if (!vorn_parse_no_parameters(frame)) return;
    generator_ensure_initialized(this_generator(frame));
    vorn_generator_resume(this_generator(frame));
}

void generator_send(Frame* frame, vval* result) {
    vval* value;
    if (vorn_parse_parameters(frame->num_args(), "z", &value) != SUCCESS) return;
    vorn_generator* generator = this_generator(frame);
    generator_ensure_initialized(generator);
    if (!generator->execute_data) return;
    vorn_generator* running = vorn_generator_current(generator);
    if (running->send_target && !(running->flags & GEN_RUNNING)) {
        vval sent;
        vval_copy(&sent, value);
        vval_replace(running->send_target, &sent);
    }
    vorn_generator_resume(generator);
    copy_current(result, generator, &vorn_generator::value);
}

void generator_throw(Frame* frame, vval* result) {
    vval *exception, thrown;
    if (vorn_parse_parameters(frame->num_args(), "z", &exception) != SUCCESS) return;
    vval_copy(&thrown, exception);
    vorn_generator* generator = this_generator(frame);
    generator_ensure_initialized(generator);
    if (!generator->execute_data) return vorn_throw_exception_object(&thrown);
    vorn_generator* running = vorn_generator_current(generator);
    if (running->flags & GEN_RUNNING) vval_release(&thrown); // resuming it says what is wrong
    else throw_at_yield(running, generator, [&thrown](Frame*) { vorn_throw_exception_object(&thrown); });
    vorn_generator_resume(generator);
    copy_current(result, generator, &vorn_generator::value);
}

void generator_get_return(Frame* frame, vval* result) {
    if (!vorn_parse_no_parameters(frame)) return;
    vorn_generator* generator = this_generator(frame);
    generator_ensure_initialized(generator);
    if (executor_globals.exception) return;
    if (generator->retval.is_undef())
        vorn_throw_exception(nullptr, "Cannot get return value of a generator that hasn't returned", 0);
    else vval_copy(result, &generator->retval);
}

void generator_wakeup(Frame* frame, vval*) {
    if (vorn_parse_no_parameters(frame))
        vorn_throw_exception(nullptr, "Unserialization of 'Generator' is not allowed", 0);
}

// ---- foreach ----

vorn_generator* generator_of(vorn_iterator* iter) { return as_generator(iter->data.obj); }

constexpr vorn_iterator_funcs generator_iterator_funcs = {
    .dtor =
        [](vorn_iterator* iter) {
            generator_of(iter)->iterator = nullptr;
            vval_release(&iter->data);
        },
    .valid = [](vorn_iterator* iter) { return is_valid(generator_of(iter)) ? SUCCESS : FAILURE; },
    .get_current_data =
        [](vorn_iterator* iter) {
            generator_ensure_initialized(generator_of(iter));
            return &vorn_generator_current(generator_of(iter))->value;
        },
    .get_current_key =
        [](vorn_iterator* iter, vval* key) {
            key->set_null();
            generator_ensure_initialized(generator_of(iter));
            copy_current(key, generator_of(iter), &vorn_generator::key);
        },
    .move_forward =
        [](vorn_iterator* iter) {
            generator_ensure_initialized(generator_of(iter));
            vorn_generator_resume(generator_of(iter));
        },
    .rewind = [](vorn_iterator* iter) { rewind_generator(generator_of(iter)); },
};

vorn_iterator* generator_get_iterator(vorn_class_entry*, vval* object, int by_reference) {
    vorn_generator* generator = as_generator(object->obj);
    const char* refusal = nullptr;
    if (!generator->execute_data) refusal = "Cannot traverse an already closed generator";
    else if (by_reference && !generator->execute_data->func->has(VORN_FN_RETURN_REFERENCE))
        refusal = "You can only iterate a generator by-reference if it declared that it yields by-reference";
    if (refusal) {
        vorn_throw_exception(nullptr, refusal, 0);
        return nullptr;
    }
    auto* iter = generator->iterator = emalloc<vorn_iterator>();
    vorn_iterator_init(iter);
    iter->funcs = &generator_iterator_funcs;
    vval_copy(&iter->data, object);
    return iter;
}

constexpr auto no_args = args(0);
constexpr auto args_send = args(1, arg("value"));
constexpr auto args_throw = args(1, arg("exception"));

constexpr vorn_function_entry generator_methods[] = {
    function("rewind", generator_rewind, no_args),
    function("valid", generator_valid, no_args),
    function("current", generator_get<&vorn_generator::value>, no_args),
    function("key", generator_get<&vorn_generator::key>, no_args),
    function("next", generator_next, no_args),
    function("send", generator_send, args_send),
    function("throw", generator_throw, args_throw),
    function("getReturn", generator_get_return, no_args),
    function("__wakeup", generator_wakeup, no_args),
    function_table_end,
};

} // namespace

extern "C" {

void vorn_register_generator_ce() {
    vorn_class_entry* ce = vorn_ce_generator = vorn_register_class("Generator", generator_methods);
    ce->ce_flags |= VORN_CLASS_FINAL;
    ce->create_object = generator_create_object;
    ce->serialize = vorn_class_serialize_deny;
    ce->unserialize = vorn_class_unserialize_deny;
    ce->get_iterator = generator_get_iterator;
    vorn_class_implements(ce, 1, vorn_ce_iterator);

    generator_object_handlers = std_object_handlers;
    generator_object_handlers.free_object = generator_free_object;
    generator_object_handlers.destroy_object = generator_destroy_object;
    generator_object_handlers.clone_obj = nullptr;
    generator_object_handlers.get_constructor = generator_get_constructor;
    generator_object_handlers.get_gc = generator_get_gc;

    vorn_ce_ClosedGeneratorException = vorn_register_class("ClosedGeneratorException", nullptr, vorn_ce_exception);
}

void vorn_generator_resume(vorn_generator* asked) {
    for (;;) {
        vorn_generator* generator = running_for(asked);
        if (!generator->execute_data) return;
        if (generator->flags & GEN_RUNNING)
            return vorn_throw_error(nullptr, "Cannot resume an already running generator");
        if ((asked->flags & GEN_INITIALIZING) && !generator->value.is_undef() && !has_exception())
            return; // somebody else started it
        if (!generator->values.is_undef() && drain(generator, asked)) return;

        asked->flags &= ~GEN_AT_FIRST_YIELD;
        run(generator, asked);

        if (has_exception()) {
            if (generator == asked) {
                vorn_generator_close(generator, false);
                Frame* caller = executor_globals.current_execute_data;
                if (!caller) vorn_throw_exception_internal(nullptr);
                else if (caller->func && caller->func->is_user_code()) vm_rethrow(caller);
                return;
            }
            generator = running_for(asked); // waits for what has just ended
            throw_at_yield(generator, asked, vm_rethrow);
            continue;
        }
        // Somebody waits for the return value, or the generator for another one's values.
        bool returned = generator != asked && !generator->retval.is_undef();
        const Frame* frame = generator->execute_data;
        if (!returned && !(frame && (frame->opline - 1)->opcode == VORN_YIELD_FROM)) return;
    }
}

void vorn_generator_close(vorn_generator* generator, bool finished) {
    Frame* frame = std::exchange(generator->execute_data, nullptr); // first: the cycle collector may run meanwhile
    if (!frame) return;
    if (executor_globals.current_execute_data == frame)
        executor_globals.current_execute_data = frame->prev_execute_data; // as for every function that is left
    vm_release_variables(frame);
    if (frame->has(FRAME_HAS_SYMBOL_TABLE)) vorn_clean_and_cache_symbol_table(frame->symbol_table);
    if (frame->has(FRAME_RELEASE_THIS)) vorn_release(&frame->This.obj->gc);
    if (compiler_globals.unclean_shutdown) return; // what else it held can't be told any more

    if (frame->has(FRAME_EXTRA_ARGS))
        for (uint32_t k = 0; k < frame->num_args() - frame->func->op_array.arg_count; ++k)
            vm_release_variable(vm_extra_arg(frame, k));
    if (!finished) release_unfinished(generator, frame, 0);
    if (frame->has(FRAME_CLOSURE)) vorn_release(&closure_of(frame->func)->gc);
    _efree(frame);
}

// ---- calls that were being prepared when the generator stopped ----
//
// They lie on the stack of whoever resumed it, so they wait in a block of their own, the outermost first.

vorn_execute_data* vorn_generator_freeze_call_stack(vorn_execute_data* frame) {
    auto slots = [](const Frame* call) { return VORN_FRAME_HEAD_SLOTS + call->num_args(); };
    size_t size = 0;
    for (Frame* call = frame->call; call; call = call->prev_execute_data) size += slots(call);
    vval* end = emalloc_array<vval>(size) + size;
    Frame* inner = nullptr;
    for (Frame* call = frame->call; call;) {
        end -= slots(call);
        auto* copy = reinterpret_cast<Frame*>(end);
        std::memcpy(static_cast<void*>(copy), call, slots(call) * sizeof(vval));
        copy->prev_execute_data = std::exchange(inner, copy);
        Frame* outer = call->prev_execute_data;
        vm_pop_frame(call);
        call = outer;
    }
    frame->call = nullptr;
    return inner;
}

void vorn_generator_restore_call_stack(vorn_generator* generator) { restore_calls(generator, generator->execute_data); }

// ---- delegation ----

void vorn_generator_delegate(vorn_generator* generator, vorn_generator* from) {
    vorn_generator_node& node = from->node;
    node.shared |= node.child != nullptr;
    node.child = node.shared ? nullptr : generator;
    generator->node.parent = from;
}

vorn_generator* vorn_generator_update_current(vorn_generator* asked) {
    bool pending = executor_globals.exception;
    vorn_generator* running = find_running(asked);
    if (pending || !has_exception()) return running;
    vorn_generator_resume(asked); // to where its answer to the exception takes it
    return vorn_generator_current(asked);
}

// A backtrace meets the placeholder behind the frame that runs: there the waiting generators are linked in, each called
// by the one that delegates to it.
vorn_execute_data* vorn_generator_check_placeholder_frame(vorn_execute_data* frame) {
    if (frame->func || !frame->This.is_object() || frame->This.obj->ce != vorn_ce_generator) return frame;
    vorn_generator* generator = as_generator(frame->This.obj);
    Frame* caller = frame->prev_execute_data;
    for (vorn_generator* root = generator->node.root;; generator = generator->node.parent) {
        generator->execute_data->prev_execute_data = caller;
        caller = generator->execute_data;
        if (!generator->node.parent || generator->node.parent == root) return caller;
    }
}
}
