#include "container.h"

#include "Vorn/base/vorn_marks.h"
#include "Vorn/base/vorn_platform.h"

int skl_count_by_override(const vorn_override& count_method, vorn_object* object, int64_t* count) {
    vval answer;
    bool answered = count_method.call(object, &answer);
    *count = answered ? vval_get_long(&answer) : 0;
    vval_release(&answer);
    return answered ? SUCCESS : FAILURE;
}

int skl_compare_containers(vval* a, vval* b, vval (*content_of)(vorn_object*)) {
    if (a->obj->ce != b->obj->ce) return 1;
    if (vorn_is_marked(&a->obj->gc) || vorn_stack_is_short())
        vorn_error_noreturn(E_ERROR, "Nesting level too deep - recursive dependency?");
    vval held[] = {skl_copy_of(*a), skl_copy_of(*b), content_of(a->obj), content_of(b->obj)};
    vorn_object* first = a->obj;
    vorn_set_mark(&first->gc);
    int order = vorn_compare_arrays(&held[2], &held[3]);
    vorn_remove_mark(&first->gc);
    if (order == 0) order = vorn_std_compare_objects(&held[0], &held[1]);
    for (vval& value : held) vval_release(&value);
    return order;
}
