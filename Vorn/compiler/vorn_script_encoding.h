// Scripts whose encoding the scanner can't read as it is, or that differs from the one that scripts see.
#pragma once

#include <cstddef>

// What is to be scanned of the raw input: behind a byte-order mark, and converted when it has to be.
void vorn_convert_script(unsigned char** bytes, size_t* length);
