// A class's own handlers are asked every time, even when they pass their cache slot on to the standard ones.
#include <gtest/gtest.h>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/objects/vorn_native_class.h"
#include "Vorn/vm/vorn_execute.h"
#include "tests/native/engine.h"

namespace {

struct watched {
    vorn_object std;
};
using watched_class = vorn_native_class<watched>;
int asked;

const bool declared = engine_at_startup([] {
    static const vorn_property_entry properties[] = {{"n", 1}};
    watched_class::declare({.name = "Watched", .properties = properties});
    watched_class::handlers.has_property = [](vval* object, vval* name, int check, void** cache) {
        ++asked;
        return vorn_std_has_property(object, name, check, cache);
    };
    watched_class::handlers.get_property_ptr_ptr = [](vval* object, vval* name, int mode, void** cache) {
        ++asked;
        return vorn_std_get_property_ptr_ptr(object, name, mode, cache);
    };
});

TEST(NativeHandlers, AreAskedEveryTime) {
    for (std::string use : {"isset($o->n)", "empty($o->n)", "$o->n++", "--$o->n", "$o->n += 2", "$o->n .= 'x'",
                            "isset($o->dynamic)", "$o->dynamic++"}) {
        asked = 0;
        std::string code =
            "(function () { $o = new Watched; $o->dynamic = 1; for ($i = 0; $i < 3; $i++) $r = " + use + "; })();";
        vorn_guard([&] { vorn_eval_string(code.c_str(), nullptr, "test"); });
        EXPECT_EQ(asked, 3) << use;
    }
    EXPECT_EQ(engine_take_errors(), "");
}

} // namespace
