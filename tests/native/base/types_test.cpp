// Counting, releasing and destroying values.
#include "Vorn/base/vorn_types.h"

#include <gtest/gtest.h>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_hash.h"
#include "tests/native/engine.h"

namespace {

TEST(Types, AddingAHolderUnwrapsALoneReference) {
    // A count of one means that no one else holds the reference, so vval_add_ref puts the long 5
    // into the cell in place of the reference.
    vval cell, five;
    five.set_long(5);
    vorn_reference* reference = emalloc<vorn_reference>();
    reference->gc = {1, VVAL_REFERENCE};
    vval_move(&reference->val, &five);
    cell.set_reference(reference);
    // The 77 marks the cell's extra field, which must survive when the value is replaced.
    cell.aux = 77;
    vval_add_ref(&cell);
    EXPECT_TRUE(cell.is_long() && cell.num == 5);
    EXPECT_EQ(cell.aux, 77u);
    // Unwrapping neither counts nor frees the reference, so the test can use the same one again
    // below.
    EXPECT_EQ(reference->gc.refcount, 1u);

    vval shared;
    // With a second holder the reference has to stay shared: the cell keeps it and the count goes
    // from 2 to 3.
    reference->gc.refcount = 2;
    shared.set_reference(reference);
    vval_add_ref(&shared);
    EXPECT_TRUE(shared.is_reference());
    EXPECT_EQ(reference->gc.refcount, 3u);
    // The counts were set by hand and the long inside holds no memory, so the block is simply
    // given back.
    efree_sized<sizeof *reference>(reference);
}

TEST(Types, SeparatingGivesPrivateCopies) {
    vval text;
    text.set_interned(vorn_known(VORN_STR_MESSAGE));
    // An interned string isn't counted. The copy is a counted string with one holder, and its hash
    // field starts at 0.
    vval_copy_ctor_func(&text);
    EXPECT_TRUE(text.is_counted());
    EXPECT_EQ(text.str->gc.refcount, 1u);
    EXPECT_EQ(text.str->h, 0u);
    EXPECT_EQ(vorn_view(text.str), "message");
    vval_release(&text);

    vval list;
    list.set_empty_array();
    vval_separate(&list);
    EXPECT_TRUE(list.is_counted());
    vval_release(&list);
}

TEST(Types, PersistentValuesAreStringsOnly) {
    vval value;
    value.set_new_string(vorn_string_init("x", true));
    vval_internal_ptr_dtor(&value);
    value.set_new_array(vorn_new_array());
    // The guard returns false because the body ends in a fatal error. The array outlives that, so
    // it is destroyed by hand below.
    EXPECT_FALSE(vorn_guard([&] { vval_internal_ptr_dtor(&value); }));
    EXPECT_EQ(engine_last_error, "Internal vval's can't be arrays, objects, resources or reference");
    vorn_array_destroy(value.arr);
}

// Arrays and references in turn, a million levels deep; the strings beside them must be gone as well.
TEST(Types, DeeplyNestedValuesAreDestroyedWhole) {
    size_t before = vorn_memory_usage(false);
    vval value;
    value.set_null();
    for (int level = 0; level < 1'000'000; ++level) {
        vorn_array* array = vorn_new_array();
        vval text;
        text.set_new_string(vorn_string_init("beside"));
        // The array takes over both values, so neither is released here. A string left behind
        // would show in the memory count at the end.
        vorn_hash_next_index_insert(array, &value);
        vorn_hash_next_index_insert(array, &text);
        value.set_new_array(array);
        // Each odd level is wrapped in a reference as well, which makes 500,000 references among
        // the million arrays.
        if (level % 2) {
            vorn_reference* reference = emalloc<vorn_reference>();
            reference->gc = {1, VVAL_REFERENCE};
            vval_move(&reference->val, &value);
            value.set_reference(reference);
        }
    }
    vval_release(&value);
    EXPECT_EQ(vorn_memory_usage(false), before);
}

// The order of destruction is the same on either side of the depth from which a queue is used.
TEST(Types, DeepDestructionKeepsItsOrder) {
    static std::vector<int64_t> seen;
    // Numbers are recorded in the order they are destroyed. Everything else goes to vval_release,
    // which leads on into the nested arrays.
    vorn_dtor_func note = [](vval* value) {
        if (value->is_long()) seen.push_back(value->num);
        else vval_release(value);
    };
    vval value;
    value.set_null();
    constexpr int64_t levels = 400'000;
    // Building starts with the innermost level, 399,999, so that level 0 ends up outermost and is
    // destroyed first.
    for (int64_t level = levels; level-- > 0;) {
        vorn_array* array = emalloc<vorn_array>();
        vorn_hash_init(array, 8, note);
        for (int64_t part = 0; part < 3; ++part) { // a number, the nested array, another small one
            vval element;
            element.set_long(level * 3 + part);
            if (part == 1) element = value;
            if (part == 2) {
                vorn_array* small = emalloc<vorn_array>();
                vorn_hash_init(small, 8, note);
                vorn_hash_next_index_insert(small, &element);
                element.set_new_array(small);
            }
            vorn_hash_next_index_insert(array, &element);
        }
        value.set_new_array(array);
    }
    vval_release(&value);
    ASSERT_EQ(seen.size(), size_t{2 * levels});
    for (int64_t level = 0; level < levels; ++level) {
        // Each level's first number is seen on the way in and its third on the way out: 0, 3, 6
        // and so on up to 1199997, then 1199999 down to 5 and 2. The last entry, index 799,999, is
        // thus the 2 of level 0.
        ASSERT_EQ(seen[level], level * 3);
        ASSERT_EQ(seen[2 * levels - 1 - level], level * 3 + 2);
    }
}

// What a destructor's own code releases is gone when it looks, however deep the destruction that runs it.
TEST(Types, ReleasesInsideADeepDestructorAreImmediate) {
    static int64_t released = 0, checked = 0;
    vorn_dtor_func count = [](vval*) { ++released; };
    vorn_dtor_func run_code = [](vval* value) {
        vval_release(value);
        // Without the suspension the inner array could be queued behind the destruction that is
        // under way. The returned state is handed back to vorn_destruction_resume.
        bool open = vorn_destruction_suspend();
        vorn_array* inner = emalloc<vorn_array>();
        vorn_hash_init(inner, 8, [](vval*) { ++released; });
        vval element;
        element.set_null();
        vorn_hash_next_index_insert(inner, &element);
        int64_t before = released;
        element.set_new_array(inner);
        vval_release(&element);
        // This counts only if the inner array's destructor ran within the vval_release just above.
        checked += released == before + 1;
        vorn_destruction_resume(open);
    };
    vval value;
    value.set_null();
    constexpr int levels = 100'000;
    for (int level = 0; level < levels; ++level) {
        vorn_array* array = emalloc<vorn_array>();
        // The innermost array holds only a null, which count tallies once. The other 99,999 arrays
        // call run_code once each and add one release apiece, so 100,000 are released in all.
        vorn_hash_init(array, 8, level ? run_code : count);
        vorn_hash_next_index_insert(array, &value);
        value.set_new_array(array);
    }
    vval_release(&value);
    EXPECT_EQ(checked, levels - 1);
    EXPECT_EQ(released, levels);
}

} // namespace
