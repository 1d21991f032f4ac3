// Doubly linked list, stack of fixed-size elements, stack of pointers.
//
// Lists and stacks own their memory and copy the elements into it byte by byte. A pointer to an element is borrowed.
// Nothing here fails, but for the fatal error when memory runs out.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

struct vorn_llist_element {
    vorn_llist_element* next;
    vorn_llist_element* prev;
    alignas(8) char data[];
};

using vorn_llist_position = vorn_llist_element*;
using vorn_llist_dtor_func = void (*)(void* data);
using vorn_llist_compare_func = int (*)(const vorn_llist_element** a, const vorn_llist_element** b);

struct vorn_llist {
    vorn_llist_element* head;
    vorn_llist_element* tail;
    size_t count;
    size_t size;
    vorn_llist_dtor_func dtor;
    uint8_t persistent;
    vorn_llist_position traverse; // used where a caller gives no cursor
};

struct vorn_stack {
    int size;
    int top;
    int max;
    void* elements;
};

struct vorn_ptr_stack {
    int top;
    int max;
    void** elements;
    void** top_element;
    uint8_t persistent;
};

enum : int { VORN_STACK_APPLY_TOPDOWN = 1, VORN_STACK_APPLY_BOTTOMUP = 2 };

extern "C" {
// Prepares an empty list of elements of this size. The destructor, which may be null, gets each element that leaves.
void vorn_llist_init(vorn_llist* list, size_t size, vorn_llist_dtor_func dtor, uint8_t persistent);

// These add a copy of the element at the end or at the start.
void vorn_llist_add_element(vorn_llist* list, const void* data);
void vorn_llist_prepend_element(vorn_llist* list, const void* data);

// These remove the first element for which compare is not 0, the last one, or all. The list can be used again
// afterwards.
void vorn_llist_del_element(vorn_llist* list, void* data, int (*compare)(void* element, void* data));
void vorn_llist_remove_tail(vorn_llist* list);
void vorn_llist_destroy(vorn_llist* list);
void vorn_llist_clean(vorn_llist* list);

// Makes the target a new list with the same bytes and the same destructor; what the elements point to is not copied.
void vorn_llist_copy(vorn_llist* target, const vorn_llist* source);

// These call the function for each element. The last removes those for which it returns a value other than 0.
void vorn_llist_apply(vorn_llist* list, void (*function)(void* data));
void vorn_llist_apply_with_argument(vorn_llist* list, void (*function)(void* data, void* argument), void* argument);
void vorn_llist_apply_with_arguments(vorn_llist* list, void (*function)(void* data, int count, va_list arguments),
                                     int count, ...);
void vorn_llist_apply_with_del(vorn_llist* list, int (*function)(void* data));

// These sort the list in place and count its elements.
void vorn_llist_sort(vorn_llist* list, vorn_llist_compare_func compare);
size_t vorn_llist_count(const vorn_llist* list);

// These move a position (null: the list's own) and return the element there, or null past either end.
void* vorn_llist_get_first_ex(vorn_llist* list, vorn_llist_position* pos);
void* vorn_llist_get_last_ex(vorn_llist* list, vorn_llist_position* pos);
void* vorn_llist_get_next_ex(vorn_llist* list, vorn_llist_position* pos);
void* vorn_llist_get_prev_ex(vorn_llist* list, vorn_llist_position* pos);

// Pushing returns the new element's index, and may move all elements. The top of an empty stack is null, or -1 as an
// int; it must not be deleted. A walk ends when the function returns a value other than 0.
int vorn_stack_init(vorn_stack* stack, int size);
int vorn_stack_push(vorn_stack* stack, const void* element);
void* vorn_stack_top(const vorn_stack* stack);
int vorn_stack_del_top(vorn_stack* stack);
int vorn_stack_int_top(const vorn_stack* stack);
int vorn_stack_is_empty(const vorn_stack* stack);
int vorn_stack_count(const vorn_stack* stack);
void* vorn_stack_base(const vorn_stack* stack);
void vorn_stack_apply(vorn_stack* stack, int mode, int (*function)(void* element));
void vorn_stack_apply_with_argument(vorn_stack* stack, int mode, int (*function)(void* element, void* argument),
                                    void* argument);
void vorn_stack_clean(vorn_stack* stack, void (*function)(void* element), bool free_elements);
int vorn_stack_destroy(vorn_stack* stack);

// A stack of pointers does not own what they point to, but cleaning frees that if free_elements is set. An empty one
// must not be popped.
void vorn_ptr_stack_init(vorn_ptr_stack* stack);
void vorn_ptr_stack_init_ex(vorn_ptr_stack* stack, bool persistent);
void vorn_ptr_stack_n_push(vorn_ptr_stack* stack, int count, ...);
void vorn_ptr_stack_n_pop(vorn_ptr_stack* stack, int count, ...);
void vorn_ptr_stack_push(vorn_ptr_stack* stack, void* pointer);
void* vorn_ptr_stack_pop(vorn_ptr_stack* stack);
void vorn_ptr_stack_apply(vorn_ptr_stack* stack, void (*function)(void* pointer));
void vorn_ptr_stack_reverse_apply(vorn_ptr_stack* stack, void (*function)(void* pointer));
void vorn_ptr_stack_clean(vorn_ptr_stack* stack, void (*function)(void* pointer), bool free_elements);
void vorn_ptr_stack_destroy(vorn_ptr_stack* stack);
int vorn_ptr_stack_num_elements(const vorn_ptr_stack* stack);
}

// This is vorn_llist_apply for a function that takes the elements by their own type.
template <class T> inline void vorn_llist_for_each(vorn_llist* list, void (*function)(T* data)) {
    vorn_llist_apply(list, reinterpret_cast<void (*)(void*)>(function));
}
