/*
 * Calls the runtime's standard property handlers directly, on objects of classes that each test
 * builds itself, and compares the results as text. The helpers make a temporary key, call one
 * handler and give back what they own, so a test states just object, name and value. The class
 * that code seems to run in is faked through executor_globals.forced_scope, a global that has to
 * be null again before the next test. Magic methods are lambdas; those whose calls matter note
 * them in the shared string `called`, which a test clears before it counts.
 */
#include <gtest/gtest.h>

#include "Vorn/runtime/vorn.h"
#include "class_builder.h"

namespace {

// The destructor gives back the reference that the constructor made, so a key is good for one
// scope. Whoever keeps the name longer needs a reference of its own.
struct property_name : vval {
    property_name(std::string_view text) : vval{} { set_string(vorn_string_init(text)); }
    ~property_name() { vval_release(this); }
};

// The handler answers with a pointer, either to a cell that belongs to somebody else or to
// scratch, for a value that was just computed, such as a getter's. Only the second is ours to
// release; releasing a cell would take away the object's own reference. The text is made first,
// because the release may free what it shows.
std::string read(vval* object, std::string_view name, int mode = FETCH_R) {
    vval scratch{};
    property_name key(name);
    vval* found = vorn_std_read_property(object, &key, mode, nullptr, &scratch);
    std::string text = show(found);
    if (found == &scratch) vval_release(&scratch);
    return text;
}
// Takes over the value: the reference passed in is dropped after the call and the property lives
// on its own, so callers can hand in a temporary.
void write(vval* object, std::string_view name, test_value value) {
    property_name key(name);
    vorn_std_write_property(object, &key, &value, nullptr);
    vval_release(&value);
}
// With check 0 a property that is null counts as missing; 1 asks for a value that isn't empty and
// 2 for mere existence.
int has(vval* object, std::string_view name, int check = 0) {
    property_name key(name);
    return vorn_std_has_property(object, &key, check, nullptr);
}
void unset(vval* object, std::string_view name) {
    property_name key(name);
    vorn_std_unset_property(object, &key, nullptr);
}

// As code of the class sees it: the value, or the error.
std::string read_as(vorn_class_entry* scope, vval* object, std::string_view name) {
    executor_globals.forced_scope = scope;
    std::string value, error = error_of([&] { value = read(object, name); });
    // error_of comes back after an error as well, so the reset happens on both paths. A scope left
    // behind would show private properties to later reads.
    executor_globals.forced_scope = nullptr;
    return error.empty() ? value : error;
}

std::string called; // which magic methods, with the property they were asked about

} // namespace

TEST(Properties, ANameMeansWhatTheCallingClassMaySee) {
    test_class base("Base"), child("Child"), leaf("Leaf"), stranger("Stranger");
    base.has("open", 1).has("shared", 2, VORN_FN_PROTECTED).has("own", 3, VORN_FN_PRIVATE);
    // A Child now has two cells called own: 3 for code of Base and 30 for code of Child. The scope
    // decides which one a name means.
    child.has("own", 30, VORN_FN_PRIVATE);
    vorn_do_inheritance(child, base);
    vorn_do_inheritance(leaf, base);
    test_object c(child), l(leaf);

    const struct {
        vorn_class_entry* scope;
        vval* object;
        const char *name, *expected;
    } cases[] = {
        {nullptr, &c, "open", "1"},
        {nullptr, &c, "shared", "Cannot access protected property Child::$shared"},
        {stranger, &c, "shared", "Cannot access protected property Child::$shared"},
        {leaf, &c, "shared", "2"}, // both have it from Base
        {base, &c, "shared", "2"},
        {child, &c, "shared", "2"},
        {nullptr, &c, "own", "Cannot access private property Child::$own"},
        {base, &c, "own", "3"},
        {child, &c, "own", "30"},
        {leaf, &l, "own", "Undefined property: Leaf::$own"}, // an ancestor's is nobody's here
        {base, &l, "own", "3"},
    };
    for (const auto& t : cases)
        EXPECT_EQ(read_as(t.scope, t.object, t.name), t.expected) << t.name << " of " << t.object->obj->ce->name->bytes;

    // Outside code can't see Base's private cell in a Leaf, so this write makes a dynamic property
    // of the same name, and Base still reads its 3.
    write(&l, "own", 300); // beside the hidden one
    EXPECT_EQ(read(&l, "own"), "300");
    EXPECT_EQ(read_as(base, &l, "own"), "3");
}

