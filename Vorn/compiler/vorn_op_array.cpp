// Life of op arrays and function records.
#include <algorithm>
#include <cstdlib>

#include "Vorn/runtime/vorn_extensions.h"
#include "vorn_gen.h"

namespace {

// Argument information in the form of user functions, from its true start.
void free_arg_info(vorn_arg_info* info, uint32_t count, bool has_return_type, bool variadic) {
    // The return type's record lies just before the first argument, so info[-1] is where the
    // allocation starts. Stepping back covers its names in the loop and gives _efree the pointer
    // it needs.
    if (has_return_type) --info, ++count;
    // A variadic parameter has one more record behind the counted ones: a return type, two
    // arguments and a variadic make 1 + 2 + 1 = 4.
    count += variadic;
    for (uint32_t i = 0; i < count; ++i) {
        if (info[i].name) vorn_string_release(info[i].name);
        if (info[i].type.is_class()) vorn_string_release(info[i].type.class_name());
    }
    _efree(info);
}

} // namespace

void vorn_tell_extensions(uint32_t flag, void (*vorn_extension::*hook)(vorn_op_array*), vorn_op_array* op_array) {
    // Without the flag the list isn't walked at all. With it, extensions that leave this hook null
    // are still passed over.
    if (!(vorn_extension_flags & flag)) return;
    for (vorn_llist_element* element = vorn_extensions.head; element; element = element->next)
        if (auto* told = reinterpret_cast<vorn_extension*>(element->data)->*hook) told(op_array);
}

extern "C" {

void vorn_set_function_arg_flags(vorn_function* function) {
    vorn_function_head& head = function->common;
    std::memset(head.arg_flags, 0, sizeof head.arg_flags);
    if (!head.arg_info) return;
    uint32_t word = 0, last = std::min(head.arg_count, VORN_QUICK_ARGS);
    // Two bits for each argument, from bit 8 up: argument 1 gets bits 8 and 9, argument 2 bits 10
    // and 11. Bits 0 to 7 stay free for the type.
    auto set = [&](uint32_t n, const vorn_arg_info& info) { word |= (info.by_reference & 3u) << ((n + 3) * 2); };
    for (uint32_t n = 1; n <= last; ++n) set(n, head.arg_info[n - 1]);
    // Arguments past the declared ones are passed the way the variadic parameter is, whose record
    // follows the last counted one.
    if (function->has(VORN_FN_VARIADIC))
        for (uint32_t n = last + 1; n <= VORN_QUICK_ARGS; ++n) set(n, head.arg_info[head.arg_count]);
    // The copy below overwrites the first four bytes of the head, the type among them, so the type
    // has to be in the word.
    word |= head.type;
    std::memcpy(&head, &word, sizeof word);
}

vorn_string* vorn_get_compiled_variable_name(const vorn_op_array* op_array, uint32_t offset) {
    return op_array->cv_names[vorn_cv_index(offset)];
}

void init_op_array(vorn_op_array* op_array, uint8_t type, uint32_t size) {
    *op_array = {};
    op_array->type = type;
    // The count has its own allocation because copies of an op array share it through the pointer.
    op_array->refcount = emalloc<uint32_t>();
    *op_array->refcount = 1;
    op_array->opcodes = emalloc_array<vorn_op>(size);
    op_array->filename = compiler_globals.compiled_filename;
    vorn_tell_extensions(VORN_EXTENSIONS_HAVE_OP_ARRAY_CTOR, &vorn_extension::op_array_ctor, op_array);
}

void destroy_op_array(vorn_op_array* op_array) {
    // Each copy counts its own hold on the static variables, as function_add_ref does, so this
    // comes before the test of the shared count. Immutable arrays aren't counted.
    if (vorn_array* statics = op_array->static_variables; statics && !statics->is_immutable())
        if (--statics->gc.refcount == 0) vorn_array_destroy(statics);
    if (op_array->run_time_cache && !op_array->name) {
        vorn_free_run_time_cache(op_array->run_time_cache);
        op_array->run_time_cache = nullptr;
    }
    // A null count means that this op array doesn't own its code. Otherwise only the last holder
    // goes on to free what the copies share.
    if (!op_array->refcount || --*op_array->refcount > 0) return;
    // Extensions look at the code that goes, so they come first.
    if (op_array->fn_flags & VORN_FN_DONE_PASS_TWO)
        vorn_tell_extensions(VORN_EXTENSIONS_HAVE_OP_ARRAY_DTOR, &vorn_extension::op_array_dtor, op_array);

    _efree(op_array->refcount);
    for (int32_t i = op_array->cv_count; i-- > 0;) vorn_string_release(op_array->cv_names[i]);
    _efree(op_array->cv_names);
    // After pass two the literals lie in the opcodes' block, so their values must be released
    // before that block is freed.
    for (int32_t i = 0; i < op_array->literal_count; ++i) vval_release_nogc(&op_array->literals[i]);
    if (!(op_array->fn_flags & VORN_FN_DONE_PASS_TWO))
        _efree(op_array->literals); // else part of the instructions' block
    _efree(op_array->opcodes);
    vorn_string_release_maybe(op_array->name);
    vorn_string_release_maybe(op_array->doc_comment);
    _efree(op_array->live_ranges);
    _efree(op_array->try_catch);
    if (op_array->arg_info)
        free_arg_info(op_array->arg_info, op_array->arg_count, op_array->fn_flags & VORN_FN_HAS_RETURN_TYPE,
                      op_array->fn_flags & VORN_FN_VARIADIC);
}

void vorn_function_dtor(vval* value) {
    vorn_function* function = value->func;
    if (function->is_user_code()) return destroy_op_array(&function->op_array);
    vorn_function_head& head = function->common;
    vorn_string_release_maybe(head.name);
    // With a scope set, the table is left alone. The count below includes the record of the return
    // type in front and that of a variadic parameter behind.
    if (function->has(VORN_FN_HAS_RETURN_TYPE | VORN_FN_HAS_TYPE_HINTS) && !head.scope && head.arg_info) {
        // Registration made a persistent copy of the static table for the sake of class names.
        vorn_arg_info* info = head.arg_info - 1;
        uint32_t count = 1 + head.arg_count + function->has(VORN_FN_VARIADIC);
        for (uint32_t i = 0; i < count; ++i)
            if (info[i].type.is_class()) vorn_string_release(info[i].type.class_name());
        std::free(info);
    }
    if (!function->has(VORN_FN_ARENA_ALLOCATED)) std::free(function);
}

void destroy_vorn_function(vorn_function* function) {
    vval slot;
    slot.set_ptr(function);
    vorn_function_dtor(&slot);
}

void function_add_ref(vorn_function* function) {
    if (!function->is_user_code()) {
        if (function->common.name) vorn_string_copy(function->common.name);
        return;
    }
    vorn_op_array& code = function->op_array;
    if (code.refcount) ++*code.refcount;
    if (code.static_variables && !code.static_variables->is_immutable()) ++code.static_variables->gc.refcount;
    // The copy must not keep the other's cache: for code without a name, destroy_op_array would
    // free the same cache twice.
    code.run_time_cache = nullptr;
}
}
