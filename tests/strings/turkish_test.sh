#!/usr/bin/env bash
# The system's own words in a locale where "I" and "i" are no pair, which is made for this test.
set -euo pipefail
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
localedef -i tr_TR -f UTF-8 "$work/tr_TR.UTF-8" || (($? == 1)) # 1: with warnings

cat >"$work/words.kiv" <<'END_OF_SCRIPT'
<?kiv
$locale = setlocale(LC_ALL, 'tr_TR.UTF-8');
header('LOCATION: /next');
$number = '5';
settype($number, 'INTEGER');
echo $locale, ' ', http_response_code(), ' ', gettype($number), ' ', htmlspecialchars('a', ENT_QUOTES, 'iso-8859-1'), ' ',
    file_get_contents('KIV://FILTER/read=string.toupper/resource=data:,x'), ' ', strip_tags('<I>a</I>', '<i>'), ' ',
    filter_var('info@EXAMPLE.INFO', FILTER_VALIDATE_EMAIL), ' ', soundex('ibis'), ' ', metaphone('mimic'), "\n";
END_OF_SCRIPT
diff <(echo 'tr_TR.UTF-8 302 integer a X <I>a</I> info@EXAMPLE.INFO I120 MMK') <(LOCPATH=$work "$KIV_CGI" -d html_errors=0 "$work/words.kiv" | tail -n 1)

# On a machine whose language is Turkish they are a pair all the same, also after a page that set that locale, and ż is
# one character.
cat >"$work/machine.kiv" <<'END_OF_SCRIPT'
<?kiv
echo strtolower('GIF'), fnmatch('?', 'ż'), "\n";
setlocale(LC_ALL, 'tr_TR.UTF-8');
END_OF_SCRIPT
diff <(printf 'gif1\ngif1\n') <(LC_ALL=tr_TR.UTF-8 LOCPATH=$work "$KIV_CGI" -q -T 2 "$work/machine.kiv" 2>/dev/null)
