#include "var_dump.h"

#include <cmath>

#include "Vorn/base/vorn_format.h"
#include "Vorn/base/vorn_marks.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_list.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_output.h"

namespace {

// An array or object whose elements are being written.
struct open_container {
    open_container* outer;
    vval value;
    vorn_array* table; // the elements shown, null if there are none
    uint32_t at;       // the next bucket
    int level;
    vorn_refcounted* mark; // what is marked as being written, or null
};

// Walks a value however deep it is. Script code may run meanwhile: what is being walked is held.
struct nested_writer {
    smart_str* out;
    open_container* innermost = nullptr;

    void blanks(int count) {
        if (count > 0) std::memset(smart_str_extend(out, static_cast<size_t>(count)), ' ', static_cast<size_t>(count));
    }

    open_container* open(const vval* value, int level) {
        auto* container = emalloc<open_container>();
        *container = {innermost, {}, nullptr, 0, level, nullptr};
        vval_copy(&container->value, value);
        if (value->is_array()) container->table = value->arr;
        innermost = container;
        return container;
    }

    // An object's elements. A temporary table already has its holder.
    void set_table(vorn_array* table, bool temporary) {
        innermost->table = table;
        if (table && !temporary && !table->is_immutable()) ++table->gc.refcount;
    }

    void set_mark(vorn_refcounted* record) {
        vorn_set_mark(record, true);
        innermost->mark = record;
    }

    void close() {
        open_container* container = innermost;
        innermost = container->outer;
        if (container->mark) vorn_remove_mark(container->mark);
        if (container->value.is_object() && container->table && !container->table->is_immutable())
            vorn_release(&container->table->gc);
        vval_release_nogc(&container->value); // only this writer's holder goes
        efree_sized<sizeof(open_container)>(container);
    }

    // The innermost container's next element, or null.
    const vorn_hash_bucket* next() {
        vorn_array* table = innermost->table;
        while (table && innermost->at < table->used) {
            const vorn_hash_bucket* bucket = &table->data[innermost->at++];
            if (!(bucket->val.is_indirect() ? bucket->val.indirect : &bucket->val)->is_undef()) return bucket;
        }
        return nullptr;
    }
};

template <class Writer> void write_nested(Writer& writer, vval* value, int level) {
    writer.write(value, level);
    while (writer.innermost) {
        if (const vorn_hash_bucket* bucket = writer.next()) {
            writer.write_key(*bucket);
            writer.write(vval_follow(const_cast<vval*>(&bucket->val)), writer.innermost->level + 2);
        } else {
            writer.end_container();
        }
    }
}

struct dumper : nested_writer {
    static constexpr size_t enough = 16 * 1024; // goes out at once
    bool with_holders;

    const vorn_hash_bucket* next() {
        if (smart_str_length(out) >= enough) flush();
        return nested_writer::next();
    }

    // Whatever script code prints comes behind what was written before.
    void flush() {
        if (!smart_str_length(out)) return;
        smart_str written = *out;
        *out = {};
        kiv_output_write(written.s->bytes, written.s->len);
        if (out->s) {
            smart_str_free(&written);
        } else {
            *out = written;
            out->s->len = 0;
        }
    }

    void write_holders(uint32_t count) {
        if (with_holders) smart_str_append_printf(out, " refcount(%u)", count);
    }

    void write(vval* value, int level) {
        blanks(level - 1);
        bool shared = value->is_reference() && value->ref->gc.refcount > 1;
        value = vval_deref(value);
        if (is_open(value, level)) return smart_str_append(out, "*RECURSION*\n");
        if (shared && !value->is_object()) smart_str_append(out, '&');
        switch (value->tag) {
        case VVAL_NULL: smart_str_append(out, "NULL\n"); break;
        case VVAL_FALSE: smart_str_append(out, "bool(false)\n"); break;
        case VVAL_TRUE: smart_str_append(out, "bool(true)\n"); break;
        case VVAL_LONG: smart_str_append_printf(out, "int(%ld)\n", value->num); break;
        case VVAL_DOUBLE:
            smart_str_append_printf(out, "float(%.*G)\n", static_cast<int>(executor_globals.precision), value->dbl);
            break;
        case VVAL_STRING: write_string(value); break;
        case VVAL_ARRAY: write_array(value, level); break;
        case VVAL_OBJECT: write_object(value, level, shared); break;
        case VVAL_RESOURCE: {
            const char* type = vorn_rsrc_list_get_rsrc_type(value->res);
            smart_str_append_printf(out, "resource(%ld) of type (%s)", static_cast<long>(value->res->handle),
                                    type ? type : "Unknown");
            write_holders(value->res->gc.refcount);
            smart_str_append(out, '\n');
            break;
        }
        default: smart_str_append(out, "UNKNOWN:0\n");
        }
    }

