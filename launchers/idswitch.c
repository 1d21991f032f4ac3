/* idswitch target-user target-group command [arguments ...]
 * idswitch -V
 *
 * Runs a CGI program under the account of its owner. It is installed set-user-id root, and the web server calls it in
 * the program's folder. A check that fails ends the process with a status of its own and a line in the log. The checks
 * run in a fixed order, and those on files run as the target account. */
#include <ctype.h>
#include <errno.h>
#include <fcntl.h>
#include <grp.h>
#include <limits.h>
#include <pwd.h>
#include <stdarg.h>
#include <stdbool.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/fsuid.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

enum {
    ENVIRONMENT_SIZE = 256,           /* with PATH and the terminating null */
    ARGUMENT_SIZE = 32 * 4096,        /* the kernel's limit for one argument of a program */
    MESSAGE_SIZE = 4 * ARGUMENT_SIZE, /* a message quotes three arguments at most, and names from the system */
};

/* Variables that the program may get: prefixes of "NAME=value". */
static const char* const safe_environment_names[] = {
    "HTTP_",
    "SSL_",
    "AUTH_TYPE=",
    "CONTENT_LENGTH=",
    "CONTENT_TYPE=",
    "CONTEXT_DOCUMENT_ROOT=",
    "CONTEXT_PREFIX=",
    "DATE_GMT=",
    "DATE_LOCAL=",
    "DOCUMENT_ARGS=",
    "DOCUMENT_NAME=",
    "DOCUMENT_PATH_INFO=",
    "DOCUMENT_ROOT=",
    "DOCUMENT_URI=",
    "GATEWAY_INTERFACE=",
    "HTTPS=",
    "LAST_MODIFIED=",
    "PATH_INFO=",
    "PATH_TRANSLATED=",
    "QUERY_STRING=",
    "QUERY_STRING_UNESCAPED=",
    "REMOTE_ADDR=",
    "REMOTE_HOST=",
    "REMOTE_IDENT=",
    "REMOTE_PORT=",
    "REMOTE_USER=",
    "REDIRECT_ERROR_NOTES=",
    "REDIRECT_HANDLER=",
    "REDIRECT_QUERY_STRING=",
    "REDIRECT_REMOTE_USER=",
    "REDIRECT_SCRIPT_FILENAME=",
    "REDIRECT_STATUS=",
    "REDIRECT_URL=",
    "REQUEST_METHOD=",
    "REQUEST_URI=",
    "REQUEST_SCHEME=",
    "SCRIPT_FILENAME=",
    "SCRIPT_NAME=",
    "SCRIPT_URI=",
    "SCRIPT_URL=",
    "SERVER_ADMIN=",
    "SERVER_NAME=",
    "SERVER_ADDR=",
    "SERVER_PORT=",
    "SERVER_PROTOCOL=",
    "SERVER_SIGNATURE=",
    "SERVER_SOFTWARE=",
    "UNIQUE_ID=",
    "USER_NAME=",
    "TZ=",
};

struct target {
    bool in_home; /* the document root is in the account's home */
    uid_t uid;
    gid_t gid;
    char *user, *group, *home;
};

static int log_descriptor = -1;
static struct rlimit callers_file_limit; /* holds for the program, but not for the log */

static void lift_file_limit(void) {
    getrlimit(RLIMIT_FSIZE, &callers_file_limit);
    struct rlimit none = {RLIM_INFINITY, RLIM_INFINITY};
    struct rlimit highest = {callers_file_limit.rlim_max, callers_file_limit.rlim_max};
    if (setrlimit(RLIMIT_FSIZE, &none) != 0) setrlimit(RLIMIT_FSIZE, &highest);
}

/* False when a limit that could not be lifted would cut the line. */
static bool fits_into_log(size_t length) {
    struct rlimit limit;
    struct stat log;
    if (getrlimit(RLIMIT_FSIZE, &limit) != 0 || fstat(log_descriptor, &log) != 0) return false;
    errno = EFBIG;
    return limit.rlim_cur == RLIM_INFINITY || (rlim_t)log.st_size + length <= limit.rlim_cur;
}

