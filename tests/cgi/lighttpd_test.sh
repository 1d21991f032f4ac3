# A web server that starts the interpreter for each request.
tests=$(cd "$(dirname "$0")/.." && pwd)
. "$tests/cgi/checks.sh"
. "$tests/cgi/site.sh"
mkdir uploads
printf 'upload_tmp_dir = %s\n' "$work/uploads" >kiv.ini

start_server() {
    for ((port = 20000 + RANDOM; port < 60000; port += 101)); do
        cat >server.conf <<END
server.modules = ("mod_cgi", "mod_setenv")
server.document-root = "$work/www"
server.bind = "127.0.0.1"
server.port = $port
server.errorlog = "$work/server.log"
server.upload-dirs = ("$work")
server.max-request-field-size = 65536
cgi.assign = (".kiv" => "$KIV_CGI")
cgi.assign += (".guarded" => "$work/guarded", ".direct" => "$work/direct", ".bare" => "$work/bare")
setenv.set-environment = ("KIVRC" => "$work/kiv.ini", "ASAN_OPTIONS" => "${ASAN_OPTIONS:-}", "USE_VORN_ALLOC" => "${USE_VORN_ALLOC:-1}")
END
        lighttpd -D -f server.conf 2>>server.log &
        server=$!
        while kill -0 $server 2>/dev/null; do
            curl -s -o started "http://127.0.0.1:$port/show.txt" && grep -q "$work" started && return
        done
    done
}
echo "$work" >www/show.txt
trap 'kill $server; wait $server; rm -rf "$work"' EXIT
start_server
site=http://127.0.0.1:$port
check_site

# With arguments, a query that looks like one can't be told from them.
printf '#!/bin/sh\nexec "%s" -d disable_functions=strlen\n' "$KIV_CGI" >guarded
printf '#!/bin/sh\nunset REDIRECT_STATUS\nexec "%s"\n' "$KIV_CGI" >direct
printf '#!/bin/sh\nexec "%s"\n' "$KIV_CGI" >bare
chmod +x guarded direct bare
for kind in bare guarded direct; do echo '<?kiv echo function_exists("strlen") ? "free" : "guarded";' >www/options.$kind; done
cp www/options.{bare,kiv}
expect 0 "guarded 200" ask -w ' %{http_code}' "$site/options.guarded?x"
expect 0 "The query*400" ask -w ' %{http_code}' "$site/options.guarded?-"
expect 0 "free 200" ask -w ' %{http_code}' "$site/options.bare?-s"
expect 0 "free 200" ask -w ' %{http_code}' "$site/options.kiv?-date" # the server passes the path as an argument
expect 0 "*Security Alert*400" ask -w ' %{http_code}' -H 'Redirect-Status: 200' "$site/options.direct"

echo '<?kiv echo str_repeat("x", 200000);' >www/long.kiv
expect 0 "200 200000" ask -T big.bin -H Expect: -o /dev/null -w '%{http_code} %{size_download}' "$site/long.kiv" # unread
mkdir www/buffered
echo 'output_buffering = 9999999999999' >www/buffered/.user.ini
cp www/long.kiv www/buffered
[[ ${USE_VORN_ALLOC:-} == 0 ]] || expect 0 500 ask -o /dev/null -w '%{http_code}' "$site/buffered/long.kiv"

. "$tests/pcntl/forks.sh"
check_forks

expect 0 "" ls uploads # nothing stays of what scripts don't move away
((failures == 0)) || cat server.log
finish
