// Finding what is to be called, and preparing its frame.
#include "call.h"
#include "class_cache.h"

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_closures.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_api.h"

// Finds the function that a call or `new` names and prepares a frame for it, which is linked as
// the innermost call until its arguments are sent and it is started. The instructions for named
// functions and methods try their cache slot first and take a detour to general, which looks the
// callee up, reports failures and fills the slot. The vm_prepare functions resolve strings, arrays
// and objects at run time and return the frame unlinked. A frame that has to keep an object or
// closure alive counts it before the operand lets go, and a flag such as FRAME_RELEASE_THIS has
// that count given back when the call ends.
static void pass(vorn_execute_data*, vval*) {}

extern "C" {

// A callee for calls whose arguments still have to be evaluated though nothing is to run. Its
// handler writes nothing, so the result stays the null it starts as.
vorn_function vorn_pass_function = {.internal = {.type = VORN_INTERNAL_FUNCTION, .handler = pass}};

// The name is looked up as it stands, so it has to be in lower case already. The returned function
// is ready to run: if it is user code, it has its run-time cache.
vorn_function* vorn_fetch_function(vorn_string* lower_name) {
    vval* entry = vorn_hash_find(executor_globals.function_table, lower_name);
    if (!entry) return nullptr;
    vorn_function* function = entry->func;
    if (function->is_user_code() && !function->op_array.run_time_cache) {
        if (function->has(VORN_FN_IMMUTABLE)) { // shared read-only: the request gets a record of its own
            auto* copy = static_cast<vorn_function*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_op_array)));
            copy->op_array = function->op_array;
            copy->op_array.fn_flags &= ~VORN_FN_IMMUTABLE;
            // The table entry is redirected to the copy, so later lookups find the writable record
            // with its cache and don't copy again.
            entry->func = function = copy;
        }
        vm_alloc_run_time_cache(&function->op_array);
    }
    return function;
}

vorn_function* vorn_fetch_function_str(const char* lower_name, size_t length) {
    vorn_string* name = vorn_string_init(lower_name, length);
    vorn_function* function = vorn_fetch_function(name);
    vorn_string_release(name);
    return function;
}

void vorn_report_undefined_function(const vorn_string* name) {
    vorn_throw_error(nullptr, "Call to undefined function %s()", name->bytes);
}
void vorn_report_undefined_method(const vorn_class_entry* ce, const vorn_string* method) {
    vorn_throw_error(nullptr, "Call to undefined method %s::%s()", ce->name->bytes, method->bytes);
}
// Where the function has VORN_FN_ALLOW_STATIC this is only a notice, which may still throw, so
// callers look for a pending exception to learn whether the call may go on.
void vorn_report_static_call_of_instance_method(const vorn_function* function) {
    const char *class_name = function->common.scope->name->bytes, *name = name_of(function);
    if (function->has(VORN_FN_ALLOW_STATIC))
        vorn_error(E_DEPRECATED, "Non-static method %s::%s() should not be called statically", class_name, name);
    else vorn_throw_error(nullptr, "Non-static method %s::%s() cannot be called statically", class_name, name);
}
}

