// An engine extension that only says its name.
#include "Vorn/runtime/vorn_extensions.h"

extern "C" {
// Exports the two records of an engine extension, one with the API number and build id, the other
// with descriptive texts and a startup hook that just returns 0.
vorn_extension_version_info extension_version_info = {VORN_EXTENSION_API_NO, VORN_EXTENSION_BUILD_ID};
vorn_extension vorn_extension_entry = {.name = "Plain",
                                       .version = "1.0",
                                       .author = "Somebody",
                                       .url = "https://plain.example",
                                       .notice = "for tests",
                                       .startup = [](vorn_extension*) { return 0; }};
}
