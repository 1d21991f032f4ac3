// Temporary files: each with a name that nobody can foresee, readable for its owner only.
#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>

#include "Vorn/runtime/vorn_virtual_cwd.h"
#include "kiv_basedir.h"

namespace {

int kiv_make_temporary_file(const char* dir, const char* prefix, vorn_string** opened_path) {
    char path[KIV_MAXPATHLEN];
    if (!dir || !*dir || !expand_filepath_with_mode(dir, path, nullptr, 0, VCWD_REALPATH)) return -1;
    std::string_view folder = path;
    vorn_string* name = vorn_strpprintf(0, "%s%s%sXXXXXX", path, folder.ends_with('/') ? "" : "/", prefix);
    int fd = name->len < KIV_MAXPATHLEN ? mkostemp(name->bytes, O_CLOEXEC) : -1;
    if (fd >= 0 && opened_path) *opened_path = name;
    else vorn_string_release(name);
    return fd;
}

} // namespace

extern "C" {

const char* kiv_get_temporary_directory() {
    if (core_globals.kiv_sys_temp_dir) return core_globals.kiv_sys_temp_dir;
    std::string_view folder = core_globals.sys_temp_dir ? core_globals.sys_temp_dir : "";
    if (folder.empty() || folder == "/") {
        const char* given = std::getenv("TMPDIR");
        folder = given && *given ? given : "/tmp";
    }
    if (folder.size() > 1 && folder.ends_with('/')) folder.remove_suffix(1);
    return core_globals.kiv_sys_temp_dir = _estrndup(folder.data(), folder.size());
}

int kiv_open_temporary_fd_ex(const char* dir, const char* prefix, vorn_string** opened_path, uint32_t flags) {
    if (!prefix) prefix = "tmp.";
    if (opened_path) *opened_path = nullptr;
    if (dir && *dir) {
        int fd = kiv_make_temporary_file(dir, prefix, opened_path);
        if (fd >= 0) return fd;
        if (!(flags & KIV_TMP_FILE_SILENT))
            kiv_error_docref0(nullptr, E_NOTICE, "file created in the system's temporary directory");
    }
    const char* folder = kiv_get_temporary_directory();
    char room[KIV_MAXPATHLEN];
    if ((flags & KIV_TMP_FILE_OPEN_BASEDIR_CHECK) && !kiv_confine(&folder, room)) return -1;
    return kiv_make_temporary_file(folder, prefix, opened_path);
}

int kiv_open_temporary_fd(const char* dir, const char* prefix, vorn_string** opened_path) {
    return kiv_open_temporary_fd_ex(dir, prefix, opened_path, 0);
}

FILE* kiv_open_temporary_file(const char* dir, const char* prefix, vorn_string** opened_path) {
    int fd = kiv_open_temporary_fd(dir, prefix, opened_path);
    if (fd < 0) return nullptr;
    FILE* file = fdopen(fd, "r+b");
    if (!file) close(fd);
    return file;
}
}