namespace {

// A class with its own hook decides alone, and the hook doesn't get the key.
vorn_function* find_static_method(vorn_class_entry* ce, vorn_string* name, const vval* key) {
    if (ce->get_static_method) return ce->get_static_method(ce, name);
    return vorn_std_get_static_method(ce, name, key);
}

// A method called through its class: found, or null with an exception pending.
vorn_function* require_static_method(vorn_class_entry* ce, vorn_string* name, const vval* key) {
    vorn_function* function = find_static_method(ce, name, key);
    // An exception that the lookup itself raised stands; no second one is thrown over it.
    if (!function && !executor_globals.exception) vorn_report_undefined_method(ce, name);
    return function;
}

// Instance methods may be called statically, with a deprecation; false when that threw.
bool admit_static_call(vorn_function* function) {
    if (function->has(VORN_FN_STATIC)) return true;
    vorn_report_static_call_of_instance_method(function);
    return !executor_globals.exception;
}

// What self points at depends on info: an object with FRAME_WITH_OBJECT, otherwise the called
// class, or null for a plain function. Any count that the flags promise to release must have been
// taken by the caller.
Frame* push_dynamic(vorn_function* function, uint32_t num_args, uint32_t info, void* self) {
    vm_ensure_run_time_cache(function);
    return vm_push_frame(FRAME_DYNAMIC | info, function, num_args, self);
}

Frame* prepare_class_method(vorn_string* class_name, vorn_string* method, uint32_t num_args) {
    vorn_string_copy(method); // the autoloader may empty the variable that has it
    vorn_class_entry* ce = vorn_fetch_class_by_name(class_name, nullptr, CLASS_FETCH_EXCEPTION);
    vorn_function* function = ce ? require_static_method(ce, method, nullptr) : nullptr;
    vorn_string_release(method);
    if (!function) return nullptr;
    if (function->has(VORN_FN_TRAMPOLINE) && !function->has(VORN_FN_STATIC)) { // the __call of the running object
        vorn_object* self = vorn_get_this_object(executor_globals.current_execute_data);
        // The frame will release the object when it ends, so it needs a count of its own beside
        // that of the running frame.
        ++self->gc.refcount;
        return push_dynamic(function, num_args, FRAME_WITH_OBJECT | FRAME_RELEASE_THIS, self);
    }
    return admit_static_call(function) ? push_dynamic(function, num_args, 0, ce) : nullptr;
}

} // namespace

Frame* vm_prepare_string_call(vorn_string* callable, uint32_t num_args) {
    std::string_view text = vorn_view(callable);
    // In "A::b" the last colon is at 2 and the one before it at 1, so the class is the first
    // character and the method starts at 3. A name with a single colon goes on as a function name.
    size_t colon = text.rfind(':');
    if (colon != text.npos && colon > 0 && text[colon - 1] == ':') {
        vorn_string* class_name = vorn_string_init(text.substr(0, colon - 1));
        vorn_string* method = vorn_string_init(text.substr(colon + 1));
        Frame* call = prepare_class_method(class_name, method, num_args);
        vorn_string_release(class_name);
        vorn_string_release(method);
        return call;
    }
    // "\foo" and "foo" name the same function.
    if (text.starts_with('\\')) text.remove_prefix(1);
    vorn_string* name = vorn_string_init(text);
    // Lowering in place is possible because the string was made just above and has no other
    // holder.
    vorn_str_tolower(name->bytes, name->len);
    vorn_function* function = vorn_fetch_function(name);
    vorn_string_release(name);
    if (function) return push_dynamic(function, num_args, 0, nullptr);
    // Reports the callable as it was written, not the lowered name.
    vorn_report_undefined_function(callable);
    return nullptr;
}

Frame* vm_prepare_array_call(vorn_array* callable, uint32_t num_args) {
    auto fail = [](const char* message) -> Frame* {
        vorn_throw_error(nullptr, "%s", message);
        return nullptr;
    };
    if (vorn_array_count(callable) != 2) return fail("Function name must be a string");
    vval *target = vorn_hash_index_find(callable, 0), *method = vorn_hash_index_find(callable, 1);
    if (!target || !method) return fail("Array callback has to contain indices 0 and 1");
    // The elements may be references, so the types are tested on what they refer to.
    target = vval_deref(target);
    method = vval_deref(method);
    if (!target->is_string() && !target->is_object())
        return fail("First array member is not a valid class name or object");
    if (!method->is_string()) return fail("Second array member is not a valid method");
    if (target->is_string()) return prepare_class_method(target->str, method->str, num_args);

    vorn_object* object = target->obj;
    vorn_class_entry* called = object->ce;
    // The handler gets the object's address and may put another object in its place. The frame
    // then holds that one, while a static method is still called on the class from before.
    vorn_function* function = object->handlers->get_method(&object, method->str, nullptr);
    if (!function) {
        if (!executor_globals.exception) vorn_report_undefined_method(object->ce, method->str);
        return nullptr;
    }
    if (function->has(VORN_FN_STATIC)) return push_dynamic(function, num_args, 0, called);
    // The array may be the object's last holder and may go before the call runs, so the frame
    // takes its own count.
    ++object->gc.refcount;
    return push_dynamic(function, num_args, FRAME_WITH_OBJECT | FRAME_RELEASE_THIS, object);
}

