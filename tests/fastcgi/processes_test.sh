# Which processes answer, when they end, and that no request is lost on the way.
. "$(dirname "$0")/nginx.sh"
cp "$tests"/fastcgi/www/* www
start_nginx
page() { curl -s --max-time 60 "$site/$1"; }
noted() { grep -qs "$1" "$2"; }
has_begun() { noted 'begun\|ended' "$1"; } # on a busy machine it may be through before anyone looks
# same 0|1 TEXT TEXT: whether they are
same() { expect "$1" "" test "$2" = "$3"; }
# ends STATUS: the server, by itself
ends() {
    until_true is_gone "$kiv" || kill -9 "$kiv"
    wait "$kiv"
    same 0 "status $?" "status $1"
    kiv=
}

# One process: it serves so many requests, and its status tells how the only one ended.
KIV_FCGI_MAX_REQUESTS=2 start_kiv
same 0 "$kiv" "$(page process.kiv?status=4)"
same 0 "$kiv" "$(page process.kiv?status=4)"
ends 0
KIV_FCGI_MAX_REQUESTS=1 start_kiv
same 0 "$kiv" "$(page process.kiv?status=4)"
ends 4

# What keeps sites apart may stand behind a faulty line.
echo 'open_basedir = (' >broken.ini
start_kiv -c broken.ini
expect 0 "*faulty line*500" curl -s -w '%{http_code}' "$site/process.kiv"
stop_kiv

# Several: each ends after its requests, and whoever ends or dies is replaced.
export KIV_FCGI_CHILDREN=1
KIV_FCGI_MAX_REQUESTS=2 start_kiv
first=$(page process.kiv)
same 0 "$first" "$(page process.kiv)"
second=$(page process.kiv)
same 1 "$first" "$second"
kill -9 "$second"
third=$(page process.kiv)
same 1 "" "$third"
same 1 "$second" "$third"

# A signal ends one after its request, or all of them. What is being answered is answered whole.
page "process.kiv?note=$work/one" >answer &
client=$!
until_true has_begun one
kill -USR1 "$third"
touch one.go
wait $client
expect 0 "$third" cat answer
expect 0 ended cat one
same 1 "$third" "$(page process.kiv)"

KIV_FCGI_CHILDREN=3
stop_kiv
for signal in TERM INT; do
    start_kiv
    clients=()
    for i in 1 2; do
        page "process.kiv?note=$work/$signal$i" >answer$i &
        clients+=($!)
    done
    for i in 1 2; do until_true has_begun $signal$i; done
    kill -$signal $kiv
    touch ${signal}1.go ${signal}2.go
    ends 0
    expect 0 $'ended\nended' cat ${signal}1 ${signal}2
    wait "${clients[@]}"
    expect 0 $'[1-9]*\n[1-9]*' cat answer1 answer2
done

# The signal may come at any moment. Who waits for requests ends at once, whatever he was about to do.
for ((i = 0; i < 40; ++i)); do
    KIV_FCGI_CHILDREN=$((i % 4)) start_kiv
    kill $kiv
    ends 0
done

# A page that waits for a lock goes on waiting when the server is to end.
exec 8>www/lock
flock 8
start_kiv
echo '<?kiv file_put_contents("waiting", getmypid());
    echo var_export(file_put_contents("lock", "note", FILE_APPEND | LOCK_EX));' >www/lock.kiv
page lock.kiv >answer &
client=$!
until_true test -s www/waiting
until_true grep -q '^State:.S' "/proc/$(<www/waiting)/status"
kill $kiv
flock -u 8
wait $client
ends 0
expect 0 4 cat answer

# It ends then, whatever the page makes of the signal. Only one that the page has asked for interrupts its waiting.
mkfifo www/pipe
for handler in 'SIG_IGN 1text' 'SIG_DFL 1text' 'function(){} *text'; do
    rm www/waiting
    KIV_FCGI_CHILDREN=0 start_kiv
    echo "<?kiv pcntl_signal(SIGTERM, ${handler% *}); \$pipe = fopen('pipe', 'r+'); \$read = [\$pipe];
        touch('waiting'); echo @stream_select(\$read, \$write, \$except, null), fgets(\$pipe);" >www/deaf.kiv
    page deaf.kiv >answer &
    client=$!
    until_true test -e www/waiting
    until_true grep -q '^State:.S' "/proc/$kiv/status"
    kill $kiv
    echo text >www/pipe
    wait $client
    ends 0
    expect 0 "${handler#* }" cat answer
done

# What a page did to the priority of its process, or left running there, isn't the next one's.
KIV_FCGI_CHILDREN=1 start_kiv
echo '<?kiv echo pcntl_getpriority(); proc_nice(5); proc_open("exec sleep 0.1", [], $pipes);' >www/nice.kiv
echo '<?kiv echo exec("ps --no-headers -o stat --ppid " . getmypid() . " | grep -c Z");' >www/zombies.kiv
own=$(ps -o nice= $kiv | xargs)
expect 0 "$own$own" curl -s "$site/nice.kiv" "$site/nice.kiv"
no_zombies() { page process.kiv >/dev/null; [[ $(page zombies.kiv) == 0 ]]; }
until_true no_zombies

# Programs that a page starts after the signal to end get no descriptor of the server's either.
echo '<?kiv $count = "ls /proc/self/fd | wc -l"; $before = exec($count); exec("kill " . getmypid());
    echo exec($count) - $before;' >www/ending.kiv
expect 0 0 page ending.kiv

# The children of a supervisor that dies don't stay.
child=$(page process.kiv)
kill -9 $kiv
until_true is_gone "$child"
wait $kiv 2>/dev/null
kiv=

# When the system has no room for a process, the server tries again. Root would always get one.
as_user=()
((EUID)) || as_user=(setpriv --reuid=54321 --regid=54321 --clear-groups)
cp "$KIV_CGI" kiv-cgi
chmod 777 .
KIV_FCGI_CHILDREN=1 "${as_user[@]}" ./kiv-cgi -b "$work/kiv.sock" 2>>kiv.log &
kiv=$!
until_true kiv_has_its_socket
child=$(page process.kiv)
"${as_user[@]}" prlimit --pid $kiv --nproc=1:
kill -9 "$child"
until_true noted pre-forking kiv.log
"${as_user[@]}" prlimit --pid $kiv --nproc="$(ulimit -Hu):"
expect 0 '[1-9]*' page process.kiv
stop_kiv

# A folder that is first asked for while no descriptor is free has its .user.ini as soon as there is one.
mkdir www/own
echo 'default_mimetype = own/type' >www/own/.user.ini
: >www/own/empty.kiv
own() { talk 5 '' DOCUMENT_ROOT="$work/www" SCRIPT_FILENAME="$work/www/own/empty.kiv"; }
KIV_FCGI_CHILDREN=0 start_kiv
same 0 "$kiv" "$(page process.kiv)"
free=0
while [[ -L /proc/$kiv/fd/$free ]]; do ((++free)); done
prlimit --pid $kiv --nofile=$((free + 1)): # enough for the connection
expect 0 '*No input file specified*' own
prlimit --pid $kiv --nofile="$(ulimit -Sn):"
expect 0 '*own/type*' own
stop_kiv

# In a container the server is the first process, and gets what pages leave running. It neither keeps that when it is dead
# nor waits for it at the end.
echo '<?kiv exec("sleep $_GET[time] >/dev/null & exec true");' >www/leave.kiv
is_up() { kiv=$(pgrep -P "$container") && kiv_has_its_socket; }
has_collected() { page process.kiv >/dev/null; [[ $(ps --no-headers -o stat --ppid "$kiv") != *Z* ]]; }
if unshare --pid --fork true 2>/dev/null; then
    for children in 0 1; do
        KIV_FCGI_CHILDREN=$children unshare --pid --fork "$KIV_CGI" -b "$work/kiv.sock" 2>>kiv.log &
        container=$!
        until_true is_up
        page leave.kiv?time=0
        until_true has_collected
        page leave.kiv?time=300
        kill "$kiv"
        until_true is_gone "$kiv" || kill -9 "$kiv"
        wait $container
        same 0 "status $?" "status 0"
        kiv=
    done
fi

# A client that hangs up ends the script.
start_kiv
page "endless.kiv?note=$work/endless" | head -c 1 >/dev/null
until_true noted "aborted: 1" endless

finish
