#include "vorn_llist.h"

#include <cstring>
#include <utility>

#include "vorn_alloc.h"
#include "vorn_sort.h"

static vorn_llist_element* new_element(const vorn_llist* list, const void* data) {
    auto* element =
        static_cast<vorn_llist_element*>(pemalloc(sizeof(vorn_llist_element) + list->size, list->persistent));
    std::memcpy(element->data, data, list->size);
    return element;
}

static void link_between(vorn_llist* list, vorn_llist_element* prev, vorn_llist_element* element,
                         vorn_llist_element* next) {
    element->prev = prev;
    element->next = next;
    (prev ? prev->next : list->head) = element;
    (next ? next->prev : list->tail) = element;
    ++list->count;
}

static void remove(vorn_llist* list, vorn_llist_element* element) {
    (element->prev ? element->prev->next : list->head) = element->next;
    (element->next ? element->next->prev : list->tail) = element->prev;
    --list->count;
    if (list->dtor) list->dtor(element->data);
    pefree(element, list->persistent);
}

void vorn_llist_init(vorn_llist* list, size_t size, vorn_llist_dtor_func dtor, uint8_t persistent) {
    *list = {};
    list->size = size;
    list->dtor = dtor;
    list->persistent = persistent;
}

void vorn_llist_add_element(vorn_llist* list, const void* data) {
    link_between(list, list->tail, new_element(list, data), nullptr);
}

void vorn_llist_prepend_element(vorn_llist* list, const void* data) {
    link_between(list, nullptr, new_element(list, data), list->head);
}

void vorn_llist_del_element(vorn_llist* list, void* data, int (*compare)(void* element, void* data)) {
    for (vorn_llist_element* element = list->head; element; element = element->next)
        if (compare(element->data, data)) return remove(list, element);
}

void vorn_llist_remove_tail(vorn_llist* list) {
    if (list->tail) remove(list, list->tail);
}

void vorn_llist_destroy(vorn_llist* list) {
    while (list->head) remove(list, list->head);
}

void vorn_llist_clean(vorn_llist* list) { vorn_llist_destroy(list); }

void vorn_llist_copy(vorn_llist* target, const vorn_llist* source) {
    vorn_llist_init(target, source->size, source->dtor, source->persistent);
    for (vorn_llist_element* element = source->head; element; element = element->next)
        vorn_llist_add_element(target, element->data);
}

void vorn_llist_apply(vorn_llist* list, void (*function)(void* data)) {
    for (vorn_llist_element* element = list->head; element; element = element->next) function(element->data);
}

void vorn_llist_apply_with_argument(vorn_llist* list, void (*function)(void* data, void* argument), void* argument) {
    for (vorn_llist_element* element = list->head; element; element = element->next) function(element->data, argument);
}

void vorn_llist_apply_with_arguments(vorn_llist* list, void (*function)(void* data, int count, va_list arguments),
                                     int count, ...) {
    va_list arguments;
    va_start(arguments, count);
    for (vorn_llist_element* element = list->head; element; element = element->next) {
        va_list own;
        va_copy(own, arguments);
        function(element->data, count, own);
        va_end(own);
    }
    va_end(arguments);
}

void vorn_llist_apply_with_del(vorn_llist* list, int (*function)(void* data)) {
    for (vorn_llist_element *element = list->head, *next; element; element = next) {
        next = element->next;
        if (function(element->data)) remove(list, element);
    }
}

static void vorn_llist_swap(void* a, void* b) {
    std::swap(*static_cast<vorn_llist_element**>(a), *static_cast<vorn_llist_element**>(b));
}

void vorn_llist_sort(vorn_llist* list, vorn_llist_compare_func compare) {
    size_t count = list->count;
    if (!count) return;
    auto** elements = emalloc_array<vorn_llist_element*>(count);
    size_t at = 0;
    for (vorn_llist_element* element = list->head; element; element = element->next) elements[at++] = element;
    vorn_sort(elements, count, sizeof *elements, reinterpret_cast<vorn_sort_compare_func>(compare), vorn_llist_swap);
    list->head = list->tail = nullptr;
    list->count = 0;
    for (at = 0; at < count; ++at) link_between(list, list->tail, elements[at], nullptr);
    _efree(elements);
}

size_t vorn_llist_count(const vorn_llist* list) { return list->count; }

static void* data_of(vorn_llist_element* element) { return element ? element->data : nullptr; }

void* vorn_llist_get_first_ex(vorn_llist* list, vorn_llist_position* pos) {
    return data_of(*(pos ? pos : &list->traverse) = list->head);
}

void* vorn_llist_get_last_ex(vorn_llist* list, vorn_llist_position* pos) {
    return data_of(*(pos ? pos : &list->traverse) = list->tail);
}

void* vorn_llist_get_next_ex(vorn_llist* list, vorn_llist_position* pos) {
    vorn_llist_position& at = pos ? *pos : list->traverse;
    return at ? data_of(at = at->next) : nullptr;
}

void* vorn_llist_get_prev_ex(vorn_llist* list, vorn_llist_position* pos) {
    vorn_llist_position& at = pos ? *pos : list->traverse;
    return at ? data_of(at = at->prev) : nullptr;
}

