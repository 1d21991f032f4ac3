/*
 * Checks calendar arithmetic on instants: the difference between two of them, and adding or
 * subtracting such a difference. Tables hold the inputs as text, instant and zone turn them into
 * records, the library call returns a new record, and show makes text of that again for the
 * comparison. The rule behind the expected values is that years, months and days follow the wall
 * clock, while hours and smaller units are elapsed time. The last test walks through more than a
 * year in small steps to hold the library to that.
 */
#include "date_test.h"

namespace {

// Microseconds are left out of the text, so a test that cares about them reads us itself. The
// number after the comma is the whole span in days, not what remains after the months: 1 July to 2
// November gives 4m and 123.
std::string show(const datelib_relative_time* r) {
    char text[200];
    snprintf(text, sizeof text, "%s%ldy %ldm %ldd %ldh %ldi %lds, %ld", r->invert ? "-" : "", r->y, r->m, r->d, r->h,
             r->i, r->s, r->days);
    return text;
}

} // namespace

TEST(DateInterval, Difference) {
    // The direction matters. A month on from 31 January is 31 February, which is 2 March and past
    // the target of 1 March, so only 30 days count. The other way, a month back from 1 March is 1
    // February, and one day more reaches 31 January.
    struct {
        const char *from_zone, *from, *to_zone, *to, *expected;
    } const cases[] = {
        {"UTC", "2020-01-31", "UTC", "2020-03-01", "0y 0m 30d 0h 0i 0s, 30"},
        {"UTC", "2020-03-01", "UTC", "2020-01-31", "-0y 1m 1d 0h 0i 0s, 30"},
        {"UTC", "2020-03-01", "UTC", "2020-03-01", "0y 0m 0d 0h 0i 0s, 0"},
        {"UTC", "2000-02-29", "UTC", "2020-02-28 23:00:00", "19y 11m 30d 23h 0i 0s, 7304"},
        // Months as the wall calendar has them, also where UTC is still in the month before.
        {"Asia/Tokyo", "2020-03-01", "Asia/Tokyo", "2020-04-01", "0y 1m 0d 0h 0i 0s, 31"},
        {"Asia/Tokyo", "2020-03-01", "Asia/Seoul", "2020-04-01", "0y 1m 0d 0h 0i 0s, 31"},
        {"America/New_York", "2020-01-31 20:00:00", "America/New_York", "2020-02-29 20:00:00",
         "0y 0m 29d 0h 0i 0s, 29"},
        // Across a change of the clocks: days by the clock, less than a day by what went by.
        {"Europe/Berlin", "2020-03-28 12:00:00", "Europe/Berlin", "2020-03-29 12:00:00", "0y 0m 1d 0h 0i 0s, 1"},
        {"Europe/Berlin", "2020-10-24 12:00:00", "Europe/Berlin", "2020-10-25 12:00:00", "0y 0m 1d 0h 0i 0s, 1"},
        {"Europe/Berlin", "2020-03-28 12:00:00", "Europe/Berlin", "2020-03-29 11:30:00", "0y 0m 0d 22h 30i 0s, 0"},
        {"Europe/Berlin", "2020-10-24 12:00:00", "Europe/Berlin", "2020-10-25 11:30:00", "0y 0m 0d 24h 30i 0s, 0"},
        {"Europe/Berlin", "2020-07-01 12:00:00", "Europe/Berlin", "2020-11-02 11:59:00", "0y 4m 0d 23h 59i 0s, 123"},
        {"Europe/Berlin", "2020-11-02 11:59:00", "Europe/Berlin", "2020-07-01 12:00:00", "-0y 4m 0d 23h 59i 0s, 123"},
        // Other offsets: plain UTC.
        {"Europe/Berlin", "2020-03-28 12:00:00", "Europe/Paris", "2020-03-29 12:00:00", "0y 0m 0d 23h 0i 0s, 0"},
        {"Europe/Berlin", "2020-10-24 12:00:00", "Europe/Paris", "2020-10-25 12:00:00", "0y 0m 1d 1h 0i 0s, 1"},
    };
    for (const auto& test : cases) {
        record<datelib_timezone_info> from_zone = zone(test.from_zone), to_zone = zone(test.to_zone);
        record<datelib_time> from = instant(test.from, from_zone.get()), to = instant(test.to, to_zone.get());
        record<datelib_relative_time> difference(datelib_difference(from.get(), to.get()));
        EXPECT_EQ(show(difference.get()), test.expected) << test.from << " " << test.to << " " << test.from_zone;
    }

    record<datelib_time> late = instant("2020-01-01"), early = instant("2020-01-02");
    // The span is now 86400 - 0.25 seconds, so a second has to be borrowed: 23:59:59 and 750000
    // microseconds, with no full day.
    late->microsecond = 250000;
    record<datelib_relative_time> difference(datelib_difference(late.get(), early.get()));
    EXPECT_EQ(show(difference.get()), "0y 0m 0d 23h 59i 59s, 0");
    EXPECT_EQ(difference->us, 750000);
    // With equal epochs only the microseconds can decide the sign: from 250000 back to 0 is a
    // negative span of 250000.
    early->epoch = late->epoch;
    difference.reset(datelib_difference(late.get(), early.get()));
    EXPECT_EQ(difference->invert, 1);
    EXPECT_EQ(difference->us, 250000);
}

