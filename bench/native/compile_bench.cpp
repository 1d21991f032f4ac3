// Scanning and compiling generated scripts of growing length, beside Python's compiler on a module of the same shape.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "Vorn/compiler/vorn_language_scanner.h"

namespace {

// Classes until the text has the length; ~ stands for a number.
std::string generate(size_t length, std::string text, std::string_view unit) {
    // The length is checked only between whole units, so the text always ends with a complete
    // class and may run past the length by up to one class. All marks in one copy get the same
    // number, which gives Shape0, Shape1 and so on without a name declared twice.
    for (int i = 0; text.size() < length; ++i)
        for (char c : unit) c == '~' ? text += std::to_string(i) : text += c;
    return text;
}

// The opening tag is there for the scanner, which measure starts in its initial state; compile_all
// cuts it off again.
std::string script(size_t length) {
    return generate(length, "<?kiv\n", R"(
class Shape~ extends Base {
    const SIDES = ~;
    private $name = 'shape ~', $points = [1, 2.5, 'x' => null];

    /** The sum of what is not too big. */
    public function area(array $sizes, ?int $scale = null): float {
        $sum = 0;
        foreach ($sizes as $index => $size) {
            if ($size > 10 && $index % 2 == 0) {
                $sum += $size * ($scale ?? 1) ** 2; // to cents
            } elseif ($size === null) {
                continue;
            } else {
                $sum -= $size / 3;
            }
        }
        return round($sum, 2);
    }

    function describe() {
        return "{$this->name} has {$this->points[0]} points and " . self::SIDES . ' sides';
    }
}
)");
}

// Mirrors the class in script member by member, so both compilers get comparable work. The class
// name inside describe carries the number too, since Python has to name the class to reach SIDES
// here.
std::string module(size_t length) {
    return generate(length, "", R"(
class Shape~(Base):
    SIDES = ~
    name = 'shape ~'
    points = {0: 1, 1: 2.5, 'x': None}

    def area(self, sizes: list, scale: int = None) -> float:
        """The sum of what is not too big."""
        sum = 0
        for index, size in enumerate(sizes):
            if size > 10 and index % 2 == 0:
                sum += size * (scale or 1) ** 2 # to cents
            elif size is None:
                continue
            else:
                sum -= size / 3
        return round(sum, 2)

    def describe(self):
        return f"{self.name} has {self.points[0]} points and " + str(Shape~.SIDES) + ' sides'
)");
}

// Runs work once per iteration over the same source, with the scanner set back to its beginning
// each time. The work is a plain function pointer, so the lambdas passed in can't capture anything
// and reach their input through the scanner's globals.
void measure(benchmark::State& state, void (*work)()) {
    vval source;
    source.set_new_string(vorn_string_init(script(state.range(0))));
    // Read after the source is made, so the source itself doesn't count as kept.
    size_t before = vorn_memory_usage(false);
    for (auto _ : state) {
        // The scanner's state is global, so it is saved before the source is put in and restored
        // after the work.
        vorn_lex_state outer;
        vorn_save_lexical_state(&outer);
        vorn_prepare_string_for_scanning(&source, "generated");
        language_scanner_globals.yy_state = VORN_SCAN_INITIAL;
        work();
        vorn_restore_lexical_state(&outer);
    }
    // Uses the real length of the source, not the requested one, which the last class may exceed.
    state.SetBytesProcessed(state.iterations() * source.str->len);
    // The sum over all iterations, not an average: work that gives back everything leaves 0.
    state.counters["kept"] = vorn_memory_usage(false) - before;
    vval_release(&source);
}

void compile_scan(benchmark::State& state) {
    measure(state, [] {
        // The scan ends when lex_scan returns 0. Each token's value is released at once, so
        // strings made by the scanner don't pile up.
        vval value;
        while (lex_scan(&value, nullptr)) vval_release(&value);
    });
}
// Gives three lengths, 100,000, 1,000,000 and 10,000,000, which shows whether the time grows in
// step with the text.
BENCHMARK(compile_scan)->RangeMultiplier(10)->Range(100'000, 10'000'000)->Unit(benchmark::kMillisecond);

void compile_parse(benchmark::State& state) {
    measure(state, [] {
        // The parser leaves its tree in compiler_globals.ast. The tree is destroyed before the
        // arena, because the nodes must still be readable while it is walked.
        compiler_globals.ast_arena = vorn_arena_create(32768);
        if (vornparse() != 0) std::abort();
        vorn_ast_destroy(compiler_globals.ast);
        vorn_arena_destroy(compiler_globals.ast_arena);
    });
}
BENCHMARK(compile_parse)->RangeMultiplier(10)->Range(100'000, 10'000'000)->Unit(benchmark::kMillisecond);

// The whole way to instructions. What the code declares is dropped again.
void compile_all(benchmark::State& state) {
    vval source;
    // The tag's five characters go, the line break after them stays.
    source.set_new_string(vorn_string_init(script(state.range(0)).substr(5))); // code without the tag
    vorn_array* classes = compiler_globals.class_table;
    // Each run declares the same class names again. Cutting the table back to this count after
    // every run keeps the next one from meeting its own classes.
    uint32_t known = classes->used;
    for (auto _ : state) {
        vorn_op_array* code = vorn_compile_string(&source, "generated");
        if (!code) std::abort();
        // This frees what the op array holds; the struct itself is a separate block and goes with
        // _efree.
        destroy_op_array(code);
        _efree(code);
        vorn_hash_discard(classes, known);
    }
    state.SetBytesProcessed(state.iterations() * source.str->len);
    vval_release(&source);
}
BENCHMARK(compile_all)->RangeMultiplier(10)->Range(100'000, 10'000'000)->Unit(benchmark::kMillisecond);

void compile_python(benchmark::State& state) {
    // The process id in the name keeps two runs at the same time out of each other's folder.
    auto folder = std::filesystem::temp_directory_path() / ("kiv_bench_" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    auto file = folder / "generated.py";
    // With -f the file is compiled even if an up-to-date result from an earlier iteration exists.
    std::string text = module(state.range(0)), command = "python3 -m compileall -f -q " + file.string();
    // The stream is a temporary, so it is flushed and closed at the end of this statement, before
    // python3 opens the file.
    std::ofstream(file) << text;
    for (auto _ : state)
        if (std::system(command.c_str()) != 0) {
            state.SkipWithError("needs python3");
            break;
        }
    state.SetBytesProcessed(state.iterations() * text.size());
    std::filesystem::remove_all(folder);
}
// The work happens in a child process, so wall time is what counts here, and it includes the start
// of the interpreter.
BENCHMARK(compile_python)->Arg(10'000'000)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
