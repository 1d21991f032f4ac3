#include "Vorn/runtime/vorn_highlight.h"

#include <gtest/gtest.h>

#include <utility>

#include "Vorn/compiler/vorn_language_scanner.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

namespace {

std::string highlighted(std::string_view source) {
    vorn_highlight_colors colors = {"H", "C", "D", "S", "K"};
    vval text;
    text.set_string(vorn_string_init(source));
    engine_output.clear();
    EXPECT_EQ(highlight_string(&text, &colors, "test"), SUCCESS);
    vval_release(&text);
    EXPECT_EQ(executor_globals.exception, nullptr);
    // Short for reading: <C> begins a colour, </> ends it.
    std::string page = std::exchange(engine_output, {});
    for (size_t at; (at = page.find("span style=\"color: ")) != std::string::npos;)
        page.erase(page.erase(at, 19).find('"', at), 1);
    for (size_t at; (at = page.find("/span")) != std::string::npos;) page.erase(at + 1, 4);
    return page;
}

std::string stripped(std::string_view source) {
    vval text;
    text.set_string(vorn_string_init(source));
    vorn_lex_state outer;
    vorn_save_lexical_state(&outer);
    EXPECT_EQ(vorn_prepare_string_for_scanning(&text, "test"), SUCCESS);
    language_scanner_globals.yy_state = VORN_SCAN_INITIAL;
    engine_output.clear();
    vorn_strip();
    vorn_restore_lexical_state(&outer);
    vval_release(&text);
    EXPECT_EQ(executor_globals.exception, nullptr);
    return std::exchange(engine_output, {});
}

} // namespace

TEST(Highlighting, ColoursChangeWithTheKindOfToken) {
    const std::pair<const char*, const char*> cases[] = {
        {"<b>a &\tb\n", "&lt;b&gt;a&nbsp;&amp;&nbsp;&nbsp;&nbsp;&nbsp;b<br />"},
        {"a<?kiv echo 1;", "a<D>&lt;?kiv&nbsp;</><K>echo&nbsp;</><D>1</><K>;</>\n"},
        {"<?kiv if (!$a) f('x');",
         "<D>&lt;?kiv&nbsp;</><K>if&nbsp;(!</><D>$a</><K>)&nbsp;</><D>f</><K>(</><S>'x'</><K>);</>\n"},
        {"<?kiv \"a $b\" ?>c", "<D>&lt;?kiv&nbsp;</><S>\"a&nbsp;</><D>$b</><S>\"&nbsp;</><D>?&gt;</>c"},
        {"<?kiv /** d */ __LINE__ #c",
         "<D>&lt;?kiv&nbsp;</><C>/**&nbsp;d&nbsp;*/&nbsp;</><D>__LINE__&nbsp;</><C>#c</>\n"},
        {"<?kiv 08;", "<D>&lt;?kiv&nbsp;</><K>08;</>\n"}, // its error stays hidden
    };
    for (auto& [source, page] : cases)
        EXPECT_EQ(highlighted(source), std::string("<code><H>\n") + page + "</>\n</code>") << source;
}

TEST(Stripping, CommentsAndWhitespace) {
    const std::pair<const char*, const char*> cases[] = {
        {"<p>  a </p>\n<?kiv\n\n  echo   1 ;\n", "<p>  a </p>\n<?kiv\n echo 1 ; "},
        {"<?kiv f(); /* c */ g();", "<?kiv f(); g();"},
        {"<?kiv # c\n// d\necho 1;", "<?kiv echo 1;"},
        {"<?kiv return/**/1+/**/+$a;", "<?kiv return 1+ +$a;"},
        {"<?kiv echo '/* a  b */', \"c  $d  e\";", "<?kiv echo '/* a  b */', \"c  $d  e\";"},
        {"<?kiv $a = <<<A\n  b  c\nA;\n\n$d = 1;", "<?kiv $a = <<<A\n  b  c\nA;\n$d = 1;"},
        {"<?kiv f(<<<A\nb\nA /* c */ , 1);", "<?kiv f(<<<A\nb\nA\n, 1);"},
        {"<?=<<<A\nb\nA?>\nc", "<?=<<<A\nb\nA?>\nc"},
        {"<?kiv __halt_compiler ( ) ;  /* a */  b", "<?kiv __halt_compiler ( ) ;  /* a */  b"},
        {"<?kiv 08 /* c */;", "<?kiv 08 ;"},
    };
    for (auto& [source, text] : cases) EXPECT_EQ(stripped(source), text);
}
