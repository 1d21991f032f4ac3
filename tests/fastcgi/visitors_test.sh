# No visitor ends a process or keeps it waiting.
. "$(dirname "$0")/nginx.sh"
cp "$tests"/fastcgi/www/* www
mkdir www/buffered uploads
export KIV_FCGI_MAX_REQUESTS=0
unset USE_VORN_ALLOC # only the heap of its own has a limit
start_kiv -d memory_limit=32M -d "upload_tmp_dir=$work/uploads" -d fastcgi.logging=0
start_nginx
process=$(curl -s "$site/process.kiv")
ask() { curl -s --max-time 30 "$@"; }

# a body that the page doesn't read
echo '<?kiv echo str_repeat("x", 20000);' >www/long.kiv
for size in 1000 1000000 3000000; do
    head -c $size /dev/zero >body
    expect 0 "200 20000" ask -T body -o /dev/null -w '%{http_code} %{size_download}' "$site/long.kiv"
done

# file parts without a file
echo '<?kiv echo count($_FILES), " ", count($_POST), " ", error_get_last()["message"];' >www/count.kiv
# form COUNT BEHIND-THE-NAME [BOUNDARY]
form() {
    local part="--${3:-B}\r\nContent-Disposition: form-data; name=\"f%s$2\"; filename=\"\"\r\n\r\n\r\n"
    printf -- "$part" $(seq "$1") >form
    printf -- '--%s\r\nContent-Disposition: form-data; name=last\r\n\r\n%s\r\n--%s--\r\n' "${3:-B}" "${field:-}" "${3:-B}" >>form
    ask -H "Content-Type: multipart/form-data; boundary=${3:-B}" --data-binary @form -w ' %{http_code}' "$site/count.kiv"
}
expect 0 "999 1  200" form 999 ""
expect 0 "1000 0 *Input variables exceeded 1000.* 200" form 1500 ""
field=$(head -c 4000000 /dev/zero | tr '\0' '\n')
expect 0 "1 1  200" form 1 "" "$(printf 'b%.0s' {1..12000})"
field=

# a form whose visitor goes in the middle isn't taken for a whole one, but a page hears of a file that was cut off
echo '<?kiv echo "ran ", implode(",", $_POST + array_column($_FILES, "error")), "\n";' >www/cut.kiv
multipart='multipart/form-data; boundary=B' part=$'--B\r\nContent-Disposition: form-data; name='
# cut LAST TYPE BODY [LENGTH]
cut() {
    talk "$1" "$3" REQUEST_METHOD=POST SCRIPT_FILENAME=www/cut.kiv "CONTENT_TYPE=$2" "CONTENT_LENGTH=${4:-999}" |
        grep -ao 'Status: ...\|ran.*'
}
for last in 0 2; do # the server hangs up, or sends FCGI_ABORT_REQUEST
    expect 0 "Status: 400" cut $last application/x-www-form-urlencoded price=1
    expect 0 "ran " cut $last application/x-www-form-urlencoded price=1 99999999 # beyond post_max_size
    expect 0 "Status: 400" cut $last "$multipart" "${part}price"$'\r\n\r\n1'
    expect 0 "ran 1,3" cut $last "$multipart" "${part}price"$'\r\n\r\n1\r\n'"${part}f; filename=f"$'\r\n\r\n1'
    expect 0 "ran " cut $last application/json '{"price":1'
done
expect 0 "ran 1" cut 5 application/x-www-form-urlencoded price=1 # a filter of the server's has shortened it
expect 0 "ran 1" cut 0 application/x-www-form-urlencoded price=1 7

# a fatal error before the script
expect 0 " 500" form 900 "$(printf '[a]%.0s' {1..60})"
expect 0 1 grep -c 'Fatal error:  Allowed memory size' kiv.log
echo 'output_buffering = 9999999999999' >www/buffered/.user.ini
echo 'ran' >www/buffered/page.kiv
expect 0 500 ask -w '%{http_code}' "$site/buffered/page.kiv"
expect 0 2 grep -c 'Fatal error:  Allowed memory size' kiv.log

# what the script and its programs get
echo '<?kiv echo count(preg_grep("/evil/", getenv())), count(preg_grep("/kept/", getenv()));' >www/proxy.kiv
expect 0 01 ask -H 'Proxy: http://evil/' -H 'Other: kept' "$site/proxy.kiv"
cat >www/program.kiv <<'END'
<?kiv
echo shell_exec('ls -l /proc/$$/fd | grep -c -e uploads/ -e program.kiv; sh -c "kill -PIPE \$\$"; echo $?');
END
head -c 100000 /dev/zero >body
expect 0 $'0\n141' ask --data-binary @body "$site/program.kiv"

# what a script may pass on from a visitor
cat >www/type.kiv <<'END'
<?kiv
foreach (['default_charset', 'default_mimetype'] as $name)
    foreach (["\r", "\n", "\0"] as $end) $accepted[] = ini_set($name, "a/b{$end}X-Split: 1") !== false;
echo count(array_filter($accepted));
END
expect 0 "0 text/html; charset=UTF-8" ask -w ' %{content_type}' "$site/type.kiv"
echo '<?kiv var_export(@file_get_contents(str_repeat("kiv://filter/resource=", $_GET["n"]) . "data:,in"));' >www/nested.kiv
expect 0 "'in'" ask "$site/nested.kiv?n=50"
expect 0 false ask "$site/nested.kiv?n=60000"

expect 0 "$process" ask "$site/process.kiv"
expect 0 "" ls uploads
((failures == 0)) || tail -n 20 kiv.log nginx.log
finish