Frame* vm_prepare_object_call(vval* callable, uint32_t num_args) {
    vorn_class_entry* called = nullptr;
    vorn_function* function = nullptr;
    vorn_object* object = nullptr;
    auto get_closure = callable->obj->handlers->get_closure;
    if (!get_closure || get_closure(callable, &called, &function, &object) != SUCCESS) {
        if (!executor_globals.exception) vorn_throw_error(nullptr, "Function name must be a string");
        return nullptr;
    }
    uint32_t info = 0;
    // Only one thing is counted, the closure with the function inside it or else the object,
    // because release_this gives back only one. With both flags set, the closure would never be
    // released.
    if (function->has(VORN_FN_CLOSURE)) {
        ++closure_of(function)->gc.refcount;
        info = FRAME_CLOSURE;
        if (function->has(VORN_FN_FAKE_CLOSURE)) info |= FRAME_FAKE_CLOSURE;
    } else if (object) {
        ++object->gc.refcount;
        info = FRAME_RELEASE_THIS;
    }
    if (object) return push_dynamic(function, num_args, info | FRAME_WITH_OBJECT, object);
    // Without an object the frame gets the called class in its place.
    return push_dynamic(function, num_args, info, called);
}

namespace {

// Later runs of the instruction find the function in its cache slot.
VORN_INLINE Next push_function(Frame* f, Next op, vorn_function* function) {
    link_call(f, vm_push_frame(0, function, op->extended_value, nullptr));
    return op + 1;
}

// The same on a fast path; false when the stack's page is full.
VORN_INLINE bool push_if_room(Frame* f, Next op, uint32_t info, vorn_function* function, void* self) {
    uint32_t size = vm_frame_size(op->extended_value, function);
    // Nothing has been changed at this point, so the caller can still take its general path.
    if (VORN_UNLIKELY(!vm_has_room(size))) return false;
    link_call(f, vm_push_frame_here(size, info, function, op->extended_value, self));
    return true;
}

struct InitFcall {
    static VORN_INLINE Next run(Frame* f, Next op) {
        auto* function = static_cast<vorn_function*>(*cache_at(f, op->result));
        // op1 has the frame's size ready, which saves working it out from the function as
        // push_if_room does.
        if (VORN_UNLIKELY(!function || !vm_has_room(op->op1))) return detour<general>(f, op);
        link_call(f, vm_push_frame_here(op->op1, 0, function, op->extended_value, nullptr));
        return op + 1;
    }
    // Runs when the slot is empty, but also when the page is full. In that case the lookup is
    // merely repeated, and push_function isn't bound to the room left on the page.
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        vorn_string* name = operand2<Kind::Const>(f, op)->str;
        vorn_function* function = vorn_fetch_function(name);
        if (!function) {
            vorn_report_undefined_function(name);
            return resume_at(f);
        }
        *cache_at(f, op->result) = function;
        return push_function(f, op, function);
    }
};

