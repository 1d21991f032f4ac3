/*
 * Converts between civil fields and seconds since 1970 in both directions: in UTC, at fixed
 * offsets and in zones whose clocks change. datelib_update_epoch computes the epoch from the
 * fields of a record and applies its relative amounts on the way, while the epoch_to functions and
 * datelib_update_civil write the fields from the epoch. Since both sides live in the same record,
 * the order of calls decides which one is the source. The remaining tests cover amounts too large
 * for 64 bits and the functions that give a time its zone.
 */
#include "date_test.h"

#include <ctime>

TEST(DateEpoch, UtcThereAndBack) {
    std::mt19937_64 random(3);
    record<datelib_time> time(datelib_time_new());
    for (int i = 0; i < 200000; i++) {
        // The shift by 0 to 39 bits spreads the values over all magnitudes. At 39 bits they lie
        // within 2^24 seconds, about 194 days, of 1970; plain random numbers would hardly ever
        // come that close.
        int64_t epoch = static_cast<int64_t>(random()) >> random() % 40;
        datelib_epoch_to_utc(time.get(), epoch);
        struct tm expected;
        // gmtime_r fails where the year does not fit in an int. Such values are still checked by
        // the way back below.
        if (time_t seconds = epoch; gmtime_r(&seconds, &expected)) {
            ASSERT_EQ(time->year, expected.tm_year + int64_t{1900});
            ASSERT_EQ(time->month, expected.tm_mon + 1);
            ASSERT_EQ(time->day, expected.tm_mday);
            ASSERT_EQ(time->hour * 3600 + time->minute * 60 + time->second,
                      expected.tm_hour * 3600 + expected.tm_min * 60 + expected.tm_sec);
        }
        // Without this the old epoch would still be in the record and the check could pass on it.
        time->epoch = 0;
        datelib_update_epoch(time.get(), nullptr);
        ASSERT_EQ(time->epoch, epoch);
    }
    for (int64_t epoch : {INT64_MIN, INT64_MIN + 1, int64_t{-1}, int64_t{0}, INT64_MAX}) {
        datelib_epoch_to_utc(time.get(), epoch);
        datelib_update_epoch(time.get(), nullptr);
        EXPECT_EQ(time->epoch, epoch);
    }
    // Two 400-year cycles of 146097 days are 292194 days and end at 2770-01-01; this is one day
    // less.
    datelib_epoch_to_utc(time.get(), 25245475200);
    EXPECT_EQ(show(time.get()), "2769-12-31 00:00:00");
}

TEST(DateEpoch, FixedOffsets) {
    record<datelib_time> time(datelib_time_new());
    // An offset need not be a whole hour or even a whole minute: -12600 is -3:30, 20700 is 5:45,
    // and 1 is a single second.
    for (int32_t offset : {-43200, -12600, 0, 1, 20700, 50400}) {
        datelib_set_offset_zone(time.get(), offset);
        for (int64_t epoch = -3'000'000'000; epoch < 5'000'000'000; epoch += 12'345'677) {
            datelib_epoch_to_local(time.get(), epoch);
            datelib_update_epoch(time.get(), nullptr);
            ASSERT_EQ(time->epoch, epoch);
        }
    }
    record<datelib_time> noon = civil("2020-06-01 12:00:00");
    // The offset is given without the summer hour, which the last argument adds: 3600 + 3600 =
    // 7200.
    datelib_set_abbr_zone(noon.get(), 3600, "CEST", 1);
    datelib_update_epoch(noon.get(), nullptr);
    EXPECT_EQ(noon->epoch, 1591005600); // 10:00 UTC
    EXPECT_EQ(datelib_current_offset(noon.get()), 7200);
}

