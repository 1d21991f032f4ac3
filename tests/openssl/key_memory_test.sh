# The library's objects lie outside the request heap. Requests that fail or are cut off must leave none behind.
. "$(dirname "$0")/../fastcgi/nginx.sh"
count=${KIV_REQUESTS:-800}
[[ ${USE_VORN_ALLOC:-} != 0 ]] || count=80 # the sanitizers are slow, and keep freed blocks for a while
cp "$tests"/openssl/keyring/{every_function.kiv,tls_pair.kiv,small.cnf} www
(
    cd www
    openssl req -x509 -newkey rsa:1024 -nodes -keyout rsa.key -subj /CN=x -out rsa.crt
    openssl req -new -key rsa.key -subj /CN=x -out rsa.csr
    openssl prime -generate -bits 512 -hex | tr -d '\n' >prime
    openssl smime -sign -in prime -signer rsa.crt -inkey rsa.key -out signed
) 2>/dev/null
export KIV_FCGI_MAX_REQUESTS=0 RANDFILE=$work/random-state
start_kiv -d fastcgi.logging=0 -d display_errors=1 -d html_errors=0 -d log_errors=0
start_nginx
page=$site/every_function.kiv
pages=$(curl -s "$page")
ask() { curl -s "$page?pages=$pages&n=[1-$1]" >answers; }
memory() { awk '/RssAnon/ { print $2 }' /proc/$kiv/status; }
files() { ls /proc/$kiv/fd | wc -l; }

ask $((count < 240 ? count : 240))
before=$(memory) files_before=$(files)
ask "$count"
after=$(memory)
echo "$before KB before and $after KB after $count requests, of which $(grep -c 'cut off' answers) were cut off by the" \
    "script and $(grep -c 'Allowed memory' answers) by the memory limit"
expect 1 "" grep -m1 -E 'FAILED|Bad Gateway' answers
expect 0 "" grep -q 'cut off' answers
expect 0 "" test "$(files)" -le $((files_before + 1)) # the last connection may still be open
if [[ ${USE_VORN_ALLOC:-} != 0 ]]; then
    expect 0 "" grep -q 'Allowed memory' answers
    expect 0 "" test $((after - before)) -lt 200
fi
finish
