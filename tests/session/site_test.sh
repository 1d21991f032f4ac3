# Sessions as visitors meet them: through nginx with a cookie jar, and under plain CGI.
. "$(dirname "$0")/../fastcgi/nginx.sh"
cp "$tests"/session/www/* www
mkdir store
settings=(-d "session.save_path=$work/store" -d html_errors=0 -d session.gc_probability=0)
nl=$'\n'

id_in_jar() { awk '$6 == "KIVSESSID" { print $7 }' jar; }
browse() { curl -s --max-time 60 -b jar -c jar "$site/$1"; }
# The same visitor at a server that starts the program for each request.
browse_cgi() {
    local id
    id=$(id_in_jar)
    cgi "${1%%\?*}" "${1#*\?}" "${id:+KIVSESSID=$id}" | tr -d '\r' >answer
    id=$(sed -n 's/^Set-Cookie: KIVSESSID=\([^;]*\).*/\1/p' answer)
    [[ ! $id ]] || echo "- - - - - KIVSESSID $id" >jar
    sed '1,/^$/d' answer
}
# cgi PAGE QUERY COOKIE [SETTING ...]
cgi() {
    printf '%s\n' "session.save_path=$work/store" html_errors=0 "${@:4}" >cgi.ini
    KIVRC=$work/cgi.ini GATEWAY_INTERFACE=CGI/1.1 REDIRECT_STATUS=200 REQUEST_METHOD=GET SCRIPT_FILENAME=$work/www/$1 \
        QUERY_STRING=$2 HTTP_COOKIE=$3 "$KIV_CGI"
}

