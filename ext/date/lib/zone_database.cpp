/*
 * Finds time zones by identifier, either in a database that brings its own index and data or in
 * the zone files of the system. For the system, datelib_identifier_list builds a sorted index on
 * first use, and the spelling lookup searches it without building it. datelib_timezone_info_read
 * opens the file, has datelib_zone_parse decode it and then fills in the location from zone.tab.
 * The index, the zone.tab table and the read buffer are static and shared by the callers in the
 * process.
 */
#include "calendar.h"
#include "zone_file.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr char zone_directory[] = "/usr/share/zoneinfo";
constexpr size_t zone_file_limit = 1 << 16; // real ones have some 4 kB

// The system database without its index, which takes a walk over the directory: made when someone asks for it.
datelib_zone_database system_database = {"0.system", 0, nullptr, nullptr};

// Persistent memory, which outlives the request as the static tables must. It is zeroed: the code
// below relies on that for string ends, null links and position 0.
template <typename T> T* lasting(size_t count) { return static_cast<T*>(pecalloc(count, sizeof(T), true)); }

datelib_zone_tab_entry** zone_tab() {
    static datelib_zone_tab_entry** table;
    // A failed read leaves the table null, so the next call tries again.
    if (!table) table = datelib_read_zone_tab();
    return table;
}

// Opens a file of the zone directory that begins as a zone; -1 when it is none. errno is EISDIR for a directory.
int open_zone_file(const char* relative, size_t* size) {
    char path[512];
    int length = snprintf(path, sizeof path, "%s/%s", zone_directory, relative);
    // snprintf returns the length it wanted, and a path cut short could name another file.
    if (length < 0 || static_cast<size_t>(length) >= sizeof path) {
        errno = ENAMETOOLONG;
        return -1;
    }
    // O_NONBLOCK keeps the open from waiting on a pipe without a writer, and O_NOCTTY keeps a
    // terminal from becoming the controlling one.
    int file = open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY);
    if (file < 0) return -1;
    struct stat status;
    char magic[4];
    // Held here because close may overwrite errno, which list_zone_files reads to tell directories
    // from other failures.
    int error = 0;
    if (fstat(file, &status) < 0) {
        error = errno;
    } else if (S_ISDIR(status.st_mode)) {
        error = EISDIR;
    } else if (!S_ISREG(status.st_mode) || status.st_size <= 20 || status.st_size > off_t{zone_file_limit} ||
               pread(file, magic, sizeof magic, 0) != sizeof magic || std::string_view(magic, sizeof magic) != "TZif") {
        // Not a regular file, not within 21 to 65536 bytes, or without the mark. The upper limit
        // is what lets datelib_timezone_info_read use a fixed buffer, and pread leaves the offset
        // at 0 for its read.
        error = EINVAL;
    }
    if (error) {
        close(file);
        errno = error;
        return -1;
    }
    *size = static_cast<size_t>(status.st_size);
    return file;
}

// Told by address, so a copy of the system database would be treated as an ordinary one with its
// own data.
bool is_system(const datelib_zone_database* database) { return database == &system_database; }

// Whatever comes from outside stays below the zone directory.
bool may_be_identifier(const char* identifier) { return *identifier && !strstr(identifier, ".."); }

// The identifier's file, spelled as asked for or, when there is none, as the index spells it.
int open_zone(const char* identifier, size_t* size) {
    if (!may_be_identifier(identifier)) return -1;
    int file = open_zone_file(identifier, size);
    if (file >= 0) return file;
    int count;
    // Called for its effect: it builds the index that datelib_canonical_identifier searches but
    // doesn't build.
    datelib_identifier_list(&system_database, &count);
    const char* canonical = datelib_canonical_identifier(identifier);
    // Getting the same pointer back means that the index has no such entry. Otherwise
    // "europe/paris" is tried again as "Europe/Paris".
    return canonical == identifier ? -1 : open_zone_file(canonical, size);
}

// Returns 0 for an entry to leave out. "posix" and "right" are trees that hold the same zones
// again, which would list them under second names.
int datelib_zone_dir_filter(const dirent* entry) {
    static const char* const skipped[] = {".", "..", "posix", "posixrules", "right"};
    for (const char* name : skipped) {
        if (strcmp(entry->d_name, name) == 0) return 0;
    }
    return !strstr(entry->d_name, ".list") && !strstr(entry->d_name, ".tab");
}

