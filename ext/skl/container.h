// What the library's containers do alike: counting, comparing, and being walked by foreach.
#pragma once

#include "Vorn/objects/vorn_native_class.h"
#include "calls.h"

// For a get_count handler: the answer of a subclass's count(), converted to an integer. FAILURE and 0 when it threw.
int skl_count_by_override(const vorn_override& count_method, vorn_object* object, int64_t* count);

// For a compare_objects handler. Objects of one class are compared by the arrays that content_of makes, and then by
// their properties. The arrays are copies because comparing may run script code that changes the containers.
int skl_compare_containers(vval* a, vval* b, vval (*content_of)(vorn_object* container));

// The get_iterator hook of a class whose cursor hands out no references.
template <class Cursor> vorn_iterator* skl_iterate_with(vorn_class_entry*, vval* object, int by_reference) {
    return by_reference ? skl_refuse_foreach_by_reference() : vorn_new_cursor<Cursor>(object);
}
