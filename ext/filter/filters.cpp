// The table of filters, and how one of them is run over a value or over all that an array holds.
#include "filters.h"

#include "Vorn/base/vorn_convert.h"
#include "Vorn/base/vorn_platform.h"

namespace {

// Finds the function for a filter id and runs it over a cell in place. kiv_filter_apply_args reads
// the script's argument into an id, flags and options, tests whether an array or a scalar is
// demanded, and hands arrays to kiv_filter_apply_recursive and the rest to kiv_filter_apply_value.
// The latter turns the value into a string, calls the function from the table, and puts false,
// null or the "default" option where the filter refuses. Rows that share an id must share a
// function, as "string" and "stripped" do, since a lookup stops at the first match.
constexpr filter_table_entry rows[] = {
    {"int", FILTER_VALIDATE_INT, kiv_filter_int},
    {"boolean", FILTER_VALIDATE_BOOLEAN, kiv_filter_boolean},
    {"float", FILTER_VALIDATE_FLOAT, kiv_filter_float},
    {"validate_regexp", FILTER_VALIDATE_REGEXP, kiv_filter_validate_regexp},
    {"validate_domain", FILTER_VALIDATE_DOMAIN, kiv_filter_validate_domain},
    {"validate_url", FILTER_VALIDATE_URL, kiv_filter_validate_url},
    {"validate_email", FILTER_VALIDATE_EMAIL, kiv_filter_validate_email},
    {"validate_ip", FILTER_VALIDATE_IP, kiv_filter_validate_ip},
    {"validate_mac", FILTER_VALIDATE_MAC, kiv_filter_validate_mac},
    {"string", FILTER_SANITIZE_STRING, kiv_filter_string},
    {"stripped", FILTER_SANITIZE_STRING, kiv_filter_string},
    {"encoded", FILTER_SANITIZE_ENCODED, kiv_filter_encoded},
    {"special_chars", FILTER_SANITIZE_SPECIAL_CHARS, kiv_filter_special_chars},
    {"full_special_chars", FILTER_SANITIZE_FULL_SPECIAL_CHARS, kiv_filter_full_special_chars},
    {"unsafe_raw", FILTER_UNSAFE_RAW, kiv_filter_unsafe_raw},
    {"email", FILTER_SANITIZE_EMAIL, kiv_filter_email},
    {"url", FILTER_SANITIZE_URL, kiv_filter_url},
    {"number_int", FILTER_SANITIZE_NUMBER_INT, kiv_filter_number_int},
    {"number_float", FILTER_SANITIZE_NUMBER_FLOAT, kiv_filter_number_float},
    {"magic_quotes", FILTER_SANITIZE_MAGIC_QUOTES, kiv_filter_add_slashes},
    {"add_slashes", FILTER_SANITIZE_ADD_SLASHES, kiv_filter_add_slashes},
    {"callback", FILTER_CALLBACK, kiv_filter_callback},
};

filter_function* kiv_filter_lookup(int64_t id) {
    for (const filter_table_entry& row : rows)
        if (row.id == id) return row.function;
    return kiv_filter_unsafe_raw;
}

// Null lets a script tell a refused text from a "no" that the boolean filter turned into false.
void fail(vval* value, int64_t flags) {
    vorn_store(value, flags & FILTER_NULL_ON_FAILURE ? vorn_null_value() : vorn_bool_value(false));
}

// The arrays that enclose the one being filtered. A mark on the arrays themselves would also be seen by a callback that
// filters or prints one of them.
struct enclosing {
    const vorn_array* array;
    // Null at the outermost level. The levels live on the stack of the recursive calls, so a link
    // is good only while those calls run.
    const enclosing* outer;