// Namespaced calls fall back on the global function.
template <int Keys> struct InitFcallByName {
    static VORN_INLINE Next run(Frame* f, Next op) {
        auto* function = static_cast<vorn_function*>(*cache_at(f, op->result));
        return VORN_LIKELY(function && push_if_room(f, op, 0, function, nullptr)) ? op + 1 : detour<general>(f, op);
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval* names = operand2<Kind::Const>(f, op); // as written, then the keys
        vorn_function* function = nullptr;
        // With two keys the namespaced name is tried first and the global one only if that fails.
        // Whichever is found goes into the cache, so later runs don't ask again.
        for (int key = 1; !function && key <= Keys; ++key) function = vorn_fetch_function(names[key].str);
        if (!function) {
            vorn_report_undefined_function(names->str);
            return resume_at(f);
        }
        *cache_at(f, op->result) = function;
        return push_function(f, op, function);
    }
};

struct InitDynamicCall {
    template <Kind B>
    requires(B != Kind::None) static Next run(Frame* f, Next op) {
        // Resolving the callable may run other code or throw, so the frame must already say where
        // it stands.
        f->opline = op;
        vval *operand = operand2<B>(f, op), *callable = vval_deref(operand);
        Frame* call = nullptr;
        if (callable->is_string()) call = vm_prepare_string_call(callable->str, op->extended_value);
        else if (callable->is_object()) call = vm_prepare_object_call(callable, op->extended_value);
        else if (callable->is_array()) call = vm_prepare_array_call(callable->arr, op->extended_value);
        else {
            // An undefined variable is reported first. If that report threw, its exception stays
            // and the error below is left out.
            defined<B>(f, callable, op->op2);
            if (!executor_globals.exception) vorn_throw_error(nullptr, "Function name must be a string");
        }
        // The frame has its own count of a closure or object by now, so the operand may go even if
        // it was the last holder.
        free_operand<B>(operand);
        if (!call) return resume_at(f);
        if (is_tmpvar(B) && has_exception()) { // a destructor threw
            call->This.num_args = 0;           // nothing is sent yet
            vm_discard_call(call);
            return vm_rethrow(f);
        }
        link_call(f, call);
        return op + 1;
    }
};

struct InitUserCall {
    template <Kind B>
    requires(B != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval *operand = operand2<B>(f, op), callable;
        // Keeps the callable through the lookup, because the operand is freed before that. From
        // here on each way out has to release it.
        vorn_hold_callable(&callable, defined<B>(f, operand, op->op2));
        free_operand<B>(operand);
        vorn_fcall_info_cache found{};
        char* error = nullptr;
        vorn_function* function;
        uint32_t info = FRAME_DYNAMIC;
        void* self = nullptr;
        // Success may come with an error text as well, which then has to be freed here.
        if (vorn_is_callable_ex(&callable, nullptr, 0, nullptr, &found, &error)) {
            function = found.function_handler;
            if (error) { // the one soft error
                _efree(error);
                vorn_report_static_call_of_instance_method(function);
                if (has_exception()) {
                    vval_release_nogc(&callable);
                    return resume_at(f);
                }
            }
            // The called class is the starting value; an object found below takes its place.
            self = found.called_scope;
            // As in vm_prepare_object_call, either the closure or the object is counted, never
            // both.
            if (function->has(VORN_FN_CLOSURE)) {
                ++closure_of(function)->gc.refcount;
                info |= FRAME_CLOSURE | (function->has(VORN_FN_FAKE_CLOSURE) ? uint32_t{FRAME_FAKE_CLOSURE} : 0);
            } else if (found.object) {
                ++found.object->gc.refcount;
                info |= FRAME_RELEASE_THIS;
            }
            if (found.object) {
                self = found.object;
                info |= FRAME_WITH_OBJECT;
            }
            vm_ensure_run_time_cache(function);
        } else {
            // If this leaves no exception pending, the call goes on with an empty callee, so that
            // its arguments are still evaluated.
            vorn_internal_type_error(f->func->has(VORN_FN_STRICT_TYPES),
                                     "%s() expects parameter 1 to be a valid callback, %s",
                                     operand1<Kind::Const>(f, op)->str->bytes, error ? error : "");
            if (error) _efree(error);
            if (has_exception()) {
                vval_release_nogc(&callable);
                return resume_at(f);
            }
            function = &vorn_pass_function; // arguments and call still run; the result is null
        }
        Frame* call = vm_push_frame(info, function, op->extended_value, self);
        // The argument slots aren't written yet. If releasing the callable throws, vm_discard_call
        // would otherwise walk over unset values; the real number is put back below.
        call->This.num_args = 0; // nothing is sent yet
        vval_release_nogc(&callable);
        if (has_exception()) {
            vm_discard_call(call);
            return vm_rethrow(f);
        }
        call->This.num_args = op->extended_value;
        link_call(f, call);
        return op + 1;
    }
};

