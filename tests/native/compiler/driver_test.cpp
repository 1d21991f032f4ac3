// Files and strings through the compile driver, in whatever encoding.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "Vorn/runtime/vorn.h"
#include "Vorn/vm/vorn_globals.h"
#include "source.h"
#include "tests/native/engine.h"

using namespace std::string_literals;

namespace {

// Null is returned when the code doesn't compile, otherwise the caller has to release the result.
// Either way the source string must read as before.
vorn_op_array* compile(std::string_view code) {
    vval source;
    source.set_string(vorn_string_init_fast(code));
    vorn_op_array* op_array = compile_string(&source, "description");
    EXPECT_EQ(vorn_view(source.str), code);
    vval_release(&source);
    return op_array;
}

void release(vorn_op_array* op_array) {
    // This frees what the op array holds, and the next call frees the struct itself.
    destroy_op_array(op_array);
    _efree(op_array);
}

struct temporary_file {
    std::string name = std::filesystem::temp_directory_path() / "kiv-XXXXXX";
    explicit temporary_file(std::string_view text) {
        // mkstemp creates the file and writes the chosen name over the X's, so it needs the
        // string's own buffer.
        close(mkstemp(name.data()));
        std::ofstream(name, std::ios::binary) << text;
    }
    ~temporary_file() { std::filesystem::remove(name); }
};

vorn_file_handle by_name(const temporary_file& file) {
    vorn_file_handle handle{};
    // The handle only points at the name, so the file object must outlive it.
    handle.filename = file.name.c_str();
    return handle;
}

// Tokens of a file as it is scanned, and the offset behind them.
std::string scan_file(vorn_file_handle* handle) {
    // Scanning replaces the scanner's state, so the outer one is saved here and restored before
    // the handle is destroyed.
    vorn_lex_state outer;
    vorn_save_lexical_state(&outer);
    std::string result;
    if (open_file_for_scanning(handle) == SUCCESS) {
        // The arena is also kept in a local variable, so that the one destroyed below is the one
        // made here.
        vorn_arena* arena = compiler_globals.ast_arena = vorn_arena_create(1000);
        vval value;
        vorn_ast* leaf;
        while (int token = lex_scan(&value, &leaf)) {
            // Scanning stops right behind this token, and the offset reported is where the data
            // after it would begin.
            if (token == T_HALT_COMPILER) break;
            result += std::to_string(compiler_globals.vorn_lineno) + ":";
            // A token with a string value shows that string, and any other its code as a
            // character, such as the semicolon.
            result += value.is_string() ? std::string(vorn_view(value.str)) : std::string(1, char(token));
            result += " ";
            vval_release(&value);
        }
        result += "@" + std::to_string(vorn_get_scanned_file_offset());
        vorn_arena_destroy(arena);
    }
    vorn_restore_lexical_state(&outer);
    vorn_destroy_file_handle(handle);
    return result;
}

std::string scan_file(std::string_view text) {
    temporary_file file(text);
    vorn_file_handle handle = by_name(file);
    return scan_file(&handle);
}

} // namespace

TEST(CompileDriver, Strings) {
    EXPECT_EQ(compile(""), nullptr);
    EXPECT_EQ(take_exception(), "");

    vorn_op_array* op_array = compile("1;\n2;\n");
    ASSERT_TRUE(op_array);
    EXPECT_EQ(op_array->type, VORN_EVAL_CODE);
    EXPECT_EQ(vorn_view(op_array->filename), "description");
    EXPECT_EQ(op_array->line_start, 1u);
    EXPECT_EQ(op_array->line_end, 3u);
    release(op_array);

    size_t before = vorn_memory_usage(false);
    EXPECT_EQ(compile("$a = ["s + std::string(100000, ' ') + "\n'b' 1"), nullptr);
    EXPECT_EQ(take_exception(), "syntax error, unexpected '1' (T_LNUMBER), expecting ']' in line 2");
    // The source is over 100,000 bytes, so a limit of 1000 shows that neither it nor a copy is
    // left behind after the error. The exception was taken before, as it needs memory too.
    EXPECT_LT(vorn_memory_usage(false), before + 1000);
    EXPECT_FALSE(compiler_globals.in_compilation);
    EXPECT_EQ(compiler_globals.active_op_array, nullptr);
}

