// Who frees what the library allocates.
//
// The library's objects lie outside the request heap, and a fatal error skips every destructor. So each new object is
// handed at once to own(), and belongs to the innermost scope: it is freed when that ends, or with the request if a
// fatal error cuts the scope short. Every script function of the module runs in a scope; other ways in open one.
//
//     X509* cert = own<X509_free>(X509_new());
//     if (!cert) return false;
#pragma once

#include <cstddef>
#include <type_traits>

#include "Vorn/base/vorn_types.h"

namespace kiv_openssl {

// What stands behind the templates below.
void add_owned(void* object, void (*release)(void*));
void remove_owned(const void* object);
size_t owned_count();
void release_owned(size_t down_to);

// Frees what scopes have left that a fatal error ended. Called when the request is over.
void release_abandoned();

// Gives the object back, which Free will be called for when the scope ends. Null stays null. It never reports.
template <auto Free, class T> T* own(T* object) {
    if (object) add_owned(object, [](void* owned) { Free(static_cast<T*>(owned)); });
    return object;
}

// A new C++ object that belongs to the scope, for what would otherwise be a local with a destructor.
template <class T> void delete_object(T* object) { delete object; }
template <class T> T* own_new() { return own<delete_object<T>>(new T); }

// Takes objects out of their scope, once a resource, a stream or another of the library's objects has taken them over.
// Null is ignored.
template <class... T> void disown(const T*... objects) { (remove_owned(objects), ...); }

// Runs the body in a scope of its own, and gives its result.
template <class Body> auto in_scope(Body body) {
    size_t before = owned_count();
    if constexpr (std::is_void_v<decltype(body())>) {
        body();
        release_owned(before);
    } else {
        auto result = body();
        release_owned(before);
        return result;
    }
}

// The value behind any reference, which stays as it is until the scope ends, whatever script code does meanwhile.
vval hold(const vval* value);

// The value as a string, held likewise. The conversion may run script code.
vorn_string* hold_string(const vval* value);

// A copy of the array, held likewise, to walk while script code may run. Null gives an empty one.
const vorn_array* hold_elements(const vorn_array* array);

// Room for so many bytes in request memory, until the scope ends.
unsigned char* scratch(size_t size);

// For own<>: the library's own are macros.
void free_memory(void* block);

} // namespace kiv_openssl
