// The printers of the information page, as HTML and as text.
#include "ext/standard/script/info.h"

#include <gmock/gmock.h>

#include "host.h"

namespace {

struct information_test : host_test {
    // What a function prints, without response headers.
    template <class Print> std::string printed(bool as_text, Print print) {
        zovu_module_record.info_as_text = as_text;
        // With the headers marked as sent, the first flush doesn't put them into the text.
        zovu_globals.headers_sent = true;
        // Pushes out what an earlier print left in the buffers, so that clearing sent removes that
        // too. The flush after print then brings out its output alone.
        kiv_output_flush_all();
        sent.clear();
        print();
        kiv_output_flush_all();
        return sent;
    }
};

TEST_F(information_test, rows_and_headers) {
    // An empty or null cell becomes "no value" in HTML but nothing in text, hence the two blanks
    // in "a =>  <b>". Rows escape their cells for HTML, whereas headers print "A & B" as it
    // stands. In text, a header across columns is centred with blanks on both sides. The line
    // break that ends each output is added in the loop.
    struct {
        void (*print)();
        const char *html, *text;
    } cases[] = {
        {[] { kiv_info_print_table_row(2, "a", "b"); }, R"(<tr><td class="e">a </td><td class="v">b </td></tr>)",
         "a => b"},
        {[] { kiv_info_print_table_row(3, "a", "", "<b>"); },
         R"(<tr><td class="e">a </td><td class="v"><i>no value</i> </td><td class="v">&lt;b&gt; </td></tr>)",
         "a =>  <b>"},
        {[] { kiv_info_print_table_row_ex(2, "h", nullptr, "'"); },
         R"(<tr><td class="e"><i>no value</i> </td><td class="h">&#039; </td></tr>)", " '"},
        {[] { kiv_info_print_table_header(3, "A & B", nullptr, "C"); },
         R"(<tr class="h"><th>A & B</th><th> </th><th>C</th></tr>)", "A & B =>   => C"},
        {[] { kiv_info_print_table_colspan_header(2, "KIV Authors"); },
         R"(<tr class="h"><th colspan="2">KIV Authors</th></tr>)",
         "                               KIV Authors                               "},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(printed(false, c.print), std::string(c.html) + "\n");
        EXPECT_EQ(printed(true, c.print), std::string(c.text) + "\n");
    }
}

TEST_F(information_test, sections_of_modules) {
    // Static, so that the lambdas can use the entries without a capture. The first has neither a
    // version nor a function of its own and gets a single row; the version alone is enough to give
    // the second a section with a heading and a table.
    static vorn_module_entry silent{.name = "Two Words"};
    static vorn_module_entry talking{.name = "Two Words", .version = "1.2", .module_number = 9999};
    auto print_silent = [] { kiv_info_print_module(&silent); };
    auto print_talking = [] { kiv_info_print_module(&talking); };
    EXPECT_EQ(printed(false, print_silent), "<tr><td class=\"v\">Two Words</td></tr>\n");
    EXPECT_EQ(printed(true, print_silent), "Two Words\n");
    // The anchor is the name in lower case with a plus for the blank, so links to a module have to
    // be built in the same way.
    EXPECT_EQ(printed(false, print_talking), "<h2><a name=\"module_two+words\">Two Words</a></h2>\n<table>\n"
                                             "<tr><td class=\"e\">Version </td><td class=\"v\">1.2 </td></tr>\n"
                                             "</table>\n");
    EXPECT_EQ(printed(true, print_talking), "\nTwo Words\n\nVersion => 1.2\n");
}

TEST_F(information_test, page_as_text) {
    // In text form the credits flag alone brings nothing but the title.
    EXPECT_EQ(printed(true, [] { kiv_print_info(INFO_CREDITS); }), "kivinfo()\n");
    // All bits of -1 are set, which asks for every section at once.
    std::string page = printed(true, [] { kiv_print_info(-1); });
    EXPECT_THAT(page, testing::StartsWith("kivinfo()\n\nKIV Version => 7.3.27\n\nSystem => Linux "));
    EXPECT_THAT(page, testing::HasSubstr("\nVariable => Value\n"));
    // No HTML may slip into the text form. The word boundary keeps the short names from matching
    // longer words: "<i" counts only where the name ends there.
    EXPECT_THAT(page, testing::Not(testing::ContainsRegex("</?(td|table|p|br|h2|i)\\b")));
    EXPECT_THAT(printed(true, [] { kiv_print_credits(1 | 32); }),
                testing::Eq("KIV Credits\n\nKIV Group\nThe Kiv developers\n"));
}

} // namespace