/* By the system's zone: TZ is the caller's, and only passed on to the program. */
static size_t put_time_stamp(char* line) {
    char **kept = environ, *empty[] = {NULL};
    environ = empty;
    time_t now = time(NULL);
    size_t length = strftime(line, 64, "[%Y-%m-%d %H:%M:%S]: ", localtime(&now));
    environ = kept;
    return length;
}

static void open_log(void) {
    /* The caller's mask and group would decide who may read a new log. */
    mode_t mask = umask(0);
    gid_t group = (gid_t)setfsgid(0);
    log_descriptor = open(QZ_LOG_EXEC, O_WRONLY | O_APPEND | O_CREAT | O_NOCTTY, 0640);
    setfsgid(group);
    umask(mask);
    if (log_descriptor < 0) {
        int error = errno;
        fputs("idswitch failure: could not open log file\n", stderr);
        errno = error;
        perror("fopen");
        exit(1);
    }
}

/* Each entry is one line and one write: neither a control byte in an argument nor a call at the same time breaks it. */
static void append_log_entry(bool notice, const char* format, va_list arguments) {
    static char message[MESSAGE_SIZE], line[64 + 4 * MESSAGE_SIZE];

    if (log_descriptor < 0) open_log();

    size_t length = put_time_stamp(line);
    vsnprintf(message, sizeof message, format, arguments);
    for (const char* byte = message; *byte; byte++) {
        bool ends_line = byte[0] == '\n' && byte[1] == '\0';
        if (iscntrl((unsigned char)*byte) && !ends_line) {
            length += (size_t)sprintf(line + length, "\\x%02x", (unsigned char)*byte);
        } else {
            line[length++] = *byte;
        }
    }
    bool fits = fits_into_log(length);
    if (fits) errno = ENOSPC; /* for a line that is written in part */
    if (!fits || write(log_descriptor, line, length) != (ssize_t)length) {
        perror("idswitch failure: could not write log file");
        if (!notice) exit(1); /* the caller must not be able to run a program unrecorded */
    }
    /* This comes last: when it goes to a pipe that nobody reads, writing ends the process. */
    if (notice) fputs("idswitch policy violation: see idswitch log for more details\n", stderr);
}

__attribute__((format(printf, 1, 2))) static void log_failure(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    append_log_entry(true, format, arguments);
    va_end(arguments);
}

__attribute__((format(printf, 1, 2))) static void log_invocation(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    append_log_entry(false, format, arguments);
    va_end(arguments);
}

/* The log must not become the standard output or error of anything: whatever the caller has closed is /dev/null. */
static void open_standard_descriptors(void) {
    for (int descriptor = 0; descriptor <= 2; descriptor++) {
        if (fcntl(descriptor, F_GETFD) < 0 && open("/dev/null", O_RDWR) != descriptor) _exit(1);
    }
}

static bool is_safe_variable(const char* variable) {
    /* HTTP_PROXY comes from a request's "Proxy:" line, and many programs take it for the proxy that they must use. */
    if (strncmp(variable, "HTTP_PROXY=", strlen("HTTP_PROXY=")) == 0) return false;
    for (size_t i = 0; i < sizeof safe_environment_names / sizeof *safe_environment_names; i++) {
        const char* name = safe_environment_names[i];
        if (strncmp(variable, name, strlen(name)) == 0) return true;
    }
    return false;
}

static int clean_environment(void) {
    char** variables = environ;
    environ = NULL;
    char** kept = malloc(ENVIRONMENT_SIZE * sizeof *kept);
    if (!kept) {
        log_failure("failed to malloc memory for environment\n");
        return 123;
    }
    int count = 0;
    kept[count++] = strdup("PATH=" QZ_SAFE_PATH);
    if (!kept[0]) {
        log_failure("failed to malloc memory for environment\n");
        return 124;
    }
    for (; variables && *variables && count < ENVIRONMENT_SIZE - 1; variables++) {
        if (is_safe_variable(*variables)) kept[count++] = *variables;
    }
    kept[count] = NULL;
    environ = kept;
    return 0;
}

