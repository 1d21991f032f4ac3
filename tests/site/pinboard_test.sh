# Installs Kiv into a temporary folder, and walks through the example site with that program and its configuration:
# behind nginx as `./dev site` starts it, and as a CGI program under the example's lighttpd configuration.
root=$PWD
. "$(dirname "$0")/../fastcgi/nginx.sh"
server=
trap '[[ ! $server ]] || kill $server; wait; rm -rf "$work"' EXIT

# As `cmake --install` does it, but for the list of installed files: that in the build folder may be root's.
sed 's|file(WRITE "[^"]*/|file(WRITE "|' "${KIV_CGI%/cgi/*}/cmake_install.cmake" >install.cmake
install_kiv() (umask 077 && DESTDIR=$work/system cmake "$@" -P install.cmake >/dev/null)
ini=$work/system/etc/kiv/7.3/cgi/kiv.ini
expect 0 '' install_kiv
echo '; our own line' >>"$ini"
expect 0 '' install_kiv
expect 0 '; our own line' tail -1 "$ini"
expect 0 '*ln -s /opt/our\\ kiv/bin/kiv-cgi /usr/bin' install_kiv -D CMAKE_INSTALL_PREFIX='/opt/our kiv'
expect 0 $'1733 system/*/sessions\n1733 system/*/sessions' find system -type d ! -perm 755 -printf '%m %p\n'
expect 0 '*' ls system/usr/lib/kiv/{idswitch,mdb-size-check-wrapper,nscd-check-wrapper,20180731} system/etc/kiv/7.3/cgi/conf.d \
    system/usr/share/man/man1/kiv-cgi.1 system/usr/include/kiv/Vorn/runtime/vorn_api.h
program=$work/system/usr/bin/kiv-cgi

# The installed headers need nothing that stayed behind, and declare what modules may call.
{
    find system/usr/include/kiv -name '*.h' -printf '#include "%P"\n'
    printf 'auto* use_%s = &%s;\n' kiv_stream_xport_register{,} kiv_hash_register_algo{,} KIV_SHA256Init{,} \
        vorn_fetch_function{,} skl_handler_SklObjectStorage{,} skl_filesystem_object_get_path{,} kiv_html_puts{,}
} >headers.cpp
expect 0 '' g++ -std=c++20 -fsyntax-only -I system/usr/include/kiv -I /usr/include/libxml2 headers.cpp

cp -r "$root/examples/site" site
mkdir site/public/.git
echo secret | tee site/public/{.git/config,index.kiv~,index.kiv.bak} >site/public/.user.ini
echo '<?kiv echo $_SERVER["HTTP_HOST"];' >site/public/host.kiv
touch site/public/menu.pdf
echo '<?kiv function f($password) { throw new Exception; } f("hunter2");' >site/public/broken.kiv
printf 'GIF89a\x20\x00\x10\x00\x80\x00\x00\x00\x00\x00\xff\xff\xff;' >picture.gif
head -c 9000000 /dev/zero >large

get() { curl -s --max-time 60 -b jar -c jar "${@:2}" "$site/$1"; }
status() { get "$@" -o page -w '%{http_code}'; }
token() { get '?page=login' | sed -n 's/.*name="token" value="\([^"]*\)".*/\1/p' | head -1; }
# send PAGE FIELD=VALUE ...: a form with the session's token; prints the status, and the problem that the page names
send() {
    local fields=(-F "token=$(token)") field
    for field in "${@:2}"; do [[ $field == *=@* ]] && fields+=(-F "$field") || fields+=(--form-string "$field"); done
    status "?page=$1" "${fields[@]}"
    sed -n 's/.*class="problem">\(.*\)<.*/ \1/p' page
}
session_id() { awk '/KIVSESSID/ { print $7 }' jar; }

