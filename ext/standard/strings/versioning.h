// Comparing versions such as "2.4.1", "1.0rc1" or "2.0-dev".
#pragma once

extern "C" {

int kiv_version_compare(const char* a, const char* b); // −1, 0 or 1
char* kiv_canonicalize_version(const char* version);   // "1.0rc1" becomes "1.0.rc.1"; the caller frees it
int kiv_compare_version_words(const char* a, const char* b);
}
