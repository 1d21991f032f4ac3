# What the launchers' tests share; read by the sandbox before the test itself.
umask 022
failures=0

# check NAME TEXT PATTERN
check() {
    if [[ $2 == $3 ]]; then
        echo "ok      $1"
    else
        printf 'FAILED  %s\n    expected: %s\n    got:      %s\n' "$1" "$3" "$2"
        failures=$((failures + 1))
    fi
}

finish() { ((failures == 0)); }

# as USER PROGRAM ...: with the user's own group only
as() {
    local user=$1
    shift
    setpriv --reuid="$user" --regid="$user" --clear-groups "$@"
}

# A program that prints with whose rights, which environment, arguments and descriptors it was started.
show='#!/bin/sh
echo $(grep -E "^(Uid|Gid|Groups|CapPrm)" /proc/$$/status)
tr "\0" "\n" </proc/$$/environ | sed "s/^/env /"
for argument in "$0" "$@"; do echo "argument <$argument>"; done
for descriptor in /proc/$$/fd/*; do readlink "$descriptor"; done | grep "idswitch[.]log" || echo "no log open"'
