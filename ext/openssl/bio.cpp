/*
 * Makes the BIOs that PEM and text pass through, over memory or over a file, and gives each to the
 * scope. Callers pass a path through may_open first, since it may swap it for the checked one.
 * Output goes into write_memory or write_file, and comes back through written or ends with
 * close_file.
 */
#include "bio.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstring>

#include "main/kiv_basedir.h"

int kiv_openssl_passphrase_cb(char* buffer, int size, int, void* passphrase) {
    if (!passphrase) return -1;
    return static_cast<int>(static_cast<std::string_view*>(passphrase)->copy(buffer, size));
}

namespace kiv_openssl {

bool may_open(const char*& path) {
    char room[KIV_MAXPATHLEN];
    if (!kiv_confine(&path, room)) return false;
    // room goes away on return, so a path that points into it moves to scope memory, one byte
    // longer for the NUL.
    if (path == room) path = std::strcpy(reinterpret_cast<char*>(scratch(std::strlen(room) + 1)), room);
    return true;
}

BIO* read_bytes(std::string_view bytes) {
    if (bytes.size() > INT_MAX) return nullptr;
    return own<BIO_free>(BIO_new_mem_buf(bytes.data(), static_cast<int>(bytes.size())));
}

BIO* read_file(const char* path) { return own<BIO_free>(BIO_new_file(path, "re")); }

BIO* write_memory() { return own<BIO_free>(BIO_new(BIO_s_mem())); }

std::string_view written(BIO* memory) {
    char* bytes;
    size_t length = BIO_get_mem_data(memory, &bytes);
    return length ? std::string_view(bytes, length) : "";
}

BIO* write_file(const char* path, mode_t mode) {
    int descriptor = open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode);
    FILE* file = descriptor < 0 ? nullptr : fdopen(descriptor, "w");
    if (!file) {
        ERR_raise(ERR_LIB_SYS, errno);
        if (descriptor >= 0) close(descriptor);
        return nullptr;
    }
    BIO* bio = own<BIO_free>(BIO_new_fp(file, BIO_CLOSE));
    if (!bio) fclose(file);
    return bio;
}

// Freeing the BIO would close the file too, but keeps quiet about a failure.
bool close_file(BIO* bio) {
    FILE* file;
    BIO_get_fp(bio, &file);
    // The scope still frees the BIO later; without this it would close the same FILE again.
    static_cast<void>(BIO_set_close(bio, BIO_NOCLOSE));
    bool all_written = !ferror(file);
    if (fclose(file) == 0) return all_written;
    ERR_raise(ERR_LIB_SYS, errno);
    return false;
}

} // namespace kiv_openssl
