// Script functions that tell about classes and about the identity of objects.
#pragma once

#include "kiv_skl.h"

void fn_class_parents(vorn_execute_data* frame, vval* return_value);
void fn_class_implements(vorn_execute_data* frame, vval* return_value);
void fn_class_uses(vorn_execute_data* frame, vval* return_value);
void fn_skl_object_hash(vorn_execute_data* frame, vval* return_value);
void fn_skl_object_id(vorn_execute_data* frame, vval* return_value);

// Enters the class's name as key and value, unless the list has it.
void skl_list_add_class(vorn_array* list, const vorn_class_entry* ce);
