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

// Makes the frame the current one, as if whoever runs now had called it. When `asked` delegates to it, a placeholder in
// between stands for all that wait. Gives the frame to go back to.
Frame* enter(vorn_generator* generator, vorn_generator* asked) {
    Frame *caller = executor_globals.current_execute_data, *frame = generator->execute_data;
    frame->prev_execute_data = generator == asked ? caller : &asked->execute_fake;
    asked->execute_fake.prev_execute_data = caller;
    executor_globals.current_execute_data = frame;
    return caller;
}

// The pending exception goes on in whoever has asked.
void pass_exception_on() {
    Frame* caller = executor_globals.current_execute_data;
    if (!caller) vorn_throw_exception_internal(nullptr);
    else if (caller->func && caller->func->is_user_code()) vm_rethrow(caller);
}

// replace_root returns the root that the generator had, stop_delegating the generator that it delegated to, or null.
// The count that the generator held on it is the caller's then.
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
// A generator ends, and with it those that only it kept waiting: the innermost first. They are cut off before any
// script code runs, so that none can reach them.
void leave_tree(vorn_generator* generator) {
    vorn_generator* first = stop_delegating(generator);
    // Generators that still wait for this one may remember a root beyond it, and must not be led down to a stranger.
    bool awaited = generator->std.gc.refcount > 1 && (generator->node.child || generator->node.shared);
    if (first && awaited) {
        first->node.shared = true;
        first->node.child = nullptr;
    }
    release(replace_root(generator, nullptr));
    vorn_generator* at = first;
    if (at && !awaited && at->std.gc.refcount == 1) {
        for (; at->node.parent; at = at->node.parent) {
            if (at->node.root) release(replace_root(at, nullptr));
            if (at->node.parent->std.gc.refcount > 1) break;
            at->node.parent->node.child = at;
        }
        while (at != first) {
            at = at->node.child;
            at->flags |= GEN_FORCED_CLOSE; // it goes next: what its delegate throws now is thrown into it
            release(stop_delegating(at));
        }
    }
    release(first);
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

// A generator whose frame is being released hasn't ended yet for those that wait: it is still in use.
bool goes_on(const vorn_generator* generator) { return generator->execute_data || generator->flags & GEN_RUNNING; }

// Moves the root that `asked` remembers to where the waiting ends now. Destructors may run, and change all that again.
// What they throw is pending afterwards, and no frame has been sent to unwind for it.
void move_root(vorn_generator* asked) {
    vorn_generator* at = asked->node.root ? asked->node.root : asked;
    if (!goes_on(at)) at = at->node.child ? at->node.child : asked;
    while (at->node.parent && goes_on(at->node.parent)) at = at->node.parent;

    vorn_generator *old_root = replace_root(asked, at), *ended = stop_delegating(at);
    vval old_value;
    old_value.set_undef();
    if (ended && ended->retval.is_undef()) at->flags |= GEN_ABANDONED;
    else if (ended) old_value = receive_return_value(at, ended);

    Frame between{};
    between.prev_execute_data = std::exchange(executor_globals.current_execute_data, &between);
    vval_release(&old_value);
    release(ended);
    release(old_root);
    executor_globals.current_execute_data = between.prev_execute_data;
}

// The generator that runs on behalf of `asked`, which holds it.
vorn_generator* running_for(vorn_generator* asked) {
    while (asked->node.parent) {
        vorn_generator* root = asked->node.root;
        if (root && goes_on(root) && !root->node.parent) return root;
        move_root(asked);
    }
    return asked;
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
    const vorn_op* next = frame->opline--;
    generator->flags |= GEN_RUNNING; // the iterator may try to resume it
    bool more = next_delegated_value(generator) && !has_exception();
    if (!more) clear(&generator->values);
    generator->flags &= ~GEN_RUNNING;
    frame->opline = next;
    executor_globals.current_execute_data = caller;
    return more;
}

// An exception comes out of the yield where the entered frame stands: the given one, the pending one, or the news that
// the delegate has died.
VORN_COLD void throw_at_yield(vorn_generator* generator, vval* thrown) {
    Frame* frame = generator->execute_data;
    --frame->opline;
    generator->flags &= ~GEN_ABANDONED;
    clear(&generator->values); // whatever is left of them, the exception comes first
    if (thrown) vorn_throw_exception_object(thrown);
    else if (!has_exception())
        vorn_throw_exception(vorn_ce_ClosedGeneratorException,
                             "Generator yielded from aborted, no return value available", 0);
    vm_rethrow(frame);
}

// Runs the frame up to its next yield or its end.
VORN_INLINE void run(vorn_generator* generator, vorn_generator* asked, bool throws, vval* thrown) {
    Frame* caller = enter(generator, asked);
    if (generator->frozen_call_stack) vorn_generator_restore_call_stack(generator);
    generator->flags |= GEN_RUNNING;
    if (VORN_UNLIKELY(throws)) throw_at_yield(generator, thrown);
    vorn_execute_ex(generator->execute_data);
    if (generator->execute_data && generator->execute_data->call)
        generator->frozen_call_stack = vorn_generator_freeze_call_stack(generator->execute_data);
    generator->flags &= ~GEN_RUNNING; // only now: if its calls found no memory, it must never go on
    executor_globals.current_execute_data = caller;
}

// Runs until `asked` has a value or has ended. An exception that ends a delegate is thrown into the one that waited for
// it; so is `thrown`, if given, whose holder moves along.
void proceed(vorn_generator* asked, vval* thrown) {
    for (;;) {
        vorn_generator* generator = running_for(asked);
        if (!asked->execute_data) break;
        if (VORN_UNLIKELY(generator->flags & GEN_RUNNING)) {
            vorn_throw_error(nullptr, "Cannot resume an already running generator");
            break;
        }
        bool throws = thrown || has_exception() || generator->flags & GEN_ABANDONED;
        if (VORN_LIKELY(!throws)) {
            if (asked->flags & GEN_INITIALIZING && !generator->value.is_undef()) return; // somebody else started it
            if (!generator->values.is_undef()) {
                if (drain(generator, asked)) return;
                throws = has_exception();
            }
        }
        asked->flags &= ~GEN_AT_FIRST_YIELD;
        run(generator, asked, throws, std::exchange(thrown, nullptr));

        // Somebody waits for the end of this one, or this one for another one's values.
        const Frame* frame = generator->execute_data;
        if (frame ? (frame->opline - 1)->opcode != VORN_YIELD_FROM : generator == asked) break;
    }
    if (VORN_UNLIKELY(thrown)) vval_release(thrown);
    if (has_exception()) pass_exception_on();
}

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

// The frame that drops a generator, whose finally blocks run now. The frame's exception waits meanwhile, as for a
// destructor, and only what comes out of the generator in the end makes it unwind.
struct place_of_drop {
    Frame* frame = executor_globals.current_execute_data;
    const vorn_op* opline = frame && frame->func && frame->func->is_user_code() ? frame->opline : nullptr;
    const vorn_op* before_exception = executor_globals.instruction_before_exception;
    vorn_object* pending = std::exchange(executor_globals.exception, nullptr);
    Frame nobody{};

    place_of_drop() { // without any frame, as at the end of the script, the first exception would be reported at once
        if (!frame) executor_globals.current_execute_data = &nobody;
    }
    // Gives what has been thrown since, or null. The frame gets its instruction back.
    vorn_object* take_thrown() {
        if (opline) frame->opline = opline;
        executor_globals.instruction_before_exception = before_exception;
        return std::exchange(executor_globals.exception, nullptr);
    }
    void leave() {
        executor_globals.current_execute_data = frame;
        executor_globals.exception = take_thrown();
        if (has_exception()) pass_exception_on();
        vorn_exception_resume(pending);
    }
};

void generator_destroy_object(vorn_object* object) {
    vorn_generator* generator = as_generator(object);
    if (generator->flags & GEN_RUNNING) return; // the script has ended inside it
    place_of_drop place;
    if (generator->flags & GEN_FORCED_CLOSE) // the exception is that of its delegate: see leave_tree
        executor_globals.exception = std::exchange(place.pending, nullptr);
    // In a collection and at the end of a script, destructors can still reach it: it must not go on meanwhile.
    generator->flags |= GEN_RUNNING;
    leave_tree(generator);
    clear(&generator->values);
    Frame* frame = generator->execute_data;
    bool has_finally = frame && frame->func->has(VORN_FN_HAS_FINALLY_BLOCK);
    const vorn_try_catch_element* region = has_finally ? pending_finally(frame) : nullptr;
    if (region) release_unfinished(generator, frame, region->finally_op);
    generator->flags &= ~GEN_RUNNING;
    if (!region) return place.leave();

    const vorn_op* opcodes = frame->func->op_array.opcodes;
    vval* fast_call = frame->slot(opcodes[region->finally_end].op1);
    fast_call->obj = place.take_thrown();
    fast_call->aux = VORN_INVALID_INDEX; // nowhere to return to
    frame->opline = opcodes + region->finally_op;
    generator->flags = (generator->flags & ~(GEN_ABANDONED | GEN_INITIALIZING)) | GEN_FORCED_CLOSE;
    vorn_generator_resume(generator);
    place.leave();
}

void generator_free_object(vorn_object* object) {
    vorn_generator* generator = as_generator(object);
    leave_tree(generator);
    vorn_generator_close(generator, false);
    clear(&generator->values);
    clear(&generator->value);
    clear(&generator->key);
    clear(&generator->retval);
    _efree(generator->gc_buffer);
    vorn_object_std_dtor(object);
}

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
    void add(vorn_array* table) {
        vval cell;
        cell.set_array(table);
        add(&cell);
    }
    void add(vorn_generator* other) {
        if (other) add(&other->std);
    }
    // The collector doesn't look into the iterator of a foreach or a `yield from`: what it holds counts as the
    // generator's.
    void add_walked(vval* cell) {
        vorn_iterator* iter = cell->is_object() ? vorn_iterator_unwrap(cell) : nullptr;
        if (!iter) return add(cell);
        if (iter->std.gc.refcount != 1 || iter->std.gc.has(OBJECT_FREE_CALLED)) return;
        add(&iter->data);
        if (iter->funcs->invalidate_current == vorn_user_it_invalidate_current)
            add(&reinterpret_cast<vorn_user_iterator*>(iter)->value);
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
            cells->add_walked(frame->slot(range.var & ~uint32_t{LIVE_MASK}));
    }
    Frame* innermost = cells->generator->frozen_call_stack;
    while (innermost && innermost->prev_execute_data) innermost = innermost->prev_execute_data;
    vm_list_waiting(
        frame, innermost, at, [](void* to, const vval* cell) { static_cast<cell_list*>(to)->add(cell); }, cells);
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
    cells.add_walked(&generator->values);
    cells.add(generator->node.parent);
    cells.add(generator->node.root);
    if (vorn_array* properties = generator->std.properties) cells.add(properties);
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

// The first use runs it to its first yield.
void generator_ensure_initialized(vorn_generator* generator) {
    if (!generator->value.is_undef() || !generator->execute_data || generator->node.parent || has_exception()) return;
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
    if (read_args(frame)) rewind_generator(this_generator(frame));
}

void generator_valid(Frame* frame, vval* result) {
    if (read_args(frame)) result->set_bool(is_valid(this_generator(frame)));
}

template <vval vorn_generator::*What> void generator_get(Frame* frame, vval* result) {
    if (!read_args(frame)) return;
    generator_ensure_initialized(this_generator(frame));
    copy_current(result, this_generator(frame), What);
}

void generator_next(Frame* frame, vval*) {
    if (!read_args(frame)) return;
    generator_ensure_initialized(this_generator(frame));
    vorn_generator_resume(this_generator(frame));
}

void generator_send(Frame* frame, vval* result) {
    vval* value;
    if (!read_args(frame, as_passed(value))) return;
    vorn_generator* generator = this_generator(frame);
    generator_ensure_initialized(generator);
    vorn_generator* running = vorn_generator_current(generator);
    if (!generator->execute_data || has_exception()) return;
    if (running->send_target && !(running->flags & GEN_RUNNING)) vval_copy(running->send_target, value);
    vorn_generator_resume(generator);
    copy_current(result, generator, &vorn_generator::value);
}

void generator_throw(Frame* frame, vval* result) {
    vval *exception, thrown;
    if (!read_args(frame, as_passed(exception))) return;
    vval_copy(&thrown, exception);
    vorn_generator* generator = this_generator(frame);
    generator_ensure_initialized(generator);
    vorn_generator_current(generator);
    if (!generator->execute_data || has_exception()) return vorn_throw_exception_object(&thrown);
    proceed(generator, &thrown);
    copy_current(result, generator, &vorn_generator::value);
}

void generator_get_return(Frame* frame, vval* result) {
    if (!read_args(frame)) return;
    vorn_generator* generator = this_generator(frame);
    generator_ensure_initialized(generator);
    if (executor_globals.exception) return;
    if (generator->retval.is_undef())
        vorn_throw_exception(nullptr, "Cannot get return value of a generator that hasn't returned", 0);
    else vval_copy(result, &generator->retval);
}

void generator_wakeup(Frame* frame, vval*) {
    if (read_args(frame)) vorn_throw_exception(nullptr, "Unserialization of 'Generator' is not allowed", 0);
}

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

constexpr vorn_function_entry generator_methods[] = {
    function<"rewind()">(generator_rewind),
    function<"valid()">(generator_valid),
    function<"current()">(generator_get<&vorn_generator::value>),
    function<"key()">(generator_get<&vorn_generator::key>),
    function<"next()">(generator_next),
    function<"send($value)">(generator_send),
    function<"throw($exception)">(generator_throw),
    function<"getReturn()">(generator_get_return),
    function<"__wakeup()">(generator_wakeup),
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
    if (!has_exception()) proceed(asked, nullptr);
}

void vorn_generator_close(vorn_generator* generator, bool finished) {
    Frame* frame = std::exchange(generator->execute_data, nullptr); // first: the cycle collector may run meanwhile
    if (!frame) return;
    if (executor_globals.current_execute_data == frame)
        executor_globals.current_execute_data = frame->prev_execute_data; // as for every function that is left
    vm_release_variables(frame);
    if (frame->has(FRAME_HAS_SYMBOL_TABLE)) vorn_clean_and_cache_symbol_table(frame->symbol_table);
    if (frame->has(FRAME_RELEASE_THIS)) vorn_release(&frame->This.obj->gc);
    if (!finished && generator->flags & GEN_RUNNING) return; // what else it held can't be told any more

    if (frame->has(FRAME_EXTRA_ARGS))
        for (uint32_t k = 0; k < frame->num_args() - frame->func->op_array.arg_count; ++k)
            vm_release_variable(vm_extra_arg(frame, k));
    if (!finished) release_unfinished(generator, frame, 0);
    if (frame->has(FRAME_CLOSURE)) vorn_release(&closure_of(frame->func)->gc);
    _efree(frame);
}

// The calls that a suspended generator has begun lie on the stack of whoever resumed it. So their frames wait in a
// block of their own, the outermost first. There the field `call` of each has the one around it.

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
        copy->call = nullptr;
        if (inner) inner->call = copy;
        copy->prev_execute_data = std::exchange(inner, copy);
        Frame* outer = call->prev_execute_data;
        vm_pop_frame(call);
        call = outer;
    }
    frame->call = nullptr;
    return inner;
}

