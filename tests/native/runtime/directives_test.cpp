// The registry of directives: defaults, who may change what, and the way back at the end of a request.
#include <gtest/gtest.h>

#include <utility>

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_ini.h"
#include "Vorn/runtime/vorn_modules.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/base/values.h"
#include "tests/native/engine.h"

namespace {

// Entries are registered and unregistered as a group under this number.
constexpr int module_number = 777;

struct settings {
    bool on;
    int64_t size, limit;
    double ratio;
    char *text, *name;
};
// The standard handlers write into this one instance, at the offset of the member named in the
// table. It outlives the single test, but registration in SetUp runs the handlers with the
// defaults and so fills it again.
settings values;

std::string notes; // of a handler that refuses "no"
// Logs the value and the stage, for example "a@16 ". Returning FAILURE makes the engine keep the
// value it had.
VORN_INI_HANDLER(on_noted) {
    std::string text = value ? std::string(vorn_view(value)) : "null";
    notes += text + "@" + std::to_string(stage) + " ";
    return text == "no" ? FAILURE : SUCCESS;
}

// Owns one reference for the length of a full expression, so a temporary can be passed straight to
// an engine call and is released when the call is over.
struct vorn_string_holder {
    vorn_string* string;
    vorn_string_holder(std::string_view text) : string(vorn_string_init(text)) {}
    ~vorn_string_holder() { vorn_string_release(string); }
    operator vorn_string*() const { return string; }
};

// The defaults imitate a script that changes a directive while it runs. Tests pass another type or
// stage to act as the server's configuration.
int set(std::string_view name, std::string_view value, int type = INI_USER, int stage = VORN_INI_STAGE_RUNTIME) {
    return vorn_alter_ini_entry_chars(vorn_string_holder(name), value.data(), value.size(), type, stage);
}
int restore(std::string_view name) { return vorn_restore_ini_entry(vorn_string_holder(name), VORN_INI_STAGE_RUNTIME); }
std::string get(std::string_view name, int orig = 0) {
    // With orig set, the value from before the request's changes is returned. A null pointer means
    // that the directive is unknown and becomes "none"; a known directive without a value gives an
    // empty string.
    const char* value = vorn_ini_string(name.data(), name.size(), orig);
    return value ? value : "none";
}

struct Directives : testing::Test {
    void SetUp() override {
        const vorn_ini_entry_def table[] = {
            ini_bool("t.on", "Yes", INI_ALL, &values, &settings::on),
            ini_field("t.size", "1M", INI_ALL, OnUpdateLong, &values, &settings::size),
            ini_field("t.limit", "3", INI_ALL, OnUpdateLongGEZero, &values, &settings::limit),
            ini_field("t.ratio", "1.5", INI_ALL, OnUpdateReal, &values, &settings::ratio),
            ini_field("t.text", nullptr, INI_ALL, OnUpdateString, &values, &settings::text),
            ini_field("t.name", "n", INI_ALL, OnUpdateStringUnempty, &values, &settings::name),
            ini_entry("t.noted", "default", INI_ALL, on_noted),
            ini_entry("t.plain", "p", INI_ALL),
            ini_entry("t.system", "s", INI_SYSTEM),
            ini_table_end,
        };
        // Cleared before registering, because registration already calls the handler with the
        // default and leaves a note.
        notes.clear();
        ASSERT_EQ(vorn_register_ini_entries(table, module_number), SUCCESS);
    }
    void TearDown() override {
        // Changed entries must get their old values back while they still exist, so this comes
        // before unregistering. The hook is reset last, or later registrations would still consult
        // it.
        vorn_ini_deactivate();
        vorn_unregister_ini_entries(module_number);
        vorn_directive_lookup_hook = nullptr;
    }
};

} // namespace

