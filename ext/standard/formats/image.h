// The type and size of an image, from the head of its file.
#pragma once

#include "Vorn/base/vorn_types.h"

struct kiv_stream;

enum kiv_image_type : int {
    IMAGETYPE_UNKNOWN,
    IMAGETYPE_GIF,
    IMAGETYPE_JPEG,
    IMAGETYPE_PNG,
    IMAGETYPE_SWF,
    IMAGETYPE_PSD,
    IMAGETYPE_BMP,
    IMAGETYPE_TIFF_II,
    IMAGETYPE_TIFF_MM,
    IMAGETYPE_JPC,
    IMAGETYPE_JP2,
    IMAGETYPE_JPX,
    IMAGETYPE_JB2,
    IMAGETYPE_SWC,
    IMAGETYPE_IFF,
    IMAGETYPE_WBMP,
    IMAGETYPE_XBM,
    IMAGETYPE_ICO,
    IMAGETYPE_WEBP,
    IMAGETYPE_COUNT,
};

// The codes behind 0xFF that start the segments of a JPEG file.
enum kiv_jpeg_marker : int {
    JPEG_SOI = 0xD8,
    JPEG_EOI = 0xD9,
    JPEG_SOS = 0xDA,
    JPEG_APP0 = 0xE0,
    JPEG_APP1 = 0xE1,
    JPEG_APP13 = 0xED,
    JPEG_APP15 = 0xEF,
};

// A field is 0 where the format doesn't tell.
struct kiv_image_info {
    uint32_t width;
    uint32_t height;
    uint32_t bits;
    uint32_t channels;
};

extern "C" {

// The first bytes of each format.
inline constexpr char kiv_sig_gif[] = {'G', 'I', 'F'};
inline constexpr char kiv_sig_jpeg[] = {'\xFF', '\xD8', '\xFF'};
inline constexpr char kiv_sig_png[] = {'\x89', 'P', 'N', 'G', '\r', '\n', '\x1A', '\n'};
inline constexpr char kiv_sig_swf[] = {'F', 'W', 'S'};
inline constexpr char kiv_sig_swc[] = {'C', 'W', 'S'};
inline constexpr char kiv_sig_psd[] = {'8', 'B', 'P', 'S'};
inline constexpr char kiv_sig_bmp[] = {'B', 'M'};
inline constexpr char kiv_sig_jpc[] = {'\xFF', '\x4F', '\xFF'};
inline constexpr char kiv_sig_tiff_ii[] = {'I', 'I', 42, 0};
inline constexpr char kiv_sig_tiff_mm[] = {'M', 'M', 0, 42};
inline constexpr char kiv_sig_jp2[] = {0, 0, 0, 12, 'j', 'P', ' ', ' ', '\r', '\n', '\x87', '\n'};
inline constexpr char kiv_sig_iff[] = {'F', 'O', 'R', 'M'};
inline constexpr char kiv_sig_ico[] = {0, 0, 1, 0};
inline constexpr char kiv_sig_riff[] = {'R', 'I', 'F', 'F'};
inline constexpr char kiv_sig_webp[] = {'W', 'E', 'B', 'P'}; // at offset 8 of a RIFF file

// Reads as much of the stream as it takes to tell the type. The head, which may be null, has room for 12 bytes and
// gets those that were read. A stream that is too short gives a notice and IMAGETYPE_UNKNOWN.
int kiv_getimagetype(kiv_stream* stream, char* head);

// The text is constant; for an unknown type it is "application/octet-stream".
const char* kiv_image_type_to_mime_type(int type);
}

// Goes on where kiv_getimagetype has left the stream; false when the file is damaged or the type unknown. If segments
// is not null, it is an array that gets the application segments of a JPEG file.
bool kiv_read_image_info(kiv_stream* stream, int type, kiv_image_info* info, vval* segments);
