# Every option, alone and combined: what it prints and the exit status.
. "$(dirname "$0")/checks.sh"
kiv() { "$KIV_CGI" "$@"; }
head=$'X-Powered-By: KIV/7.3.27\r\nContent-type: text/html; charset=UTF-8\r\n\r\n'

echo '<?kiv echo "ran"; // quickly' >run.kiv
printf '#!/usr/bin/env kiv-cgi\n<?kiv echo "line ", __LINE__;' >shebang.kiv
printf '#!/usr/bin/env kiv-cgi\r<?kiv echo "line ", __LINE__;' >shebang_cr.kiv
printf '#!/usr/bin/env kiv-cgi\r\n<?kiv echo "line ", __LINE__;' >shebang_crlf.kiv
printf '#' >only_hash.kiv
echo '<?kiv echo (;' >broken.kiv
echo '<?kiv exit(3);' >exits.kiv
echo '<?kiv missing();' >fatal.kiv
echo '<?kiv throw new Exception("thrown");' >throws.kiv
mkdir folder
echo '<?kiv require "./part";' >folder/folder.kiv
echo 'included' >folder/part

# running scripts
expect 0 "${head}ran" kiv run.kiv
echo '<?kiv if (!pcntl_fork()) exit; pcntl_wait($status); echo "ran";' >forks.kiv
expect 0 "${head}ran" kiv forks.kiv
expect 0 ran kiv -q run.kiv
expect 0 ran kiv --no-header run.kiv
expect 0 ran kiv -f run.kiv
expect 0 ran kiv --file=run.kiv
expect 0 ran kiv -qfrun.kiv
expect 0 ran kiv -q -- run.kiv
expect 0 "line 2" kiv -q shebang.kiv
expect 0 "line 2" kiv -q shebang_cr.kiv
expect 0 "line 2" kiv -q shebang_crlf.kiv
expect 0 "" kiv -q only_hash.kiv
expect 0 "#!*line 2" kiv -q -d cgi.check_shebang_line=0 shebang.kiv
expect 3 "" kiv -q exits.kiv
expect 255 "*Fatal error*undefined function missing()*" kiv -q fatal.kiv
expect 255 "*Uncaught Exception: thrown*" kiv -q throws.kiv
expect 255 "*Parse error*" kiv -q broken.kiv
expect 0 "read, line 1" eval 'kiv -q <<<"<?kiv echo \"read, line \", __LINE__;"'
echo '<?kiv echo file_get_contents("/dev/stdin");' >stdin.kiv
expect 0 "from a pipe" eval 'echo from a pipe | kiv -q stdin.kiv'
# a deleted file, beside one that has the name which the system gives it then
echo '<?kiv include "/dev/stdin"; echo "no script";' >include.kiv
echo first >gone
exec 6<gone
rm gone
echo second >"gone (deleted)"
expect 0 first eval 'kiv -q stdin.kiv <&6'
expect 0 "*failed to open stream*no script" eval 'kiv -q include.kiv <&6'
exec 6<&-
expect 0 included kiv -q folder/folder.kiv
# A script may have more arguments than a visitor may send fields. The environment's query may be a visitor's.
echo '<?kiv echo count($argv), " ", count($_GET);' >counts.kiv
expect 0 "2001 2000" eval 'kiv -q counts.kiv {1..2000}'
expect 0 "1 1000" eval 'SCRIPT_FILENAME=page.kiv QUERY_STRING=$(seq -s "&" 2000) kiv -q counts.kiv'
# When nohup starts a script, the programs that it runs outlive the terminal, too.
echo '<?kiv system("kill -HUP \$\$; echo alive");' >hangs_up.kiv
expect 0 alive eval '(trap "" HUP; kiv -q hangs_up.kiv)'
full="The output could not be written: No space left on device"
expect 255 "$full" eval 'kiv -q run.kiv >/dev/full'
expect 255 "$full" eval 'kiv -q -d output_buffering=99 run.kiv >/dev/full'
expect 255 "$full" eval 'kiv -q -d ignore_user_abort=1 run.kiv >/dev/full'
expect 255 "$full" eval 'kiv -v >/dev/full'
expect 255 "$full" eval 'kiv -m >/dev/full'
expect 255 "$full" eval 'kiv -h >/dev/full'
# A closed stream stays closed, whatever file the script opens; one that its other users don't wait for is waited for.
echo '<?kiv $f = fopen("log", "w"); echo "page"; fwrite($f, "entry");' >logs.kiv
expect 255 "*Bad file descriptor*" eval 'kiv -q logs.kiv >&-'
expect 0 entry eval 'kiv -q -d ignore_user_abort=1 logs.kiv >&- 2>&-; cat log'
echo '<?kiv echo str_repeat("long", 99999);' >much.kiv
expect 0 399996 eval 'python3 -c "
import os, select, subprocess, sys
r, w = os.pipe()
os.set_blocking(w, False)
kiv = subprocess.Popen(sys.argv[1:], stdout=w)
while kiv.poll() is None and select.select([], [w], [], 0)[1]: pass
os.close(w)
print(len(open(r).read()))" "$KIV_CGI" -q much.kiv'
expect 0 0 eval 'yes "<?kiv echo str_repeat(\"long\\n\", 99999);" | head -1 >long.kiv; kiv -q long.kiv | head -1 >/dev/null; echo ${PIPESTATUS[0]}'
expect 255 "*Failed opening required './part'*" kiv -q -C folder/folder.kiv
echo '<?kiv ob_start(); echo "buffered"; for ($text = "0123456789abcdef"; ; ) $text .= $text;' >greedy.kiv
expect 255 "buffered*Allowed memory size of 8388608 bytes exhausted*" \
    env -u USE_VORN_ALLOC "$KIV_CGI" -q -d memory_limit=8M greedy.kiv
