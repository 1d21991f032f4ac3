# Servers written in Kiv: one for many clients at once, and some whose answers never end.
. "$(dirname "$0")/shared/servers.sh"
run=("$KIV_CGI" -q -n -d html_errors=0)

serve env ADDRESS=tcp://127.0.0.1:0 "${run[@]}" "$here/shared/line_server.kiv"
client many_clients ADDRESS="$address"
serve env ADDRESS="unix://$work/lines.sock" "${run[@]}" "$here/shared/line_server.kiv"
client many_clients ADDRESS="unix://$address"

# endless START REST WARNING URL [OPTIONS]: the server is at $server in the last two.
endless() {
    serve env START="$1" REST="$2" "${run[@]}" "$here/shared/endless_server.kiv"
    echo "<?kiv \$server = '$address'; fopen(\"$4\", 'r', false, stream_context_create([${5:-}]));" >open.kiv
    expect 0 "*failed to open stream: $3*" "${run[@]}" open.kiv
}
endless $'HTTP/1.0 200 OK\r\n' $'ab\n' 'Failed to read HTTP headers' 'http://$server/'
endless $'HTTP/1.0 200 OK\r\n' a 'Failed to read HTTP headers' 'http://$server/'
endless $'HTTP/1.1 100 Continue\r\n' $'\r\n' 'Failed to read HTTP headers' 'http://$server/'
endless $'HTTP/1.0 302 Found\r\nLocation: https://far.invalid/\r\n\r\n' $'A: b\r\n' 'Cannot connect to HTTPS server through proxy' \
    'http://far.invalid/' "'http' => ['proxy' => \$server]"
endless '' $'220-more\r\n' 'operation failed' 'ftp://$server/f'

# Descriptors that select can't watch.
ulimit -n 2048
echo '<?kiv for ($i = 0; $i < 1030; $i++) $all[] = fopen(__FILE__, "r"); echo stream_select($all, $none, $none, 0) < 1024;' >many.kiv
expect 0 '*You MUST recompile KIV*It is set to 1024*--enable-fd-setsize=2048 *1' "${run[@]}" many.kiv
finish
