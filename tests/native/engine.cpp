// The engine runs before the first native test and ends after the last.
#include "engine.h"

#include <gtest/gtest.h>

namespace {

struct engine_environment : testing::Environment {
    void SetUp() override { engine_start(); }
    void TearDown() override { engine_stop(); }
};

const auto* const environment = testing::AddGlobalTestEnvironment(new engine_environment);

} // namespace
