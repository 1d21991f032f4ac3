# What the tests with servers share. Each server listens at a port of its own choice, and ends with the test.
here=$(cd "$(dirname "$0")" && pwd)
. "$here/../fastcgi/nginx.sh"
servers=()
trap 'kill "${servers[@]}" 2>/dev/null; stop_nginx; stop_kiv; rm -rf "$work"' EXIT

# serve COMMAND ...: starts a server that prints its address when it listens; that is in $address afterwards.
serve() {
    local printed=$work/address.${#servers[@]}
    "$@" >"$printed" 2>>servers.log &
    servers+=($!)
    until_true grep -qs . "$printed"
    address=$(head -1 "$printed")
}

# client NAME [VARIABLE=VALUE ...]: runs shared/NAME.kiv, which must print nothing but checks that are "ok".
client() {
    local printed
    printed=$(env "${@:2}" "$KIV_CGI" -q -n -d html_errors=0 -d memory_limit=64M -d max_execution_time=0 "$here/shared/$1.kiv" 2>&1)
    if [[ $printed != *"the end: ok" ]] || grep -qv ': ok$' <<<"$printed"; then
        echo "FAILED  $1 ${*:2}"
        grep -v ': ok$' <<<"$printed"
        failures=$((failures + 1))
    fi
}