// A trampoline's record ends with its call, so a cached pointer to it would be left dangling.
bool may_be_cached(const vorn_function* function) {
    return function->type <= VORN_USER_FUNCTION && !function->has(VORN_FN_TRAMPOLINE | VORN_FN_NO_CALL_CACHE);
}

// A method name that a variable holds; null after an exception.
template <Kind B> vorn_string* method_name(Frame* f, Next op, const char* message) {
    vval* name = vval_deref(operand2<B>(f, op));
    if (VORN_LIKELY(name->is_string())) return name->str;
    defined<B>(f, name, op->op2);
    // The report of an undefined variable may already have thrown, and then that exception stays.
    if (!executor_globals.exception) vorn_throw_error(nullptr, "%s", message);
    return nullptr;
}

struct InitMethodCall {
    template <Kind A, Kind B>
    requires(B != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        // The quick path needs a literal name, because the cache slot remembers a class and its
        // method but not the name.
        if constexpr (A != Kind::Const && B == Kind::Const) {
            vval* value = A == Kind::None ? &f->This : f->slot(op->op1);
            if constexpr (A == Kind::Cv) value = vval_deref(value);
            if (VORN_LIKELY(value->is_object())) {
                vorn_object* object = value->obj;
                auto* method = static_cast<vorn_function*>(vm_finding_about(object->ce, cache_at(f, op->result)));
                // A call on $this takes no count, as the running frame keeps its object while the
                // call lasts.
                constexpr uint32_t info = FRAME_WITH_OBJECT | (A == Kind::None ? 0u : +FRAME_RELEASE_THIS);
                // Static methods go to general, since their frame gets the class instead of the
                // object.
                if (VORN_LIKELY(method && !method->has(VORN_FN_STATIC) && push_if_room(f, op, info, method, object))) {
                    if constexpr (A == Kind::Cv) ++object->gc.refcount; // a temporary's holder moves along
                    return op + 1;
                }
            }
        }
        return detour<general<A, B>>(f, op);
    }

