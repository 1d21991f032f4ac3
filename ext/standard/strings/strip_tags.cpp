/*
 * Removes tags from a text in one pass, with a small state machine that writes what it keeps over
 * the same buffer. For each byte, run() calls the handler of the current place, and the handlers
 * move between places as they meet brackets, quotes and marks. When some tags are allowed, the
 * current one is collected in a builder and, at its end, written back if kiv_tag_allowed finds its
 * name in the list. kiv_strip_tags_ex sets this up and carries the place from one piece of a text
 * to the next.
 */
#include "strip_tags.h"

#include <cctype>

#include "Vorn/base/vorn_operators.h"
#include "Vorn/base/vorn_text_builder.h"
#include "Vorn/runtime/vorn_api.h"

namespace {

// TEXT has to be 0, the state of a new text, and COMMENT has to stay last, because
// kiv_strip_tags_ex ignores any state above it.
enum place : uint8_t { TEXT, TAG, INSTRUCTION, DECLARATION, COMMENT }; // what callers keep between pieces of a text

bool is_space(char c) { return std::isspace(static_cast<unsigned char>(c)); }

// Of these fields only the place outlives a piece of the text; quotes, depth, brackets and the
// collected tag begin anew with the next piece.
struct tag_stripper {
    char* text; // read and written: what is written never catches up with what is still looked at
    size_t length;
    const char* allowed; // null: no tag is
    bool allow_tag_spaces;
    text_builder& tag; // the one that is being read, if some are allowed

    place where = TEXT;
    size_t at = 0;
    size_t written = 0;
    int depth = 0;    // "<" inside a tag
    int brackets = 0; // open in an instruction
    char quote = 0;   // that is open
    char last = 0;    // of the characters that matter in an instruction
    bool is_xml = false;

    void write(char c) { text[written++] = c; }
    void buffer(char c) {
        if (allowed) tag.append(c);
    }
    // Compares the bytes just before the current one. Near the start of the buffer this is false,
    // as an earlier piece can't be looked at.
    bool follows(std::string_view before) const {
        return at >= before.size() && std::string_view{text + at - before.size(), before.size()} == before;
    }
    // Keeps the "<" of "a < b" as text.
    bool is_followed_by_space() const { return !allow_tag_spaces && at + 1 < length && is_space(text[at + 1]); }

    // A quote of the other kind inside an open one changes nothing, like the apostrophe in "it's".
    void toggle_quote(char c) {
        if (!quote) quote = c;
        else if (quote == c) quote = 0;
    }
    void leave() {
        where = TEXT;
        quote = 0;
        tag.clear();
    }
    // Most ">" belong to something inside.
    bool ends_here() {
        // Each "<" inside uses up one ">": in "<a <b> c>" the first ">" only brings the depth back
        // to 0, and the second ends the tag.
        if (depth) {
            --depth;
            return false;
        }
        return !quote;
    }

    void in_text(char c) {
        switch (c) {
        case 0: break;
        case '<':
            if (is_followed_by_space()) return write(c);
            where = TAG;
            quote = 0;
            last = c;
            buffer(c);
            break;
        case '>':
            // Depth can be left over when a comment inside a tag ends: after "<a <!-- x -->" the
            // place is TEXT, and the next ">" belongs to the outer tag, so it isn't written.
            if (depth) --depth;
            else write(c);
            break;
        default: write(c);
        }
    }

    void in_tag(char c) {
        switch (c) {
        case 0: return;
        case '<':
            if (quote) return;
            if (is_followed_by_space()) break;
            ++depth;
            return;
        case '>':
            if (!ends_here()) return;
            last = c;
            if (is_xml && follows("-")) return;
            buffer(c);
            // The builder never holds more than was read of this tag, so writing it back can't
            // reach bytes that are still to be read.
            if (allowed && kiv_tag_allowed(tag.view().data(), tag.length(), allowed))
                for (char kept : tag.view()) write(kept);
            is_xml = false;
            return leave();
        case '"':
        case '\'':
            if (at) toggle_quote(c);
            break;
        case '!':
            // Only right after "<" does this open a declaration; elsewhere it is a plain byte of
            // the tag.
            if (!follows("<")) break;
            where = DECLARATION;
            last = c;
            return;
        case '?':
            if (!follows("<")) break;
            where = INSTRUCTION;
            brackets = 0;
            return;
        default: break;
        }
        buffer(c);
    }

    void in_instruction(char c) {
        switch (c) {
        case '(':
        case ')':
            // While last is a quote, the bracket is inside a string and must not count.
            if (last == '"' || last == '\'') return;
            last = c;
            brackets += c == '(' ? 1 : -1;
            return;
        case '>':
            // In <?php f("?>") ?> the first ">" is inside an open quote and is passed over; at the
            // second, the quote is closed, the brackets are even and "?" comes just before, so the
            // instruction ends.
            if (ends_here() && !brackets && last != '"' && follows("?")) leave();
            return;
        case '"':
        case '\'':
            if (!at || follows("\\")) return;
            last = last == c ? 0 : c;
            toggle_quote(c);
            return;
        case 'l':
        case 'L':
            // After "<?xml" the rules of a tag apply, and ">" needs no "?" before it. When the
            // buffer itself begins with "<?xml", the "l" is at index 4 and the place stays
            // INSTRUCTION.
            if (at <= 4 || !follows_letters("xm") || text[at - 3] != '?' || text[at - 4] != '<') return;
            is_xml = true;
            where = TAG;
            return;
        default: return;
        }
    }

