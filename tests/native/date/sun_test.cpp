/*
 * Checks sunrise, sunset and transit for a few places and dates, including days on which the sun
 * does not rise or set, and two conversions from epoch seconds to day numbers.
 */
#include "date_test.h"

TEST(DateSun, RiseAndSet) {
    struct {
        const char* date;
        double latitude, longitude;
        // 0 for a day with both events, 1 when the sun stays up, -1 when it stays down; in the
        // last case all three times fall together.
        int status;
        const char *rise, *set, *transit;
    } const cases[] = {
        {"2020-06-21", 31.7667, 35.2333, 0, "02:34", "16:47", "09:40"},
        {"2020-03-20", 0, 0, 0, "06:03:55", "18:10:43", "12:07:19"},
        {"2020-06-21", 80, 0, 1, "00:00", "00:00", "12:01"},
        {"2020-12-21", 80, 0, -1, "11:58", "11:58", "11:58"},
    };
    for (const auto& test : cases) {
        record<datelib_time> date = instant(test.date);
        int64_t epoch = date->epoch;
        double rise_hours = 0, set_hours = 0;
        int64_t rise, set, transit;
        // Longitude comes before latitude here, the other way round than in the table.
        EXPECT_EQ(datelib_sun_rise_set(date.get(), test.longitude, test.latitude, -35.0 / 60, 1, &rise_hours,
                                       &set_hours, &rise, &set, &transit),
                  test.status);
        EXPECT_EQ(date->epoch, epoch);
        auto clock = [](int64_t seconds) {
            record<datelib_time> time(datelib_time_new());
            datelib_epoch_to_utc(time.get(), seconds);
            // Drops the ten characters of the date and the space after them, so a row cannot tell
            // which day an event falls on.
            return show(time.get()).substr(11);
        };
        // Compares only the beginning, so a row may give minutes or seconds as it needs.
        EXPECT_EQ(clock(rise).rfind(test.rise, 0), 0u)
            << test.date << " " << clock(rise) << " " << clock(set) << " " << clock(transit);
        EXPECT_EQ(clock(set).rfind(test.set, 0), 0u)
            << test.date << " " << clock(rise) << " " << clock(set) << " " << clock(transit);
        EXPECT_EQ(clock(transit).rfind(test.transit, 0), 0u)
            << test.date << " " << clock(rise) << " " << clock(set) << " " << clock(transit);
        if (test.status == 0) {
            EXPECT_NEAR(rise_hours, static_cast<double>(rise - epoch) / 3600, 0.001);
        }
    }
    EXPECT_EQ(datelib_julian_day(0), 2440587.5);
    EXPECT_EQ(datelib_j2000_day(946728000), 0);
}
