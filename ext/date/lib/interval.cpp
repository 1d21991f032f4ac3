/*
 * Measures the span between two times as an interval and moves a time forwards or backwards by
 * one. The difference puts the earlier time first, picks a clock both can be read on, subtracts
 * field by field and lets the normalizing step borrow across units until no field is negative.
 * Adding and subtracting work on a copy: the signed amounts go into its relative part, which is
 * then applied through the calendar if a date part is present, or as plain elapsed seconds if not.
 * Both ways settle the epoch first and derive the civil fields from it afterwards. Sums and
 * products that might overflow stop at the int64 limits.
 */
#include "calendar.h"

#include <cstdlib>
#include <cstring>

namespace {

constexpr int64_t day_seconds = 86400;

// The same rules, or the same offset from UTC at both ends: then the clocks on the wall can be compared.
bool share_clock(const datelib_time* a, const datelib_time* b) {
    // Both pointers are tested before the names are compared, since a time can be of the ID type
    // without rules attached.
    if (a->zone_type == DATELIB_ZONE_ID && b->zone_type == DATELIB_ZONE_ID && a->tz_info && b->tz_info &&
        strcmp(a->tz_info->name, b->tz_info->name) == 0) {
        return true;
    }
    // Different zones still qualify when their offsets happen to agree at these two instants.
    return datelib_current_offset(a) == datelib_current_offset(b);
}

// Shifting the epoch by the offset and then breaking it down as UTC yields the fields a wall clock
// at that offset would show. An offset of 0 gives plain UTC fields.
datelib_time civil_time(const datelib_time* time, int64_t utc_offset) {
    datelib_time civil = {};
    datelib_epoch_to_utc(&civil, add_capped(time->epoch, utc_offset));
    civil.microsecond = time->microsecond;
    return civil;
}

// Whole days in a span of seconds and microseconds that is not negative.
int64_t whole_days(int64_t seconds, int64_t microseconds) {
    // A negative microsecond part means the last second is not complete. 86400 seconds and -1
    // microsecond is therefore 86399 full seconds, which makes 0 days and not 1.
    return (microseconds < 0 ? seconds - 1 : seconds) / day_seconds;
}

// Decides between the two ways of moving. Hours and smaller units are left out on purpose, as they
// count as elapsed time.
bool has_date_part(const datelib_relative_time* interval) {
    return interval->y || interval->m || interval->d || interval->first_last_day_of ||
           interval->have_weekday_relative || interval->have_special_relative;
}

// Wipes the whole relative part before filling in the amounts, so a flag such as first_last_day_of
// has to be set after this call. The sign is 1 or -1.
void set_amounts(datelib_time* time, const datelib_relative_time* interval, int64_t sign) {
    time->relative = {};
    time->relative.y = mul_capped(interval->y, sign);
    time->relative.m = mul_capped(interval->m, sign);
    time->relative.d = mul_capped(interval->d, sign);
    time->relative.h = mul_capped(interval->h, sign);
    time->relative.i = mul_capped(interval->i, sign);
    time->relative.s = mul_capped(interval->s, sign);
    time->relative.us = mul_capped(interval->us, sign);
}

// Hours, minutes and seconds are elapsed time, whatever the clocks do meanwhile.
void move_by_time(datelib_time* time) {
    // A reference into the time itself; the steps below change the epoch and the microsecond but
    // leave these amounts alone.
    const datelib_relative_time& relative = time->relative;
    int64_t seconds = add_capped(mul_capped(relative.h, 3600), add_capped(mul_capped(relative.i, 60), relative.s));
    time->microsecond = add_capped(time->microsecond, relative.us);
    // Carries whole seconds out of the microseconds, in both directions: 1200000 becomes 200000
    // with one second more, and -1 becomes 999999 with one second less. It has to run before the
    // seconds go into the epoch.
    datelib_range_limit(0, 1000000, 1000000, &time->microsecond, &seconds);
    time->epoch = add_capped(time->epoch, seconds);
    if (time->zone_type == DATELIB_ZONE_ID && time->tz_info) datelib_set_rules_zone(time, time->tz_info);
}

// Marks the epoch as stale and the relative part as pending, so that the update works out the
// epoch from the civil fields plus the amounts.
void move_by_calendar(datelib_time* time) {
    time->have_relative = 1;
    time->epoch_uptodate = 0;
    datelib_update_epoch(time, nullptr);
}

// By the relative part.
datelib_time* finish_move(datelib_time* time, bool by_calendar) {
    if (by_calendar) move_by_calendar(time);
    else move_by_time(time);
    // Both moves leave a new epoch behind, and the civil fields have to be brought in line with
    // it. Clearing have_relative afterwards marks the amounts as used up, so they are not applied
    // a second time.
    datelib_update_civil(time);
    time->have_relative = 0;
    return time;
}

} // namespace

