#include "kiv_output.h"

#include <algorithm>
#include <cstdio>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/vm/vorn_globals.h"
#include "zovu.h"

extern "C" {
kiv_output_globals output_globals;
void (*kiv_output_encoder)(const char* bytes, size_t length);
}

namespace {

size_t write_to(FILE* file, const char* bytes, size_t length) {
    std::fwrite(bytes, 1, length, file);
    std::fflush(file); // the process may fork, or end without closing its files
    return length;
}
size_t write_to_stderr(const char* bytes, size_t length) { return write_to(stderr, bytes, length); }
size_t write_to_stdout(const char* bytes, size_t length) { return write_to(stdout, bytes, length); }

void release(kiv_output_buffer* buffer) {
    if (buffer->owns) _efree(buffer->data);
    *buffer = {};
}
void release(kiv_output_context* context) {
    release(&context->in);
    release(&context->out);
}

kiv_output_buffer borrow(const char* bytes, size_t length) { return {const_cast<char*>(bytes), length, length, 0}; }

size_t initial_size(size_t length) { return length < 2 ? 16384 : (length & ~size_t{0xFFF}) + 0x1000; }

void allocate(kiv_output_handler* handler) {
    size_t size = initial_size(handler->chunk_size);
    handler->buffer = {static_cast<char*>(_emalloc(size)), size, 0, 0};
}

// True when this makes up a chunk.
bool append(kiv_output_handler* handler, const kiv_output_buffer& bytes) {
    if (!bytes.used) return false;
    output_globals.flags |= KIV_OUT_BUFFERED;
    handler->flags &= ~KIV_OUTPUT_HANDLER_INHERITED;
    kiv_output_buffer& buffer = handler->buffer;
    size_t room = buffer.size - buffer.used;
    if (room <= bytes.used) {
        size_t size = buffer.size + std::max(initial_size(handler->chunk_size), initial_size(bytes.used - room));
        buffer.data = static_cast<char*>(_erealloc2(buffer.data, size, buffer.used));
        buffer.size = size;
    }
    std::memcpy(buffer.data + buffer.used, bytes.data, bytes.used);
    buffer.used += bytes.used;
    return handler->chunk_size && buffer.used >= handler->chunk_size;
}

// What is in the buffer leaves it, before the bytes that are on their way already.
void add_contents(kiv_output_handler* handler, kiv_output_buffer* bytes) {
    if (!handler->buffer.used) return;
    append(handler, *bytes);
    release(bytes);
    *bytes = std::exchange(handler->buffer, {});
    bytes->owns = 1;
}

kiv_output_handler* handler_at(int level) {
    return static_cast<kiv_output_handler**>(vorn_stack_base(&output_globals.handlers))[level];
}

void push(kiv_output_handler* handler) {
    handler->level = vorn_stack_push(&output_globals.handlers, &handler);
    output_globals.active = handler;
}

void drop_top() {
    vorn_stack_del_top(&output_globals.handlers);
    auto** top = static_cast<kiv_output_handler**>(vorn_stack_top(&output_globals.handlers));
    output_globals.active = top ? *top : nullptr;
}

// Nothing of them is sent. The handler that runs goes with the request's memory, as its code is still in use.
void free_buffers() {
    kiv_output_handler* running = std::exchange(output_globals.running, nullptr);
    while (kiv_output_handler* handler = output_globals.active) {
        drop_top();
        if (handler != running) kiv_output_handler_free(&handler);
    }
}

// While a handler runs, only plain writes may reach the stack.
void refuse_reentry() {
    if (!output_globals.active || !output_globals.running) return;
    free_buffers();
    kiv_error_docref0("ref.outcontrol", E_ERROR, "Cannot use output buffering in output buffering display handlers");
    vorn_bailout();
}

enum run_outcome { FAILED, PRODUCED, CONSUMED };

run_outcome call_script(kiv_output_handler* handler, kiv_output_context* context) {
    kiv_output_user_callback* user = handler->func.user;
    vval params[2], result;
    params[0].set_new_string(vorn_string_init(handler->buffer.data, handler->buffer.used));
    params[1].set_long(context->op);
    user->fci.params = params;
    user->fci.param_count = 2;
    user->fci.retval = &result;
    ++vorn_interruptions;
    bool called = vorn_call_function(&user->fci, &user->fcc) == SUCCESS;
    --vorn_interruptions;
    vval_release(&params[0]);
    if (!called || result.is_undef() || result.is_false()) return FAILED;
    if (result.is_true()) return CONSUMED;
    convert_to_string(&result);
    size_t length = result.str->len;
    if (length) context->out = {_estrndup(result.str->bytes, length), length, length, 1};
    vval_release(&result);
    return length ? PRODUCED : CONSUMED;
}

run_outcome call_native(kiv_output_handler* handler, const kiv_output_buffer& bytes, kiv_output_context* context) {
    release(&context->in);
    context->in = bytes;
    if (handler->func.internal(&handler->opaque, context) != 0) return FAILED;
    return context->out.used ? PRODUCED : CONSUMED;
}

// What was written meanwhile went into a new buffer: the old one comes back, with that behind it.
void take_back(kiv_output_handler* handler, const kiv_output_buffer& bytes) {
    kiv_output_buffer later = std::exchange(handler->buffer, bytes);
    append(handler, later);
    _efree(later.data);
}

// The handler's output may be its input, or a part of it. Then it takes the memory along.
bool takes_over(kiv_output_buffer* out, const kiv_output_buffer& bytes) {
    if (out->owns || out->data < bytes.data || out->data >= bytes.data + bytes.size) return false;
    std::memmove(bytes.data, out->data, out->used);
    *out = {bytes.data, bytes.size, out->used, 1};
    return true;
}

run_outcome kiv_output_run_handler(kiv_output_handler* handler, kiv_output_context* context) {
    const int op = context->op;
    if (op != KIV_OUTPUT_HANDLER_WRITE) refuse_reentry();
    bool is_due = append(handler, context->in) && !output_globals.running;
    if (op == KIV_OUTPUT_HANDLER_WRITE && !is_due) return CONSUMED;

    if (!(handler->flags & KIV_OUTPUT_HANDLER_STARTED)) context->op |= KIV_OUTPUT_HANDLER_START;
    output_globals.running = handler;
    // Native handlers read the buffer itself. It is out of reach meanwhile, as they, too, may write (a warning, say).
    bool is_native = (handler->flags & KIV_OUTPUT_HANDLER_TYPE) == KIV_OUTPUT_HANDLER_INTERNAL;
    kiv_output_buffer bytes = is_native ? std::exchange(handler->buffer, {}) : kiv_output_buffer{};
    run_outcome outcome = FAILED;
    bool returned =
        vorn_guard([&] { outcome = is_native ? call_native(handler, bytes, context) : call_script(handler, context); });
    if (!returned && output_globals.running != handler) vorn_bailout(); // it used the stack, and is gone
    output_globals.running = nullptr;
    handler->flags |= KIV_OUTPUT_HANDLER_STARTED;

    if (outcome == FAILED) {
        handler->flags |= KIV_OUTPUT_HANDLER_DISABLED;
        if (is_native) take_back(handler, bytes);
        if (!returned) vorn_bailout(); // the bytes leave with the next ones
        release(context);
        add_contents(handler, &context->out);
    } else {
        if (outcome == CONSUMED) release(context);
        if (is_native) {
            _efree(handler->buffer.data);
            handler->buffer = bytes;
            if (takes_over(&context->out, bytes)) {
                context->in = {};
                handler->buffer = {};
                if (!(op & KIV_OUTPUT_HANDLER_FINAL)) allocate(handler);
            }
        }
        handler->buffer.used = 0;
        handler->flags |= KIV_OUTPUT_HANDLER_PROCESSED;
    }
    context->op = op;
    return outcome;
}

void kiv_output_ensure_headers() {
    if (zovu_globals.headers_sent) return;
    if (!output_globals.output_start_filename && (vorn_is_compiling() || vorn_is_executing())) {
        vorn_location here = vorn_current_location();
        output_globals.output_start_filename = here.file;
        output_globals.output_start_lineno = static_cast<int>(here.line);
    }
    if (!kiv_header()) output_globals.flags |= KIV_OUT_MUTED;
}

VORN_INLINE void send(const char* bytes, size_t length) {
    if (!zovu_globals.headers_sent) kiv_output_ensure_headers();
    if (!length || output_globals.flags & KIV_OUT_MUTED) return;
    zovu_module_record.ub_write(bytes, length);
    if (output_globals.flags & KIV_OUT_IMPLICIT_FLUSH) zovu_flush();
    output_globals.flags |= KIV_OUT_TRANSMITTED;
}

VORN_INLINE void transmit(const kiv_output_buffer& bytes) {
    if (!bytes.used) return;
    if (kiv_output_encoder) kiv_output_encoder(bytes.data, bytes.used);
    else send(bytes.data, bytes.used);
}

// False when nothing is left for the buffers below.
bool kiv_output_stack_step(kiv_output_handler* handler, kiv_output_context* context) {
    if (handler->flags & KIV_OUTPUT_HANDLER_DISABLED) {
        add_contents(handler, &context->in);
        if (handler->level == 0) context->out = std::exchange(context->in, {});
        return true;
    }
    if (kiv_output_run_handler(handler, context) == CONSUMED) return false;
    if (handler->level > 0) {
        release(&context->in);
        context->in = std::exchange(context->out, {});
    }
    return true;
}

void kiv_output_dispatch(int op, const char* bytes, size_t length) {
    if (op != KIV_OUTPUT_HANDLER_WRITE) refuse_reentry();
    kiv_output_context context{.op = op};
    if (output_globals.active) {
        context.in = borrow(bytes, length);
        for (int level = vorn_stack_count(&output_globals.handlers); level-- > 0;)
            if (!kiv_output_stack_step(handler_at(level), &context)) break;
    } else {
        context.out = borrow(bytes, length);
    }
    transmit(context.out);
    release(&context);
}

enum removal { SEND, DISCARD };

bool kiv_output_pop(removal mode, bool forced) {
    const char* verb = mode == DISCARD ? "discard" : "send";
    kiv_output_handler* handler = output_globals.active;
    if (!handler) {
        kiv_error_docref0("ref.outcontrol", E_NOTICE, "failed to %s buffer. No buffer to %s", verb, verb);
        return false;
    }
    if (!forced && !(handler->flags & KIV_OUTPUT_HANDLER_REMOVABLE)) {
        kiv_error_docref0("ref.outcontrol", E_NOTICE, "failed to %s buffer of %s (%d)", verb, handler->name->bytes,
                          handler->level);
        return false;
    }
    refuse_reentry();
    kiv_output_context context{.op = KIV_OUTPUT_HANDLER_FINAL | (mode == DISCARD ? KIV_OUTPUT_HANDLER_CLEAN : 0)};
    if (handler->flags & KIV_OUTPUT_HANDLER_DISABLED) add_contents(handler, &context.out);
    else kiv_output_run_handler(handler, &context);
    drop_top();
    if (mode == SEND && context.out.used) kiv_output_write(context.out.data, context.out.used);
    kiv_output_handler_free(&handler);
    release(&context);
    return true;
}

// Removes all buffers. A fatal error in a handler keeps the other buffers from nothing.
template <removal mode> void remove_all() {
    auto remove = [] {
        while (kiv_output_handler* top = output_globals.active) {
            if (top->flags & KIV_OUTPUT_HANDLER_INHERITED) { // only the parent's handler is to see what it has
                drop_top();
                kiv_output_handler_free(&top);
            } else {
                kiv_output_pop(mode, true);
            }
        }
    };
    if (!vorn_run_to_end(remove)) vorn_bailout();
}

int kiv_output_pass_handler(void**, kiv_output_context* context) {
    context->out = std::exchange(context->in, {});
    return 0;
}
int kiv_output_null_handler(void**, kiv_output_context*) { return 0; }

int kiv_output_legacy_adapter(void** opaque, kiv_output_context* context) {
    auto handler = reinterpret_cast<kiv_output_legacy_func>(*opaque);
    if (!handler) return -1;
    char* made = nullptr;
    size_t length = 0;
    handler(context->in.data, context->in.used, &made, &length, context->op);
    if (!made) return kiv_output_pass_handler(nullptr, context);
    context->out = {made, length, length, 1};
    return 0;
}

kiv_output_handler* new_handler(vorn_string* name, size_t chunk_size, int flags, int type) {
    auto* handler = ecalloc<kiv_output_handler>();
    handler->name = name;
    handler->flags = (flags & ~KIV_OUTPUT_HANDLER_TYPE) | type;
    handler->chunk_size = chunk_size;
    allocate(handler);
    return handler;
}

kiv_output_handler* new_default_handler(size_t chunk_size, int flags) {
    constexpr std::string_view name = "default output handler";
    return kiv_output_handler_create_internal(name.data(), name.size(), kiv_output_pass_handler, chunk_size, flags);
}

int start(kiv_output_handler* handler) {
    if (kiv_output_handler_start(handler) == SUCCESS) return SUCCESS;
    kiv_output_handler_free(&handler);
    return FAILURE;
}

vorn_array aliases;           // name → kiv_output_alias_ctor
vorn_array conflicts;         // name → kiv_output_conflict_check
vorn_array reverse_conflicts; // name → vorn_array of kiv_output_conflict_check

void free_list(vval* list) {
    vorn_hash_destroy(static_cast<vorn_array*>(list->ptr));
    pefree(list->ptr, true);
}

vorn_string* permanent_name(const char* name, size_t length) { return vorn_string_init_interned(name, length, true); }

bool is_module_starting(const char* what) {
    if (executor_globals.current_module) return true;
    vorn_error(E_ERROR, "Cannot register %s outside of MINIT", what);
    return false;
}

bool is_refused(vorn_string* name) {
    auto refuses = [name](const vval& check) {
        return reinterpret_cast<kiv_output_conflict_check>(check.ptr)(name->bytes, name->len) != 0;
    };
    const vval* check = vorn_hash_find(&conflicts, name);
    if (check && refuses(*check)) return true;
    if (auto* list = vorn_hash_find_ptr<vorn_array>(&reverse_conflicts, name))
        for (vorn_hash_bucket& entry : vorn_each(list))
            if (refuses(entry.val)) return true;
    return false;
}

} // namespace