TEST(CompileDriver, CompilesWithinACompile) {
    // The source has a heredoc, a variable in quotes and a doc comment, so the scanner is
    // interrupted in several of its states.
    const char source[] = "<<<A\n a {$b[1]}\n c\n A;\n/** d */ function e() { \"$f[0]\"; }";
    std::string expected = tree_of(source);
    language_scanner_globals.on_event = [](int, int, int, void*) {
        // The hook is taken out during the inner compile, whose own events would otherwise start
        // another one without end. Then it is put back for the next event of the outer compile.
        auto hook = std::exchange(language_scanner_globals.on_event, nullptr);
        release(compile("{ \"$x[1]\"; <<<X\n  $y\n  X; } /** x */"));
        language_scanner_globals.on_event = hook;
    };
    std::string tree = tree_of(source);
    language_scanner_globals.on_event = nullptr;
    EXPECT_EQ(tree, expected);
}

TEST(CompileDriver, Files) {
    temporary_file file("a<?kiv 1;");
    vval name;
    name.set_new_string(vorn_string_init(std::string_view(file.name)));
    vorn_op_array* op_array = compile_filename(INCLUDE_INCLUDE, &name);
    ASSERT_TRUE(op_array);
    EXPECT_EQ(op_array->type, VORN_USER_FUNCTION);
    EXPECT_EQ(vorn_view(op_array->filename), file.name);
    EXPECT_TRUE(vorn_hash_exists(&executor_globals.included_files, name.str));
    // The file must not stay on the list of open files once it is compiled.
    EXPECT_EQ(vorn_llist_count(&compiler_globals.open_files), 0u);
    release(op_array);
    vval_release(&name);
}

TEST(CompileDriver, LinesAndOffsetsAllowForTheFirstLine) {
    temporary_file file("#!/bin/kiv\n<?kiv __halt_compiler");
    vorn_file_handle handle = by_name(file);
    handle.type = VORN_HANDLE_FP;
    handle.handle.fp = std::fopen(handle.filename, "r");
    char line[100];
    ASSERT_TRUE(std::fgets(line, sizeof line, handle.handle.fp));
    compiler_globals.start_lineno = 2;
    // The offset still counts from the start of the file: 11 bytes for the first line, 6 up to the
    // keyword and 15 for the keyword.
    EXPECT_EQ(scan_file(&handle), "@32");
    EXPECT_EQ(scan_file("a\n<?kiv b;"), "2:a\n 2:b 2:; @10");
}

namespace {

// UTF-16 and Latin-1 to and from UTF-8, as far as U+07FF.
const char *const utf16le = "UTF-16LE", *const utf16be = "UTF-16BE", *const utf8 = "UTF-8", *const latin1 = "latin1";
const vorn_encoding* internal;

const vorn_encoding* fetch(const char* name) {
    // An encoding is nothing but one of these pointers, and the code below compares addresses. So
    // the known pointer must be returned, not the argument with the same text.
    for (const char* known : {utf16le, utf16be, utf8, latin1})
        if (name == std::string_view(known)) return known;
    return "other";
}

// Each character is first decoded into c and then written for the target. From UTF-8, C3 A9 gives
// 3 << 6 | 0x29 = E9. Written as UTF-8, E9 gives C0 | 3 and 80 | 0x29, which is C3 A9 again.
size_t convert(unsigned char** out, size_t* out_length, const unsigned char* bytes, size_t length,
               const vorn_encoding* to, const vorn_encoding* from) {
    std::string result;
    for (size_t i = 0; i < length; ++i) {
        int c = bytes[i];
        if (from == utf16le || from == utf16be) {
            // An odd byte at the end has no partner and becomes a question mark.
            int next = ++i < length ? bytes[i] : -1;
            c = next < 0 ? '?' : from == utf16le ? c | next << 8 : c << 8 | next;
        } else if (from == utf8 && c >= 0xC0) {
            c = (c & 0x1F) << 6 | (++i < length ? bytes[i] & 0x3F : 0);
        }
        if (to == latin1 || c < 0x80) result += char(c);
        else (result += char(0xC0 | c >> 6)) += char(0x80 | (c & 0x3F));
    }
    *out = static_cast<unsigned char*>(_emalloc(result.size() + 1));
    std::memcpy(*out, result.data(), result.size());
    return *out_length = result.size();
}

struct ScriptEncoding : testing::Test {
    void SetUp() override {
        // Only UTF-8 and Latin-1 count as readable by the scanner, so UTF-16 scripts must be
        // converted first. Parsing a list always fails, and tests that need one set it in
        // compiler_globals directly.
        static const vorn_multibyte_provider provider = {
            .name = "test",
            .fetch_encoding = fetch,
            .encoding_name = [](const vorn_encoding* e) { return static_cast<const char*>(e); },
            .check_lexer_compatibility = [](const vorn_encoding* e) { return int(e == utf8 || e == latin1); },
            .convert = convert,
            .parse_list = [](const char*, size_t, const vorn_encoding***, size_t*, bool) { return FAILURE; },
            .get_internal = [] { return internal; },
        };
        internal = utf8;
        vorn_multibyte_set_functions(&provider);
        compiler_globals.multibyte = compiler_globals.detect_unicode = true;
    }
    void TearDown() override {
        vorn_multibyte_restore_functions();
        compiler_globals.multibyte = false;
        // The lists are local arrays of the tests, so this pointer must not outlast them.
        compiler_globals.script_encoding_list = nullptr;
    }