void vorn_generator_restore_call_stack(vorn_generator* generator) { restore_calls(generator, generator->execute_data); }

void vorn_generator_delegate(vorn_generator* generator, vorn_generator* from) {
    vorn_generator_node& node = from->node;
    node.shared |= node.child != nullptr;
    node.child = node.shared ? nullptr : generator;
    generator->node.parent = from;
}

bool vorn_generator_waits_for(const vorn_generator* generator, const vorn_generator* other) {
    if (other->node.child || other->node.shared)
        while (generator->node.parent) generator = generator->node.parent;
    return generator == other;
}

vorn_generator* vorn_generator_update_current(vorn_generator* asked) {
    for (bool pending = has_exception();;) {
        vorn_generator* running = running_for(asked);
        if (has_exception() && !pending) pass_exception_on();
        if (has_exception() || (running->flags & (GEN_ABANDONED | GEN_RUNNING)) != GEN_ABANDONED) return running;
        proceed(asked, nullptr); // to where its answer to the exception takes it
    }
}

// A backtrace meets the placeholder behind the frame that runs: there the waiting generators are linked in, each called
// by the one that delegates to it.
vorn_execute_data* vorn_generator_check_placeholder_frame(vorn_execute_data* frame) {
    if (frame->func || !frame->This.is_object() || frame->This.obj->ce != vorn_ce_generator) return frame;
    vorn_generator* generator = as_generator(frame->This.obj);
    Frame* caller = frame->prev_execute_data;
    for (; generator && generator->execute_data && !(generator->flags & GEN_RUNNING);
         generator = generator->node.parent) {
        generator->execute_data->prev_execute_data = caller;
        caller = generator->execute_data;
    }
    return caller == frame->prev_execute_data ? frame : caller;
}
}
