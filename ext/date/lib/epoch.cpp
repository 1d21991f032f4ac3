/*
 * Converts between civil fields and the epoch in both directions, applying the relative part of a
 * date text on the way. Towards the epoch, datelib_update_epoch resolves the relative part in
 * fixed steps, normalizing in between, then reads the fields as if they were UTC and subtracts the
 * zone's offset. The way back shifts the epoch by the offset and splits it with set_civil. The
 * state lies in the datelib_time itself, so order matters: reading a rules zone needs a current
 * epoch. Sums are capped at the 64-bit limits.
 */
#include "calendar.h"
#include "zone_file.h"

#include <cstring>

namespace {

constexpr int64_t day_seconds = 86400;

void add_to(int64_t& field, int64_t amount) { field = add_capped(field, amount); }

// The last day is written as day 0 of the following month, which datelib_normalize turns into the
// real date. The caller must therefore normalize before it asks for a weekday.
void apply_day_of(datelib_time* time) {
    if (time->relative.first_last_day_of == DATELIB_FIRST_DAY_OF) time->day = 1;
    if (time->relative.first_last_day_of == DATELIB_LAST_DAY_OF) {
        time->day = 0;
        add_to(time->month, 1);
    }
}

// Goes to the first of the wanted month, or of the month after it for the last weekday;
// apply_weekday and the day amount do the rest. The relative months are used up here and zeroed,
// otherwise apply_amounts would add them a second time.
void start_special(datelib_time* time) {
    uint32_t type = time->relative.special_type;
    if (type != DATELIB_SPECIAL_WEEKDAY_OF_MONTH && type != DATELIB_SPECIAL_LAST_WEEKDAY) return;
    time->day = 1;
    add_to(time->month, add_capped(time->relative.m, type == DATELIB_SPECIAL_LAST_WEEKDAY));
    time->relative.m = 0;
}

void apply_weekday(datelib_time* time) {
    datelib_relative_time& relative = time->relative;
    int64_t today = datelib_weekday(time->year, time->month, time->day);
    if (relative.weekday_behavior == DATELIB_WEEKDAY_OF_WEEK) {
        // Weeks end with Sunday.
        int64_t weekday = relative.weekday;
        // Sunday counts as 7 on both sides. From a Sunday to Monday of the same week this gives 1
        // - 7 = -6, not +1.
        add_to(time->day, (weekday ? weekday : 7) - (today ? today : 7));
        return;
    }
    // A negative target -k means weekday k of the week before, with weeks starting on Sunday. On a
    // Wednesday (3), -1 gives -3 + 1 - 7 = -9 days, a Monday.
    if (relative.weekday < 0) {
        add_to(time->day, -today - relative.weekday - 7);
        return;
    }
    int64_t difference = relative.weekday - today;
    // With behavior 0 a difference of 0 moves on a week; with 1 it stays today. A negative day
    // amount, which apply_amounts adds later, also lets today stand: on a Monday, Monday with -7
    // days must end a week ago and not today.
    if (relative.d < 0 ? difference < 0 : difference <= -int64_t{relative.weekday_behavior}) difference += 7;
    add_to(time->day, difference);
}

void apply_amounts(datelib_time* time) {
    const datelib_relative_time& relative = time->relative;
    add_to(time->microsecond, relative.us);
    datelib_range_limit(0, 1000000, 1000000, &time->microsecond, &time->second); // the sum may look like UNSET
    add_to(time->second, relative.s);
    add_to(time->minute, relative.i);
    add_to(time->hour, relative.h);
    // Day, month and year are added without normalizing in between. 31 January 2018 plus a month
    // is 31 February here, which the caller carries to 3 March, or replaces first if a first or
    // last day is asked for.
    add_to(time->day, relative.d);
    add_to(time->month, relative.m);
    add_to(time->year, relative.y);
}

// Moves by a count of days from Monday to Friday.
void apply_weekdays(datelib_time* time) {
    int64_t amount = time->relative.special_amount;
    int64_t today = datelib_weekday(time->year, time->month, time->day);
    // Five weekdays are a full week, and the rest, -4 to 4, has the sign of the amount. Thursday
    // plus 2 gives 4 + 2 > 5, so two weekend days are added and it ends on Monday.
    int64_t rest = amount % 5;
    add_to(time->day, mul_capped(amount / 5, 7));
    int64_t skipped = 0; // weekend days passed on the way
    if (amount > 0) {
        if (rest == 0) {
            // Whole weeks from a weekend day must still end on a weekday: Sunday plus 5 is 7 - 2
            // days, a Friday.
            skipped = today == 0 ? -2 : today == 6 ? -1 : 0;
        } else {
            skipped = today == 6 ? 1 : today + rest > 5 ? 2 : 0;
        }
    } else {
        if (rest == 0) {
            // An amount of 0 also comes here, and moves a Saturday or Sunday on to Monday.
            skipped = today == 6 ? 2 : today == 0 ? 1 : 0;
        } else {
            skipped = today == 0 ? -1 : today + rest <= 0 ? -2 : 0;
        }
    }
    add_to(time->day, skipped + rest);
}

// Seconds from 1970-01-01 00:00:00 to the civil time as if it were UTC. What 64 bits can't hold ends at their limits.
int64_t civil_seconds(const datelib_time* time) {
    // So many years are about 9.5e18 seconds, more than 64 bits hold (9.2e18). Leaving early also
    // keeps the year in the range that datelib_day_number accepts.
    constexpr int64_t farthest_year = 300'000'000'000;
    if (time->year > farthest_year) return INT64_MAX;
    if (time->year < -farthest_year) return INT64_MIN;
    int64_t days = datelib_day_number(time->year, time->month, time->day);
    int64_t in_day = add_capped(mul_capped(time->hour, 3600), add_capped(mul_capped(time->minute, 60), time->second));
    // The first day of the range has no midnight in it: count from the next one.
    if (days < 0 && in_day >= 0) return add_capped(mul_capped(days + 1, day_seconds), in_day - day_seconds);
    return add_capped(mul_capped(days, day_seconds), in_day);
}

void set_moment(datelib_time* time, const datelib_zone_moment& moment) {
    time->utc_offset = moment.utc_offset;
    time->is_dst = moment.is_dst;
    datelib_replace_abbr(time, moment.abbr);
}

// A wall-clock time that a change of the clocks skips is read with the offset before the change. Of one that comes
// twice, the later is meant where its reading as UTC is past the change, otherwise the earlier.
int64_t zone_correction(int64_t local, const datelib_timezone_info* info) {
    datelib_zone_moment before = datelib_zone_moment_at(info, local);
    datelib_zone_moment after = datelib_zone_moment_at(info, add_capped(local, -int64_t{before.utc_offset}));
    if (before.utc_offset == after.utc_offset) return -int64_t{before.utc_offset};
    int64_t utc = add_capped(local, -int64_t{after.utc_offset});
    int64_t gap_start = add_capped(after.transition_start, int64_t{before.utc_offset} - after.utc_offset);
    bool inside = gap_start <= utc && utc < after.transition_start;
    return -int64_t{inside ? before.utc_offset : after.utc_offset};
}

// Takes seconds already shifted by the offset, so callers store the real epoch themselves.
// Rounding down keeps the time of day positive before 1970: -1 is day -1 with 86399 seconds,
// 23:59:59. The microseconds are left alone.
void set_civil(datelib_time* time, int64_t seconds) {
    int64_t days = floor_div(seconds, day_seconds);
    int32_t in_day = static_cast<int32_t>(seconds - days * day_seconds);
    datelib_date_from_day_number(days, &time->year, &time->month, &time->day);
    time->hour = in_day / 3600;
    time->minute = in_day / 60 % 60;
    time->second = in_day % 60;
    time->epoch_uptodate = 1;
    time->civil_uptodate = 1;
}

int64_t fixed_offset(const datelib_time* time) { return int64_t{time->utc_offset} + time->is_dst * 3600; }

} // namespace

