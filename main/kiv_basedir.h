// open_basedir, beyond the checks of a file's path that kiv.h declares.
#pragma once

#include "kiv.h"

// The first is true when the directive restricts anything, the second when what it allows depends on the working
// directory.
bool kiv_has_open_basedir();
bool kiv_open_basedir_is_relative();

// Compares the text alone and asks the file system nothing, so the path must be absolute and free of "..".
bool kiv_is_within_open_basedir(const char* path);
// Whether the path is allowed, or one of the folders above what is allowed. It never warns. What was compared is in
// `full`, without links; the last name may stay one.
bool kiv_leads_to_open_basedir(const char* path, char (&full)[KIV_MAXPATHLEN], bool keeps_name = false);

// Checks a path that the caller is about to use. Scripts in other processes may change folders in between: what is
// behind ".." depends on the folder before it, and /proc/PID/cwd on where that process is. So such a path is replaced
// by the one that was checked, in `room`. False when it is refused, after a warning if that is wanted.
bool kiv_confine(const char** path, char (&room)[KIV_MAXPATHLEN], bool warn = true);
// The same for calls that act on a link and not on its target: a link is judged by the folder that holds it.
bool kiv_confine_name(const char** path, char (&room)[KIV_MAXPATHLEN]);
// The same for calls that tell about a link, which is judged by its target.
bool kiv_confine_link(const char** path, char (&room)[KIV_MAXPATHLEN], bool warn = true);

// A log that a script or a user's ini file names must lie within open_basedir: when it is named, and again whenever it
// is opened, since the name may lead elsewhere by then. The administrator's logs may lie anywhere.
enum kiv_log { KIV_ERROR_LOG, KIV_MAIL_LOG, KIV_LOG_COUNT };
// For the directive's handler. The path is the directive's own text, null for no file. False after a warning.
bool kiv_name_log(kiv_log log, const char* path, int stage);
// Takes the directive's own text, which is replaced as by kiv_confine. It never warns.
bool kiv_may_open_log(const char** path, char (&room)[KIV_MAXPATHLEN]);
