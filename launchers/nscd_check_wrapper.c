/* nscd-check-wrapper [-L value]: runs the plugin that checks the name service cache, under the identity that this
 * program is installed with. No other argument reaches the plugin. */
#include "plugin.h"

#include <stdio.h>
#include <string.h>

int main(int argc, char* argv[]) {
    take_installed_identity();
    for (int i = 0; i < argc; i++) {
        if (strcmp(argv[i], "-L") == 0 && argv[i + 1]) {
            run_plugin((char*[]){NSCD_CHECK_PLUGIN, "-L", argv[i + 1], NULL});
        }
    }
    run_plugin((char*[]){NSCD_CHECK_PLUGIN, NULL});
    perror("execle");
    return 1;
}