// Wall-clock times that a change of the clocks skips or repeats.
TEST(DateEpoch, ClockChanges) {
    // A skipped time is read with the offset from before the change: 02:30 in Berlin at +1 is
    // 01:30 UTC. For repeated times the rows differ: Berlin's 02:30 is the second one, at +1, and
    // New York's 01:30 the first, at -4.
    struct {
        const char *zone, *local, *utc;
    } const cases[] = {
        {"Europe/Berlin", "2020-03-29 01:59:59", "2020-03-29 00:59:59"},
        {"Europe/Berlin", "2020-03-29 02:30:00", "2020-03-29 01:30:00"},
        {"Europe/Berlin", "2020-03-29 03:00:00", "2020-03-29 01:00:00"},
        {"Europe/Berlin", "2020-10-25 02:30:00", "2020-10-25 01:30:00"},
        {"America/New_York", "2020-03-08 02:00:00", "2020-03-08 07:00:00"},
        {"America/New_York", "2020-03-08 02:30:00", "2020-03-08 07:30:00"},
        {"America/New_York", "2020-11-01 01:30:00", "2020-11-01 05:30:00"},
        {"America/New_York", "2020-11-01 02:00:00", "2020-11-01 07:00:00"},
        {"America/New_York", "2080-07-01 12:00:00", "2080-07-01 16:00:00"},
    };
    for (const auto& test : cases) {
        record<datelib_timezone_info> info = zone(test.zone);
        EXPECT_EQ(instant(test.local, info.get())->epoch, instant(test.utc)->epoch) << test.zone << " " << test.local;
    }
}

TEST(DateEpoch, RelativeParts) {
    typedef datelib_relative_time relative;
    // AFTER_TODAY leaves out the starting day, so Monday from a Monday is a week later, while
    // FROM_TODAY stays put. With -7 days as well, a Monday leads to the Monday before, 2020-05-25.
    // OF_WEEK stays in a week that runs from Monday to Sunday, so Sunday 2020-06-07 goes back to
    // June 1.
    auto weekday = [](int32_t day, int32_t behavior, int64_t days = 0) {
        return relative{.d = days, .weekday = day, .weekday_behavior = behavior, .have_weekday_relative = 1};
    };
    // Counts working days: one from Friday is Monday, and five are the next Friday. From a
    // Saturday the first one is Monday; going back from a Sunday it is Friday.
    auto weekdays = [](int64_t amount) {
        return relative{.special_type = DATELIB_SPECIAL_WEEKDAYS, .special_amount = amount, .have_special_relative = 1};
    };
    // 2020-06-01 was a Monday.
    struct {
        // Fields out of range carry over: January 31 plus a month is February 31, which in 2019 is
        // March 3, unless first or last day of settles the day afterwards. Month 0 is December of
        // the year before. 146097 days are exactly 400 years.
        const char* from;
        relative move;
        const char* to;
    } const cases[] = {
        {"2019-01-31", {.m = 1}, "2019-03-03"},
        {"2019-01-31", {.m = 1, .first_last_day_of = DATELIB_LAST_DAY_OF}, "2019-02-28"},
        {"2019-01-31", {.m = 1, .first_last_day_of = DATELIB_FIRST_DAY_OF}, "2019-02-01"},
        {"2019-13-01", {}, "2020-01-01"},
        {"2019-00-01", {}, "2018-12-01"},
        {"2019-24-01", {}, "2020-12-01"},
        {"2019-03-00", {}, "2019-02-28"},
        {"2019-01-01 24:00:-1", {}, "2019-01-01 23:59:59"},
        {"2019-01-01", {.d = 146097 * 3}, "3219-01-01"},
        {"2019-01-01", {.d = -146097}, "1619-01-01"},
        {"2020-06-01", weekday(1, DATELIB_WEEKDAY_AFTER_TODAY), "2020-06-08"},
        {"2020-06-01", weekday(1, DATELIB_WEEKDAY_FROM_TODAY), "2020-06-01"},
        {"2020-06-03", weekday(1, DATELIB_WEEKDAY_AFTER_TODAY), "2020-06-08"},
        {"2020-06-03", weekday(1, DATELIB_WEEKDAY_FROM_TODAY), "2020-06-08"},
        {"2020-06-01", weekday(1, DATELIB_WEEKDAY_AFTER_TODAY, -7), "2020-05-25"},
        {"2020-06-07", weekday(1, DATELIB_WEEKDAY_OF_WEEK), "2020-06-01"},
        {"2020-06-03", weekday(0, DATELIB_WEEKDAY_OF_WEEK), "2020-06-07"},
        {"2020-06-05", weekdays(1), "2020-06-08"},
        {"2020-06-05", weekdays(5), "2020-06-12"},
        {"2020-06-05", weekdays(-1), "2020-06-04"},
        {"2020-06-06", weekdays(1), "2020-06-08"},
        {"2020-06-07", weekdays(-1), "2020-06-05"},
        {"2020-06-01", weekdays(-1), "2020-05-29"},
    };
    for (const auto& test : cases) {
        record<datelib_time> time = civil(test.from);
        time->relative = test.move;
        time->have_relative = 1;
        datelib_update_epoch(time.get(), nullptr);
        std::string expected = test.to;
        if (expected.size() == 10) expected += " 00:00:00";
        // No call to datelib_update_civil is needed, as datelib_update_epoch writes the moved date
        // back into the fields.
        EXPECT_EQ(show(time.get()), expected) << test.from;
        EXPECT_EQ(time->epoch, instant(expected.c_str())->epoch);
        // The move is cleared once applied, so that another update does not apply it again.
        EXPECT_FALSE(time->have_relative || time->relative.first_last_day_of || time->relative.have_weekday_relative);
    }
}

