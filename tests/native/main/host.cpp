/*
 * Sets up a fresh request around the output layer for each test and takes it down again. SetUp
 * resets the shared globals and points the front end's callbacks at one string before it starts
 * output, so headers and body are collected there in order. TearDown stops output while those
 * callbacks and the header list still exist, then frees what the request left.
 */
#include "host.h"

void host_test::SetUp() {
    sent.clear();
    engine_take_errors();
    core_globals = {};
    kiv_module_initialized = true;
    kiv_during_module_startup = false;
    zovu_globals = {};
    zovu_globals.zovu_headers.http_response_code = 200;
    vorn_llist_init(&zovu_globals.zovu_headers.headers, sizeof(zovu_header),
                    reinterpret_cast<vorn_llist_dtor_func>(zovu_free_header), false);
    zovu_module_record = {};
    zovu_module_record.zovu_error = vorn_error;
    zovu_module_record.ub_write = [](const char* bytes, size_t length) {
        sent.append(bytes, length);
        return length;
    };
    zovu_module_record.send_header = [](zovu_header* header, void*) {
        // The call without a header marks the end of the headers and adds just a line break, which
        // leaves an empty line before the body.
        if (header) sent.append(header->header, header->header_len);
        sent += "\n";
    };
    kiv_output_startup();
    kiv_output_activate();
}

void host_test::TearDown() {
    kiv_output_deactivate();
    kiv_output_shutdown();
    vorn_llist_destroy(&zovu_globals.zovu_headers.headers);
    _efree(zovu_globals.zovu_headers.mimetype);
    _efree(core_globals.kiv_sys_temp_dir);
    core_globals = {};
    kiv_module_initialized = false;
}
