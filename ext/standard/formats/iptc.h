// IPTC blocks: the captions, keywords and credits that a JPEG file keeps in its APP13 segment.
#pragma once

#include <string_view>

#include "Vorn/base/vorn_types.h"

// The result becomes an array of lists, one for each kind of dataset ("2#025"), or false when the block has none.
void kiv_iptc_parse(std::string_view block, vval* result);

// The JPEG file with this block as its only one. The caller releases the result. The file starts with FF D8, and the
// block is no longer than KIV_IPTC_MAX_LENGTH.
vorn_string* kiv_iptc_embed(std::string_view block, std::string_view file);
inline constexpr size_t KIV_IPTC_MAX_LENGTH = 65506;