    // The outermost array is shown once more inside itself.
    static bool is_open(const vval* value, int level) {
        return (value->is_object() || (value->is_array() && level > 1)) && vorn_is_shown(value->counted);
    }

    void write_string(const vval* value) {
        uint32_t holders = value->is_counted() ? value->str->gc.refcount : 1;
        smart_str_append_printf(out, "string(%zu) \"", value->str->len);
        if (value->str->len < enough) {
            smart_str_append(out, value->str);
        } else {
            vorn_string* text = vorn_string_copy(value->str);
            flush();
            kiv_output_write(text->bytes, text->len);
            vorn_string_release(text);
        }
        smart_str_append(out, '"');
        write_holders(holders);
        smart_str_append(out, '\n');
    }

    void write_array(const vval* value, int level) {
        smart_str_append_printf(out, "array(%d)", static_cast<int>(vorn_array_count(value->arr)));
        write_holders(value->is_counted() ? value->arr->gc.refcount : 1);
        smart_str_append(out, with_holders ? "{\n" : " {\n");
        open(value, level);
        if (level > 1) set_mark(value->counted);
    }

    void write_object(const vval* value, int level, bool shared) {
        vorn_object* object = value->obj;
        uint32_t holders = object->gc.refcount;
        vval* held = &open(value, level)->value;
        set_mark(&object->gc);
        int temporary = 0;
        vorn_array* table = nullptr;
        if (object->handlers->get_debug_info) {
            if (object->ce->magic_debuginfo) flush();
            table = object->handlers->get_debug_info(held, &temporary);
        } else if (object->handlers->get_properties) {
            table = object->handlers->get_properties(held);
        }
        set_table(table, temporary);
        vorn_string* name = object->handlers->get_class_name(object);
        smart_str_append_printf(out, "%sobject(%s)#%u (%d)", shared ? "&" : "", name->bytes, object->handle,
                                table ? static_cast<int>(vorn_array_count(table)) : 0);
        vorn_string_release(name);
        write_holders(holders);
        smart_str_append(out, with_holders ? "{\n" : " {\n");
    }

    void write_key(const vorn_hash_bucket& bucket) {
        blanks(innermost->level + 1);
        smart_str_append(out, '[');
        if (bucket.key) {
            const char *class_part = nullptr, *name = bucket.key->bytes;
            size_t length = bucket.key->len;
            if (innermost->value.is_object() &&
                vorn_unmangle_property_name_ex(bucket.key, &class_part, &name, &length) != SUCCESS)
                class_part = nullptr, name = bucket.key->bytes, length = bucket.key->len;
            smart_str_append(out, '"');
            smart_str_append(out, {name, length});
            smart_str_append(out, '"');
            if (class_part && *class_part == '*') smart_str_append(out, ":protected");
            else if (class_part) smart_str_append_printf(out, ":\"%s\":private", class_part);
        } else {
            smart_str_append_long(out, static_cast<int64_t>(bucket.h));
        }
        smart_str_append(out, "]=>\n");
    }

    void end_container() {
        blanks(innermost->level - 1);
        smart_str_append(out, "}\n");
        close();
    }
};

void dump(vval* value, int level, bool with_holders) {
    smart_str text{};
    dumper writer{{&text}, with_holders};
    write_nested(writer, value, level);
    writer.flush();
    smart_str_free(&text);
}

struct exporter : nested_writer {
    void write(vval* value, int level) {
        value = vval_deref(value);
        bool is_container = value->is_array() || value->is_object();
        switch (value->tag) {
        case VVAL_FALSE: smart_str_append(out, "false"); break;
        case VVAL_TRUE: smart_str_append(out, "true"); break;
        case VVAL_LONG:
            if (value->num == INT64_MIN) smart_str_append(out, "-9223372036854775807-1"); // has no literal
            else smart_str_append_long(out, value->num);
            break;
        case VVAL_DOUBLE: write_float(value->dbl); break;
        case VVAL_STRING: write_quoted(vorn_view(value->str), true); break;
        case VVAL_ARRAY: write_array(value, level); break;
        case VVAL_OBJECT: write_object(value, level); break;
        default: smart_str_append(out, "NULL");
        }
        if (!is_container) end_element();
    }

    void write_float(double number) {
        size_t start = smart_str_length(out);
        kiv_append_float(out, number);
        std::string_view text = vorn_view(out->s).substr(start);
        if (std::isfinite(number) && text.find('.') == text.npos) smart_str_append(out, ".0");
    }

