/*
 * Checks how the engine resolves strings, arrays and other values into callables, how it names
 * them, and how native code receives and calls them. The test methods share one native body that
 * answers with its own name and arguments, so a result shows which method ran and with what. The
 * classes behind them are built once and shared between tests. A helper folds the verdict and the
 * refusal message into one string, which the tables compare with. The last tests work on call
 * records directly: starting one from a name, filling its parameters from an array, and saving and
 * restoring them.
 */
#include <gtest/gtest.h>

#include "Vorn/objects/vorn_closures.h"
#include "native_call.h"
#include "tests/native/objects/class_builder.h"

namespace {

// Arguments are numbered from 1, so the loop includes num_args() itself. Called under the name own
// with 1 and 'b', it produces own(1,'b'); without arguments the parentheses stay empty.
void answer(vorn_execute_data* frame, vval* result) {
    std::string text = std::string(vorn_view(frame->func->common.name)) + "(";
    for (uint32_t n = 1; n <= frame->num_args(); ++n) text += (n > 1 ? "," : "") + show(frame->arg(n));
    result->set_new_string(vorn_string_init(text + ")"));
}

// Below overrides own but not shared, so shared can only be found on it through Above. Its other
// methods differ in their flags, one for a separate verdict: static, static with a complaint,
// private, protected and abstract. Magic has a private method next to __call and __callStatic, to
// show that an inaccessible method falls back to __call just as an absent one does.
struct fixture {
    vorn_class_entry *parent = test_declare(test_class("Above").does("shared", answer).does("own", answer)),
                     *child = test_declare(test_class("Below")
                                               .does("own", answer)
                                               .does("stat", answer, VORN_FN_PUBLIC | VORN_FN_STATIC)
                                               .does("old", answer, VORN_FN_PUBLIC | VORN_FN_ALLOW_STATIC)
                                               .does("secret", answer, VORN_FN_PRIVATE)
                                               .does("guarded", answer, VORN_FN_PROTECTED)
                                               .does("missing", answer, VORN_FN_PUBLIC | VORN_FN_ABSTRACT)),
                     *magic = test_declare(test_class("Magic")
                                               .does("secret", answer, VORN_FN_PRIVATE)
                                               .does("__call", answer)
                                               .does("__callStatic", answer, VORN_FN_PUBLIC | VORN_FN_STATIC));
    // The member initialisers have already declared both classes when this body runs, so the child
    // can be linked to its parent here.
    fixture() { vorn_do_inheritance(child, parent); }
};
// The static local is built on the first call, whichever test makes it. Declaring the classes and
// linking them therefore happens once per process, and the tests can run in any order or alone.
fixture& classes() {
    static fixture made;
    return made;
}

test_value object(vorn_class_entry* ce) {
    vval value;
    value.set_object(vorn_objects_new(ce));
    return value;
}

// "" when the value can be called, else why not.
std::string why_not(vval callable, uint32_t flags = 0) {
    // On refusal the check stores an allocated message here, and null when it has nothing to say.
    // A message doesn't always mean refusal: Below::old comes with one although a call to it still
    // runs.
    char* error;
    vorn_fcall_info_cache cache;
    bool can = vorn_is_callable_ex(&callable, nullptr, flags, nullptr, &cache, &error);
    // A message wins over the verdict. Without one, the text is empty for a callable value and "no
    // reason" for a silent refusal, so the two can't be confused.
    std::string text = error ? error : can ? "" : "no reason";
    // The message belongs to the caller, and its text was copied above, so it can be freed now.
    if (error) _efree(error);
    // Asking whether a value is callable must not leave an exception pending, even if the answer
    // is no.
    EXPECT_EQ(executor_globals.exception, nullptr);
    // Without a place for the function or the reason, the answer is the same.
    if (!error) {
        EXPECT_EQ(can, vorn_is_callable(&callable, flags, nullptr));
    }
    // A trampoline is a temporary function that stands in for a method handled by __call or
    // __callStatic. Its scope is the class with the magic method, so the text becomes "by Magic".
    // As the function is not going to be called, its name has to be released here, and the pointer
    // cleared so that nothing uses the name again.
    if (can && cache.function_handler && cache.function_handler->has(VORN_FN_TRAMPOLINE)) {
        text = "by " + std::string(vorn_view(cache.function_handler->common.scope->name));
        vorn_string_release(cache.function_handler->common.name);
        cache.function_handler->common.name = nullptr;
    }
    // Gives up the reference that the caller passed in. A value handed to why_not must not be used
    // afterwards.
    vval_release(&callable);
    return text;
}

TEST(Callables, AreResolvedOrRefused) {
    fixture& c = classes();
    // An empty reason means callable. Names of functions and classes match in any casing, and a
    // leading backslash is ignored. A pair must have the keys 0 and 1: the array with keys 1 and 2
    // has two members and is still refused.
    const struct {
        test_value callable;
        const char* reason;
    } cases[] = {
        {"strlen", ""},
        {"StrLen", ""},
        {"\\strlen", ""},
        {"nosuch", "function 'nosuch' not found or invalid function name"},
        {"::foo", "invalid function name"},
        {"NoSuchClass::foo", "class 'NoSuchClass' not found"},
        {"self::foo", "cannot access self:: when no class scope is active"},
        {"parent::foo", "cannot access parent:: when no class scope is active"},
        {"static::foo", "cannot access static:: when no class scope is active"},
        {"Below::stat", ""},
        {"below::STAT", ""},
        {"Below::own", "non-static method Below::own() cannot be called statically"},
        {"Below::nosuch", "class 'Below' does not have a method 'nosuch'"},
        {test_list({"Below", "stat"}), ""},
        {test_list({"Below", "own"}), "non-static method Below::own() cannot be called statically"},
        {test_list({"Below", "old"}), "non-static method Below::old() should not be called statically"},
        {test_list({object(c.child), "own"}), ""},
        {test_list({object(c.child), "shared"}), ""},
        {test_list({object(c.child), "parent::own"}), ""},
        {test_list({object(c.child), "Above::own"}), ""},
        {test_list({object(c.parent), "Below::own"}), "class 'Above' is not a subclass of 'Below'"},
        {test_list({object(c.child), "secret"}), "cannot access private method Below::secret()"},
        {test_list({object(c.child), "guarded"}), "cannot access protected method Below::guarded()"},
        {test_list({object(c.child), "missing"}), "cannot call abstract method Below::missing()"},
        {test_list({object(c.magic), "secret"}), "by Magic"},
        {test_list({object(c.magic), "anything"}), "by Magic"},
        {"Magic::anything", "by Magic"},
        {test_list({"Below"}), "array must have exactly two members"},
        {test_array({{1, "Below"}, {2, "stat"}}), "first array member is not a valid class name or object"},
        {test_list({1, "stat"}), "first array member is not a valid class name or object"},
        {test_list({"Below", 1}), "second array member is not a valid method"},
        {object(c.child), "no array or string given"},
        {12, "no array or string given"},
        {{}, "no array or string given"},
    };
    for (const auto& test : cases) {
        // The trace has to be made before the call below, which releases the value.
        SCOPED_TRACE(show(&test.callable));
        EXPECT_EQ(why_not(test.callable), test.reason);
    }
}

TEST(Callables, DependOnWhoAsks) {
    fixture& c = classes();
    {
        // The block ends the child's scope before the parent's is entered below.
        inside scope(c.child);
        EXPECT_EQ(why_not(test_list({object(c.child), "secret"})), "");
        EXPECT_EQ(why_not(test_list({object(c.child), "guarded"})), "");
        EXPECT_EQ(why_not(test_value("self::stat")), "");
        // parent:: is resolved first, so the message names Above, where the method was looked for,
        // and not the active class.
        EXPECT_EQ(why_not(test_value("parent::nosuch")), "class 'Above' does not have a method 'nosuch'");
    }
    inside scope(c.parent);
    EXPECT_EQ(why_not(test_value("parent::own")), "cannot access parent:: when current class scope has no parent");
    // Above may not call a private method of Below; with this flag access is not checked, so the
    // method counts as callable.
    EXPECT_EQ(why_not(test_list({object(c.child), "secret"}), IS_CALLABLE_CHECK_NO_ACCESS), "");
    // The silent flag drops the message but not the refusal, which is the case that "no reason"
    // stands for.
    EXPECT_EQ(why_not(test_value("nosuch"), IS_CALLABLE_CHECK_SILENT), "no reason");
    // Only the form of the value is looked at, so a function that doesn't exist passes.
    EXPECT_EQ(why_not(test_value("nosuch"), IS_CALLABLE_CHECK_SYNTAX_ONLY), "");
}

TEST(Callables, HaveNames) {
    fixture& c = classes();
    // Takes over the callable and releases it together with the name, after copying the text out.
    auto name = [](test_value callable) {
        vorn_string* text = vorn_get_callable_name(&callable);
        std::string result(vorn_view(text));
        vorn_string_release(text);
        vval_release(&callable);
        return result;
    };
    EXPECT_EQ(name("strlen"), "strlen");
    EXPECT_EQ(name(test_list({"Below", "stat"})), "Below::stat");
    EXPECT_EQ(name(test_list({object(c.child), "own"})), "Below::own");
    // Three members don't form a class and method pair, so the array gets the plain text of an
    // array instead of a name.
    EXPECT_EQ(name(test_list({1, 2, 3})), "Array");
    EXPECT_EQ(name(12), "12");
}

TEST(Callables, StringsBecomePairs) {
    // Called only for its effect: the class Below must exist before its name can be resolved.
    classes();
    test_value callable("below::stat");
    // The value is rewritten in place. The class comes out in its declared spelling, Below, though
    // the string said below.
    EXPECT_TRUE(vorn_make_callable(&callable, nullptr));
    EXPECT_EQ(show(&callable), "[0=>'Below', 1=>'stat']");
    vval_release(&callable);
    test_value function("strlen");
    // A plain function has no class to split off, so the string stays as it is.
    EXPECT_TRUE(vorn_make_callable(&function, nullptr));
    EXPECT_EQ(show(&function), "'strlen'");
    vval_release(&function);
}

void call_it(vorn_execute_data* frame, vval* result) {
    vorn_callable callable;
    std::span<vval> values;
    // When the arguments don't fit, read_args has already reported the error, so the function just
    // returns. Null is accepted for the first parameter and leaves callable unset; the remaining
    // arguments end up in values.
    if (!read_args(frame, or_null(callable), values)) return;
    if (callable.is_set()) callable.call(result, values);
    else result->set_new_string(vorn_string_init("nothing"));
}

TEST(Callables, AreParameters) {
    fixture& c = classes();
    native_call call(call_it);
    EXPECT_EQ(show(call({test_value("strlen"), test_value("four")})), "4");
    EXPECT_EQ(show(call({test_list({object(c.child), "own"}), test_value(1), test_value("b")})), "'own(1,'b')'");
    // __call receives the requested name and the arguments packed into one array, hence 'any' and
    // [0=>1].
    EXPECT_EQ(show(call({test_list({object(c.magic), "any"}), test_value(1)})), "'__call('any',[0=>1])'");
    EXPECT_EQ(show(call({test_value()})), "'nothing'");
    call({test_value("nosuch")});
    EXPECT_EQ(engine_last_error, "foo() expects parameter 1 to be a valid callback, function 'nosuch' not found or "
                                 "invalid function name");
    call({test_value(1)});
    EXPECT_EQ(engine_last_error, "foo() expects parameter 1 to be a valid callback, no array or string given");
    // A non-static method called statically both runs and leaves a message, unlike the refusals
    // above, so the result and the error are checked.
    EXPECT_EQ(show(call({test_value("Below::old")})), "'old()'");
    EXPECT_EQ(engine_last_error, "foo() expects parameter 1 to be a valid callback, non-static method Below::old() "
                                 "should not be called statically");
}

TEST(CallRecords, NeedNoCache) {
    test_value name("strlen");
    vorn_fcall_info call;
    // The cache and the two outputs for name and error are optional. A plain function name leaves
    // the record without an object.
    ASSERT_EQ(vorn_fcall_info_init(&name, 0, &call, nullptr, nullptr, nullptr), SUCCESS);
    EXPECT_EQ(call.object, nullptr);
}

TEST(CallRecords, TakeTheirArgumentsFromArrays) {
    vorn_fcall_info call{};
    // Parameters are taken by position and the keys are ignored: the value under "a" becomes
    // parameter 0 and the one under 7 parameter 1.
    test_value array = test_array({{"a", 1}, {7, "two"}});
    vorn_function function{};
    vorn_arg_info info[] = {{.name = nullptr, .type = {0}, .by_reference = SEND_BY_REFERENCE, .variadic = 0},
                            {.name = nullptr, .type = {0}, .by_reference = SEND_BY_VALUE, .variadic = 0}};
    function.common.arg_info = info;
    function.common.arg_count = 2;
    // Has to come after arg_info and arg_count are set, because the flags are derived from them.
    vorn_set_function_arg_flags(&function);
    ASSERT_EQ(vorn_fcall_info_args_ex(&call, &function, &array), SUCCESS);
    ASSERT_EQ(call.param_count, 2u);
    // The function declares its first parameter by reference, so the value was wrapped in one;
    // show looks through it and still prints 1.
    EXPECT_TRUE(call.params[0].is_reference());
    EXPECT_EQ(show(&call.params[0]), "1");
    EXPECT_FALSE(call.params[1].is_reference());

    uint32_t count;
    vval* params;
    // Moves the current parameters out to count and params, so that the next call can install
    // others without losing them.
    vorn_fcall_info_args_save(&call, &count, &params);
    test_value one(5);
    ASSERT_EQ(vorn_fcall_info_argn(&call, 1, &one), SUCCESS);
    EXPECT_EQ(show(&call.params[0]), "5");
    // Drops the temporary parameter 5 and puts the saved two back.
    vorn_fcall_info_args_restore(&call, count, params);
    EXPECT_EQ(show(&call.params[1]), "'two'");
    test_value no_array(1);
    EXPECT_EQ(vorn_fcall_info_args(&call, &no_array), FAILURE);
    // No array at all is valid and clears the parameters, whereas a value that isn't an array is
    // refused.
    EXPECT_EQ(vorn_fcall_info_args(&call, nullptr), SUCCESS);
    EXPECT_EQ(call.params, nullptr);
    vval_release(&array);
}

} // namespace