TEST(Properties, NamesWithANulAreRefused) {
    test_class plain("Plain"), asked("Asked");
    plain.has("own", 1, VORN_FN_PRIVATE);
    asked.has("own", 1, VORN_FN_PRIVATE).does("__get", [](vorn_execute_data*, vval* result) { result->set_long(7); });
    test_object p(plain), a(asked);
    rebuild_object_properties(p.obj); // its table has that very key
    rebuild_object_properties(a.obj);
    // A private property is stored under NUL, class, NUL, name: 1 + 5 + 1 + 3 = 10 bytes. The
    // length has to be given, since a plain C string would end at the first NUL. The key would
    // match an entry of the rebuilt table, so the name must be refused before any lookup; where a
    // getter exists it is asked instead, hence 7 and not 1.
    std::string_view key("\0Plain\0own", 10);
    EXPECT_EQ(error_of([&] { read(&p, key); }), "Cannot access property started with '\\0'");
    EXPECT_EQ(error_of([&] { write(&p, key, 2); }), "Cannot access property started with '\\0'");
    EXPECT_FALSE(has(&p, key));
    EXPECT_EQ(read(&a, std::string_view("\0Asked\0own", 10)), "7");
}

TEST(Properties, ListsShowWhatTheCallingClassMaySee) {
    test_class base("Base"), child("Child");
    base.has("open", 1).has("shared", 2, VORN_FN_PROTECTED).has("own", 3, VORN_FN_PRIVATE);
    child.has("own", 30, VORN_FN_PRIVATE);
    vorn_do_inheritance(child, base);
    test_object object(child);
    write(&object, "dynamic", 4);
    // The table runs 30 1 2 3 4, with the two private cells under different keys. Each scope loses
    // what it may not see: outside code 30, 2 and 3, Child the 3, Base the 30.
    auto visible_to = [&](vorn_class_entry* scope) {
        executor_globals.forced_scope = scope;
        std::string list;
        for (const vorn_hash_bucket& bucket : vorn_each(vorn_std_get_properties(&object)))
            if (vorn_check_property_access(object.obj, bucket.key) == SUCCESS)
                list += show(vval_follow(const_cast<vval*>(&bucket.val))) + " ";
        executor_globals.forced_scope = nullptr;
        return list;
    };
    EXPECT_EQ(visible_to(nullptr), "1 4 ");
    EXPECT_EQ(visible_to(child), "30 1 2 4 ");
    EXPECT_EQ(visible_to(base), "1 2 3 4 ");
}

TEST(Properties, ACacheLeadsToTheCellOfEachObjectOfTheClass) {
    test_class point("Point");
    point.has("x", 1).has("y", 2);
    test_object a(point), b(point);
    vorn_string* y = vorn_string_init_interned("y", 1, false);
    vorn_string* z = vorn_string_init_interned("zz", 2, false);
    vval name{}, scratch{};
    // The cache remembers a place that holds for the whole class, not the address of a cell. It is
    // empty at first, so nothing is found; after a read through a it leads to slot 1 of b.
    void* cache[2]{};
    name.set_string(y);
    EXPECT_EQ(vorn_cached_property(a.obj, y, cache), nullptr);
    vorn_std_read_property(&a, &name, FETCH_R, cache, &scratch);
    EXPECT_EQ(vorn_cached_property(b.obj, y, cache), b.obj->slots() + 1);

    void* dynamic_cache[2]{};
    name.set_string(z);
    // The name gets a different place in each table: the first in a, behind twenty others in b. A
    // remembered place must therefore be checked against the name before it is used.
    write(&a, "zz", 10);
    for (int i = 0; i < 20; ++i) write(&b, "other" + std::to_string(i), i);
    write(&b, "zz", 20);
    for (int round = 0; round < 2; ++round) { // each finds a place that the other one left in the cache
        EXPECT_EQ(show(vorn_std_read_property(&a, &name, FETCH_R, dynamic_cache, &scratch)), "10");
        EXPECT_EQ(show(vorn_std_read_property(&b, &name, FETCH_R, dynamic_cache, &scratch)), "20");
        EXPECT_EQ(show(vorn_cached_property(a.obj, z, dynamic_cache)), "10");
    }
    // The cache still holds a place for this name, but the entry is gone, so the answer has to be
    // null and not the old cell.
    unset(&a, "zz");
    EXPECT_EQ(vorn_cached_property(a.obj, z, dynamic_cache), nullptr);
}

TEST(Properties, AGetterIsNotAskedAboutWhatItReadsItself) {
    test_class lazy("Lazy");
    lazy.does("__get", [](vorn_execute_data* frame, vval* result) {
        std::string name(vorn_view(frame->arg(1)->str));
        called += name + " ";
        // Being inside the getter for "first" blocks just that name: reading "second" calls the
        // getter again, while each call's read of its own name finds nothing and gives null.
        if (name == "first") read(&frame->This, "second"); // two names at once
        result->set_string(vorn_string_init("got " + read(&frame->This, name)));
    });
    test_object object(lazy);
    called.clear();
    // Two notices come up, for $second in the inner call and then for $first in the outer one;
    // error_of returns the later.
    EXPECT_EQ(error_of([&] { EXPECT_EQ(read(&object, "first"), "'got null'"); }), "Undefined property: Lazy::$first");
    EXPECT_EQ(called, "first second ");
    EXPECT_EQ(read(&object, "second"), "'got null'");
    EXPECT_EQ(read(&object, "third"), "'got null'");
}

