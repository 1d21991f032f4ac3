/* mdb-size-check-wrapper [-l] [-w warning] [-c critical]: runs the plugin that checks how full a directory server's
 * database is, under the identity that this program is installed with. */
#include "plugin.h"

#include <stdio.h>
#include <string.h>
#include <unistd.h>

enum { THRESHOLD_SIZE = 4 };

/* A threshold is a percentage: up to three digits. Of anything else, such as "75%", the plugin gets two characters. */
static void set_threshold(char threshold[THRESHOLD_SIZE], const char* text) {
    int length = strspn(text, "0123456789") >= 3 ? 3 : 2;
    snprintf(threshold, THRESHOLD_SIZE, "%.*s", length, text);
}

int main(int argc, char* argv[]) {
    char warning[THRESHOLD_SIZE] = "75", critical[THRESHOLD_SIZE] = "90";
    int flag_l = 0;
    for (int option; (option = getopt(argc, argv, "lc:w:")) != -1;) {
        switch (option) {
        case 'l': flag_l = 1; break;
        case 'w': set_threshold(warning, optarg); break;
        case 'c': set_threshold(critical, optarg); break;
        default: return 1;
        }
    }
    take_installed_identity();

    char* arguments[7] = {MDB_SIZE_CHECK_PLUGIN};
    int count = 1;
    if (flag_l) arguments[count++] = "-l";
    arguments[count++] = "-w";
    arguments[count++] = warning;
    arguments[count++] = "-c";
    arguments[count++] = critical;
    run_plugin(arguments);
    perror("execle");
    return 1;
}