TEST(DateInterval, AddAndSubtract) {
    typedef datelib_relative_time relative;
    struct {
        const char *zone, *from;
        // Fields that a row does not name are zero. Days that a month lacks run over into the
        // next: 31 January 2019 plus a month is 31 February, so 3 March. With invert, adding goes
        // back and subtracting goes forward.
        relative move;
        const char *sum, *difference;
    } const cases[] = {
        {"UTC", "2019-01-31 00:00:00", {.m = 1}, "2019-03-03 00:00:00", "2018-12-31 00:00:00"},
        {"UTC", "2019-03-31 00:00:00", {.m = 1, .invert = 1}, "2019-03-03 00:00:00", "2019-05-01 00:00:00"},
        {"UTC", "2019-01-31 00:00:00", {.m = 1, .first_last_day_of = 2}, "2019-02-28 00:00:00", "2018-12-31 00:00:00"},
        {"UTC", "2019-01-31 00:00:00", {.first_last_day_of = 1}, "2019-01-01 00:00:00", "2019-01-31 00:00:00"},
        {"Europe/Berlin", "2020-03-28 12:00:00", {.d = 1}, "2020-03-29 12:00:00", "2020-03-27 12:00:00"},
        {"Europe/Berlin", "2020-03-28 12:00:00", {.h = 24}, "2020-03-29 13:00:00", "2020-03-27 12:00:00"},
        {"Europe/Berlin", "2020-03-29 01:30:00", {.h = 2}, "2020-03-29 04:30:00", "2020-03-28 23:30:00"},
        {"Europe/Berlin", "2020-10-25 04:00:00", {.h = 2}, "2020-10-25 06:00:00", "2020-10-25 02:00:00"},
    };
    for (const auto& test : cases) {
        record<datelib_timezone_info> info = zone(test.zone);
        record<datelib_time> from = instant(test.from, info.get());
        record<datelib_time> sum(datelib_add_interval(from.get(), &test.move));
        record<datelib_time> difference(datelib_sub_interval(from.get(), &test.move));
        EXPECT_EQ(show(sum.get()), test.sum) << test.from;
        EXPECT_EQ(show(difference.get()), test.difference) << test.from;
        // Both calls must leave their input alone and return a new time.
        EXPECT_EQ(show(from.get()), test.from);
    }
}

// Steps of minutes and hours go on through the night in which the clocks change, and back.
TEST(DateInterval, TimeIsElapsedTime) {
    for (const char* identifier : {"America/New_York", "Europe/Berlin", "Australia/Lord_Howe"}) {
        record<datelib_timezone_info> info = zone(identifier);
        // A step is 600.5 seconds, so every second step has to carry from the microseconds into
        // the epoch.
        const datelib_relative_time step = {.i = 10, .us = 500000};
        record<datelib_time> time = instant("2020-01-01", info.get());
        // 60000 steps make 36030000 seconds, about 417 days, which takes the walk through both
        // clock changes of 2020 and into February 2021.
        for (int i = 0; i < 60000; i++) {
            record<datelib_time> next(datelib_add_interval(time.get(), &step));
            ASSERT_EQ((next->epoch - time->epoch) * 1000000 + next->microsecond - time->microsecond, 600500000);
            // The offset and abbreviation stored in the result must be those of a fresh lookup, or
            // they would go stale once a step crosses a change.
            record<datelib_zone_offset> offset(datelib_zone_offset_at(next->epoch, info.get()));
            ASSERT_EQ(next->utc_offset, offset->utc_offset);
            ASSERT_STREQ(next->tz_abbr, offset->abbr);
            record<datelib_time> back(datelib_sub_interval(next.get(), &step));
            ASSERT_EQ(datelib_compare_times(back.get(), time.get()), 0);
            time = std::move(next);
        }
        EXPECT_EQ(time->year, 2021);
    }
}