static void print_settings(void) {
    fprintf(stderr, " -D QZ_DOC_ROOT=\"%s\"\n", QZ_DOC_ROOT);
    fprintf(stderr, " -D QZ_GID_MIN=%d\n", QZ_GID_MIN);
    fprintf(stderr, " -D QZ_HTTPD_USER=\"%s\"\n", QZ_HTTPD_USER);
    fprintf(stderr, " -D QZ_LOG_EXEC=\"%s\"\n", QZ_LOG_EXEC);
    fprintf(stderr, " -D QZ_SAFE_PATH=\"%s\"\n", QZ_SAFE_PATH);
    fprintf(stderr, " -D QZ_UID_MIN=%d\n", QZ_UID_MIN);
    fprintf(stderr, " -D QZ_USERDIR_SUFFIX=\"%s\"\n", QZ_USERDIR_SUFFIX);
}

static bool is_number(const char* text) { return text[strspn(text, "0123456789")] == '\0'; }

/* False when the number is no id. The highest one is none either: the kernel takes it for "leave as it is". */
static bool parse_id(const char* digits, uint32_t* id) {
    unsigned long value = strtoul(digits, NULL, 10);
    *id = (uint32_t)value;
    return value < UINT32_MAX;
}

static int find_target(struct target* target, const char* user_text, const char* group_text, const char* command) {
    target->in_home = *user_text == '~';
    if (target->in_home) user_text++;

    uint32_t id;
    struct passwd* account;
    if (is_number(user_text)) {
        account = parse_id(user_text, &id) ? getpwuid(id) : NULL;
        if (!account) {
            log_failure("invalid target user id: (%s)\n", user_text);
            return 121;
        }
    } else {
        account = getpwnam(user_text);
        if (!account) {
            log_failure("invalid target user name: (%s)\n", user_text);
            return 105;
        }
    }
    struct group* group;
    if (is_number(group_text)) {
        group = parse_id(group_text, &id) ? getgrgid(id) : NULL;
        if (!group) {
            log_failure("invalid target group id: (%s)\n", group_text);
            return 106;
        }
    } else {
        group = getgrnam(group_text);
        if (!group) {
            log_failure("invalid target group name: (%s)\n", group_text);
            return 106;
        }
    }

    /* Later lookups use the C library's records again. */
    target->uid = account->pw_uid;
    target->gid = group->gr_gid;
    target->group = strdup(group->gr_name);
    if (!target->group) {
        log_failure("failed to alloc memory\n");
        return 125;
    }
    target->user = strdup(account->pw_name);
    target->home = strdup(account->pw_dir);
    if (!target->user || !target->home) {
        log_failure("failed to alloc memory\n");
        return 126;
    }

    log_invocation("uid: (%s/%s) gid: (%s/%s) cmd: %s\n", user_text, target->user, group_text, target->group, command);
    if (target->uid < QZ_UID_MIN) {
        log_failure("cannot run as forbidden uid (%lu/%s)\n", (unsigned long)target->uid, command);
        return 107;
    }
    if (target->gid < QZ_GID_MIN) {
        log_failure("cannot run as forbidden gid (%lu/%s)\n", (unsigned long)target->gid, command);
        return 108;
    }
    return 0;
}

/* Whether the process has the target's ids only and cannot get root's back. */
static bool has_only_rights_of(const struct target* target) {
    uid_t uid[3];
    gid_t gid[3];
    if (getresuid(&uid[0], &uid[1], &uid[2]) != 0 || getresgid(&gid[0], &gid[1], &gid[2]) != 0) return false;
    for (int i = 0; i < 3; i++) {
        if (uid[i] != target->uid || gid[i] != target->gid) return false;
    }
    return setresuid(0, 0, 0) != 0;
}

static int switch_identity(const struct target* target, const char* command) {
    /* The groups first: changing them takes the rights that go with the user id. */
    if (setresgid(target->gid, target->gid, target->gid) != 0 || initgroups(target->user, target->gid) != 0) {
        log_failure("failed to setgid (%lu: %s)\n", (unsigned long)target->gid, command);
        return 109;
    }
    if (setresuid(target->uid, target->uid, target->uid) != 0 || !has_only_rights_of(target)) {
        log_failure("failed to setuid (%lu: %s)\n", (unsigned long)target->uid, command);
        return 110;
    }
    return 0;
}