    static std::string wide(std::string_view latin, bool little = true) {
        std::string result;
        // Each Latin-1 byte gets a zero byte as its other half: "a" becomes 61 00, or 00 61 if
        // little is false.
        for (char c : latin) (result += little ? c : '\0') += little ? '\0' : c;
        return result;
    }
};

} // namespace

TEST_F(ScriptEncoding, ByteOrderMarksAreSkipped) {
    EXPECT_EQ(scan_file("\xEF\xBB\xBF<?kiv a;"), "1:a 1:; @11");
    // The mark takes 2 bytes and the ten characters 20, so the offset is 22.
    EXPECT_EQ(scan_file("\xFF\xFE" + wide("<?kiv '\xE9';")), "1:\xC3\xA9 1:; @22");
    compiler_globals.multibyte = false;
    // With multibyte support off, the mark is ordinary text in front of the script and comes out
    // as a token.
    EXPECT_EQ(scan_file("\xEF\xBB\xBF<?kiv a;"), "1:\xEF\xBB\xBF 1:a 1:; @11");
}

TEST_F(ScriptEncoding, WideTextIsFoundByItsZeroBytes) {
    EXPECT_EQ(scan_file(wide("<?kiv a;")), "1:a 1:; @16");
    EXPECT_EQ(scan_file(wide("<?kiv a;", false)), "1:a 1:; @16");
    // Zero bytes behind the script are data.
    EXPECT_EQ(scan_file("<?kiv a; __halt_compiler ( ) ;\0\0a"s), "1:a 1:; @24");
}

TEST_F(ScriptEncoding, OffsetsCountInTheFile) {
    // Up to the end of the keyword there are 24 characters, so 2 + 48 = 50 bytes in the file. The
    // converted text has another length, since each accented letter takes two bytes in UTF-8.
    EXPECT_EQ(scan_file("\xFF\xFE" + wide("<?kiv \xE9\xE9 __halt_compiler(); \xE9")), "1:\xC3\xA9\xC3\xA9 @50");
}

TEST_F(ScriptEncoding, StringsBecomeTheInternalEncoding) {
    internal = latin1; // readable, as the script's is: so the whole script is converted
    const vorn_encoding* list[] = {utf8};
    compiler_globals.script_encoding_list = list;
    compiler_globals.script_encoding_list_size = 1;
    // The letter has shrunk to one byte, but the offset of 11 still counts the two that it takes
    // in the file.
    EXPECT_EQ(scan_file("<?kiv '\xC3\xA9';"), "1:\xE9 1:; @11");
    internal = utf16le; // not readable: the strings are
    // The convert function above writes ASCII as single bytes for this target too, so the string
    // looks unchanged.
    EXPECT_EQ(scan_file("<?kiv 'a';"), "1:a 1:; @10");
}

TEST_F(ScriptEncoding, DeclarationsConvertWhatFollows) {
    const vorn_encoding* list[] = {utf8};
    compiler_globals.script_encoding_list = list;
    compiler_globals.script_encoding_list_size = 1;
    // The list says UTF-8, but after the declaration the script is read as Latin-1. The single
    // byte E9 therefore arrives as C3 A9 in the internal encoding.
    EXPECT_EQ(tree_of("declare(encoding='latin1'); '\xE9';"), "(DECLARE (CONST_LIST (CONST_ELEMENT 'encoding' 'latin1' "
                                                              "-)) -) '\xC3\xA9'");
}
