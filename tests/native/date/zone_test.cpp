/*
 * Checks the reading of time zone data and the lookups made with it. Real zones are compared with
 * the C library instant by instant; zone files built in memory by small_zone go through parse to
 * reach rules and damage that installed files do not offer. Further tests cover the system
 * database, a database supplied by the caller, coordinates and abbreviations. The comparison with
 * the C library depends on process-wide state: a c_zone for the same identifier must be alive
 * while expect_as_c_library runs.
 */
#include "date_test.h"

#include "ext/date/lib/zone_file.h"

#include <cstring>
#include <ctime>
#include <fstream>
#include <iterator>

namespace {

// Switches the C library to a zone for a test.
struct c_zone {
    explicit c_zone(const char* identifier) {
        setenv("TZ", identifier, 1);
        // localtime_r need not look at TZ by itself, so each change of the variable has to be
        // followed by tzset.
        tzset();
    }
    ~c_zone() {
        // Removes TZ rather than putting back an earlier value.
        unsetenv("TZ");
        tzset();
    }
};

constexpr const char* zones[] = {
    "Europe/Berlin",    "Europe/Dublin",     "Europe/Lisbon",    "America/New_York", "America/St_Johns",
    "America/Santiago", "Africa/Casablanca", "Asia/Tokyo",       "Asia/Gaza",        "Australia/Lord_Howe",
    "Pacific/Apia",     "Pacific/Chatham",   "Antarctica/Troll", "Asia/Kathmandu",   "America/Nuuk",
};

// The ASSERT macros only leave this function, not the test that calls it, so callers wrap it in
// ASSERT_NO_FATAL_FAILURE to stop at the first wrong instant.
void expect_as_c_library(const datelib_timezone_info* info, int64_t epoch) {
    time_t seconds = epoch;
    struct tm expected;
    ASSERT_TRUE(localtime_r(&seconds, &expected));
    record<datelib_zone_offset> offset(datelib_zone_offset_at(epoch, info));
    ASSERT_EQ(offset->utc_offset, expected.tm_gmtoff) << info->name << " " << epoch;
    ASSERT_EQ(offset->is_dst, expected.tm_isdst) << info->name << " " << epoch;
    ASSERT_STREQ(offset->abbr, expected.tm_zone) << info->name << " " << epoch;
    ASSERT_LE(offset->transition_start, epoch);

    // To civil fields and back: the same instant, or the other one that the clocks show the same way.
    record<datelib_time> time(datelib_time_new());
    // The conversion gets its zone from the time itself, so type and zone have to be set before
    // it.
    time->zone_type = DATELIB_ZONE_ID;
    time->tz_info = const_cast<datelib_timezone_info*>(info);
    datelib_epoch_to_local(time.get(), epoch);
    // The C library counts years from 1900 and months from 0.
    ASSERT_EQ(time->year, expected.tm_year + int64_t{1900});
    ASSERT_EQ(time->month, expected.tm_mon + 1);
    ASSERT_EQ(time->day, expected.tm_mday);
    ASSERT_EQ(time->hour, expected.tm_hour);
    ASSERT_EQ(time->minute, expected.tm_min);
    ASSERT_EQ(time->second, expected.tm_sec);
    std::string before = show(time.get());
    // Rebuilds the epoch from the civil fields alone, then the fields from that epoch; the text
    // must come out unchanged.
    datelib_update_epoch(time.get(), nullptr);
    int64_t again = time->epoch;
    datelib_update_civil(time.get());
    ASSERT_EQ(show(time.get()), before) << info->name << " " << epoch;
    // When clocks go back, one reading stands for two instants. 02:30 in Berlin on 25 October 2020
    // is 00:30 UTC at +2 hours and 01:30 UTC at +1 hour. A different epoch is accepted only if its
    // offset differs too.
    if (again != epoch) {
        ASSERT_NE(datelib_current_offset(time.get()), expected.tm_gmtoff) << info->name << " " << epoch;
    }
}

std::string zone_bytes(const char* identifier) {
    // A file that cannot be opened gives an empty string, which the first parse in
    // RefusesDamagedFiles would then refuse.
    std::ifstream file(std::string("/usr/share/zoneinfo/") + identifier, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Writes the highest byte first: big_endian(258, 4) gives 0, 0, 1, 2. Negative values come in as
// unsigned, so -18000u ends up as the two's complement bytes FF FF B9 B0.
std::string big_endian(uint64_t value, int bytes) {
    std::string text;
    while (bytes--) text += static_cast<char>(value >> bytes * 8);
    return text;
}

record<datelib_timezone_info> parse(const std::string& data, int* error) {
    // A copy of the exact size, so that the sanitizer sees any step too far.
    std::unique_ptr<unsigned char[]> copy(new unsigned char[data.size()]);
    memcpy(copy.get(), data.data(), data.size());
    return record<datelib_timezone_info>(datelib_zone_parse("Test/Zone", copy.get(), data.size(), error));
}

// A zone file in parts that tests can change one by one before bytes joins them. The counts in the
// header are taken from the parts, so a test that adds a transition must extend times by eight
// bytes and time_types by one.
struct small_zone {
    // Six bytes a type: the offset in four, the daylight flag, and where its abbreviation starts
    // in abbr. Type 0 is EST at 0, type 1 is EDT at 4.
    std::string types = big_endian(-18000u, 4) + '\0' + '\0' + big_endian(-14400u, 4) + '\1' + '\4';
    // The explicit length keeps the zero bytes, which would otherwise end the string after EST.
    std::string abbr = std::string("EST\0EDT\0", 8);
    std::string times, time_types;
    // Nothing between the two newlines means that no rule follows the listed transitions.
    std::string footer = "\n\n";
    std::string indicators;

    std::string bytes() const {
        // The first block, for 32-bit times, has only zero counts and so no body; the second
        // header follows directly after its 44 bytes.
        std::string old = "TZif2" + std::string(15, '\0') + std::string(24, '\0');
        return old + "TZif2" + std::string(15, '\0') + big_endian(0, 4) + big_endian(indicators.size(), 4) +
               big_endian(0, 4) + big_endian(time_types.size(), 4) + big_endian(types.size() / 6, 4) +
               big_endian(abbr.size(), 4) + times + time_types + types + abbr + indicators + footer;
    }
};

} // namespace

TEST(DateZone, AgreesWithTheCLibraryAroundEveryTransition) {
    for (const char* identifier : zones) {
        record<datelib_timezone_info> info = zone(identifier);
        c_zone use(identifier);
        for (uint64_t i = 0; i < info->counts64.transition_count; i++) {
            // The offsets lie on both sides of each change, at the distances of half-hour, hour
            // and two-hour shifts, where readings are skipped or repeated.
            for (int64_t near : {-86400, -7200, -3601, -3600, -1800, -1, 0, 1, 1800, 3599, 3600, 7200, 86400}) {
                ASSERT_NO_FATAL_FAILURE(expect_as_c_library(info.get(), info->transition_times[i] + near));
            }
        }
    }
}

// Also before the first transition and long after the last one that files list.
TEST(DateZone, AgreesWithTheCLibraryForGeneratedInstants) {
    // The fixed seed makes every run test the same instants.
    std::mt19937_64 random(2);
    for (const char* identifier : zones) {
        record<datelib_timezone_info> info = zone(identifier);
        c_zone use(identifier);
        for (int i = 0; i < 5000; i++) {
            // Gives -4000000000 up to 15999999999, roughly the years 1843 to 2477. The cast comes
            // before the subtraction, which would wrap around in unsigned arithmetic.
            int64_t epoch = static_cast<int64_t>(random() % 20'000'000'000) - 4'000'000'000;
            ASSERT_NO_FATAL_FAILURE(expect_as_c_library(info.get(), epoch));
        }
    }
}

// A file may leave every later change to the rule at its end.
TEST(DateZone, ShortFileGivesTheSameTransitions) {
    record<datelib_timezone_info> full = zone("America/New_York");
    small_zone data;
    data.times = big_endian(1194156000, 8); // 4 November 2007
    data.time_types = std::string(1, '\0');
    data.footer = "\nEST5EDT,M3.2.0,M11.1.0\n";
    int error;
    record<datelib_timezone_info> small = parse(data.bytes(), &error);
    ASSERT_TRUE(small) << error;
    uint64_t count = small->counts64.transition_count;
    // One transition from the file and two for each of the 30 years from 2008 to 2037.
    ASSERT_EQ(count, 61u); // up to November 2037
    for (uint64_t i = 0; i < count; i++) {
        // Lines the lists up at their ends, as the full file also has the transitions before 2007.
        EXPECT_EQ(small->transition_times[i], full->transition_times[full->counts64.transition_count - count + i]);
    }
    // The step is about eleven and a half days and no whole number of hours, so the time of day
    // keeps shifting. The end is near the year 2603, far past the listed transitions, where only
    // the rule can answer.
    for (int64_t epoch = 1194156000; epoch < 20'000'000'000; epoch += 1'000'003) {
        ASSERT_EQ(datelib_is_dst_at(epoch, small.get()), datelib_is_dst_at(epoch, full.get())) << epoch;
    }
    // An instant in 2100 shows whether the copy took the rule along and not just the transitions.
    record<datelib_timezone_info> copy(datelib_timezone_info_copy(small.get()));
    EXPECT_EQ(datelib_is_dst_at(4'102'444'800 + 180 * 86400, copy.get()), 1); // July 2100
}

TEST(DateZone, EveryFormOfRule) {
    // Offsets in a rule count westwards, so EST5 is -18000, and daylight time is an hour ahead
    // unless the rule says otherwise. M3.2.0 is the second Sunday in March, by default at 02:00
    // local time: on 14 March 2100 that is 07:00 UTC. A time may be negative: M3.5.0/-1 is 23:00
    // on the Saturday, at three hours behind UTC 02:00 on Sunday.
    struct {
        // J60 is 1 March in every year because it skips 29 February, while a plain 59 counts from
        // zero and is 29 February in the leap year 2104. J365/25 ends at 01:00 daylight time on 1
        // January, which is midnight standard time and so the very moment the next year's daylight
        // time begins.
        const char* footer;
        const char* utc; // an instant, and what holds then
        // The names AAA and BBB do not occur in small_zone's abbreviations, so they can only come
        // from the rule.
        const char* expected;
    } const cases[] = {
        {"", "2100-07-01 00:00:00", "EST -18000 0"},
        {"broken rule", "2100-07-01 00:00:00", "EST -18000 0"},
        {"EST5EDT,M3.2.0,M11.1.0", "2100-03-14 06:59:59", "EST -18000 0"},
        {"EST5EDT,M3.2.0,M11.1.0", "2100-03-14 07:00:00", "EDT -14400 1"},
        {"<-03>3<-02>,M3.5.0/-1,M10.5.0/0", "2100-03-28 01:59:59", "-03 -10800 0"},
        {"<-03>3<-02>,M3.5.0/-1,M10.5.0/0", "2100-03-28 02:00:00", "-02 -7200 1"},
        {"AAA0BBB-2:30,J60/0,J365/23", "2104-02-29 23:59:59", "AAA 0 0"},
        {"AAA0BBB-2:30,J60/0,J365/23", "2104-03-01 00:00:00", "BBB 9000 1"},
        {"AAA0BBB,59/0,200/0", "2104-02-28 23:59:59", "AAA 0 0"},
        {"AAA0BBB,59/0,200/0", "2104-02-29 00:00:00", "BBB 3600 1"},
        {"NZST-12NZDT,M9.5.0,M4.1.0/3", "2100-01-01 00:00:00", "NZDT 46800 1"},
        {"AAA5BBB,0/0,J365/25", "2100-01-01 04:59:59", "BBB -14400 1"}, // daylight time for ever
        {"AAA5BBB,0/0,J365/25", "2100-01-01 05:00:00", "BBB -14400 1"},
    };
    for (const auto& test : cases) {
        small_zone data;
        data.footer = std::string("\n") + test.footer + "\n";
        // Without a usable rule the type of the last transition holds on, so these rows get one to
        // EST at 0. The others list none, which leaves every instant to the rule.
        if (!*test.footer || !strchr(test.footer, ',')) {
            data.times = big_endian(0, 8);
            data.time_types = std::string(1, '\0');
        }
        int error;
        record<datelib_timezone_info> info = parse(data.bytes(), &error);
        ASSERT_TRUE(info) << test.footer;
        record<datelib_zone_offset> offset(datelib_zone_offset_at(instant(test.utc)->epoch, info.get()));
        EXPECT_EQ(std::string(offset->abbr) + " " + std::to_string(offset->utc_offset) + " " +
                      std::to_string(offset->is_dst),
                  test.expected)
            << test.footer << " " << test.utc;
    }
}

TEST(DateZone, RefusesDamagedFiles) {
    std::string berlin = zone_bytes("Europe/Berlin");
    int error;
    ASSERT_TRUE(parse(berlin, &error));
    // Every proper beginning of a valid file has to be refused, with an error set, wherever the
    // cut falls.
    for (size_t size = 0; size < berlin.size(); size++) {
        ASSERT_FALSE(parse(berlin.substr(0, size), &error)) << size;
        ASSERT_NE(error, 0);
    }

    struct {
        const char* name;
        // Each row spoils one thing in a sound file with a single transition at 5 to type 1. Type
        // 2 does not exist, byte 11 is the second type's place in abbr and 8 is just past its end,
        // and three indicators do not fit two types. In the row for order the second transition is
        // also at 5, so equal times are refused as well.
        void (*damage)(small_zone&);
        int error;
    } const cases[] = {
        {"sound", [](small_zone&) {}, DATELIB_ZONE_OK},
        {"type of a transition", [](small_zone& z) { z.time_types = "\2"; }, DATELIB_ZONE_BAD_COUNTS},
        {"abbreviation of a type", [](small_zone& z) { z.types[11] = 8; }, DATELIB_ZONE_NO_ABBR},
        {"no types", [](small_zone& z) { z.types = z.times = z.time_types = ""; }, DATELIB_ZONE_BAD_COUNTS},
        {"indicators", [](small_zone& z) { z.indicators = "\1\1\1"; }, DATELIB_ZONE_BAD_COUNTS},
        {"order", [](small_zone& z) { z.times += big_endian(5, 8), z.time_types += "\1"; }, DATELIB_ZONE_UNORDERED},
        {"no footer", [](small_zone& z) { z.footer = ""; }, DATELIB_ZONE_BAD_COUNTS},
    };
    for (const auto& test : cases) {
        small_zone data;
        data.times = big_endian(5, 8);
        data.time_types = "\1";
        test.damage(data);
        // parse has to run before the next line, which reads the error it sets; a sound file must
        // reset it to zero.
        EXPECT_EQ(!parse(data.bytes(), &error), test.error != 0) << test.name;
        EXPECT_EQ(error, test.error) << test.name;
    }
    std::string first_version = berlin;
    // The byte after the four of the magic is the version, and zero stands for the first, which
    // has no 64-bit block.
    first_version[4] = 0;
    EXPECT_FALSE(parse(first_version, &error));
    EXPECT_EQ(error, DATELIB_ZONE_BAD_VERSION);
}

TEST(DateZone, Identifiers) {
    const datelib_zone_database* system = datelib_system_database();
    // Letter case does not matter. A directory, other files in the same tree and paths with dots
    // are no identifiers, even where the path would lead to a real zone.
    struct {
        const char* identifier;
        bool valid;
    } const cases[] = {
        {"Europe/Berlin", true},    {"europe/berlin", true},  {"UTC", true},        {"", false},
        {"Europe", false},          {"zone.tab", false},      {"tzdata.zi", false}, {"Nowhere/Else", false},
        {"../zoneinfo/UTC", false}, {"Europe/../UTC", false},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(datelib_identifier_is_valid(test.identifier, system), test.valid) << test.identifier;
        int error;
        record<datelib_timezone_info> info(datelib_timezone_info_read(test.identifier, system, &error));
        EXPECT_EQ(info != nullptr, test.valid) << test.identifier;
        EXPECT_EQ(error, test.valid ? DATELIB_ZONE_OK : DATELIB_ZONE_NOT_FOUND) << test.identifier;
    }

    record<datelib_timezone_info> berlin = zone("europe/berlin");
    // The name keeps the caller's spelling; datelib_canonical_identifier gives the proper one.
    EXPECT_STREQ(berlin->name, "europe/berlin");
    EXPECT_STREQ(berlin->location.country_code, "DE");
    EXPECT_DOUBLE_EQ(berlin->location.latitude, 52.5);
    // 13 degrees 22 minutes is 13.36666..., cut off after five decimals rather than rounded.
    EXPECT_DOUBLE_EQ(berlin->location.longitude, 13.36666);
    EXPECT_EQ(berlin->bc, 1);
    EXPECT_STREQ(zone("Asia/Calcutta")->location.country_code, "??");

    int count;
    const datelib_zone_index_entry* index = datelib_identifier_list(system, &count);
    EXPECT_GT(count, 400);
    std::string marks;
    for (int i = 0; i < count; i++) {
        // Strictly rising without regard to case, which also rules out two entries that differ
        // only in case.
        EXPECT_TRUE(!i || datelib_compare_nocase(index[i - 1].id, index[i].id) < 0) << index[i].id;
        // At an entry's position, byte 4 is 1 for a current zone and the next two hold the country
        // code.
        const unsigned char* data = system->data + index[i].position;
        std::string id = index[i].id;
        EXPECT_TRUE(id != "posixrules" && id != "zone.tab" && id != "tzdata.zi" && id.rfind("right/", 0) != 0) << id;
        if (id == "Europe/Berlin" || id == "UTC" || id == "Asia/Calcutta") {
            marks += id + (data[4] == 1 ? " current " : " alias ") + std::string(data + 5, data + 7) + "; ";
        }
    }
    // The text was put together in index order, so this also shows that each of the three occurs
    // exactly once.
    EXPECT_EQ(marks, "Asia/Calcutta alias ??; Europe/Berlin current DE; UTC current ??; ");
    EXPECT_STREQ(datelib_canonical_identifier("AMERICA/new_york"), "America/New_York");
}

TEST(DateZone, SuppliedDatabase) {
    small_zone data;
    data.footer = "\nEST5EDT,M3.2.0,M11.1.0\n";
    std::string stored = data.bytes();
    // Seven bytes replace seven, so the counts further on stay where they are: the new start marks
    // the zone as current and gives its country.
    stored.replace(0, 7, "KIV2\1US");
    // Coordinates are stored in hundred-thousandths of a degree, shifted to be positive: 13071416
    // is 130.71416, less 90 gives 40.71416. The comment follows with its length, 7, in front.
    stored += big_endian(13071416, 4) + big_endian(10599361, 4) + big_endian(7, 4) + "Eastern" + std::string(64, '\0');
    const datelib_zone_index_entry index[] = {{"Test/East", 0}, {"Test/Far", 0}};
    // The database only points to index and stored, so both have to outlive it and stored must not
    // change from here on.
    datelib_zone_database database = {"2030.1", 2, index, reinterpret_cast<const unsigned char*>(stored.data())};
    int error;
    record<datelib_timezone_info> info(datelib_timezone_info_read("test/east", &database, &error));
    ASSERT_TRUE(info) << error;
    EXPECT_STREQ(info->location.country_code, "US");
    EXPECT_STREQ(info->location.comments, "Eastern");
    EXPECT_NEAR(info->location.latitude, 40.71416, 1e-9);
    EXPECT_EQ(info->bc, 1);
    // With a database supplied, the zones of the system must not show through.
    EXPECT_FALSE(datelib_identifier_is_valid("Europe/Berlin", &database));
    EXPECT_FALSE(datelib_timezone_info_read("Europe/Berlin", &database, &error));
    EXPECT_EQ(error, DATELIB_ZONE_NOT_FOUND);
}

TEST(DateZone, Coordinates) {
    struct {
        const char* text;
        double latitude, longitude;
    } const cases[] = {
        {"+5230+01322", 52.5, 13.36666}, {"-0231-07827", -2.51666, -78.45}, {"+404251-0740023", 40.71416, -74.00638}};
    for (const auto& test : cases) {
        double latitude, longitude;
        // Returns where the number ended, so the longitude can be read from there; null means that
        // the text is no coordinate.
        const char* rest = datelib_parse_coordinate(test.text, &latitude);
        ASSERT_TRUE(rest);
        ASSERT_TRUE(datelib_parse_coordinate(rest, &longitude));
        EXPECT_DOUBLE_EQ(latitude, test.latitude);
        EXPECT_DOUBLE_EQ(longitude, test.longitude);
    }
    double ignored;
    // The sign is required, and the digits have to fit degrees with minutes or with minutes and
    // seconds: neither three nor eight do.
    for (const char* text : {"", "5230", "+523", "+52300000", "+x"}) {
        EXPECT_FALSE(datelib_parse_coordinate(text, &ignored)) << text;
    }
}

TEST(DateZone, Abbreviations) {
    struct {
        const char* word;
        // -1 stands for no offset given. The word comes first and the offset only chooses among
        // its rows: ist with 19800 is India, without an offset Jerusalem, and est stays at -18000
        // even when asked for 36000. An unknown word falls back on offset and is_dst, and finds
        // nothing without an offset.
        int64_t offset;
        int is_dst;
        const char* expected;
    } const cases[] = {
        {"CEST", -1, 0, "cest 1 7200 Europe/Berlin"},
        {"GMT", 3600, 0, "utc 0 0 UTC"},
        {"est", 36000, 0, "est 0 -18000 America/New_York"},
        {"ist", 19800, 0, "ist 0 19800 Asia/Calcutta"},
        {"ist", -1, 0, "ist 0 7200 Asia/Jerusalem"},
        {"xyz", 3600, 0, "cet 0 3600 Europe/Paris"},
        {"xyz", 3600, 1, "bst 1 3600 Europe/London"},
        {"xyz", -1, 0, "none"},
        {"", 3600, 0, "cet 0 3600 Europe/Paris"},
        {"Z", -1, 0, "z 0 0 -"},
        {"m", -1, 0, "m 0 43200 -"},
        {"y", -1, 0, "y 0 -43200 -"},
        {"j", -1, 0, "none"},
        {"chst", -1, 0, "chst 0 36000 Pacific/Guam"},
        {"ywt", -1, 0, "ywt 1 -28800 America/Dawson"},
    };
    for (const auto& test : cases) {
        const datelib_zone_abbr* row = abbreviation_search(test.word, test.offset, test.is_dst);
        std::string found = "none";
        if (row) {
            // Rows for single letters have no identifier, and the null pointer must not get into
            // the string.
            found = std::string(row->abbr) + " " + std::to_string(row->is_dst) + " " +
                    std::to_string(static_cast<int>(row->utc_offset)) + " " + (row->id ? row->id : "-");
        }
        EXPECT_EQ(found, test.expected) << test.word << " " << test.offset;
    }
    EXPECT_STREQ(abbreviation_table()->abbr, "acdt");
}