extern "C" {

size_t (*kiv_output_direct_writer)(const char* bytes, size_t length) = write_to_stderr;

void kiv_output_startup() {
    output_globals = {};
    vorn_hash_init(&aliases, 8, nullptr, true);
    vorn_hash_init(&conflicts, 8, nullptr, true);
    vorn_hash_init(&reverse_conflicts, 8, free_list, true);
    kiv_output_direct_writer = write_to_stdout;
}

void kiv_output_shutdown() {
    kiv_output_direct_writer = write_to_stderr;
    vorn_hash_destroy(&aliases);
    vorn_hash_destroy(&conflicts);
    vorn_hash_destroy(&reverse_conflicts);
}

int kiv_output_activate() {
    output_globals = {};
    kiv_output_encoder = nullptr;
    vorn_stack_init(&output_globals.handlers, sizeof(kiv_output_handler*));
    output_globals.flags = KIV_OUT_LIVE;
    return SUCCESS;
}

void kiv_output_deactivate() {
    if (!(output_globals.flags & KIV_OUT_LIVE)) return;
    kiv_output_ensure_headers();
    output_globals.flags &= ~KIV_OUT_LIVE;
    free_buffers();
    vorn_stack_destroy(&output_globals.handlers);
    if (kiv_output_encoder) kiv_output_encoder(nullptr, 0);
}

void kiv_output_register_constants() {
    static constexpr vorn_constant_entry constants[] = {
        {"KIV_OUTPUT_HANDLER_START", KIV_OUTPUT_HANDLER_START},
        {"KIV_OUTPUT_HANDLER_WRITE", KIV_OUTPUT_HANDLER_WRITE},
        {"KIV_OUTPUT_HANDLER_FLUSH", KIV_OUTPUT_HANDLER_FLUSH},
        {"KIV_OUTPUT_HANDLER_CLEAN", KIV_OUTPUT_HANDLER_CLEAN},
        {"KIV_OUTPUT_HANDLER_FINAL", KIV_OUTPUT_HANDLER_FINAL},
        {"KIV_OUTPUT_HANDLER_CONT", KIV_OUTPUT_HANDLER_WRITE},
        {"KIV_OUTPUT_HANDLER_END", KIV_OUTPUT_HANDLER_FINAL},
        {"KIV_OUTPUT_HANDLER_CLEANABLE", KIV_OUTPUT_HANDLER_CLEANABLE},
        {"KIV_OUTPUT_HANDLER_FLUSHABLE", KIV_OUTPUT_HANDLER_FLUSHABLE},
        {"KIV_OUTPUT_HANDLER_REMOVABLE", KIV_OUTPUT_HANDLER_REMOVABLE},
        {"KIV_OUTPUT_HANDLER_STDFLAGS", KIV_OUTPUT_HANDLER_STDFLAGS},
        {"KIV_OUTPUT_HANDLER_STARTED", KIV_OUTPUT_HANDLER_STARTED},
        {"KIV_OUTPUT_HANDLER_DISABLED", KIV_OUTPUT_HANDLER_DISABLED},
    };
    vorn_register_constants(constants, 0);
}

size_t kiv_output_write(const char* bytes, size_t length) {
    if (output_globals.flags & KIV_OUT_LIVE) {
        if (output_globals.active) kiv_output_dispatch(KIV_OUTPUT_HANDLER_WRITE, bytes, length);
        else transmit(borrow(bytes, length));
        return length;
    }
    return output_globals.flags & KIV_OUT_MUTED ? 0 : kiv_output_direct_writer(bytes, length);
}

size_t kiv_output_write_unbuffered(const char* bytes, size_t length) {
    return output_globals.flags & KIV_OUT_LIVE ? zovu_module_record.ub_write(bytes, length)
                                               : kiv_output_direct_writer(bytes, length);
}

void kiv_output_send(const char* bytes, size_t length) { send(bytes, length); }

size_t kiv_printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text;
    size_t length = vorn_vspprintf(&text, 0, format, arguments);
    va_end(arguments);
    length = kiv_output_write(text, length);
    _efree(text);
    return length;
}