// Works when end - start equals step. Division cuts towards zero, so a rest below start takes one
// step back: month 0 becomes 12 with carry -1, and month 24 becomes 12 with carry 1.
void datelib_range_limit(int64_t start, int64_t end, int64_t step, int64_t* value, int64_t* carry) {
    if (*value >= start && *value < end) return;
    int64_t steps = *value / step;
    int64_t rest = *value % step;
    if (rest < start) {
        rest += step;
        steps--;
    }
    *value = rest;
    *carry = add_capped(*carry, steps);
}

void datelib_normalize(datelib_time* time) {
    if (time->microsecond != UNSET) datelib_range_limit(0, 1000000, 1000000, &time->microsecond, &time->second);
    // Without a known second, minute and hour are not carried either, so UNSET fields never spill
    // into the date.
    if (time->second != UNSET) {
        datelib_range_limit(0, 60, 60, &time->second, &time->minute);
        datelib_range_limit(0, 60, 60, &time->minute, &time->hour);
        datelib_range_limit(0, 24, 24, &time->hour, &time->day);
    }
    // The month comes before the day, because the length of a month can be asked only for months 1
    // to 12.
    datelib_range_limit(1, 13, 12, &time->month, &time->year);
    if (time->day < 1 || time->day > datelib_month_days(time->year, time->month)) {
        datelib_shift_date(&time->year, &time->month, &time->day);
    }
}