/* The paths of the current folder and of the target's document root, both without links. */
static int find_folders(const struct target* target, char current[PATH_MAX], char root[PATH_MAX]) {
    if (!getcwd(current, PATH_MAX)) {
        log_failure("cannot get current working directory\n");
        return 111;
    }
    int descriptor = open(".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) {
        log_failure("cannot open current working directory\n");
        return 111;
    }
    if (target->in_home) {
        if (chdir(target->home) != 0 || chdir(QZ_USERDIR_SUFFIX) != 0 || !getcwd(root, PATH_MAX) ||
            fchdir(descriptor) != 0) {
            log_failure("cannot get docroot information (%s)\n", target->home);
            return 112;
        }
    } else if (chdir(QZ_DOC_ROOT) != 0 || !getcwd(root, PATH_MAX) || fchdir(descriptor) != 0) {
        log_failure("cannot get docroot information (%s)\n", QZ_DOC_ROOT);
        return 113;
    }
    close(descriptor);
    return 0;
}

static bool is_writable_by_others(const struct stat* status) { return status->st_mode & (S_IWGRP | S_IWOTH); }

static bool is_owned_by(const struct stat* status, const struct target* target) {
    return status->st_uid == target->uid && status->st_gid == target->gid;
}

static int refuse_unknown_folder(const char* path) {
    log_failure("cannot stat directory: (%s)\n", path);
    return 115;
}

static int refuse_writable_folder(const char* path) {
    log_failure("directory is writable by others: (%s)\n", path);
    return 116;
}

static int refuse_owner(const struct target* target, const struct stat* folder, const struct stat* program) {
    log_failure("target uid/gid (%lu/%lu) mismatch with directory (%lu/%lu) or program (%lu/%lu)\n",
                (unsigned long)target->uid, (unsigned long)target->gid, (unsigned long)folder->st_uid,
                (unsigned long)folder->st_gid, (unsigned long)program->st_uid, (unsigned long)program->st_gid);
    return 120;
}

/* The path of an open folder. The process comes back to the folder `current`. */
static bool find_path(int folder, int current, char path[PATH_MAX]) {
    bool found = fchdir(folder) == 0 && getcwd(path, PATH_MAX);
    return fchdir(current) == 0 && found;
}

/* Refuses an open folder that is outside the document root, where others than its owner may write, or that doesn't have
 * the path any more that find_path gave. Returns 0 or the exit status. */
static int check_folder(int folder, const char* path, const char* root, const char* command, struct stat* status) {
    size_t length = strlen(root);
    if (strncmp(path, root, length) != 0 || (path[length] != '\0' && path[length] != '/')) {
        log_failure("command not in docroot (%s/%s)\n", path, command);
        return 114;
    }
    struct stat named;
    if (fstat(folder, status) != 0 || lstat(path, &named) != 0 || named.st_dev != status->st_dev ||
        named.st_ino != status->st_ino) {
        return refuse_unknown_folder(path);
    }
    return is_writable_by_others(status) ? refuse_writable_folder(path) : 0;
}

/* Goes from the current folder to that of a program such as "tools/report", also through links. When the program is
 * started, the system takes the same way again. So nobody but the target and root may be able to change a folder on it.
 */
