// The main script's file and process, and keys for System V's shared resources.
#include "page.h"

#include <sys/ipc.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "ext/standard/basic_globals.h"
#include "ext/standard/files/file.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_basedir.h"
#include "main/zovu.h"

namespace {

template <int64_t (*value)()> void fn_page(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    if (int64_t number = value(); number >= 0) return_value->set_long(number);
    else return_value->set_false();
}

int64_t process_id() { return getpid(); }
int64_t page_inode() {
    kiv_statpage();
    return basic_globals.page_inode;
}

// The result is −1 on failure.
void fn_ftok(vorn_execute_data* frame, vval* return_value) {
    vorn_string *pathname, *project;
    if (!read_args(frame, as_path(pathname), project)) return;
    return_value->set_long(-1);
    if (!pathname->len) return kiv_warn("Pathname is invalid");
    if (project->len != 1) return kiv_warn("Project identifier is invalid");
    const char* path = pathname->bytes;
    char room[KIV_MAXPATHLEN];
    if (!kiv_confine(&path, room)) return;
    key_t key = ftok(path, *project->bytes);
    if (key == -1) return kiv_warn("ftok() failed - %s", std::strerror(errno));
    return_value->set_long(key);
}

} // namespace

extern "C" {

void kiv_statpage() {
    kiv_basic_globals& g = basic_globals;
    if (g.page_uid != -1 && g.page_gid != -1) return;
    if (const struct stat* st = zovu_get_stat()) {
        g.page_uid = st->st_uid;
        g.page_gid = st->st_gid;
        g.page_inode = static_cast<int64_t>(st->st_ino);
        g.page_mtime = st->st_mtime;
    } else { // no file
        g.page_uid = getuid();
        g.page_gid = getgid();
    }
}

int64_t kiv_statpage_uid() {
    kiv_statpage();
    return basic_globals.page_uid;
}
int64_t kiv_statpage_gid() {
    kiv_statpage();
    return basic_globals.page_gid;
}
int64_t kiv_getlastmod() {
    kiv_statpage();
    return basic_globals.page_mtime;
}
}

extern const vorn_function_entry kiv_functions_page[] = {
    function<"getmyuid()">(fn_page<kiv_statpage_uid>),
    function<"getmygid()">(fn_page<kiv_statpage_gid>),
    function<"getmypid()">(fn_page<process_id>),
    function<"getmyinode()">(fn_page<page_inode>),
    function<"getlastmod()">(fn_page<kiv_getlastmod>),
    function<"ftok($pathname, $proj)">(fn_ftok),
    function_table_end,
};
