#pragma once

#include "datelib.h"

// Rows of one abbreviation stand together, in the order of their letters; military letters close the table.
extern const datelib_zone_abbr zone_abbr_rows[];
