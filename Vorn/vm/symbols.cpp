// Variables by name. A frame gets a symbol table when somebody first asks for one; its cells then point at the frame's
// variables until the frame ends.
#include "frame.h"

namespace {

vorn_execute_data* innermost_user_frame() {
    vorn_execute_data* frame = executor_globals.current_execute_data;
    while (frame && !(frame->func && frame->func->is_user_code())) frame = frame->prev_execute_data;
    return frame;
}

vorn_array* spare_table(uint32_t size) {
    vorn_array**& top = executor_globals.symbol_table_cache_top;
    if (top >= executor_globals.symbol_table_cache) {
        vorn_array* table = *top--;
        vorn_hash_extend(table, size, false);
        return table;
    }
    vorn_array* table = vorn_new_array(size);
    if (size) vorn_hash_real_init_mixed(table);
    return table;
}

// The variable of the frame with this name, or null.
vval* find_variable(vorn_execute_data* frame, std::string_view name) {
    const vorn_op_array& code = frame->func->op_array;
    for (int i = 0; i < code.cv_count; ++i)
        if (vorn_string_equals(code.cv_names[i], name)) return frame->cv(i);
    return nullptr;
}

} // namespace

extern "C" {

vorn_array* vorn_rebuild_symbol_table() {
    vorn_execute_data* frame = innermost_user_frame();
    if (!frame) return nullptr;
    if (frame->has(FRAME_HAS_SYMBOL_TABLE)) return frame->symbol_table;
    const vorn_op_array& code = frame->func->op_array;
    vorn_array* table = spare_table(code.cv_count);
    for (int i = 0; i < code.cv_count; ++i) {
        vval cell;
        cell.set_indirect(frame->cv(i));
        vorn_hash_add_new(table, code.cv_names[i], &cell);
    }
    // The mark comes last: a generator's frame is still released after the memory limit has been met above.
    frame->symbol_table = table;
    frame->add(FRAME_HAS_SYMBOL_TABLE);
    return table;
}

void vorn_attach_symbol_table(vorn_execute_data* frame) {
    const vorn_op_array& code = frame->func->op_array;
    for (int i = 0; i < code.cv_count; ++i) {
        vval* variable = frame->cv(i);
        if (vval* cell = vorn_hash_find(frame->symbol_table, code.cv_names[i])) {
            vval_move(variable, vval_follow(cell));
            cell->set_indirect(variable);
        } else {
            variable->set_undef();
            vval fresh;
            fresh.set_indirect(variable);
            vorn_hash_add_new(frame->symbol_table, code.cv_names[i], &fresh);
        }
    }
}

void vorn_detach_symbol_table(vorn_execute_data* frame) {
    const vorn_op_array& code = frame->func->op_array;
    for (int i = 0; i < code.cv_count; ++i) {
        vval* variable = frame->cv(i);
        if (variable->is_undef()) {
            vorn_hash_del(frame->symbol_table, code.cv_names[i]);
        } else {
            vorn_hash_update(frame->symbol_table, code.cv_names[i], variable);
            variable->set_undef();
        }
    }
}

void vorn_clean_and_cache_symbol_table(vorn_array* table) {
    if (executor_globals.symbol_table_cache_top >= executor_globals.symbol_table_cache_limit) {
        vorn_array_destroy(table);
    } else {
        // Destructors may use the cache meanwhile: the table goes there when it is empty.
        vorn_symtable_clean(table);
        if (executor_globals.symbol_table_cache_top >= executor_globals.symbol_table_cache_limit)
            return vorn_array_destroy(table);
        *++executor_globals.symbol_table_cache_top = table;
    }
}

int vorn_set_local_var(vorn_string* name, vval* value, int force) {
    return vorn_set_local_var_str(name->bytes, name->len, value, force);
}

int vorn_set_local_var_str(const char* name, size_t length, vval* value, int force) {
    vorn_execute_data* frame = innermost_user_frame();
    if (!frame) return FAILURE;
    if (!frame->has(FRAME_HAS_SYMBOL_TABLE)) {
        if (vval* variable = find_variable(frame, {name, length})) {
            vval_replace(variable, value);
            return SUCCESS;
        }
        if (!force) return FAILURE;
        return vorn_hash_str_update(vorn_rebuild_symbol_table(), name, length, value) ? SUCCESS : FAILURE;
    }
    vval* cell = vorn_hash_str_find(frame->symbol_table, name, length);
    if (cell) vval_replace(vval_follow(cell), value);
    else vorn_hash_str_add_new(frame->symbol_table, name, length, value);
    return SUCCESS;
}

int vorn_delete_global_variable(vorn_string* name) { return vorn_hash_del_ind(&executor_globals.symbol_table, name); }
}
