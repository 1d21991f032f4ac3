# TLS with real peers: https:// to nginx, ftps:// to an FTP server, and a server in Kiv for curl.
. "$(dirname "$0")/shared/servers.sh"
bash "$here/../openssl/keyring/make_certs.sh"
echo 'some text' >www/text.txt
head -c 3000000 /dev/urandom >www/large
cat >www/persistent.kiv <<END
<?kiv
if (isset(\$_GET['refused'])) set_error_handler(function () { exit('cut off'); });
function connect(\$options) {
    \$options += ['cafile' => '$work/ca.crt', 'peer_name' => \$_GET['refused'] ?? \$_GET['name'] ?? 'localhost'];
    return stream_socket_client("tls://\$_GET[address]", \$code, \$text, 30, STREAM_CLIENT_CONNECT | STREAM_CLIENT_PERSISTENT,
        stream_context_create(['ssl' => \$options]));
}
\$stream = connect(isset(\$_GET['unchecked']) ? ['verify_peer' => false, 'verify_peer_name' => false] : []);
if (isset(\$_GET['both']) && !@connect([])) echo 'refused ';
fwrite(\$stream, "GET /count HTTP/1.1\r\nHost: x\r\n\r\n");
while (trim(fgets(\$stream)) !== '');
echo fread(\$stream, 1);
END
cat >www/begin.kiv <<'END'
<?kiv
$stream = pfsockopen($_GET['address']);
stream_set_blocking($stream, false);
echo fwrite($stream, 'x'), stream_socket_enable_crypto($stream, true, STREAM_CRYPTO_METHOD_TLS_CLIENT);
END

# nginx picks the certificate by the name that the client asks for.
start_kiv -n
for try in {1..20}; do
    port=$((20000 + RANDOM % 12000))
    [[ $(awk -v port="$(printf ':%04X$' $port)" '$2 ~ port' /proc/net/tcp) ]] || break
done
nginx_settings=
for name in good expired self; do
    nginx_settings+="server { listen 127.0.0.1:$port ssl; server_name $name; root www; ssl_certificate $name.crt;"
    nginx_settings+=" ssl_certificate_key $name.key; location /count { return 200 \$connection_requests; } }"
done
start_nginx

mkdir files
serve /usr/bin/python3 "$here/shared/ftp_server.py" "$work/files" good.crt good.key
ftps=$address
serve /usr/bin/python3 "$here/shared/slow_reader.py" good.crt good.key
client tls_client HTTPS=127.0.0.1:$port FTPS="$ftps" SLOW="$address" WORK="$work"

echo "<?kiv readfile('https://localhost:$port/text.txt');" >read.kiv
expect 0 'some text' "$KIV_CGI" -q -n -d openssl.cafile=ca.crt read.kiv
mkdir hashed
cp ca.crt "hashed/$(openssl x509 -hash -noout -in ca.crt).0"
expect 0 'some text' "$KIV_CGI" -q -n -d openssl.capath=hashed read.kiv

# A persistent connection is kept, unless its request has ended before the peer was accepted.
page="$site/persistent.kiv?address=127.0.0.1:$port"
expect 0 'cut off' curl -s "$page&refused=other"
expect 0 1 curl -s "$page"
expect 0 2 curl -s "$page"
# One whose peer was not checked is not handed to a caller who asks for checks, and stays with whoever holds it.
expect 0 1 curl -s "$page&name=self&unchecked"
expect 0 'refused 2' curl -s "$page&name=self&unchecked&both"
expect 0 'cut off' curl -s "$page&refused=self"
# Nobody can go on where an earlier request was in the middle of a handshake.
serve /usr/bin/python3 -c 'import signal, socket
listener = socket.create_server(("127.0.0.1", 0))
print("%s:%d" % listener.getsockname(), flush=True)
signal.pause()'
for request in first second; do expect 0 10 curl -s "$site/begin.kiv?address=$address"; done

openssl genpkey -genparam -algorithm DH -pkeyopt group:ffdhe2048 -out dh.pem
for way in blocking accepting_without_blocking switching_without_blocking; do
    serve env WAY=$way WORK="$work" "$KIV_CGI" -q -n "$here/shared/tls_server.kiv"
    ask=(curl -s --cacert ca.crt --connect-to "::$address")
    expect 0 'http/1.1 client' "${ask[@]}" --cert client.pem https://a.b.c/
    expect 0 '- nobody' "${ask[@]}" --no-alpn https://a.b.c/
    expect 60 '' "${ask[@]}" https://localhost/ # gets the self-signed certificate
    expect 35 '' "${ask[@]}" --cert self.pem https://a.b.c/
done
expect 1 '' grep -i 'dh.param' servers.log

# renegotiations COUNT OPTIONS: a server with these options puts up with so many of six.
renegotiations() {
    serve env WAY=blocking WORK="$work" OPTIONS="$2" "$KIV_CGI" -q -n "$here/shared/tls_server.kiv"
    expect 0 "$1" /usr/bin/python3 "$here/shared/renegotiate.py" "$address"
}
renegotiations 0 '[]'
renegotiations 2 '["reneg_window" => 3000]'
renegotiations 0 '["reneg_limit" => 0, "reneg_window" => 0]'
renegotiations 6 '["reneg_limit" => -1]'
renegotiations 3 '["reneg_limit" => 1, "reneg_limit_callback" => function ($stream) { static $n; @fclose($stream); return ++$n < 3; }]'
expect 0 '' grep -q 'client-initiated handshake rate limit exceeded by peer' servers.log
finish
