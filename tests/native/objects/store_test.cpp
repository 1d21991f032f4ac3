/*
 * Tests how objects get their handles, when they are destructed and freed, and how clones and
 * shared property tables come apart. A test_object releases its object at the end of its scope,
 * while tests that call vorn_objects_new release the result themselves or leave it to the store on
 * purpose. Destructors are lambdas without captures, so they report through the file's
 * `destructed` and `kept`, and a test sets the counter to zero before it relies on it. All of them
 * work on the one global store.
 */
#include <gtest/gtest.h>

#include "class_builder.h"

TEST(ObjectStore, TheHandleFreedLastIsTheNextOneGivenOut) {
    test_class plain("Plain");
    test_object first(plain), second(plain);
    uint32_t handle = first.obj->handle;
    EXPECT_EQ(second.obj->handle, handle + 1);
    first.release();
    second.release();
    // Freed handles are given out like a stack. With h and h + 1 released in this order, the
    // temporary gets h + 1 and returns it at the end of the statement, so `again` has h + 1 and
    // `next` has h.
    EXPECT_EQ(test_object(plain).obj->handle, handle + 1);
    test_object again(plain), next(plain);
    EXPECT_EQ(again.obj->handle, handle + 1);
    EXPECT_EQ(next.obj->handle, handle);
}

TEST(ObjectStore, GrowsAndKeepsItsObjects) {
    test_class plain("Plain");
    std::vector<vval> objects(5000);
    for (vval& object : objects) object.set_object(vorn_objects_new(plain));
    // Looked up only after all 5000 exist, so a pointer lost while the store grew would show.
    for (const vval& object : objects)
        ASSERT_EQ(executor_globals.objects_store.object_buckets[object.obj->handle], object.obj);
    for (vval& object : objects) vval_release(&object);
}

static int destructed;
static vval kept;

TEST(ObjectStore, AnObjectThatItsDestructorKeepsIsDestructedOnce) {
    test_class phoenix("Phoenix");
    phoenix.does("__destruct", [](vorn_execute_data* frame, vval*) {
        ++destructed;
        // The copy adds a reference while the last one is being released, so the object survives
        // its own destructor with a count of 1. The next release frees it without a second call.
        vval_copy(&kept, &frame->This);
    });
    destructed = 0;
    test_object object(phoenix);
    vorn_object* record = object.obj;
    uint32_t handle = record->handle;
    object.release();
    ASSERT_EQ(kept.obj, record);
    EXPECT_EQ(record->gc.refcount, 1u);
    vval_release(&kept);
    EXPECT_EQ(destructed, 1);
    EXPECT_NE(executor_globals.objects_store.object_buckets[handle], record);
}

// A list of linked objects as long as scripts make them, some with destructors.
TEST(ObjectStore, FreesAChainOfAnyLength) {
    test_class node("Node"), loud("Loud");
    node.has("next", {});
    loud.has("next", {}).does("__destruct", [](vorn_execute_data*, vval*) { ++destructed; });
    int length = is_vorn_mm() ? 1'000'000 : 100'000;
    destructed = 0;
    vval head{};
    head.set_null();
    for (int i = 0; i < length; ++i) {
        vval object{};
        object.set_object(vorn_objects_new(i % 100 ? node : loud));
        // Each new object takes the former head into its first slot, so one release at the end
        // sets off the whole chain. Freeing that by plain recursion would need stack for every
        // link. Every hundredth object is loud: 100'000 links give 1000 destructor calls.
        vval_move(object.obj->slots(), &head);
        head = object;
    }
    vval_release(&head);
    EXPECT_EQ(destructed, length / 100);
}

