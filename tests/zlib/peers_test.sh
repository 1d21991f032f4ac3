# What Kiv compresses gzip reads, and the reverse; and curl gets the same page through nginx, compressed or not.
. "$(dirname "$0")/../fastcgi/nginx.sh"
seq 200000 >plain
gzip <plain >theirs.gz
run() { "$KIV_CGI" -q -d html_errors=0 "${@:2}" <<<"<?kiv $1"; }
writes() { run "\$plain = file_get_contents('plain'); $1" >ours.gz && gzip -d <ours.gz | cmp - plain; }
reads() { run "$1" | cmp - plain; }
expect 0 '' writes 'echo gzencode($plain);'
expect 0 '' writes '$c = deflate_init(ZLIB_ENCODING_GZIP); foreach (str_split($plain, 9999) as $p) echo deflate_add($c, $p);
    echo deflate_add($c, "", ZLIB_FINISH);'
expect 0 '' writes 'copy("plain", "compress.zlib://copy.gz"); readfile("copy.gz");'
expect 0 '' writes '$o = fopen("kiv://output", "w"); stream_filter_append($o, "zlib.deflate", 0, ["window" => 31]);
    fwrite($o, $plain); fclose($o);'
expect 0 '' reads 'echo gzdecode(file_get_contents("theirs.gz"));'
expect 0 '' reads '$c = inflate_init(ZLIB_ENCODING_GZIP);
    foreach (str_split(file_get_contents("theirs.gz"), 999) as $p) echo inflate_add($c, $p);'
expect 0 '' reads 'readfile("compress.zlib://theirs.gz");'
expect 0 '' reads '$i = fopen("theirs.gz", "r"); stream_filter_append($i, "zlib.inflate", 0, ["window" => 31]); fpassthru($i);'
# Only the request heap has a limit.
USE_VORN_ALLOC=1 expect 255 '*Allowed memory size*' run '$piece = deflate_add(deflate_init(-15), str_repeat("a", 1 << 20), ZLIB_FULL_FLUSH);
    gzinflate(str_repeat($piece, 4000));' -d memory_limit=32M
expect 0 '*Cannot use both zlib.output_compression and output_handler together!!*goes on' \
    run 'ini_set("zlib.output_compression", "On"); echo "goes on";' -d output_handler=trim

cat >www/page.kiv <<'END'
<?kiv
if (isset($_GET['accept'])) $_SERVER['HTTP_ACCEPT_ENCODING'] = $_GET['accept'];
if ($_GET['by'] === 'directive') ini_set('zlib.output_compression', 'On');
if ($_GET['by'] === 'handler') ob_start('ob_gzhandler');
if (isset($_GET['clean'])) { echo 'thrown away'; ob_clean(); }
if (isset($_GET['length'])) header('Content-Length: ' . filesize('../plain'));
if (isset($_GET['range'])) header('Content-Range: bytes 0-1/2');
foreach (str_split(file_get_contents('../plain'), 300000) as $piece) {
    echo $piece;
    if (ob_get_level()) ob_flush();
    flush();
}
END
cat >www/buffers.kiv <<'END'
<?kiv
function packer($text, $operation) { return ob_gzhandler($text, $operation); }
[$when, $buffer] = explode(' ', $_GET['case']) + [1 => 'ob_gzhandler'];
if (isset($_GET['directive'])) ini_set('zlib.output_compression', 'On');
switch ($when) {
case 'ended':
    ob_start($buffer);
    echo 'page, ';
    ob_end_flush();
    ob_start($buffer);
    echo 'another, ';
    ob_end_flush();
    break;
case 'within':
    ob_start();
    ob_start($buffer);
    echo 'page, ';
    ob_end_flush();
    if (isset($_GET['length'])) header('Content-Length: ' . ob_get_length());
    if (isset($_GET['exit'])) exit;
    break;
case 'parts':
    ob_start();
    echo 'text, ';
    foreach (['page, ', 'another, '] as $part) {
        ob_start($buffer);
        echo $part;
        ob_end_flush();
    }
    break;
case 'headers':
    header_register_callback(function () { header_remove(); echo 'first, '; });
    ob_start($buffer);
    echo 'page, ';
    break;
case 'dropped':
    ob_start();
    ob_start($buffer);
    echo 'page, ';
    ob_end_flush();
    ob_end_clean();
    break;
case 'cleaned':
    ob_start($buffer);
    echo 'page, ';
    ob_flush();
    echo 'dropped, ';
    @ob_clean();
    echo 'kept, ';
    while (ob_get_level() && @ob_end_clean());
    break;
case 'lost':
    ob_start(function ($text, $operation) {
        $packed = ob_gzhandler($text, $operation);
        return $text === 'lost, ' ? '' : $packed;
    });
    foreach (['page, ', 'lost, ', 'kept, '] as $part) {
        echo $part;
        ob_flush();
    }
    break;
case 'pieces':
    foreach (['page, ', 'another, '] as $part) {
        ob_start();
        ob_start($buffer);
        echo $part;
        ob_end_flush();
        foreach (str_split(ob_get_clean(), 33) as $piece) echo $piece;
    }
    break;
case 'stored':
    ob_start($buffer);
    echo 'page, ';
    ob_end_flush();
    readfile('../stored');
    exit;
case 'packed':
    header('Content-Encoding: gzip');
    echo gzencode('page');
    exit;
case 'named':
    header('Content-Encoding: gzip');
    ob_start($buffer);
    echo 'page, ';
    break;
case 'full':
    ob_start($buffer);
    echo 'page, ';
    ob_flush();
    ini_set('memory_limit', memory_get_usage(true) + (2 << 20));
    for (;;) echo random_bytes(50000);
}
echo 'more';
END
start_nginx
start_kiv
# Compressing needs no new memory for each page, nor does hashing a password.
if [[ ${USE_VORN_ALLOC:-} != 0 ]]; then
    faults() { awk '{ print $10 }' /proc/$kiv/stat; }
    echo '<?kiv password_hash("a", PASSWORD_ARGON2ID, ["memory_cost" => 8192, "time_cost" => 1]);' >www/hash.kiv
    for query in 'buffers.kiv?case=none&directive' 'hash.kiv?'; do
        curl -s --compressed "$site/$query&[1-2]" >more
        before=$(faults)
        curl -s --compressed "$site/$query&[1-20]" >more
        expect 0 '' test $(($(faults) - before)) -lt 200
    done
