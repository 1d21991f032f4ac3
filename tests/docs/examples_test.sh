# The documents stay true: each block marked "kiv" that a block marked "output" follows is run, and must print that.
root=$PWD
. "$(dirname "$0")/../cgi/checks.sh"
awk '
    FNR == 1 { name = FILENAME; sub(/.*\//, "", name); sub(/\.md$/, "", name) }
    /^```$/ { if (file) close(file); file = ""; next }
    /^```kiv$/ { example = name "-" FNR; file = example ".kiv"; first = 1; next }
    /^```output$/ { file = example ".out"; next }
    file && first && !/<\?/ { printf "<?kiv " >file }
    file { first = 0; print >file }
' "$root"/README.md "$root"/docs/*.md
for expected in *.out; do
    example=${expected%.out}
    "$KIV_CGI" -q -n -d html_errors=0 -d error_reporting=32767 "$example.kiv" 2>&1 |
        sed -e "s|$work/$example.kiv|example.kiv|g" -e '$a\' >printed
    diff -u --label "$example: the document" --label "$example: the program" "$expected" printed || ((++failures))
done
finish