int kiv_output_start_default() { return start(new_default_handler(0, KIV_OUTPUT_HANDLER_STDFLAGS)); }

int kiv_output_start_devnull() {
    constexpr std::string_view name = "null output handler";
    return start(kiv_output_handler_create_internal(name.data(), name.size(), kiv_output_null_handler, 16384, 0));
}

int kiv_output_start_user(vval* handler, size_t chunk_size, int flags) {
    return start(handler ? kiv_output_handler_create_user(handler, chunk_size, flags)
                         : new_default_handler(chunk_size, flags));
}

int kiv_output_start_internal(const char* name, size_t length, kiv_output_legacy_func handler, size_t chunk_size,
                              int flags) {
    kiv_output_handler* adapter =
        kiv_output_handler_create_internal(name, length, kiv_output_legacy_adapter, chunk_size, flags);
    kiv_output_handler_set_context(adapter, reinterpret_cast<void*>(handler), nullptr);
    return start(adapter);
}

int kiv_output_handler_start(kiv_output_handler* handler) {
    refuse_reentry();
    if (!(output_globals.flags & KIV_OUT_LIVE) || !handler || is_refused(handler->name)) return FAILURE;
    push(handler);
    return SUCCESS;
}

int kiv_output_flush() {
    kiv_output_handler* handler = output_globals.active;
    if (!handler || !(handler->flags & KIV_OUTPUT_HANDLER_FLUSHABLE)) return FAILURE;
    kiv_output_context context{.op = KIV_OUTPUT_HANDLER_FLUSH};
    kiv_output_run_handler(handler, &context);
    if (context.out.used) {
        drop_top();
        kiv_output_write(context.out.data, context.out.used);
        push(handler);
    }
    release(&context);
    return SUCCESS;
}