void datelib_update_epoch(datelib_time* time, datelib_timezone_info* info) {
    datelib_relative_time& relative = time->relative;
    if (relative.have_special_relative) start_special(time);
    apply_day_of(time);
    datelib_normalize(time);
    if (relative.have_weekday_relative) {
        apply_weekday(time);
        datelib_normalize(time);
    }
    if (time->have_relative) apply_amounts(time);
    // Repeated because the amounts may have changed the month. For the last day of next month, 15
    // January becomes 31 January, then 31 February, and here day 0 of March, which is the end of
    // February.
    apply_day_of(time);
    datelib_normalize(time);
    // Weekdays are counted from the date that the other amounts lead to.
    if (relative.have_special_relative && relative.special_type == DATELIB_SPECIAL_WEEKDAYS) {
        apply_weekdays(time);
        datelib_normalize(time);
    }
    relative.special_type = DATELIB_NO_SPECIAL;
    relative.special_amount = 0;

    int64_t local = civil_seconds(time);
    time->epoch = local;
    if (time->zone_type == DATELIB_ZONE_OFFSET) {
        time->epoch = add_capped(local, -int64_t{time->utc_offset});
        time->is_localtime = 1;
    } else if (time->zone_type == DATELIB_ZONE_ABBR) {
        time->epoch = add_capped(local, -fixed_offset(time));
        time->is_localtime = 1;
    } else {
        // The time's own rules win over those passed in.
        if (time->zone_type == DATELIB_ZONE_ID) info = time->tz_info;
        if (info) {
            time->epoch = add_capped(local, zone_correction(local, info));
            time->is_localtime = 1;
            // Must follow the new epoch, from which it looks up offset, daylight flag and
            // abbreviation.
            datelib_set_rules_zone(time, info);
        }
    }
    time->epoch_uptodate = 1;
    // The cleared flags keep a second call from applying the relative part again.
    time->have_relative = 0;
    relative.first_last_day_of = DATELIB_NO_DAY_OF;
    relative.have_weekday_relative = 0;
    relative.have_special_relative = 0;
}

void datelib_settle(datelib_time* time, const datelib_time* before) {
    const datelib_relative_time& relative = time->relative;
    // Computed before datelib_update_epoch, which changes the microseconds and clears
    // have_relative. 900000 plus 200000 microseconds carry one second.
    const int64_t carried = floor_div(add_capped(time->microsecond, relative.us), 1000000) -
                            floor_div(time->microsecond, 1000000); // whole seconds that the microseconds add
    const int64_t amount = add_capped(add_capped(mul_capped(relative.h, 3600), mul_capped(relative.i, 60)),
                                      add_capped(relative.s, carried));
    const int64_t elapsed = before ? add_capped(before->epoch, time->have_relative ? amount : 0) : 0;
    datelib_update_epoch(time, nullptr);
    time->relative = {};
    // Example: clocks go from UTC+2 to UTC+1 at 01:00 UTC, and `before` is 00:30 UTC, shown as
    // 02:30. The fields alone give 01:30 UTC, which also shows 02:30, so the elapsed instant is
    // taken back.
    if (before && time->zone_type == DATELIB_ZONE_ID && time->tz_info == before->tz_info && time->epoch != elapsed &&
        civil_seconds(time) == add_capped(elapsed, datelib_zone_moment_at(time->tz_info, elapsed).utc_offset)) {
        time->epoch = elapsed;
        datelib_set_rules_zone(time, time->tz_info);
    }
    datelib_update_civil(time);
}

