# The progress of an upload, read by a second request while the first is still arriving.
. "$(dirname "$0")/../fastcgi/nginx.sh"
cp "$tests"/session/www/* www
mkdir store
settings=(-d "session.save_path=$work/store" -d session.upload_progress.min_freq=0 -d html_errors=0)
frequency() { "$KIV_CGI" -n -d "session.upload_progress.freq=$1" -v; }
expect 0 "*cannot be over 100% in*" frequency 101%
expect 0 "*must be greater than or equal to zero*" frequency -1

export KIV_FCGI_CHILDREN=2 KIV_FCGI_MAX_REQUESTS=0
start_kiv "${settings[@]}"
nginx_settings='fastcgi_request_buffering off;'
start_nginx

progress() { curl -s --max-time 60 -b KIVSESSID=up "$site/progress.kiv?${1:-}"; }

# Sends half of a form, runs the command, and sends the rest. The answer's last line is printed.
upload_around() {
    local address=${site#*://}
    printf '%s\r\n' --B 'Content-Disposition: form-data; name=KIV_SESSION_UPLOAD_PROGRESS' '' one \
        --B 'Content-Disposition: form-data; name=f; filename=big.bin' '' >form
    head -c 200000 /dev/zero >>form
    printf '\r\n--B--\r\n' >>form
    exec 3<>"/dev/tcp/${address/://}"
    printf '%s\r\n' 'POST /progress.kiv HTTP/1.0' 'Cookie: KIVSESSID=up' "Content-Length: $(wc -c <form)" \
        'Content-Type: multipart/form-data; boundary=B' '' >&3
    head -c 100000 form >&3
    until_true is_under_way
    "$@"
    tail -c +100001 form >&3
    tail -n 1 <&3
    exec 3>&-
}
is_under_way() { [[ $(progress) == *' file '[5-9]????' '* ]]; }

echo -n 'name|s:4:"anna";' >store/sess_up
expect 0 "anna: one ????? of 200152 going, big.bin file ????? error 0 going
anna: upload error 0" upload_around progress
expect 0 'name|s:4:"anna";' cat store/sess_up
expect 0 "*anna: upload error 8" upload_around progress cancel
stop_kiv

start_kiv "${settings[@]}" -d session.upload_progress.cleanup=0 -d session.use_strict_mode=1
echo hello >small
send() { curl -s --max-time 60 -D headers "$@" "$site/progress.kiv"; }
expect 0 "anna: upload error 0" send -b KIVSESSID=up -F f=@small -F KIV_SESSION_UPLOAD_PROGRESS=late
expect 1 "" grep Set-Cookie headers
expect 0 "anna: upload error 0" send -b KIVSESSID=up -F 'KIV_SESSION_UPLOAD_PROGRESS=a|b' -F f=@small
expect 0 "anna: two * done, small file 6 error 0 done upload error 0" \
    send -b KIVSESSID=up -F KIVSESSID=other -F KIV_SESSION_UPLOAD_PROGRESS=two -F f=@small
expect 0 sess_up ls store

# What needs a class or a save handler of the script is left alone, and it loses nothing.
echo page >www/other.kiv
upload_to_other() {
    curl -s --max-time 60 -D headers -b "KIVSESSID=$1" -F KIV_SESSION_UPLOAD_PROGRESS=two -F f=@small "$site/other.kiv"
}
basket='b|C:6:"Basket":40:{x:i:0;a:1:{i:0;O:4:"Item":0:{}};m:a:0:{}}'
for text in "$basket" "${basket}last|r:4;" 'encrypted' 'a|s:9:"' 'a|O:8:"DateTime":0:{}'; do
    echo -n "$text" >store/sess_up
    expect 0 page upload_to_other up
    progress='upload_progress_two|*'
    [[ $text == "$basket" ]] || progress=
    expect 0 "$text$progress" cat store/sess_up
done
expect 0 page upload_to_other elsewhere
expect 1 "" grep Set-Cookie headers

# The cookies are parsed once, however often the form names its progress: it costs hardly more than one with other names.
cookies=$(printf "c%d$(printf '[]%.0s' {1..60})=1; " {1..60})
echo '<?kiv $used = getrusage(); echo "\n", $used["ru_utime.tv_sec"] * 1000 + intdiv($used["ru_utime.tv_usec"], 1000);' >cost.kiv
# cost NAME: the milliseconds that a form with 100,000 fields of this name takes
cost() {
    printf -- "--B\r\nContent-Disposition: form-data; name=$1\r\n\r\n%d\r\n" {1..100000} >form
    env GATEWAY_INTERFACE=CGI/1.1 REDIRECT_STATUS=200 REQUEST_METHOD=POST "HTTP_COOKIE=$cookies" \
        'CONTENT_TYPE=multipart/form-data; boundary=B' "CONTENT_LENGTH=$(wc -c <form)" "SCRIPT_FILENAME=$PWD/cost.kiv" \
        "$KIV_CGI" -d post_max_size=16M <form | tail -n 1
}
expect 0 '' test "$(cost KIV_SESSION_UPLOAD_PROGRESS)" -lt $((20 * $(cost KIV_SESSION_UPLOAD_PROGRES_)))
((failures == 0)) || tail -n 20 kiv.log nginx.log
finish
