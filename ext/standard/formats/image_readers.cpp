// How each image format is recognised, and where it keeps its size.
#include <zlib.h>

#include <algorithm>
#include <cstdio>

#include "image.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"

namespace {

using byte = unsigned char;

// Recognises an image by its first bytes and reads width, height and, where known, bits and
// channels from the header. kiv_getimagetype consumes just enough bytes to decide, and
// kiv_read_image_info then picks a reader that continues from that very position. The distances
// skipped in the readers therefore depend on how much the detection has read for that type, and
// the two must change together. Only the WBMP and XBM readers go back to the start, as they also
// serve as the detection for their formats.
uint32_t be16(const byte* b) { return b[0] << 8 | b[1]; }
uint32_t le16(const byte* b) { return b[1] << 8 | b[0]; }
uint32_t be32(const byte* b) { return be16(b) << 16 | be16(b + 2); }
uint32_t le32(const byte* b) { return le16(b + 2) << 16 | le16(b); }

// Compares without knowing how many bytes there are; the caller must have read at least as many as
// the text has.
bool starts_with(const byte* bytes, std::string_view text) { return std::memcmp(bytes, text.data(), text.size()) == 0; }

// False when the stream ends first.
bool read(kiv_stream* stream, void* to, size_t count) {
    // A stream may deliver less than was asked for, so this repeats until the count is reached. A
    // count of 0 succeeds without touching the stream.
    for (size_t have = 0, got; have < count; have += got) {
        got = _kiv_stream_read(stream, static_cast<char*>(to) + have, count - have);
        if (!got) return false;
    }
    return true;
}
template <size_t Count> bool read(kiv_stream* stream, byte (&to)[Count]) { return read(stream, to, Count); }

bool skip(kiv_stream* stream, int64_t count) { return !count || _kiv_stream_seek(stream, count, SEEK_CUR) == 0; }
bool seek(kiv_stream* stream, int64_t offset) { return _kiv_stream_seek(stream, offset, SEEK_SET) == 0; }

bool read_gif(kiv_stream* stream, kiv_image_info* info) {
    byte b[5];
    // Detection took the 3 bytes "GIF"; the 3 skipped are the version. The flags then give the
    // depth of the global colour table if the high bit is set: 0xF7 gives 7 + 1 = 8 bits.
    if (!skip(stream, 3) || !read(stream, b)) return false;
    *info = {le16(b), le16(b + 2), b[4] & 0x80 ? (b[4] & 7u) + 1 : 0, 3};
    return true;
}

bool read_png(kiv_stream* stream, kiv_image_info* info) {
    byte b[9];
    // The 8 bytes between the signature and the width are the length and name of the IHDR chunk.
    if (!skip(stream, 8) || !read(stream, b)) return false;
    *info = {be32(b), be32(b + 4), b[8]};
    return true;
}

bool read_psd(kiv_stream* stream, kiv_image_info* info) {
    byte b[8];
    // Three of the four signature bytes are already read, so this lands at offset 14, where the
    // height comes before the width.
    if (!skip(stream, 11) || !read(stream, b)) return false;
    *info = {be32(b + 4), be32(b)};
    return true;
}

bool read_bmp(kiv_stream* stream, kiv_image_info* info) {
    byte b[16];
    // From offset 3 to 14, the end of the file header. What follows starts with its own size,
    // which tells the layout: 12 means 16-bit fields, the longer ones have 32-bit sizes. A
    // negative height marks rows stored from the top, and its sign is dropped: 0xFFFFFF9C becomes
    // 100.
    if (!skip(stream, 11) || !read(stream, b)) return false;
    uint32_t header_size = le32(b), height = le32(b + 8);
    if (header_size == 12) *info = {le16(b + 4), le16(b + 6), le16(b + 10)};
    else if ((header_size > 12 && header_size <= 64) || header_size == 108 || header_size == 124)
        *info = {le32(b + 4), static_cast<int32_t>(height) < 0 ? -height : height, le16(b + 14)};
    else return false;
    return true;
}

// The frame is a field width of five bits, then xmin, xmax, ymin and ymax in twentieths of a pixel.
bool read_swf_frame(std::span<const byte> bytes, kiv_image_info* info) {
    if (bytes.empty()) return false;
    size_t at = 5, width = bytes[0] >> 3;
    // Makes sure that the four fields lie within the bytes before any bit is fetched. A width of
    // 15 needs 5 + 60 = 65 bits, hence 9 bytes.
    if (at + 4 * width > 8 * bytes.size()) return false;
    uint32_t fields[4] = {};
    // Bits are taken from the highest of a byte down, and a field may straddle bytes. With xmin 0
    // and xmax 11000 the width is 550 pixels.
    for (uint32_t& field : fields)
        for (size_t end = at + width; at < end; ++at) field = field << 1 | (bytes[at / 8] >> (7 - at % 8) & 1);
    *info = {(fields[1] - fields[0]) / 20, (fields[3] - fields[2]) / 20};
    return true;
}

bool read_swf(kiv_stream* stream, kiv_image_info* info) {
    byte b[32];
    // Skips the version and the file length. The frame has at most 5 + 4 × 31 = 129 bits, so 17 of
    // the 32 bytes can matter.
    return skip(stream, 5) && read(stream, b) && read_swf_frame(b, info);
}

// Only the start is inflated, since a small file may stand for gigabytes.
bool read_swc(kiv_stream* stream, kiv_image_info* info) {
    byte in[256], out[64];
    z_stream inflater{.next_out = out, .avail_out = sizeof out};
    // Reading may end the request, and so the inflater's memory is the request's.
    inflater.zalloc = [](void*, uInt count, uInt size) { return _safe_emalloc(count, size, 0); };
    inflater.zfree = [](void*, void* block) { _efree(block); };
    // The skip comes first, so that no inflater has been set up when it fails and there is nothing
    // to end.
    if (!skip(stream, 5) || inflateInit(&inflater) != Z_OK) return false;
    int status = Z_OK;
    // Stops when the output is full, the data ends or an error occurs. At the end of the stream
    // inflate gets no input and can make no progress, which it reports as an error, so the loop
    // can't spin.
    while (status == Z_OK && inflater.avail_out) {
        inflater.next_in = in;
        inflater.avail_in = static_cast<uInt>(_kiv_stream_read(stream, reinterpret_cast<char*>(in), sizeof in));
        status = inflate(&inflater, Z_NO_FLUSH);
    }
    inflateEnd(&inflater);
    // Hands over only the bytes really produced; a stream that ended early may have given fewer
    // than 64, even none.
    return (status == Z_STREAM_END || !inflater.avail_out) && read_swf_frame({out, inflater.next_out}, info);
}

// The code that follows 0xFF and any padding; the end of the stream counts as the end of the image.
int read_marker_code(kiv_stream* stream) {
    // Starting with 0xFF makes the loop read at least one byte.
    int code = 0xFF;
    while (code == 0xFF) code = _kiv_stream_getc(stream);
    return code == EOF ? JPEG_EOI : code;
}

int find_marker(kiv_stream* stream) {
    size_t strays = 0;
    for (int c; (c = _kiv_stream_getc(stream)) != 0xFF; ++strays)
        if (c == EOF) return JPEG_EOI;
    // A segment should be followed directly by 0xFF. Other bytes are reported but passed over, and
    // reading goes on.
    if (strays) kiv_warn("corrupt JPEG data: %zu extraneous bytes before marker", strays);
    return read_marker_code(stream);
}

// Frame headers are 0xC0 to 0xCF without three codes in that range that mean something else; 0xC4,
// for one, holds Huffman tables.
bool starts_frame(int marker) { return (marker & 0xF0) == 0xC0 && marker != 0xC4 && marker != 0xC8 && marker != 0xCC; }

// Only the first segment of each number is kept.
bool read_application_segment(kiv_stream* stream, int number, size_t length, vval* segments) {
    char key[8];
    std::snprintf(key, sizeof key, "APP%d", number & 15);
    vorn_string* data = vorn_string_alloc(length);
    bool is_whole = read(stream, data->bytes, length);
    // The string goes to the array or is released here, be it a duplicate or cut short. A
    // duplicate still counts as success, so the caller continues.
    if (is_whole && !vorn_hash_str_find(segments->arr, key)) add_assoc_str(segments, key, data);
    else vorn_string_release(data);
    return is_whole;
}

bool read_jpeg(kiv_stream* stream, kiv_image_info* info, vval* segments) {
    bool found = false;
    // Detection has already consumed the 0xFF of the first marker, so only its code is read here;
    // later ones have to be found first.
    for (int marker = read_marker_code(stream); marker != JPEG_SOS && marker != JPEG_EOI;
         marker = find_marker(stream)) {
        byte b[6];
        if (!read(stream, b, 2)) break;
        // The stored length counts its own two bytes.
        int64_t length = int64_t{be16(b)} - 2;
        if (starts_frame(marker) && !found) {
            if (!read(stream, b)) break;
            *info = {be16(b + 3), be16(b + 1), b[0], b[5]};
            found = true;
            // Without a wish for segments the size is enough. Otherwise the loop goes on, as
            // application segments may also follow the frame.
            if (!segments) break;
            // Six bytes of the segment are gone: of a stored length of 17, 15 were left and now 9
            // are to be skipped.
            length -= int64_t{sizeof b};
        }
        // Catches a stored length below 2, or below 8 for a frame, before it is used as a size.
        // The loop is left rather than the function, so a size found earlier still counts.
        if (length < 0) break;
        bool is_wanted = segments && marker >= JPEG_APP0 && marker <= JPEG_APP15;
        if (!(is_wanted ? read_application_segment(stream, marker - JPEG_APP0, length, segments)
                        : skip(stream, length)))
            break;
    }
    return found;
}

bool read_tiff(kiv_stream* stream, kiv_image_info* info, bool big_endian) {
    enum { BYTE = 1, SHORT = 3, LONG = 4, SIGNED_BYTE = 6, SIGNED_SHORT = 8, SIGNED_LONG = 9 };
    enum { IMAGE_WIDTH = 256, IMAGE_LENGTH = 257, PIXEL_X_DIMENSION = 40962, PIXEL_Y_DIMENSION = 40963 };
    byte b[12];
    auto short_at = [&](size_t offset) { return (big_endian ? be16 : le16)(b + offset); };
    auto long_at = [&](size_t offset) { return (big_endian ? be32 : le32)(b + offset); };
    // The 4 bytes after the signature are the offset of the first directory, which begins with its
    // number of entries.
    if (!read(stream, b, 4) || !seek(stream, long_at(0)) || !read(stream, b, 2)) return false;
    for (int left = short_at(0); left > 0; --left) {
        if (!read(stream, b)) return false;
        uint32_t value;
        // An entry is tag, type, count and value in 12 bytes. Short values sit at the front of the
        // value field in either byte order, so they must be read in their own width: 640 as a
        // big-endian SHORT is 02 80 00 00, which would be 41943040 as a LONG.
        switch (short_at(2)) {
        case BYTE:
        case SIGNED_BYTE: value = b[8]; break;
        case SHORT: value = short_at(8); break;
        case SIGNED_SHORT: value = static_cast<uint32_t>(static_cast<int16_t>(short_at(8))); break;
        case LONG:
        case SIGNED_LONG: value = long_at(8); break;
        // The entry has been read whole, so the next one is still aligned.
        default: continue;
        }
        int tag = short_at(0);
        if (tag == IMAGE_WIDTH || tag == PIXEL_X_DIMENSION) info->width = value;
        else if (tag == IMAGE_LENGTH || tag == PIXEL_Y_DIMENSION) info->height = value;
    }
    // The offset of the next directory must be there too. A size that no entry has set is still 0
    // from kiv_read_image_info and fails.
    return read(stream, b, 4) && info->width && info->height;
}

bool read_jpc(kiv_stream* stream, kiv_image_info* info) {
    // Detection took the 0xFF of this marker along with the signature; here comes its second byte.
    if (_kiv_stream_getc(stream) != 0x51) {
        kiv_warn("JPEG2000 codestream corrupt(Expected SIZ marker not found after SOC)");
        return false;
    }
    byte b[38], channel[3];
    if (!read(stream, b)) return false;
    *info = {be32(b + 4), be32(b + 8), 0, be16(b + 36)};
    if (info->channels > 256 || (!info->channels && _kiv_stream_getc(stream) == EOF)) return false;
    // Three bytes a channel, the first holding the depth less one: 0x87 is 8 bits, signed. The
    // greatest depth wins, and a stream that ends here keeps what was found so far.
    for (uint32_t i = 0; i < info->channels && read(stream, channel); ++i)
        info->bits = std::max(info->bits, (channel[0] & 0x7Fu) + 1); // the high bit marks signed samples
    return true;
}

bool read_jp2(kiv_stream* stream, kiv_image_info* info) {
    for (byte box[8]; read(stream, box);) {
        auto length = static_cast<int32_t>(be32(box));
        if (length == 1) return false; // a length of 64 bits follows
        if (starts_with(box + 4, "jp2c")) {
            // read_jpc expects to stand behind the three bytes that detection would have consumed
            // in a bare codestream.
            if (skip(stream, sizeof kiv_sig_jpc) && read_jpc(stream, info)) return true;
            break;
        }
        // The length includes the 8 bytes of the box's head, so a box of 20 has 12 to skip.
        // Smaller lengths, and those that turn negative as 32 bits, would move the stream
        // backwards or nowhere.
        if (length < 8 || !skip(stream, length - 8)) break;
    }
    kiv_warn("JP2 file has no codestreams at root level");
    return false;
}

bool read_iff(kiv_stream* stream, kiv_image_info* info) {
    byte b[9];
    if (!read(stream, b, 8) || !(starts_with(b + 4, "ILBM") || starts_with(b + 4, "PBM "))) return false;
    while (read(stream, b, 8)) {
        int64_t size = static_cast<int32_t>(be32(b + 4));
        if (size < 0) return false;
        // Chunks are padded to an even size: 9 bytes take up 10.
        size += size & 1;
        if (!starts_with(b, "BMHD")) {
            if (!skip(stream, size)) return false;
            continue;
        }
        if (size < 9 || !read(stream, b)) return false;
        *info = {be16(b), be16(b + 2), b[8]};
        // Sizes are signed 16-bit numbers here, so 0x8000 and above fail just like 0.
        auto is_positive = [](uint32_t number) { return static_cast<int16_t>(number) > 0; };
        if (is_positive(info->width) && is_positive(info->height) && info->bits >= 1 && info->bits <= 32) return true;
    }
    return false;
}

// Seven bits a byte; 0 for a number that is cut off, or too large for this format.
uint32_t read_wbmp_number(kiv_stream* stream) {
    for (uint32_t number = 0;;) {
        int c = _kiv_stream_getc(stream);
        number = number << 7 | (c & 0x7F);
        // Checking after every byte keeps the number from growing until the shift overflows. The
        // bytes 0x82 0x00 give 2 × 128 + 0 = 256; 2048 is still accepted.
        if (c == EOF || number > 2048) return 0;
        if (!(c & 0x80)) return number;
    }
}

bool read_wbmp(kiv_stream* stream, kiv_image_info* info) {
    if (!seek(stream, 0) || _kiv_stream_getc(stream) != 0) return false;
    // EOF is negative and so has the high bit set as well; it has to be tested inside the loop, or
    // the loop would never end.
    for (int c; (c = _kiv_stream_getc(stream)) & 0x80;)
        if (c == EOF) return false;
    // The width is stored before the height, and && keeps the two reads in that order. A 0 from
    // either means failure.
    return (info->width = read_wbmp_number(stream)) && (info->height = read_wbmp_number(stream));
}

// Any file of no other type is searched to its end, so a line is read in pieces.
bool read_xbm(kiv_stream* stream, kiv_image_info* info) {
    if (!seek(stream, 0)) return false;
    char piece[4096];
    size_t length;
    for (bool starts_line = true; _kiv_stream_get_line(stream, piece, sizeof piece, &length) && length;
         starts_line = piece[length - 1] == '\n' || piece[length - 1] == '\r') {
        int from, to, value;
        // Only a piece at the start of a line can be a definition. The %n positions don't count as
        // results, so 1 means that the number was read, and both positions before it are set.
        if (!starts_line || std::sscanf(piece, "#define %n%*s%n %d", &from, &to, &value) != 1) continue;
        std::string_view name{piece + from, piece + to};
        // Keeps what follows the last underscore, "logo_width" becoming "width". Without one, npos
        // + 1 wraps to 0 and the name stays whole.
        name.remove_prefix(name.rfind('_') + 1);
        if (name == "width") info->width = static_cast<uint32_t>(value);
        else if (name == "height") info->height = static_cast<uint32_t>(value);
        if (info->width && info->height) return true;
    }
    return false;
}

bool read_ico(kiv_stream* stream, kiv_image_info* info) {
    byte b[16];
    if (!read(stream, b, 2) || le16(b) > 255) return false;
    bool found = false;
    for (int left = le16(b); left > 0 && read(stream, b); --left) {
        // The entry with the most bits wins, the later one among equals. The first is accepted in
        // any case, since bits starts at 0: depths 4, 32, 8 give the second entry.
        if (le16(b + 6) >= info->bits) *info = {b[0], b[1], le16(b + 6)};
        found = true;
    }
    return found;
}

bool read_webp(kiv_stream* stream, kiv_image_info* info) {
    byte b[18];
    if (!read(stream, b) || !starts_with(b, "VP8")) return false;
    // The fourth letter tells the layout. A blank has 14-bit sizes whose upper two bits are
    // scaling; L packs two 14-bit sizes, each less one, into one number; X has 24-bit sizes, also
    // less one, which are read as 32 bits from a byte earlier and shifted, so that nothing behind
    // the 18 bytes is touched.
    switch (b[3]) {
    case ' ': *info = {le16(b + 14) & 0x3FFFu, le16(b + 16) & 0x3FFFu, 8}; return true;
    case 'L': *info = {(le32(b + 9) & 0x3FFF) + 1, (le32(b + 9) >> 14 & 0x3FFF) + 1, 8}; return true;
    case 'X': *info = {(le32(b + 11) >> 8) + 1, (le32(b + 14) >> 8) + 1, 8}; return true;
    default: return false;
    }
}

int too_short() {
    kiv_error_docref0(nullptr, E_NOTICE, "Read error!");
    return IMAGETYPE_UNKNOWN;
}

} // namespace

