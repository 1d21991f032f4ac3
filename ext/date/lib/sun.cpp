/*
 * Works out when the sun rises, crosses the meridian and sets for a day and place, and converts
 * epochs to Julian days. datelib_sun_rise_set takes the sun's position at local noon from sun_at,
 * derives the transit from the sidereal time and puts rise and set at equal distances around it.
 * Angles are kept in degrees, since the small helpers convert for the library's radian functions;
 * 15 degrees make an hour.
 */
#include "calendar.h"

#include <cmath>

namespace {

constexpr double degree = 0.017453292519943295;
constexpr double radian = 57.29577951308232;

double sin_of(double degrees) { return sin(degrees * degree); }
double cos_of(double degrees) { return cos(degrees * degree); }
double full_circle(double degrees) { return degrees - 360 * floor(degrees / 360); }       // 0 to 360
double half_circle(double degrees) { return degrees - 360 * floor(degrees / 360 + 0.5); } // -180 to 180
double direction(double y, double x) { return atan2(y, x) * radian; }

struct sun_position {
    double right_ascension, declination; // degrees
    double distance;                     // astronomical units
};

// From the elements of the orbit, for days since 2000 January 0.0.
sun_position sun_at(double day) {
    double anomaly = full_circle(356.047 + 0.9856002585 * day);
    double perihelion = 282.9404 + 4.70935e-5 * day;
    double eccentricity = 0.016709 - 1.151e-9 * day;
    // One step towards solving Kepler's equation instead of a loop; radian turns the correction
    // into degrees, the unit of anomaly.
    double eccentric = anomaly + radian * eccentricity * sin_of(anomaly) * (1 + eccentricity * cos_of(anomaly));
    double x = cos_of(eccentric) - eccentricity;
    double y = sqrt(1 - eccentricity * eccentricity) * sin_of(eccentric);
    double distance = sqrt(x * x + y * y);
    double longitude = direction(y, x) + perihelion;
    if (longitude >= 360) longitude -= 360;

    double obliquity = 23.4393 - 3.563e-7 * day;
    x = distance * cos_of(longitude);
    y = distance * sin_of(longitude);
    // Turns the position from the ecliptic to the equator; z needs the old y, so it comes before y
    // is scaled.
    double z = y * sin_of(obliquity);
    y *= cos_of(obliquity);
    return {direction(y, x), direction(z, sqrt(x * x + y * y)), distance};
}

} // namespace

int datelib_sun_rise_set(datelib_time* time, double longitude, double latitude, double altitude, int upper_limb,
                         double* rise_hours, double* set_hours, int64_t* rise, int64_t* set, int64_t* transit) {
    int64_t old_epoch = time->epoch;
    time->hour = 12;
    time->minute = time->second = 0;
    datelib_update_epoch(time, nullptr);
    int64_t noon = time->epoch;
    time->epoch = old_epoch;

    datelib_time date = {};
    date.year = time->year;
    date.month = time->month;
    date.day = time->day;
    datelib_update_epoch(&date, nullptr);
    double midnight = static_cast<double>(date.epoch);

    // Midnight of 2000 January 1 gives -0.5, and 2 more make 1.5, which is noon in the count of
    // sun_at; the longitude shifts this to local noon.
    double day = datelib_j2000_day(date.epoch) + 2 - longitude / 360;
    double sidereal = full_circle(longitude + full_circle(818.9874 + 0.985647352 * day) + 180);
    sun_position sun = sun_at(day);
    double transit_hour = 12 - half_circle(sidereal - sun.right_ascension) / 15;
    if (upper_limb) altitude -= 0.2666 / sun.distance;
    double cosine =
        (sin_of(altitude) - sin_of(latitude) * sin_of(sun.declination)) / (cos_of(latitude) * cos_of(sun.declination));

    *transit = datelib_to_int64(midnight + 3600 * transit_hour);
    // The sun stays below the altitude: rise and set collapse into the transit, and the two hours
    // are left unwritten.
    if (cosine >= 1) {
        *rise = *set = *transit;
        return -1;
    }
    if (cosine <= -1) {
        *rise = add_capped(noon, -43200);
        *set = add_capped(noon, 43200);
        return 1;
    }
    // A cosine of 0 gives 90 degrees, so 6 hours on either side of the transit.
    double half_day = acos(cosine) * radian / 15;
    *rise_hours = transit_hour - half_day;
    *set_hours = transit_hour + half_day;
    *rise = datelib_to_int64(midnight + 3600 * *rise_hours);
    *set = datelib_to_int64(midnight + 3600 * *set_hours);
    return 0;
}

double datelib_julian_day(int64_t epoch) { return static_cast<double>(epoch) / 86400 + 2440587.5; }

double datelib_j2000_day(int64_t epoch) { return datelib_julian_day(epoch) - 2451545; }