    template <Kind A, Kind B> static VORN_NOINLINE Next general(Frame* f, Next op) {
        // For Kind::None the object is the frame's own $this. Tmp is named only to give the branch
        // that isn't taken a kind to compile with.
        vval* operand = A == Kind::None ? &f->This : operand1<(A == Kind::None ? Kind::Tmp : A)>(f, op);
        vorn_string* name = method_name<B>(f, op, "Method name must be a string");
        vval* value = vval_deref(operand);
        if (!name) return fail<A, B>(f, op);
        if (!value->is_object()) {
            if constexpr (A == Kind::None) {
                vorn_throw_error(nullptr, "Using $this when not in object context");
            } else {
                vorn_string_copy(name); // the notice may empty the variable that has it
                value = defined<A>(f, value, op->op1);
                if (!executor_globals.exception)
                    vorn_throw_error(nullptr, "Call to a member function %s() on %s", name->bytes,
                                     vorn_get_type_by_const(value->tag));
                vorn_string_release(name);
            }
            return fail<A, B>(f, op);
        }
        // given keeps the object as it was before get_method, which may replace it. The
        // comparisons below tell whether it did.
        vorn_object *object = value->obj, *given = object;
        vorn_class_entry* called = object->ce;
        void** cache = B == Kind::Const ? cache_at(f, op->result) : nullptr;
        vorn_function* method;
        if (cache && cache[0] == called) {
            method = static_cast<vorn_function*>(cache[1]);
        } else {
            if (!object->handlers->get_method) {
                vorn_throw_error(nullptr, "Object does not support method calls");
                return fail<A, B>(f, op);
            }
            method = object->handlers->get_method(&object, name, B == Kind::Const ? operand2<B>(f, op) + 1 : nullptr);
            if (!method) {
                if (!executor_globals.exception) vorn_report_undefined_method(object->ce, name);
                return fail<A, B>(f, op);
            }
            // If the object was replaced, the method belongs to the replacement and says nothing
            // about the class that was asked, so it isn't remembered.
            if (cache && object == given && may_be_cached(method)) {
                cache[0] = called;
                cache[1] = method;
            }
            vm_ensure_run_time_cache(method);
        }

        Frame* call;
        if (method->has(VORN_FN_STATIC)) {
            call = vm_push_frame(0, method, op->extended_value, called);
        } else if (A == Kind::None && object == given) { // the caller holds its own object, but no other
            call = vm_push_frame(FRAME_WITH_OBJECT, method, op->extended_value, object);
        } else {
            ++object->gc.refcount; // before the operand lets go
            call = vm_push_frame(FRAME_WITH_OBJECT | FRAME_RELEASE_THIS, method, op->extended_value, object);
        }
        // Freeing the operands may throw while the argument slots are still unset, so the frame
        // counts none until that is over.
        call->This.num_args = 0;
        free_operand<B>(operand2<B>(f, op));
        // For a temporary object with a count of 1 the count went to 2 above and returns to 1
        // here, the same outcome as the quick path's move.
        free_operand<A>(operand);
        if ((is_tmpvar(A) || is_tmpvar(B)) && has_exception()) {
            vm_discard_call(call);
            return vm_rethrow(f);
        }
        call->This.num_args = op->extended_value;
        link_call(f, call);
        return op + 1;
    }
    // Used only while both operands are still whole, and frees the temporaries among them. The
    // name goes first, then the object.
    template <Kind A, Kind B> static VORN_COLD Next fail(Frame* f, Next op) {
        if constexpr (is_tmpvar(B)) free_operand<B>(f->slot(op->op2));
        if constexpr (is_tmpvar(A)) free_operand<A>(f->slot(op->op1));
        return resume_at(f);
    }
};

// The class that an operand names: a literal (cached), a variable's, or self, parent, static.
template <Kind A> VORN_INLINE vorn_class_entry* class_operand(Frame* f, Next op, void** cache) {
    if constexpr (A == Kind::Const) {
        if (VORN_LIKELY(*cache)) return static_cast<vorn_class_entry*>(*cache);
        vval* name = operand1<A>(f, op);
        vorn_class_entry* ce =
            vorn_fetch_class_by_name(name->str, name + 1, CLASS_FETCH_BY_NAME | CLASS_FETCH_EXCEPTION);
        // Only a class that was found is remembered; after a failure the next run looks again.
        if (ce) *cache = ce;
        return ce;
    } else if constexpr (A == Kind::None) {
        // Here op1 is no slot but the fetch type, which tells self, parent and static apart.
        return vorn_fetch_class(nullptr, op->op1);
    } else {
        return f->slot(op->op1)->ce;
    }
}

