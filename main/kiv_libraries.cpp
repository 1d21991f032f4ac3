#include "kiv_libraries.h"

#include <dlfcn.h>
#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

#include "Vorn/base/vorn_errors.h"

namespace {

struct loaded_library {
    std::string_view name;
    void* handle;
};

struct preparation {
    std::string_view library;
    void (*run)(); // null once it has run
};

constinit std::vector<loaded_library> loaded;
constinit std::vector<preparation> preparations;

void* handle_of(std::string_view library) {
    auto found = std::ranges::find(loaded, library, &loaded_library::name);
    return found == loaded.end() ? nullptr : found->handle;
}

void* load(const char* library) {
    void* handle = handle_of(library);
    if (handle) return handle;
    handle = dlopen(library, RTLD_LAZY | RTLD_LOCAL);
    if (!handle) vorn_error_noreturn(E_ERROR, "Unable to load the library %s (%s)", library, dlerror());
    loaded.push_back({library, handle});
    return handle;
}

// A preparation may load further libraries or add preparations, so the list is walked by index.
void run_due_preparations() {
    for (size_t i = 0; i < preparations.size(); i++) {
        if (preparations[i].run && handle_of(preparations[i].library)) std::exchange(preparations[i].run, nullptr)();
    }
}

const char* next(const char* entry) { return entry + strlen(entry) + 1; }

[[noreturn]] void report_missing(const char* library, const char* name) {
    vorn_error_noreturn(E_ERROR, "The library %s lacks %s: it is older than the one that Kiv was built with", library,
                        name);
}

} // namespace

bool kiv_library_is_loaded(const char* library) { return handle_of(library); }

void kiv_library_when_loaded(const char* library, void (*prepare)()) {
    preparations.push_back({library, prepare});
    run_due_preparations();
}

void* kiv_library_symbol(const char* library, const char* name) {
    void* address = dlsym(load(library), name);
    if (!address) report_missing(library, name);
    run_due_preparations();
    return address;
}

void kiv_bind_libraries(const char* libraries, const char* names, void** slots) {
    int callers_errno = errno;
    for (const char* library = libraries; *library; library = next(library)) load(library);

    size_t count = 0;
    for (const char* name = names; *name; name = next(name), count++) {
        for (const char* library = libraries; *library && !slots[count]; library = next(library)) {
            slots[count] = dlsym(handle_of(library), name);
        }
        if (!slots[count]) {
            std::fill_n(slots, count, nullptr);
            report_missing(libraries, name);
        }
    }
    mprotect(slots, count * sizeof *slots, PROT_READ);

    run_due_preparations();
    errno = callers_errno;
}
