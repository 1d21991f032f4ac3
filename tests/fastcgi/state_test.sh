# Nothing of a request stays for the next one in the same process.
. "$(dirname "$0")/nginx.sh"
cp "$tests"/fastcgi/www/* www
export KIV_FCGI_MAX_REQUESTS=0
LANG=C start_kiv -d display_errors=0
start_nginx
process=$(curl -s "$site/process.kiv")
state() { curl -si "$site/state.kiv" | grep -v ^Date; }
state >fresh
expect 0 "*directive: 14*" cat fresh
ways=(end exit fatal memory)
[[ ${USE_VORN_ALLOC:-} != 0 ]] || unset "ways[3]" # only the heap of its own has a limit
for way in "${ways[@]}"; do
    curl -s "$site/state.kiv?change=$way" -o changed
    expect 0 "" diff fresh <(state)
done
for way in shutdown headers session wrapper filter; do # script code at the request's very end
    curl -s "$site/late.kiv?$way"
    expect 0 "$way" tail -n 1 www/late.log
    expect 0 "" diff fresh <(state)
done
for way in session wrapper filter output; do # the time limit holds there, too
    expect 0 "" curl -s -D headers --max-time 30 "$site/late.kiv/endless?$way"
    expect 0 "" diff fresh <(state)
done
expect 0 "X-Callback: ran*" grep X-Callback headers
echo '<?kiv function f($x) { return array_map("f", [$x]); } f(1);' >www/endless.kiv
for time in 1 2 3 4; do # each finds the machine's stack as the first did
    expect 0 500 curl -s -o /dev/null -w '%{http_code}' "$site/endless.kiv"
done
echo '<?kiv yield;' >www/refused.kiv
echo '<?kiv echo basename((new ParseError)->getFile());' >www/next.kiv
expect 0 next.kiv curl -s "$site/refused.kiv" "$site/next.kiv"
expect 0 "$process" curl -s "$site/process.kiv"

# The process finds back to its own folder, under another name, too. From one that is gone it stays away.
stop_kiv
mkdir home
ln -s ../www home
cat >www/home.kiv <<'END'
<?kiv
register_shutdown_function(function () { echo basename(getcwd()); chdir('/'); });
if ($_GET) exec('rm -r ../moved');
END
cd home
start_kiv
cd ..
expect 0 homehome curl -s "$site/home.kiv" "$site/home.kiv"
mv home moved
expect 0 movedmoved curl -s "$site/home.kiv" "$site/home.kiv"
expect 0 www curl -s "$site/home.kiv?remove"

# Nothing stays either when memory runs out in the middle of a change, at each of its allocations in turn.
stop_kiv
mkdir temporary-files
LANG=C USE_VORN_ALLOC=0 TMPDIR=$work/temporary-files start_kiv -d display_errors=0 -d "extension=${KIV_CGI%/cgi/*}/tests/scarce.so"
state >fresh
for change in directive restored silence assertion putenv locale file folder temporary include program ini pattern shared \
    hash generator zone memory; do
    expect 0 "*done" curl -s "$site/scarce.kiv?change=$change&allocations=[0-150]"
    expect 0 "" diff -u --label "before $change" --label after fresh <(state)
done
expect 0 "" ls temporary-files
# Nor does where its script was, when only doc_root tells where the next one is.
stop_kiv
printf '[PATH=%s/www]\ndefault_mimetype = by/path\nopen_basedir = %s/www\n' "$work" "$work" >kiv.ini
start_kiv -c kiv.ini -d "doc_root=$work/www"
type_of() {
    talk 5 "" REDIRECT_STATUS=200 SCRIPT_NAME=/next.kiv "SCRIPT_FILENAME=$1" | sed -n 's/^Content-type: //p'
}
echo '<?kiv if ($type = @file_get_contents("type")) header("Content-type: $type");' >www/next.kiv
echo of/site >www/type
echo of/neighbour >neighbours-type
expect 0 of/site type_of /none
ln -sf ../neighbours-type www/type # which the process remembers as a file
expect 0 by/path type_of /none
expect 0 by/path type_of "$work/www/next.kiv"
expect 0 by/path type_of /none

((failures == 0)) || tail -n 20 kiv.log nginx.log
finish
