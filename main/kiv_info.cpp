#include "kiv_info.h"

#include <cstdarg>
#include <cstring>

#include "Vorn/runtime/vorn_highlight.h"
#include "kiv.h"
#include "kiv_from_above.h"
#include "kiv_output.h"
#include "zovu.h"

using std::string_view;

namespace kiv_info {

bool is_text() { return zovu_module_record.info_as_text; }
void print(string_view text) { kiv_output_write(text.data(), text.size()); }
void print_either(string_view html, string_view text) { print(is_text() ? text : html); }

void print_value(string_view value) {
    if (is_text()) return print(value);
    vorn_string* escaped = kiv_escape_html_entities(value.data(), value.size(), 0, ENT_QUOTES, "utf-8");
    print(vorn_view(escaped));
    vorn_string_release(escaped);
}

} // namespace kiv_info

using namespace kiv_info;

static void print_row(int num_cols, const char* value_class, va_list cells) {
    print_either("<tr>", "");
    for (int i = 0; i < num_cols; ++i) {
        const char* cell = va_arg(cells, const char*);
        const bool is_empty = !cell || !*cell;
        if (!is_text()) kiv_printf("<td class=\"%s\">", i ? value_class : "e");
        if (is_empty) print_either("<i>no value</i>", " ");
        else print_value(cell);
        print_either(" </td>", !is_empty && i < num_cols - 1 ? " => " : "");
    }
    print_either("</tr>\n", "\n");
}

void kiv_info_print_table_start() { print_either("<table>\n", "\n"); }
void kiv_info_print_table_end() { print_either("</table>\n", ""); }

void kiv_info_print_box_start(int flag) {
    kiv_info_print_table_start();
    if (flag) print_either("<tr class=\"h\"><td>\n", "");
    else print_either("<tr class=\"v\"><td>\n", "\n");
}

void kiv_info_print_box_end() {
    print_either("</td></tr>\n", "");
    kiv_info_print_table_end();
}

void kiv_info_print_hr() {
    print_either("<hr />\n", "\n\n _______________________________________________________________________\n\n");
}

void kiv_info_print_table_colspan_header(int num_cols, const char* header) {
    if (!is_text()) {
        kiv_printf("<tr class=\"h\"><th colspan=\"%d\">%s</th></tr>\n", num_cols, header);
        return;
    }
    int width = (74 - static_cast<int>(std::strlen(header))) / 2;
    kiv_printf("%*s%s%*s\n", width, " ", header, width, " ");
}

void kiv_info_print_table_header(int num_cols, ...) {
    va_list cells;
    va_start(cells, num_cols);
    print_either("<tr class=\"h\">", "");
    for (int i = 0; i < num_cols; ++i) {
        const char* cell = va_arg(cells, const char*);
        print_either("<th>", i ? " => " : "");
        print(cell && *cell ? cell : " ");
        print_either("</th>", "");
    }
    print_either("</tr>\n", "\n");
    va_end(cells);
}

void kiv_info_print_table_row(int num_cols, ...) {
    va_list cells;
    va_start(cells, num_cols);
    print_row(num_cols, "v", cells);
    va_end(cells);
}

void kiv_info_print_table_row_ex(int num_cols, const char* value_class, ...) {
    va_list cells;
    va_start(cells, value_class);
    print_row(num_cols, value_class, cells);
    va_end(cells);
}

void kiv_html_puts(const char* text, size_t length) { vorn_html_puts(text, length); }
