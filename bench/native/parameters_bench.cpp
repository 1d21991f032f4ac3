// Reading the arguments of a native function: the cells themselves, by type, by letters.
#include <benchmark/benchmark.h>

#include "tests/native/runtime/native_call.h"

namespace {

// int f(string $text, int $start [, int $length])

void by_hand(vorn_execute_data* frame, vval* result) {
    uint32_t count = frame->num_args();
    if (count < 2 || count > 3) return vorn_wrong_parameters_count_error(2, 3);
    vval *text = frame->arg(1), *start = frame->arg(2);
    int64_t length = INT64_MAX;
    if (!text->is_string() || !start->is_long()) return vorn_wrong_parameter_type_error(1, EXPECTED_STRING, text);
    if (count > 2) {
        if (!frame->arg(3)->is_long()) return vorn_wrong_parameter_type_error(3, EXPECTED_LONG, frame->arg(3));
        length = frame->arg(3)->num;
    }
    result->set_long(static_cast<int64_t>(text->str->len) - start->num + length);
}

void by_type(vorn_execute_data* frame, vval* result) {
    vorn_string* text;
    int64_t start, length = INT64_MAX;
    if (!read_args(frame, text, start, OPTIONAL, length)) return;
    result->set_long(static_cast<int64_t>(text->len) - start + length);
}

void by_letters(vorn_execute_data* frame, vval* result) {
    vorn_string* text;
    int64_t start, length = INT64_MAX;
    if (vorn_parse_parameters(frame->num_args(), "Sl|l", &text, &start, &length) != SUCCESS) return;
    result->set_long(static_cast<int64_t>(text->len) - start + length);
}

void read_parameters(benchmark::State& state, vorn_native_handler handler) {
    native_call call(handler);
    vorn_execute_data* frame = vm_push_frame(0, &call.function, 3, nullptr);
    frame->arg(1)->set_interned(vorn_known(VORN_STR_FUNCTION));
    frame->arg(2)->set_long(1);
    frame->arg(3)->set_long(2);
    vorn_execute_data* outer = std::exchange(executor_globals.current_execute_data, frame);
    for (auto _ : state) {
        benchmark::DoNotOptimize(handler);
        handler(frame, &call.result);
    }
    executor_globals.current_execute_data = outer;
    vm_pop_frame(frame);
}
BENCHMARK_CAPTURE(read_parameters, by_hand, by_hand);
BENCHMARK_CAPTURE(read_parameters, by_type, by_type);
BENCHMARK_CAPTURE(read_parameters, by_letters, by_letters);

} // namespace
