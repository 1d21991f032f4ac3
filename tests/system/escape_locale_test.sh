#!/usr/bin/env bash
# Text for the shell in other character sets. In Big5 a byte above 127 could hide the quote behind it, and the second
# byte of a character can mean something to the shell; in UTF-8 and single-byte sets all bytes stay.
# The locales are made for this test.
set -euo pipefail
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
for charset in BIG5 UTF-8; do
    localedef -i zh_TW -f "$charset" "$work/zh_TW.$charset" || (($? == 1)) # 1: with warnings
done

cat >"$work/escape.kiv" <<'END'
<?kiv
foreach (['C', 'zh_TW.BIG5', 'zh_TW.UTF-8'] as $locale) {
    echo setlocale(LC_CTYPE, $locale);
    foreach (["\xa4\\", "\xa4'", "\xa4|"] as $text) echo ' ', bin2hex(escapeshellarg($text)), ' ', bin2hex(escapeshellcmd($text)) ?: '-';
    echo "\n";
}
END
cat >"$work/expected" <<'END'
C 27a45c27 a45c5c 27a4275c272727 a45c27 27a47c27 a45c7c
zh_TW.BIG5 27a45c27 - 27275c272727 5c27 27a47c27 -
zh_TW.UTF-8 27a45c27 a45c5c 27a4275c272727 a45c27 27a47c27 a45c7c
END
LOCPATH=$work "$KIV_CGI" -q -n "$work/escape.kiv" | diff "$work/expected" -
