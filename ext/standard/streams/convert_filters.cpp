// Filters that convert: base64 and quoted-printable, in both directions. A conversion takes the data in pieces of any
// size and keeps what it can't finish yet.
#include <array>
#include <cstring>
#include <utility>

#include "Vorn/base/vorn_operators.h"
#include "ext/standard/strings/transform.h"
#include "main/streams/stream_calls.h"

// A const object is private to its source file by default; this earlier declaration gives the
// definition at the end external linkage.
extern const kiv_stream_filter_factory kiv_convert_filter_factory;

namespace {

// What a conversion writes, in the stream's kind of memory.
struct conversion_output {
    // Chooses the allocator, and must match the stream, because the finished buffer is handed to
    // one of its buckets.
    bool persistent;
    char* bytes = nullptr;
    size_t length = 0, size = 0;

    // Reserves space and counts it as written at once, so the caller must fill all of it. The
    // pointer holds only until the next call, which may move the buffer.
    char* room(size_t more) {
        if (more > size - length) {
            // Doubling keeps many small writes cheap: with 95 of 100 bytes used, 10 more make the
            // size 200. The first call allocates just what is asked for.
            size = std::max(length + more, 2 * size);
            bytes = static_cast<char*>(perealloc(bytes, size, persistent));
        }
        char* at = bytes + length;
        length += more;
        return at;
    }
    void put(char c) { *room(1) = c; }
    void put(std::string_view text) {
        // An empty view may have a null pointer, which memcpy must not be given.
        if (text.size()) std::memcpy(room(text.size()), text.data(), text.size());
    }
};

// The common head of the conversions. They live in zeroed memory and no constructor runs, so zero
// must be a valid start for every field a conversion adds.
struct kiv_conv {
    // Both are false for an invalid sequence. After finish() more may follow.
    bool (*convert)(kiv_conv* conversion, std::string_view input, conversion_output* output);
    void (*finish)(kiv_conv* conversion, conversion_output* output);
    char* line_break; // null: none are written, or each line shows its own
    size_t line_break_length;

    std::string_view line_end() const { return {line_break, line_break_length}; }
};

constexpr char base64_digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Collects bytes in held until there are three, across calls if need be, so the borders between
// pieces don't show in the output. Padding is written only by end().
struct base64_encoder : kiv_conv {
    uint32_t line_length, left; // left: on this line
    uint32_t held_count;
    unsigned char held[3];

    void put_group(conversion_output* output) {
        const uint32_t count = std::exchange(held_count, 0); // first: the filter outlives the memory limit
        // The break comes before a group that no longer fits, never after the last one. With a
        // line length of 10 each line holds two groups, 8 characters, since the 2 left are too few
        // for a third.
        if (line_break && left < 4) {
            output->put(line_end());
            left = line_length;
        }
        // Without line breaks this wraps below zero, which doesn't matter because left is then
        // never looked at.
        left -= 4;
        uint32_t bits = held[0] << 16 | held[1] << 8 | held[2];
        char* to = output->room(4);
        // A group of n bytes gives n + 1 digits and is filled up with "=". The single byte "M"
        // becomes "TQ==".
        for (uint32_t i = 0; i < 4; ++i) to[i] = i <= count ? base64_digits[bits >> (18 - 6 * i) & 63] : '=';
    }
    static bool run(kiv_conv* conversion, std::string_view input, conversion_output* output) {
        auto* self = static_cast<base64_encoder*>(conversion);
        for (char c : input) {
            self->held[self->held_count++] = static_cast<unsigned char>(c);
            if (self->held_count == 3) self->put_group(output);
        }
        return true;
    }
    static void end(kiv_conv* conversion, conversion_output* output) {
        auto* self = static_cast<base64_encoder*>(conversion);
        if (!self->held_count) return;
        // Clears what the previous group left behind, which would otherwise leak into the last
        // digit.
        std::memset(self->held + self->held_count, 0, 3 - self->held_count);
        self->put_group(output);
    }
};

struct base64_decoder : kiv_conv {
    // bits takes in six bits per digit, and only its lowest bit_count bits are still to be
    // written. For "TQ==", T and Q bring 12 bits; the upper 8 are written as "M" and 4 remain,
    // which is why the "=" is accepted.
    uint32_t bits, bit_count;
    bool ended; // by "="

