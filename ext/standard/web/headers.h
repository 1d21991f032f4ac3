// Cookies.
#pragma once

#include "Vorn/base/vorn_string.h"

extern "C" {
// Adds one cookie. Any text but the name may be null; no value deletes the cookie. SUCCESS or FAILURE.
int kiv_setcookie(vorn_string* name, vorn_string* value, int64_t expires, vorn_string* path, vorn_string* domain,
                  int secure, int httponly, vorn_string* samesite, int url_encode);
}
