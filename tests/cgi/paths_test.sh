# Which script runs for what the server says, and what the script then sees of it.
tests=$(cd "$(dirname "$0")/.." && pwd)
. "$tests/cgi/checks.sh"
mkdir -p www/up www/folder.kiv other.host
cat >www/app.kiv <<'END'
<?kiv foreach (['SCRIPT_FILENAME', 'SCRIPT_NAME', 'PATH_INFO', 'PATH_TRANSLATED', 'KIV_SELF'] as $name)
    foreach ([$name, "ORIG_$name"] as $name) if (isset($_SERVER[$name])) echo $name, '=', $_SERVER[$name], ' ';
END
cp www/app.kiv www/..x.kiv
echo '<?kiv echo "ran";' | tee www/up/photo.jpg www/up/page www/folder.kiv/in.kiv >/dev/null

# request VARIABLE=VALUE ...: a request without headers in the answer, paths without the folder
request() {
    env GATEWAY_INTERFACE=CGI/1.1 REDIRECT_STATUS=200 "$@" "$KIV_CGI" $options | tr -d '\r' |
        sed "s|$work||g; /^X-Powered/d; /^Content-type/d" | tr '\n' ' ' | sed 's/^ *//; s/ *$//'
}
options= www=$work/www missing="Status: 404 Not Found  No input file specified."

expect 0 "SCRIPT_FILENAME=/www/app.kiv SCRIPT_NAME=/app.kiv KIV_SELF=/app.kiv" \
    request SCRIPT_FILENAME=$www/app.kiv SCRIPT_NAME=/app.kiv
expect 0 "SCRIPT_FILENAME=/www/app.kiv PATH_TRANSLATED=/www/app.kiv KIV_SELF=" request PATH_TRANSLATED=$www/app.kiv

# the path goes on behind the script
expect 0 "SCRIPT_FILENAME=/www/app.kiv ORIG_SCRIPT_FILENAME=/www/app.kiv/x/y SCRIPT_NAME=/app.kiv PATH_INFO=/x/y PATH_TRANSLATED=/www/x/y KIV_SELF=/app.kiv/x/y" \
    request SCRIPT_FILENAME=$www/app.kiv/x/y SCRIPT_NAME=/app.kiv PATH_INFO=/x/y DOCUMENT_ROOT=$www/
expect 0 "SCRIPT_FILENAME=/www/app.kiv ORIG_SCRIPT_FILENAME=/www/app.kiv/x SCRIPT_NAME=/app.kiv PATH_INFO=/x ORIG_PATH_INFO=/app.kiv/x PATH_TRANSLATED=/www/x ORIG_PATH_TRANSLATED=/t KIV_SELF=/app.kiv/x" \
    request SCRIPT_FILENAME=$www/app.kiv/x SCRIPT_NAME=/app.kiv PATH_INFO=/app.kiv/x PATH_TRANSLATED=/t
expect 0 "SCRIPT_FILENAME=/www/app.kiv ORIG_SCRIPT_FILENAME=/www/app.kiv/x SCRIPT_NAME=/app.kiv ORIG_SCRIPT_NAME=/kiv PATH_INFO=/x ORIG_PATH_INFO=/app.kiv/x KIV_SELF=/app.kiv/x" \
    request SCRIPT_FILENAME=$www/app.kiv/x SCRIPT_NAME=/kiv PATH_INFO=/app.kiv/x
expect 0 "* PATH_INFO=/y PATH_TRANSLATED=/www/y KIV_SELF=/app.kiv/y" request SCRIPT_FILENAME=$www/app.kiv/long/y SCRIPT_NAME=/app.kiv PATH_INFO=/y
expect 0 ran request SCRIPT_FILENAME=$www/folder.kiv/in.kiv/x

