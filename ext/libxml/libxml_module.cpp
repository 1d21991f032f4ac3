// The module "libxml": its functions and constants, and when the library gets its hooks.
#include <dlfcn.h>
#include <libxml/HTMLparser.h>
#include <libxml/relaxng.h>
#include <libxml/xmlsave.h>
#include <libxml/xmlschemas.h>

#include <cstdlib>

#include "Vorn/objects/vorn_native_class.h"
#include "bridge.h"
#include "main/kiv.h"
#include "main/kiv_info.h"
#include "main/kiv_libraries.h"
#include "main/zovu.h"

kiv_libxml_state kiv_libxml_globals;

namespace {

constexpr char library[] = LIBXML2_FILE;

// When false, the hooks stay in place from the loading of the library until the module shuts down,
// instead of being set and removed around each request.
bool kiv_libxml_hooks_per_request = true; // under a server that may use the library itself
bool kiv_libxml_initialized;              // until then, nothing here calls the library unless a script asks for it
vorn_class_entry* error_class;

// Null gives the library back its own defaults. The entity loader and the structured error handler
// are not switched here: kiv_libxml_initialize and kiv_libxml_collect_errors set those.
void set_hooks(bool on) {
    xmlSetGenericErrorFunc(nullptr, on ? kiv_libxml_error_handler : nullptr);
    xmlParserInputBufferCreateFilenameDefault(on ? kiv_libxml_input_buffer_create : nullptr);
    xmlOutputBufferCreateFilenameDefault(on ? kiv_libxml_output_buffer_create : nullptr);
}

// The version that runs. It is in a variable of the library, which has no stub: see cmake/FirstUse.cmake.
const char* loaded_version() {
    xmlInitParser(); // loads the library
    // dlsym gives the address of the variable, which itself holds a pointer to the text, hence the
    // extra dereference.
    return *static_cast<const char* const*>(dlsym(dlopen(library, RTLD_LAZY), "xmlParserVersion"));
}

// The properties of a LibXMLError, as an array.
vval describe(const xmlError& error) {
    vval properties;
    array_init(&properties);
    add_assoc_long(&properties, "level", error.level);
    add_assoc_long(&properties, "code", error.code);
    // The library keeps the column of a parser error in int2, as its record has no field named for
    // it.
    add_assoc_long(&properties, "column", error.int2);
    add_assoc_string(&properties, "message", error.message ? error.message : "");
    add_assoc_string(&properties, "file", error.file ? error.file : "");
    add_assoc_long(&properties, "line", error.line);
    return properties;
}

// Puts the object in the place of its description. This is a step of its own because a disabled class warns, and the
// error handler may clear the errors.
void make_error_object(vval* cell) {
    // The array moves out of the cell without a new count, because object_init_ex overwrites the
    // cell. Its one count is given up after the merge.
    vval properties = *cell;
    object_init_ex(cell, error_class);
    vorn_merge_properties(cell, properties.arr);
    vval_release(&properties);
}

void fn_libxml_set_streams_context(vorn_execute_data* frame, vval*) {
    vorn_resource* given;
    if (!read_args(frame, given)) return;
    vval context = vorn_resource_value(given);
    // The global keeps the resource beyond this call, so it needs a count of its own besides the
    // argument's.
    vval_hold(&context);
    vval_replace(&kiv_libxml_globals.stream_context, &context);
}

void fn_libxml_use_internal_errors(vorn_execute_data* frame, vval* return_value) {
    bool collect = false;
    if (!read_args(frame, OPTIONAL, collect)) return;
    // Reads the handler that the library has now, so it must come before the change to return the
    // earlier setting. Without an argument the function only reports.
    return_value->set_bool(xmlStructuredError == kiv_libxml_structured_error_handler);
    if (frame->num_args()) kiv_libxml_collect_errors(collect);
}

// LibXMLError[] libxml_get_errors()
void fn_libxml_get_errors(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    // Without a list, the script gets an empty array rather than false.
    if (!kiv_libxml_globals.error_list) return;
    for (vorn_llist_element* record = kiv_libxml_globals.error_list->head; record; record = record->next) {
        vval error = describe(*reinterpret_cast<xmlError*>(record->data));
        add_next_index_vval(return_value, &error);
    }
    // Starts only after the walk above is done. Making an object can run script code that empties
    // the list, and by now the array holds copies of all that is needed.
    for (vorn_hash_bucket& error : vorn_each(return_value->arr)) make_error_object(&error.val);
}

void fn_libxml_get_last_error(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    const xmlError* last = xmlGetLastError();
    // The library answers null when no error has occurred since the last reset, and the script
    // sees false.
    if (!last) return return_value->set_false();
    // Copied out of the library's single record before the object is made, as script code that
    // runs then may overwrite or reset that record.
    vval error = describe(*last);
    make_error_object(&error);
    vval_move(return_value, &error);
}

void fn_libxml_clear_errors(vorn_execute_data* frame, vval*) {
    if (!read_args(frame)) return;
    // The library's last error and the collected list are separate stores, so both are emptied.
    // Collecting itself stays on.
    xmlResetLastError();
    if (kiv_libxml_globals.error_list) vorn_llist_clean(kiv_libxml_globals.error_list);
}

void fn_libxml_disable_entity_loader(vorn_execute_data* frame, vval* return_value) {
    // Called without an argument, the function disables loading. The flag is read in
    // kiv_libxml_input_buffer_create, which then refuses every name, not just those of external
    // entities.
    bool disable = true;
    if (!read_args(frame, OPTIONAL, disable)) return;
    return_value->set_bool(kiv_libxml_disable_entity_loader(disable));
}

void fn_libxml_set_external_entity_loader(vorn_execute_data* frame, vval* return_value) {
    // Stays unset when the script passes null, and kiv_libxml_set_entity_loader then removes the
    // loader that was there.
    vorn_callable loader;
    if (!read_args(frame, or_null(loader))) return;
    kiv_libxml_set_entity_loader(loader);
    return_value->set_true();
}

constexpr vorn_function_entry functions[] = {
    function<"libxml_set_streams_context($context)">(fn_libxml_set_streams_context),
    function<"libxml_use_internal_errors($use_errors=)">(fn_libxml_use_internal_errors),
    function<"libxml_get_last_error()">(fn_libxml_get_last_error),
    function<"libxml_clear_errors()">(fn_libxml_clear_errors),
    function<"libxml_get_errors()">(fn_libxml_get_errors),
    function<"libxml_disable_entity_loader($disable=)">(fn_libxml_disable_entity_loader),
    function<"libxml_set_external_entity_loader($resolver_function)">(fn_libxml_set_external_entity_loader),
    function_table_end,
};

// Parse, save, schema and HTML options share numbers, so a constant has its meaning only in the
// kind of call it is made for. LIBXML_NOENT and LIBXML_NOXMLDECL are both 2, for example: one is
// for parsing, the other for saving.
constexpr vorn_constant_entry constants[] = {
    {"LIBXML_NOENT", XML_PARSE_NOENT},
    {"LIBXML_DTDLOAD", XML_PARSE_DTDLOAD},
    {"LIBXML_DTDATTR", XML_PARSE_DTDATTR},
    {"LIBXML_DTDVALID", XML_PARSE_DTDVALID},
    {"LIBXML_NOERROR", XML_PARSE_NOERROR},
    {"LIBXML_NOWARNING", XML_PARSE_NOWARNING},
    {"LIBXML_NOBLANKS", XML_PARSE_NOBLANKS},
    {"LIBXML_XINCLUDE", XML_PARSE_XINCLUDE},
    {"LIBXML_NSCLEAN", XML_PARSE_NSCLEAN},
    {"LIBXML_NOCDATA", XML_PARSE_NOCDATA},
    {"LIBXML_NONET", XML_PARSE_NONET},
    {"LIBXML_PEDANTIC", XML_PARSE_PEDANTIC},
    {"LIBXML_COMPACT", XML_PARSE_COMPACT},
    {"LIBXML_NOXMLDECL", XML_SAVE_NO_DECL},
    {"LIBXML_PARSEHUGE", XML_PARSE_HUGE},
    {"LIBXML_BIGLINES", XML_PARSE_BIG_LINES},
    {"LIBXML_NOEMPTYTAG", XML_SAVE_NO_EMPTY},
    {"LIBXML_SCHEMA_CREATE", XML_SCHEMA_VAL_VC_I_CREATE},
    {"LIBXML_HTML_NOIMPLIED", HTML_PARSE_NOIMPLIED},
    {"LIBXML_HTML_NODEFDTD", HTML_PARSE_NODEFDTD},
    {"LIBXML_ERR_NONE", XML_ERR_NONE},
    {"LIBXML_ERR_WARNING", XML_ERR_WARNING},
    {"LIBXML_ERR_ERROR", XML_ERR_ERROR},
    {"LIBXML_ERR_FATAL", XML_ERR_FATAL},
};

int kiv_libxml_module_startup(int, int module_number) {
    if (std::string_view{zovu_module_record.name} == "cgi-fcgi") kiv_libxml_hooks_per_request = false;
    // The library may load in the middle of a request, after kiv_libxml_request_startup has passed
    // it by, so the callback sets the hooks itself.
    kiv_library_when_loaded(library, [] {
        kiv_libxml_initialize();
        set_hooks(true);
    });
    // Stands between the registration of the callback and the table of versions, which looks at
    // kiv_libxml_initialized: a library that is loaded by then is asked for its version, and
    // otherwise the headers' version is used.
    kiv_adopt_libraries();
    // Asking the library for its version is not worth loading it in every process.
    const vorn_constant_entry versions[] = {
        {"LIBXML_VERSION", LIBXML_VERSION},
        {"LIBXML_DOTTED_VERSION", LIBXML_DOTTED_VERSION},
        {"LIBXML_LOADED_VERSION", kiv_libxml_initialized ? loaded_version() : LIBXML_VERSION_STRING},
    };
    vorn_register_constants(versions, module_number);
    vorn_register_constants(constants, module_number);
    error_class = vorn_declare_class({.name = "LibXMLError"});
    return SUCCESS;
}

int kiv_libxml_module_shutdown(int, int) {
    // Hooks that are set per request are already off, as kiv_libxml_post_deactivate removes them.
    // The test of the flag has to come before kiv_libxml_shutdown clears it.
    if (kiv_libxml_initialized && !kiv_libxml_hooks_per_request) set_hooks(false);
    kiv_libxml_shutdown();
    return SUCCESS;
}

int kiv_libxml_request_startup(int, int) {
    // A library that isn't loaded yet gets its hooks from the callback in
    // kiv_libxml_module_startup instead.
    if (kiv_libxml_initialized && kiv_libxml_hooks_per_request) set_hooks(true);
    kiv_libxml_globals = {}; // a module may have left half a message between two requests
    return SUCCESS;
}

int kiv_libxml_request_shutdown(int, int) {
    // Putting an unset callable in its place releases the loader and its object. The plain
    // assignment in kiv_libxml_post_deactivate would drop them without giving back their counts.
    if (kiv_libxml_globals.entity_loader_call.size) kiv_libxml_set_entity_loader({});
    return SUCCESS;
}

// Script code may have run since the request's shutdown. The values that it set have gone with all others.
int kiv_libxml_post_deactivate() {
    // Each of these steps is skipped if the library was never initialized, since calling it would
    // load it just to clean up. Collecting must end before the globals are cleared below, or the
    // pointer to the list would be lost with its records.
    if (kiv_libxml_initialized) {
        if (kiv_libxml_hooks_per_request) set_hooks(false);
        kiv_libxml_collect_errors(false);
        xmlResetLastError();
        // Advances the request number, so a buffer that a module kept fails its lookup instead of
        // reaching a stream of a later request with the same handle.
        kiv_libxml_forget_streams();
        kiv_libxml_forget_temporary_exports();
    }
    smart_str_free(&kiv_libxml_globals.error_buffer);
    kiv_libxml_globals = {};
    return SUCCESS;
}

void kiv_libxml_module_info(vorn_module_entry*) {
    kiv_info_print_table_start();
    kiv_info_print_table_row(2, "libXML support", "active");
    kiv_info_print_table_row(2, "libXML Compiled Version", LIBXML_DOTTED_VERSION);
    // Unlike the constant LIBXML_LOADED_VERSION, this row loads the library if need be to ask it.
    kiv_info_print_table_row(2, "libXML Loaded Version", loaded_version());
    kiv_info_print_table_row(2, "libXML streams", "enabled");
    kiv_info_print_table_end();
}

} // namespace