walk() {
    rm -f jar
    expect 0 '*Nothing is pinned yet*' get ''
    expect 0 '*Content-Encoding: gzip*Sign up*' get '?page=signup' --compressed -i
    expect 0 404 status '?page=../../etc/passwd'
    expect 0 '403 Please log in first.' send pin caption=Early picture=@picture.gif

    local ann=(name=Ann email=ann@example.org 'password=a long password' zone=Asia/Tokyo) first_id=$(session_id)
    expect 0 403 status '?page=signup' -d name=Eve -d token=forged
    expect 0 '422 That is no mail address.' send signup "${ann[@]}" email=nobody
    expect 0 '422 That is no time zone.' send signup "${ann[@]}" zone=Moon
    expect 0 303 send signup "${ann[@]}"
    expect 1 '' test "$(session_id)" = "$first_id"
    expect 0 '422 A picture is a JPEG, PNG or GIF file.' send pin caption=Code picture=@site/public/broken.kiv
    expect 0 303 send pin 'caption=<b>Mine</b>' picture=@picture.gif
    expect 0 '*Log out Ann*width="32" height="16"*&lt;b&gt;Mine&lt;/b&gt;*Ann, * JST, 32 × 16*' get ''
    get "?page=picture&id=$(get '' | sed -n 's/.*id=\([0-9a-f]*\)".*/\1/p')" >copy.gif
    expect 0 '' cmp copy.gif picture.gif

    expect 0 303 send logout
    expect 0 '*Log in*Ann, * UTC, *' get ''
    expect 0 '422 That name is taken.' send signup "${ann[@]}" name=ANN
    expect 0 '403 Wrong name or password.' send login name=Ann password=guess
    expect 0 303 send login name=ann 'password=a long password'

    for hidden in .git/config .user.ini index.kiv~ index.kiv.bak; do expect 0 '40[34]' status $hidden; done
    expect 0 "${site#http://}" get host.kiv
    expect 0 application/pdf get menu.pdf -w '%{content_type}'
    expect 0 413 status '' --data-binary @large -H 'Expect: 100-continue'
    expect 0 500 status broken.kiv
    expect 0 '' cat page
    until_true grep -q 'Uncaught Exception' server.log
}

# start COMMAND: runs a server at a free port, which the command finds in $PORT.
start() {
    for try in {1..50}; do
        export PORT=$((20000 + RANDOM % 12000))
        site=http://127.0.0.1:$PORT
        "$@" 2>server.log &
        server=$!
        while kill -0 $server 2>/dev/null; do
            if [[ $(get started.txt) == "$work" ]]; then return; fi
            sleep 0.05
        done
    done
    echo "FAILED  the server does not start: $(cat server.log)"
    exit 1
}
stop() { kill $server; wait $server; server=; }
echo "$work" >site/public/started.txt

serve=(env KIV_CGI="$program" KIVRC="$ini" "$root/examples/web/serve")
start "${serve[@]}" site/public
until_true eval '[[ $(status "") == 200 ]]'
walk
stop

pages='Fish & "chips"/public'
cp -r site "${pages%/*}"
echo '<?kiv error_log(str_repeat("long ", 2000) . "message"); while (true) sleep(1);' >"$pages/waits.kiv"
# A folder for the pages' data is made for them. One that exists stays its owner's.
start env SITE_DATA=kept/data "${serve[@]}" "$pages"
until_true eval '[[ $(status "") == 200 ]]'
chmod 0 kept/data # which must not look like an empty one
expect 0 500 status ''
chmod 700 kept/data
# The server ends although a page waits for ever, and the page's long message is whole.
get waits.kiv &
until_true grep -q message server.log
stop
expect 0 2000 eval 'grep -o "long " server.log | wc -l'
mkdir own
((EUID)) || expect 1 "www-data can't write to $work/own: give it the folder by 'chown -R www-data $work/own'." \
    env SITE_DATA=own "${serve[@]}" site/public

install -d -m 777 site/data
echo "session.save_path = $work/system/var/lib/kiv/sessions" >>"$ini"
plain_cgi() {
    local sanitizers=$(printf '"%s" => "%s", ' ASAN_OPTIONS "${ASAN_OPTIONS:-}" USE_VORN_ALLOC "${USE_VORN_ALLOC:-1}")
    sed -e "s|8080|$PORT|; s|/var/www/site|$work/site/public|; s|\"/usr/bin/|\"$work/system/usr/bin/|" \
        -e "s|\"KIVRC\" => \"|$sanitizers&$work/system|" "$root/examples/web/lighttpd.conf" >lighttpd.conf
    ((EUID == 0)) || sed -i '/^server.\(user\|group\)name/d' lighttpd.conf
    exec lighttpd -D -f lighttpd.conf
}
start plain_cgi
walk
# Without a hash of the password there is no account, or its owner could never log in.
echo 'disable_functions = password_hash' >>"$ini"
expect 0 '503 The site is too busy*' send signup name=Bob email=bob@example.org password=long-enough zone=UTC
stop
finish
