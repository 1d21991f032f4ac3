// What an instruction found out about a class stands in its two words of the run-time cache: the class and the finding.
// Where objects of several classes take turns, the findings about the others are kept here.
#pragma once

#include "dispatch.h"

// Puts the finding about this class into the words. False: there is none.
bool vm_recall_class(void** cache, vorn_class_entry* ce);

// Do the words tell about this class?
VM_COLD inline bool vm_recall_class_aside(void** cache, vorn_class_entry* ce) { return vm_recall_class(cache, ce); }
VM_INLINE bool vm_knows_class(void** cache, vorn_class_entry* ce) {
    return VORN_LIKELY(cache[0] == ce) || vm_recall_class_aside(cache, ce);
}
