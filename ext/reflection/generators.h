// ReflectionGenerator.
#pragma once

#include "reflection_record.h"

// The constexpr definition gets its external linkage from this declaration.
extern const vorn_function_entry reflection_generator_methods[];
