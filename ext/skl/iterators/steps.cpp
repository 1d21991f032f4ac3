#include "steps.h"

#include "Vorn/vm/vorn_holds.h"
#include "dual_iterator.h"
#include "main/kiv.h"
#include "recursive_iterator.h"

vorn_string* skl_text_of(const vval& cell) {
    vval copy = skl_copy_of(cell);
    vorn_string* text = vval_get_string(&copy);
    vval_release(&copy);
    return text;
}

void skl_complain_unconstructed() {
    vorn_throw_exception(skl_ce_LogicException,
                         "The object is in an invalid state as the parent constructor was not called", 0);
}

namespace {

// The object that an outer iterator walks now, or null.
vorn_object* walked_by(vorn_object* outer) {
    if (vorn_native_class<skl_dual_iterator>::owns(outer)) {
        const vval& inner = vorn_native<skl_dual_iterator>(outer)->inner;
        return inner.is_object() ? inner.obj : nullptr;
    }
    auto* recursive = vorn_native<skl_recursive_iterator>(outer);
    if (recursive->is_built()) return recursive->deepest().object.obj;
    kiv_error_docref0(nullptr, E_ERROR, "The %s instance wasn't initialized properly", outer->ce->name->bytes);
    return nullptr;
}

} // namespace

vorn_function* skl_outer_iterator_get_method(vorn_object** object, vorn_string* name, const vval* key) {
    const vorn_object* asked = *object;
    vorn_function* method = nullptr;
    // Iterators can be put around each other in a ring. A chain that is none has fewer links than there are objects.
    for (uint32_t links = executor_globals.objects_store.top; links; --links) {
        auto get_method = (*object)->handlers->get_method;
        if (get_method != skl_outer_iterator_get_method) {
            if (get_method) method = get_method(object, name, key);
            break;
        }
        vorn_object* inner = walked_by(*object);
        method = vorn_std_get_method(object, name, key);
        if (method || !inner || executor_globals.exception) break;
        *object = inner;
    }
    // A callable holds only the outer iterator, which may move on to another inner one between two calls.
    if (method && *object != asked) vorn_hold_for_call(&(*object)->gc);
    return method;
}
