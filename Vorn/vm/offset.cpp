// From an index to the key of an array or the offset in a string, and the reports about elements.
#include "element.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_list.h"

void vorn_report_missing_offset(int64_t index) { vorn_error(E_NOTICE, "Undefined offset: %ld", index); }
void vorn_report_missing_key(const vorn_string* name) { vorn_error(E_NOTICE, "Undefined index: %s", name->bytes); }
void vorn_report_bad_offset_type() { vorn_error(E_WARNING, "Illegal offset type"); }
void vorn_report_resource_offset(const vorn_resource* resource) {
    vorn_error(E_NOTICE, "Resource ID#%d used as offset, casting to integer (%d)", resource->handle, resource->handle);
}
void vorn_report_append_occupied() {
    vorn_error(E_WARNING, "Cannot add element to the array as the next element is already occupied");
}
void vorn_report_scalar_as_array() { vorn_error(E_WARNING, "Cannot use a scalar value as an array"); }
void vorn_report_object_not_array() { vorn_throw_error(nullptr, "Cannot use object as array"); }
void vorn_report_string_append() { vorn_throw_error(nullptr, "[] operator not supported for strings"); }

Next vorn_report_temporary_write(Frame* f, Next op) {
    f->opline = op;
    vorn_throw_error(nullptr, "Cannot use temporary expression in write context");
    free_operand_at(f, op->op2_type, op->op2);
    free_operand_at(f, op->op1_type, op->op1);
    result(f, op)->set_undef();
    return resume_at(f);
}

static void name_key(vm_key* key, vorn_string* name, bool literal) {
    uint64_t index;
    if (!literal && vorn_handle_numeric_str(name->bytes, name->len, &index))
        *key = {nullptr, static_cast<int64_t>(index)};
    else *key = {vorn_string_copy(name), 0};
}

bool vm_make_key(vm_key* key, const vval* index, bool literal, vm_key_use use) {
    index = vval_deref(index);
    switch (index->tag) {
    case VVAL_LONG: *key = {nullptr, index->num}; return true;
    case VVAL_STRING: name_key(key, index->str, literal); return true;
    case VVAL_NULL: *key = {vorn_empty_string, 0}; return true;
    case VVAL_FALSE: *key = {nullptr, 0}; return true;
    case VVAL_TRUE: *key = {nullptr, 1}; return true;
    case VVAL_DOUBLE: *key = {nullptr, vorn_dval_to_lval(index->dbl)}; return true;
    case VVAL_RESOURCE:
        if (use == vm_key_use::Literal) break;
        *key = {nullptr, index->res->handle};
        if (use == vm_key_use::Fetch) vorn_report_resource_offset(index->res);
        return true;
    default: break;
    }
    if (use == vm_key_use::Unset) vorn_error(E_WARNING, "Illegal offset type in unset");
    else if (use == vm_key_use::Isset) vorn_error(E_WARNING, "Illegal offset type in isset or empty");
    else vorn_report_bad_offset_type();
    return false;
}

bool vm_operand_key(Frame* f, Next op, vm_key* key, vm_key_use use, vm_place* place) {
    vval* index = operand_at(f, op, op->op2_type, op->op2);
    if (VORN_UNLIKELY(!vm_index_is_quiet(index))) {
        if (place) place->hold();
        index = defined_at(f, op->op2_type, index, op->op2);
    }
    return vm_make_key(key, index, op->op2_type == OPERAND_CONST, use);
}

vval* vm_add_element(vorn_array* array, const vm_key& key) {
    if (!key.name) return vorn_hash_index_add_empty_element(array, static_cast<uint64_t>(key.index));
    if (vval* emptied = vm_find_key(array, key)) {
        emptied->indirect->set_null();
        return emptied->indirect;
    }
    return vorn_hash_add_empty_element(array, key.name);
}

