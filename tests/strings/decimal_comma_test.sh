#!/usr/bin/env bash
# Numbers in a locale with a decimal comma, which is made for this test.
set -euo pipefail
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
localedef -i de_DE -f UTF-8 "$work/de_DE.UTF-8" || (($? == 1)) # 1: with warnings

cat >"$work/numbers.kiv" <<'END'
<?kiv
echo setlocale(LC_ALL, 'nowhere', 'de_DE.UTF-8'), "\n";
printf("%f %g %F %e\n", 1.5, 2.5e-7, 1.5, 1.5);
echo number_format(1234.5, 2), ' ', money_format('%n', 1234.5), "\n";
echo round(1.5e-30, 30) === 2e-30 ? 'rounded' : 'wrong', "\n";
echo localeconv()['mon_grouping'][0], ' ', strcoll('ä', 'b') < 0 ? 'sorted' : 'wrong', "\n";
END
cat >"$work/expected" <<'END'
de_DE.UTF-8
1,500000 2,5e-7 1.500000 1.500000e+0
1,234.50 1.234,50 €
rounded
3 sorted
END
LOCPATH=$work "$KIV_CGI" -q -n "$work/numbers.kiv" | diff "$work/expected" -
