// Directives that other rooms need as scripts see them.
#pragma once

struct vorn_highlight_colors;

// Fills in the colours from the highlight.* directives. The texts are borrowed, and last until the running native
// function returns.
extern "C" void kiv_get_highlight_struct(vorn_highlight_colors* colors);
