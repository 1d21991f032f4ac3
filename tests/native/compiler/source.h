// Source text as the compiler's front sees it: tokens, trees, and what it complains about.
#pragma once

#include <string>
#include <string_view>

#include "Vorn/compiler/vorn_language_scanner.h"

// "T_ECHO T_LNUMBER:1 ;", each with its line in front where it changes: "1| T_ECHO 2| T_LNUMBER:1". grammar: as the
// grammar sees them, without whitespace and comments. Code begins without an open tag, files with text outside the
// tags.
std::string tokens_of(std::string_view source, int state = VORN_SCAN_CODE, bool grammar = false);

// "(ECHO (BINARY_OP:1 1 2))"; an error's text and line when it isn't a script.
std::string tree_of(std::string_view source, int state = VORN_SCAN_CODE);

// The source that the tree of the source gives.
std::string exported(std::string_view source);

// Parses and gives the tree to the function; false after a syntax error.
bool with_tree(std::string_view source, int state, void (*use)(vorn_ast* tree, void* data), void* data);

std::string take_exception(); // text and line of the pending one, which is cleared