TEST_F(Directives, StandardHandlers) {
    EXPECT_TRUE(values.on);
    // The handler understands the suffix, so 1M is stored as 1048576. Reading the directive as a
    // number stops at the letter and gives 1.
    EXPECT_EQ(values.size, 1 << 20);
    EXPECT_EQ(vorn_ini_long("t.size", 6, 0), 1); // no suffix here
    EXPECT_EQ(values.ratio, 1.5);
    EXPECT_EQ(vorn_ini_double("t.ratio", 7, 0), 1.5);
    EXPECT_EQ(values.text, nullptr);
    // A refused value must leave the field as it was, here at the default 3.
    EXPECT_EQ(set("t.limit", "-1"), FAILURE);
    EXPECT_EQ(values.limit, 3);
    EXPECT_EQ(set("t.name", ""), FAILURE);
    EXPECT_STREQ(values.name, "n");
    EXPECT_EQ(set("t.text", "x"), SUCCESS);
    EXPECT_STREQ(values.text, "x");
    EXPECT_EQ(restore("t.text"), SUCCESS);
    EXPECT_EQ(values.text, nullptr);

    // The fields start out as non-zero so that the check below proves that the handlers wrote to
    // them.
    settings target{true, 1, 1, 1, nullptr, nullptr};
    const std::pair<vorn_ini_mh, size_t> of_null[] = {{OnUpdateBool, offsetof(settings, on)},
                                                      {OnUpdateLong, offsetof(settings, size)},
                                                      {OnUpdateLongGEZero, offsetof(settings, limit)},
                                                      {OnUpdateReal, offsetof(settings, ratio)}};
    // The handlers are called directly, without an entry. They find the field by adding the
    // offset, passed as a pointer, to the address of target. A null value has to count as zero or
    // false.
    for (auto [handler, offset] : of_null)
        EXPECT_EQ(handler(nullptr, nullptr, reinterpret_cast<void*>(offset), &target, nullptr, 1), SUCCESS);
    EXPECT_TRUE(!target.on && !target.size && !target.limit && target.ratio == 0);
}

TEST_F(Directives, Booleans) {
    for (const char* text : {"on", "YES", "True", "1", "2", "-1"})
        EXPECT_TRUE(vorn_ini_parse_bool(vorn_string_holder(text))) << text;
    // The last number is 2 to the power of 32. Its lower 32 bits are zero, so it counts as false
    // although it isn't zero.
    for (const char* text : {"off", "no", "nope", "", "4294967296"})
        EXPECT_FALSE(vorn_ini_parse_bool(vorn_string_holder(text))) << text;
}

TEST_F(Directives, Reading) {
    EXPECT_EQ(get("t.text"), "");
    EXPECT_EQ(get("t.unknown"), "none");
    bool exists;
    // Here a directive without a value gives null instead of an empty string, and only exists
    // tells it from an unknown one.
    EXPECT_EQ(vorn_ini_string_ex("t.text", 6, 0, &exists), nullptr);
    EXPECT_TRUE(exists);
    EXPECT_EQ(vorn_ini_get_value(vorn_string_holder("t.text")), vorn_empty_string);
    EXPECT_EQ(vorn_ini_get_value(vorn_string_holder("t.unknown")), nullptr);
    EXPECT_EQ(set("t.size", "0x1f"), SUCCESS);
    // A hexadecimal prefix is understood when reading: 0x1f is 31.
    EXPECT_EQ(vorn_ini_long("t.size", 6, 0), 31);
    EXPECT_EQ(get("t.size", true), "1M");
}

TEST_F(Directives, RefusedValuesAndPermissions) {
    EXPECT_EQ(set("t.noted", "no"), FAILURE);
    EXPECT_EQ(get("t.noted"), "default");
    EXPECT_EQ(set("t.unknown", "1"), FAILURE);
    EXPECT_EQ(set("t.system", "1"), FAILURE);
    // The last argument forces the change past the permission check that refused the same
    // directive just above.
    EXPECT_EQ(vorn_alter_ini_entry_ex(vorn_string_holder("t.system"), vorn_string_holder("2"), INI_USER,
                                      VORN_INI_STAGE_RUNTIME, true),
              SUCCESS);
    EXPECT_EQ(get("t.system"), "2");

    // What the server's configuration sets for a request, its script can't change.
    EXPECT_EQ(set("t.plain", "fixed", INI_SYSTEM, VORN_INI_STAGE_ACTIVATE), SUCCESS);
    EXPECT_EQ(set("t.plain", "x"), FAILURE);
    // The end of the request restores the value and lifts the lock too, so the script's change
    // succeeds afterwards.
    vorn_ini_deactivate();
    EXPECT_EQ(get("t.plain"), "p");
    EXPECT_EQ(set("t.plain", "x"), SUCCESS);
}

TEST_F(Directives, ChangesEndWithTheRequest) {
    notes.clear();
    set("t.noted", "a");
    set("t.noted", "b");
    // The original is the value from before the first change. The second change must not replace
    // it with "a".
    EXPECT_EQ(get("t.noted", true), "default");
    EXPECT_EQ(restore("t.noted"), SUCCESS);
    // Restoring also goes through the handler, with the default as its value and the runtime
    // stage, 16.
    EXPECT_EQ(notes, "a@16 b@16 default@16 ");
    EXPECT_EQ(get("t.noted"), "default");

    set("t.plain", "x");
    EXPECT_EQ(restore("t.plain"), SUCCESS);
    EXPECT_EQ(get("t.plain"), "p");
    set("t.plain", "y");
    set("t.noted", "c");
    vorn_ini_deactivate();
    EXPECT_EQ(get("t.plain"), "p");
    // At the end of a request the handler gets the default again, this time with stage 8. Only the
    // end of the log is compared, as the earlier notes are still in it.
    EXPECT_TRUE(notes.ends_with("c@16 default@8 ")) << notes;
}

