# What the front end's tests share: a folder of their own to work in, and a clean environment.
set -uo pipefail
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
unset SERVER_SOFTWARE SERVER_NAME GATEWAY_INTERFACE REQUEST_METHOD QUERY_STRING
export LC_ALL=C TZ=UTC KIVRC=/dev/null KIV_INI_SCAN_DIR= # an installed kiv.ini has no say here
export no_proxy='*'                                      # the servers are on this machine
PATH+=:/usr/sbin:/sbin                                   # where servers are, but not in the path of every account
umask 022
failures=0

# expect STATUS PATTERN COMMAND ...: the command's status, and its output and errors as a pattern of the shell
expect() {
    local status=$1 pattern=$2 printed got
    shift 2
    printed=$("$@" 2>&1 </dev/null; echo "[$?]")
    got=${printed##*[} got=${got%]}
    printed=${printed%"[$got]"}
    printed=${printed%$'\n'}
    if [[ $got != "$status" || $printed != $pattern ]]; then
        printf 'FAILED  %s\n  expected %s: %s\n  got %s: %s\n' "${*##*/}" "$status" "$pattern" "$got" "${printed:0:2000}"
        failures=$((failures + 1))
    fi
}

# Waits for something that is about to happen; gives up after a minute.
until_true() {
    local end=$((SECONDS + 60))
    until "$@"; do
        if ((SECONDS > end)); then
            echo "FAILED  waited in vain for: $*"
            failures=$((failures + 1))
            return 1
        fi
        sleep 0.02
    done
}

finish() { ((failures == 0)); }
