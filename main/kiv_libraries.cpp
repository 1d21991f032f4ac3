#include "kiv_libraries.h"

#include <dlfcn.h>
#include <link.h>
#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

#include "Vorn/base/vorn_errors.h"

namespace {

struct preparation {
    const char* library;
    void (*run)(); // null once it has run
};

// A library counts as loaded only when all that was asked of it has been found.
constinit std::vector<std::string_view> loaded;
constinit std::vector<preparation> preparations;

// The loader gives the same handle again for a library that it has.
void* open_library(const char* library) {
    void* handle = dlopen(library, RTLD_LAZY | RTLD_LOCAL);
    if (!handle) vorn_error_noreturn(E_ERROR, "Unable to load the library %s (%s)", library, dlerror());
    return handle;
}

void note_loaded(const char* library) {
    if (!kiv_library_is_loaded(library)) loaded.push_back(library);
}

// A preparation may load further libraries or add preparations, so the list is walked by index.
void run_due_preparations() {
    for (size_t i = 0; i < preparations.size(); i++) {
        if (preparations[i].run && kiv_library_is_loaded(preparations[i].library))
            std::exchange(preparations[i].run, nullptr)();
    }
}

// Asking dlopen would search the disk for a library that isn't there.
bool is_in_process(const char* library) {
    auto has_name = [](dl_phdr_info* object, size_t, void* name) -> int {
        return strcmp(basename(object->dlpi_name), static_cast<const char*>(name)) == 0;
    };
    return dl_iterate_phdr(has_name, const_cast<char*>(library));
}

const char* next(const char* entry) { return entry + strlen(entry) + 1; }

[[noreturn]] void report_missing(const char* library, const char* name) {
    vorn_error_noreturn(E_ERROR, "The library %s lacks %s: it is older than the one that Kiv was built with", library,
                        name);
}

} // namespace

bool kiv_library_is_loaded(const char* library) { return std::ranges::find(loaded, library) != loaded.end(); }

void kiv_library_when_loaded(const char* library, void (*prepare)()) {
    preparations.push_back({library, prepare});
    run_due_preparations();
}

void kiv_adopt_libraries() {
    for (const preparation& waiting : preparations) {
        if (!waiting.run || !is_in_process(waiting.library)) continue;
        open_library(waiting.library); // so that it stays when the extension goes
        note_loaded(waiting.library);
    }
    run_due_preparations();
}

void kiv_bind_libraries(const char* libraries, const char* names, void** slots) {
    int callers_errno = errno;
    // All are opened before a slot is filled, since a failure must leave every slot null.
    for (const char* library = libraries; *library; library = next(library)) open_library(library);

    size_t count = 0;
    for (const char* library = libraries; *library; library = next(library)) {
        void* handle = open_library(library);
        count = 0;
        for (const char* name = names; *name; name = next(name), count++) {
            if (!slots[count]) slots[count] = dlsym(handle, name);
        }
    }
    const char* name = names;
    for (size_t i = 0; i < count; i++, name = next(name)) {
        if (slots[i]) continue;
        std::fill_n(slots, count, nullptr);
        report_missing(libraries, name);
    }
    mprotect(slots, count * sizeof *slots, PROT_READ);

    for (const char* library = libraries; *library; library = next(library)) note_loaded(library);
    run_due_preparations();
    errno = callers_errno;
}
