# The pages that every way behind a web server must show alike, through a socket in the file system and through TCP.
. "$(dirname "$0")/nginx.sh"
. "$tests/cgi/site.sh"
export KIV_FCGI_CHILDREN=2
start_kiv
start_nginx
check_site

# A site that is published by switching a link is the new one at once, and a page may have many headers.
mv www first
echo '<?kiv echo basename(__DIR__), " ", basename($_SERVER["DOCUMENT_ROOT"]), "\n";' >first/release.kiv
echo '<?kiv for ($i = 0; $i < 10; ++$i) header("X-$i: " . str_repeat("x", 1000)); echo "whole";' >first/headers.kiv
cp -r first second
ln -s first www
expect 0 $'first first\nfirst first\nfirst first\nfirst first' curl -s "$site/release.kiv?"{1..4}
ln -s second next
mv -T next www
expect 0 $'second second\nsecond second\nsecond second\nsecond second' curl -s "$site/release.kiv?"{1..4}
expect 0 "whole 200" curl -s -w ' %{http_code}' "$site/headers.kiv"

# However much a page complains, what it says last, such as why it ended, is in the log, and the visitor has his answer.
echo '<?kiv for ($i = 0; $i < 900; ++$i) error_log(str_repeat("x", 50)); error_log("last words"); echo "page";' \
    >www/talks.kiv
expect 0 "page 200" curl -s -w ' %{http_code}' "$site/talks.kiv"
until_true grep -q 'last words' nginx.log
stop_nginx
stop_kiv
start_kiv_tcp
start_nginx 127.0.0.1:$kiv_port
check_site
((failures == 0)) || tail -n 20 kiv.log nginx.log
finish
