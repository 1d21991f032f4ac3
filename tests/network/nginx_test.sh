# http:// against nginx, and persistent connections from one request of a FastCGI process to the next.
. "$(dirname "$0")/shared/servers.sh"
mkdir www/folder
echo index >www/folder/index.html
echo 'some text' >www/text.txt
echo '<?kiv echo "included";' >www/code.txt
truncate -s 200M www/large
echo '<?kiv readfile("kiv://input");' >www/echo.kiv
cat >www/persistent.kiv <<'END'
<?kiv
$stream = pfsockopen($_GET['address']);
fwrite($stream, "$_GET[say]\n");
echo fgets($stream);
if ($_GET['say'] == 'bye') {
    $ready = [$stream];
    stream_select($ready, $none, $none, 30); // until the peer has gone
}
END
start_kiv -n
start_nginx

client nginx_client SITE="$site"

echo "<?kiv include '$site/code.txt';" >include.kiv
echo "<?kiv readfile('$site/text.txt');" >read.kiv
run=("$KIV_CGI" -q -n -d html_errors=0)
expect 0 '*http:// wrapper is disabled in the server configuration by allow_url_include=0*' "${run[@]}" include.kiv
expect 0 included "${run[@]}" -d allow_url_include=1 include.kiv
expect 0 '*http:// wrapper is disabled in the server configuration by allow_url_fopen=0*' "${run[@]}" -d allow_url_fopen=0 read.kiv

serve env ADDRESS=tcp://127.0.0.1:0 "$KIV_CGI" -q -n "$here/shared/line_server.kiv"
page="$site/persistent.kiv?address=$address"
expect 0 '1 of 1: one' curl -s "$page&say=one"
expect 0 '1 of 1: bye' curl -s "$page&say=bye"
expect 0 '2 of 1: two' curl -s "$page&say=two"
expect 0 '2 of 1: three' curl -s "$page&say=three"
expect 0 '' cat kiv.log
finish
