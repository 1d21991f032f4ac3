# Kiv behind nginx, with the configuration that users get. The pages are in $work/www, errors in kiv.log and nginx.log.
tests=$(cd "$(dirname "$0")/.." && pwd)
((EUID)) || export TMPDIR=/tmp # nginx and pages run as other users, who must get in
. "$tests/cgi/checks.sh"
chmod 755 "$work"
mkdir -p www
kiv= nginx= site=
trap 'stop_nginx; stop_kiv; rm -rf "$work"' EXIT

# start_kiv [ARGUMENT ...]: at kiv.sock
start_kiv() {
    "$KIV_CGI" -b "$work/kiv.sock" "$@" 2>>kiv.log &
    kiv=$!
    until_true kiv_has_its_socket
}
# The children of the server before may still listen at the same path.
kiv_has_its_socket() {
    local socket
    for socket in $(awk -v path="$work/kiv.sock" '$8 == path && $4 == "00010000" { print $7 }' /proc/net/unix); do
        if [[ $(readlink /proc/$kiv/fd/* 2>/dev/null) == *"socket:[$socket]"* ]]; then return; fi
    done
    return 1
}
# start_kiv_tcp [ARGUMENT ...]: at 127.0.0.1:$kiv_port
start_kiv_tcp() {
    for ((kiv_port = 33000 + RANDOM % 20000; kiv_port < 60000; kiv_port += 101)); do
        "$KIV_CGI" -b 127.0.0.1:$kiv_port "$@" 2>kiv.log &
        kiv=$!
        while kill -0 $kiv 2>/dev/null; do
            if kiv_listens; then return; fi
            sleep 0.02
        done
    done
}
# Another test's server may be the one at the port.
kiv_listens() {
    local socket
    socket=$(awk -v port="$(printf ':%04X$' $kiv_port)" '$2 ~ port && $4 == "0A" { print $10 }' /proc/net/tcp)
    [[ $socket ]] && readlink /proc/$kiv/fd/* 2>/dev/null | grep -qF "socket:[$socket]"
}
# Whether a process has ended, also where nobody collects it, as in some containers.
is_gone() { ! grep -qs '^State:.[^ZX]' "/proc/$1/status"; }
stop_kiv() {
    [[ ! $kiv ]] || kill "$kiv" 2>/dev/null || true
    [[ ! $kiv ]] || wait "$kiv"
    kiv=
}
# talk LAST BODY NAME=VALUE ...: asks at kiv.sock without nginx. The body comes in one record, and behind it one of the
# type LAST without content: 5 ends the body. 0: the client hangs up instead.
talk() {
    perl -MIO::Socket::UNIX -e '($last, $body, @variables) = @ARGV;
        sub record { pack "C2n2x2a*", 1, $_[0], 1, length $_[1], $_[1] }
        sub pair { pack "N2a*a*", length($_[0]) | 1 << 31, length($_[1]) | 1 << 31, @_ }
        $s = IO::Socket::UNIX->new("kiv.sock") or die;
        print $s record(1, pack "nx6", 1), record(4, join "", map { pair(split /=/, $_, 2) } @variables), record(4),
            $body ne "" ? record(5, $body) : "", $last ? record($last) : "";
        shutdown $s, 1;
        print <$s>' "$@" | tr -d '\0\r'
}

# start_nginx [ADDRESS]: in front of kiv.sock, or of a port
start_nginx() {
    local try port
    for try in {1..50}; do
        port=$((20000 + RANDOM % 12000))
        sed -e "s|8080|$port|; s|root /var/www/site|root www|; s|unix:/run/kiv/kiv.sock|${1:-unix:kiv.sock}|" \
            -e "s|client_max_body_size 8m|client_max_body_size 0|" \
            -e "s|^http {|& large_client_header_buffers 8 16k; ${nginx_settings:-}|" \
            "$tests/../examples/web/nginx.conf" >nginx.conf
        nginx -e stderr -p . -c nginx.conf 2>>nginx.log &
        nginx=$!
        site=http://127.0.0.1:$port
        while kill -0 $nginx 2>/dev/null; do
            if curl -s "$site/started.txt" | grep -q "^$work$"; then return; fi
            sleep 0.02
        done
    done
    echo "FAILED  nginx does not start: $(tail -3 nginx.log)"
    exit 1
}
stop_nginx() {
    [[ ! $nginx ]] || kill "$nginx" 2>/dev/null || true
    [[ ! $nginx ]] || wait "$nginx"
    nginx=
}
echo "$work" >www/started.txt