int kiv_output_clean() {
    kiv_output_handler* handler = output_globals.active;
    if (!handler || !(handler->flags & KIV_OUTPUT_HANDLER_CLEANABLE)) return FAILURE;
    kiv_output_context context{.op = KIV_OUTPUT_HANDLER_CLEAN};
    kiv_output_run_handler(handler, &context);
    release(&context);
    return SUCCESS;
}

int kiv_output_end() { return kiv_output_pop(SEND, false) ? SUCCESS : FAILURE; }
int kiv_output_discard() { return kiv_output_pop(DISCARD, false) ? SUCCESS : FAILURE; }

void kiv_output_flush_all() {
    if (output_globals.active) kiv_output_dispatch(KIV_OUTPUT_HANDLER_FLUSH, nullptr, 0);
}

void kiv_output_clean_all() {
    if (!output_globals.active) return;
    refuse_reentry();
    kiv_output_context context{.op = KIV_OUTPUT_HANDLER_CLEAN};
    for (int level = vorn_stack_count(&output_globals.handlers); level-- > 0;) {
        kiv_output_handler* handler = handler_at(level);
        handler->buffer.used = 0;
        kiv_output_run_handler(handler, &context);
        release(&context);
    }
}

void kiv_output_leave_to_parent() {
    for (int level = vorn_stack_count(&output_globals.handlers); level-- > 0;)
        handler_at(level)->flags |= KIV_OUTPUT_HANDLER_INHERITED;
}

