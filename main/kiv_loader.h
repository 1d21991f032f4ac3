// Modules in shared objects, loaded by the configuration or by dl().
#pragma once

extern "C" {

// The library's handle; or null and the loader's message, which the caller frees.
void* kiv_load_shlib(const char* path, char** error);

// Registers the module that a shared object holds. One of the configuration (MODULE_PERSISTENT) starts with all the
// others, unless start_now is set; one of a script (MODULE_TEMPORARY) starts now and goes with the request. A failure
// is reported, leaves nothing behind and returns FAILURE.
int kiv_load_extension(const char* filename, int type, int start_now);
}
