// Arrays, objects and properties as native functions make them.
#include <gtest/gtest.h>

#include <climits>

#include "Vorn/runtime/vorn_list.h"
#include "tests/native/objects/class_builder.h"

namespace {

std::string text_of(vorn_string* text) { return std::string(vorn_view(text)); }

TEST(ArrayApi, KeysThatAreNumbersBecomeNumbers) {
    vval array;
    array_init(&array);
    // Only the exact spelling of an integer becomes one. "0123" and "-0" would come back as 123
    // and 0, so they stay strings, as does "123abc".
    for (const char* key : {"123", "0123", "-0", "123abc", "-5"}) add_assoc_long(&array, key, 1);
    EXPECT_EQ(show(&array), "[123=>1, '0123'=>1, '-0'=>1, '123abc'=>1, -5=>1]");
    vval_release(&array);
}

TEST(ArrayApi, StoresEveryKind) {
    vval array, inner = test_list({1});
    array_init(&array);
    vorn_string* shared = vorn_string_init("shared");
    add_assoc_null(&array, "null");
    // Any number but 0 is true. The entry is replaced below by the first two bytes of "long" but
    // keeps its place in the order, and the next free index stays 8.
    add_index_bool(&array, 7, 12);
    add_next_index_double(&array, 1.5);
    // The array takes over the reference it is given, hence the copy: the count is 2 while the
    // array lives and 1 after its release. The inner list is handed over the same way and isn't
    // released here.
    add_assoc_str(&array, "str", vorn_string_copy(shared));
    add_next_index_string(&array, "text");
    add_index_stringl(&array, 7, "long", 2);
    add_assoc_vval(&array, "list", &inner);
    EXPECT_EQ(show(add_get_assoc_string_ex(&array, "got", 3, "it")), "'it'");
    EXPECT_EQ(show(&array), "['null'=>null, 7=>'lo', 8=>1.5, 'str'=>'shared', 9=>'text', 'list'=>[0=>1], 'got'=>'it']");
    EXPECT_EQ(shared->gc.refcount, 2u);
    vval_release(&array);
    EXPECT_EQ(shared->gc.refcount, 1u);
    vorn_string_release(shared);

    array_init(&array);
    // No index comes after the greatest one, so appending has to fail instead of wrapping round to
    // a negative key.
    add_index_null(&array, INT64_MAX);
    EXPECT_EQ(add_next_index_null(&array), FAILURE);
    vval_release(&array);
}

TEST(ArrayApi, KeysAreValuesToo) {
    vorn_array* table = vorn_new_array();
    test_value value("v");
    // Null becomes the empty string, true becomes 1, 1.9 is cut to 1 and NAN becomes 0. True and
    // 1.9 meet under the same key, so seven stores leave six entries.
    for (test_value key : {test_value("5"), test_value(), test_value(true), test_value(1.9), test_value(NAN),
                           test_value(-7), test_value("x")}) {
        EXPECT_EQ(array_set_vval_key(table, &key, &value), SUCCESS);
        vval_release(&key);
    }
    vval array = vorn_array_value(table);
    EXPECT_EQ(show(&array), "[5=>'v', ''=>'v', 1=>'v', 0=>'v', -7=>'v', 'x'=>'v']");
    // One reference is ours and six belong to the entries. The store under 1.9 gave back what the
    // one under true had held.
    EXPECT_EQ(value.str->gc.refcount, 7u);
    test_value no_key = test_list({});
    EXPECT_EQ(array_set_vval_key(table, &no_key, &value), FAILURE);
    EXPECT_EQ(engine_last_error, "Illegal offset type");

    // Unlike an array, a resource is accepted as a key: its handle serves as the number, and a
    // notice says so.
    vval resource = vorn_resource_value(vorn_register_resource(nullptr, 0));
    EXPECT_EQ(array_set_vval_key(table, &resource, &value), SUCCESS);
    std::string handle = std::to_string(resource.res->handle);
    EXPECT_EQ(engine_last_error, "Resource ID#" + handle + " used as offset, casting to integer (" + handle + ")");
    vorn_list_free(resource.res);
    vval_release(&no_key);
    vval_release(&array);
    vval_release(&value);
}

TEST(ObjectApi, RefusesWhatHasNoObjects) {
    const struct {
        uint32_t flag;
        const char* message;
    } cases[] = {
        {VORN_CLASS_INTERFACE, "Cannot instantiate interface Thing"},
        {VORN_CLASS_TRAIT, "Cannot instantiate trait Thing"},
        {VORN_CLASS_IMPLICIT_ABSTRACT, "Cannot instantiate abstract class Thing"},
        {VORN_CLASS_EXPLICIT_ABSTRACT, "Cannot instantiate abstract class Thing"},
    };
    for (const auto& c : cases) {
        test_class thing("Thing", c.flag);
        vval cell;
        EXPECT_EQ(error_of([&] { object_init_ex(&cell, thing); }), c.message);
        // The cell is set even though no object was made, so the caller can release it without a
        // check.
        EXPECT_TRUE(cell.is_null());
    }
}

TEST(ObjectApi, PropertiesAreDeclaredWithDefaults) {
    test_class thing("Declared");
    vorn_declare_property_long(thing, "number", 6, 5, VORN_FN_PUBLIC);
    vorn_declare_property_string(thing, "hidden", 6, "text", VORN_FN_PRIVATE);
    vorn_declare_property_bool(thing, "shared", 6, 1, VORN_FN_STATIC);
    // Declaring the name again reuses its cell, so the class has two defaults, number and hidden,
    // and not three. The static property is counted apart.
    vorn_declare_property_double(thing, "number", 6, 2.5, 0); // again: the same place
    EXPECT_EQ(thing.ce->default_properties_count, 2);
    EXPECT_EQ(thing.ce->default_static_members_count, 1);
    auto* hidden = vorn_hash_str_find_ptr<vorn_property_info>(&thing.ce->properties_info, "hidden");
    // NUL, the 8 letters of the class, NUL and the 6 of the name make 16 bytes. The explicit
    // length is needed because of the NULs.
    EXPECT_EQ(text_of(hidden->name), std::string("\0Declared\0hidden", 16));

    vval object, result;
    ASSERT_EQ(object_init_ex(&object, thing), SUCCESS);
    EXPECT_EQ(show(vorn_read_property(thing, &object, "number", 6, false, &result)), "2.5");
    EXPECT_EQ(show(vorn_read_property(thing, &object, "hidden", 6, false, &result)), "'text'");
    EXPECT_EQ(show(vorn_read_static_property(thing, "shared", 6, false)), "true");
    EXPECT_EQ(vorn_update_static_property_string(thing, "shared", 6, "new"), SUCCESS);
    EXPECT_EQ(show(vorn_read_static_property(thing, "shared", 6, false)), "'new'");
    // The last argument asks for silence: a missing property gives null without an error.
    EXPECT_EQ(vorn_read_static_property(thing, "nosuch", 6, true), nullptr);
    vval_release(&object);
}

TEST(ObjectApi, PropertiesHoldWhatTheyAreGiven) {
    test_class thing("Holder");
    vorn_declare_property_null(thing, "text", 4, VORN_FN_PROTECTED);
    vval object, result;
    object_init_ex(&object, thing);
    vorn_update_property_string(thing, &object, "text", 4, "made here");
    vval* text = vorn_read_property(thing, &object, "text", 4, false, &result);
    EXPECT_EQ(show(text), "'made here'");
    // The function made the string itself, so the property must be its one owner. A count of 2
    // would mean that it kept a reference nobody gives back.
    EXPECT_EQ(text->counted->refcount, 1u);
    add_property_string_ex(&object, "dynamic", 7, "value");
    EXPECT_EQ(vorn_hash_str_find(object.obj->properties, "dynamic")->counted->refcount, 1u);
    vorn_string* shared = vorn_string_init("shared");
    // Unlike add_assoc_str, this adds a reference and leaves ours alone: 2 while the property
    // holds the string, 1 again after the unset.
    vorn_update_property_str(thing, &object, "text", 4, shared);
    EXPECT_EQ(shared->gc.refcount, 2u);
    vorn_unset_property(thing, &object, "text", 4);
    EXPECT_EQ(shared->gc.refcount, 1u);
    vorn_string_release(shared);
    vval_release(&object);
}

TEST(ObjectApi, LoadedPropertiesFindTheirSlots) {
    test_class thing("Loaded");
    vorn_declare_property_null(thing, "p", 1, VORN_FN_PROTECTED);
    vorn_declare_property_null(thing, "q", 1, VORN_FN_PRIVATE);
    test_declare(thing);
    vval object;
    object_init_ex(&object, thing);
    // The keys are spelled as in a property table: a star between the NULs for a protected
    // property, the class name for a private one. Loading has to put these two into their slots,
    // while r matches no declaration and becomes dynamic.
    test_value table =
        test_array({{std::string_view("\0*\0p", 4), 1}, {std::string_view("\0Loaded\0q", 9), 2}, {"r", 3}});
    object_properties_load(object.obj, table.arr);
    EXPECT_EQ(show(&object.obj->slots()[0]), "1");
    EXPECT_EQ(show(&object.obj->slots()[1]), "2");
    EXPECT_EQ(show(vorn_hash_str_find(object.obj->properties, "r")), "3");
    // The object holds what it loaded by itself, so the table stays ours to release.
    vval_release(&table);
    vval_release(&object);
}

TEST(ObjectApi, ConstantsAreDeclaredOnce) {
    test_class thing("Constant");
    vorn_declare_class_constant_long(thing, "ONE", 3, 1);
    EXPECT_EQ(error_of([&] { vorn_declare_class_constant_null(thing, "ONE", 3); }),
              "Cannot redefine class constant Constant::ONE");
    // The reserved word is recognised in any case, because Constant::class gives the name of the
    // class.
    EXPECT_EQ(error_of([&] { vorn_declare_class_constant_null(thing, "CLASS", 5); }),
              "A class constant must not be called 'class'; it is reserved for class name fetching");
    test_class contract("Contract", VORN_CLASS_INTERFACE);
    vval one = vorn_long_value(1);
    EXPECT_EQ(error_of([&] {
                  vorn_declare_class_constant_ex(contract, vorn_string_init_interned("ONE", 3, false), &one,
                                                 VORN_FN_PRIVATE, nullptr);
              }),
              "Access type for interface constant Contract::ONE must be public");
    // Cleared after the fatal errors provoked above, so that later tests don't start with the mark
    // of a broken-off run.
    compiler_globals.unclean_shutdown = false;
}

TEST(ObjectApi, WhatCountsNeedsNoInterface) {
    fake_object fake;
    EXPECT_FALSE(vorn_is_countable(&fake.value));
    // A handler that can count is enough to be countable, without any interface on the class. It
    // says nothing about iterating, which stays false.
    fake.handlers.get_count = [](vval*, int64_t*) { return SUCCESS; };
    EXPECT_TRUE(vorn_is_countable(&fake.value));
    EXPECT_FALSE(vorn_is_iterable(&fake.value));
}

} // namespace