void kiv_output_end_all() { remove_all<SEND>(); }
void kiv_output_discard_all() { remove_all<DISCARD>(); }

int kiv_output_get_level() { return output_globals.active ? vorn_stack_count(&output_globals.handlers) : 0; }

int kiv_output_get_contents(vval* value) {
    const kiv_output_handler* handler = output_globals.active;
    if (!handler) {
        value->set_null();
        return FAILURE;
    }
    value->set_string(vorn_string_init_fast(handler->buffer.data, handler->buffer.used));
    return SUCCESS;
}

int kiv_output_get_length(vval* value) {
    const kiv_output_handler* handler = output_globals.active;
    if (!handler) {
        value->set_null();
        return FAILURE;
    }
    value->set_long(static_cast<int64_t>(handler->buffer.used));
    return SUCCESS;
}

kiv_output_handler* kiv_output_get_active_handler() { return output_globals.active; }

int kiv_output_get_status() {
    return static_cast<int>(output_globals.flags & 0xFF) | (output_globals.active ? 0x10 : 0) |
           (output_globals.running ? 0x20 : 0);
}
void kiv_output_set_status(int status) {
    output_globals.flags = (output_globals.flags & ~0xFu) | (static_cast<uint32_t>(status) & 0xF);
}

void kiv_output_set_implicit_flush(int flush) {
    if (flush) output_globals.flags |= KIV_OUT_IMPLICIT_FLUSH;
    else output_globals.flags &= ~KIV_OUT_IMPLICIT_FLUSH;
}

