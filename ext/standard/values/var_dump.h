// Values as text for developers, and as source that reads back.
#pragma once

#include "Vorn/base/vorn_smart_str.h"

extern "C" {
// The level is the depth of nesting, 1 outermost. Script code may run meanwhile: __debugInfo, output callbacks.
void kiv_var_dump(vval* value, int level);
void kiv_debug_vval_dump(vval* value, int level); // with reference counts
void kiv_var_export(vval* value, int level);
void kiv_var_export_ex(vval* value, int level, smart_str* builder);
}

// A float so that it reads back as the same one, if the directive serialize_precision leaves it at that.
void kiv_append_float(smart_str* builder, double number);