struct InitStaticMethodCall {
    template <Kind A, Kind B>
    requires(A != Kind::Cv) static VORN_INLINE Next run(Frame* f, Next op) {
        if constexpr (B == Kind::Const && !is_tmpvar(A)) {
            void** cache = cache_at(f, op->result);
            auto* method = static_cast<vorn_function*>(cache[1]);
            // Says whether the class is certain without looking it up: a literal, or self as long
            // as the running function's scope is the class that the cache was filled for.
            bool known = A == Kind::Const || (op->op1 & CLASS_FETCH_MASK) == CLASS_FETCH_SELF;
            if constexpr (A == Kind::None) known = known && cache[0] == f->func->common.scope;
            // An instance method needs a decision about $this, which general makes.
            if (VORN_LIKELY(known && method && method->has(VORN_FN_STATIC))) {
                // With self, the called class comes from the running frame. If B extends A and
                // B::run(), defined in A, calls self::make(), the method is sought in A but called
                // as B.
                void* called = A == Kind::Const ? cache[0] : f->This.is_object() ? f->This.obj->ce : f->This.ce;
                if (VORN_LIKELY(push_if_room(f, op, 0, method, called))) return op + 1;
            }
        }
        return detour<general<A, B>>(f, op);
    }
    template <Kind A, Kind B> static VORN_NOINLINE Next general(Frame* f, Next op) {
        void** cache = cache_at(f, op->result);
        vorn_class_entry* ce;
        vorn_function* method;
        if (A == Kind::Const && B == Kind::Const && cache[0]) {
            ce = static_cast<vorn_class_entry*>(cache[0]);
            method = static_cast<vorn_function*>(cache[1]);
            // class_operand may have filled in the class alone, so a known class doesn't mean a
            // known method.
            if (!method) method = find<B>(f, op, ce, cache);
        } else {
            ce = class_operand<A>(f, op, cache);
            if (!ce) {
                // find would have freed the name, but it isn't reached.
                if constexpr (is_tmpvar(B)) free_operand<B>(f->slot(op->op2));
                return resume_at(f);
            }
            if (A != Kind::Const && B == Kind::Const && cache[0] == ce && cache[1])
                method = static_cast<vorn_function*>(cache[1]);
            else method = find<B>(f, op, ce, cache);
        }
        if (!method) return resume_at(f);

        vorn_object* self = f->this_object();
        Frame* call;
        // A class name in front of an instance method keeps $this if the object is of that class,
        // as in a call of a parent's method. No count is taken, because the running frame holds
        // the object.
        if (!method->has(VORN_FN_STATIC) && self && instanceof_function(self->ce, ce)) {
            call = vm_push_frame(FRAME_WITH_OBJECT, method, op->extended_value, self);
        } else {
            if (!admit_static_call(method)) {
                // No frame was made that could free the record at its end, so it has to go here.
                if (method->has(VORN_FN_TRAMPOLINE)) free_trampoline(method);
                return resume_at(f);
            }
            // parent:: and self:: keep the class that was called.
            uint32_t fetch = op->op1 & CLASS_FETCH_MASK;
            if (A == Kind::None && (fetch == CLASS_FETCH_PARENT || fetch == CLASS_FETCH_SELF))
                ce = self ? self->ce : f->This.ce;
            call = vm_push_frame(0, method, op->extended_value, ce);
        }
        link_call(f, call);
        return op + 1;
    }

    // Returns the method ready to run, or null with an exception pending. A temporary name is
    // freed here on success and on failure, so callers must not free it again.
    template <Kind B> static vorn_function* find(Frame* f, Next op, vorn_class_entry* ce, void** cache) {
        vorn_function* method;
        // No second operand means that the constructor is called.
        if constexpr (B == Kind::None) {
            method = ce->constructor;
            if (!method) {
                vorn_throw_error(nullptr, "Cannot call constructor");
                return nullptr;
            }
            vorn_object* self = f->this_object();
            // A private constructor may be called only if the running object is of the very class
            // that declares it.
            if (self && self->ce != method->common.scope && method->has(VORN_FN_PRIVATE)) {
                vorn_throw_error(nullptr, "Cannot call private %s::__construct()", ce->name->bytes);
                return nullptr;
            }
        } else if constexpr (B == Kind::Const) {
            vval* name = operand2<B>(f, op);
            method = require_static_method(ce, name->str, name + 1);
            if (method && may_be_cached(method)) {
                cache[0] = ce;
                cache[1] = method;
            }
        } else {
            vorn_string* name = method_name<B>(f, op, "Function name must be a string");
            method = name ? require_static_method(ce, name, nullptr) : nullptr;
            free_operand<B>(f->slot(op->op2));
            // Freeing the name may have run a destructor that threw, and then the method isn't
            // used.
            if (method && is_tmpvar(B) && has_exception()) return nullptr;
        }
        if (method) vm_ensure_run_time_cache(method);
        return method;
    }
};