// What no 64-bit number of seconds reaches stays at the last one.
TEST(DateEpoch, HugeAmounts) {
    record<datelib_time> time = civil("2020-01-01");
    for (int64_t amount : {INT64_MAX, INT64_MIN}) {
        // A pointer to member, so the same checks run for each unit.
        for (int64_t datelib_relative_time::*field :
             {&datelib_relative_time::y, &datelib_relative_time::m, &datelib_relative_time::d,
              &datelib_relative_time::h, &datelib_relative_time::i}) {
            // A fresh copy for each amount, because the update changes the date it starts from.
            record<datelib_time> moved(datelib_time_copy(time.get()));
            moved->relative.*field = amount;
            moved->have_relative = 1;
            datelib_update_epoch(moved.get(), nullptr);
            if (field == &datelib_relative_time::i || field == &datelib_relative_time::h) {
                EXPECT_TRUE(amount < 0 ? moved->year < -1'000'000'000 : moved->year > 1'000'000'000);
            }
            EXPECT_TRUE(amount < 0 ? moved->epoch == INT64_MIN : moved->epoch == INT64_MAX);
            // Even at the limit the fields have to form a real month and day.
            EXPECT_TRUE(moved->month >= 1 && moved->month <= 12 && moved->day >= 1 && moved->day <= 31);
        }
    }
}

TEST(DateEpoch, ZoneSetters) {
    record<datelib_timezone_info> berlin = zone("Europe/Berlin");
    record<datelib_time> time = instant("2020-07-01 12:00:00");
    int64_t epoch = time->epoch;
    // The time has no zone yet, so there is no local time to switch to.
    EXPECT_EQ(datelib_apply_local(time.get(), 1), -1);
    datelib_epoch_to_local(time.get(), 0); // without a zone the civil fields stay
    EXPECT_EQ(show(time.get()), "2020-07-01 12:00:00");
    // Offset and abbreviation are those in force at the record's epoch, which is why the epoch was
    // computed first.
    datelib_set_rules_zone(time.get(), berlin.get());
    EXPECT_STREQ(time->tz_abbr, "CEST");
    EXPECT_EQ(time->utc_offset, 7200);
    datelib_update_civil(time.get());
    EXPECT_EQ(show(time.get()), "2020-07-01 14:00:00");
    EXPECT_EQ(time->epoch, epoch);
    // Zero switches the fields back to UTC, so 14:00 reads 12:00 again.
    EXPECT_EQ(datelib_apply_local(time.get(), 0), 0);
    EXPECT_EQ(show(time.get()), "2020-07-01 12:00:00");

    record<datelib_time> bare = civil("2020-07-01 14:00:00");
    // A time without a zone takes the one passed here and keeps it: 14:00 in Berlin's summer is
    // 12:00 UTC, the same epoch as above.
    datelib_update_epoch(bare.get(), berlin.get());
    EXPECT_EQ(bare->epoch, epoch);
    EXPECT_EQ(bare->zone_type, DATELIB_ZONE_ID);
}
