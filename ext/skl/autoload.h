// Loading classes on first use: the request's list of loaders, and the default loader that includes a file.
#pragma once

#include "kiv_skl.h"

void fn_skl_autoload(vorn_execute_data* frame, vval* return_value);
void fn_skl_autoload_extensions(vorn_execute_data* frame, vval* return_value);
void fn_skl_autoload_register(vorn_execute_data* frame, vval* return_value);
void fn_skl_autoload_unregister(vorn_execute_data* frame, vval* return_value);
void fn_skl_autoload_functions(vorn_execute_data* frame, vval* return_value);
void fn_skl_autoload_call(vorn_execute_data* frame, vval* return_value);

void skl_autoload_module_startup();
void skl_autoload_request_shutdown();
