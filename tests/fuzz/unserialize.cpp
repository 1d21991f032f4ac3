/*
 * Checks that reading and writing serialized values settles on one text. Each input is read into a
 * value and written again for up to three rounds, in which the classes declared at the start
 * change their objects, call the serializer from within or refuse properties. A missing class ends
 * the rounds early. Pending exceptions, serializer state and errors are cleared afterwards for the
 * next input.
 */
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "ext/standard/values/incomplete_class.h"
#include "ext/standard/values/serialize.h"
#include "main/kiv.h"
#include "tests/native/engine_start.cpp"

extern const vorn_function_entry kiv_functions_unserializer[];
extern const vorn_function_entry kiv_functions_var[];

// What a fatal error leaves behind goes with the request.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

// Classes that do what they can while they are read.
static constexpr char classes[] = R"(
    class P { public $a = 1; protected $b = [2]; private $c; private static $d; }
    class W extends P {
        public $e;
        function __wakeup() { $this->e = null; unset($this->a); }
        function __destruct() { $this->f = unserialize(serialize([$this->d ?? $this->e, $this->e])); }
    }
    class S implements Serializable {
        public $v;
        function serialize() { return serialize($this->v); }
        function unserialize($text) { $this->v = unserialize($text); }
    }
    class M extends S {
        function unserialize($text) {
            $v = unserialize($text);
            if (!is_a($v, 'stdClass') && !is_a($v, 'P')) return;
            for ($i = 0; $i < 20; ++$i) $v->{"n$i"} = $i;
            foreach ($v as $name => $value) if ($name !== 'n7') unset($v->$name);
        }
    })";

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    // The methods of the classes below call serialize and unserialize by name, so these functions
    // must be registered before an object is read.
    engine_at_startup([] {
        for (auto* functions : {kiv_functions_var, kiv_functions_unserializer})
            vorn_register_functions(nullptr, functions, nullptr, MODULE_PERSISTENT);
        basic_globals.incomplete_class = kiv_create_incomplete_class();
        core_globals.serialize_precision = -1;
    });
    engine_start();
    vorn_eval_string(classes, nullptr, "classes");
    return 0;
}

// Returns a value that the caller releases, or null if the text is refused. A missing class is
// reported through needs_class, which must be asked of the state before it is destroyed.
static vval read(const vorn_string* text, bool* needs_class) {
    vval value;
    value.set_null();
    kiv_unserialize_data* state = kiv_var_unserialize_init();
    // The cell belongs to the state, because later parts of the text can refer back to values read
    // before. Hence the result is copied out before the state goes.
    vval* cell = var_tmp_var(&state);
    auto cursor = reinterpret_cast<const unsigned char*>(text->bytes);
    if (kiv_var_unserialize(cell, &cursor, cursor + text->len, &state)) vval_copy(&value, cell);
    *needs_class = kiv_var_unserialize_may_succeed_later(state);
    kiv_var_unserialize_destroy(state);
    return value;
}

static vorn_string* write(vval* value) {
    smart_str text{};
    kiv_serialize_data* state = kiv_var_serialize_init();
    kiv_var_serialize(&text, value, &state);
    return kiv_var_serialize_finish(&text, state);
}

// Whatever is read can be written, and that text reads back as the same, unless a class is missing for it.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t size) {
    vorn_guard([=] {
        vorn_string* text = vorn_string_init(reinterpret_cast<const char*>(data), size);
        // The first round brings the input into the writer's own form, and the second lets changes
        // by the classes settle, such as W dropping a and setting e to null on waking. Only the
        // third round must give back the text it was given.
        for (int round = 0; round < 3; ++round) {
            bool needs_class;
            vval value = read(text, &needs_class);
            vorn_string* again = write(&value);
            // This can run W's destructor, which serializes and unserializes once more. The text
            // is already written by then, so the destructor cannot alter it.
            vval_release(&value);
            if (!again || needs_class) break;
            bool same = vorn_string_equals(text, again);
            vorn_string_release(text);
            text = again;
            if (round == 2 && !same) __builtin_trap();
        }
        vorn_string_release(text);
    });
    if (executor_globals.exception) vorn_clear_exception();
    kiv_forget_serialization();
    engine_take_errors();
    return 0;
}
