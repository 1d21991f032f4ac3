// Options of a command line, short ("-qs", "-dname=value") and long ("--define=name=value").
#pragma once

enum kiv_option_argument : int { OPTION_WITHOUT = 0, OPTION_REQUIRED = 1, OPTION_OPTIONAL = 2 };

struct kiv_option {
    char letter; // '-' ends a table
    int argument;
    const char* name; // the long form, or null
};

enum kiv_getopt_result : int { KIV_OPTIONS_END = -1, KIV_OPTION_ERROR = -2 };

extern "C" {
extern int kiv_optidx; // the row of the option that was found

// The letter of the next option, or a kiv_getopt_result. A scan is known by the address of its `argument`; `index`
// starts at 1 and ends at the first argument that is no option.
int kiv_getopt(int count, char* const* arguments, const kiv_option* options, char** argument, int* index,
               int show_errors, int unused);
}
