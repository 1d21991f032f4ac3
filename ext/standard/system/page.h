// Who owns the running script's main file, and when it was changed. −1: not known.
#pragma once

#include <cstdint>

extern "C" {
void kiv_statpage(); // reads it once a request
int64_t kiv_statpage_uid();
int64_t kiv_statpage_gid();
int64_t kiv_getlastmod();
}
