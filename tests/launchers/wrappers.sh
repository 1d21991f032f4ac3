# Both wrappers, installed for root and for an ordinary account, start a plugin that prints what it got.
cat >/etc/passwd <<'END'
root:x:0:0::/:/bin/sh
agent:x:500:500::/:/bin/sh
monitor:x:600:600::/:/bin/sh
END
printf '%s\n' root:x:0: agent:x:500: monitor:x:600: >/etc/group
plugins=/usr/lib/nagios/plugins
mkdir -p $plugins
mdb=/launchers/mdb-size-check-wrapper
nscd=/launchers/nscd-check-wrapper

as agent $mdb >/tmp/out 2>&1
check "no plugin: status" $? 1
check "no plugin: message" "$(</tmp/out)" "execle: No such file or directory"

for plugin in check_brannovick_slapd_mdb_maxsize check_brannovick_nscd; do
    echo "$show" >$plugins/$plugin
    chmod 755 $plugins/$plugin
done

for owner in root:0 monitor:600; do
    user=${owner%:*} id=${owner#*:}
    for wrapper in $mdb $nscd; do
        chown "$user:$user" $wrapper
        chmod 6755 $wrapper
        out=$(as agent env HTTP_PROXY=x LD_LIBRARY_PATH=/tmp PATH=/tmp:/usr/bin:/bin $wrapper)
        check "$wrapper of $user: every id" "$out" "Uid: $id $id $id $id Gid: $id $id $id $id Groups:*"
        check "$wrapper of $user: environment" "$(grep ^env <<<"$out")" "env PATH=/usr/sbin:/usr/bin:/sbin:/bin"
    done
done

# arguments NAME EXPECTED WRAPPER ARGUMENT ...
arguments() {
    local name=$1 expected=$2
    shift 2
    check "$name" "$(as agent "$@" 2>&1 | sed -n 's/^argument <\(.*\)>$/\1/p' | tail -n +2 | paste -sd' ')" "$expected"
}
arguments "mdb: defaults" "-w 75 -c 90" $mdb
arguments "mdb: all options" "-l -w 60 -c 80" $mdb -c 80 -l -w 60
arguments "mdb: one and three digits" "-w 5 -c 100" $mdb -w 5 -c 100
arguments "mdb: no plain number" "-w 75 -c 99" $mdb -w 75% -c 99.5
arguments "nscd: nothing" "" $nscd
arguments "nscd: first -L only" "-L one" $nscd -x -L one -L two three
arguments "nscd: -L without a value" "" $nscd other -L
for bad in -x -w; do
    out=$(as agent $mdb $bad 2>/dev/null)
    check "mdb: $bad runs nothing" "$? $out" "1 "
done
