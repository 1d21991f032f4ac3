// The script functions that walk a Traversable.
#pragma once

#include "Vorn/runtime/vorn_api.h"

void fn_iterator_to_array(vorn_execute_data* frame, vval* return_value);
void fn_iterator_count(vorn_execute_data* frame, vval* return_value);
void fn_iterator_apply(vorn_execute_data* frame, vval* return_value);
