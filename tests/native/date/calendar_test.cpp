/*
 * Checks the calendar arithmetic of the date library by turning a day number into a date and back,
 * with the C library's gmtime_r and strftime as the judge. Hand-picked edges follow: ISO weeks,
 * leap years, limits of the clock, comparison without regard to case, decimal hours, and what a
 * copied time shares with its source. The zone and instant helpers build the records for the last
 * of these.
 */
#include "date_test.h"

#include <climits>
#include <ctime>

// Every calendar function against the C library, for days near and far.
TEST(DateCalendar, AgreesWithTheCLibrary) {
    // The fixed seed makes a failing day come up again on the next run.
    std::mt19937_64 random(1);
    for (int i = 0; i < 200000; i++) {
        // The first half walks day by day from -50000 to 49999 around 1970. In the second half the
        // signed remainder reaches both past and future, while day * 86400 still fits in 64 bits
        // and the year, about 1.1 billion at most, fits in tm_year.
        int64_t day = i < 100000 ? i - 50000 : static_cast<int64_t>(random()) % 400'000'000'000;
        time_t epoch = day * 86400;
        struct tm expected;
        if (!gmtime_r(&epoch, &expected)) continue;
        int64_t y, m, d, week_year, week, iso_day;
        datelib_date_from_day_number(day, &y, &m, &d);
        ASSERT_EQ(y, expected.tm_year + int64_t{1900});
        ASSERT_EQ(m, expected.tm_mon + 1);
        ASSERT_EQ(d, expected.tm_mday);
        ASSERT_EQ(datelib_day_number(y, m, d), day);
        ASSERT_EQ(datelib_weekday(y, m, d), expected.tm_wday);
        ASSERT_EQ(datelib_year_day(y, m, d), expected.tm_yday);
        ASSERT_TRUE(datelib_date_is_valid(y, m, d));

        char text[64];
        // The ISO year can differ from the calendar year: 2021-01-01 is day 5 of week 53 of 2020.
        strftime(text, sizeof text, "%G %V %u", &expected);
        long long expected_year, expected_week, expected_day;
        sscanf(text, "%lld %lld %lld", &expected_year, &expected_week, &expected_day);
        datelib_iso_date(y, m, d, &week_year, &week, &iso_day);
        ASSERT_EQ(week_year, expected_year) << y << "-" << m << "-" << d;
        ASSERT_EQ(week, expected_week) << y << "-" << m << "-" << d;
        ASSERT_EQ(iso_day, expected_day);
        int64_t back[3];
        datelib_date_from_iso_week(week_year, week, iso_day, &back[0], &back[1], &back[2]);
        ASSERT_TRUE(back[0] == y && back[1] == m && back[2] == d);
    }
}

TEST(DateCalendar, EdgesOfWeeksAndDates) {
    EXPECT_EQ(datelib_weekday(0, 1, 1), 6);
    EXPECT_EQ(datelib_weekday(-1, 12, 31), 5);
    // Week 1 of 2020 starts on Monday 2019-12-30, two days before January 1, hence -2.
    EXPECT_EQ(datelib_iso_week_day_number(2020, 1, 1), -2);
    int64_t y, m, d;
    datelib_date_from_iso_week(2020, 54, 1, &y, &m, &d); // a week too many leads into the next year
    EXPECT_EQ(datelib_day_number(y, m, d), datelib_day_number(2021, 1, 4));
    datelib_date_from_iso_week(2020, INT64_MAX, 1, &y, &m, &d);
    EXPECT_GT(y, 1'000'000'000);
    EXPECT_FALSE(datelib_date_is_valid(2019, 2, 29));
    EXPECT_FALSE(datelib_date_is_valid(1900, 2, 29));
    EXPECT_TRUE(datelib_date_is_valid(2000, 2, 29));
    EXPECT_FALSE(datelib_date_is_valid(2020, 0, 1));
    EXPECT_FALSE(datelib_date_is_valid(2020, 13, 1));
    EXPECT_FALSE(datelib_date_is_valid(2020, 1, 0));
    EXPECT_TRUE(datelib_time_is_valid(23, 59, 59));
    EXPECT_FALSE(datelib_time_is_valid(24, 0, 0));
    EXPECT_FALSE(datelib_time_is_valid(12, 0, 60));
    EXPECT_FALSE(datelib_time_is_valid(-1, 0, 0));
}

TEST(DateCalendar, ComparesTexts) {
    EXPECT_EQ(datelib_compare_nocase("abc", "ABCD"), -1);
    EXPECT_EQ(datelib_compare_nocase("B", "a"), 1);
    EXPECT_EQ(datelib_compare_nocase("Europe/Berlin", "europe/BERLIN"), 0);
    EXPECT_EQ(datelib_compare_nocase_n("stop", "ST", 2), 0);
    // The limit of 2 does not make a text that ends earlier equal.
    EXPECT_EQ(datelib_compare_nocase_n("s", "ST", 2), -1);
    // These two differ in just the bit that separates upper from lower case in ASCII, so folding
    // must look for letters first.
    EXPECT_NE(datelib_compare_nocase("[", "{"), 0);
}

TEST(DateCalendar, DecimalHours) {
    int32_t h, m, s;
    // The whole hours carry the sign and the minutes stay positive: -1.5 is -1 and 30.
    datelib_hours_to_hms(-1.5, &h, &m, &s);
    EXPECT_TRUE(h == -1 && m == 30 && s == 0);
    datelib_hours_to_hms(2.75, &h, &m, &s);
    EXPECT_TRUE(h == 2 && m == 45 && s == 0);
    double hours;
    datelib_hms_to_hours(-1, 30, 0, &hours);
    EXPECT_EQ(hours, -1.5);
}

TEST(DateCalendar, CopiesShareOnlyTheRules) {
    record<datelib_timezone_info> berlin = zone("Europe/Berlin");
    record<datelib_time> time = instant("2020-06-01 12:00:00", berlin.get());
    record<datelib_time> copy(datelib_time_copy(time.get()));
    EXPECT_EQ(copy->tz_info, time->tz_info);
    EXPECT_NE(copy->tz_abbr, time->tz_abbr);
    EXPECT_STREQ(copy->tz_abbr, "CEST");
    datelib_time_set_abbr(copy.get(), "cet");
    EXPECT_STREQ(copy->tz_abbr, "CET");
    EXPECT_STREQ(time->tz_abbr, "CEST");
    EXPECT_EQ(datelib_compare_times(time.get(), copy.get()), 0);
    copy->microsecond = 1;
    EXPECT_EQ(datelib_compare_times(time.get(), copy.get()), -1);
}
