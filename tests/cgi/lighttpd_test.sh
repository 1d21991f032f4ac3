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
setenv.set-environment = ("KIVRC" => "$work/kiv.ini", "ASAN_OPTIONS" => "${ASAN_OPTIONS:-}", "USE_VORN_ALLOC" => "${USE_VORN_ALLOC:-}")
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

expect 0 "" ls uploads # nothing stays of what scripts don't move away
((failures == 0)) || cat server.log
finish
