// Sizes and offsets that loaded extensions count on.
#include <gtest/gtest.h>

#include "Vorn/base/vorn_hash.h"
#include "Vorn/base/vorn_llist.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_extensions.h"
#include "Vorn/vm/vorn_globals.h"
#include "main/streams/kiv_streams.h"

// Eight bytes come before tag_word, which leaves two for it and two for extra ahead of aux. A
// compiled extension has these numbers built in, so a change has to stop the build here instead of
// showing up as misread values at run time.
static_assert(sizeof(vval) == 16 && offsetof(vval, tag_word) == 8 && offsetof(vval, extra) == 10 &&
              offsetof(vval, aux) == 12);
static_assert(sizeof(vorn_refcounted) == 8);
// The offset of bytes equals the size of the struct: the text begins right behind the header and
// needs its own room in the allocation.
static_assert(sizeof(vorn_string) == 24 && offsetof(vorn_string, len) == 16 && offsetof(vorn_string, bytes) == 24);
static_assert(sizeof(vorn_reference) == 24);
static_assert(sizeof(vorn_hash_bucket) == 32);
static_assert(sizeof(vorn_array) == 56 && offsetof(vorn_array, mask) == 12 && offsetof(vorn_array, data) == 16 &&
              offsetof(vorn_array, used) == 24 && offsetof(vorn_array, next_free) == 40);
static_assert(sizeof(vorn_llist) == 56 && offsetof(vorn_llist_element, data) == 16);
static_assert(sizeof(vorn_stack) == 24 && sizeof(vorn_ptr_stack) == 32);

static_assert(sizeof(vorn_op) == 32 && offsetof(vorn_op, lineno) == 24 && offsetof(vorn_op, opcode) == 28);
// A vorn_function is exactly as large as a vorn_op_array, and the vorn_internal_function below, at
// 112 bytes, is smaller than both.
static_assert(sizeof(vorn_function_head) == 48 && sizeof(vorn_op_array) == 216 && sizeof(vorn_function) == 216);
static_assert(offsetof(vorn_op_array, opcodes) == 64 && offsetof(vorn_op_array, literals) == 160);
static_assert(sizeof(vorn_internal_function) == 112 && sizeof(vorn_arg_info) == 24);
// Five times the 16 bytes of a vval, so the header of a frame fills whole value slots.
static_assert(sizeof(vorn_execute_data) == 80 && offsetof(vorn_execute_data, This) == 32);
static_assert(sizeof(vorn_vm_stack_page) == 32);
static_assert(sizeof(vorn_fcall_info) == 56 && sizeof(vorn_fcall_info_cache) == 32);
static_assert(sizeof(vorn_extension) == 208);
static_assert(sizeof(vorn_object) == 40 && offsetof(vorn_object, ce) == 16);
// compare_values is the last handler, as 216 + 8 gives 224. One more handler would change the
// size.
static_assert(sizeof(vorn_object_handlers) == 224 && offsetof(vorn_object_handlers, read_property) == 32 &&
              offsetof(vorn_object_handlers, compare_values) == 216);
static_assert(sizeof(vorn_class_entry) == 448 && offsetof(vorn_class_entry, ce_flags) == 28 &&
              offsetof(vorn_class_entry, function_table) == 64 && offsetof(vorn_class_entry, constructor) == 232 &&
              offsetof(vorn_class_entry, create_object) == 344);
static_assert(sizeof(vorn_property_info) == 32 && sizeof(vorn_class_constant) == 32);
// Only the distance is pinned: the two flags lie side by side, wherever fields before them move
// the pair.
static_assert(offsetof(vorn_executor_globals, timed_out) == offsetof(vorn_executor_globals, vm_interrupt) + 1);

// Offsets are checked just for the fields named here; others could trade places without failing
// the build.
static_assert(sizeof(kiv_stream) == 208 && offsetof(kiv_stream, wrapperdata) == 80 &&
              offsetof(kiv_stream, mode) == 98 && offsetof(kiv_stream, flags) == 116 &&
              offsetof(kiv_stream, position) == 152 && offsetof(kiv_stream, chunk_size) == 192);
static_assert(sizeof(kiv_stream_ops) == 72 && sizeof(kiv_stream_wrapper) == 24 && sizeof(kiv_stream_wrapper_ops) == 88);
static_assert(sizeof(kiv_stream_bucket) == 48 && sizeof(kiv_stream_filter) == 80 && sizeof(kiv_stream_context) == 32);

// How a bucket's value reads through the packed flag bytes and the whole flags word.
TEST(Layout, FlagsWordHoldsTheIteratorCountInItsThirdByte) {
    vorn_array table{};
    table.flags = HASH_FLAG_PACKED;
    table.iterator_count = 3;
    // The packed flag, 4, is in the lowest byte and the count in the third: 3 << 16 | 4. Code that
    // compares the whole word with a flag would therefore go wrong while iterators are active, and
    // has to mask it first.
    EXPECT_EQ(table.flags_word, 0x30004u);
}
