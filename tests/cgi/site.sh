# What each server must show. A test starts its server on $work/www, sets $site to its address and calls check_site.
mkdir -p "$work/www"
cp "$tests"/cgi/site/* "$tests/shared/check.kiv" "$work/www"
ask() { curl -s --max-time 60 "$@"; }
page() { ask "$@" | tr -d '\r\0'; }
headers() { ask -D - -o body "$@" | tr -d '\r' | grep -iE '^(HTTP|location|set-cookie|x-test|www)' | sed 's/^\(HTTP[^ ]*\) \([0-9]*\).*/\2/'; }

# shows LINES COMMAND ...: exactly these
shows() {
    local lines=$1
    shift
    expect 0 "${lines//\[/\\[}" "$@"
}

# Shows a long row of x as its length.
counted() { page "$@" | perl -pe 's/(x{9,})/length($1) . " x"/ge'; }

first_thousand() { "$@" | head -c 1000 | wc -c; }

# In the middle of a file.
hang_up() {
    local address=${site#*://}
    printf '%s\r\n' 'POST /request.kiv HTTP/1.1' 'Host: x' 'Content-Type: multipart/form-data; boundary=B' \
        'Content-Length: 1000000' '' --B 'Content-Disposition: form-data; name=f; filename=f' '' data \
        >"/dev/tcp/${address/://}"
}

check_site() {
    local nl=$'\n'
    # variables
    shows "GET: '/request.kiv'${nl}get: ['a' => ['b' => ['1', '2']], 'c_d' => '\\\\xc3\\\\xa9 +']" \
        page "$site/request.kiv?a%5Bb%5D%5B%5D=1&a[b][]=2&c.d=%C3%A9+%2B" -g
    shows "POST: '/request.kiv'${nl}get: ['x' => '1']${nl}post: ['a' => ['k' => 'v w'], 'b' => '']${nl}cookie: ['c' => 'd e', 'f%41' => '1']" \
        page "$site/request.kiv?x=1" --data-urlencode 'a[k]=v w' -d b -b 'c=d+e; f%41=1; c=2'
    head -c 20000 /dev/zero | tr '\0' x >long
    shows "POST: '/request.kiv'${nl}post: ['a' => '20000 x', 'b' => '1']" counted "$site/request.kiv" --data-urlencode a@long -d b=1
    shows "GET: '/request.kiv'${nl}user: ['me', 'a:b']" page "$site/request.kiv" -u me:a:b
    shows "GET: '/request.kiv/more/path'${nl}path info: '/more/path'" page "$site/request.kiv/more/path"
    shows "GET: '/request.kiv'" page "$site/request.kiv" -H 'Proxy: http://evil/'
    local many=()
    for ((i = 100; i < 400; ++i)); do many+=(-H "X-Test-$i: $(printf 'h%.0s' {1..138})"); done
    shows "GET: '/request.kiv'${nl}bytes in headers: 41400" page "$site/request.kiv" "${many[@]}"

    # answers
    expect 0 "200${nl}[Xx]-[Tt]est: 1" headers "$site/answer.kiv?header[]=X-Test:+1" -g
    expect 0 "302${nl}[Ll]ocation: /x?y=z" headers "$site/answer.kiv?header[]=Location:+/x?y=z" -g
    expect 0 "301${nl}[Ll]ocation: /x" headers "$site/answer.kiv?header[]=Location:+/x&code=301" -g
    expect 0 404 headers "$site/answer.kiv?header[]=HTTP/1.1+404+Gone+fishing" -g
    expect 0 503 headers "$site/answer.kiv?header[]=Status:+503+Later" -g
    expect 0 "401${nl}[Ww][Ww][Ww]-[Aa]uthenticate: Basic realm=a" \
        headers "$site/answer.kiv?header[]=WWW-Authenticate:+Basic+realm%3Da" -g
    expect 0 "200${nl}[Ss]et-[Cc]ookie: a=1${nl}[Ss]et-[Cc]ookie: b=2" \
        headers "$site/answer.kiv?header[]=Set-Cookie:+a=1&header[]=X:+1&header[]=Set-Cookie:+b=2" -g
    expect 0 "200*" ask -I -w '%{http_code} %{size_download}' -o headers "$site/request.kiv"
    expect 0 404 headers "$site/missing.kiv"
    expect 0 "*" ask "$site/photo.jpg/x.kiv" -o photo
    expect 1 "" grep "photo ran" photo

    # uploads
    printf 'a\r\n--b\0c' >one.bin
    head -c 3000000 /dev/zero >big.bin
    : >empty
    shows "POST: '/request.kiv'${nl}post: ['t' => ['x' => 'y']]${nl}file f: ['name' => '\\\\xc3\\\\xa9 1.bin', 'type' => 'a/b', 'error' => 0, 'size' => 8, 'content' => 'a\\\\r\\\\n--b\\\\0c']${nl}file big: ['name' => 'big.bin', 'type' => '', 'error' => 1, 'size' => 0]${nl}file none: ['name' => '', 'type' => '', 'error' => 4, 'size' => 0]${nl}file e: ['name' => 'empty', 'type' => 'application/octet-stream', 'error' => 0, 'size' => 0, 'content' => '']" \
        page "$site/request.kiv" -F 't[x]=y' -F 'f=@one.bin;type=a/b;filename=é 1.bin' -F big=@big.bin -F 'none=;filename=' -F e=@empty
    expect 0 "*'error' => 2,*" page "$site/request.kiv" -F MAX_FILE_SIZE=5 -F f=@one.bin
    expect 0 "*'kept' => true]" page "$site/request.kiv?keep=$work/kept" -F f=@one.bin
    expect 0 "" cmp kept one.bin
    expect 0 "*'kept' => false]" page "$site/request.kiv?keep=$work/kept&from=$work/one.bin" -F f=@one.bin

    # a long body in each direction
    head -c 104857600 /dev/zero >hundred
    expect 0 "200 104857600 104857600" \
        ask "$site/large.kiv" -T hundred -H Expect: -o back -w '%{http_code} %{size_upload} %{size_download}'

    # clients that hang up in the middle, or take their time
    expect 23 1000 first_thousand ask "$site/large.kiv" -T hundred -H Expect:
    expect 0 "" hang_up
    head -c 300000 /dev/zero >some
    expect 0 "200 300000" ask "$site/large.kiv" -T some --limit-rate 300k -o back -w '%{http_code} %{size_download}'
    # one that's too long for a form: the answer doesn't wait for all of it
    shows "POST: '/request.kiv'" page "$site/request.kiv" --data-binary @hundred -H Expect:
    rm hundred back
}
