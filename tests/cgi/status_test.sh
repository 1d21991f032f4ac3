# How an answer's status reaches the server: at most one line, in the form that it expects.
tests=$(cd "$(dirname "$0")/.." && pwd)
. "$tests/cgi/checks.sh"
options=
# answer HEADER ...: the header lines that the script's lead to, but for those that all have
answer() {
    local query code=
    [[ ${1-} != [0-9]* ]] || { code="&code=$1"; shift; }
    printf -v query 'header[]=%s&' X:1 "$@"
    env GATEWAY_INTERFACE=CGI/1.1 REDIRECT_STATUS=200 SCRIPT_FILENAME="$tests/cgi/site/answer.kiv" \
        QUERY_STRING="$query$code" "$KIV_CGI" $options | tr -d '\r' | sed -n '/^X/d; /^$/q; p' | tr '\n' '|'
}
type="Content-type: text/html; charset=UTF-8|"

expect 0 "$type" answer
expect 0 "Status: 404 Not Found|$type" answer 404
expect 0 "Status: 299|$type" answer 299
expect 0 "Status: 304 Not Modified|" answer 304
expect 0 "Status: 404 Gone fishing|$type" answer 'HTTP/1.0 404 Gone fishing'
expect 0 "Status: 304 x|" answer 'http/1.1 304 x'
expect 0 "Status: 500 Own|$type" answer 'Status: 500 Own'
expect 0 "status: 500 Own|$type" answer 404 'status: 500 Own'
expect 0 "Status: 404 Not Found|$type" answer 'Status: 500 Own' 'HTTP/1.0 404 Not Found'
options="-d cgi.nph=1"
expect 0 "Status: 200 OK|$type" answer
options="-d cgi.rfc2616_headers=1"
expect 0 "HTTP/1.0 404 Gone fishing|$type" answer 'HTTP/1.0 404 Gone fishing'
expect 0 "Status: 404 Not Found|$type" answer 404
finish
