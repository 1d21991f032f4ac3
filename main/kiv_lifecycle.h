// The short way to the end of the process.
#pragma once

// kiv_module_shutdown for a process that ends right afterwards: persistent resources are closed and the hooks of
// modules and extensions run, but the tables of functions, classes, constants and names are left to the system.
void kiv_module_shutdown_for_exit();
