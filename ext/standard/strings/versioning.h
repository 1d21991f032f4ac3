// Comparing versions such as "2.4.1", "1.0rc1" or "2.0-dev".
#pragma once

extern "C" {

// Returns -1, 0 or 1 as the first version is older than the second, equal to it or newer.
int kiv_version_compare(const char* a, const char* b);

// Puts dots between the parts, so that "1.0rc1" becomes "1.0.rc.1". The text is request memory that the caller frees.
char* kiv_canonicalize_version(const char* version);

// Compares two parts such as "alpha" and "rc" by the order of releases, and returns -1, 0 or 1.
int kiv_compare_version_words(const char* a, const char* b);
}