static char* element_at(const vorn_stack* stack, int index) {
    return static_cast<char*>(stack->elements) + static_cast<size_t>(index) * stack->size;
}

int vorn_stack_init(vorn_stack* stack, int size) {
    *stack = {size, 0, 0, nullptr};
    return 0;
}

int vorn_stack_push(vorn_stack* stack, const void* element) {
    if (stack->top >= stack->max) {
        stack->elements = _safe_erealloc(stack->elements, stack->size, stack->max + 16, 0);
        stack->max += 16;
    }
    std::memcpy(element_at(stack, stack->top), element, stack->size);
    return stack->top++;
}

void* vorn_stack_top(const vorn_stack* stack) { return stack->top > 0 ? element_at(stack, stack->top - 1) : nullptr; }

int vorn_stack_del_top(vorn_stack* stack) {
    --stack->top;
    return 0;
}

int vorn_stack_int_top(const vorn_stack* stack) {
    void* top = vorn_stack_top(stack);
    return top ? *static_cast<int*>(top) : -1;
}

int vorn_stack_is_empty(const vorn_stack* stack) { return stack->top == 0; }
int vorn_stack_count(const vorn_stack* stack) { return stack->top; }
void* vorn_stack_base(const vorn_stack* stack) { return stack->elements; }

// Until the first answer other than 0.
template <class Function> static void apply(vorn_stack* stack, int mode, Function function) {
    if (mode == VORN_STACK_APPLY_TOPDOWN) {
        for (int i = stack->top; i-- > 0;)
            if (function(element_at(stack, i))) return;
    } else if (mode == VORN_STACK_APPLY_BOTTOMUP) {
        for (int i = 0; i < stack->top; ++i)
            if (function(element_at(stack, i))) return;
    }
}

void vorn_stack_apply(vorn_stack* stack, int mode, int (*function)(void* element)) { apply(stack, mode, function); }

void vorn_stack_apply_with_argument(vorn_stack* stack, int mode, int (*function)(void* element, void* argument),
                                    void* argument) {
    apply(stack, mode, [=](void* element) { return function(element, argument); });
}

void vorn_stack_clean(vorn_stack* stack, void (*function)(void* element), bool free_elements) {
    if (function)
        for (int i = 0; i < stack->top; ++i) function(element_at(stack, i));
    if (free_elements) {
        vorn_stack_destroy(stack);
        stack->top = stack->max = 0;
    }
}

int vorn_stack_destroy(vorn_stack* stack) {
    _efree(stack->elements);
    stack->elements = nullptr;
    return 0;
}

static void reserve(vorn_ptr_stack* stack, int count) {
    if (stack->top + count <= stack->max) return;
    constexpr int block = 64;
    const int max = stack->max + (stack->top + count - stack->max + block - 1) / block * block;
    stack->elements = static_cast<void**>(perealloc(stack->elements, max * sizeof(void*), stack->persistent));
    stack->max = max;
    stack->top_element = stack->elements + stack->top;
}

void vorn_ptr_stack_init_ex(vorn_ptr_stack* stack, bool persistent) {
    *stack = {};
    stack->persistent = persistent;
}

void vorn_ptr_stack_init(vorn_ptr_stack* stack) { vorn_ptr_stack_init_ex(stack, false); }

void vorn_ptr_stack_push(vorn_ptr_stack* stack, void* pointer) {
    reserve(stack, 1);
    ++stack->top;
    *stack->top_element++ = pointer;
}

void* vorn_ptr_stack_pop(vorn_ptr_stack* stack) {
    --stack->top;
    return *--stack->top_element;
}

void vorn_ptr_stack_n_push(vorn_ptr_stack* stack, int count, ...) {
    reserve(stack, count);
    va_list pointers;
    va_start(pointers, count);
    while (count-- > 0) vorn_ptr_stack_push(stack, va_arg(pointers, void*));
    va_end(pointers);
}

void vorn_ptr_stack_n_pop(vorn_ptr_stack* stack, int count, ...) {
    va_list targets;
    va_start(targets, count);
    while (count-- > 0) *va_arg(targets, void**) = vorn_ptr_stack_pop(stack);
    va_end(targets);
}

void vorn_ptr_stack_apply(vorn_ptr_stack* stack, void (*function)(void* pointer)) {
    for (int i = stack->top; i-- > 0;) function(stack->elements[i]);
}

void vorn_ptr_stack_reverse_apply(vorn_ptr_stack* stack, void (*function)(void* pointer)) {
    for (int i = 0; i < stack->top; ++i) function(stack->elements[i]);
}

void vorn_ptr_stack_clean(vorn_ptr_stack* stack, void (*function)(void* pointer), bool free_elements) {
    vorn_ptr_stack_apply(stack, function);
    if (free_elements)
        while (stack->top) pefree(vorn_ptr_stack_pop(stack), stack->persistent);
    stack->top = 0;
    stack->top_element = stack->elements;
}

void vorn_ptr_stack_destroy(vorn_ptr_stack* stack) {
    if (stack->elements) pefree(stack->elements, stack->persistent);
}

int vorn_ptr_stack_num_elements(const vorn_ptr_stack* stack) { return stack->top; }