    // Single quotes know no escape for NUL.
    void write_quoted(std::string_view text, bool escape_nul) {
        smart_str_append(out, '\'');
        for (size_t at = 0; at < text.size(); ++at) {
            size_t special =
                std::min(text.find_first_of(std::string_view("'\\\0", escape_nul ? 3 : 2), at), text.size());
            smart_str_append(out, text.substr(at, special - at));
            at = special;
            if (at == text.size()) break;
            if (text[at]) smart_str_append(out, '\\'), smart_str_append(out, text[at]);
            else smart_str_append(out, "' . \"\\0\" . '");
        }
        smart_str_append(out, '\'');
    }

    // False when it is being written already.
    bool begin_container(const vval* value, vorn_array* table, int level) {
        if (!table || !vorn_is_shown(&table->gc)) {
            open(value, level);
            if (value->is_object()) set_table(table, false);
            if (table) set_mark(&table->gc);
            if (level > 1) {
                smart_str_append(out, '\n');
                blanks(level - 1);
            }
            return true;
        }
        smart_str_append(out, "NULL");
        end_element();
        vorn_error(E_WARNING, "var_export does not handle circular references");
        return false;
    }

    void write_array(const vval* value, int level) {
        if (begin_container(value, value->arr, level)) smart_str_append(out, "array (\n");
    }

    void write_object(vval* value, int level) {
        const vorn_object* object = value->obj;
        vorn_array* table = object->handlers->get_properties ? object->handlers->get_properties(value) : nullptr;
        if (!begin_container(value, table, level)) return;
        if (object->ce == vorn_standard_class_def) return smart_str_append(out, "(object) array(\n");
        smart_str_append(out, object->ce->name);
        smart_str_append(out, "::__set_state(array(\n");
    }

    void write_key(const vorn_hash_bucket& bucket) {
        bool in_object = innermost->value.is_object();
        blanks(innermost->level + 1 + in_object);
        if (!bucket.key) {
            smart_str_append_long(out, static_cast<int64_t>(bucket.h));
        } else if (in_object) {
            const char *class_part, *name;
            size_t length;
            vorn_unmangle_property_name_ex(bucket.key, &class_part, &name, &length);
            write_quoted({name, length}, false);
        } else {
            write_quoted(vorn_view(bucket.key), true);
        }
        smart_str_append(out, " => ");
    }

    void end_container() {
        blanks(innermost->level - 1);
        bool twice = innermost->value.is_object() && innermost->value.obj->ce != vorn_standard_class_def;
        smart_str_append(out, twice ? "))" : ")");
        close();
        end_element();
    }

    void end_element() {
        if (innermost) smart_str_append(out, ",\n");
    }
};

template <void (*print)(vval*, int)> void fn_dump(vorn_execute_data* frame, vval*) {
    std::span<vval> values;
    if (!read_args(frame, at_least_one(values))) return;
    for (vval& value : values) print(&value, 1);
}

void fn_var_export(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    bool wants_text = false;
    if (!read_args(frame, as_passed(value), OPTIONAL, wants_text)) return;
    if (!wants_text) return kiv_var_export(value, 1);
    smart_str text{};
    kiv_var_export_ex(value, 1, &text);
    return_value->set_string(smart_str_extract(&text));
}

template <size_t (*usage)(bool)> void fn_memory(vorn_execute_data* frame, vval* return_value) {
    bool real = false;
    if (!read_args(frame, OPTIONAL, real)) return return_value->set_false();
    return_value->set_long(static_cast<int64_t>(usage(real)));
}

} // namespace

void kiv_append_float(smart_str* builder, double number) {
    char text[KIV_GCVT_SIZE];
    smart_str_append(builder, kiv_gcvt(number, static_cast<int>(core_globals.serialize_precision), '.', 'E', text));
}

void kiv_var_dump(vval* value, int level) { dump(value, level, false); }
void kiv_debug_vval_dump(vval* value, int level) { dump(value, level, true); }

void kiv_var_export_ex(vval* value, int level, smart_str* builder) {
    exporter writer{{builder}};
    write_nested(writer, value, level);
    smart_str_0(builder);
}

void kiv_var_export(vval* value, int level) {
    smart_str text{};
    kiv_var_export_ex(value, level, &text);
    kiv_output_write(text.s->bytes, text.s->len);
    smart_str_free(&text);
}

extern const vorn_function_entry kiv_functions_var_dump[] = {
    function<"var_dump(...$vars+)">(fn_dump<kiv_var_dump>),
    function<"debug_vval_dump(...$vars+)">(fn_dump<kiv_debug_vval_dump>),
    function<"var_export($var, $return=)">(fn_var_export),
    function<"memory_get_usage($real_usage=)">(fn_memory<vorn_memory_usage>),
    function<"memory_get_peak_usage($real_usage=)">(fn_memory<vorn_memory_peak_usage>),
    function_table_end,
};
