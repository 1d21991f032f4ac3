// The registry of configuration directives: defaults, changes for the length of a request, and the way back.
#include "vorn_ini.h"

#include <cstdlib>

#include "Vorn/base/vorn_operators.h"
#include "Vorn/base/vorn_sort.h"
#include "Vorn/base/vorn_strtod.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn.h"

namespace {

vorn_array* registry;

vorn_ini_entry* find(const char* name, size_t length) {
    return vorn_hash_str_find_ptr<vorn_ini_entry>(executor_globals.ini_directives, {name, length});
}

void free_entry(vval* value) {
    auto* entry = static_cast<vorn_ini_entry*>(value->ptr);
    vorn_string_release(entry->name);
    vorn_string_release_maybe(entry->value);
    vorn_string_release_maybe(entry->orig_value);
    __builtin_free(entry);
}

int notify(vorn_ini_entry* entry, vorn_string* value, int stage) {
    return entry->on_modify(entry, value, entry->mh_offset, entry->mh_base, entry->mh_extra, stage);
}

vorn_string* shown_value(const vorn_ini_entry* entry, bool original) {
    return original && entry->modified ? entry->orig_value : entry->value;
}

// The entry counts as changed only once it is in the table by which the request's end finds it.
void note_change(vorn_ini_entry* entry) {
    if (entry->modified) return;
    vorn_array*& changed = executor_globals.modified_ini_directives;
    if (!changed) changed = vorn_new_array();
    vorn_hash_add_ptr(changed, entry->name, entry); // no destructor: the registry owns the entry
    entry->orig_value = entry->value;
    entry->orig_modifiable = entry->modifiable;
    entry->modified = 1;
}

// Takes back the request's change; false when the handler insists on it.
bool restore(vorn_ini_entry* entry, int stage) {
    if (!entry->modified) return true;
    volatile int accepted = entry->on_modify ? FAILURE : SUCCESS;
    if (entry->on_modify) vorn_guard([&] { accepted = notify(entry, entry->orig_value, stage); });
    if (stage == VORN_INI_STAGE_RUNTIME && accepted == FAILURE) return false;
    if (entry->value != entry->orig_value) vorn_string_release_maybe(entry->value);
    entry->value = entry->orig_value;
    entry->modifiable = entry->orig_modifiable;
    entry->orig_value = nullptr;
    entry->orig_modifiable = 0;
    entry->modified = 0;
    return true;
}

template <class Field> Field* field(void* mh_offset, void* mh_base) {
    return reinterpret_cast<Field*>(static_cast<char*>(mh_base) + reinterpret_cast<size_t>(mh_offset));
}

} // namespace

