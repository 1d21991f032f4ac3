/* What the monitoring-check wrappers share: each is installed set-user-id and becomes one fixed plugin. */
#pragma once

/* Makes the identity that the wrapper is installed with the only one; ends the process when that fails. */
void take_installed_identity(void);

/* Becomes the plugin arguments[0], with an environment that owes nothing to the caller. Returns only on failure. */
void run_plugin(char* const arguments[]);
