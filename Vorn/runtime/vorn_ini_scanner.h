// The scanner of ini text: what it shares with the grammar, and nobody else.
#pragma once

#include "Vorn/base/vorn_llist.h"
#include "vorn_ini.h"

struct vorn_ini_scanner_globals {
    const unsigned char* text; // the token
    const unsigned char* cursor;
    const unsigned char* limit; // a zero byte follows
    int state;
    vorn_stack state_stack; // around quotes and references
    const char* filename;   // null: a string is scanned
    uint32_t lineno;        // where the token begins
    int mode;               // vorn_ini_scanner_mode
    bool unterminated;      // the end was reported early: a quote lacks its partner
};

// Marks a string in typed mode, in the cell's extra bits: by itself it's a number.
inline constexpr uint16_t VORN_INI_NUMBER = 1;

extern "C" {
extern vorn_ini_scanner_globals ini_scanner_globals;

// These begin and end a scan. The text must be followed by a NUL; it and the file's name are borrowed until the end.
void vorn_ini_scanner_start(const char* text, size_t length, const char* filename, int mode);
void vorn_ini_scanner_end();

// Returns the next token. If that has a text, the cell gets it as a string that is the caller's.
int vorn_ini_scan_token(vval* value);

// Returns a string that is the caller's: persistent while the configuration is read at start-up, else request memory.
vorn_string* vorn_ini_token_string(std::string_view text);
}
