# With a default filter, the variables of a FastCGI request pass the module on their way into every array.
. "$(dirname "$0")/../fastcgi/nginx.sh"
cat >www/page.kiv <<'END'
<?kiv
$server = $_SERVER;
$before = serialize($server);
echo getenv()['HTTP_X_TEXT'], ' ', $_SERVER['HTTP_X_TEXT'], ' ', filter_input(INPUT_SERVER, 'HTTP_X_TEXT'), ' ';
echo $_COOKIE['a_'], filter_input(INPUT_COOKIE, 'a_'), ' ', count(filter_input_array(INPUT_COOKIE)['b']), ' ', serialize($server) === $before ? 'same' : 'changed';
END
start_nginx
for order in EGPCS GPCS; do
    start_kiv -d filter.default=special_chars -d variables_order=$order
    # The upload's progress needs the cookies before their time, so they are read twice.
    expect 0 '&#60; &#60; < 11 2 same' curl -s -H 'X-Text: <' -H 'Cookie: a[=1; a[=2; b[]=1; b[]=2' \
        -F KIV_SESSION_UPLOAD_PROGRESS=x -F f=@www/page.kiv "$site/page.kiv"
    stop_kiv
done
finish
