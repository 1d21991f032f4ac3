// The module's record, and what it shares with PCRE2 for the life of the process.
#include <algorithm>
#include <utility>

#include "Vorn/runtime/vorn_constants.h"
#include "ext/standard/script/info.h"
#include "main/kiv.h"
#include "preg.h"

// Sets up PCRE2 for the process and registers the module with its settings, constants and
// functions. The globals constructor makes the contexts, the JIT stack and one block of match
// data. The ini handlers write into the shared match context, so they need the constructor to have
// run. Each request start adds a context on request memory and resets what a broken-off request
// left. Matching code borrows match data here and gives it back, and passes failed results on to
// be stored as the last error.
kiv_pcre_globals pcre_globals;

namespace {

// Counts pairs of offsets, and the whole match takes the first. The shared block therefore serves
// patterns with up to 31 groups.
constexpr uint32_t SHARED_GROUPS = 32;
// The stack starts with this size and may grow up to the maximum below.
constexpr size_t JIT_STACK_START = 32 * 1024;
constexpr size_t JIT_STACK_MAX = 1024 * 1024;

// All but request and the flag last from the globals constructor to the destructor. The request
// context is made anew by each request start and is not valid once its request's memory is gone.
struct library {
    pcre2_general_context* general;
    pcre2_general_context* request; // takes request memory, and lies there itself
    pcre2_compile_context* compile;
    pcre2_match_context* match;
    pcre2_jit_stack* jit_stack;   // null where there is none to be had: then machine code makes do with the thread's
    pcre2_match_data* match_data; // shared by all patterns with few groups
    bool match_data_in_use;
} library;

// These two pairs must stay matched: PCRE2 gives a block back through the release function of the
// context it was allocated with.
void* kiv_pcre_alloc(size_t size, void*) { return __vorn_malloc(size); }
void kiv_pcre_release(void* block, void*) { std::free(block); }
void* allocate_for_request(size_t size, void*) { return _emalloc(size); }
void release_for_request(void* block, void*) { _efree(block); }

// Large values are capped and do not wrap: 5000000000 becomes 4294967295, where a bare cast would
// give 705032704. A limit of 0 stays 0.
uint32_t capped_limit(int64_t limit) { // a negative one is none
    return limit < 0 || limit > UINT32_MAX ? UINT32_MAX : static_cast<uint32_t>(limit);
}

VORN_INI_HANDLER(OnUpdatePcreBacktrackLimit) {
    if (OnUpdateLong(entry, value, mh_offset, mh_base, mh_extra, stage) != SUCCESS) return FAILURE;
    // OnUpdateLong has stored the new number by now, and this carries it into the context that
    // matching uses. After a failure the context keeps its old limit.
    pcre2_set_match_limit(library.match, capped_limit(pcre_globals.backtrack_limit));
    return SUCCESS;
}
VORN_INI_HANDLER(OnUpdatePcreRecursionLimit) {
    if (OnUpdateLong(entry, value, mh_offset, mh_base, mh_extra, stage) != SUCCESS) return FAILURE;
    // The recursion limit of scripts is PCRE2's depth limit.
    pcre2_set_depth_limit(library.match, capped_limit(pcre_globals.recursion_limit));
    return SUCCESS;
}
VORN_INI_HANDLER(OnUpdatePcreJit) {
    if (OnUpdateBool(entry, value, mh_offset, mh_base, mh_extra, stage) != SUCCESS) return FAILURE;
    // Without a stack of its own, machine code runs on 32 KiB of the thread's stack. Taking the
    // stack away does not by itself stop machine code from running.
    pcre2_jit_stack_assign(library.match, nullptr, pcre_globals.jit ? library.jit_stack : nullptr);
    return SUCCESS;
}

// Holds the text itself, so it can be returned by value. A pointer to the text of a temporary is
// good only until the end of the full expression, which suffices for a call that prints it.
struct config_text {
    char text[128] = "";
};
// What the library says about itself; empty when it has nothing to say.
config_text kiv_pcre_config_text(uint32_t what) {
    config_text answer;
    // Asked without a buffer, PCRE2 returns the size with the closing zero, or a negative number
    // for what it does not know. A text of 127 characters still fits; a longer one is left out,
    // not cut.
    int size = pcre2_config(what, nullptr);
    if (size > 0 && size <= static_cast<int>(sizeof answer.text)) pcre2_config(what, answer.text);
    return answer;
}
const char* jit_support() {
    uint32_t jit;
    // A negative result means that the library does not know the question, and jit is then unset
    // and must not be read.
    return pcre2_config(PCRE2_CONFIG_JIT, &jit) < 0 ? "unknown" : jit ? "enabled" : "disabled";
}

void register_constants(int module_number) {
    static constexpr vorn_constant_entry numbers[] = {
        {"PREG_PATTERN_ORDER", PREG_PATTERN_ORDER},
        {"PREG_SET_ORDER", PREG_SET_ORDER},
        {"PREG_OFFSET_CAPTURE", PREG_OFFSET_CAPTURE},
        {"PREG_UNMATCHED_AS_NULL", PREG_UNMATCHED_AS_NULL},
        {"PREG_SPLIT_NO_EMPTY", PREG_SPLIT_NO_EMPTY},
        {"PREG_SPLIT_DELIM_CAPTURE", PREG_SPLIT_DELIM_CAPTURE},
        {"PREG_SPLIT_OFFSET_CAPTURE", PREG_SPLIT_OFFSET_CAPTURE},
        {"PREG_GREP_INVERT", PREG_GREP_INVERT},
        {"PREG_NO_ERROR", PREG_NO_ERROR},
        {"PREG_INTERNAL_ERROR", PREG_INTERNAL_ERROR},
        {"PREG_BACKTRACK_LIMIT_ERROR", PREG_BACKTRACK_LIMIT_ERROR},
        {"PREG_RECURSION_LIMIT_ERROR", PREG_RECURSION_LIMIT_ERROR},
        {"PREG_BAD_UTF8_ERROR", PREG_BAD_UTF8_ERROR},
        {"PREG_BAD_UTF8_OFFSET_ERROR", PREG_BAD_UTF8_OFFSET_ERROR},
        {"PREG_JIT_STACKLIMIT_ERROR", PREG_JIT_STACKLIMIT_ERROR},
        {"PCRE_VERSION_MAJOR", PCRE2_MAJOR},
        {"PCRE_VERSION_MINOR", PCRE2_MINOR},
    };
    vorn_register_constants(numbers, module_number);
    // This text comes from the library that is running, while the major and minor numbers above
    // come from the header used for the build. The two can differ with a shared library.
    auto version = kiv_pcre_config_text(PCRE2_CONFIG_VERSION);
    const vorn_constant_entry library[] = {{"PCRE_VERSION", version.text}, {"PCRE_JIT_SUPPORT", true}};
    vorn_register_constants(library, module_number);
}

void pcre_module_info(vorn_module_entry* module) {
    auto row = [](const char* name, const char* value) { kiv_info_print_table_row(2, name, value); };
    kiv_info_print_table_start();
    row("PCRE (Perl Compatible Regular Expressions) Support", "enabled");
    row("PCRE Library Version", kiv_pcre_config_text(PCRE2_CONFIG_VERSION).text);
    row("PCRE Unicode Version", kiv_pcre_config_text(PCRE2_CONFIG_UNICODE_VERSION).text);
    row("PCRE JIT Support", jit_support());
    // Empty when the library was built without JIT, and the row is then left out.
    config_text target = kiv_pcre_config_text(PCRE2_CONFIG_JITTARGET);
    if (*target.text) row("PCRE JIT Target", target.text);
    kiv_info_print_table_end();
    display_ini_entries(module);
}

// The general context comes first, since the others take their memory functions from it. The JIT
// stack may come out null, which the rest copes with.
void pcre_globals_constructor(void*) {
    pcre_globals = {};
    pcre_globals.jit = true;
    pcre_start_cache();
    library.general = pcre2_general_context_create(kiv_pcre_alloc, kiv_pcre_release, nullptr);
    library.compile = pcre2_compile_context_create(library.general);
    library.match = pcre2_match_context_create(library.general);
    library.jit_stack = pcre2_jit_stack_create(JIT_STACK_START, JIT_STACK_MAX, library.general);
    library.match_data = pcre2_match_data_create(SHARED_GROUPS, library.general);
}

// The request context is not freed here: it lies in request memory. Clearing the record at the end
// leaves no stale pointers behind.
void pcre_globals_destructor(void*) {
    pcre_end_cache();
    pcre2_match_data_free(library.match_data);
    pcre2_jit_stack_free(library.jit_stack);
    pcre2_match_context_free(library.match);
    pcre2_compile_context_free(library.compile);
    pcre2_general_context_free(library.general);
    library = {};
}

int pcre_module_startup(int, int module_number) {
    static const vorn_ini_entry_def directives[] = {
        ini_field("pcre.backtrack_limit", "1000000", INI_ALL, OnUpdatePcreBacktrackLimit, &pcre_globals,
                  &kiv_pcre_globals::backtrack_limit),
        ini_field("pcre.recursion_limit", "100000", INI_ALL, OnUpdatePcreRecursionLimit, &pcre_globals,
                  &kiv_pcre_globals::recursion_limit),
        ini_field("pcre.jit", "1", INI_ALL, OnUpdatePcreJit, &pcre_globals, &kiv_pcre_globals::jit,
                  vorn_ini_boolean_displayer_cb),
        ini_table_end,
    };
    // The handlers write into library.match, so the globals constructor must have run before.
    vorn_register_ini_entries(directives, module_number);
    register_constants(module_number);
    return SUCCESS;
}

int pcre_module_shutdown(int, int module_number) {
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

int pcre_request_startup(int, int) {
    // Overwrites the previous request's pointer without freeing it, since that memory went with
    // its request.
    library.request = pcre2_general_context_create(allocate_for_request, release_for_request, nullptr);
    // A request that broke off during a match may have left this set. The shared block would then
    // stay out of use for good.
    library.match_data_in_use = false;
    pcre_globals.error_code = PREG_NO_ERROR;
    // The sum saves a walk through the cache in the usual case of 0. Otherwise entries would count
    // users that no longer exist, and a count above 0 keeps an entry in the cache.
    if (std::exchange(pcre_globals.references, 0)) // a fatal error left them behind
        for (vorn_hash_bucket& b : vorn_each(&pcre_globals.cache))
            static_cast<pcre_cache_entry*>(b.val.ptr)->refcount = 0;
    return SUCCESS;
}

constexpr vorn_function_entry functions[] = {
    function<"preg_match($pattern, $subject, &$matches=, $flags=, $offset=)">(fn_preg_match),
    function<"preg_match_all($pattern, $subject, &$matches=, $flags=, $offset=)">(fn_preg_match_all),
    function<"preg_replace($pattern, $replacement, $subject, $limit=, &$count=)">(fn_preg_replace),
    function<"preg_filter($pattern, $replacement, $subject, $limit=, &$count=)">(fn_preg_filter),
    function<"preg_replace_callback($pattern, $callback, $subject, $limit=, &$count=)">(fn_preg_replace_callback),
    function<"preg_replace_callback_array($pattern, $subject, $limit=, &$count=)">(fn_preg_replace_callback_array),
    function<"preg_split($pattern, $subject, $limit=, $flags=)">(fn_preg_split),
    function<"preg_quote($text, $delimiter=)">(fn_preg_quote),
    function<"preg_grep($pattern, $input, $flags=)">(fn_preg_grep),
    function<"preg_last_error()">(fn_preg_last_error),
    function_table_end,
};

} // namespace

extern "C" {

// These are the shared objects and not copies, so a change to one affects everyone who uses it.
pcre2_general_context* kiv_pcre_gctx() { return library.general; }
pcre2_compile_context* kiv_pcre_cctx() { return library.compile; }
pcre2_match_context* kiv_pcre_mctx() { return library.match; }

// With 31 groups a pattern may get the shared block, with 32 it gets its own. A match started
// while another holds the block, as from a callback, also gets its own. Those blocks come from
// request memory, so a request must be running.
pcre2_match_data* kiv_pcre_create_match_data(uint32_t capture_count, pcre2_code* re) {
    if (!capture_count) pcre2_pattern_info(re, PCRE2_INFO_CAPTURECOUNT, &capture_count);
    if (library.match_data_in_use || capture_count >= SHARED_GROUPS)
        return pcre2_match_data_create_from_pattern(re, library.request);
    library.match_data_in_use = true;
    return library.match_data;
}

// The address alone tells the two kinds apart. Give each block back once: a second return of the
// shared one could mark it free while another match is using it.
void kiv_pcre_free_match_data(pcre2_match_data* data) {
    if (data == library.match_data) library.match_data_in_use = false;
    else pcre2_match_data_free(data);
}

// Meant for real failures only: PCRE2_ERROR_NOMATCH would come out as an internal error.
void kiv_pcre_exec_error(int result) {
    auto code = [result] {
        switch (result) {
        case PCRE2_ERROR_MATCHLIMIT: return PREG_BACKTRACK_LIMIT_ERROR;
        case PCRE2_ERROR_DEPTHLIMIT: return PREG_RECURSION_LIMIT_ERROR;
        case PCRE2_ERROR_BADUTFOFFSET: return PREG_BAD_UTF8_OFFSET_ERROR;
        case PCRE2_ERROR_JIT_STACKLIMIT: return PREG_JIT_STACKLIMIT_ERROR;
        default:
            // The codes are negative and run downwards from -3 to -23, so the first is the upper
            // bound. A result of -10 counts as bad UTF-8, while -2 does not.
            bool is_bad_text = result <= PCRE2_ERROR_UTF8_ERR1 && result >= PCRE2_ERROR_UTF8_ERR21;
            return is_bad_text ? PREG_BAD_UTF8_ERROR : PREG_INTERNAL_ERROR;
        }
    };
    pcre_globals.error_code = code();
}

// There is no entry for the end of a request. What one leaves behind is put right by
// pcre_request_startup of the next.
vorn_module_entry pcre_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "pcre",
    .functions = functions,
    .module_startup = pcre_module_startup,
    .module_shutdown = pcre_module_shutdown,
    .request_startup = pcre_request_startup,
    .info = pcre_module_info,
    .version = KIV_VERSION,
    .globals_size = sizeof pcre_globals,
    .globals = &pcre_globals,
    .globals_constructor = pcre_globals_constructor,
    .globals_destructor = pcre_globals_destructor,
    .build_id = VORN_BUILD_ID,
};
}