int kiv_getimagetype(kiv_stream* stream, char* head) {
    char own[12];
    if (!head) head = own;
    // Compares without a length check, so a signature may only be tested once that many bytes are
    // in the head.
    auto is = [head](std::span<const char> signature, size_t at = 0) {
        return std::memcmp(head + at, signature.data(), signature.size()) == 0;
    };
    if (!read(stream, head, 3)) return too_short();
    if (is(kiv_sig_gif)) return IMAGETYPE_GIF;
    if (is(kiv_sig_jpeg)) return IMAGETYPE_JPEG;
    if (is(kiv_sig_swf)) return IMAGETYPE_SWF;
    if (is(kiv_sig_swc)) return IMAGETYPE_SWC;
    // Only three bytes have been read yet, so just as many of the signature are compared.
    if (is({kiv_sig_psd, 3})) return IMAGETYPE_PSD;
    if (is(kiv_sig_bmp)) return IMAGETYPE_BMP;
    if (is(kiv_sig_jpc)) return IMAGETYPE_JPC;
    if (is({kiv_sig_png, 3})) {
        // The rest of the signature contains line ends, which a transfer as text alters. A file
        // with the right start but a wrong rest is reported as such.
        if (!read(stream, head + 3, 5)) return too_short();
        if (is(kiv_sig_png)) return IMAGETYPE_PNG;
        kiv_warn("PNG file corrupted by ASCII conversion");
        return IMAGETYPE_UNKNOWN;
    }
    if (is({kiv_sig_riff, 3})) {
        // RIFF is a container for other formats too; the name at offset 8 decides.
        if (!read(stream, head + 3, 9)) return too_short();
        return is(kiv_sig_webp, 8) ? IMAGETYPE_WEBP : IMAGETYPE_UNKNOWN;
    }

    if (!read(stream, head + 3, 1)) return too_short();
    if (is(kiv_sig_tiff_ii)) return IMAGETYPE_TIFF_II;
    if (is(kiv_sig_tiff_mm)) return IMAGETYPE_TIFF_MM;
    if (is(kiv_sig_iff)) return IMAGETYPE_IFF;
    if (is(kiv_sig_ico)) return IMAGETYPE_ICO;

    // Falling short is no failure yet, because a tiny WBMP file may have fewer than 12 bytes.
    bool has_twelve = read(stream, head + 4, 8);
    if (has_twelve && is(kiv_sig_jp2)) return IMAGETYPE_JP2;

    // These two have no signature: a file is one if it can be read as one.
    if (kiv_image_info info{}; read_wbmp(stream, &info)) return IMAGETYPE_WBMP;
    if (!has_twelve) return too_short();
    kiv_image_info info{};
    // Comes last because it may read the whole stream. Where it stops doesn't matter: read_xbm
    // goes back to the start when it is called again for the size.
    return read_xbm(stream, &info) ? IMAGETYPE_XBM : IMAGETYPE_UNKNOWN;
}

