/*
 * Feeds texts to the three readers of the date library: the free-form scanner, the reader driven
 * by a format, and the one for ISO intervals. Each result is flattened into one line, the fields
 * first and the messages after them, and compared with the line in a table, so a field set by
 * mistake fails a row just as a wrong value does. The helpers scan, parse and interval call the
 * reader, describe what came back and free it. Zones come from a small lookup in place of a
 * database. The last tests cover filling unset fields from a given time and the low-level digit
 * readers.
 */
#include "ext/date/lib/datelib_read.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>

namespace {

// Static records with nothing but a name, which is what the rows print of a zone.
datelib_timezone_info amsterdam{.name = const_cast<char*>("Europe/Amsterdam")};
datelib_timezone_info utc{.name = const_cast<char*>("UTC")};

// Stands in for the real lookup and ignores the database and the error pointer, so the callers can
// pass null for the database. The comparison returns 0 for equal names, hence the negation.
// Returning null is what leads to error 514 in the tables below.
datelib_timezone_info* find_zone(const char* identifier, const datelib_zone_database*, int*) {
    for (datelib_timezone_info* zone : {&amsterdam, &utc}) {
        if (!datelib_compare_nocase(identifier, zone->name)) return zone;
    }
    return nullptr;
}

// Keeps a field that was never set apart from one that was set to 0.
std::string number(int64_t value) { return value == UNSET ? "?" : std::to_string(value); }

// Zero amounts are left out. The minus comes from to_string and the plus is added by hand, so 7
// days give " d+7" and -9 days give " d-9".
void add_amount(std::string& out, const char* name, int64_t value) {
    if (value) out += std::string(" ") + name + (value > 0 ? "+" : "") + std::to_string(value);
}

// "year-month-day hour:minute:second.microsecond" and then whatever else is set, "?" standing for an unset field.
std::string describe(const datelib_time& time) {
    // Microseconds are printed as a plain number without leading zeros: 12 milliseconds are 12000
    // microseconds and show as ".12000", not ".012000".
    std::string out = number(time.year) + "-" + number(time.month) + "-" + number(time.day) + " " + number(time.hour) +
                      ":" + number(time.minute) + ":" + number(time.second) + "." + number(time.microsecond);
    if (time.have_date) out += " date";
    if (time.have_time) out += " time";
    // have_time and have_zone count how often a part was seen, so a second time of day shows as
    // "time2". A count of one is printed without its number.
    if (time.have_time > 1) out += std::to_string(time.have_time);
    if (time.have_zone) out += " zone";
    if (time.have_zone > 1) out += std::to_string(time.have_zone);
    // Independent of the zone flag above: some forms set the zone fields without counting a zone,
    // such as "2008-08-07T10:30:45.5-05:00", whose row has type1 but no "zone". The offset leaves
    // out the summer hour, so CEST shows as 3600 with "dst".
    if (time.is_localtime) {
        out += " type" + std::to_string(time.zone_type) + "(" + std::to_string(time.utc_offset);
        if (time.is_dst == 1) out += " dst";
        if (time.tz_abbr) out += std::string(" ") + time.tz_abbr;
        if (time.tz_info) out += std::string(" ") + time.tz_info->name;
        out += ")";
    }
    // The amounts are printed whether or not have_relative is set, so one left behind without its
    // flag would still show up in the comparison.
    const datelib_relative_time& relative = time.relative;
    if (time.have_relative) out += " relative";
    add_amount(out, "y", relative.y);
    add_amount(out, "m", relative.m);
    add_amount(out, "d", relative.d);
    add_amount(out, "h", relative.h);
    add_amount(out, "i", relative.i);
    add_amount(out, "s", relative.s);
    add_amount(out, "us", relative.us);
    if (relative.have_weekday_relative) {
        out += " weekday" + std::to_string(relative.weekday) + "/" + std::to_string(relative.weekday_behavior);
    }
    if (relative.have_special_relative) {
        out += " special" + std::to_string(relative.special_type) + "/" + std::to_string(relative.special_amount);
    }
    if (relative.first_last_day_of) out += relative.first_last_day_of == 1 ? " first-day" : " last-day";
    return out;
}

std::string describe(const datelib_messages& messages) {
    std::string out;
    // Errors come before warnings in the line, even where a warning has the earlier position in
    // the text.
    auto add = [&](const char* kind, const datelib_message* list, int count) {
        for (int i = 0; i < count; ++i) {
            out += std::string(" | ") + kind + std::to_string(list[i].code) + " at " + std::to_string(list[i].position);
            // A zero character is skipped. That is the case for messages at the end of the text,
            // and for one that points at a NUL byte inside it.
            if (list[i].character) out += std::string(" '") + list[i].character + "'";
            out += std::string(": ") + list[i].message;
        }
    };
    add("error ", messages.errors, messages.error_count);
    add("warning ", messages.warnings, messages.warning_count);
    return out;
}

// Takes over both the time and the messages. The line has to be complete before they are freed,
// since the abbreviation and the message texts are read through their pointers.
std::string finish(datelib_time* time, datelib_messages* messages) {
    std::string out = describe(*time) + describe(*messages);
    datelib_time_free(time);
    datelib_messages_free(messages);
    return out;
}

// The length is passed along, so the scanner sees bytes behind a NUL as well.
std::string scan(std::string_view text) {
    datelib_messages* messages;
    datelib_time* time = scan_date_string(text.data(), text.size(), &messages, nullptr, find_zone);
    return finish(time, messages);
}

std::string parse(const char* format, std::string_view text) {
    datelib_messages* messages;
    datelib_time* time = parse_by_default_format(format, text.data(), text.size(), &messages, nullptr, find_zone);
    return finish(time, messages);
}

// The text is a string_view because some rows hold a NUL byte, at which a plain C string would
// end.
struct text_row {
    std::string_view text;
    const char* expected;
};

// Many rows pin down which reading wins when a text has several. Slashes put the month first, as
// in "8/7/2008", while dots and dashes put the day first. Two-digit years turn at 70: 69 is 2069
// and 70 is 1970, but "0070" stays 70. "2008" is the time 20:08, whereas "1978" has no valid
// minute and becomes a year; after one such time, "2009" is taken as a year too. In "32-Jan-01"
// the 32 cannot be a day, so it is the year 2032.
TEST(DateText, EveryForm) {
    // Amounts are stored, not applied. "2008W05" is January 1 plus 27 days, as week 5 starts on
    // January 28. "ago" turns round what stands before it: "+1 week 2 days ago" is -(7 + 2) = -9
    // days. "+2 tue" is the next Tuesday plus 7 days. Order matters for keywords: "tomorrow" sets
    // the clock to midnight and so wipes out an earlier "noon", while "yesterday noon" keeps
    // 12:00. Repeating "tomorrow" does not add a second day. Digits of a second beyond the sixth
    // are cut off, not rounded.
    const text_row rows[] = {
        // Dates in numbers
        {"2008-08-07", "2008-8-7 ?:?:?.? date"},
        {"-0044-03-15", "-44-3-15 ?:?:?.? date"},
        {"2008/8/7", "2008-8-7 ?:?:?.? date"},
        {"2008-8-7", "2008-8-7 ?:?:?.? date"},
        {"08-08-07", "2008-8-7 ?:?:?.? date"},
        {"8/7/2008", "2008-8-7 ?:?:?.? date"},
        {"8/7/69", "2069-8-7 ?:?:?.? date"},
        {"8/7/70", "1970-8-7 ?:?:?.? date"},
        {"8/7/0070", "70-8-7 ?:?:?.? date"},
        {"07.08.2008", "2008-8-7 ?:?:?.? date"},
        {"7-8-2008", "2008-8-7 ?:?:?.? date"},
        {"7\t8.2008", "2008-8-7 ?:?:?.? date"},
        {"07\t08.08", "2008-8-7 ?:?:?.? date"},
        {"20080807", "2008-8-7 ?:?:?.? date"},
        {"2008-8", "2008-8-1 ?:?:?.? date"},
        {"2008.020", "2008-1-20 ?:?:?.? date"},
        {"2008W05", "2008-1-1 ?:?:?.? date relative d+27"},
        {"2008-W05-3", "2008-1-1 ?:?:?.? date relative d+29"},
        {"2008", "?-?-? 20:8:0.? time"},
        {"1978", "1978-?-? ?:?:?.?"},
        {"2008 2009", "2009-?-? 20:8:0.? time2"},

        // Times of day
        {"10pm", "?-?-? 22:0:0.0 time"},
        {"12am", "?-?-? 0:0:0.0 time"},
        {"12 P.M.", "?-?-? 12:0:0.0 time"},
        {"10.30 a.m.", "?-?-? 10:30:0.0 time"},
        {"10:30:45 PM", "?-?-? 22:30:45.0 time"},
        {"10:30:45.5pm", "?-?-? 22:30:45.500000 time"},
        {"1:2", "?-?-? 1:2:0.0 time"},
        {"T10:30:45.1234567", "?-?-? 10:30:45.123456 time"},
        {"7.8.08", "?-?-? 7:8:8.0 time"},
        {"103045", "?-?-? 10:30:45.0 time"},

        // Seconds since 1970
        {"@1234567890", "1970-1-1 0:0:0.0 zone type1(0) relative s+1234567890"},
        {"@-1.500000", "1970-1-1 0:0:0.0 zone type1(0) relative s-1 us+500000"},

        // Zones
        {"+0200", "?-?-? ?:?:?.? zone type1(7200)"},
        {"-5:30", "?-?-? ?:?:?.? zone type1(-19800)"},
        {"GMT+01:00", "?-?-? ?:?:?.? zone type1(3600)"},
        {"(cest)", "?-?-? ?:?:?.? zone type2(3600 dst CEST)"},
        {"Z", "?-?-? ?:?:?.? zone type2(0 Z)"},
        {"utc", "?-?-? ?:?:?.? zone type2(0 UTC)"},
        {"UTC", "?-?-? ?:?:?.? zone type3(0 UTC UTC)"},
        {"Europe/Amsterdam", "?-?-? ?:?:?.? zone type3(0 Europe/Amsterdam)"},

        // Dates with times
        {"2008-8-7T1:2:3", "2008-8-7 1:2:3.0 date time"},
        {"2008-08-07T10:30:45.5-05:00", "2008-8-7 10:30:45.500000 date time type1(-18000)"},
        {"2008-08-07T10:30:45.123456789012+01:00", "2008-8-7 10:30:45.123456 date time type1(3600)"},
        {"2008-08-07T10:30:45Z", "2008-8-7 10:30:45.0 date time zone type2(0 Z)"},
        {"20080807t103045", "2008-8-7 10:30:45.0 date time"},
        {"20080807T10304", "2008-8-7 10:30:4.0 date time"},
        {"20080807T93045", "2008-8-7 9:30:45.0 date time"},
        {"10/Oct/2000:13:55:36 -0700", "2000-10-10 13:55:36.0 date time type1(-25200)"},
        {"Jan 1st, 10:00", "?-1-1 10:0:0.0 date time"},
        {"Jan 1 10.00.05 CEST", "?-1-1 10:0:5.0 date time type2(3600 dst CEST)"},
        {"Jan 1 10:00:00 Europe/Amsterdam", "?-1-1 10:0:0.0 date time type3(0 Europe/Amsterdam)"},
        {"Jan 1 1:00:00 p.m.", "?-1-1 13:0:0.0 date time"},
        {"Thu, 07 Aug 2008 10:30:45 +0000", "2008-8-7 10:30:45.0 date time zone type1(0) relative weekday4/1"},

        // Dates with month names
        {"Sept", "?-9-? ?:?:?.? date | warning 259 at 5: The parsed date was invalid"},
        {"January 2009", "2009-1-1 ?:?:?.? date"},
        {"IV.2009", "2009-4-1 ?:?:?.? date"},
        {"2009-Jan", "2009-1-1 ?:?:?.? date"},
        {"1st january", "?-1-1 ?:?:?.? date"},
        {"1-Jan-2009", "2009-1-1 ?:?:?.? date"},
        {"1 Jan 0009", "9-1-1 ?:?:?.? date"},
        {"08-Jan-01", "2001-1-8 ?:?:?.? date"},
        {"January 1st, 2009", "2009-1-1 ?:?:?.? date"},
        {"Jan 1", "?-1-1 ?:?:?.? date"},
        {"32-Jan-01", "2032-1-1 ?:?:?.? date"},
        {"100-Jan-01", "100-1-1 ?:?:?.? date"},

        // Relative amounts
        {"monday", "?-?-? 0:0:0.0 relative weekday1/1"},
        {"+1 week", "?-?-? ?:?:?.? relative d+7"},
        {"+-1 day 2 hours", "?-?-? ?:?:?.? relative d-1 h+2"},
        {"+1 week 2 days ago", "?-?-? ?:?:?.? relative d-9"},
        {"10 µs ago", "?-?-? ?:?:?.? relative us-10"},
        {"3 msec", "?-?-? ?:?:?.? relative us+3000"},
        {"+2 weekdays", "?-?-? 0:0:0.0 relative special1/2"},
        {"2 weekdays ago", "?-?-? 0:0:0.0 relative special1/-2"},
        {"+2 tue", "?-?-? 0:0:0.0 relative d+7 weekday2/1"},
        {"third year", "?-?-? ?:?:?.? relative y+3"},
        {"next monday", "?-?-? 0:0:0.0 relative weekday1/0"},
        {"last monday", "?-?-? 0:0:0.0 relative d-7 weekday1/0"},
        {"this sat", "?-?-? 0:0:0.0 relative weekday6/1"},
        {"next week", "?-?-? ?:?:?.? relative d+7 weekday1/2"},
        {"sunday last week", "?-?-? 0:0:0.0 relative d-7 weekday0/2"},
        {"first monday of", "?-?-? 0:0:0.0 relative weekday1/1 special2/0"},
        {"last fri of", "?-?-? 0:0:0.0 relative d-7 weekday5/0 special3/0"},
        {"first day of next month", "?-?-? ?:?:?.? relative m+1 first-day"},
        {"Last day of", "?-?-? ?:?:?.? relative last-day"},
        {"Back of 7pm", "?-?-? 19:15:0.0 time"},
        {"front of 19", "?-?-? 18:45:0.0 time"},
        {"front of 12pm", "?-?-? 11:45:0.0 time"},

        // Keywords
        {"NOW", "?-?-? ?:?:?.?"},
        {"10:30 noon", "?-?-? 12:0:0.0 time"},
        {"midnight", "?-?-? 0:0:0.0"},
        {"noon tomorrow tomorrow", "?-?-? 0:0:0.0 relative d+1"},
        {"yesterday noon", "?-?-? 12:0:0.0 time relative d-1"},
    };
    // EXPECT rather than ASSERT, so one wrong row does not hide those after it. The text is
    // printed because the expected line alone may not tell which row failed.
    for (const text_row& row : rows) EXPECT_EQ(scan(row.text), row.expected) << row.text;
}

// An error does not stop the scanner. It reports the spot and goes on, and for a repeated date the
// first value stays: "2008-08-07 2008-08-08" keeps the 7th. With zones, the second one gives a
// warning and the third an error, while the first stays in place. In "++5" just the first sign is
// refused and "+5" is then read as an offset of 18000 seconds.
TEST(DateText, Messages) {
    // Positions count bytes from 0 after the white space around the text is gone, so the 1 in "
    // 12 " is at 0. Warnings about an impossible date or time are found at the end and stand at
    // the length plus one: "2008-02-30" has 10 bytes and the warning is at 11. The faulty values
    // remain in the fields. In "24:60" the minute takes just the 6, as 60 is out of range, and the
    // 0 is left over.
    const text_row rows[] = {
        {"", "?-?-? ?:?:?.? | error 518 at 0: Empty string"},
        {" \t\n", "?-?-? ?:?:?.? | error 518 at 0: Empty string"},
        {"  12 ",
         "?-?-? ?:?:?.? | error 517 at 0 '1': Unexpected character | error 517 at 1 '2': Unexpected character"},
        {"2008-08-07 2008-08-08", "2008-8-7 ?:?:?.? date | error 516 at 11 '2': Double date specification"},
        {"2008-08-07 9pm 10:30", "2008-8-7 21:0:0.0 date time | error 515 at 15 '1': Double time specification"},
        {"2008 2009 2010", "2009-?-? 20:8:0.? time2 | error 515 at 10 '2': Double time specification"},
        {"CEST CET EST", "?-?-? ?:?:?.? zone3 type2(3600 dst CEST) | error 513 at 9 'E': Double timezone specification"
                         " | warning 257 at 5 'C': Double timezone specification"},
        {"CEST @5", "0-0-0 0:0:0.0 zone2 type2(3600 dst CEST) relative"
                    " | warning 257 at 5 '@': Double timezone specification"},
        {"Xyz", "?-?-? ?:?:?.? zone type0(0) | error 514 at 0 'X': The timezone could not be found in the database"},
        {"24:60", "?-?-? 24:6:0.0 time | error 517 at 4 '0': Unexpected character"
                  " | warning 258 at 6: The parsed time was invalid"},
        {"2008-02-30", "2008-2-30 ?:?:?.? date | warning 259 at 11: The parsed date was invalid"},
        {"2008220", "2008-1-220 ?:?:?.? date | warning 259 at 8: The parsed date was invalid"},
        {"++5", "?-?-? ?:?:?.? zone type1(18000) | error 517 at 0 '+': Unexpected character"},
        {std::string_view("now\0?", 5), "?-?-? ?:?:?.? | error 517 at 4 '?': Unexpected character"},
    };
    for (const text_row& row : rows) EXPECT_EQ(scan(row.text), row.expected) << row.text;
}

TEST(DateText, HugeAmountsStayAtTheLimit) {
    // The digits alone, 9223372036854775808, are one more than INT64_MAX, so the sign has to be
    // taken into account before the limit is applied. The smallest value is then reached exactly.
    EXPECT_EQ(scan("@-9223372036854775808"), "1970-1-1 0:0:0.0 zone type1(0) relative s" + std::to_string(INT64_MIN));
    EXPECT_EQ(scan("@99999999999999999999999"),
              "1970-1-1 0:0:0.0 zone type1(0) relative s+" + std::to_string(INT64_MAX));
}

// Repeats pieces that begin a valid form but never finish one. A scanner that read the whole rest
// again at each position would need some 400000 * 400000 = 160 billion steps for one text. The
// limit of 20 seconds covers all the pieces together and leaves room for slow machines.
TEST(DateText, LongFaultyTextsTakeLinearTime) {
    const auto start = std::chrono::steady_clock::now();
    for (const char* piece : {"+", " ", "1 ", "-1", "Jan.", "1:1:1:1", "GMT+", "Ab-", "next "}) {
        std::string text = "x";
        while (text.size() < 400000) text += piece;
        // The joined string is a temporary that lives until the end of this statement, so the scan
        // and the free both have to happen within it. The x at either end keeps the run of spaces
        // from being trimmed away. No message list is asked for here.
        datelib_time_free(scan_date_string((text + "x").data(), text.size() + 1, nullptr, nullptr, find_zone));
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

// The format is a C string and ends at its first NUL, while the text carries its own length.
struct format_row {
    const char* format;
    std::string_view text;
    const char* expected;
};

// Unlike the scanner, the format reader leaves the date and time flags unset. "|" fills in what is
// still unset from 1970-01-01 00:00:00, whereas "!" resets everything, including what was read
// before it: "Y!" on "2008" gives 1970. Reading any part of the clock sets its missing parts to 0,
// as "g A" shows.
TEST(DateFormat, Fields) {
    // "z" counts days from 0, so 059 is the 60th day: February 29 in 2008, but March 1 when no
    // year is known. "u" reads a fraction, so ".12" is 120000 microseconds, while "v" reads
    // milliseconds, so "012" is 12000. In the row with the asterisk, "*" skips a word, "#" takes
    // one separator, "?" takes one character of whatever kind, and the backslash makes the Y a
    // literal.
    const format_row rows[] = {
        {"Y-m-d", "2008-08-07", "2008-8-7 ?:?:?.?"},
        {"Y-m-d|", "2008-08-07", "2008-8-7 0:0:0.0"},
        {"!d", "15", "1970-1-15 0:0:0.0"},
        {"Y!", "2008", "1970-1-1 0:0:0.0"},
        {"j M y", "7 Aug 69", "2069-8-7 ?:?:?.?"},
        {"jS F Y", "7th august 2008", "2008-8-7 ?:?:?.?"},
        {"Y z", "2008 059", "2008-2-29 ?:?:?.?"},
        {"s z", "05 059", "?-3-1 0:0:5.0"},
        {"D d", "Thu 07", "?-?-7 ?:?:?.? relative weekday4/1"},
        {"g A", "12 am", "?-?-? 0:0:0.0"},
        {"h:i a", "10:30 p.m.", "?-?-? 22:30:0.0"},
        {"G:i:s.u", "9:30:45.12", "?-?-? 9:30:45.120000"},
        {"H:i:s.v", "09:30:45.012", "?-?-? 9:30:45.12000"},
        {"U", "-5", "1970-1-1 0:0:0.0 type1(0) relative s-5"},
        {"H T", "10 CEST", "?-?-? 10:0:0.0 type2(3600 dst CEST)"},
        {"H P", "10 +02:00", "?-?-? 10:0:0.0 type1(7200)"},
        {"e", "Europe/Amsterdam", "?-?-? ?:?:?.? type3(0 Europe/Amsterdam)"},
        {"*, d#m#Y ?\\Yx", "Thursday, 07/08.2008 ZYx", "2008-8-7 ?:?:?.?"},
        {"", "", "?-?-? ?:?:?.?"},
    };
    for (const format_row& row : rows) EXPECT_EQ(parse(row.format, row.text), row.expected) << row.format;
}

// Fields out of range give a warning and keep their value, here at the length of the text itself:
// 8 for "25:00:00", not one more as in the scanner. A trailing "+" in the format turns the error
// about trailing data, 538, into the warning 282. When the text ends before the format does, the
// result is error 539.
TEST(DateFormat, Messages) {
    // Number fields skip characters that are not digits but report them with 519, so "d" on "x7"
    // still yields day 7; with no digit left, the field's own error follows. Some errors let
    // reading go on: "H#i" on "10 30" complains about the space and still gets the 30. Others end
    // it, and the rest of the text is then reported as trailing data. A month name that is not
    // found leaves month 0, not an unset one.
    const format_row rows[] = {
        {"H:i:s", "25:00:00", "?-?-? 25:0:0.0 | warning 258 at 8: The parsed time was invalid"},
        {"Y-m-d", "2008-02-30", "2008-2-30 ?:?:?.? | warning 259 at 10: The parsed date was invalid"},
        {"Y+", "20081", "2008-?-? ?:?:?.? | warning 282 at 4 '1': Trailing data"},
        {"e", "Xyz", "?-?-? ?:?:?.? type0(0) | error 514 at 0 'X': The timezone could not be found in the database"},
        {"d", "x7", "?-?-7 ?:?:?.? | error 519 at 0 'x': Unexpected data found."},
        {"D", "sec", "?-?-? ?:?:?.? | error 520 at 0 's': A textual day could not be found"},
        {"d", "x",
         "?-?-? ?:?:?.? | error 519 at 0 'x': Unexpected data found."
         " | error 521 at 0 'x': A two digit day could not be found"},
        {"z", "x",
         "?-?-? ?:?:?.? | error 519 at 0 'x': Unexpected data found."
         " | error 522 at 0 'x': A three digit day-of-year could not be found"},
        {"m", "x",
         "?-?-? ?:?:?.? | error 519 at 0 'x': Unexpected data found."
         " | error 523 at 0 'x': A two digit month could not be found"},
        {"M", "foo", "?-0-? ?:?:?.? | error 524 at 0 'f': A textual month could not be found"},
        {"y", "x",
         "?-?-? ?:?:?.? | error 519 at 0 'x': Unexpected data found."
         " | error 525 at 0 'x': A two digit year could not be found"},
        {"Y", "x",
         "?-?-? ?:?:?.? | error 519 at 0 'x': Unexpected data found."
         " | error 526 at 0 'x': A four digit year could not be found"},
        {"H", "x",
         "?-?-? ?:?:?.? | error 519 at 0 'x': Unexpected data found."
         " | error 527 at 0 'x': A two digit hour could not be found"},
        {"h", "13", "?-?-? 13:0:0.0 | error 528 at 0 '1': Hour can not be higher than 12"},
        {"a", "pm",
         "?-?-? ?:?:?.? | error 529 at 0 'p': Meridian can only come after an hour has been found"
         " | error 538 at 0 'p': Trailing data"},
        {"h a", "10 a.m", "?-?-? 10:0:0.0 | error 530 at 3 'a': A meridian could not be found"},
        {"i", "5", "?-?-? ?:?:?.? | error 531 at 0 '5': A two digit minute could not be found"},
        {"s", "5", "?-?-? ?:?:?.? | error 532 at 0 '5': A two digit second could not be found"},
        {"u", "x",
         "?-?-? ?:?:?.? | error 519 at 0 'x': Unexpected data found."
         " | error 533 at 0 'x': A six digit microsecond could not be found"},
        {"H#i", "10 30",
         "?-?-? 10:30:0.0 | error 534 at 2 ' ': The separation symbol ([;:/.,-]) could not be found"
         " | error 519 at 2 ' ': Unexpected data found."},
        {"d/", "07x",
         "?-?-7 ?:?:?.? | error 534 at 2 'x': The separation symbol could not be found"
         " | error 538 at 2 'x': Trailing data"},
        {"d\\", "07x",
         "?-?-7 ?:?:?.? | error 535 at 2 'x': Escaped character expected"
         " | error 538 at 2 'x': Trailing data"},
        {"\\d", "x",
         "?-?-? ?:?:?.? | error 536 at 0 'x': The escaped character could not be found"
         " | error 538 at 0 'x': Trailing data"},
        {"x", "q", "?-?-? ?:?:?.? | error 537 at 0 'q': The format separator does not match"},
        {"Y", "12345", "1234-?-? ?:?:?.? | error 538 at 4 '5': Trailing data"},
        {"Y-m-d H", "2008-08-07", "2008-8-7 ?:?:?.? | error 539 at 10: Data missing"},
        {"v", "x",
         "?-?-? ?:?:?.? | error 519 at 0 'x': Unexpected data found."
         " | error 540 at 0 'x': A three digit millisecond could not be found"},
        {"U", "-", "?-?-? ?:?:?.? | error 519 at 0 '-': Unexpected data found."},
        {"Y",
         std::string_view("2008\0"
                          "9",
                          6),
         "2008-?-? ?:?:?.? | error 538 at 4: Trailing data"},
    };
    for (const format_row& row : rows) EXPECT_EQ(parse(row.format, row.text), row.expected) << row.format;
}

std::string interval(std::string_view text) {
    // The parts of an interval are optional. These start out empty so that the code after the scan
    // can tell which ones the text contained.
    datelib_time *start = nullptr, *end = nullptr;
    datelib_relative_time* period = nullptr;
    int32_t recurrences = 0;
    datelib_messages* messages;
    scan_iso_interval(text.data(), text.size(), &start, &end, &period, &recurrences, &messages);

    std::string out;
    if (recurrences) out += "R" + std::to_string(recurrences) + " ";
    // Each date adds a space after itself, which is why the expected line for two dates without a
    // period ends in one.
    if (start) out += "start " + describe(*start) + " ";
    if (end) out += "end " + describe(*end) + " ";
    if (period) {
        out += "period";
        for (int64_t amount : {period->y, period->m, period->d, period->h, period->i, period->s}) {
            out += " " + std::to_string(amount);
        }
        // A period read from text is not the distance between two dates, so its total number of
        // days stays unset.
        EXPECT_EQ(period->days, UNSET);
    }
    out += describe(*messages);
    if (start) datelib_time_free(start);
    if (end) datelib_time_free(end);
    // Reached with null for the texts that hold no period.
    datelib_relative_free(period);
    datelib_messages_free(messages);
    return out;
}

TEST(IsoInterval, Texts) {
    // Weeks are stored as days, "P2W" giving 14, but days that follow replace them: "P1W2D" is 2
    // days, not 9. Hours are not carried into days, so "PT36H" stays 36 hours. An error keeps what
    // was read before it, as "P1DT" does with its day, and is placed at the start of the period,
    // not where reading failed. White space alone gives no message, while an empty text does.
    // February 30 as an end passes without a warning.
    const text_row rows[] = {
        {"P1Y2M10DT2H30M", "period 1 2 10 2 30 0"},
        {"P0001-02-10T02:30:00", "period 1 2 10 2 30 0"},
        {"PT36H", "period 0 0 0 36 0 0"},
        {"P1W2D", "period 0 0 2 0 0 0"},
        {"R5/2008-03-01T13:00:00Z/P2W", "R5 start 2008-3-1 13:0:0.0 period 0 0 14 0 0 0"},
        {"2008-03-01T13:00:00Z/20080511T153000Z", "start 2008-3-1 13:0:0.0 end 2008-5-11 15:30:0.0 "},
        {"P1D/2008-02-30T00:00:00Z", "end 2008-2-30 0:0:0.0 period 0 0 1 0 0 0"},
        {" \n", ""},
        {"", " | error 0 at 0: Empty string"},
        {" X", " | error 0 at 0 'X': Unexpected character"},
        {"P1DT", "period 0 0 1 0 0 0 | error 0 at 0 'P': Missing expected time part"},
        {"P1Q", "period 0 0 0 0 0 0 | error 0 at 0 'P': Missing expected time part"
                " | error 0 at 1 '1': Unexpected character | error 0 at 2 'Q': Unexpected character"},
        {"P1234567890123D", "period 0 0 0 0 0 0 | error 0 at 0 'P': Undefined period specifier"},
    };
    for (const text_row& row : rows) EXPECT_EQ(interval(row.text), row.expected) << row.text;
}

TEST(DateText, UnsetFieldsComeFromTheCurrentTime) {
    // Lives on the stack and points at a literal and a static zone, so it must not be handed to
    // datelib_time_free.
    datelib_time now{};
    now.year = 2020, now.month = 1, now.day = 2;
    now.hour = 3, now.minute = 4, now.second = 5, now.microsecond = 678000;
    now.utc_offset = 3600;
    now.tz_abbr = const_cast<char*>("CET");
    now.tz_info = &amsterdam;
    now.zone_type = DATELIB_ZONE_ID;

    auto filled = [&](std::string_view text, int options = 0) {
        datelib_time* time = scan_date_string(text.data(), text.size(), nullptr, nullptr, find_zone);
        // Fills the gaps without applying relative amounts: "+1 day" keeps the current date and
        // still carries d+1.
        fill_unset_fields(time, &now, options | DATELIB_SHARE_RULES);
        std::string out = describe(*time);
        datelib_time_free(time);
        return out;
    };
    const std::string zone = " type3(3600 CET Europe/Amsterdam)";
    // A text with a date but no time gets midnight, not the current clock.
    EXPECT_EQ(filled("2008-08-07"), "2008-8-7 0:0:0.0 date" + zone);
    // With DATELIB_KEEP_TIME the hour, minute and second are taken over, yet the microseconds
    // become 0. The "+1 day" row, which sets neither date nor time, gets all of them.
    EXPECT_EQ(filled("2008-08-07", DATELIB_KEEP_TIME), "2008-8-7 3:4:5.0 date" + zone);
    EXPECT_EQ(filled("10:30"), "2020-1-2 10:30:0.0 time" + zone);
    EXPECT_EQ(filled("+1 day"), "2020-1-2 3:4:5.678000" + zone + " relative d+1");
    // The zone in the text keeps its type, offset and abbreviation. Its rules were unset, so they
    // are filled in from the current time.
    EXPECT_EQ(filled("10:30 CEST"), "2020-1-2 10:30:0.0 time zone type2(3600 dst CEST Europe/Amsterdam)");
}

TEST(DateReaders, Numbers) {
    const char* text = "12345";
    // Reads two digits at most and moves the pointer past them, which the next line checks.
    EXPECT_EQ(scan_number(&text, 2), 12);
    EXPECT_STREQ(text, "345");
    // The assignment yields text itself, so its address can be passed on with the new string in
    // place. The unsigned reader skips the minus like any other character that is not a digit.
    EXPECT_EQ(scan_number(&(text = "  -7"), 2), 7);
    EXPECT_EQ(scan_number(&(text = "abc"), 2), UNSET);
    // Each minus turns the sign round, so two of them cancel out; a plus changes nothing.
    EXPECT_EQ(scan_signed_number(&(text = "--5"), 24), 5);
    EXPECT_EQ(scan_signed_number(&(text = "+-5"), 24), -5);
    EXPECT_EQ(scan_fraction(&(text = ".000001")), 1);

    // One or two digits are hours, and four are hours and minutes with or without a colon: "0530"
    // is 5 * 3600 + 30 * 60 = 19800. Six digits without colons give 0.
    const struct {
        const char* text;
        int64_t seconds;
    } offsets[] = {{"", 0},
                   {"5", 18000},
                   {"0530", 19800},
                   {"5:30", 19800},
                   {"05:30", 19800},
                   {"053000", 0},
                   {"12345", 12345 * 3600 + 45 * 60}};
    for (const auto& row : offsets) EXPECT_EQ(scan_offset_digits(&(text = row.text)), row.seconds) << row.text;
}

} // namespace