# the server redirected to the interpreter
expect 0 "SCRIPT_FILENAME=/www/app.kiv ORIG_SCRIPT_FILENAME=/bin/kiv SCRIPT_NAME=/app.kiv ORIG_SCRIPT_NAME=/cgi/kiv ORIG_PATH_INFO=/app.kiv ORIG_PATH_TRANSLATED=/www/app.kiv KIV_SELF=/app.kiv" \
    request SCRIPT_FILENAME=/bin/kiv SCRIPT_NAME=/cgi/kiv PATH_INFO=/app.kiv PATH_TRANSLATED=$www/app.kiv REDIRECT_URL=/app.kiv
expect 0 "SCRIPT_FILENAME=/www/app.kiv ORIG_SCRIPT_FILENAME=/bin/kiv SCRIPT_NAME=/app.kiv ORIG_SCRIPT_NAME=/cgi/kiv PATH_INFO=/x ORIG_PATH_INFO=/app.kiv/x PATH_TRANSLATED=/www/x ORIG_PATH_TRANSLATED=/www/app.kiv/x KIV_SELF=/app.kiv/x" \
    request SCRIPT_FILENAME=/bin/kiv SCRIPT_NAME=/cgi/kiv PATH_INFO=/app.kiv/x PATH_TRANSLATED=$www/app.kiv/x REDIRECT_URL=/app.kiv/x DOCUMENT_ROOT=$www

# ... or to a page, with a path behind it that may name any file
for file in up/photo.jpg none; do
    expect 0 "SCRIPT_FILENAME=/www/app.kiv SCRIPT_NAME=/app.kiv PATH_INFO=/$file PATH_TRANSLATED=/www/$file KIV_SELF=/app.kiv/$file" \
        request SCRIPT_FILENAME=$www/app.kiv SCRIPT_NAME=/app.kiv PATH_INFO=/$file PATH_TRANSLATED=$www/$file REDIRECT_URL=/small
done
# ... which can stand behind the page's name, too
rewritten() { request SCRIPT_FILENAME=$www/$1 PATH_INFO=/up/photo.jpg PATH_TRANSLATED=$www/up/photo.jpg REDIRECT_URL=/small; }
expect 0 "SCRIPT_FILENAME=/www/app.kiv *" rewritten app.kiv/up/photo.jpg
expect 255 "$missing" rewritten none.kiv/up/photo.jpg
expect 0 ran rewritten folder.kiv/interpreter

# there is no script, or what is there isn't one
expect 255 "$missing" request SCRIPT_FILENAME=$www/none.kiv SCRIPT_NAME=/none.kiv
expect 255 "$missing" request SCRIPT_FILENAME=$www/up/photo.jpg/x.kiv SCRIPT_NAME=/up/photo.jpg/x.kiv
expect 255 "$missing" request SCRIPT_FILENAME=$www/up/photo.jpg/x.KIV/more SCRIPT_NAME=/up/photo.jpg/x.KIV
expect 0 ran request SCRIPT_FILENAME=$www/up/page/more
expect 255 "$missing" request SCRIPT_FILENAME=$www/up/../app.kiv
expect 0 "SCRIPT_FILENAME=*" request SCRIPT_FILENAME=$www/..x.kiv

options="-d cgi.fix_pathinfo=0"
expect 0 "*KIV_SELF=/info" request SCRIPT_FILENAME=/bin/kiv SCRIPT_NAME=/a PATH_INFO=/info PATH_TRANSLATED=$www/app.kiv
options+=" -d cgi.discard_path=1"
expect 0 ran request SCRIPT_FILENAME=$www/folder.kiv/in.kiv PATH_TRANSLATED=$www/app.kiv

# settings in the folders from the document root down to the script's, and beside others only their own
options=
for name in www www/folder.kiv www/folder.kiv/sub other.host; do
    mkdir -p $name
    echo '<?kiv' >$name/empty.kiv
    echo "default_mimetype = type/${name##*/}" >$name/.user.ini
