#!/usr/bin/env bash
# What counts as a letter follows the script's locale, also for a pattern that was compiled in another. The locale is
# made for this test.
set -euo pipefail
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
localedef -i de_DE -f ISO-8859-1 "$work/de_DE.ISO-8859-1" || (($? == 1)) # 1: with warnings

cat >"$work/letters.kiv" <<'END'
<?kiv
foreach (['C', 'de_DE.ISO-8859-1', 'C', 'de_DE.ISO-8859-1'] as $locale)
    echo setlocale(LC_CTYPE, $locale), ' ', preg_match('/^\w$/', "\xe4"), preg_match('/^\xc4$/i', "\xe4"), "\n";
END
cat >"$work/expected" <<'END'
C 00
de_DE.ISO-8859-1 11
C 00
de_DE.ISO-8859-1 11
END
LOCPATH=$work "$KIV_CGI" -q -n "$work/letters.kiv" | diff "$work/expected" -