    static bool run(kiv_conv* conversion, std::string_view input, conversion_output* output) {
        static constexpr auto values = [] {
            std::array<int8_t, 256> table;
            table.fill(-1);
            for (int8_t i = 0; i < 64; ++i) table[static_cast<unsigned char>(base64_digits[i])] = i;
            return table;
        }();
        auto* self = static_cast<base64_decoder*>(conversion);
        for (char c : input) {
            int value = values[static_cast<unsigned char>(c)];
            if (value >= 0) {
                // Data after the padding is invalid, also in a later piece, since ended is never
                // reset.
                if (self->ended) return false;
                self->bits = self->bits << 6 | static_cast<uint32_t>(value);
                self->bit_count += 6;
                if (self->bit_count < 8) continue;
                self->bit_count -= 8;
                // The cast keeps the low 8 bits and so drops older ones that were written before.
                output->put(static_cast<char>(self->bits >> self->bit_count));
            } else if (c == '=' && !self->ended) {
                // After two or three characters of a group, which leave 4 or 2 bits.
                if (self->bit_count != 2 && self->bit_count != 4) return false;
                self->ended = true;
            } // else white space and the like
        }
        return true;
    }
    static void end(kiv_conv*, conversion_output*) {} // what is left is no whole byte
};

bool is_blank(char c) { return c == ' ' || c == '\t'; }

// Encodes byte by byte but keeps line breaks as they are, unless binary is set. Only a partly seen
// line break is held over between calls.
struct quoted_printable_encoder : kiv_conv {
    uint32_t line_length, left; // left: on this line
    bool binary, force_encode_first;
    // The count is enough to restore the held characters, because they equal the start of
    // line_break.
    size_t matched; // of a line break that may be coming

    // Every line keeps room for the "=" that continues it.
    void need(uint32_t count, conversion_output* output) {
        // Asks for more than count, so one column stays free for the "=". With 3 left an encoded
        // byte moves to the next line; with 4 it fits. The shortest permitted line, 4, therefore
        // always has room for one.
        if (!line_break || left > count) return;
        output->put('=');
        output->put(line_end());
        left = line_length;
    }
    void put_plain(char c, conversion_output* output) {
        // Doesn't check the room itself, so need(1) must come first.
        output->put(c);
        if (line_break) --left;
    }
    void put_encoded(char c, conversion_output* output) {
        static constexpr char digits[] = "0123456789ABCDEF";
        need(3, output);
        char* to = output->room(3);
        to[0] = '=';
        // The cast keeps a byte above 127 from becoming a negative index where char is signed.
        to[1] = digits[static_cast<unsigned char>(c) >> 4];
        to[2] = digits[c & 15];
        if (line_break) left -= 3;
    }
    void put(char c, conversion_output* output) {
        // Bytes above 127 are encoded whether char is signed, when they are below 32, or unsigned,
        // when they are above 126. Blanks that may stay plain don't come through here.
        if (c <= 32 || c > 126 || c == '=') return put_encoded(c, output);
        need(1, output);
        // Must follow need(), which may have begun a new line; only then does a full left show
        // that this character is the first on it.
        if (force_encode_first && left == line_length) put_encoded(c, output);
        else put_plain(c, output);
    }

    // What was held back was no line break after all.
    void put_held(conversion_output* output) {
        size_t count = std::exchange(matched, 0);
        // These go through put() like any other byte, so a lone "\r" comes out as "=0D".
        for (size_t i = 0; i < count; ++i) put(line_break[i], output);
    }