const char* kiv_output_get_start_filename() { return output_globals.output_start_filename; }
int kiv_output_get_start_lineno() { return output_globals.output_start_lineno; }

kiv_output_handler* kiv_output_handler_create_internal(const char* name, size_t length, kiv_output_handler_func handler,
                                                       size_t chunk_size, int flags) {
    kiv_output_handler* made =
        new_handler(vorn_string_init(name, length), chunk_size, flags, KIV_OUTPUT_HANDLER_INTERNAL);
    made->func.internal = handler;
    return made;
}

kiv_output_handler* kiv_output_handler_create_user(vval* callable, size_t chunk_size, int flags) {
    callable = vval_deref(callable);
    if (callable->is_null()) return new_default_handler(chunk_size, flags);
    if (callable->is_string() && callable->str->len)
        if (kiv_output_alias_ctor alias = kiv_output_handler_alias(callable->str->bytes, callable->str->len))
            return alias(callable->str->bytes, callable->str->len, chunk_size, flags);

    auto* user = ecalloc<kiv_output_user_callback>();
    vorn_string* name = nullptr;
    char* error = nullptr;
    kiv_output_handler* made = nullptr;
    vorn_hold_callable(&user->callable, callable);
    if (vorn_fcall_info_init(&user->callable, 0, &user->fci, &user->fcc, &name, &error) == SUCCESS) {
        made = new_handler(name, chunk_size, flags, KIV_OUTPUT_HANDLER_USER);
        made->func.user = user;
    } else {
        vorn_string_release_maybe(name);
        vval_release(&user->callable);
        _efree(user);
    }
    if (error) {
        kiv_error_docref0("ref.outcontrol", E_WARNING, "%s", error);
        _efree(error);
    }
    return made;
}

void kiv_output_handler_set_context(kiv_output_handler* handler, void* opaque, void (*dtor)(void* opaque)) {
    if (handler->opaque && handler->opaque_dtor) handler->opaque_dtor(handler->opaque);
    handler->opaque = opaque;
    handler->opaque_dtor = dtor;
}