struct New {
    template <Kind A>
    requires(A != Kind::Cv) static VORN_INLINE Next run(Frame* f, Next op) {
        f->opline = op;
        vval* object = result(f, op);
        vorn_class_entry* ce = class_operand<A>(f, op, A == Kind::Const ? cache_at(f, op->op2) : nullptr);
        vorn_function* constructor;
        if (VORN_LIKELY(ce && is_ordinary(ce))) {
            object->set_object(vorn_objects_make(ce));
            constructor = ce->constructor;
        } else if (ce && object_init_ex(object, ce) == SUCCESS) {
            constructor = object->obj->handlers->get_constructor(object->obj);
            if (!constructor && has_exception()) { // it was never constructed, so it isn't destructed
                object->obj->gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
                return resume_at(f);
            }
        } else {
            // There is no object, so the result is marked as holding nothing before control
            // leaves.
            object->set_undef();
            return has_exception() ? vm_rethrow(f) : resume_at(f);
        }
        if (!constructor) {
            // With no constructor and no arguments, the instruction behind this one is the call
            // itself. Going on at op + 2 skips it, so no frame is made.
            if (op->extended_value == 0 && op[1].opcode == VORN_DO_FCALL) return op + 2;
            constructor = &vorn_pass_function; // its call holds the object while the arguments are evaluated
        }
        vm_ensure_run_time_cache(constructor);
        // The result has one count and the frame takes a second, so a new object starts its
        // constructor with 2. If the constructor fails, release_this gives up both.
        ++object->obj->gc.refcount;
        link_call(f, vm_push_frame(FRAME_WITH_OBJECT | FRAME_CONSTRUCTOR | FRAME_RELEASE_THIS, constructor,
                                   op->extended_value, object->obj));
        return op + 1;
    }
    // Anybody may make its objects, and nothing has to run for that but the constructor.
    static VORN_INLINE bool is_ordinary(const vorn_class_entry* ce) {
        // A constructor that isn't public goes the slow way, where get_constructor is asked and
        // may refuse.
        return !ce->has(VORN_CLASS_NO_OBJECTS) && ce->has(VORN_CLASS_CONSTANTS_UPDATED) && !ce->create_object &&
               (!ce->constructor || ce->constructor->has(VORN_FN_PUBLIC));
    }
};

} // namespace

// The two by-name opcodes share a handler and differ in the number of keys that follow the name:
// one for a plain name, two for a namespaced one.
const vm_entry vm_callee[] = {
    instruction<VORN_INIT_FCALL, InitFcall>(),
    instruction<VORN_INIT_FCALL_BY_NAME, InitFcallByName<1>>(),
    instruction<VORN_INIT_NS_FCALL_BY_NAME, InitFcallByName<2>>(),
    instruction<VORN_INIT_DYNAMIC_CALL, InitDynamicCall>(),
    instruction<VORN_INIT_USER_CALL, InitUserCall>(),
    instruction<VORN_INIT_METHOD_CALL, InitMethodCall>(),
    instruction<VORN_INIT_STATIC_METHOD_CALL, InitStaticMethodCall>(),
    instruction<VORN_NEW, New>(),
    {},
};
