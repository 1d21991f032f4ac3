// When the sun rises and sets.
#include <cmath>

#include "Vorn/runtime/vorn_parameters.h"
#include "date_module.h"
#include "main/kiv.h"

namespace {

void date_sun_common(vorn_execute_data* frame, vval* return_value, bool is_sunset) {
    int64_t epoch, format = SUNFUNCS_RET_STRING;
    double latitude, longitude, zenith, gmt_offset;
    return_value->set_false();
    if (!read_args(frame, epoch, OPTIONAL, format, latitude, longitude, zenith, gmt_offset)) return;
    const uint32_t count = frame->num_args();
    if (count < 3) latitude = vorn_ini_double("date.default_latitude");
    if (count < 4) longitude = vorn_ini_double("date.default_longitude");
    if (count < 5) zenith = vorn_ini_double(is_sunset ? "date.sunset_zenith" : "date.sunrise_zenith");
    if (format < SUNFUNCS_RET_TIMESTAMP || format > SUNFUNCS_RET_DOUBLE)
        return kiv_warn("Wrong return format given, pick one of SUNFUNCS_RET_TIMESTAMP, SUNFUNCS_RET_STRING "
                        "or SUNFUNCS_RET_DOUBLE");

    const date_instant instant(epoch);
    if (count < 6) gmt_offset = instant.zone.utc_offset / 3600.0;
    datelib_time time = instant.time;
    double rise_hours, set_hours;
    int64_t rise, set, transit;
    int status = datelib_sun_rise_set(&time, longitude, latitude, 90 - zenith, 1, &rise_hours, &set_hours, &rise, &set,
                                      &transit);
    _efree(time.tz_abbr);
    if (status != 0) return;
    if (format == SUNFUNCS_RET_TIMESTAMP) return return_value->set_long(is_sunset ? set : rise);

    double hours = (is_sunset ? set_hours : rise_hours) + gmt_offset;
    if (hours > 24 || hours < 0) hours -= std::floor(hours / 24) * 24;
    if (format == SUNFUNCS_RET_DOUBLE) return return_value->set_double(hours);
    int minutes = static_cast<int>(60 * (hours - std::trunc(hours)));
    return_value->set_new_string(vorn_strpprintf(0, "%02d:%02d", static_cast<int>(hours), minutes));
}

} // namespace

void fn_date_sunrise(vorn_execute_data* frame, vval* return_value) { date_sun_common(frame, return_value, false); }
void fn_date_sunset(vorn_execute_data* frame, vval* return_value) { date_sun_common(frame, return_value, true); }

void fn_date_sun_info(vorn_execute_data* frame, vval* return_value) {
    int64_t epoch;
    double latitude, longitude;
    if (!read_args(frame, epoch, latitude, longitude)) return return_value->set_false();

    static constexpr struct {
        std::string_view rise, set;
        double altitude;
        int upper_limb;
    } crossings[] = {
        {"sunrise", "sunset", -35.0 / 60, 1},
        {"civil_twilight_begin", "civil_twilight_end", -6, 0},
        {"nautical_twilight_begin", "nautical_twilight_end", -12, 0},
        {"astronomical_twilight_begin", "astronomical_twilight_end", -18, 0},
    };
    datelib_time time = date_instant(epoch).time;
    array_init(return_value);
    for (const auto& crossing : crossings) {
        double rise_hours, set_hours;
        int64_t rise, set, transit;
        int status = datelib_sun_rise_set(&time, longitude, latitude, crossing.altitude, crossing.upper_limb,
                                          &rise_hours, &set_hours, &rise, &set, &transit);
        auto add = [=](std::string_view name, int64_t moment) {
            if (status == 0) add_assoc_long(return_value, name, moment);
            else add_assoc_bool(return_value, name, status > 0); // above all day, or below
        };
        add(crossing.rise, rise);
        add(crossing.set, set);
        if (&crossing == crossings) add_assoc_long(return_value, "transit", transit);
    }
    _efree(time.tz_abbr);
}