void datelib_complete(datelib_time* parsed, const datelib_time* now) {
    // Must be asked before the fields are filled in. With a time or date of its own, the text does
    // not mean the current instant, so `now` is no guide in a repeated hour.
    const bool has_own_time = parsed->hour != UNSET || parsed->have_date;
    fill_unset_fields(parsed, now, DATELIB_SHARE_RULES);
    datelib_settle(parsed, has_own_time ? nullptr : now);
}

// The zone type and rules stay, so a time with rules can be switched back by datelib_apply_local.
void datelib_epoch_to_utc(datelib_time* time, int64_t epoch) {
    set_civil(time, epoch);
    time->epoch = epoch;
    time->utc_offset = 0;
    time->is_dst = 0;
    time->is_localtime = 0;
}

void datelib_epoch_to_local(datelib_time* time, int64_t epoch) {
    if (time->zone_type == DATELIB_ZONE_OFFSET || time->zone_type == DATELIB_ZONE_ABBR) {
        set_civil(time, add_capped(epoch, fixed_offset(time)));
    } else if (time->zone_type == DATELIB_ZONE_ID) {
        datelib_zone_moment moment = datelib_zone_moment_at(time->tz_info, epoch);
        set_civil(time, add_capped(epoch, moment.utc_offset));
        time->utc_offset = moment.utc_offset;
        time->is_dst = moment.is_dst;
        datelib_time_set_abbr(time, moment.abbr);
    } else {
        // Without a zone the epoch and the civil fields keep their values.
        time->is_localtime = 0;
        time->have_zone = 0;
        return;
    }
    time->epoch = epoch;
    time->is_localtime = 1;
    time->have_zone = 1;
}

// Does not refresh the stored offset, daylight flag or abbreviation; datelib_settle has them set
// beforehand.
void datelib_update_civil(datelib_time* time) {
    set_civil(time, add_capped(time->epoch, datelib_current_offset(time)));
    time->is_localtime = 1;
    time->have_zone = 1;
}

int datelib_apply_local(datelib_time* time, int local) {
    if (!local) {
        datelib_epoch_to_utc(time, time->epoch);
        return 0;
    }
    if (!time->tz_info) return -1;
    datelib_epoch_to_local(time, time->epoch);
    return 0;
}

// Neither epoch nor fields are recomputed. Afterwards datelib_update_epoch keeps the clock
// reading, and datelib_update_civil keeps the instant.
void datelib_set_offset_zone(datelib_time* time, int32_t utc_offset) {
    _efree(time->tz_abbr);
    time->tz_abbr = nullptr;
    time->utc_offset = utc_offset;
    time->is_dst = 0;
    time->tz_info = nullptr;
    time->have_zone = 1;
    time->zone_type = DATELIB_ZONE_OFFSET;
}

// The offset comes without the daylight hour: -18000 with is_dst 1 counts as -14400.
void datelib_set_abbr_zone(datelib_time* time, int32_t utc_offset, const char* abbr, int is_dst) {
    datelib_replace_abbr(time, abbr);
    time->utc_offset = utc_offset;
    time->is_dst = is_dst;
    time->tz_info = nullptr;
    time->have_zone = 1;
    time->zone_type = DATELIB_ZONE_ABBR;
}

void datelib_set_rules_zone(datelib_time* time, datelib_timezone_info* info) {
    set_moment(time, datelib_zone_moment_at(info, time->epoch));
    time->tz_info = info;
    time->have_zone = 1;
    time->zone_type = DATELIB_ZONE_ID;
}

int32_t datelib_current_offset(const datelib_time* time) {
    if (time->zone_type == DATELIB_ZONE_OFFSET || time->zone_type == DATELIB_ZONE_ABBR) {
        return static_cast<int32_t>(fixed_offset(time));
    }
    if (time->zone_type == DATELIB_ZONE_ID && time->tz_info) {
        // Looked up anew, so it follows the epoch even if utc_offset is old. The daylight hour is
        // already included.
        return datelib_zone_moment_at(time->tz_info, time->epoch).utc_offset;
    }
    return 0;
}