static int open_holder(const struct target* target, const char* command, int current, const struct stat* program,
                       int* holder) {
    char left[PATH_MAX], after[PATH_MAX], text[PATH_MAX];
    snprintf(left, sizeof left, "%.*s", (int)(strrchr(command, '/') - command), command);
    int folder = current, links = 0;
    while (left[strspn(left, "/")]) {
        char* name = left + strspn(left, "/");
        char* end = name + strcspn(name, "/");
        strcpy(after, end);
        *end = '\0';
        ssize_t length = readlinkat(folder, name, text, sizeof text - 1);
        int next = -1;
        if (length < 0) {
            next = openat(folder, name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
            strcpy(left, after);
        } else {
            text[length] = '\0';
            if (++links > 40 || (size_t)length + strlen(after) >= sizeof left) return refuse_unknown_folder(command);
            strcpy(stpcpy(left, text), after);
            if (*text != '/') continue;
            next = open("/", O_PATH | O_DIRECTORY | O_CLOEXEC);
        }
        if (folder != current) close(folder);
        folder = next;

        struct stat status;
        char path[PATH_MAX];
        if (folder < 0 || fstat(folder, &status) != 0 || !find_path(folder, current, path)) {
            return refuse_unknown_folder(command);
        }
        if (is_writable_by_others(&status)) return refuse_writable_folder(path);
        if (status.st_uid != target->uid && status.st_uid != 0) return refuse_owner(target, &status, program);
    }
    *holder = folder;
    return 0;
}

static int check_program(const struct target* target, const char* path, const char* root, const char* command) {
    int current = open(".", O_PATH | O_DIRECTORY | O_CLOEXEC);
    struct stat folder, program;
    int refusal = check_folder(current, path, root, command, &folder);
    if (refusal) return refusal;
    bool is_there = lstat(command, &program) == 0;

    /* The program's own folder has to pass, too. (When the current one is somebody else's, the owners are refused below
     * as they are.) */
    const char* slash = strrchr(command, '/');
    if (is_there && !S_ISLNK(program.st_mode) && slash && is_owned_by(&folder, target)) {
        int holder;
        char holder_path[PATH_MAX];
        if ((refusal = open_holder(target, command, current, &program, &holder))) return refusal;
        if (!find_path(holder, current, holder_path)) return refuse_unknown_folder(command);
        if ((refusal = check_folder(holder, holder_path, root, slash + 1, &folder))) return refusal;
        is_there = fstatat(holder, slash + 1, &program, AT_SYMLINK_NOFOLLOW) == 0;
    }
    if (!is_there || S_ISLNK(program.st_mode)) {
        log_failure("cannot stat program: (%s)\n", command);
        return 117;
    }
    if (is_writable_by_others(&program)) {
        log_failure("file is writable by others: (%s/%s)\n", path, command);
        return 118;
    }
    if (program.st_mode & (S_ISUID | S_ISGID)) {
        log_failure("file is either setuid or setgid: (%s/%s)\n", path, command);
        return 119;
    }
    if (!is_owned_by(&folder, target) || !is_owned_by(&program, target)) return refuse_owner(target, &folder, &program);
    if (!(program.st_mode & S_IXUSR)) {
        log_failure("file has no execute permission: (%s/%s)\n", path, command);
        return 121;
    }
    return 0;
}

int main(int argc, char* argv[]) {
    open_standard_descriptors();
    lift_file_limit();
    int refusal = clean_environment();
    if (refusal) return refusal;

    uid_t caller_uid = getuid();
    struct passwd* caller = getpwuid(caller_uid);
    if (!caller) {
        log_failure("crit: invalid uid: (%lu)\n", (unsigned long)caller_uid);
        return 102;
    }
    bool is_httpd = strcmp(caller->pw_name, QZ_HTTPD_USER) == 0;
    if (argc > 1 && strcmp(argv[1], "-V") == 0 && (caller_uid == 0 || is_httpd)) {
        print_settings();
        return 0;
    }
    if (argc < 4) {
        log_failure("too few arguments\n");
        return 101;
    }
    if (!is_httpd) {
        log_failure("user mismatch (%s instead of %s)\n", caller->pw_name, QZ_HTTPD_USER);
        return 103;
    }
    const char* command = argv[3];
    if (*command == '/' || strncmp(command, "../", 3) == 0 || strstr(command, "/../")) {
        log_failure("invalid command (%s)\n", command);
        return 104;
    }

    struct target target;
    char current[PATH_MAX], root[PATH_MAX];
    if ((refusal = find_target(&target, argv[1], argv[2], command)) ||
        (refusal = switch_identity(&target, command)) || /* from here on with the target's rights only */
        (refusal = find_folders(&target, current, root)) ||
        (refusal = check_program(&target, current, root, command))) {
        return refusal;
    }

    if (fcntl(log_descriptor, F_SETFD, FD_CLOEXEC) != 0) {
        log_failure("error: can't set close-on-exec flag\n");
        return 122;
    }
    if (setrlimit(RLIMIT_FSIZE, &callers_file_limit) == 0) execv(command, argv + 3);
    int error = errno;
    lift_file_limit();
    log_failure("(%d)%s: exec failed (%s)\n", error, strerror(error), command);
    return 255;
}
