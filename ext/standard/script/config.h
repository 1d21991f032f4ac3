// Directives that other rooms need as scripts see them.
#pragma once

struct vorn_highlight_colors;

extern "C" void kiv_get_highlight_struct(vorn_highlight_colors* colors);