void kiv_output_handler_dtor(kiv_output_handler* handler) {
    vorn_string_release_maybe(handler->name);
    _efree(handler->buffer.data);
    if ((handler->flags & KIV_OUTPUT_HANDLER_TYPE) == KIV_OUTPUT_HANDLER_USER) {
        vval_release(&handler->func.user->callable);
        _efree(handler->func.user);
    }
    if (handler->opaque && handler->opaque_dtor) handler->opaque_dtor(handler->opaque);
    *handler = {};
}

void kiv_output_handler_free(kiv_output_handler** handler) {
    if (!*handler) return;
    kiv_output_handler_dtor(*handler);
    _efree(*handler);
    *handler = nullptr;
}

int kiv_output_handler_started(const char* name, size_t length) {
    if (!output_globals.active) return 0;
    for (int level = 0; level < vorn_stack_count(&output_globals.handlers); ++level)
        if (vorn_string_equals(handler_at(level)->name, std::string_view{name, length})) return 1;
    return 0;
}

int kiv_output_handler_conflict(const char* new_name, size_t new_length, const char* set_name, size_t set_length) {
    if (!kiv_output_handler_started(set_name, set_length)) return 0;
    if (std::string_view{new_name, new_length} == std::string_view{set_name, set_length})
        kiv_error_docref0("ref.outcontrol", E_WARNING, "output handler '%s' cannot be used twice", new_name);
    else kiv_error_docref0("ref.outcontrol", E_WARNING, "output handler '%s' conflicts with '%s'", new_name, set_name);
    return 1;
}

int kiv_output_handler_conflict_register(const char* name, size_t length, kiv_output_conflict_check check) {
    if (!is_module_starting("an output handler conflict")) return FAILURE;
    vorn_hash_update_ptr(&conflicts, permanent_name(name, length), reinterpret_cast<void*>(check));
    return SUCCESS;
}

int kiv_output_handler_reverse_conflict_register(const char* name, size_t length, kiv_output_conflict_check check) {
    if (!is_module_starting("a reverse output handler conflict")) return FAILURE;
    vorn_string* key = permanent_name(name, length);
    auto* list = vorn_hash_find_ptr<vorn_array>(&reverse_conflicts, key);
    if (!list) {
        list = static_cast<vorn_array*>(pecalloc(1, sizeof *list, true));
        vorn_hash_init(list, 8, nullptr, true);
        vorn_hash_update_ptr(&reverse_conflicts, key, list);
    }
    vval value = vorn_ptr_value(reinterpret_cast<void*>(check));
    return vorn_hash_next_index_insert(list, &value) ? SUCCESS : FAILURE;
}

kiv_output_alias_ctor kiv_output_handler_alias(const char* name, size_t length) {
    return reinterpret_cast<kiv_output_alias_ctor>(vorn_hash_str_find_ptr(&aliases, {name, length}));
}

int kiv_output_handler_alias_register(const char* name, size_t length, kiv_output_alias_ctor constructor) {
    if (!is_module_starting("an output handler alias")) return FAILURE;
    vorn_hash_update_ptr(&aliases, permanent_name(name, length), reinterpret_cast<void*>(constructor));
    return SUCCESS;
}

int kiv_output_handler_hook(int hook, void* argument) {
    kiv_output_handler* handler = output_globals.running;
    if (!handler) return FAILURE;
    switch (hook) {
    case KIV_OUTPUT_HOOK_GET_OPAQUE: *static_cast<void***>(argument) = &handler->opaque; return SUCCESS;
    case KIV_OUTPUT_HOOK_GET_FLAGS: *static_cast<int*>(argument) = handler->flags; return SUCCESS;
    case KIV_OUTPUT_HOOK_GET_LEVEL: *static_cast<int*>(argument) = handler->level; return SUCCESS;
    case KIV_OUTPUT_HOOK_IMMUTABLE:
        handler->flags &= ~(KIV_OUTPUT_HANDLER_REMOVABLE | KIV_OUTPUT_HANDLER_CLEANABLE);
        return SUCCESS;
    case KIV_OUTPUT_HOOK_DISABLE: handler->flags |= KIV_OUTPUT_HANDLER_DISABLED; return SUCCESS;
    default: return FAILURE;
    }
}
}
