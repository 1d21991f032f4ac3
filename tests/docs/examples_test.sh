# The documents stay true. A block marked "output" is what the block before it prints: one marked "kiv" is run as a
# script, one marked "request" by the shell, with the blocks marked "kiv NAME.kiv" as the pages of a site.
root=$PWD
. "$(dirname "$0")/../fastcgi/nginx.sh"
awk '
    FNR == 1 { name = FILENAME; sub(/.*\//, "", name); sub(/\.md$/, "", name) }
    /^```$/ { if (file) close(file); file = ""; next }
    /^```kiv .*\.kiv$/ { file = "www/" $2; next }
    /^```kiv$/ { example = name "-" FNR; file = example ".kiv"; first = 1; next }
    /^```request$/ { example = name "-" FNR; file = example ".sh"; next }
    /^```cpp [a-z]+\.cpp$/ { file = $2; next }
    /^```output$/ { file = example ".out"; next }
    file && first && !/<\?/ { printf "<?kiv " >file }
    file { first = 0; print >file }
' "$root"/README.md "$root"/docs/*.md
mkdir data
SITE_DATA=$work/data start_kiv -c "$root/cgi/kiv.ini" -d "session.save_path=$work/data"
start_nginx

run() {
    if [[ -f $1.sh ]]; then site=$site bash "$1.sh"
    else "$KIV_CGI" -q -n -d html_errors=0 -d error_reporting=32767 "$1.kiv"; fi
}
for expected in *.out; do
    example=${expected%.out}
    run "$example" 2>&1 | diff -u --label "$example: the document" --label "$example: the program" "$expected" - ||
        ((++failures))
done
expect 1 '' grep -E 'Warning|Notice|error' kiv.log nginx.log

# The guide's module does what it says.
headers=${KIV_CGI%/cgi/*}/tests/installed/include/kiv
expect 0 '' g++ -std=c++20 -fPIC -shared -fno-exceptions -fno-rtti -I "$headers" -o tally.so tally.cpp
echo '<?kiv $t = new Tally; ini_set("tally.step", 5); $t->add(); $u = clone $t; echo $u->add(TALLY_DOZEN), str_first("Kiv");' \
    >tally.kiv
expect 0 17K "$KIV_CGI" -q -n -d extension="$PWD/tally.so" tally.kiv

# The guide's first line makes a script a command, and its call starts one from a page under plain CGI.
ln -s "$KIV_CGI" kiv-cgi
line=$(grep -o '#!/usr/bin/kiv-cgi[^`]*' "$root/docs/running.md")
printf '%s\n<?kiv echo basename(getcwd()), $argv[1];' "${line/\/usr\/bin/..}" >tool
chmod +x tool
echo 'auto_prepend_file = tool' >www/kiv.ini # which neither of the two may read
expect 0 www-x env -u KIVRC -C www ../tool -x
call=$(grep -o "exec('env [^']*')" "$root/docs/running.md")
echo "<?kiv echo ${call/kiv-cgi/../kiv-cgi};" >www/starts.kiv
echo '<?kiv echo "job with ", basename(kiv_ini_loaded_file());' >job.kiv
touch 'my site.ini'
expect 0 '*job with my site.ini' timeout 60 env GATEWAY_INTERFACE=CGI/1.1 REDIRECT_STATUS=200 KIVRC="$work/my site.ini" \
    SCRIPT_FILENAME="$work/www/starts.kiv" "$KIV_CGI"

# The reference is made from the program.
mkdir reference
expect 0 '' "$KIV_CGI" -q -n "$root/docs/reference/make.kiv" "$work/reference"
diff -ru -x make.kiv -x notes.txt "$root/docs/reference" reference ||
    { echo 'FAILED  the reference is out of date: ./dev run docs/reference/make.kiv'; ((++failures)); }
finish
