// The host around the engine of the native tests: a request whose response is kept for the test to read.
#pragma once

#include <gtest/gtest.h>

#include "main/kiv_output.h"
#include "main/zovu.h"
#include "tests/native/engine.h"

struct host_test : testing::Test {
    static inline std::string sent; // headers and body, as the front end gets them

    void SetUp() override;
    void TearDown() override;
};
