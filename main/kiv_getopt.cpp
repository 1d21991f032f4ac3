#include "kiv_getopt.h"

#include <cstdio>
#include <cstring>
#include <string_view>

using std::string_view;

namespace {

// The scan under way: where it is in a cluster like "-qs".
struct {
    char** owner;
    size_t position;
    bool in_cluster;
} scan;

int kiv_getopt_report(char* const* arguments, int index, const char* format, int show_errors) {
    if (!show_errors) return KIV_OPTION_ERROR;
    const char* argument = arguments[index];
    size_t position = std::min(scan.position, std::strlen(argument));
    std::fprintf(stderr, "Error in argument %d, char %zu: ", index, position + 1);
    std::fprintf(stderr, format, argument[position]);
    return KIV_OPTION_ERROR;
}

// The option's value, behind it or in the next argument; false when it is missing. Moves the index on.
bool take_argument(int count, char* const* arguments, char* rest, bool is_required, char** argument, int* index) {
    scan.in_cluster = false;
    ++*index;
    if (*rest) {
        *argument = rest + (*rest == '=');
        return true;
    }
    if (!is_required) return true;
    if (*index == count) return false;
    *argument = arguments[(*index)++];
    return true;
}

} // namespace

int kiv_optidx = -1;

int kiv_getopt(int count, char* const* arguments, const kiv_option* options, char** argument, int* index,
               int show_errors, int) {
    kiv_optidx = -1;
    if (scan.owner != argument) scan = {argument, 0, false};
    if (*index >= count) return KIV_OPTIONS_END;
    const int current = *index;
    char* text = arguments[current];
    if (!scan.in_cluster && (text[0] != '-' || !text[1])) return KIV_OPTIONS_END;

    const bool is_long = !scan.in_cluster && text[1] == '-';
    auto find = [options](auto matches) {
        int row = 0;
        while (options[row].letter != '-' && !matches(options[row])) ++row;
        return options[row].letter == '-' ? -1 : row;
    };
    char* rest;
    int row;
    if (is_long) {
        if (!text[2]) {
            ++*index;
            return KIV_OPTIONS_END;
        }
        string_view name = text + 2;
        name = name.substr(0, name.substr(0, name.size() - 1).find('='));
        row = find([name](const kiv_option& option) { return option.name && name == option.name; });
        if (row < 0) {
            ++*index;
            return kiv_getopt_report(arguments, current, "no argument for option %c\n", show_errors);
        }
        scan.position = 0;
        rest = text + 2 + name.size();
    } else {
        if (!scan.in_cluster) scan.position = 1;
        const char letter = text[scan.position];
        if (letter == ':') {
            scan.in_cluster = false;
            ++*index;
            return kiv_getopt_report(arguments, current, ": in flags\n", show_errors);
        }
        row = find([letter](const kiv_option& option) { return option.letter == letter; });
        rest = text + scan.position + 1;
        scan.in_cluster = *rest;
        if (row < 0) {
            int result = kiv_getopt_report(arguments, current, "option not found %c\n", show_errors);
            if (scan.in_cluster) ++scan.position;
            else ++*index;
            return result;
        }
    }

    kiv_optidx = row;
    const kiv_option& option = options[row];
    if (option.argument != OPTION_WITHOUT) {
        if (!take_argument(count, arguments, rest, option.argument == OPTION_REQUIRED, argument, index))
            return kiv_getopt_report(arguments, current, "no argument for option %c\n", show_errors);
    } else if (scan.in_cluster) {
        ++scan.position;
    } else {
        ++*index;
    }
    return option.letter;
}
