// What only front ends ask of the host at the two ends of the process.
#pragma once

extern "C" {
// The host registers the built-in modules through this pointer, so a front end can bring other ones.
extern int (*kiv_register_internal_extensions_func)();

// There is no component system to prepare on this platform, so it does nothing.
void kiv_com_initialize();
}

// A server sets this before it starts, so that its log names the files and folders of its configuration that are there
// but can't be opened. Elsewhere each request or job would say so again.
extern bool kiv_reports_closed_configuration;

// kiv_module_shutdown for a process that ends right afterwards: persistent resources are closed and the hooks of
// modules and extensions run, but the tables of functions, classes, constants and names are left to the system.
void kiv_module_shutdown_for_exit();
