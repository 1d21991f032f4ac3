#include "ownership.h"

#include <vector>

#include "openssl_module.h"

namespace kiv_openssl {
namespace {

struct owned_object {
    void* object; // null once it is disowned
    void (*release)(void*);
};

// The objects of all open scopes, the innermost last.
constinit std::vector<owned_object> owned;

void release_value(void* record) { vorn_release(static_cast<vorn_refcounted*>(record)); }

// Scratch space may have held a secret.
void release_scratch(void* string) {
    auto* space = static_cast<vorn_string*>(string);
    explicit_bzero(space->bytes, space->len);
    vorn_string_free(space);
}

} // namespace

void add_owned(void* object, void (*release)(void*)) { owned.push_back({object, release}); }

void remove_owned(const void* object) {
    auto newest = std::find_if(owned.rbegin(), owned.rend(), [=](auto& entry) { return entry.object == object; });
    if (newest != owned.rend()) newest->object = nullptr;
}

size_t owned_count() { return owned.size(); }

// Releasing a script's value may run a destructor that calls the module, so each entry leaves the list first.
void release_owned(size_t down_to) {
    while (owned.size() > down_to) {
        owned_object last = owned.back();
        owned.pop_back();
        if (last.object) last.release(last.object);
    }
}

void release_abandoned() {
    // What lies in request memory goes with the heap.
    std::erase_if(owned,
                  [](auto& entry) { return entry.release == release_value || entry.release == release_scratch; });
    release_owned(0);
}

vval hold(const vval* value) {
    vval held;
    vval_copy_deref(&held, value);
    if (held.is_counted()) add_owned(held.counted, release_value);
    return held;
}

vorn_string* hold_string(const vval* value) {
    vval held = hold(value);
    if (held.is_string()) return held.str;
    vorn_string* text = vval_get_string(&held);
    if (!text->is_interned()) add_owned(text, release_value);
    return text;
}

const vorn_array* hold_elements(const vorn_array* array) {
    if (!array) return &vorn_empty_array;
    vorn_array* copy = vorn_array_dup(const_cast<vorn_array*>(array));
    add_owned(copy, release_value);
    return copy;
}

unsigned char* scratch(size_t size) {
    vorn_string* space = vorn_string_alloc(size);
    add_owned(space, release_scratch);
    return reinterpret_cast<unsigned char*>(space->bytes);
}

void free_memory(void* block) { OPENSSL_free(block); }

} // namespace kiv_openssl
