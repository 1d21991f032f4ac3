// stream_select: waiting for several streams at once.
#include <sys/select.h>

#include <cerrno>

#include "Vorn/runtime/vorn_signal.h"
#include "Vorn/vm/vorn_holds.h"
#include "ext/standard/files/file.h"
#include "ext/standard/standard.h"
#include "main/streams/kiv_streams.h"

namespace {

kiv_stream* stream_in(const vval* element) {
    return element->is_resource() ? kiv_given_stream(element->res, nullptr) : nullptr;
}

// A new array with those of the streams that the test accepts, under their keys.
template <class Test> vval streams_where(const vval* array, Test accepts) {
    vval chosen;
    array_init(&chosen);
    for (vorn_hash_bucket& bucket : vorn_each(array->arr)) {
        vval* element = vval_deref(vval_follow(&bucket.val));
        kiv_stream* stream = stream_in(element);
        if (!stream || !accepts(stream)) continue;
        vval copy;
        vval_copy(&copy, element);
        if (bucket.key) vorn_hash_update(chosen.arr, bucket.key, &copy);
        else vorn_hash_index_update(chosen.arr, bucket.h, &copy);
    }
    return chosen;
}

int descriptor_of(kiv_stream* stream) {   // -1: it has none
    vorn_hold_for_call(&stream->res->gc); // the cast may run script code, which must not close it
    union {
        void* room;
        int descriptor;
    } result{};
    return _kiv_stream_cast(stream, CAST_AS_SELECT_FD | CAST_INTERNAL, &result.room, true) == SUCCESS
               ? result.descriptor
               : -1;
}

// One of the three arguments.
struct watch_list {
    vval* variable; // null: it wasn't an array
    vval streams;   // a copy, since a cast may run script code that changes the variable
    fd_set descriptors;
};

// Gives the highest descriptor, or -1.
int kiv_stream_array_to_fd_set(watch_list* list) {
    int highest = -1;
    for (vorn_hash_bucket& bucket : vorn_each(list->streams.arr)) {
        kiv_stream* stream = stream_in(&bucket.val);
        const int descriptor = stream ? descriptor_of(stream) : -1;
        if (descriptor >= 0 && descriptor < FD_SETSIZE) FD_SET(descriptor, &list->descriptors);
        highest = std::max(highest, descriptor);
    }
    return highest;
}

void kiv_stream_array_from_fd_set(watch_list* list) {
    const vval ready = streams_where(&list->streams, [=](kiv_stream* stream) {
        const int descriptor = descriptor_of(stream);
        return descriptor >= 0 && descriptor < FD_SETSIZE && FD_ISSET(descriptor, &list->descriptors);
    });
    vval_replace(list->variable, &ready);
}

// Streams with unread bytes are ready whatever their descriptors say. If there are any, they alone are the answer.
uint32_t answer_from_buffers(watch_list (&lists)[3]) {
    if (!lists[0].variable) return 0;
    vval ready = streams_where(&lists[0].streams, kiv_stream_buffered);
    const uint32_t count = vorn_hash_num_elements(ready.arr);
    if (!count) {
        vval_release(&ready);
        return 0;
    }
    for (watch_list& list : lists) {
        if (!list.variable) continue;
        if (&list != lists) array_init(&ready);
        vval_replace(list.variable, &ready);
    }
    return count;
}

void select_among(watch_list (&lists)[3], std::optional<int64_t> seconds, int64_t microseconds, vval* return_value) {
    int highest = -1;
    for (watch_list& list : lists)
        if (list.variable) highest = std::max(highest, kiv_stream_array_to_fd_set(&list));
    if (highest < 0) return kiv_warn("No stream arrays were passed");
    if (highest >= FD_SETSIZE) _kiv_emit_fd_setsize_warning(std::exchange(highest, FD_SETSIZE - 1));

    timeval wait{0, microseconds % 1000000};
    if (seconds) {
        if (*seconds < 0) return kiv_warn("The seconds parameter must be greater than 0");
        if (microseconds < 0) return kiv_warn("The microseconds parameter must be greater than 0");
        if (__builtin_add_overflow(*seconds, microseconds / 1000000, &wait.tv_sec)) wait.tv_sec = INT64_MAX;
    }
    if (const uint32_t count = answer_from_buffers(lists)) return return_value->set_long(count);

    // Only a signal that the script handles ends the waiting: a server that is to end finishes the page first. The
    // system has left in `wait` how much of the time remains.
    const uint32_t signals_before = vorn_script_signals;
    int count;
    do {
        count = select(highest + 1, &lists[0].descriptors, &lists[1].descriptors, &lists[2].descriptors,
                       seconds ? &wait : nullptr);
    } while (count < 0 && errno == EINTR && vorn_script_signals == signals_before);
    if (count < 0) return kiv_warn("unable to select [%d]: %s (max_fd=%d)", errno, std::strerror(errno), highest);
    for (watch_list& list : lists)
        if (list.variable) kiv_stream_array_from_fd_set(&list);
    return_value->set_long(count);
}

void fn_select(vorn_execute_data* frame, vval* return_value) {
    watch_list lists[3] = {};
    std::optional<int64_t> seconds;
    int64_t microseconds = 0;
    if (!read_args(frame, or_null(writable(lists[0].variable)), or_null(writable(lists[1].variable)),
                   or_null(writable(lists[2].variable)), seconds, OPTIONAL, microseconds))
        return;
    for (watch_list& list : lists)
        if (list.variable) list.streams = streams_where(list.variable, [](kiv_stream*) { return true; });
    return_value->set_false();
    select_among(lists, seconds, microseconds, return_value);
    for (watch_list& list : lists) vval_release(&list.streams);
}

} // namespace

extern const vorn_function_entry kiv_functions_select[] = {
    function<"stream_select(&$read_streams, &$write_streams, &$except_streams, $tv_sec, $tv_usec=)">(fn_select),
    function_table_end,
};