// Empty when there are none, or when one couldn't be opened for want of a descriptor.
std::vector<std::string> list_zone_files() {
    // Directories still to visit, relative to the zone directory; the empty string is that
    // directory itself. Using a stack keeps one directory open at a time.
    std::vector<std::string> directories = {""}, files;
    while (!directories.empty()) {
        std::string directory = directories.back();
        directories.pop_back();
        DIR* listing = opendir((std::string(zone_directory) + "/" + directory).c_str());
        // Gives up the whole walk, so that build_index doesn't keep an index with a subtree
        // missing.
        if (!listing) return {};
        while (const dirent* entry = readdir(listing)) {
            if (!datelib_zone_dir_filter(entry)) continue;
            std::string name = directory.empty() ? entry->d_name : directory + "/" + entry->d_name;
            size_t size;
            int file = open_zone_file(name.c_str(), &size);
            if (file >= 0) {
                close(file);
                files.push_back(name);
            } else if (errno == EISDIR) {
                directories.push_back(name);
            } else if (errno == EMFILE || errno == ENFILE) {
                // Other failures just skip the file, but here a good zone might be lost, so the
                // result is dropped as a whole.
                closedir(listing);
                return {};
            }
        }
        closedir(listing);
    }
    // find_entry does a binary search with the same comparison; the two must agree or entries
    // become unfindable.
    std::sort(files.begin(), files.end(), [](const std::string& a, const std::string& b) {
        return datelib_compare_nocase(a.c_str(), b.c_str()) < 0;
    });
    return files;
}

// Everyone's marks: an alias without a country at 0, "UTC" at 3, then 3 bytes for each zone of zone.tab, which a
// position finds 4 bytes further on.
void build_index() {
    std::vector<std::string> files = list_zone_files();
    if (files.empty()) return; // whoever asks next tries again
    // The extra entry stays zeroed, so the list also ends with a null id.
    datelib_zone_index_entry* index = lasting<datelib_zone_index_entry>(files.size() + 1);
    using namespace std::string_view_literals;
    // The literal needs its sv suffix because it contains a zero byte, at which a plain C string
    // would end.
    constexpr std::string_view marks = "1234\0??\1??"sv;
    unsigned char* data = lasting<unsigned char>(marks.size() + 3 * files.size());
    memcpy(data, marks.data(), marks.size());
    uint32_t used = marks.size();
    for (size_t i = 0; i < files.size(); i++) {
        index[i].id = pestrdup(files[i].c_str(), true);
        if (files[i] == "UTC") {
            index[i].position = 3;
        } else if (const datelib_zone_tab_entry* entry = datelib_zone_tab_lookup(zone_tab(), index[i].id)) {
            // With 10 bytes of marks, the first zone found gets position 6 and its bytes at 10, 11
            // and 12. An alias without an entry in zone.tab keeps position 0.
            index[i].position = used - 4;
            data[used++] = 1;
            data[used++] = static_cast<unsigned char>(entry->country_code[0]);
            data[used++] = static_cast<unsigned char>(entry->country_code[1]);
        }
    }
    system_database.index = index;
    system_database.index_size = static_cast<int32_t>(files.size());
    system_database.data = data;
}

// Binary search over low up to but not including high, ignoring case. An index not built yet has
// size 0 and so finds nothing.
const datelib_zone_index_entry* find_entry(const datelib_zone_database* database, const char* identifier) {
    int32_t low = 0, high = database->index_size;
    while (low < high) {
        int32_t middle = low + (high - low) / 2;
        int order = datelib_compare_nocase(identifier, database->index[middle].id);
        if (order == 0) return &database->index[middle];
        if (order < 0) {
            high = middle;
        } else {
            low = middle + 1;
        }
    }
    return nullptr;
}

} // namespace

const datelib_zone_database* datelib_system_database() { return &system_database; }

// When no zones can be listed, this gives null and a count of 0, and a later call tries to build
// the index again.
const datelib_zone_index_entry* datelib_identifier_list(const datelib_zone_database* database, int* count) {
    if (is_system(database) && !database->index) build_index();
    *count = database->index_size;
    return database->index;
}

// Returns either the index's own string or the very pointer passed in, which open_zone compares.
// Call datelib_identifier_list first, or there is nothing to search.
const char* datelib_canonical_identifier(const char* identifier) {
    const datelib_zone_index_entry* entry = find_entry(&system_database, identifier);
    return entry ? entry->id : identifier;
}

// Leaves *data untouched when it returns 0.
int datelib_database_seek(const unsigned char** data, const char* identifier, const datelib_zone_database* database) {
    const datelib_zone_index_entry* entry = find_entry(database, identifier);
    if (entry) *data = database->data + entry->position;
    return entry != nullptr;
}

// For the system database, a file that opens with a fitting size and mark is enough; its contents
// aren't parsed, so reading it may still fail.
int datelib_identifier_is_valid(const char* identifier, const datelib_zone_database* database) {
    if (!is_system(database)) return find_entry(database, identifier) != nullptr;
    size_t size;
    int file = open_zone(identifier, &size);
    if (file < 0) return 0;
    close(file);
    return 1;
}