echo '<?kiv echo KIV_BINARY, " as ", KIV_ZOVU;' >binary.kiv
expect 0 "$KIV_CGI as cgi-fcgi" kiv -q binary.kiv
expect 0 "$KIV_CGI as cgi-fcgi" env PATH="/nowhere::${KIV_CGI%/*}" "${KIV_CGI##*/}" -q binary.kiv

# what cannot be run
missing="Status: 404*No input file specified."
expect 255 "$missing" kiv missing.kiv
expect 255 "No input file specified." kiv -q folder
for option in s w l; do expect 255 "No input file specified." kiv -q$option missing.kiv; done
install -m 0 run.kiv secret.kiv
chmod 711 .
stranger=()
((EUID)) || stranger=(setpriv --reuid=65534 --clear-groups) # root may read everything
expect 255 "Access denied." "${stranger[@]}" "$KIV_CGI" -q secret.kiv
echo '<?kiv proc_nice(1);' >nice.kiv
expect 0 "" "${stranger[@]}" "$KIV_CGI" -q nice.kiv # which may not take it back

# looking at scripts
expect 0 "$head<code>*ran*</code>" kiv -s run.kiv
expect 0 "<code>*quickly*</code>" kiv -q --syntax-highlight run.kiv
expect 0 "<code>*quickly*</code>" kiv -q --syntax-highlighting run.kiv
expect 0 '<[?]kiv echo "ran";*' kiv -qw run.kiv
expect 0 "No syntax errors detected in run.kiv" kiv -l run.kiv
expect 255 "*Parse error*Errors parsing broken.kiv" kiv -l broken.kiv

# information
usage="Usage: kiv-cgi *-T <count>*"
expect 0 "$usage" kiv -h
expect 0 "$usage" kiv --usage
expect 1 "Error in argument 1, char 2: option not found x*$usage" kiv -x
expect 1 "Error in argument 2, char 3: option not found x*$usage" kiv -q -qx run.kiv
expect 1 "Error in argument 1, char 2: : in flags*$usage" kiv -:
expect 1 "Error in argument 2, char 2: no argument for option f*$usage" kiv -q -f
expect 1 "Error in argument 1, char 1: no argument for option -*$usage" kiv --nothing
expect 0 "KIV 7.3.27 (cgi-fcgi) (built: *)"$'\n'"*"$'\n'"Vorn Engine v3.3.27" kiv -v
expect 0 $'\\[KIV Modules\\]\ncgi-fcgi\nCore\n*standard*\n\n\\[Vorn Modules\\]*' kiv -m
expect 0 "$head*KIV Version*7.3.27*" kiv -i
expect 0 "*KIV Version*7.3.27*" kiv -q -i

# the rest
expect 0 $'Interactive mode enabled\n\nran' kiv -aq run.kiv
expect 0 ran kiv -qe run.kiv
expect 0 "Failed loading nothing.so:*ran" kiv -q -z nothing.so run.kiv
expect 0 $'ranranran\nElapsed time: 0.[0-9][0-9][0-9][0-9][0-9][0-9] sec' kiv -q -T 3 run.kiv
expect 0 $'*Vorn Modules]\nPlain*' kiv -z "${KIV_CGI%/cgi/*}/tests/plain.so" -m
expect 0 $'ranranranranran\nElapsed time: *' kiv -q -T2,3 run.kiv
expect 0 "line 2line 2*" kiv -q -T 2 -fshebang.kiv
echo '<?kiv echo pcntl_fork() ? pcntl_wait($status) > 0 ? "ran " : "" : "child ";' >fork.kiv
expect 0 $'child ran child ran \nElapsed time: *' kiv -q -T 2 fork.kiv

# A web server hands a query without "=" over as arguments: they are no options then.
for query in -s %2Ds %20-s +-s; do
    expect 0 "${head}ran" env QUERY_STRING=$query "$KIV_CGI" -s run.kiv
done
expect 0 "$head<code>*" env QUERY_STRING=a=-s "$KIV_CGI" -s run.kiv

# As a web server's program: only when it says that it redirected the request.
server=(env GATEWAY_INTERFACE=CGI/1.1 SCRIPT_FILENAME="$work/run.kiv" "$KIV_CGI")
expect 255 $'Status: 400*\r\n\r\n<b>Security Alert!</b> The KIV CGI cannot be accessed directly.*' "${server[@]}"
expect 0 "${head}ran" env REDIRECT_STATUS=200 "${server[@]}"
# Every module is there, and has its section on the information page.
modules='cgi-fcgi Core date filter hash libxml openssl pcntl pcre Reflection session SKL sodium standard zlib'
expect 0 "\[KIV Modules]"$'\n'"${modules// /$'\n'}"$'\n\n*' "$KIV_CGI" -m
sections() { "$KIV_CGI" -i | sed -n 's/.*<a name="module_[^"]*">\([^<]*\)<.*/\1/p' | xargs; }
expect 0 "$modules" sections

finish