TEST(Properties, TheSetterWritesWhatItWasAskedAbout) {
    test_class checked("Checked");
    checked.has("x", 0, VORN_FN_PRIVATE).does("__set", [](vorn_execute_data* frame, vval*) {
        called += std::string(vorn_view(frame->arg(1)->str)) + "=" + show(frame->arg(2)) + " ";
        // The same name is written again from inside the setter, which isn't asked twice: x goes
        // to its private slot and fresh becomes a dynamic property. Once fresh exists, the write
        // of 7 reaches it without the setter.
        property_name name(vorn_view(frame->arg(1)->str));
        vorn_std_write_property(&frame->This, &name, frame->arg(2), nullptr);
    });
    test_object object(checked);
    called.clear();
    write(&object, "x", 5);
    write(&object, "fresh", 6);
    write(&object, "fresh", 7);
    EXPECT_EQ(called, "x=5 fresh=6 ");
    EXPECT_EQ(show(object.obj->slots()), "5");
    EXPECT_EQ(read(&object, "fresh"), "7");
}

TEST(Properties, IssetAndEmptyAskTheMagicMethodsInTurn) {
    enum { IS_SET, NOT_EMPTY, EXISTS };
    auto yes = [](vorn_execute_data*, vval* result) { called += "isset ", result->set_true(); };
    auto zero = [](vorn_execute_data*, vval* result) { called += "get ", result->set_long(0); };
    test_class mute("Mute"), talks("Talks");
    mute.has("none", {}).does("__isset", yes);
    talks.does("__isset", yes).does("__get", zero);
    test_object m(mute), t(talks);
    called.clear();
    EXPECT_FALSE(has(&m, "none", IS_SET)); // declared, and null
    EXPECT_TRUE(has(&m, "none", EXISTS));
    EXPECT_EQ(called, "");
    EXPECT_TRUE(has(&m, "x", IS_SET));
    // __isset says yes, but without __get there is no value to look at, so the property counts as
    // empty. The EXISTS check after it calls nothing, which leaves two calls in the list.
    EXPECT_FALSE(has(&m, "x", NOT_EMPTY)); // nobody can tell the value
    EXPECT_FALSE(has(&m, "x", EXISTS));
    EXPECT_EQ(called, "isset isset ");
    EXPECT_FALSE(has(&t, "x", NOT_EMPTY));
    EXPECT_EQ(read(&t, "x", FETCH_IS), "0"); // as `??` does
    EXPECT_EQ(called, "isset isset isset get isset get ");
}

TEST(Properties, AnUnsetPropertyGoesToTheMagicMethods) {
    test_class lazy("Lazy");
    lazy.has("x", 1).does("__get", [](vorn_execute_data*, vval* result) { result->set_long(2); });
    test_object object(lazy);
    EXPECT_EQ(read(&object, "x"), "1");
    unset(&object, "x");
    // Unsetting empties the declared slot, and from then on the getter is asked. A later write
    // fills the slot again and the getter is out of play.
    EXPECT_EQ(read(&object, "x"), "2");
    EXPECT_EQ(error_of([&] { read(&object, "x", FETCH_W); }),
              "Indirect modification of overloaded property Lazy::$x has no effect");
    EXPECT_EQ(vorn_array_count(vorn_std_get_properties(&object)), 0u);
    write(&object, "x", 3);
    EXPECT_EQ(read(&object, "x"), "3");
}

// Scripts hear of an undefined property while it is being changed in place, and may do anything.
TEST(Properties, AnErrorHandlerMayMoveOrDropWhatIsBeingChanged) {
    // Static, because the callback is a plain function pointer and its lambda can't capture
    // anything.
    static vval shared;
    static bool drop;
    test_class plain("Plain");
    auto report = vorn_error_cb;
    vorn_error_cb = [](int, const char*, uint32_t, const char*, va_list) {
        if (drop) vval_release(&shared);
        else
            for (int i = 0; i < 100; ++i) write(&shared, "more" + std::to_string(i), i);
    };
    property_name name("x");
    for (bool dropping : {false, true}) {
        drop = dropping;
        shared.set_object(vorn_objects_new(plain));
        // x doesn't exist, so asking for it to read and write reports an error first. The callback
        // then either adds a hundred properties, which can move the table's cells, or drops the
        // object's last reference. The returned cell must be looked up after that, or be the
        // shared error cell if the object is gone.
        vval* cell = vorn_std_get_property_ptr_ptr(&shared, &name, FETCH_RW, nullptr);
        if (drop) {
            EXPECT_EQ(cell, &executor_globals.error_value);
        } else {
            EXPECT_EQ(cell, vorn_hash_str_find(shared.obj->properties, "x"));
            vval_release(&shared);
        }
    }
    vorn_error_cb = report;
}
