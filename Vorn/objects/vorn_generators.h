// Generators: functions whose frame lives on in an object between one yield and the next.
#pragma once

#include "Vorn/vm/vorn_execute.h"
#include "vorn_interfaces.h"

struct vorn_generator;

// A generator's place among delegations (yield from). They form trees: the root runs on behalf of all that wait for it.
struct vorn_generator_node {
    vorn_generator* parent; // whom this one delegates to and waits for; held
    vorn_generator* child;  // who delegates to this one; null when nobody does, or when `shared`
    vorn_generator* root;   // who ran last on behalf of this one; held; null: itself
    bool shared;            // several delegate to this one, or did: the way down to one of them is found from below
};

enum vorn_generator_flag : uint8_t {
    GEN_RUNNING = 0x1, // from entering its frame until that is left, or wholly released
    GEN_FORCED_CLOSE = 0x2,
    GEN_AT_FIRST_YIELD = 0x4,
    GEN_INITIALIZING = 0x8,
    GEN_ABANDONED = 0x10, // its delegate has ended without a value: an exception comes out of `yield from` next
};

struct vorn_generator {
    vorn_object std;
    vorn_iterator* iterator;
    vorn_execute_data* execute_data; // a heap copy; null once it has finished
    vorn_execute_data* frozen_call_stack;
    vval value;
    vval key;
    vval retval;
    vval* send_target;
    int64_t largest_used_integer_key;
    vval values; // what `yield from` over a non-generator drains
    vorn_generator_node node;
    vorn_execute_data execute_fake; // stands for the generator in frame walks while a delegate runs
    uint8_t flags;
    vval* gc_buffer;
    uint32_t gc_buffer_size;
};

extern "C" {
extern vorn_class_entry* vorn_ce_generator;
extern vorn_class_entry* vorn_ce_ClosedGeneratorException;

// The engine calls this once as it starts, to register the two classes above.
void vorn_register_generator_ce();

// Runs the generator, or the one that it delegates to, until the next yield or its end. What it throws is pending
// afterwards. It does nothing while an exception is pending.
void vorn_generator_resume(vorn_generator* generator);

// Frees the generator's frame, if it still has one, so that destructors may run; the object stays. Unless the function
// has `finished`, its temporaries and half-made calls are released too. No finally block runs.
void vorn_generator_close(vorn_generator* generator, bool finished);

// A yield may stand among the arguments of a call. The first moves such half-made calls off the stack into one block of
// request memory, to be kept in frozen_call_stack. The second moves them back and frees the block.
vorn_execute_data* vorn_generator_freeze_call_stack(vorn_execute_data* frame);
void vorn_generator_restore_call_stack(vorn_generator* generator);

// Makes the generator wait for `from`, as `yield from` does. It takes over one reference count of `from`.
void vorn_generator_delegate(vorn_generator* generator, vorn_generator* from);

// For an `other` that is running: true when the generator is that one or waits for it, so that delegating to it would
// make a cycle.
bool vorn_generator_waits_for(const vorn_generator* generator, const vorn_generator* other);

// The slow part of vorn_generator_current below. The result is borrowed and never null.
vorn_generator* vorn_generator_update_current(vorn_generator* generator);

// For code that walks the frames: if this one only stands for waiting generators, links their frames in and returns the
// innermost. Any other frame is returned as it is.
vorn_execute_data* vorn_generator_check_placeholder_frame(vorn_execute_data* frame);
}

// Returns the borrowed generator that runs when this one is resumed: itself, or the end of its chain of delegates.
// Passing on the outcome of a delegate that has ended may run any script code, so that the generator may have ended
// afterwards and an exception may be pending.
inline vorn_generator* vorn_generator_current(vorn_generator* generator) {
    if (!generator->node.parent) return generator;
    vorn_generator* root = generator->node.root;
    return root && root->execute_data && !root->node.parent ? root : vorn_generator_update_current(generator);
}
