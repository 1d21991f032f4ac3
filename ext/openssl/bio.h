// Where the library reads from and writes to. Every BIO that is made here belongs to the scope (ownership.h), and is
// null when it cannot be made.
#pragma once

#include <openssl/pem.h>
#include <sys/types.h>

#include <optional>

#include "openssl_module.h"

// The callback for every PEM read: without one the library asks for a pass phrase on the terminal. Its argument is a
// std::string_view*, or null when there is no pass phrase.
int kiv_openssl_passphrase_cb(char* buffer, int size, int writing, void* passphrase);

namespace kiv_openssl {

inline constexpr mode_t ANYONE = 0666, OWNER_ONLY = 0600;

// Whether the file-access policy lets the script at the path; false after its warning. A path that could soon mean
// another file is replaced by the one that was checked, for as long as the scope lasts.
bool may_open(const char*& path);
inline bool may_open(std::string_view& path) {
    const char* checked = path.data();
    const bool allowed = may_open(checked);
    if (checked != path.data() && path.find('\0') == path.npos) path = checked; // the caller refuses a NUL byte
    return allowed;
}

BIO* read_bytes(std::string_view bytes); // which must outlast the scope
BIO* read_file(const char* path);

BIO* write_memory();
std::string_view written(BIO* memory);

// The mode is that of a file that doesn't exist yet. Only close_file() tells whether all was written.
BIO* write_file(const char* path, mode_t mode = ANYONE);
bool close_file(BIO* file);

// The text that one of the library's PEM_write_bio functions makes of the object. It lasts as long as the scope.
template <class Write, class T> std::optional<std::string_view> as_pem(Write write, T* object) {
    BIO* memory = write_memory();
    if (!memory || !write(memory, object)) return std::nullopt;
    return written(memory);
}

// What a pair of functions NAME_export and NAME_export_to_file differ in: their second parameter, which is a variable
// or a path.
template <bool ToFile> struct export_target {
    std::string_view path;
    vval* variable = nullptr;
    BIO* bio = nullptr;

    auto parameter() {
        if constexpr (ToFile) return as_path(path);
        else return by_ref(variable);
    }
    bool is_allowed() { return !ToFile || may_open(path); }
    bool open(mode_t mode = ANYONE) { return (bio = ToFile ? write_file(path.data(), mode) : write_memory()); }
    bool open_or_warn(mode_t mode = ANYONE) {
        return open(mode) || (ToFile && fail("error opening file %s", path.data()));
    }
    bool finish() const {
        if (ToFile) return close_file(bio);
        assign(variable, written(bio));
        return true;
    }
};

} // namespace kiv_openssl