    void in_declaration(char c) {
        switch (c) {
        case '>':
            if (ends_here()) leave();
            return;
        case '"':
        case '\'':
            if (at && !follows("\\")) toggle_quote(c);
            return;
        case '-':
            // This holds at the second "-" of "<!--".
            if (follows("!-")) where = COMMENT;
            return;
        case 'e':
        case 'E':
            if (follows_letters("doctyp")) where = TAG;
            return;
        default: return;
        }
    }

    // The argument has to be in lower case, since only the bytes of the text get the bit 0x20,
    // which turns "M" (0x4D) into "m" (0x6D).
    bool follows_letters(std::string_view before) const { // in any case
        if (at < before.size()) return false;
        for (size_t i = 0; i < before.size(); ++i)
            if ((text[at - before.size() + i] | 0x20) != before[i]) return false;
        return true;
    }

    size_t run() {
        for (; at < length; ++at) {
            char c = text[at];
            switch (where) {
            case TEXT: in_text(c); break;
            case TAG: in_tag(c); break;
            case INSTRUCTION: in_instruction(c); break;
            case DECLARATION: in_declaration(c); break;
            case COMMENT:
                if (c == '>' && !quote && follows("--")) leave();
                break;
            }
        }
        // Only a text that got shorter needs a new end; at full length, the index would be outside
        // the given bytes.
        if (written < length) text[written] = 0;
        return written;
    }
};

} // namespace

// "</B>" and "<b class=x>" are both looked for as "<b>".
bool kiv_tag_allowed(const char* tag, size_t length, const char* allowed) {
    if (!length || *tag != '<') return false; // it began in an earlier piece of the text
    text_builder name;
    // Spaces before the name are skipped and the first one after it ends it, so "< b class=x>"
    // becomes "<b>".
    bool started = false;
    for (size_t i = 0; i < length && tag[i] != '>'; ++i) {
        char c = tag[i];
        if (c == '<') {
            name.append(c);
        } else if (is_space(c)) {
            if (started) break;
        } else {
            started = true;
            // A slash is dropped only next to a bracket: "</b>" gives "<b>" and "<br/>" gives
            // "<br>".
            bool is_end_mark = c == '/' && ((i && tag[i - 1] == '<') || (i + 1 < length && tag[i + 1] == '>'));
            if (!is_end_mark) name.append(static_cast<char>(vorn_tolower_map[static_cast<unsigned char>(c)]));
        }
    }
    name.append('>');
    // The brackets are part of what is looked for, so "<b>" isn't found in a list with only
    // "<br>".
    bool found = std::string_view{allowed}.find(name.view()) != std::string_view::npos;
    name.discard();
    return found;
}

size_t kiv_strip_tags_ex(char* text, size_t length, uint8_t* state, const char* allowed, size_t allowed_length,
                         bool allow_tag_spaces) {
    text_builder tag;
    // Names are compared in lower case, so the list is lowered once here and not for each tag.
    char* list = allowed ? vorn_str_tolower_dup(allowed, allowed_length) : nullptr;
    tag_stripper stripper{text, length, list, allow_tag_spaces, tag};
    if (state && *state <= COMMENT) stripper.where = static_cast<place>(*state);
    size_t written = stripper.run();
    if (state) *state = stripper.where;
    if (list) _efree(list);
    // A tag that was still open at the end of the text may have left bytes in the builder.
    tag.discard();
    return written;
}

size_t kiv_strip_tags(char* text, size_t length, uint8_t* state, const char* allowed, size_t allowed_length) {
    return kiv_strip_tags_ex(text, length, state, allowed, allowed_length, false);
}

static void fn_strip_tags(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    vval* allowed = nullptr;
    if (!read_args(frame, text, OPTIONAL, allowed)) return;
    std::string_view list;
    // Without the argument, list.data() stays null, and no tag is kept.
    if (allowed) convert_to_string(allowed), list = vorn_view(allowed->str);
    // Stripping writes over its input, so it gets a copy, which is cut to the new length
    // afterwards.
    vorn_string* stripped = vorn_string_init(text);
    size_t length = kiv_strip_tags(stripped->bytes, stripped->len, nullptr, list.data(), list.size());
    return_value->set_string(vorn_string_resize(stripped, length));
}

extern const vorn_function_entry kiv_functions_strip_tags[] = {
    function<"strip_tags($str, $allowable_tags=)">(fn_strip_tags),
    function_table_end,
};
