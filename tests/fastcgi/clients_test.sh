# Who may connect over TCP, and what those can do that don't speak the protocol.
. "$(dirname "$0")/nginx.sh"
echo '<?kiv echo "page";' >www/page.kiv
page() { curl -s --max-time 60 "$site/page.kiv"; }
serves() {
    start_kiv_tcp
    start_nginx 127.0.0.1:$kiv_port
    expect 0 "$1" page
}
stops() {
    stop_nginx
    stop_kiv
    expect 0 "$1" cat kiv.log
    : >kiv.log
}
wrong="Wrong IP address 'bad' in listen.allowed_clients"

serves page
stops ""
FCGI_WEB_SERVER_ADDRS=::1,127.0.0.1,bad serves page
stops "$wrong"
FCGI_WEB_SERVER_ADDRS=10.0.0.1 serves "*502 Bad Gateway*"
stops "Connection disallowed: IP address '127.0.0.1' has been dropped.*"
FCGI_WEB_SERVER_ADDRS=bad serves "*502 Bad Gateway*"
stops "${wrong}There are no allowed addresses*"

# The only process has other things to do than to wait for somebody who says nothing, or nothing sensible.
serves page
exec 5<>/dev/tcp/127.0.0.1/$kiv_port 6<>/dev/tcp/127.0.0.1/$kiv_port
printf 'GET / HTTP/1.0\r\n\r\n' >&6
expect 0 page page

# what can't be listened at
expect 255 "Cannot bind/listen socket - [[]98] Address already in use.*on port $kiv_port*" "$KIV_CGI" -b $kiv_port
expect 255 "Listening socket's path name is too long.*" "$KIV_CGI" -b "$(printf 'x%.0s' {1..108})"
echo text >file
expect 255 "Cannot bind/listen socket*" "$KIV_CGI" -b file
expect 0 text cat file
KIV_FCGI_CHILDREN=-1 expect 255 "KIV_FCGI_CHILDREN is not valid" "$KIV_CGI" -b kiv.sock
KIV_FCGI_MAX_REQUESTS=-1 expect 255 "KIV_FCGI_MAX_REQUESTS is not valid" "$KIV_CGI" -b kiv.sock

# One that keeps its connection for the next request keeps nobody from ending the process.
exec 7<>/dev/tcp/127.0.0.1/$kiv_port
printf '\1\1\0\1\0\10\0\0\0\1\1\0\0\0\0\0\1\4\0\1\0\0\0\0\1\5\0\1\0\0\0\0' >&7
head -c 16 <&7 >answer
stops ""
stop_nginx

# Whoever starts it may listen for it and hand over the socket, as systemd does; dl() is for the command line.
echo '<?kiv echo function_exists("dl") ? "dl" : "no dl";' >www/dl.kiv
listening() {
    perl -MIO::Socket::UNIX -e 'umask 0; $s = IO::Socket::UNIX->new(Local => "given.sock", Listen => 50) or die;
        open STDIN, "<&", $s; exec {$ARGV[0]} @ARGV' "$@" 2>>kiv.log &
    kiv=$!
    until_true test -S given.sock
}
listening "$KIV_CGI"
start_nginx unix:given.sock
expect 0 "no dl" curl -s --max-time 60 "$site/dl.kiv"
expect 0 "dl" "$KIV_CGI" -q www/dl.kiv
stops ""

# The socket outlives the server, so that a restart loses no visitor.
restarts() {
    exec 9<&0
    for round in {1..8}; do
        "$KIV_CGI" <&9 &
        until [[ $(wc -l <seen1) -gt $((round * 2)) ]]; do sleep 0.05; done
        kill $!
        wait $!
    done
    touch restarted
    exec "$KIV_CGI" <&9
}
rm given.sock
touch seen1
export -f restarts
KIV_FCGI_CHILDREN=2 listening bash -c restarts
start_nginx unix:given.sock
for visitor in 1 2 3 4; do
    while [[ ! -e restarted ]]; do curl -s --max-time 60 -w '\n' "$site/dl.kiv"; done >seen$visitor &
    visitors+=($!)
done
wait "${visitors[@]}"
stops ""
expect 1 "" grep -hvx "no dl" seen1 seen2 seen3 seen4
finish