    static bool run(kiv_conv* conversion, std::string_view input, conversion_output* output) {
        auto* self = static_cast<quoted_printable_encoder*>(conversion);
        // In binary mode line breaks are data like the rest, and "\r\n" becomes "=0D=0A".
        bool finds_breaks = self->line_break && !self->binary;
        std::string_view line_end = self->line_end();
        size_t blanks_end = 0; // of the run of blanks that we are in
        bool blanks_end_line = false;
        for (size_t i = 0; i < input.size();) {
            char c = input[i];
            // matched stays below the length of the line break, as it is reset on reaching it, so
            // the index is in range.
            if (finds_breaks && c == line_end[self->matched]) {
                ++i;
                if (++self->matched < line_end.size()) continue;
                self->matched = 0;
                output->put(line_end);
                self->left = self->line_length;
                continue;
            }
            if (self->matched) {
                // i isn't advanced, so the same character is tested again with nothing held. In
                // "\r\r\n" the first "\r" is encoded and the other two characters form the break.
                self->put_held(output); // and then look again: a line break may start here
                continue;
            }
            ++i;
            if (self->binary || !is_blank(c)) {
                self->put(c, output);
                continue;
            }
            // Blanks before a line break would get lost on the way, and what follows the input may be one.
            if (i > blanks_end) {
                // Found once for a run of blanks and then reused until i passes it, so a long run
                // isn't searched again for each blank.
                blanks_end = std::min(input.find_first_not_of(" \t", i), input.size());
                std::string_view rest = input.substr(blanks_end);
                // The second test holds when the rest is empty or only the beginning of a line
                // break. The blank in a piece that ends with "a " is thus encoded as "=20",
                // because the next piece may start with the break.
                blanks_end_line = finds_breaks && (rest.starts_with(line_end) || line_end.starts_with(rest));
            }
            if (blanks_end_line) {
                self->put_encoded(c, output);
            } else {
                self->need(1, output);
                self->put_plain(c, output);
            }
        }
        return true;
    }
    static void end(kiv_conv* conversion, conversion_output* output) {
        // A line break begun but not completed is written as encoded data, so nothing is lost.
        static_cast<quoted_printable_encoder*>(conversion)->put_held(output);
    }
};

// Works as a state machine whose place survives between calls, so an escape or a line break may be
// split at any point.
struct quoted_printable_decoder : kiv_conv {
    // TEXT must stay first: its value is zero, which is how a new decoder starts.
    enum { TEXT, ESCAPE, SECOND_DIGIT, BLANKS, LINE_END } place;
    int first_digit;
    size_t matched; // of the line break

