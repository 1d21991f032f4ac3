// Values as text for people: plainly, nested over many lines, or flat on one.
#include "vorn.h"

#include "Vorn/base/vorn_marks.h"
#include "Vorn/base/vorn_operators.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_objects.h"

namespace {

// An array or object whose elements are being written.
struct open_container {
    // The container around this one, null for the outermost. The nesting is a list on the heap, so
    // a deep value costs no native stack.
    open_container* outer;
    vval value;
    vorn_array* table; // null: the object shows no elements
    uint32_t at;       // the next bucket
    int indent;
    bool empty; // nothing written yet
};

// Walks a value however deep it is. Script code may run meanwhile (__debugInfo, notices): what is being walked is held.
struct value_writer {
    smart_str out;
    open_container* innermost;
    bool flat;

    void blanks(int count) {
        std::memset(smart_str_extend(&out, static_cast<size_t>(count)), ' ', static_cast<size_t>(count));
    }

    // The value is a counted copy and never a reference.
    void write(vval* value, int indent) {
        if (value->is_array()) {
            smart_str_append(&out, flat ? "Array (" : "Array\n");
            // begin_elements writes the opening only. The loop in text_of writes the elements
            // later and close ends this element, which is why end_element is skipped here.
            if (open(value, indent)) return begin_elements(value->arr);
        } else if (value->is_object()) {
            vorn_object* object = value->obj;
            vorn_string* name = object->handlers->get_class_name(object);
            smart_str_append(&out, name);
            smart_str_append(&out, flat ? " Object (" : " Object\n");
            vorn_string_release(name);
            if (open(value, indent)) {
                int temporary = 0;
                vorn_array* table = nullptr;
                if (!flat && object->handlers->get_debug_info)
                    table = object->handlers->get_debug_info(value, &temporary);
                else if (object->handlers->get_properties) table = object->handlers->get_properties(value);
                // close drops one count of the table. A temporary table brings that count with it,
                // another gets it here, and an immutable one is counted on neither side.
                if (table && !temporary && !table->is_immutable()) ++table->gc.refcount;
                // Without a table there is nothing to walk: close runs at once and, unless flat,
                // leaves out both parentheses.
                return table ? begin_elements(table) : close();
            }
        } else {
            vorn_string* text = vval_get_string(value);
            smart_str_append(&out, text);
            vorn_string_release(text);
        }
        end_element();
    }

    // False when it is being written already.
    bool open(const vval* value, int indent) {
        // The mark stays from open to close, so the same array met twice side by side is written
        // twice, but met inside itself it is cut short.
        if (vorn_is_shown(value->counted)) {
            smart_str_append(&out, " *RECURSION*");
            return false;
        }
        auto* container = emalloc<open_container>();
        *container = {innermost, {}, nullptr, 0, indent, true};
        // This count keeps the value, and the mark on it, until close, whatever script code does
        // to the variable it came from.
        vval_copy(&container->value, value);
        vorn_set_mark(value->counted, true);
        innermost = container;
        return true;
    }

    void begin_elements(vorn_array* table) {
        innermost->table = table;
        if (flat) return;
        blanks(innermost->indent);
        smart_str_append(&out, "(\n");
    }

    void close() {
        open_container* container = innermost;
        vorn_array* table = container->table;
        if (flat) {
            smart_str_append(&out, ')');
        } else if (table) {
            blanks(container->indent);
            smart_str_append(&out, ")\n");
        }
        // Moved outwards before end_element, which so adds the line break for the outer container
        // and none after the outermost.
        innermost = container->outer;
        vorn_remove_mark(container->value.counted);
        // An array's table is the value itself and goes with container->value; an object's table
        // has the count from write.
        if (container->value.is_object() && table && !table->is_immutable()) vorn_release(&table->gc);
        vval_release(&container->value);
        efree_sized<sizeof(open_container)>(container);
        end_element();
    }

    void end_element() {
        if (innermost && !flat) smart_str_append(&out, '\n');
    }

    void write_key(const vorn_hash_bucket& bucket) {
        smart_str_append(&out, '[');
        if (!bucket.key) {
            // A null key means a number, kept in h. The cast brings back negative ones: with all
            // bits set, -1 is written.
            smart_str_append_long(&out, static_cast<int64_t>(bucket.h));
        } else if (flat || innermost->value.is_array()) {
            smart_str_append(&out, bucket.key);
        } else {
            const char *class_name, *name;
            size_t length;
            // A property's key carries its class: private p of class A is written [p:A:private], a
            // protected one [p:protected].
            int unmangled = vorn_unmangle_property_name_ex(bucket.key, &class_name, &name, &length);
            smart_str_append(&out, {name, length});
            if (class_name && unmangled == SUCCESS) {
                if (*class_name == '*') {
                    smart_str_append(&out, ":protected");
                } else {
                    smart_str_append(&out, ':');
                    smart_str_append(&out, std::string_view(class_name));
                    smart_str_append(&out, ":private");
                }
            }
        }
        smart_str_append(&out, "] => ");
    }

    // Writes the innermost container's next element; false when there is none.
    bool write_next() {
        open_container* container = innermost;
        while (container->at < container->table->used) {
            const vorn_hash_bucket& bucket = container->table->data[container->at++];
            // An object's declared properties may sit in slots outside of the table. An undefined
            // one holds no value now and is skipped.
            const vval* found = bucket.val.is_indirect() ? bucket.val.indirect : &bucket.val;
            if (found->is_undef()) continue;
            vval value; // script code may replace what a reference holds
            vval_copy_deref(&value, found);
            // Keys stand 4 further in than their container's parentheses, inner containers 8: from
            // indent 0, keys at 4, inner parentheses at 8, inner keys at 12.
            if (!flat) blanks(container->indent + 4);
            else if (!container->empty) smart_str_append(&out, ',');
            container->empty = false;
            write_key(bucket);
            write(&value, container->indent + 8);
            vval_release(&value);
            return true;
        }
        return false;
    }

    vorn_string* text_of(vval* value, int indent) {
        vval held;
        vval_copy_deref(&held, value);
        // A plain value is finished here and the loop does not run. A container is left open, and
        // the loop adds element after element until the outermost has closed.
        write(&held, indent);
        while (innermost)
            if (!write_next()) close();
        vval_release_nogc(&held);
        return smart_str_extract(&out);
    }
};

void write_and_release(vorn_string* text) {
    if (text->len) vorn_write(text->bytes, text->len);
    vorn_string_release(text);
}

} // namespace

// True means that copy holds a string that the caller must release. For a string it is false, and
// copy is not touched.
bool vorn_make_printable_vval(vval* value, vval* copy) {
    if (value->is_string()) return false;
    copy->set_string(vval_get_string_func(value));
    return true;
}

size_t vorn_print_vval(vval* value, int) {
    vorn_string* text = vval_get_string(value);
    size_t length = text->len;
    write_and_release(text);
    return length;
}

vorn_string* vorn_print_vval_r_to_str(vval* value, int indent) {
    return value_writer{{}, nullptr, false}.text_of(value, indent);
}

void vorn_print_vval_r(vval* value, int indent) { write_and_release(vorn_print_vval_r_to_str(value, indent)); }

void vorn_print_flat_vval_r(vval* value) { write_and_release(value_writer{{}, nullptr, true}.text_of(value, 0)); }
