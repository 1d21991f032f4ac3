// What the session module offers to other modules.
#include <gtest/gtest.h>

#include "ext/session/kiv_session.h"

extern "C" vorn_module_entry session_module;

TEST(Session, RegistriesTakeThirtyTwoEntries) {
    session_module.globals_constructor(&ks_globals);
    static const ks_module more{.name = "more"}, last{.name = "last"}, too_many{.name = "too many"};
    // The loop adds 29 modules and `last` one more, so the thirty-two places are full only if two
    // are taken beforehand. The same pointer may be registered repeatedly.
    for (int count = 2; count < 31; ++count) ASSERT_EQ(kiv_session_register_module(&more), SUCCESS);
    EXPECT_EQ(kiv_session_register_module(&last), SUCCESS);
    EXPECT_EQ(kiv_session_register_module(&too_many), FAILURE);
    // Names are found whatever their case, and the refused entry has left no trace.
    EXPECT_EQ(_kiv_find_ks_module("LAST"), &last);
    EXPECT_EQ(_kiv_find_ks_module("too many"), nullptr);

    // Here 28 turns and `last` make 29, so three places are taken beforehand.
    for (int count = 3; count < 31; ++count)
        ASSERT_EQ(kiv_session_register_serializer("more", nullptr, nullptr), SUCCESS);
    EXPECT_EQ(kiv_session_register_serializer("last", nullptr, nullptr), SUCCESS);
    EXPECT_EQ(kiv_session_register_serializer("too many", nullptr, nullptr), FAILURE);
    EXPECT_NE(_kiv_find_ks_serializer("LAST"), nullptr);
    EXPECT_EQ(_kiv_find_ks_serializer("too many"), nullptr);
}
