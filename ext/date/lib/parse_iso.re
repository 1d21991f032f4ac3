// The reader of ISO 8601 durations, intervals and recurrences: "R5/2008-03-01T13:00:00Z/P1Y2M10DT2H30M".

#include "datelib_read.h"

namespace {

constexpr datelib_report EMPTY_STRING{0, "Empty string"};
constexpr datelib_report UNEXPECTED_CHARACTER{0, "Unexpected character"};
constexpr datelib_report MISSING_TIME_PART{0, "Missing expected time part"};
constexpr datelib_report UNDEFINED_SPECIFIER{0, "Undefined period specifier"};

struct iso_scanner {
    const char* buffer;
    const char* cursor;
    const char* token;
    datelib_messages* messages;
    datelib_time* start;
    datelib_time* end;
    datelib_relative_time* period;
    int32_t recurrences;
    bool have_start, have_end, have_period, have_recurrences;
};

// No token reads further than this behind the end of the text.
constexpr size_t LOOKAHEAD = 20;

void iso_add_error(iso_scanner* s, datelib_report report) {
    datelib_add_error(s->messages, report, size_t(s->token - s->buffer), *s->token);
}

typedef void (*iso_form)(iso_scanner* s, const char* text);

void recurrences(iso_scanner* s, const char* text) {
    s->recurrences = int32_t(scan_number(&text, 9));
    s->have_recurrences = true;
}

// The first date starts the interval unless something stands before it that has taken the start's place.
void date_time(iso_scanner* s, const char* text) {
    const bool is_end = s->have_start || s->have_end || s->have_period;
    datelib_time* time = is_end ? s->end : s->start;
    time->year = scan_number(&text, 4);
    time->month = scan_number(&text, 2);
    time->day = scan_number(&text, 2);
    time->hour = scan_number(&text, 2);
    time->minute = scan_number(&text, 2);
    time->second = scan_number(&text, 2);
    (is_end ? s->have_end : s->have_start) = true;
}

void alternative_period(iso_scanner* s, const char* text) {
    datelib_relative_time* period = s->period;
    period->y = scan_number(&text, 4);
    period->m = scan_number(&text, 2);
    period->d = scan_number(&text, 2);
    period->h = scan_number(&text, 2);
    period->i = scan_number(&text, 2);
    period->s = scan_number(&text, 2);
    s->have_period = true;
}

void period(iso_scanner* s, const char* text) {
    datelib_relative_time* period = s->period;
    s->have_period = true;
    ++text;
    bool in_time = false;
    do {
        if (*text == 'T') {
            in_time = true;
            ++text;
        }
        if (!*text) return iso_add_error(s, MISSING_TIME_PART);
        const int64_t amount = scan_number(&text, 12);
        switch (*text++) {
        case 'Y': period->y = amount; break;
        case 'M': (in_time ? period->i : period->m) = amount; break;
        case 'W': period->d = amount * 7; break;
        case 'D': period->d = amount; break;
        case 'H': period->h = amount; break;
        case 'S': period->s = amount; break;
        default: return iso_add_error(s, UNDEFINED_SPECIFIER);
        }
    } while (*text && !s->messages->error_count);
}

iso_form unexpected_character(iso_scanner* s) {
    iso_add_error(s, UNEXPECTED_CHARACTER);
    return nullptr;
}

// Finds the longest token at the cursor and steps over it. The form is null for a byte that is to be skipped.
iso_form next_token(iso_scanner* s) {
    const char* marker;
    /*!re2c
    re2c:define:YYCTYPE = "unsigned char";
    re2c:define:YYCURSOR = s->cursor;
    re2c:define:YYMARKER = marker;
    re2c:yyfill:enable = 0;

    number = [0-9]+;
    year = [0-9]{4};
    month = "0" [1-9] | "1" [0-2];
    day = "0" [1-9] | [12] [0-9] | "3" [01];
    hour = [01] [0-9] | "2" [0-4];
    minute = [0-5] [0-9];

    "R" number                                                  { return recurrences; }
    year "-" month "-" day "T" hour ":" minute ":" minute "Z"   { return date_time; }
    year month day "T" hour minute minute "Z"                   { return date_time; }
    "P" year "-" ("00" | month) "-" ("00" | day) "T" hour ":" minute ":" minute { return alternative_period; }
    "P" (number "Y")? (number "M")? (number "W")? (number "D")?
        ("T" (number "H")? (number "M")? (number "S")?)?        { return period; }
    [ \t.,/\n\000]                                              { return nullptr; }
    *                                                           { return unexpected_character(s); }
    */
}

} // namespace

void scan_iso_interval(const char* text, size_t length, datelib_time** start, datelib_time** end,
                       datelib_relative_time** period, int32_t* recurrences, datelib_messages** messages) {
    iso_scanner s{};
    s.messages = datelib_messages_new();
    if (!length) {
        datelib_add_error(s.messages, EMPTY_STRING, 0, 0);
        return datelib_messages_hand_over(s.messages, messages);
    }
    trim_text(&text, &length);

    s.start = datelib_time_new();
    s.end = datelib_time_new();
    s.start->zone_type = s.end->zone_type = DATELIB_ZONE_OFFSET;
    s.period = datelib_relative_new();
    s.period->days = UNSET;

    char* buffer = static_cast<char*>(_emalloc(length + LOOKAHEAD));
    memcpy(buffer, text, length);
    memset(buffer + length, 0, LOOKAHEAD);
    s.buffer = s.cursor = buffer;
    while (s.token = s.cursor, s.cursor < buffer + length) {
        const iso_form form = next_token(&s);
        if (!form) continue;
        char* token = token_copy(s.token, s.cursor);
        form(&s, token);
        _efree(token);
    }
    _efree(buffer);
    datelib_messages_hand_over(s.messages, messages);

    auto hand_over = [](bool found, auto* value, auto** slot, void (*free)(decltype(value))) {
        if (found) {
            *slot = value;
        } else {
            free(value);
        }
    };
    hand_over(s.have_start, s.start, start, datelib_time_free);
    hand_over(s.have_end, s.end, end, datelib_time_free);
    hand_over(s.have_period, s.period, period, datelib_relative_free);
    if (s.have_recurrences) *recurrences = s.recurrences;
}
