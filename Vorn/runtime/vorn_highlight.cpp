#include "vorn_highlight.h"

#include <string_view>

#include "Vorn/compiler/vorn_language_scanner.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "vorn.h"

namespace {

vorn_language_scanner_globals& scanner = language_scanner_globals;

std::string_view token_text() { return {reinterpret_cast<char*>(scanner.yy_text), scanner.yy_leng}; }

// The token's value isn't needed here. Nor is an error of the scanner, which the callers clear at the end.
int next_token(bool* has_value = nullptr) {
    vval value;
    int token = lex_scan(&value, nullptr);
    if (has_value) *has_value = !value.is_undef();
    vval_release(&value);
    return token;
}

const char* color_of(int token, bool has_value, const vorn_highlight_colors* colors) {
    switch (token) {
    case T_INLINE_HTML: return colors->html;
    case T_COMMENT:
    case T_DOC_COMMENT: return colors->comment;
    case '"':
    case T_ENCAPSED_AND_WHITESPACE:
    case T_CONSTANT_ENCAPSED_STRING: return colors->string;
    case T_OPEN_TAG:
    case T_OPEN_TAG_WITH_ECHO:
    case T_CLOSE_TAG:
    case T_LINE:
    case T_FILE:
    case T_DIR:
    case T_CLASS_C:
    case T_TRAIT_C:
    case T_METHOD_C:
    case T_FUNC_C:
    case T_NS_C: return colors->default_text;
    default: return has_value ? colors->default_text : colors->keyword;
    }
}

std::string_view as_html(char c) { // empty: as it is
    switch (c) {
    case '\t': return "&nbsp;&nbsp;&nbsp;&nbsp;";
    case '\n': return "<br />";
    case ' ': return "&nbsp;";
    case '&': return "&amp;";
    case '<': return "&lt;";
    case '>': return "&gt;";
    default: return {};
    }
}

} // namespace

void vorn_html_putc(char c) {
    std::string_view html = as_html(c);
    vorn_write_text(html.empty() ? std::string_view(&c, 1) : html);
}

void vorn_html_puts(const char* text, size_t length) {
    unsigned char* filtered = nullptr;
    size_t filtered_length;
    if (scanner.output_filter &&
        scanner.output_filter(&filtered, &filtered_length, reinterpret_cast<const unsigned char*>(text), length) !=
            SIZE_MAX) {
        text = reinterpret_cast<char*>(filtered);
        length = filtered_length;
    }
    const char *plain = text, *end = text + length;
    for (const char* p = text; p < end; ++p) {
        std::string_view html = as_html(*p);
        if (html.empty()) continue;
        if (plain < p) vorn_write_text({plain, p});
        vorn_write_text(html);
        plain = p + 1;
    }
    if (plain < end) vorn_write_text({plain, end});
    _efree(filtered);
}

void vorn_highlight(vorn_highlight_colors* colors) {
    const char* current = colors->html;
    vorn_printf("<code>");
    vorn_printf("<span style=\"color: %s\">\n", current);
    bool has_value;
    while (int token = next_token(&has_value)) {
        const char* color = token == T_WHITESPACE ? current : color_of(token, has_value, colors);
        if (color != current) {
            if (current != colors->html) vorn_printf("</span>");
            if (color != colors->html) vorn_printf("<span style=\"color: %s\">", color);
            current = color;
        }
        vorn_html_puts(token_text().data(), token_text().size());
    }
    if (current != colors->html) vorn_printf("</span>\n");
    vorn_printf("</span>\n");
    vorn_printf("</code>");
    vorn_clear_exception();
}

void vorn_strip() {
    char last = '\n';         // byte that was written
    bool blank = false;       // that byte stands for whitespace
    bool after_label = false; // a heredoc ended: its label keeps a line end behind it
    int before_data = 0;      // tokens left until the data behind `__halt_compiler();`
    auto put = [&](std::string_view text, bool is_blank) {
        if (text.empty()) return;
        vorn_write_text(text);
        last = text.back();
        blank = is_blank;
    };
    while (int token = next_token()) {
        bool is_comment = token == T_COMMENT || token == T_DOC_COMMENT;
        if (is_comment || token == T_WHITESPACE) {
            if (after_label) put("\n", true);
            // What stood on both sides of a comment must not grow together.
            else if (!blank && !(is_comment && std::string_view(" \t\r\n").find(last) != std::string_view::npos))
                put(" ", true);
            after_label = false;
            continue;
        }
        put(token_text(), false);
        if (after_label && token != T_CLOSE_TAG) put("\n", true);
        after_label = token == T_END_HEREDOC;
        if (token == T_HALT_COMPILER) before_data = 3;
        else if (before_data && --before_data == 0) {
            vorn_write_text({reinterpret_cast<char*>(scanner.yy_cursor), reinterpret_cast<char*>(scanner.yy_limit)});
            break;
        }
    }
    vorn_clear_exception();
}