bool kiv_read_image_info(kiv_stream* stream, int type, kiv_image_info* info, vval* segments) {
    *info = {};
    // The fields were cleared first because several readers set only some of them or compare with
    // what is there. Types that have a name but no reader, such as IMAGETYPE_JPX, end in the
    // default.
    switch (type) {
    case IMAGETYPE_GIF: return read_gif(stream, info);
    case IMAGETYPE_JPEG: return read_jpeg(stream, info, segments);
    case IMAGETYPE_PNG: return read_png(stream, info);
    case IMAGETYPE_SWF: return read_swf(stream, info);
    case IMAGETYPE_SWC: return read_swc(stream, info);
    case IMAGETYPE_PSD: return read_psd(stream, info);
    case IMAGETYPE_BMP: return read_bmp(stream, info);
    case IMAGETYPE_TIFF_II:
    case IMAGETYPE_TIFF_MM: return read_tiff(stream, info, type == IMAGETYPE_TIFF_MM);
    case IMAGETYPE_JPC: return read_jpc(stream, info);
    case IMAGETYPE_JP2: return read_jp2(stream, info);
    case IMAGETYPE_IFF: return read_iff(stream, info);
    case IMAGETYPE_WBMP: return read_wbmp(stream, info);
    case IMAGETYPE_XBM: return read_xbm(stream, info);
    case IMAGETYPE_ICO: return read_ico(stream, info);
    case IMAGETYPE_WEBP: return read_webp(stream, info);
    default: return false;
    }
}
