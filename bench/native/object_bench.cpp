// Objects without a script around them: creation, properties with and without a warm cache, magic methods.
#include <benchmark/benchmark.h>

#include "tests/native/objects/class_builder.h"

namespace {

vorn_class_entry* point() {
    static vorn_class_entry* const ce = test_class("Point").has("x", 1).has("y", 2).has("name", {}).ce;
    return ce;
}

struct property {
    vval name{};
    void* cache[2]{};
    explicit property(std::string_view text) { name.set_interned(vorn_intern(text, false)); }
};

void create_object(benchmark::State& state) {
    vorn_class_entry* ce = point();
    for (auto _ : state) {
        vval object;
        object_init_ex(&object, ce);
        vval_release(&object);
    }
}
BENCHMARK(create_object);

template <bool Cached, bool Dynamic> void read_property(benchmark::State& state) {
    test_object object(point());
    property p(Dynamic ? "dynamic" : "y");
    vval value = test_value(5), scratch;
    if (Dynamic) vorn_std_write_property(&object, &p.name, &value, nullptr);
    void** cache = Cached ? p.cache : nullptr;
    for (auto _ : state) benchmark::DoNotOptimize(vorn_std_read_property(&object, &p.name, FETCH_R, cache, &scratch));
}
BENCHMARK(read_property<true, false>)->Name("read_declared/cached");
BENCHMARK(read_property<false, false>)->Name("read_declared/looked_up");
BENCHMARK(read_property<true, true>)->Name("read_dynamic/cached");
BENCHMARK(read_property<false, true>)->Name("read_dynamic/looked_up");

void write_property(benchmark::State& state) {
    test_object object(point());
    property p("y");
    vval value = test_value(5);
    for (auto _ : state) vorn_std_write_property(&object, &p.name, &value, p.cache);
}
BENCHMARK(write_property)->Name("write_declared/cached");

void magic_get(benchmark::State& state) {
    test_object object(test_class("Lazy").does("__get", [](vorn_execute_data*, vval* result) { result->set_long(1); }));
    property p("y");
    vval scratch;
    for (auto _ : state) benchmark::DoNotOptimize(vorn_std_read_property(&object, &p.name, FETCH_R, p.cache, &scratch));
}
BENCHMARK(magic_get);

void find_method(benchmark::State& state) {
    test_class ce("Service");
    ce.does("run", [](vorn_execute_data*, vval*) {});
    test_object object(ce);
    vval name = test_value("run");
    for (auto _ : state) benchmark::DoNotOptimize(vorn_std_get_method(&object.obj, name.str, &name));
}
BENCHMARK(find_method);

} // namespace
