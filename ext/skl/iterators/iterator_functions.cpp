/*
 * Walks a Traversable from its start for three script functions, which collect the elements, count
 * them or call back for each. Each function picks a step function and a target, and walk() passes
 * both to skl_iterator_apply, which calls the step once per element until it says stop, the end
 * comes or an exception is pending. The target travels as an untyped pointer, so the two must
 * match: an array cell for collecting, an int64_t for counting, an skl_iterator_apply_info for
 * calling back.
 */
#include "iterator_functions.h"

#include "ext/skl/files/fs_object.h"
#include "steps.h"

int skl_iterator_apply(vval* object, skl_iterator_apply_func apply, void* user) {
    vorn_iterator* iterator = object->obj->ce->get_iterator(object->obj->ce, object, false);
    if (iterator && !executor_globals.exception) {
        iterator->index = 0;
        skl_step_rewind(iterator);
        // Asking for validity may itself run script code that throws, hence the second test.
        while (!executor_globals.exception && skl_step_valid(iterator) && !executor_globals.exception) {
            if (apply(iterator, user) == VORN_HASH_APPLY_STOP || executor_globals.exception) break;
            ++iterator->index;
            skl_step_forward(iterator);
        }
    }
    if (iterator) vorn_iterator_dtor(iterator);
    // A stop that the step function asked for is a success; only an exception makes the walk fail.
    return executor_globals.exception ? FAILURE : SUCCESS;
}

namespace {

bool walk(vorn_object* object, skl_iterator_apply_func apply, void* user) {
    vval cell = vorn_object_value(object);
    return skl_iterator_apply(&cell, apply, user) == SUCCESS;
}

int skl_iterator_to_array_apply(vorn_iterator* iterator, void* array) {
    vval value = skl_step_current(iterator);
    if (value.is_undef()) return VORN_HASH_APPLY_STOP;
    // The array takes over the value, so there is no release here, unlike in the variant with
    // keys.
    add_next_index_vval(static_cast<vval*>(array), &value);
    return VORN_HASH_APPLY_KEEP;
}

int skl_iterator_to_array_apply_keys(vorn_iterator* iterator, void* array) {
    // An iterator that can't tell keys gets its values appended instead.
    if (!iterator->funcs->get_current_key) return skl_iterator_to_array_apply(iterator, array);
    vval value = skl_step_current(iterator);
    if (value.is_undef()) return VORN_HASH_APPLY_STOP;
    vval key = skl_plain_value(skl_step_key(iterator));
    // A repeated key overwrites: 'a' => 1 followed by 'a' => 2 leaves just 2, while the variant
    // without keys collects both.
    if (!executor_globals.exception) array_set_vval_key(static_cast<vval*>(array)->arr, &key, &value);
    vval_release(&key);
    vval_release(&value);
    return VORN_HASH_APPLY_KEEP;
}

VORN_NOINLINE void read_element(vorn_iterator* iterator) {
    vval element = skl_step_current(iterator);
    vval_release(&element);
}

int skl_iterator_count_apply(vorn_iterator* iterator, void* count) {
    // The handlers tell files from most other objects without a call.
    const vval& data = iterator->data;
    // Counting normally leaves the elements unread. Only a file object that needs its reader has
    // its element read, and the value is thrown away.
    if (data.is_object() && data.obj->handlers == &skl_fs_object_guard_handlers && skl_fs_file_needs_reader(data.obj))
        read_element(iterator);
    ++*static_cast<int64_t*>(count);
    return VORN_HASH_APPLY_KEEP;
}

struct skl_iterator_apply_info {
    vorn_callable function; // with its arguments
    int64_t count;
};

int skl_iterator_apply_call(vorn_iterator*, void* user) {
    auto* apply = static_cast<skl_iterator_apply_info*>(user);
    // Counted before the call, so the element that stops the walk is included: a callback that
    // returns false on the second of three elements gives 2.
    ++apply->count;
    vval result;
    vorn_fcall_info_call(&apply->function.info, &apply->function.cache, &result, nullptr);
    return skl_take_truth(result) ? VORN_HASH_APPLY_KEEP : VORN_HASH_APPLY_STOP;
}

} // namespace

void fn_iterator_to_array(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object;
    bool use_keys = true;
    if (!read_args(frame, of_class(object, vorn_ce_traversable), OPTIONAL, use_keys)) return return_value->set_false();
    vval array;
    array_init(&array);
    if (walk(object, use_keys ? skl_iterator_to_array_apply_keys : skl_iterator_to_array_apply, &array))
        vval_move(return_value, &array);
    else vval_release(&array);
}

void fn_iterator_count(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object;
    if (!read_args(frame, of_class(object, vorn_ce_traversable))) return return_value->set_false();
    int64_t count = 0;
    if (walk(object, skl_iterator_count_apply, &count)) return_value->set_long(count);
}

void fn_iterator_apply(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object;
    skl_iterator_apply_info apply{};
    vorn_array* arguments = nullptr;
    if (!read_args(frame, of_class(object, vorn_ce_traversable), apply.function, OPTIONAL, or_null(arguments))) return;
    if (arguments) {
        vval list = vorn_array_value(arguments);
        vorn_fcall_info_args(&apply.function.info, &list);
    }
    if (walk(object, skl_iterator_apply_call, &apply)) return_value->set_long(apply.count);
    else return_value->set_false();
    // Needed on both outcomes, as the call info holds the arguments that were unpacked above.
    vorn_fcall_info_args_clear(&apply.function.info, true);
}