extern "C" {

int vorn_ini_startup() {
    registry = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
    vorn_hash_init(registry, 128, free_entry, true);
    executor_globals.ini_directives = registry;
    executor_globals.modified_ini_directives = nullptr;
    executor_globals.error_reporting_ini_entry = nullptr;
    return SUCCESS;
}

void vorn_ini_dtor(vorn_array* directives) {
    vorn_hash_destroy(directives);
    __builtin_free(directives);
}
int vorn_ini_shutdown() {
    vorn_ini_dtor(executor_globals.ini_directives);
    executor_globals.ini_directives = registry = nullptr;
    return SUCCESS;
}
int vorn_ini_global_shutdown() { return vorn_ini_shutdown(); }

int vorn_register_ini_entries(const vorn_ini_entry_def* defs, int module_number) {
    for (; defs->name; ++defs) {
        auto* entry = static_cast<vorn_ini_entry*>(__vorn_calloc(1, sizeof(vorn_ini_entry)));
        entry->name = vorn_string_init_interned(defs->name, defs->name_length, true);
        entry->on_modify = defs->on_modify;
        entry->mh_offset = defs->mh_offset;
        entry->mh_base = defs->mh_base;
        entry->mh_extra = defs->mh_extra;
        entry->displayer = defs->displayer;
        entry->module_number = module_number;
        entry->modifiable = defs->modifiable;
        if (!vorn_hash_add_ptr(registry, entry->name, entry)) {
            vorn_string_release(entry->name);
            __builtin_free(entry);
            vorn_unregister_ini_entries(module_number);
            return FAILURE;
        }
        vval* configured = vorn_get_configuration_directive(entry->name);
        if (configured && (!entry->on_modify || notify(entry, configured->str, VORN_INI_STAGE_STARTUP) == SUCCESS)) {
            entry->value = vorn_new_interned_string(vorn_string_copy(configured->str));
            continue;
        }
        if (defs->value) entry->value = vorn_string_init_interned(defs->value, defs->value_length, true);
        if (entry->on_modify) notify(entry, entry->value, VORN_INI_STAGE_STARTUP);
    }
    return SUCCESS;
}

void vorn_unregister_ini_entries(int module_number) {
    vorn_hash_apply_with_argument(
        registry,
        [](vval* value, void* number) -> int {
            return static_cast<vorn_ini_entry*>(value->ptr)->module_number == *static_cast<int*>(number)
                       ? VORN_HASH_APPLY_REMOVE
                       : VORN_HASH_APPLY_KEEP;
        },
        &module_number);
}

int vorn_alter_ini_entry_ex(vorn_string* name, vorn_string* value, int modify_type, int stage, bool force) {
    auto* entry = vorn_hash_find_ptr<vorn_ini_entry>(executor_globals.ini_directives, name);
    if (!entry) return FAILURE;
    const bool locks = stage == VORN_INI_STAGE_ACTIVATE && modify_type == INI_SYSTEM;
    if (!locks && !force && !(entry->modifiable & modify_type)) return FAILURE;
    note_change(entry);
    if (locks) entry->modifiable = INI_SYSTEM;

    vorn_string *before = entry->value, *held = vorn_string_copy(value);
    const bool was_changed = before != entry->orig_value;
    if (entry->on_modify && notify(entry, held, stage) != SUCCESS) {
        vorn_string_release(held);
        return FAILURE;
    }
    // The handler may have warned, and the script may have set or restored the directive meanwhile. What it set then
    // may still be in use, and stays until the request ends.
    note_change(entry);
    if (std::exchange(entry->value, held) == before && was_changed) vorn_string_release_maybe(before);
    return SUCCESS;
}

int vorn_alter_ini_entry(vorn_string* name, vorn_string* value, int modify_type, int stage) {
    return vorn_alter_ini_entry_ex(name, value, modify_type, stage, false);
}

int vorn_alter_ini_entry_chars_ex(vorn_string* name, const char* value, size_t length, int modify_type, int stage,
                                  bool force) {
    vorn_string* text = vorn_string_init(value, length, !(stage & VORN_INI_STAGE_IN_REQUEST));
    int done = vorn_alter_ini_entry_ex(name, text, modify_type, stage, force);
    vorn_string_release(text);
    return done;
}
int vorn_alter_ini_entry_chars(vorn_string* name, const char* value, size_t length, int modify_type, int stage) {
    return vorn_alter_ini_entry_chars_ex(name, value, length, modify_type, stage, false);
}

int vorn_restore_ini_entry(vorn_string* name, int stage) {
    auto* entry = vorn_hash_find_ptr<vorn_ini_entry>(executor_globals.ini_directives, name);
    if (!entry || (stage == VORN_INI_STAGE_RUNTIME && !(entry->modifiable & INI_USER))) return FAILURE;
    if (!executor_globals.modified_ini_directives) return SUCCESS;
    if (!restore(entry, stage)) return FAILURE;
    vorn_hash_del(executor_globals.modified_ini_directives, name);
    return SUCCESS;
}

int vorn_ini_deactivate() {
    vorn_array* changed = executor_globals.modified_ini_directives;
    if (!changed) return SUCCESS;
    for (vorn_hash_bucket& b : vorn_each(changed))
        restore(static_cast<vorn_ini_entry*>(b.val.ptr), VORN_INI_STAGE_DEACTIVATE);
    executor_globals.modified_ini_directives = nullptr;
    vorn_hash_destroy(changed);
    _efree(changed);
    return SUCCESS;
}

void vorn_ini_sort_entries() {
    vorn_hash_sort_ex(
        executor_globals.ini_directives, vorn_sort,
        [](const vorn_hash_bucket* a, const vorn_hash_bucket* b) {
            return vorn_binary_strcasecmp(a->key->bytes, a->key->len, b->key->bytes, b->key->len);
        },
        false);
}

int vorn_ini_register_displayer(const char* name, uint32_t length, vorn_ini_displayer displayer) {
    auto* entry = vorn_hash_str_find_ptr<vorn_ini_entry>(registry, {name, length});
    if (!entry) return FAILURE;
    entry->displayer = displayer;
    return SUCCESS;
}

int64_t vorn_ini_long(const char* name, size_t length, int orig) {
    vorn_ini_entry* entry = find(name, length);
    vorn_string* value = entry ? shown_value(entry, orig) : nullptr;
    return value ? strtoll(value->bytes, nullptr, 0) : 0;
}
double vorn_ini_double(const char* name, size_t length, int orig) {
    vorn_ini_entry* entry = find(name, length);
    vorn_string* value = entry ? shown_value(entry, orig) : nullptr;
    return value ? vorn_strtod(value->bytes, nullptr) : 0.0;
}
const char* vorn_ini_string_ex(const char* name, size_t length, int orig, bool* exists) {
    vorn_ini_entry* entry = find(name, length);
    if (exists) *exists = entry;
    vorn_string* value = entry ? shown_value(entry, orig) : nullptr;
    return value ? value->bytes : nullptr;
}
const char* vorn_ini_string(const char* name, size_t length, int orig) {
    bool exists;
    const char* value = vorn_ini_string_ex(name, length, orig, &exists);
    return exists && !value ? "" : value;
}
vorn_string* vorn_ini_get_value(vorn_string* name) {
    auto* entry = vorn_hash_find_ptr<vorn_ini_entry>(executor_globals.ini_directives, name);
    if (!entry) return nullptr;
    return entry->value ? entry->value : vorn_empty_string;
}

bool vorn_ini_parse_bool(vorn_string* value) {
    if (!value) return false;
    for (std::string_view word : {"true", "yes", "on"})
        if (vorn_string_equals_ci(value, word)) return true;
    return static_cast<int>(strtol(value->bytes, nullptr, 10)) != 0;
}

void vorn_ini_boolean_displayer_cb(vorn_ini_entry* entry, int type) {
    vorn_write_text(vorn_ini_parse_bool(shown_value(entry, type == VORN_INI_DISPLAY_ORIG)) ? "On" : "Off");
}

void vorn_ini_color_displayer_cb(vorn_ini_entry* entry, int type) {
    vorn_string* value = shown_value(entry, type == VORN_INI_DISPLAY_ORIG);
    if (!value) vorn_write_text(vorn_uv.html_errors ? "<i>no value</i>" : "no value");
    else if (vorn_uv.html_errors) vorn_printf("<font style=\"color: %s\">%s</font>", value->bytes, value->bytes);
    else vorn_write_text(vorn_view(value));
}

void display_link_numbers(vorn_ini_entry* entry, int type) {
    vorn_string* value = shown_value(entry, type == VORN_INI_DISPLAY_ORIG);
    if (!value) return;
    if (static_cast<int>(strtol(value->bytes, nullptr, 10)) == -1) vorn_write_text("Unlimited");
    else vorn_printf("%s", value->bytes);
}

// Change handlers; a null value counts as the empty text.

VORN_INI_HANDLER(OnUpdateBool) {
    *field<bool>(mh_offset, mh_base) = vorn_ini_parse_bool(value);
    return SUCCESS;
}
VORN_INI_HANDLER(OnUpdateLong) {
    *field<int64_t>(mh_offset, mh_base) = value ? vorn_atol(value->bytes, value->len) : 0;
    return SUCCESS;
}
VORN_INI_HANDLER(OnUpdateLongGEZero) {
    int64_t number = value ? vorn_atol(value->bytes, value->len) : 0;
    if (number < 0) return FAILURE;
    *field<int64_t>(mh_offset, mh_base) = number;
    return SUCCESS;
}
VORN_INI_HANDLER(OnUpdateReal) {
    *field<double>(mh_offset, mh_base) = value ? vorn_strtod(value->bytes, nullptr) : 0.0;
    return SUCCESS;
}
VORN_INI_HANDLER(OnUpdateString) {
    *field<char*>(mh_offset, mh_base) = value ? value->bytes : nullptr;
    return SUCCESS;
}
VORN_INI_HANDLER(OnUpdateStringUnempty) {
    if (value && !*value->bytes) return FAILURE;
    return OnUpdateString(entry, value, mh_offset, mh_base, mh_extra, stage);
}
}

bool vorn_ini_set(std::string_view name, std::string_view value) {
    vorn_string* directive = vorn_string_init(name);
    int result = vorn_alter_ini_entry_chars(directive, value.data(), value.size(), INI_USER, VORN_INI_STAGE_RUNTIME);
    vorn_string_release(directive);
    return result == SUCCESS;
}
