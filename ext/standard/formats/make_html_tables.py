#!/usr/bin/env python3
"""Writes html_tables.cpp: the named entities of HTML 4.01 and HTML 5, and the upper halves of code pages.

Run it again when a table is to change: ./make_html_tables.py > html_tables.cpp
"""
import html.entities

# Among an HTML 5 character's names, that of HTML 4.01 comes first, then the shortest, but for these.
PREFERRED = {"lbrace", "rbrace", "lbrack", "rbrack", "Rfr", "Integral", "approx", "ll"}

CODE_PAGES = {
    "WINDOWS_1252": "cp1252",
    "ISO_8859_15": "iso8859-15",
    "WINDOWS_1251": "cp1251",
    "ISO_8859_5": "iso8859-5",
    "CP866": "cp866",
    "MACROMAN": "mac_roman",
    "KOI8_R": "koi8_r",
}

html5 = {name[:-1]: text for name, text in html.entities.html5.items() if name.endswith(";")}
html401 = {name: chr(code) for name, code in html.entities.name2codepoint.items()}
html401["#039"] = "'"
assert len(html5) == 2125 and sum(len(text) == 2 for text in html5.values()) == 93
assert len(html401) == 253


def rows(items, per_line=24):
    items = [str(item) for item in items]
    return "".join(f"    {', '.join(items[i:i + per_line])},\n" for i in range(0, len(items), per_line))


def write_set(label, names):
    in_order = sorted(names)
    by_text = {}
    for name in in_order:
        by_text.setdefault(names[name], []).append(name)

    def rank(name):
        return name not in PREFERRED, name not in html401, len(name), name.lower() != name, name

    preferred = {text: min(candidates, key=rank) for text, candidates in by_text.items()}
    texts = sorted(preferred)  # a character alone comes before its pairs

    # Two stages: 64 characters share a block, blocks without names share the first.
    first_row = {}
    for row, text in enumerate(texts):
        first_row.setdefault(ord(text[0]), row + 1)
    blocks, cells = [], [0] * 64
    for high in range((max(first_row) >> 6) + 1):
        block = [first_row.get(high << 6 | low, 0) for low in range(64)]
        if any(block):
            blocks.append(len(cells) // 64)
            cells += block
        else:
            blocks.append(0)
    assert len(cells) // 64 < 256

    print(f"constexpr html_entity {label}_names[] = {{")
    for name in in_order:
        codes = ", ".join(f"0x{ord(c):X}" for c in names[name])
        print(f'    {{"{name}", {codes}}},')
    print("};")
    where = {name: row for row, name in enumerate(in_order)}
    print(f"constexpr uint16_t {label}_preferred[] = {{\n{rows(where[preferred[text]] for text in texts)}}};")
    print(f"constexpr uint8_t {label}_blocks[] = {{\n{rows(blocks, 32)}}};")
    print(f"constexpr uint16_t {label}_cells[] = {{\n{rows(cells)}}};\n")
    return preferred


print("// Written by make_html_tables.py.")
print('#include "html_tables.h"\n')
print("// clang-format off")
print("namespace {\n")
write_set("html401", html401)
preferred = write_set("html5", html5)
assert len(preferred) == 1511 and len({text[0] for text in preferred}) == 1447
assert len({text[0] for text in preferred if len(text) == 2}) == 63
for text, name in {"©": "copy", "Å": "Aring", "ℜ": "Rfr", "∫": "Integral", "≈": "approx", "{": "lbrace", "≪": "ll",
                   "!": "excl", "#": "num", "(": "lpar", ",": "comma", "\t": "Tab", "\n": "NewLine", "'": "apos",
                   '"': "quot", "&": "amp", "<": "lt", ">": "gt", "<\u20d2": "nvlt", "fj": "fjlig"}.items():
    assert preferred[text] == name, (text, preferred[text])
print("} // namespace\n")

for label in "html401", "html5":
    print(f"const html_entity_set {label}_entities = {{{label}_names, {label}_preferred, {label}_blocks, {label}_cells}};")

print("\nconst uint16_t html_code_pages[][128] = {")
for label, codec in CODE_PAGES.items():
    codes = []
    for byte in range(128, 256):
        text = bytes([byte]).decode(codec, "replace")
        codes.append(f"0x{0xFFFF if text == chr(0xFFFD) else ord(text):X}")
    print(f"    // {label}\n    {{\n{rows(codes, 16)}    }},")
print("};")
