// Every way to read a parameter, with letters and by type: both must take the same and say the same.
#include "Vorn/runtime/vorn_parameters.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Vorn/runtime/vorn_list.h"
#include "native_call.h"
#include "tests/native/objects/class_builder.h"

namespace {

// Compares two ways of reading parameters: vorn_parse_parameters with letters, and read_args with
// C++ types and markers. In the first test the handlers turn what they read into text with the
// tell overloads and leave it in outcome, and each row of the table runs through both ways, with
// weak and strict callers. The later tests let handlers answer through their result instead, and
// cover counts, rests, methods, classes, resources, references and signatures. Handlers are plain
// functions without captures, so whatever else they need reaches them through globals and statics.
std::string tell(int64_t n) { return std::to_string(n); }
// The cast gives the temporary a name whose address can be taken; it lives until show has
// returned.
std::string tell(double d) { return show(&static_cast<const vval&>(test_value(d))); }
std::string tell(bool b) { return b ? "true" : "false"; }
std::string tell(std::string_view text) {
    // A view without a pointer stands for null, while an empty text with a pointer becomes ''.
    // That keeps "s!" given null apart from "s" given null.
    if (!text.data()) return "nothing";
    std::string shown(text);
    // The zero byte becomes a visible backslash and 0, because the expected texts are C strings
    // and would end at a real one.
    if (size_t nul = shown.find('\0'); nul != shown.npos) shown.replace(nul, 1, "\\0");
    return "'" + shown + "'";
}
std::string tell(vorn_string* text) { return text ? tell(vorn_view(text)) : "nothing"; }
std::string tell(vval* value) { return value ? show(value) : "nothing"; }
std::string tell(vorn_array* array) { return array ? std::to_string(array->count) + " elements" : "nothing"; }
template <class T> std::string tell(std::optional<T> value) { return value ? tell(*value) : "nothing"; }

std::string outcome; // of the last handler; empty when the argument was refused

// T has to be the type that the letters store: they are only known at run time, so the compiler
// cannot notice a mismatch.
template <class T> void by_letters(vorn_execute_data* frame, const char* letters) {
    T value{};
    if (vorn_parse_parameters(frame->num_args(), letters, &value) == SUCCESS) outcome = tell(value);
}
// Numbers and bools have no spare value for null, so their "!" forms store a separate flag.
// Pointers need none and go through by_letters. The flag has no start value and is read only after
// SUCCESS.
template <class T> void by_letters_or_null(vorn_execute_data* frame, const char* letters) {
    T value{};
    bool is_null;
    if (vorn_parse_parameters(frame->num_args(), letters, &value, &is_null) == SUCCESS)
        outcome = is_null ? "nothing" : tell(value);
}
// These letters fill two places, pointer and length. A null for "s!" leaves the pointer null,
// which tell reports as "nothing".
void text_by_letters(vorn_execute_data* frame, const char* letters) {
    const char* bytes = nullptr;
    size_t length = 0;
    if (vorn_parse_parameters(frame->num_args(), letters, &bytes, &length) == SUCCESS)
        outcome = tell(std::string_view(bytes, length));
}

// This and the next wrappers bring read_args with its different markers to one shape, so that
// by_type can take any of them as a template argument.
template <class T> bool plain(vorn_execute_data* frame, T& value) { return read_args(frame, value); }
template <class T> bool nullable(vorn_execute_data* frame, T& value) { return read_args(frame, or_null(value)); }
template <class T> bool path(vorn_execute_data* frame, T& value) { return read_args(frame, as_path(value)); }
template <class T> bool path_or_null(vorn_execute_data* frame, T& value) {
    return read_args(frame, or_null(as_path(value)));
}
bool clamped(vorn_execute_data* frame, int64_t& value) { return read_args(frame, capped(value)); }
template <class T> bool either(vorn_execute_data* frame, T& value) { return read_args(frame, array_or_object(value)); }
template <class T> bool changed(vorn_execute_data* frame, T& value) { return read_args(frame, writable(value)); }

// The reader is a template argument so that each instance is an ordinary function with the
// signature of a native handler.
template <class T, bool (*read)(vorn_execute_data*, T&)> void by_type(vorn_execute_data* frame, vval*) {
    T value{};
    if (read(frame, value)) outcome = tell(value);
}

struct parameter_kind {
    const char* letters;
    // Needs the letters as well as the frame, so it cannot serve as a handler itself; the test
    // wraps it in one that looks at kind.
    void (*read)(vorn_execute_data* frame, const char* letters);
    vorn_native_handler typed;
};
// Both readers of a row must behave alike. std::optional accepts null by itself, whereas views and
// pointers need or_null for that.
const parameter_kind kinds[] = {
    {"l", by_letters<int64_t>, by_type<int64_t, plain>},
    {"L", by_letters<int64_t>, by_type<int64_t, clamped>},
    {"l!", by_letters_or_null<int64_t>, by_type<std::optional<int64_t>, plain>},
    {"d", by_letters<double>, by_type<double, plain>},
    {"d!", by_letters_or_null<double>, by_type<std::optional<double>, plain>},
    {"b", by_letters<bool>, by_type<bool, plain>},
    {"b!", by_letters_or_null<bool>, by_type<std::optional<bool>, plain>},
    {"s", text_by_letters, by_type<std::string_view, plain>},
    {"s!", text_by_letters, by_type<std::string_view, nullable>},
    {"S", by_letters<vorn_string*>, by_type<vorn_string*, plain>},
    {"p", text_by_letters, by_type<std::string_view, path>},
    {"P!", by_letters<vorn_string*>, by_type<vorn_string*, path_or_null>},
    {"a/", by_letters<vval*>, by_type<vval*, changed>},
    {"h", by_letters<vorn_array*>, by_type<vorn_array*, plain>},
    {"h!", by_letters<vorn_array*>, by_type<vorn_array*, nullable>},
    {"A", by_letters<vval*>, by_type<vval*, either>},
    {"H", by_letters<vorn_array*>, by_type<vorn_array*, either>},
    {"z", by_letters<vval*>, by_type<vval*, plain>},
    {"z!", by_letters<vval*>, by_type<vval*, nullable>},
};
// The row under test, kept outside the test so that its captureless handler can reach it.
const parameter_kind* kind;

struct parameter_case {
    const char* letters;
    test_value argument;
    // A row does not say which of the two it holds: the test decides by whether the handler left
    // an outcome.
    const char* weak;             // what arrives, or what "expects parameter 1 to be …" goes on with
    const char* strict = nullptr; // the same for code with strict types; null: no difference
    // Expected only when a value arrives and the caller is weak, as with "12abc" for "l", which
    // gives 12 and a notice.
    const char* notice = "";
};

TEST(Parameters, TakeOrRefuseEachKindOfValue) {
    // The length is given because a view made from the bare literal would stop at the zero byte
    // and hold only "a".
    const std::string_view nul_text("a\0b", 3);
    // Examples of the rules: 1e20 is too large for "l" and refused by both callers, but "L" caps
    // it to 9223372036854775807 for a weak one. An int for "d" is widened even under strict types,
    // so {"d", 2} has no strict text.
    const parameter_case cases[] = {
        {"l", 5, "5"},
        {"l", -1.9, "-1", "int, float given"},
        {"l", 1e20, "int, float given"},
        {"l", NAN, "int, float given"},
        {"l", "12", "12", "int, string given"},
        {"l", "1e3", "1000", "int, string given"},
        {"l", "12abc", "12", "int, string given", "A non well formed numeric value encountered"},
        {"l", "abc", "int, string given"},
        {"l", {}, "0", "int, null given"},
        {"l", true, "1", "int, bool given"},
        {"l", test_list({}), "int, array given"},
        {"l!", {}, "nothing"},
        {"l!", "7", "7", "int, string given"},
        {"l!", "x", "int, string given"},
        {"L", 1e20, "9223372036854775807", "int, float given"},
        {"L", "-1e30", "-9223372036854775808", "int, string given"},
        {"L", INFINITY, "0", "int, float given"},
        {"L", NAN, "int, float given"},
        {"L", 3, "3"},
        {"d", 2, "2.0"},
        {"d", 2.5, "2.5"},
        {"d", "2.5x", "2.5", "float, string given", "A non well formed numeric value encountered"},
        {"d", "7", "7.0", "float, string given"},
        {"d", {}, "0.0", "float, null given"},
        {"d", "x", "float, string given"},
        {"d!", {}, "nothing"},
        {"b", "0", "false", "bool, string given"},
        {"b", 0.5, "true", "bool, float given"},
        {"b", {}, "false", "bool, null given"},
        {"b", test_list({}), "bool, array given"},
        {"b!", {}, "nothing"},
        {"b!", false, "false"},
        {"s", 12, "'12'", "string, int given"},
        {"s", {}, "''", "string, null given"},
        {"s", nul_text, "'a\\0b'"},
        {"s", test_list({1}), "string, array given"},
        {"s!", {}, "nothing"},
        {"S", 1.5, "'1.5'", "string, float given"},
        {"S", "text", "'text'"},
        {"p", "file", "'file'"},
        {"p", 3, "'3'", "a valid path, int given"},
        {"p", nul_text, "a valid path, string given"},
        {"p", test_list({1}), "a valid path, array given"},
        {"P!", {}, "nothing"},
        {"P!", nul_text, "a valid path, string given"},
        {"a/", test_list({1, 2}), "[0=>1, 1=>2]"},
        {"a/", 1, "array, int given"},
        {"h", test_list({1, 2}), "2 elements"},
        {"h", {}, "array, null given"},
        {"h!", {}, "nothing"},
        {"A", test_list({1}), "[0=>1]"},
        {"A", "x", "array, string given"},
        {"H", test_list({1}), "1 elements"},
        {"H", false, "array, bool given"},
        {"z", {}, "null"},
        {"z", 1, "1"},
        {"z!", {}, "nothing"},
        {"z!", 1, "1"},
    };

    for (const parameter_case& c : cases) {
        // Each row's letters must have an entry in kinds, since the result is used without
        // comparing it to the end.
        kind = std::find_if(kinds, std::end(kinds), [&](auto& k) { return std::string_view(k.letters) == c.letters; });
        vorn_native_handler lettered = [](vorn_execute_data* frame, vval*) { kind->read(frame, kind->letters); };
        for (vorn_native_handler handler : {lettered, kind->typed}) {
            for (int variant = 0; variant < 4; ++variant) {
                // Bit 0 wraps the argument in a reference and bit 1 makes the caller strict, so
                // variant 3 does both. A reference must make no difference to what is expected.
                bool by_reference = variant & 1, strict = variant & 2;
                SCOPED_TRACE(std::string(c.letters) + " from " + show(&c.argument) +
                             (handler == lettered ? "" : ", typed") + (by_reference ? ", by reference" : "") +
                             (strict ? ", strict" : ""));
                vval argument;
                // The call releases the holder it is given, so each of the eight rounds per row
                // gets one of its own and the row's argument stays usable.
                vval_copy(&argument, &c.argument);
                if (by_reference) {
                    auto* reference = emalloc<vorn_reference>();
                    // One holder, the argument itself: when the call releases it, the reference
                    // goes and the value inside with it.
                    reference->gc = {1, VVAL_REFERENCE};
                    vval_move(&reference->val, &argument);
                    argument.set_reference(reference);
                }
                // native_call clears the last error but not this global; a refused argument would
                // otherwise seem to have the outcome of the round before.
                outcome.clear();
                native_call call(handler, strict);
                call({argument});
                const char* expected = strict && c.strict ? c.strict : c.weak;
                // Empty can only mean refused, because even an empty text is told as two quotes.
                if (outcome.empty()) {
                    EXPECT_EQ(engine_last_error, std::string("foo() expects parameter 1 to be ") + expected);
                    // The wording is the same for both callers; only a strict one gets it as an
                    // exception instead of a warning.
                    EXPECT_EQ(call.thrown, strict ? "TypeError" : "");
                } else {
                    EXPECT_EQ(outcome, expected);
                    EXPECT_EQ(engine_last_error, strict ? "" : c.notice);
                }
            }
        }
    }
}

template <class... To> void counted(vorn_execute_data* frame, vval* result) {
    std::tuple<To...> to;
    // Spreads the tuple into one argument per type. counted<> thus calls read_args with nothing
    // but the frame and demands that no arguments are given.
    result->set_bool(std::apply([&](auto&... parameter) { return read_args(frame, parameter...); }, to));
}
void optional(vorn_execute_data* frame, vval* result) {
    // first needs no start value, as it is not read. number has one because a successful read
    // leaves it untouched when the second argument is missing.
    int64_t first, number = 42;
    if (read_args(frame, first, OPTIONAL, number)) result->set_long(number);
}
void only_optional(vorn_execute_data* frame, vval* result) {
    int64_t number = 42;
    result->set_bool(read_args(frame, OPTIONAL, number));
}
void rest(vorn_execute_data* frame, vval* result) {
    int64_t first, last;
    std::span<vval> between;
    // Packs both findings into one number: hundreds for the size of the middle part, the remainder
    // for the last argument. Five arguments of 3 give 3 * 100 + 3 = 303.
    if (read_args(frame, first, between, last)) result->set_long(static_cast<int64_t>(between.size()) * 100 + last);
}
void one_or_more(vorn_execute_data* frame, vval* result) {
    std::span<vval> all;
    if (read_args(frame, at_least_one(all))) result->set_long(static_cast<int64_t>(all.size()));
}

TEST(Parameters, CountArguments) {
    struct {
        const char* letters; // the same with letters
        vorn_native_handler handler;
        int given;
        const char* message; // empty: fits
    } const cases[] = {
        {"", counted<>, 0, ""},
        {"", counted<>, 2, "exactly 0 parameters, 2 given"},
        {"l", counted<int64_t>, 0, "exactly 1 parameter, 0 given"},
        {"ll", counted<int64_t, int64_t>, 1, "exactly 2 parameters, 1 given"},
        {"ll", counted<int64_t, int64_t>, 3, "exactly 2 parameters, 3 given"},
        {"l|l", optional, 0, "at least 1 parameter, 0 given"},
        {"l|l", optional, 3, "at most 2 parameters, 3 given"},
        {"l|l", optional, 1, ""},
        {"|l", only_optional, 0, ""},
        {"|l", only_optional, 2, "at most 1 parameter, 2 given"},
        {"l*l", rest, 1, "at least 2 parameters, 1 given"},
        {"l*l", rest, 2, ""},
        {"l*l", rest, 5, ""},
        {"+", one_or_more, 0, "at least 1 parameter, 0 given"},
        {"+", one_or_more, 3, ""},
    };
    // Static so that the captureless handler below can see it; set anew for each row.
    static const char* letters;
    vorn_native_handler lettered = [](vorn_execute_data* frame, vval*) {
        int64_t places[8]; // wide enough for whatever the letters store
        // "l*l" stores the most: the first int in places[0], the pointer to the rest in places[1],
        // its count in places[2] and the last int in places[3]. Shorter letters leave the
        // remaining places alone.
        vorn_parse_parameters(frame->num_args(), letters, &places[0], &places[1], &places[2], &places[3], &places[4]);
    };
    for (const auto& c : cases) {
        letters = c.letters;
        for (int variant = 0; variant < 4; ++variant) {
            // Bit 0 picks letters instead of types, bit 1 a strict caller.
            vorn_native_handler handler = variant & 1 ? lettered : c.handler;
            bool strict = variant & 2;
            SCOPED_TRACE(std::string(c.letters) + " given " + std::to_string(c.given));
            native_call call(handler, strict);
            test_value n(3);
            // The length of a braced list is fixed in the source, so each count needs a call of
            // its own. The default stands for five, the only other count in the table.
            switch (c.given) {
            case 0: call({}); break;
            case 1: call({n}); break;
            case 2: call({n, n}); break;
            case 3: call({n, n, n}); break;
            default: call({n, n, n, n, n}); break;
            }
            std::string expected = *c.message ? std::string("foo() expects ") + c.message : "";
            // Where the count fits, expected is empty, so a stray message fails the test too.
            EXPECT_EQ(engine_last_error, expected);
            // A wrong count has an exception class of its own, unlike the TypeError for a wrong
            // type; a weak caller gets only the warning.
            EXPECT_EQ(call.thrown, strict && *c.message ? "ArgumentCountError" : "");
        }
    }
}

TEST(Parameters, LeaveWhatIsNotGivenAlone) {
    native_call call(optional);
    EXPECT_EQ(call({test_value(1)})->num, 42);
    EXPECT_EQ(call({test_value(1), test_value(7)})->num, 7);
}

TEST(Parameters, SayThatThereIsNoRest) {
    native_call call([](vorn_execute_data* frame, vval* result) {
        const char* bytes;
        size_t length;
        int64_t number = 42;
        bool is_null;
        // rest starts as a valid pointer and count as -1, so the check at the end succeeds only if
        // the parser itself wrote null and 0 for the missing rest.
        vval* rest = result;
        int count = -1;
        vorn_parse_parameters(frame->num_args(), "s|l!*", &bytes, &length, &number, &is_null, &rest, &count);
        result->set_long(!rest && count == 0 ? number : -1);
    });
    EXPECT_EQ(call({test_value("x")})->num, 42);
    // The 7 goes to the optional int before the star, so the rest is still empty.
    EXPECT_EQ(call({test_value("x"), test_value(7)})->num, 7);
}

TEST(Parameters, TakeTheRestBetweenOthers) {
    native_call call(rest);
    EXPECT_EQ(call({test_value(1), test_value(2)})->num, 2);
    // Here 2 and "x" lie between, which makes 2 * 100 + 4. The "x" passes because the middle part
    // is handed over without conversion; as the last argument, in the next call, it is refused.
    EXPECT_EQ(call({test_value(1), test_value(2), test_value("x"), test_value(4)})->num, 204);
    call({test_value(1), test_value(2), test_value("x")});
    EXPECT_EQ(engine_last_error, "foo() expects parameter 3 to be int, string given");
}

// The engine's object comes last because the property slots follow it in the same block of memory.
struct boat {
    int length;
    vorn_object std;
};
vorn_object_handlers boat_handlers;
vorn_class_entry* boat_class() {
    // Made on first use and then shared, so the class is declared only once however many tests ask
    // for it.
    static vorn_class_entry* ce = [] {
        test_class made("Boat");
        boat_handlers = std_object_handlers;
        // The engine passes pointers to std, not to the boat; this is the distance back to the
        // start of the block.
        boat_handlers.offset = offsetof(boat, std);
        made.ce->create_object = [](vorn_class_entry* of) {
            // Sized by the class actually being created, which may have more property slots than
            // Boat when it is derived from it.
            auto* b = static_cast<boat*>(_ecalloc(1, sizeof(boat) + vorn_object_slots_size(of)));
            b->length = 12;
            vorn_object_std_init(&b->std, of);
            object_properties_init(&b->std, of);
            b->std.handlers = &boat_handlers;
            return &b->std;
        };
        return test_declare(made);
    }();
    return ce;
}
// The caller gets the holder: it either moves into a call as an argument or has to be released.
vval new_boat() {
    vval object;
    object_init_ex(&object, boat_class());
    return object;
}

// int boat_length(Boat $boat [, int $factor]), and Boat::length([int $factor])
void boat_length(vorn_execute_data* frame, vval* result) {
    boat* b;
    int64_t factor = 1;
    // With an object in the frame, b comes from there and the arguments begin with factor. Without
    // one, the first argument has to be the Boat.
    if (read_method_args(frame, of_class(b, boat_class()), OPTIONAL, factor)) result->set_long(b->length * factor);
}
void boat_length_by_letters(vorn_execute_data* frame, vval* result) {
    vval* object;
    int64_t factor = 1;
    // A null self tells the parser that this is a plain function call, so "O" is taken from the
    // arguments. "O" uses two of the pointers that follow, the place and the required class.
    vval* self = frame->This.is_object() ? &frame->This : nullptr;
    if (vorn_parse_method_parameters(frame->num_args(), self, "O|l", &object, boat_class(), &factor) == SUCCESS)
        result->set_long(vorn_native<boat>(object->obj)->length * factor);
}

TEST(Parameters, TakeTheObjectOfAMethodOrTheFirstArgument) {
    for (vorn_native_handler handler : {boat_length, boat_length_by_letters}) {
        native_call call(handler);
        EXPECT_EQ(show(call({new_boat(), test_value(2)})), "24");
        call({test_value(2)});
        EXPECT_EQ(engine_last_error, "foo() expects parameter 1 to be Boat, int given");
        call({});
        EXPECT_EQ(engine_last_error, "foo() expects at least 1 parameter, 0 given");

        native_call method(handler, false, boat_class());
        vval object = new_boat();
        EXPECT_EQ(show(method({test_value(3)}, object.obj)), "36");
        method({test_value("x")}, object.obj);
        // The object is not counted: the first argument of the method is parameter 1, though
        // factor is the second thing the handler reads.
        EXPECT_EQ(engine_last_error, "Boat::foo() expects parameter 1 to be int, string given");
        method({test_value(1), test_value(2)}, object.obj);
        EXPECT_EQ(engine_last_error, "Boat::foo() expects at most 1 parameter, 2 given");
        // An argument's holder moves into the call, but self is only lent, so the test still has
        // its own to give back.
        vval_release(&object);

        test_object stranger(test_class("Stranger").ce);
        // An object of a foreign class as self is no mistake of the script's arguments, so it ends
        // in a fatal error, which error_of catches, instead of a warning.
        EXPECT_EQ(error_of([&] { method({}, stranger.obj); }), "Stranger::foo() must be derived from Boat::foo");
        // Takes back the mark of the fatal error, so that the next handler and later tests start
        // without it.
        compiler_globals.unclean_shutdown = false;
    }
}

void class_derived_from(vorn_execute_data* frame, vval* result) {
    vorn_class_entry *any, *derived = nullptr;
    if (read_args(frame, any, OPTIONAL, subclass_of(derived, boat_class()))) result->set_true();
}
void class_by_letters(vorn_execute_data* frame, vval* result) {
    // With letters, the required base class is handed in through the place itself: null accepts
    // any class, boat_class() only Boat and what derives from it. The typed form names the base in
    // subclass_of.
    vorn_class_entry *any = nullptr, *derived = boat_class();
    if (vorn_parse_parameters(frame->num_args(), "C|C", &any, &derived) == SUCCESS) result->set_true();
}

TEST(Parameters, TakeNamesOfClasses) {
    boat_class();
    for (vorn_native_handler handler : {class_derived_from, class_by_letters}) {
        native_call call(handler);
        // Shows two things at once: names of classes are found whatever their case, and a class
        // counts as derived from itself.
        EXPECT_EQ(show(call({test_value("boat"), test_value("Boat")})), "true");
        call({test_value("Ship")});
        EXPECT_EQ(engine_last_error, "foo() expects parameter 1 to be a valid class name, 'Ship' given");
        call({test_value("Boat"), test_value("stdClass")});
        EXPECT_EQ(engine_last_error,
                  "foo() expects parameter 2 to be a class name derived from Boat, 'stdClass' given");
    }
}

void object_and_resource(vorn_execute_data* frame, vval* result) {
    vorn_object* object;
    vorn_resource* resource;
    if (read_args(frame, object, resource)) result->set_true();
}

TEST(Parameters, TakeObjectsAndResources) {
    native_call call(object_and_resource);
    int type = vorn_register_list_destructors_ex([](vorn_resource*) {}, nullptr, "thing", 0);
    vval resource = vorn_resource_value(vorn_register_resource(nullptr, type));
    // The resource goes into two calls and each releases one holder, so the one from registration
    // is not enough.
    vval_hold(&resource);
    EXPECT_EQ(show(call({new_boat(), resource})), "true");
    call({new_boat(), new_boat()});
    EXPECT_EQ(engine_last_error, "foo() expects parameter 2 to be resource, object given");
    call({resource, test_value(1)});
    EXPECT_EQ(engine_last_error, "foo() expects parameter 1 to be object, resource given");
}

void append_to(vorn_execute_data* frame, vval* result) {
    vorn_array* array;
    vval* note = nullptr;
    // writable gives an array that may be changed without other holders noticing. by_ref gives the
    // passed variable itself, and note stays null when there is no second argument.
    if (!read_args(frame, writable(array), OPTIONAL, by_ref(note))) return;
    vval one = vorn_long_value(1);
    vorn_hash_next_index_insert(array, &one);
    if (!note) return;
    vval text = vorn_text_value("changed");
    vval_replace(note, &text);
}

// Takes over the holder of value. The second holder of the reference is meant for the call, which
// releases it.
vval reference_to(vval value) {
    auto* reference = emalloc<vorn_reference>();
    reference->gc = {2, VVAL_REFERENCE}; // the test keeps one holder
    vval_move(&reference->val, &value);
    vval result;
    result.set_reference(reference);
    return result;
}

TEST(Parameters, ChangeOnlyTheVariableThatWasPassed) {
    test_value shared = test_list({0});
    // The array now has two holders, shared and the reference. Appending must therefore split it
    // first, or the 1 would show up in shared as well.
    vval_hold(&shared);
    vval list = reference_to(shared), note = reference_to(test_value(5));
    native_call call(append_to);
    call({list, note});
    EXPECT_EQ(show(&list), "[0=>0, 1=>1]");
    EXPECT_EQ(show(&note), "'changed'");
    EXPECT_EQ(show(&shared), "[0=>0]");
    for (vval* value : {&list, &note, static_cast<vval*>(&shared)}) vval_release(value);
}

void append_text(vorn_execute_data* frame, vval* result) {
    vorn_array* array;
    vorn_string* text;
    if (!read_args(frame, writable(array), text)) return;
    // The array keeps the text beyond the call, so it needs a holder besides the one that goes
    // with the argument.
    vval copy = vorn_string_value(vorn_string_copy(text));
    vorn_hash_next_index_insert(array, &copy);
}

TEST(Parameters, ChangeTheValueThatIsThereInTheEnd) {
    static vval list, copy;
    list = reference_to(test_list({0}));
    fake_object object;
    // Runs while the second argument is converted to text, when the first has already been looked
    // at. An array pointer taken before that would be stale, so writable has to settle on its
    // array after all conversions.
    object.handlers.cast_object = [](vval*, vval* result, int) {
        vval other = test_list({7});
        // copy is the second holder of the new array, so the array has to be split even though it
        // arrived late; copy must stay [0=>7].
        vval_copy(&copy, &other);
        vval_replace(&list.ref->val, &other); // the old array is gone, and somebody else has the new one
        result->set_new_string(vorn_string_init("text"));
        return SUCCESS;
    };
    native_call call(append_text);
    call({list, object.value});
    EXPECT_EQ(show(&list), "[0=>7, 1=>'text']");
    EXPECT_EQ(show(&copy), "[0=>7]");
    vval_release(&list);
    vval_release(&copy);
}

TEST(Parameters, CanBeReadQuietlyOrWithExceptions) {
    native_call call([](vorn_execute_data* frame, vval* result) {
        vorn_array* array;
        vorn_callable callable;
        int64_t number;
        // A quiet failure leaves neither a message nor an exception, so the same argument can be
        // tried as one type after another.
        if (read_args_quietly(frame, array) || read_args_quietly(frame, callable)) return result->set_true();
        // Throws even though this caller is weak, which is why the test finds TypeError and
        // ArgumentCountError.
        if (read_args_or_throw(frame, number)) result->set_long(number);
    });
    EXPECT_EQ(show(call({test_list({1})})), "true");
    EXPECT_EQ(show(call({vorn_long_value(5)})), "5");
    EXPECT_EQ(engine_last_error, "");
    call({vorn_text_value("no function")});
    EXPECT_EQ(call.thrown, "TypeError");
    call({});
    EXPECT_EQ(call.thrown, "ArgumentCountError");
}

TEST(Parameters, FetchAResourceWhenAllIsConverted) {
    static int type = vorn_register_list_destructors_ex(nullptr, nullptr, "counter", 0);
    static vorn_resource* resource;
    int64_t counter = 7;
    resource = vorn_register_resource(&counter, type);
    // One holder for each of the two calls; the one from registration lasts until vorn_list_delete
    // at the end.
    resource->gc.refcount += 2;
    native_call call([](vorn_execute_data* frame, vval* result) {
        int64_t* record;
        vorn_string* text;
        // The record is fetched only once text has been converted, since that conversion can run
        // code that closes the resource. result is passed along so that a failed fetch can turn it
        // into false.
        if (read_args(frame, of_resource(record, type, "counter", result), text)) result->set_long(*record);
    });
    EXPECT_EQ(show(call({vorn_resource_value(resource), vorn_empty_string_value()})), "7");
    fake_object closer;
    closer.handlers.cast_object = [](vval*, vval* result, int) {
        // Closes the resource in the middle of the read, after its type has been seen but before
        // its record is used.
        vorn_list_close(resource);
        result->set_empty_string();
        return SUCCESS;
    };
    EXPECT_EQ(show(call({vorn_resource_value(resource), closer.value})), "false");
    EXPECT_EQ(engine_last_error, "foo(): supplied resource is not a valid counter resource");
    vorn_list_delete(resource);
}

TEST(Parameters, AreDescribedByTheSignature) {
    // constexpr makes the compiler take the signature apart, so a row costs no work at run time.
    constexpr vorn_function_entry row =
        function<"pick(array &$from, ?Iterator $by, &?$how=, ...$rest): ?int">(nullptr, VORN_FN_STATIC);
    const vorn_arg_info* info = row.arg_info;
    EXPECT_STREQ(row.name, "pick");
    EXPECT_EQ(row.flags, VORN_FN_PUBLIC | VORN_FN_STATIC);
    EXPECT_EQ(row.arg_count, 4u);
    // Entry 0 describes the function as a whole, with its return type and required count; the
    // parameters start at 1. Only from and by are required, as how has a default and rest may be
    // empty.
    EXPECT_EQ(info[0].required_count, 2u);
    EXPECT_EQ(info[0].type.word, vorn_type::of(VVAL_LONG, true).word);
    EXPECT_STREQ(info[1].native_name, "from");
    EXPECT_EQ(info[1].type.code(), VVAL_ARRAY);
    EXPECT_EQ(info[1].by_reference, SEND_BY_REFERENCE);
    EXPECT_STREQ(info[2].type.native_class, "?Iterator");
    EXPECT_EQ(info[3].by_reference, SEND_PREFER_REFERENCE);
    EXPECT_TRUE(info[4].variadic);
    // The plus sign after a variadic parameter demands at least one argument.
    EXPECT_EQ(function<"dump(...$values+)">(nullptr).arg_info->required_count, 1u);
    EXPECT_EQ(abstract_method<"compare">().arg_info, nullptr);
}

TEST(Parameters, LettersAreChecked) {
    static const char* letters;
    native_call call([](vorn_execute_data* frame, vval*) {
        vval* places[4];
        int count;
        vorn_parse_parameters(frame->num_args(), letters, &places[0], &count, &places[1]);
    });
    // Bad letters are an error of the native code, not of the script, so they are fatal even when
    // no argument was given.
    for (auto [text, message] : {std::pair{"q", "foo(): bad type specifier while parsing parameters"},
                                 {"*+", "foo(): only one varargs specifier (* or +) is permitted"}}) {
        letters = text;
        EXPECT_EQ(error_of([&] { call({}); }), message);
        compiler_globals.unclean_shutdown = false;
    }
}

} // namespace
