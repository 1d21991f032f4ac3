// Who owns the running script's main file, and when it was changed. −1: not known.
#pragma once

#include <cstdint>

extern "C" {
// The first examines the file, once in a request. The others call it and return one of its answers.
void kiv_statpage();
int64_t kiv_statpage_uid();
int64_t kiv_statpage_gid();
int64_t kiv_getlastmod();
}