datelib_timezone_info* datelib_timezone_info_read(const char* identifier, const datelib_zone_database* database,
                                                  int* error_code) {
    *error_code = DATELIB_ZONE_NOT_FOUND;
    if (!is_system(database)) {
        const unsigned char* data;
        if (!datelib_database_seek(&data, identifier, database)) return nullptr;
        return datelib_zone_parse(identifier, data, zone_file_limit, error_code);
    }

    // Nothing may be allocated on the request heap while the file is open: that can end the request.
    static unsigned char contents[zone_file_limit];
    size_t size;
    int file = open_zone(identifier, &size);
    if (file < 0) return nullptr;
    // open_zone_file has refused sizes above the buffer's. A short read, as when the file shrinks
    // meanwhile, counts as not found.
    ssize_t got = read(file, contents, size);
    close(file);
    if (got < 0 || static_cast<size_t>(got) != size) return nullptr;

    datelib_timezone_info* info = datelib_zone_parse(identifier, contents, size, error_code);
    if (!info) return nullptr;
    // A system file carries no location, so the parser has put in placeholders; its comment is
    // freed before being replaced. Zones missing from zone.tab keep the placeholders.
    if (const datelib_zone_tab_entry* entry = datelib_zone_tab_lookup(zone_tab(), identifier)) {
        _efree(info->location.comments);
        info->location.comments = _estrdup(entry->comments);
        memcpy(info->location.country_code, entry->country_code, 3);
        info->location.latitude = entry->latitude;
        info->location.longitude = entry->longitude;
        info->bc = 1;
    }
    return info;
}

// Reads a sign and then DDMM, DDDMM, DDMMSS or DDDMMSS. Returns the place after the digits, so
// that latitude and longitude can be read one after the other, or null when the form is wrong.
const char* datelib_parse_coordinate(const char* text, double* degrees) {
    if (*text != '+' && *text != '-') return nullptr;
    double sign = *text++ == '-' ? -1 : 1;
    size_t digits = strspn(text, "0123456789");
    if (digits < 4 || digits > 7) return nullptr;
    // An odd number of digits means three for the degrees. "+4852" gives 48 and 52, thus 175920
    // seconds, cut to 4886666 and returned as 48.86666.
    size_t degree_digits = digits % 2 ? 3 : 2;
    int parts[3] = {}; // degrees, minutes, seconds
    for (size_t i = 0; i < digits; i++) {
        int& part = parts[i < degree_digits ? 0 : (i - degree_digits) / 2 + 1];
        part = part * 10 + (text[i] - '0');
    }
    // Whole numbers, or a fifth decimal may be lost to rounding.
    int64_t cut = (parts[0] * 3600 + parts[1] * 60 + parts[2]) * int64_t{100000} / 3600;
    *degrees = sign * static_cast<double>(cut) / 100000;
    return text + digits;
}

// Folds case because the lookup compares without case: spellings that compare equal must fall into
// the same bucket.
uint32_t datelib_zone_tab_hash(const char* identifier) {
    uint32_t hash = 5381;
    for (; *identifier; identifier++) hash = hash ^ (hash << 5) ^ datelib_lower(*identifier);
    return hash % DATELIB_ZONE_TAB_BUCKETS;
}

const datelib_zone_tab_entry* datelib_zone_tab_lookup(datelib_zone_tab_entry* const* table, const char* identifier) {
    if (!table) return nullptr;
    const datelib_zone_tab_entry* entry = table[datelib_zone_tab_hash(identifier)];
    while (entry && datelib_compare_nocase(entry->id, identifier) != 0) entry = entry->next;
    return entry;
}

datelib_zone_tab_entry** datelib_read_zone_tab() {
    FILE* file = fopen("/usr/share/zoneinfo/zone.tab", "re");
    if (!file) return nullptr;
    datelib_zone_tab_entry** table = lasting<datelib_zone_tab_entry*>(DATELIB_ZONE_TAB_BUCKETS);
    char line[512];
    bool inside = false; // the rest of a line that was too long
    while (fgets(line, sizeof line, file)) {
        bool rest = inside;
        // fgets hands out a long line in pieces of 511 characters. The first is still parsed; the
        // others must not be taken for new lines.
        inside = !strchr(line, '\n');
        if (rest) continue;
        const char* at = line + strspn(line, " \t\r\v\f");
        if (!isalpha(static_cast<unsigned char>(at[0])) || !isalpha(static_cast<unsigned char>(at[1])) ||
            at[2] != '\t') {
            continue;
        }
        double latitude, longitude;
        const char* id = datelib_parse_coordinate(at + 3, &latitude);
        if (id) id = datelib_parse_coordinate(id, &longitude);
        if (!id || *id++ != '\t') continue;
        size_t length = strcspn(id, "\t\n");
        // Without a comments column this points at the line's end, and the comment becomes an
        // empty string.
        const char* comments = id + length + (id[length] == '\t');
        // An identifier must leave room for its zero byte, which comes from the zeroed entry.
        if (length >= sizeof(datelib_zone_tab_entry::id)) continue;
        datelib_zone_tab_entry* entry = lasting<datelib_zone_tab_entry>(1);
        memcpy(entry->country_code, at, 2);
        memcpy(entry->id, id, length);
        entry->latitude = latitude;
        entry->longitude = longitude;
        entry->comments = pestrndup(comments, strcspn(comments, "\t\n"), true);
        datelib_zone_tab_entry*& bucket = table[datelib_zone_tab_hash(entry->id)];
        // New entries go to the front of the chain, so a repeated identifier finds its last line.
        entry->next = bucket;
        bucket = entry;
    }
    fclose(file);
    return table;
}
