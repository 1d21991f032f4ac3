// RecursiveIteratorIterator, which walks a tree depth first as one flat iterator, and RecursiveTreeIterator, which
// draws it. They share one record.
#pragma once

#include "steps.h"

enum skl_recursive_mode : int32_t { LEAVES_ONLY, SELF_FIRST, CHILD_FIRST };

// What is to be done next on a level.
enum skl_level_state : int32_t {
    state_advance, // move to the next element
    state_test,    // ask whether the element has children
    state_self,    // show the element itself, before or after its children
    state_descend, // enter the children
    state_start,   // the iterator has just been rewound
};

struct skl_level {
    vorn_iterator* iterator;
    vval object;
    skl_level_state state;
};

enum skl_prefix_part {
    PREFIX_LEFT,
    PREFIX_MID_HAS_NEXT,
    PREFIX_MID_LAST,
    PREFIX_END_HAS_NEXT,
    PREFIX_END_LAST,
    PREFIX_RIGHT,
    PREFIX_PARTS,
};

// Script code may rewind, move or construct the object anew within any step: no pointer to a level outlives a call out.
struct skl_recursive_iterator {
    skl_level* levels; // null until a constructor has succeeded; from then on there is a root
    int32_t level;     // the deepest one
    int32_t room;      // entries that `levels` has
    int32_t mode;      // with one that is no skl_recursive_mode, children are never entered
    int32_t flags;
    int32_t max_depth; // -1: no limit
    bool in_iteration; // from a rewind until the end has been seen
    vorn_override begin_iteration_hook;
    vorn_override end_iteration_hook;
    vorn_override call_has_children_hook;
    vorn_override call_get_children_hook;
    vorn_override begin_children_hook;
    vorn_override end_children_hook;
    vorn_override next_element_hook;
    vorn_string* prefix[PREFIX_PARTS]; // null: the usual text
    vorn_string* postfix;              // null: none

    void init();
    void release();
    void list_cells(vorn_cell_list& cells);
    bool is_built() const { return levels; }
    void complain_unbuilt() { skl_complain_unconstructed(); }

    skl_level& deepest() { return levels[level]; }

    vorn_object std;
};

// What a constructor's first argument gives to walk: itself, or the iterator of an aggregate. The caller owns it. It is
// undefined for null and after an exception.
vval skl_recursive_root(vorn_object* given);

// Starts anew with this root, whose holder moves in. Throws, and changes nothing, when it is no RecursiveIterator.
void skl_recursive_construct(skl_recursive_iterator& self, vval root, int64_t mode, int64_t flags);

void skl_recursive_rewind(skl_recursive_iterator& self);
bool skl_recursive_valid(skl_recursive_iterator& self);
void skl_recursive_move_forward(skl_recursive_iterator& self);
vorn_iterator* skl_recursive_get_iterator(vorn_class_entry* ce, vval* object, int by_reference);

// Methods that both classes list as their own.
void fn_recursive_rewind(vorn_execute_data* frame, vval* return_value);
void fn_recursive_valid(vorn_execute_data* frame, vval* return_value);
void fn_recursive_next(vorn_execute_data* frame, vval* return_value);
void fn_recursive_call_has_children(vorn_execute_data* frame, vval* return_value);
void fn_recursive_call_get_children(vorn_execute_data* frame, vval* return_value);

void skl_declare_recursive_iterator_iterator();
void skl_declare_recursive_tree_iterator();
