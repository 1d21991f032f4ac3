// The engine as native tests and benchmarks find it: request heap, interned strings, a request under way. They need not
// call these; engine.cpp does.
#pragma once

#include <string>

void engine_start();
void engine_stop();
bool engine_at_startup(void (*step)()); // for initialisers: what modules do before the first request

extern std::string engine_last_error; // text of the last error that was reported
std::string engine_take_errors();     // the texts of all since the last call, a line each
extern std::string engine_output;     // what was written to the page
