// The engine as native tests find it (engine.cpp starts it before the first one).
#pragma once

#include <string>

extern std::string engine_last_error; // text of the last error that was reported