int64_t vorn_string_offset_for_write(vval* index, int mode) {
    index = vval_deref(index);
    if (VORN_LIKELY(index->is_long())) return index->num;
    vval held; // the reports run script code
    vval_copy(&held, index);
    int64_t offset;
    double number;
    switch (held.tag) {
    case VVAL_STRING:
        if (is_numeric_string(held.str->bytes, held.str->len, &offset, &number, -1) == VVAL_LONG) break;
        if (mode != FETCH_UNSET) vorn_error(E_WARNING, "Illegal string offset '%s'", held.str->bytes);
        break;
    case VVAL_UNDEF:
    case VVAL_NULL:
    case VVAL_FALSE:
    case VVAL_TRUE:
    case VVAL_DOUBLE: vorn_error(E_NOTICE, "String offset cast occurred"); break;
    default: vorn_report_bad_offset_type();
    }
    offset = vval_get_long_func(&held);
    vval_release_nogc(&held);
    return offset;
}

// Whoever reads the result of a failed fetch says what the script was about to do with the string's byte.
static const char* message_for(Next consumer) {
    switch (consumer->opcode) {
    case VORN_FETCH_OBJ_W:
    case VORN_FETCH_OBJ_RW:
    case VORN_FETCH_OBJ_FUNC_ARG:
    case VORN_FETCH_OBJ_UNSET:
    case VORN_ASSIGN_OBJ: return "Cannot use string offset as an object";
    case VORN_FETCH_DIM_W:
    case VORN_FETCH_DIM_RW:
    case VORN_FETCH_DIM_FUNC_ARG:
    case VORN_FETCH_DIM_UNSET:
    case VORN_FETCH_LIST_W:
    case VORN_ASSIGN_DIM: return "Cannot use string offset as an array";
    case VORN_ASSIGN_ADD:
    case VORN_ASSIGN_SUB:
    case VORN_ASSIGN_MUL:
    case VORN_ASSIGN_DIV:
    case VORN_ASSIGN_MOD:
    case VORN_ASSIGN_SL:
    case VORN_ASSIGN_SR:
    case VORN_ASSIGN_CONCAT:
    case VORN_ASSIGN_BW_OR:
    case VORN_ASSIGN_BW_AND:
    case VORN_ASSIGN_BW_XOR:
    case VORN_ASSIGN_POW:
        if (consumer->extended_value == VORN_ASSIGN_OBJ) return "Cannot use string offset as an object";
        if (consumer->extended_value == VORN_ASSIGN_DIM) return "Cannot use string offset as an array";
        return "Cannot use assign-op operators with string offsets";
    case VORN_PRE_INC:
    case VORN_PRE_DEC:
    case VORN_POST_INC:
    case VORN_POST_DEC:
    case VORN_PRE_INC_OBJ:
    case VORN_PRE_DEC_OBJ:
    case VORN_POST_INC_OBJ:
    case VORN_POST_DEC_OBJ: return "Cannot increment/decrement string offsets";
    case VORN_RETURN_BY_REF:
    case VORN_VERIFY_RETURN_TYPE: return "Cannot return string offsets by reference";
    case VORN_UNSET_DIM:
    case VORN_UNSET_OBJ: return "Cannot unset string offsets";
    case VORN_YIELD: return "Cannot yield string offsets by reference";
    case VORN_SEND_VAR_EX:
    case VORN_SEND_REF:
    case VORN_SEND_FUNC_ARG: return "Only variables can be passed by reference";
    case VORN_FE_RESET_RW: return "Cannot iterate on string offsets by reference";
    default: return "Cannot create references to/from string offsets";
    }
}

void vorn_report_string_offset_write() {
    if (executor_globals.exception) return;
    Next op = executor_globals.current_execute_data->opline;
    const char* message = "Cannot use assign-op operators with string offsets";
    switch (op->opcode) {
    case VORN_FETCH_DIM_W:
    case VORN_FETCH_DIM_RW:
    case VORN_FETCH_DIM_FUNC_ARG:
    case VORN_FETCH_DIM_UNSET:
    case VORN_FETCH_LIST_W: {
        auto reads = [=](uint8_t kind, uint32_t field) { return kind == OPERAND_VAR && field == op->result; };
        Next consumer = op + 1; // there always is one
        while (!reads(consumer->op1_type, consumer->op1) && !reads(consumer->op2_type, consumer->op2)) ++consumer;
        message = reads(consumer->op1_type, consumer->op1) ? message_for(consumer)
                                                           : "Cannot create references to/from string offsets";
    }
    }
    vorn_throw_error(nullptr, "%s", message);
}