TEST(ObjectStore, ClonesShareDynamicPropertiesUntilOneWrites) {
    test_class plain("Plain");
    test_object original(plain);
    vval name{}, value = test_value(1);
    name.set_string(vorn_string_init("x"));
    vorn_std_write_property(&original, &name, &value, nullptr);

    test_object copy(vorn_objects_clone_obj(&original));
    EXPECT_EQ(copy.obj->properties, original.obj->properties);
    value = test_value(2);
    // Both objects point to one table up to here. The write has to give the copy a table of its
    // own first, or the original would read 2 as well.
    vorn_std_write_property(&copy, &name, &value, nullptr);
    vval scratch;
    EXPECT_EQ(vorn_std_read_property(&original, &name, FETCH_R, nullptr, &scratch)->num, 1);
    EXPECT_EQ(vorn_std_read_property(&copy, &name, FETCH_R, nullptr, &scratch)->num, 2);
    vval_release(&name);
}

TEST(ObjectStore, ACloneHasItsOwnDeclaredPropertiesAlsoInItsTable) {
    test_class point("Point");
    point.has("x", 1).does("__clone", [](vorn_execute_data* frame, vval*) { frame->This.obj->slots()->num += 10; });
    test_object original(point);
    rebuild_object_properties(original.obj);
    test_object copy(vorn_objects_clone_obj(&original));
    EXPECT_EQ(show(original.obj->slots()), "1");
    EXPECT_EQ(show(copy.obj->slots()), "11");
    // Table entries of declared properties point to slots. The clone's entry must lead to the
    // clone's slot, or a change through its table would reach the original.
    EXPECT_EQ(vorn_hash_str_find(copy.obj->properties, "x")->indirect, copy.obj->slots());
}

// A table that somebody walks is shared, too. Its declared properties stay bound to their cells.
TEST(ObjectStore, ASeparatedTableStillStandsForTheDeclaredProperties) {
    test_class point("Point");
    point.has("x", 1);
    test_object object(point);
    rebuild_object_properties(object.obj);
    vorn_array* walked = object.obj->properties;
    // Stands in for somebody walking the table. The object must move on to a copy, and this extra
    // reference is given back at the end.
    ++walked->gc.refcount;
    EXPECT_NE(vorn_own_properties(object.obj), walked);
    EXPECT_EQ(vorn_hash_str_find(object.obj->properties, "x")->indirect, object.obj->slots());
    vorn_release(&walked->gc);
}

TEST(ObjectStore, DestructorsAtTheEndMayMakeObjectsWhichHaveTheirTurnToo) {
    static vorn_class_entry* loud;
    test_class ce("Loud");
    loud = ce.does("__destruct", [](vorn_execute_data*, vval*) {
        if (++destructed < 4) vorn_objects_new(loud); // nobody releases it
    });
    destructed = 0;
    // Sets the real store aside by a plain copy of the struct, which is put back below. The test
    // thus counts just its own objects.
    vorn_objects_store store = executor_globals.objects_store;
    vorn_objects_store_init(&executor_globals.objects_store, 2); // grows on the way
    vorn_objects_new(loud);
    test_object(test_class("Plain")).release(); // its handle would be passed already
    vorn_objects_store_call_destructors(&executor_globals.objects_store);
    EXPECT_EQ(destructed, 4);
    // Five objects were made: the first loud one, the plain one and three from destructors. The
    // top is 6 because handles start at 1 and the plain object's freed handle wasn't used again.
    EXPECT_EQ(executor_globals.objects_store.top, 6u);
    vorn_objects_store_free_object_storage(&executor_globals.objects_store, false);
    vorn_objects_store_destroy(&executor_globals.objects_store);
    executor_globals.objects_store = store;
    executor_globals.flags &= ~EXECUTOR_OBJECT_STORE_NO_REUSE;
}

TEST(ObjectStore, DestructorsThatNobodyMayCallAreIgnoredAtTheEnd) {
    test_class secret("Secret");
    secret.does(
        "__destruct", [](vorn_execute_data*, vval*) { ++destructed; }, VORN_FN_PRIVATE);
    destructed = 0;
    // The object dies at the end of the lambda, still inside error_of. No class is running then,
    // so the context is empty and the private destructor is skipped with a message.
    EXPECT_EQ(error_of([&] { test_object object(secret); }),
              "Call to private Secret::__destruct() from context '' during shutdown ignored");
    EXPECT_EQ(destructed, 0);
}