void kiv_libxml_initialize() {
    xmlInitParser(); // if this loads the library, that comes back here first
    // When the call above loads the library, the nested call has done the work and the outer one
    // stops here. Going on would save the bridge's own loader as the default one, and its fallback
    // would then call itself without end.
    if (kiv_libxml_initialized) return;
    kiv_libxml_default_entity_loader = xmlGetExternalEntityLoader();
    xmlSetExternalEntityLoader(kiv_libxml_external_entity_loader);
    // The table frees its records with std::free, so whatever is put into it must come from
    // malloc.
    auto free_record = [](vval* entry) { std::free(entry->ptr); };
    vorn_hash_init(&kiv_libxml_exports, 0, free_record, true);
    kiv_libxml_initialized = true;
}

void kiv_libxml_shutdown() {
    if (!kiv_libxml_initialized) return;
    xmlRelaxNGCleanupTypes();
    vorn_hash_destroy(&kiv_libxml_exports);
    kiv_libxml_exports = {};
    // Gives back the loader that was saved at the start, so that the library no longer calls into
    // the bridge. With the flag cleared, kiv_libxml_initialize can set everything up anew.
    xmlSetExternalEntityLoader(kiv_libxml_default_entity_loader);
    kiv_libxml_initialized = false;
}

extern "C" {
vorn_module_entry libxml_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "libxml",
    .functions = functions,
    .module_startup = kiv_libxml_module_startup,
    .module_shutdown = kiv_libxml_module_shutdown,
    .request_startup = kiv_libxml_request_startup,
    .request_shutdown = kiv_libxml_request_shutdown,
    .info = kiv_libxml_module_info,
    .version = KIV_VERSION,
    .post_deactivate = kiv_libxml_post_deactivate,
    .build_id = VORN_BUILD_ID,
};
}