TEST_F(Directives, ConfigurationFilesComeFirst) {
    // SetUp has already registered t.noted, and a name can't be registered twice.
    vorn_unregister_ini_entries(module_number);
    // Static, because the hook is a plain function pointer and its lambda can't capture a local.
    static test_value configured;
    vorn_directive_lookup_hook = [](vorn_string*) -> vval* { return &configured; };
    const vorn_ini_entry_def table[] = {ini_entry("t.noted", "default", INI_ALL, on_noted), ini_table_end};
    // The configured value is offered to the handler first. If it is refused, as "no" is, the
    // handler is called once more with the default, which explains the two notes in the second
    // log.
    for (auto [text, value, log] : {std::tuple("file", "file", "file@1 "), {"no", "default", "no@1 default@1 "}}) {
        configured = test_value(text);
        notes.clear();
        EXPECT_EQ(vorn_register_ini_entries(table, module_number), SUCCESS);
        EXPECT_EQ(get("t.noted"), value);
        EXPECT_EQ(notes, log);
        vorn_unregister_ini_entries(module_number);
        vval_release(&configured);
    }
}

// A fatal error in a handler must not keep the others from their old values.
TEST_F(Directives, FailingHandlerAtTheEnd) {
    set("t.noted", "x");
    set("t.plain", "x");
    // The handler is replaced after the change was made, so the failing one runs for the first
    // time when the old value is put back.
    vorn_hash_find_ptr<vorn_ini_entry>(executor_globals.ini_directives, vorn_string_holder("t.noted"))->on_modify =
        [](vorn_ini_entry*, vorn_string*, void*, void*, void*, int) -> int {
        vorn_error(E_ERROR, "handler failed");
        return SUCCESS;
    };
    engine_take_errors();
    vorn_ini_deactivate();
    EXPECT_EQ(engine_take_errors(), "handler failed\n");
    EXPECT_EQ(get("t.noted"), "default");
    EXPECT_EQ(get("t.plain"), "p");
}

TEST_F(Directives, DuplicateNamesLeaveNothingBehind) {
    // The first entry is new and gets registered before the second clashes with t.on. The failure
    // has to take u.a out again and leave the existing t.on with its value.
    const vorn_ini_entry_def table[] = {ini_entry("u.a", "1", INI_ALL), ini_entry("t.on", "1", INI_ALL), ini_table_end};
    EXPECT_EQ(vorn_register_ini_entries(table, module_number + 1), FAILURE);
    EXPECT_EQ(get("u.a"), "none");
    EXPECT_EQ(get("t.on"), "Yes");
}

TEST_F(Directives, Displayers) {
    auto shown = [](const char* name, vorn_ini_displayer displayer, int type = VORN_INI_DISPLAY_ACTIVE) {
        // Starts from empty output and moves the result out, so successive calls don't mix.
        engine_output.clear();
        displayer(vorn_hash_find_ptr<vorn_ini_entry>(executor_globals.ini_directives, vorn_string_holder(name)), type);
        return std::exchange(engine_output, {});
    };
    set("t.on", "off");
    EXPECT_EQ(shown("t.on", vorn_ini_boolean_displayer_cb), "Off");
    // The original value is still Yes although the active one is off, and it is shown in its
    // normalised form.
    EXPECT_EQ(shown("t.on", vorn_ini_boolean_displayer_cb, VORN_INI_DISPLAY_ORIG), "On");
    EXPECT_EQ(shown("t.text", vorn_ini_color_displayer_cb), "no value");
    EXPECT_EQ(shown("t.plain", vorn_ini_color_displayer_cb), "p");
    vorn_uv.html_errors = true;
    EXPECT_EQ(shown("t.text", vorn_ini_color_displayer_cb), "<i>no value</i>");
    // In HTML the value serves both as the colour and as the text.
    EXPECT_EQ(shown("t.plain", vorn_ini_color_displayer_cb), "<font style=\"color: p\">p</font>");
    vorn_uv.html_errors = false;
    EXPECT_EQ(shown("t.limit", display_link_numbers), "3");
    set("t.plain", "-1");
    // −1 is shown as a word, other numbers as they are, and a missing value as nothing.
    EXPECT_EQ(shown("t.plain", display_link_numbers), "Unlimited");
    EXPECT_EQ(shown("t.text", display_link_numbers), "");
}
