/*
 * Checks how resources, each a numbered handle for a pointer and a type, are registered, fetched
 * and closed. The fixture registers a type whose destructor adds the first byte of the item to a
 * shared string, so that string tells which resources were closed and in what order. It outlives a
 * test, as do the registered types, so SetUp clears the one and TearDown drops the others by
 * module number 99.
 */
#include "Vorn/runtime/vorn_list.h"

#include <gtest/gtest.h>

#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

namespace {

std::string closed;
char items[] = "abcdef";

struct Resources : testing::Test {
    int type;

    void SetUp() override {
        engine_take_errors();
        closed.clear();
        // It captures nothing, so it can be passed as a plain function pointer, once for ordinary
        // and once for persistent resources.
        auto note = [](vorn_resource* resource) { closed += *static_cast<char*>(resource->ptr); };
        type = vorn_register_list_destructors_ex(note, note, "item", 99);
    }
    void TearDown() override { vorn_clean_module_rsrc_dtors(99); }
};

} // namespace

TEST_F(Resources, HandlesGrowAndAreNotReused) {
    vorn_resource* first = vorn_register_resource(&items[0], type);
    vorn_resource* second = vorn_register_resource(&items[1], type);
    EXPECT_EQ(second->handle, first->handle + 1);
    EXPECT_EQ(vorn_fetch_resource(second, "item", type), &items[1]);
    vorn_list_delete(second);
    EXPECT_EQ(closed, "b");
    vorn_resource* third = vorn_register_resource(&items[2], type);
    // The handle of the deleted second resource stays unused.
    EXPECT_EQ(third->handle, first->handle + 2);
    vorn_list_delete(first);
    vorn_list_delete(third);
    EXPECT_EQ(closed, "bac");
}

TEST_F(Resources, ClosedOnesStayForTheirHolders) {
    vorn_resource* resource = vorn_register_resource(&items[0], type);
    // Now there are two holders, hence the two deletions below. Closing twice runs the destructor
    // once.
    ++resource->gc.refcount;
    vorn_list_close(resource);
    vorn_list_close(resource);
    EXPECT_EQ(closed, "a");
    EXPECT_EQ(vorn_rsrc_list_get_rsrc_type(resource), nullptr);
    EXPECT_EQ(vorn_fetch_resource(resource, nullptr, type), nullptr);
    EXPECT_EQ(engine_take_errors(), "");
    vorn_list_delete(resource);
    vorn_list_delete(resource);
    EXPECT_EQ(closed, "a");
}

TEST_F(Resources, EndOfRequestClosesTheNewestFirst) {
    vorn_array list = executor_globals.resource_list; // a list of its own for the test
    vorn_init_rsrc_list();
    // The loop also visits the zero byte that ends the string. It gets the unregistered type 4711
    // and, as the newest, is met first and reported.
    for (char& item : items) vorn_register_resource(&item, item ? type : 4711);
    vorn_close_rsrc_list(&executor_globals.resource_list);
    EXPECT_EQ(closed, "fedcba");
    EXPECT_EQ(engine_take_errors(), "Unknown list entry type (4711)\n");
    vorn_destroy_rsrc_list(&executor_globals.resource_list);
    EXPECT_EQ(closed, "fedcba");
    executor_globals.resource_list = list;
}

TEST_F(Resources, PersistentOnesAreReplacedUnderTheirKey) {
    vorn_register_persistent_resource("key", 3, &items[0], type);
    vorn_register_persistent_resource("other", 5, &items[2], type);
    // Persistent resources are found by key and have no number, hence -1. Replacing the entry
    // closes the old item.
    EXPECT_EQ(vorn_register_persistent_resource("key", 3, &items[1], type)->handle, -1);
    EXPECT_EQ(closed, "a");
    vorn_clean_module_rsrc_dtors(99);
    EXPECT_EQ(closed, "abc");
    EXPECT_FALSE(vorn_hash_str_find(&executor_globals.persistent_resource_list, "key"));
}

TEST_F(Resources, WarnOfTheWrongKind) {
    vval number, cell;
    number.set_long(1);
    cell.set_resource(vorn_register_resource(&items[0], type));
    // Either type will do, and here the second one fits.
    EXPECT_EQ(vorn_fetch_resource2_ex(&cell, "item", type + 1, type), &items[0]);
    // No function runs here that could be named.
    vorn_fetch_resource_ex(nullptr, "item", type);
    vorn_fetch_resource_ex(&number, "item", type);
    vorn_fetch_resource_ex(&cell, "other item", type + 1);
    // Without a name the mismatch stays silent, so four failing calls give three messages.
    vorn_fetch_resource_ex(&cell, nullptr, type + 1);
    EXPECT_EQ(engine_take_errors(), "(null)(): no item resource supplied\n"
                                    "(null)(): supplied argument is not a valid item resource\n"
                                    "(null)(): supplied resource is not a valid other item resource\n");
    vval_release(&cell);
}