    static bool run(kiv_conv* conversion, std::string_view input, conversion_output* output) {
        auto* self = static_cast<quoted_printable_decoder*>(conversion);
        std::string_view line_end = self->line_end();
        for (size_t i = 0; i < input.size();) {
            char c = input[i];
            int digit = vorn_hex_digit(c);
            switch (self->place) {
            case TEXT: {
                // Copies everything up to the next "=" in one go. If there is none, i ends up past
                // the input and the loop stops.
                size_t end = std::min(input.find('=', i), input.size());
                output->put(input.substr(i, end - i));
                i = end + 1;
                if (end < input.size()) self->place = ESCAPE;
                break;
            }
            case ESCAPE:
                // Blanks between the "=" and the line break are skipped, as they may have been
                // added on the way.
                if (is_blank(c)) {
                    self->place = BLANKS;
                } else if (line_end.empty() ? c == '\r' || c == '\n' : c == line_end[0]) {
                    self->place = LINE_END;
                    // Leaves the character for LINE_END to match. The exception is "\r" with no
                    // line break set: it is taken here, and LINE_END then only has to skip a "\n"
                    // that may follow.
                    if (c != '\r' || !line_end.empty()) break; // it is taken there
                } else {
                    if (digit < 0) return false;
                    self->first_digit = digit;
                    self->place = SECOND_DIGIT;
                }
                ++i;
                break;
            case SECOND_DIGIT:
                if (digit < 0) return false;
                output->put(static_cast<char>(self->first_digit << 4 | digit));
                self->place = TEXT;
                ++i;
                break;
            case BLANKS:
                if (is_blank(c)) ++i;
                else if (line_end.empty() || c != line_end[0]) return false;
                else self->place = LINE_END;
                break;
            case LINE_END:
                if (line_end.empty()) {
                    // Any other character is left for TEXT, so "\r", "\n" and "\r\n" all end a
                    // continued line.
                    if (c == '\n') ++i;
                    self->place = TEXT;
                } else if (c == line_end[self->matched]) {
                    ++i;
                    if (++self->matched < line_end.size()) break;
                    self->matched = 0;
                    self->place = TEXT;
                } else { // it was no line break after all
                    // The part that had matched is written as text, and c isn't consumed, so TEXT
                    // looks at it next.
                    output->put(line_end.substr(0, std::exchange(self->matched, 0)));
                    self->place = TEXT;
                }
            }
        }
        return true;
    }
    // Leaves the state alone, so a flush between the "=4" and "1" of one escape doesn't break it.
    static void end(kiv_conv*, conversion_output*) {}
};

vval* find_option(vval* options, const char* name) {
    // options is null when the filter got no parameters. The entry found may be a reference, so it
    // is followed to the value.
    vval* value = options ? vorn_hash_str_find(options->arr, name) : nullptr;
    return value ? vval_deref(value) : nullptr;
}
bool is_set(vval* options, const char* name) {
    vval* value = find_option(options, name);
    return value && vorn_is_true(value);
}

// Copies the line break into memory that the conversion owns. A missing or empty option falls back
// to otherwise, and if that is empty too, line_break stays null.
void read_line_break(kiv_conv* conversion, vval* options, std::string_view otherwise, bool persistent) {
    vval* given = find_option(options, "line-break-chars");
    vorn_string* text = given ? vval_get_string(given) : vorn_empty_string;
    std::string_view line_break = text->len ? vorn_view(text) : otherwise;
    if (line_break.size()) {
        conversion->line_break = static_cast<char*>(pemalloc(line_break.size(), persistent));
        conversion->line_break_length = line_break.size();
        std::memcpy(conversion->line_break, line_break.data(), line_break.size());
    }
    // Must come last, since line_break may be a view into this text.
    vorn_string_release(text);
}

// Lines are only broken where a group, or an encoded byte and "=", fits.
template <class Encoder> void read_line_length(Encoder* encoder, vval* options, bool persistent) {
    vval* given = find_option(options, "line-length");
    int64_t length = given ? vval_get_long(given) : 0;
    // Without a usable length no lines are broken, and the option for the line break isn't read.
    // Four columns are the least that hold a base64 group, or an encoded byte with its "=".
    if (length < 4) return;
    // Larger lengths are cut to the limit, not wrapped to a short one.
    encoder->line_length = encoder->left = static_cast<uint32_t>(std::min<int64_t>(length, UINT32_MAX));
    read_line_break(encoder, options, "\r\n", persistent);
}

void read_options(base64_encoder* encoder, vval* options, bool persistent) {
    read_line_length(encoder, options, persistent);
}
void read_options(base64_decoder*, vval*, bool) {}
void read_options(quoted_printable_encoder* encoder, vval* options, bool persistent) {
    read_line_length(encoder, options, persistent);
    encoder->binary = is_set(options, "binary");
    encoder->force_encode_first = is_set(options, "force-encode-first");
}
void read_options(quoted_printable_decoder* decoder, vval* options, bool persistent) {
    // The empty fallback makes the decoder accept the usual line breaks instead of one fixed
    // sequence.
    read_line_break(decoder, options, "", persistent);
}

template <class Conversion> kiv_conv* create_conversion(vval* options, bool persistent) {
    // The zeroed memory matters: the options only set what was asked for, and counters, flags and
    // line_break rely on starting at zero.
    auto* conversion = static_cast<Conversion*>(pecalloc(1, sizeof(Conversion), persistent));
    conversion->convert = Conversion::run;
    conversion->finish = Conversion::end;
    read_options(conversion, options, persistent);
    return conversion;
}

constexpr struct {
    const char* name;
    kiv_conv* (*create)(vval* options, bool persistent);
} conversions[] = {
    {"base64-encode", create_conversion<base64_encoder>},
    {"base64-decode", create_conversion<base64_decoder>},
    {"quoted-printable-encode", create_conversion<quoted_printable_encoder>},
    {"quoted-printable-decode", create_conversion<quoted_printable_decoder>},
};

struct kiv_convert_filter {
    kiv_conv* conversion;
    char* name; // as it was asked for
};

// Runs every waiting bucket through the conversion and gathers the results in a single new bucket.
// Input that yields nothing yet, such as one byte for base64, still passes without adding a
// bucket.
int convert_buckets(kiv_stream* stream, kiv_stream_filter* filter, kiv_stream_bucket_brigade* in,
                    kiv_stream_bucket_brigade* out, size_t* consumed, int flags) {
    auto* data = static_cast<kiv_convert_filter*>(filter->abstract.ptr);
    kiv_conv* conversion = data->conversion;
    conversion_output output{.persistent = stream->is_persistent != 0};
    size_t total = 0;
    while (kiv_stream_bucket* bucket = in->head) {
        kiv_stream_bucket_unlink(bucket);
        bool is_valid = conversion->convert(conversion, {bucket->buf, bucket->buflen}, &output);
        // Must come before the reference is given up, as the bucket may be gone afterwards.
        total += bucket->buflen;
        kiv_stream_bucket_delref(bucket);
        if (is_valid) continue;
        // On invalid input everything converted during this call is dropped, and buckets not yet
        // reached stay in the brigade.
        pefree(output.bytes, output.persistent);
        kiv_warn("stream filter (%s): invalid byte sequence", data->name);
        return PSFS_ERR_FATAL;
    }
    // A flush finishes the conversion just as closing does, so base64 may be padded in the middle
    // of a stream.
    if (flags != PSFS_FLAG_NORMAL) conversion->finish(conversion, &output);
    if (output.length)
        kiv_stream_bucket_append(out, kiv_stream_bucket_new(stream, output.bytes, output.length, 1, output.persistent));
    else pefree(output.bytes, output.persistent);
    if (consumed) *consumed += total;
    return PSFS_PASS_ON;
}

void convert_dtor(kiv_stream_filter* filter) {
    auto* data = static_cast<kiv_convert_filter*>(filter->abstract.ptr);
    // The list reads all four pointers before the first block is freed, so it doesn't matter that
    // two of them come from blocks freed in the same loop.
    for (void* block : {static_cast<void*>(data->conversion->line_break), static_cast<void*>(data->conversion),
                        static_cast<void*>(data->name), static_cast<void*>(data)})
        pefree(block, filter->is_persistent);
}

constexpr kiv_stream_filter_ops convert_ops = {convert_buckets, convert_dtor, "convert.*"};

// Returns null, with a warning, if the parameters aren't an array, and null without one if the
// name is unknown.
kiv_stream_filter* create_convert(const char* name, vval* params, uint8_t persistent) {
    if (params) params = vval_deref(params);
    if (params && !params->is_array()) {
        kiv_warn("stream filter (%s): invalid filter parameter", name);
        return nullptr;
    }
    const char* dot = std::strchr(name, '.');
    for (const auto& known : conversions) {
        // Only what follows the first dot is compared, ignoring case, so "convert.BASE64-encode"
        // finds the first entry.
        if (!dot || !vorn_equals_ci(dot + 1, known.name)) continue;
        auto* data = static_cast<kiv_convert_filter*>(pemalloc(sizeof(kiv_convert_filter), persistent));
        *data = {known.create(params, persistent), pestrdup(name, persistent)};
        return _kiv_stream_filter_alloc(&convert_ops, data, persistent);
    }
    return nullptr;
}

} // namespace

const kiv_stream_filter_factory kiv_convert_filter_factory = {create_convert};