    bool holds(const vorn_array* inner) const {
        for (const enclosing* level = this; level; level = level->outer)
            if (level->array == inner) return true;
        return false;
    }
};

// The cell gets a new array, so that variables which elements are bound to keep their values.
void kiv_filter_apply_recursive(vval* value, int64_t id, int64_t flags, vval* options, const enclosing* outer) {
    if (vorn_stack_is_short()) vorn_error_noreturn(E_ERROR, "Nesting level too deep - recursive dependency?");
    // The original is remembered, not the copy, since a reference inside leads back to the
    // original.
    const enclosing here{value->arr, outer};
    vval filtered = vorn_array_value(vorn_array_dup(value->arr));
    for (vorn_hash_bucket& bucket : vorn_each(filtered.arr)) {
        vval* element = &bucket.val;
        const vval* content = vval_deref(element);
        // An element that leads back to an enclosing array would recurse without end, so it stays
        // as it is.
        if (content->is_array() && here.holds(content->arr)) continue;
        vval copy;
        vval_copy(&copy, content);
        if (copy.is_array()) kiv_filter_apply_recursive(&copy, id, flags, options, &here);
        else kiv_filter_apply_value(&copy, id, flags, options);
        vval_replace(element, &copy);
    }
    // Only now does the cell give up the original, whose address the deeper levels compared with.
    vval_replace(value, &filtered);
}

// Flags that say nothing of arrays demand a scalar: 4 becomes 0x2000004, while 0x1000000 stays.
int64_t as_flags(vval* given) {
    int64_t flags = vval_get_long(given);
    return flags & (FILTER_REQUIRE_ARRAY | FILTER_FORCE_ARRAY) ? flags : flags | FILTER_REQUIRE_SCALAR;
}

} // namespace

const std::span<const filter_table_entry> filter_table = rows;

vval* kiv_filter_option(vval* options, std::string_view key) {
    vval* found = options && options->is_array() ? vorn_hash_str_find_ind(options->arr, key) : nullptr;
    return found ? vval_deref(found) : nullptr;
}

void kiv_filter_apply_value(vval* value, int64_t id, int64_t flags, vval* options) {
    bool valid = !value->is_object() || value->obj->ce->magic_tostring;
    if (valid) {
        convert_to_string(value);
        valid = kiv_filter_lookup(id)(value, flags, options);
    }
    // A null result counts as a failure under FILTER_NULL_ON_FAILURE, even if the filter returned
    // true, so that the default can replace it.
    if (valid && !(value->is_null() && flags & FILTER_NULL_ON_FAILURE)) return;
    fail(value, flags);
    // vval_copy overwrites the cell without releasing it, so the failure value, which owns
    // nothing, has to be there first.
    if (vval* substitute = kiv_filter_option(options, "default")) vval_copy(value, substitute);
}

void kiv_filter_apply_args(vval* value, int64_t id, vval* argument, int64_t flags) {
    vval held{};
    if (argument && !argument->is_array()) {
        if (id == FILTER_ID_IN_ARGUMENT) id = vval_get_long(argument);
        else flags = as_flags(argument);
    }
    // The id must be settled before "options" is read, as its meaning depends on the id. For an
    // argument that is no array these three lookups find nothing.
    if (vval* given = kiv_filter_option(argument, "filter")) id = vval_get_long(given);
    if (vval* given = kiv_filter_option(argument, "flags")) flags = as_flags(given);
    if (vval* given = kiv_filter_option(argument, "options")) {
        // Without flags, an array goes to the callback element by element, and a null that it
        // returns stands.
        if (id == FILTER_CALLBACK) flags = 0;
        if (id == FILTER_CALLBACK || given->is_array()) vval_copy(&held, given);
    }
    vval* options = held.is_undef() ? nullptr : &held;

    // A wrong shape gives the plain failure value; the default is not looked up here.
    if (flags & (value->is_array() ? FILTER_REQUIRE_SCALAR : FILTER_REQUIRE_ARRAY)) {
        fail(value, flags);
    } else if (value->is_array()) {
        kiv_filter_apply_recursive(value, id, flags, options, nullptr);
    } else {
        kiv_filter_apply_value(value, id, flags, options);
        if (flags & FILTER_FORCE_ARRAY) {
            // The content moves into the new array, so it is neither copied nor released. A
            // refused value is wrapped too, as an array holding false.
            vval only = *value;
            array_init(value);
            add_next_index_vval(value, &only);
        }
    }
    vval_release(&held);
}