check_login() {
    local visit=$1 before after
    : >jar
    expect 0 nobody "$visit" 'account.kiv?do=look'
    before=$(id_in_jar)
    expect 0 anna "$visit" 'account.kiv?do=login&name=anna'
    after=$(id_in_jar)
    expect 0 anna "$visit" 'account.kiv?do=look'
    expect 0 "store/sess_$after" ls store/*
    expect 0 "" test "$before" != "$after"
    expect 0 anna "$visit" 'account.kiv?do=look&handler'
    expect 0 nobody "$visit" 'account.kiv?do=logout'
    expect 0 "" ls store
    "$visit" 'account.kiv?do=look&strict' >/dev/null
    expect 0 "" test "$(id_in_jar)" != "$after"
    expect 0 bert "$visit" 'account.kiv?do=again&name=bert&strict'
    expect 0 bert "$visit" 'account.kiv?do=look&strict'
    touch -d '1 hour ago' store/*
    : >jar
    expect 0 nobody "$visit" 'account.kiv?do=look&collect'
    expect 0 "store/sess_$(id_in_jar)" ls store/*
    rm store/*
}
check_login browse_cgi
expect 0 "*Set-Cookie: KIVSESSID=*<a href=\"p\?KIVSESSID=$(printf '?%.0s' {1..32})\"> 2" \
    cgi automatic.kiv '' '' session.auto_start=1 session.use_trans_sid=1 session.use_only_cookies=0
expect 0 "*Cannot find save handler 'other' - session startup failed*" cgi account.kiv do=look '' session.save_handler=other
rm store/*

# A full disk, as far as this process can tell.
full_disk() (
    trap '' XFSZ
    ulimit -f 4
    cgi account.kiv "do=login&keep&name=$(printf 'x%.0s' {1..5000})" KIVSESSID=full | grep Warning
)
echo -n 'name|s:4:"anna";' >store/sess_full
expect 0 "*write wrote less bytes than requested*Failed to write session data (files)*" full_disk
expect 0 'name|s:4:"anna";' cat store/sess_full

# While another process collects, a page leaves that to it. In a folder like /tmp, a lock doesn't mean that.
touch -d '1 hour ago' store/sess_old
exec {folder}<store
flock $folder
expect 0 '*nobody' cgi account.kiv 'do=look&collect' ''
expect 0 '' test -e store/sess_old
chmod 1777 store
expect 0 '*nobody' cgi account.kiv 'do=look&collect' ''
expect 1 '' test -e store/sess_old
chmod 755 store
exec {folder}<&-

if ((EUID == 0)); then
    cp "$KIV_CGI" kiv-cgi
    printf '#!/bin/sh\nexec setpriv --reuid 1234 --regid 1234 --clear-groups %s\n' "$work/kiv-cgi" >as_user
    chmod 755 as_user
    chmod 666 store/sess_full
    KIV_CGI=./as_user expect 0 "*anna" cgi account.kiv do=look KIVSESSID=full
    chown 4321 store/sess_full
    KIV_CGI=./as_user expect 0 "*Session data file is not created by your uid*" cgi account.kiv do=look KIVSESSID=full
    chmod 1777 store
    for mode in 666 600; do
        chmod $mode store/sess_full
        KIV_CGI=./as_user expect 0 "*Set-Cookie: KIVSESSID=*nobody" cgi account.kiv 'do=look&strict' KIVSESSID=full
    done
fi
rm store/*

export KIV_FCGI_MAX_REQUESTS=0
KIV_FCGI_CHILDREN=8 start_kiv "${settings[@]}"
start_nginx
check_login browse
expect 0 "*Set-Cookie: KIVSESSID=*; path=/*Expires: Thu, 19 Nov 1981 08:52:00 GMT*Cache-Control: no-store, no-cache, must-revalidate*Pragma: no-cache*" \
    curl -si "$site/account.kiv?do=look"

curl -s --parallel --parallel-immediate --parallel-max 8 -b KIVSESSID=counter "$site/counter.kiv?[1-2000]" >counted 2>/dev/null
expect 0 'count|i:2000;' cat store/sess_counter
expect 0 2000 bash -c 'sort -u counted | wc -l'

# Pages that don't know the class of a basket make a list longer that lies before it.
shop() { curl -s --max-time 60 -b KIVSESSID=basket "$site/basket.kiv?shop"; }
expect 0 "0 and a basket" shop
curl -s --parallel --parallel-immediate --parallel-max 8 -b KIVSESSID=basket "$site/basket.kiv?page=[1-100]&{shop,small}" >shown 2>/dev/null
expect 0 100 grep -c ' and a basket' shown
expect 0 "100 and a basket" shop

# A process is killed while it holds the session and another waits for it.
curl -s -b KIVSESSID=counter "$site/counter.kiv?hold=$work/holder" >/dev/null &
until_true test -s holder
curl -s --max-time 60 -b KIVSESSID=counter "$site/counter.kiv" >counted &
waiting=$!
until_true grep -q -- "-> FLOCK.*:$(stat -c %i store/sess_counter) " /proc/locks
kill -9 "$(cat holder)"
wait $waiting
expect 0 2001 cat counted

# One request has the session, which is collected nowhere meanwhile, and two that wait for it change its id once more. The
# table tells what the first one does, whom the others find then, and the size of what strict mode leaves under the old
# id: nothing when the session has ended, and else an empty file, which spares its visitor a new id.
both() { curl -s --max-time 60 -b KIVSESSID=both "$site/account.kiv?do=$1"; }
is_locked() { ! flock -n store/sess_both true; }
# While other locks come and go, /proc/locks can name a process twice.
two_wait() { (($(grep -o -- "-> FLOCK.*:$(stat -c %i store/sess_both) " /proc/locks | sort -u | wc -l) == 2)); }
meet() {
    local requests text='token|i:1;name|s:4:"anna";'
    echo -n "$text" >store/sess_both
    ln -f store/sess_both open # On a network file system, a deleted file that is open keeps a name.
    both "$1&when=$work/now" >/dev/null &
    requests=$!
    until_true is_locked
    touch -d '1 hour ago' store/sess_both
    curl -s "$site/account.kiv?do=look&collect" >/dev/null
    expect 0 "$text" cat store/sess_both
    both "change$2" >found1 &
    requests+=" $!"
    both "change$2" >found2 &
    requests+=" $!"
    until_true two_wait
    touch now
    wait $requests
    rm now
    echo "$(cat found1) $(cat found2) $(stat -c %s store/sess_both 2>/dev/null)"
}
while read -r first found left; do
    for way in '' '&handler'; do expect 0 "$found $found " meet "$first$way" "$way"; done
    expect 0 "$found $found $left" meet "$first&strict" '&strict'
    [[ $found != nobody ]] || expect 0 "" cat open # for a machine that still knows its name
    [[ ! $left ]] || expect 0 store/sess_both find store/sess_both -mmin +13 -mmin -15 # it may be collected in ten minutes
done <<'END'
logout          nobody
empty           nobody 0
order           nobody 0
login&name=bert anna   0
END

# On a network file system, the old id's file is missing for a moment while the empty one takes its place.
touch store/sess_moving.
expect 0 nobody curl -s -w '%header{set-cookie}' -b KIVSESSID=moving "$site/account.kiv?do=look&strict"

# A session that can't be read waits for a release that can, but only until it is old enough to be collected.
echo -n 'cart|O:5:"Moved":0:{}' >store/sess_both
expect 0 '*from an old release*' both look
expect 0 'cart|O:5:"Moved":0:{}' cat store/sess_both
touch -d '1 hour ago' store/sess_both
expect 0 '*from an old release*' both look
expect 0 nobody both look
stop_kiv

# However a request ends, the next one of the process finds nothing of it.
start_kiv "${settings[@]}" -d display_errors=0
fresh() { curl -si --max-time 60 -b KIVSESSID=counter "$site/fresh.kiv" | grep -v ^Date; }
fresh >first
expect 0 "*files*2001*" cat first
ways=(end exit fatal exception memory exit_in_read fatal_in_write exit_in_close fatal_in_wakeup start_late)
for way in "${ways[@]}"; do
    [[ $way != memory || ${USE_VORN_ALLOC:-} != 0 ]] || continue # Only the heap of its own has a limit.
    echo -n 'object|O:6:"Waking":0:{}' >store/sess_leaving
    curl -s --max-time 60 "$site/leaving.kiv?way=$way" -o left
    expect 0 "" diff first <(fresh)
    expect 0 "" flock -n store/sess_leaving true
    case $way in
    *_in_close | start_late) ;;
    *_in_*) expect 0 'object|O:6:"Waking":0:{}' cat store/sess_leaving ;;
    *) expect 0 "*way|s:${#way}:\"$way\";" cat store/sess_leaving ;;
    esac
done
((failures == 0)) || tail -n 20 kiv.log nginx.log
finish