fi
# Prints the headers about compression; the page must be the plain one.
page() {
    curl -s -D headers "${@:2}" "$site/page.kiv?$1" | cmp - plain && grep -iE '^(content-encoding|vary)' headers | tr -d '\r' | xargs
    return 0
}
expect 0 '' page by=nothing --compressed
for by in directive handler; do
    expect 0 'Vary: Accept-Encoding Content-Encoding: gzip' page by=$by --compressed
    expect 0 'Vary: Accept-Encoding Content-Encoding: gzip' page "by=$by&clean" --compressed
    expect 0 'Vary: Accept-Encoding Content-Encoding: deflate' page by=$by --compressed -H 'Accept-Encoding: deflate'
    expect 0 '' page "by=$by&length" --compressed
    expect 0 'Vary: Accept-Encoding' page "by=$by&range" --compressed
    expect 0 'Vary: Accept-Encoding Content-Encoding: gzip' page "by=$by&accept=gzip" --compressed -H 'Accept-Encoding: none'
done
# What is behind a compressed part belongs to it, and a part that never leaves names no coding.
buffers() {
    curl -s -D headers --compressed -G --data-urlencode "case=$1" "$site/buffers.kiv?${2:-}" | tr -cd '[:print:]'
    sed -n 's/^Content-Encoding:\(.*\)\r/\1/p; s/^\(Content-Length\):.*/ \1/p' headers
}
for query in ob_gzhandler packer 'packer directive'; do
    read -r by more <<<"$query"
    expect 0 'page, another, more gzip' buffers "ended $by" "$more"
    expect 0 'page, more gzip' buffers "within $by" "$more"
    expect 0 'page, more gzip' buffers "within $by" "$more&length"
    expect 0 $'page,  Content-Length\n gzip' buffers "within $by" "$more&length&exit"
    expect 0 'text, page, another, more gzip' buffers "parts $by" "$more"
    expect 0 'page, another, more gzip' buffers "pieces $by" "$more"
    expect 0 'page, more gzip' buffers "named $by" "$more"
    [[ ${USE_VORN_ALLOC:-} == 0 ]] || # only the heap of its own has a limit
        expect 0 'page, *Allowed memory size* gzip' buffers "full $by" "$more"
done
expect 0 'first, page, more gzip' buffers headers
expect 0 'first, page, more' buffers 'headers packer'
expect 0 more buffers dropped
expect 0 more buffers 'dropped packer'
expect 0 'page, dropped, kept, more gzip' buffers cleaned
expect 0 'page, more gzip' buffers 'cleaned packer'
expect 0 'page, kept, more gzip' buffers lost
expect 0 'page gzip' buffers packed directive
# A visitor's file stays as it is, although another page has packed it the same way.
curl -s -H 'Accept-Encoding: gzip' "$site/buffers.kiv?case=within+packer&length&exit" >stored
expect 0 '' eval 'curl -s --compressed "$site/buffers.kiv?case=stored+packer" | cmp - <(printf "page, "; cat stored)'
# What a callback stores is packed as well as the page.
echo '<?kiv ob_start(function ($text, $operation) {
    $packed = ob_gzhandler($text, $operation);
    file_put_contents(__DIR__ . "/../kept", $packed);
    return $packed; });
    readfile("../plain");' >www/kept.kiv
expect 0 '' eval 'curl -s --compressed "$site/kept.kiv" | cmp - plain && gzip -d <kept | cmp - plain'
expect 0 '' test "$(stat -c %s kept)" -lt "$(($(stat -c %s theirs.gz) + 1000))"
# Not every server cuts off what is behind the length that a page has given.
echo '<?kiv ob_start(); ob_start("ob_gzhandler"); echo "page"; ob_end_flush(); header("Content-Length: " . ob_get_length());
    ob_end_flush(); echo "more";' >measured.kiv
expect 0 page eval 'REDIRECT_STATUS=1 REQUEST_METHOD=GET SCRIPT_FILENAME=$PWD/measured.kiv HTTP_ACCEPT_ENCODING=gzip \
    "$KIV_CGI" | sed "1,/^\r$/d" | gzip -d'
expect 0 '' page by=directive
expect 0 'Vary: Accept-Encoding' page by=handler
expect 0 'Vary: Accept-Encoding' page 'by=handler&accept=' --compressed
finish