// The result is a new interval whose fields are not negative; the direction is held in invert
// alone, set when the first time is the later one.
datelib_relative_time* datelib_difference(const datelib_time* first, const datelib_time* second) {
    datelib_relative_time* interval = datelib_relative_new();
    interval->invert = datelib_compare_times(first, second) > 0;
    const datelib_time* one = interval->invert ? second : first;
    const datelib_time* two = interval->invert ? first : second;

    // Negating INT64_MIN would overflow, so that epoch is replaced by the largest positive value.
    int64_t elapsed = add_capped(two->epoch, one->epoch == INT64_MIN ? INT64_MAX : -one->epoch);
    // May be negative although the second time is not earlier: from 10.9 s to 12.1 s is 2 seconds
    // and -800000 microseconds. The carries further down settle it.
    int64_t microseconds = two->microsecond - one->microsecond;
    // Without a shared clock both offsets stay 0, and the two times are compared in UTC.
    int64_t one_offset = 0, two_offset = 0;
    if (share_clock(one, two)) {
        one_offset = datelib_current_offset(one);
        two_offset = datelib_current_offset(two);
    }
    // The distance as the wall clock shows it. If 2 hours go by while the clock is put forward by
    // one, elapsed is 7200 and on_clock 10800. If 10 minutes go by while it is put back by one
    // hour, on_clock is -3000, which subtracting the fields could not express sensibly.
    int64_t on_clock = add_capped(elapsed, two_offset - one_offset);
    // The comparison yields 1 for a negative microsecond part, so 86400 seconds less one
    // microsecond still counts as under a day. With elapsed at 82800 the result is then
    // 22:59:59.999999.
    if (one_offset != two_offset && on_clock - (microseconds < 0) < day_seconds) {
        // Less than a day on a clock that was changed meanwhile: the time that went by.
        interval->h = elapsed / 3600;
        interval->i = elapsed / 60 % 60;
        interval->s = elapsed % 60;
        interval->us = microseconds;
        // The order runs from the smallest unit up, because each carry can push the next field
        // below 0.
        datelib_range_limit(0, 1000000, 1000000, &interval->us, &interval->s);
        datelib_range_limit(0, 60, 60, &interval->s, &interval->i);
        datelib_range_limit(0, 60, 60, &interval->i, &interval->h);
        return interval;
    }

    datelib_time from = civil_time(one, one_offset);
    datelib_time to = civil_time(two, two_offset);
    // Plain differences, which may be negative. From 31 January to 1 March they are 2 months and
    // -30 days, left for the normalizing step to sort out.
    interval->y = to.year - from.year;
    interval->m = to.month - from.month;
    interval->d = to.day - from.day;
    interval->h = to.hour - from.hour;
    interval->i = to.minute - from.minute;
    interval->s = to.second - from.second;
    interval->us = microseconds;
    interval->days = whole_days(on_clock, microseconds);
    // The base is the later time for a forward interval and the earlier one for an inverted
    // interval, which fits the direction in which the months are walked.
    datelib_relative_normalize(interval->invert ? &from : &to, interval);
    return interval;
}

// Brings the fields into range, smallest first, and then turns negative days into days taken from
// real months. Since month lengths differ, the base date decides how much a borrowed month is
// worth.
void datelib_relative_normalize(const datelib_time* base, datelib_relative_time* interval) {
    datelib_range_limit(0, 1000000, 1000000, &interval->us, &interval->s);
    datelib_range_limit(0, 60, 60, &interval->s, &interval->i);
    datelib_range_limit(0, 60, 60, &interval->i, &interval->h);
    datelib_range_limit(0, 24, 24, &interval->h, &interval->d);
    datelib_range_limit(0, 12, 12, &interval->m, &interval->y);

    // Days come from the months before the base, or from those after it when the interval runs backwards.
    int64_t year = base->year, month = base->month;
    auto step = [&](int months) {
        month += months;
        datelib_range_limit(1, 13, 12, &month, &year);
    };
    // Moves nothing, but brings a base month outside 1 to 12 into range before its length is
    // looked up.
    step(0);
    // One month may not be enough. For 2 months and -30 days with a base of 1 March 2024, February
    // adds 29 and leaves -1, then January adds 31, which gives 0 months and 30 days. Inverted,
    // with a base of 31 January, January alone adds 31 and the result is 1 month and 1 day.
    while (interval->d < 0) {
        if (!interval->invert) step(-1);
        interval->d += datelib_month_days(year, month);
        interval->m--;
        if (interval->invert) step(1);
    }
    // The loop may have taken the months below 0, so they are carried into the years once more.
    datelib_range_limit(0, 12, 12, &interval->m, &interval->y);
}

// Returns a new time and leaves the given one untouched.
datelib_time* datelib_add_interval(const datelib_time* time, const datelib_relative_time* interval) {
    datelib_time* moved = datelib_time_copy(time);
    if (interval->have_weekday_relative || interval->have_special_relative) {
        // Weekday and special rules need their own fields, so the interval is taken over whole,
        // without applying the sign.
        moved->relative = *interval;
    } else {
        set_amounts(moved, interval, interval->invert ? -1 : 1);
        // Set after the amounts, because set_amounts clears the relative part.
        moved->relative.first_last_day_of = interval->first_last_day_of;
    }
    return finish_move(moved, has_date_part(interval));
}

// Subtracting an inverted interval moves forwards, hence the signs opposite to those in
// datelib_add_interval.
datelib_time* datelib_sub_interval(const datelib_time* time, const datelib_relative_time* interval) {
    datelib_time* moved = datelib_time_copy(time);
    set_amounts(moved, interval, interval->invert ? 1 : -1);
    return finish_move(moved, interval->y || interval->m || interval->d);
}