done
rm www/folder.kiv/sub/.user.ini
type() { env GATEWAY_INTERFACE=CGI/1.1 REDIRECT_STATUS=200 "$@" "$KIV_CGI" $options | tr -d '\r' | sed -n 's/^Content-type: //p'; }
expect 0 type/www type SCRIPT_FILENAME=$www/empty.kiv DOCUMENT_ROOT=$www
expect 0 type/folder.kiv type SCRIPT_FILENAME=$www/folder.kiv/sub/empty.kiv DOCUMENT_ROOT=$www/
expect 0 "text/html;*" type SCRIPT_FILENAME=$www/folder.kiv/sub/empty.kiv DOCUMENT_ROOT=$work/other.host
expect 0 type/other.host type SCRIPT_FILENAME=$work/other.host/empty.kiv DOCUMENT_ROOT=$www
expect 0 "text/html;*" type SCRIPT_FILENAME=$www/empty.kiv
printf '[HOST=a.example]\ndefault_mimetype = by/host\n[PATH=%s]\ndefault_mimetype = by/path\n' $www >kiv.ini
options="-c kiv.ini"
expect 0 by/path type SCRIPT_FILENAME=$www/empty.kiv
for spelling in $work//www $work/./www /.$www/.//; do
    expect 0 by/path type SCRIPT_FILENAME=$spelling/empty.kiv
done
expect 255 "text/html;*" type SCRIPT_FILENAME= DOCUMENT_ROOT=
expect 0 by/host type SCRIPT_FILENAME=$work/other.host/empty.kiv SERVER_NAME=A.example
options+=" -d doc_root=$work/other.host"
expect 0 by/host type SCRIPT_FILENAME=/none SCRIPT_NAME=/empty.kiv REQUEST_URI=/empty.kiv SERVER_NAME=A.example
options="-c kiv.ini"

# sections for where the script really is
ln -s $www/empty.kiv other.host/link.kiv
ln -s $www other.host/www
printf '[PATH=%s]\ndefault_mimetype = by/other\n[PATH=%s]\ndefault_mimetype = all/paths\n' "$work/other.host" "$work" >>kiv.ini
expect 0 by/path type SCRIPT_FILENAME=$work/other.host/link.kiv
expect 0 by/path type SCRIPT_FILENAME=$work/other.host/www/empty.kiv
expect 0 by/path type SCRIPT_FILENAME=/proc/self/root$www/empty.kiv
exec 7<$www/empty.kiv
expect 0 by/path type SCRIPT_FILENAME=/proc/$$/fd/7
ln -s ../empty.kiv other.host/www/folder.kiv/up.kiv
printf '[PATH=%s/folder.kiv]\ndefault_mimetype = by/folder\n' $www >>kiv.ini
expect 0 by/folder type SCRIPT_FILENAME=$www/folder.kiv/up.kiv

# a link that a site's owner has laid leads to the neighbour's files, but doesn't bring the neighbour's rights
mkdir ann bob
echo "of bob" >bob/secret.txt
echo '<?kiv echo "of ann";' >ann/own.kiv
ln -s $work/bob/secret.txt ann/page.kiv
ln -s own.kiv ann/link.kiv
printf '[PATH=%s]\nopen_basedir = %s\n' $work/ann $work/ann $work/bob $work/bob >kiv.ini
expect 255 "$missing" request SCRIPT_FILENAME=$work/ann/page.kiv
expect 0 "of ann" request SCRIPT_FILENAME=$work/ann/link.kiv
# ... also where only doc_root or user_dir finds it
options+=" -d doc_root=$work -d user_dir=$(realpath --relative-to="$(echo ~root)" ann)"
for folder in /ann /~root; do
    expect 255 "$missing" request SCRIPT_FILENAME=/none SCRIPT_NAME=$folder/page.kiv
    expect 0 "*of ann" request SCRIPT_FILENAME=/none SCRIPT_NAME=$folder/link.kiv
done
sed -i 's/^open_basedir.*/open_basedir = ./' kiv.ini # where the page is, not where the server is
expect 255 "$missing" request SCRIPT_FILENAME=/none SCRIPT_NAME=/ann/page.kiv
finish
