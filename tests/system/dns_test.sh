# Names, records and interfaces, in a network of its own with real name servers on the loopback.
if [[ ! ${in_own_network-} ]]; then
    unshare --net --mount --uts true 2>/dev/null || { echo "skipped: needs root and namespaces"; exit 77; }
    in_own_network=1 exec unshare --net --mount --uts bash "$0"
fi
here=$(cd "$(dirname "$0")/dns" && pwd)
. "$here/../../cgi/checks.sh"
PATH+=:/usr/sbin:/sbin
ip link set lo up
ip address add 10.1.2.3/24 dev lo
echo tester >/proc/sys/kernel/hostname || hostname tester
printf 'nameserver 127.0.0.1\noptions timeout:20 attempts:1\n' >resolv.conf
echo 'hosts: dns' >nsswitch.conf
for file in resolv.conf nsswitch.conf; do mount --bind $file /etc/$file; done
[[ ! -d /var/run/nscd ]] || mount -t tmpfs none /var/run/nscd

# Both are listening when they have left the foreground.
trap 'kill $(cat ./*.pid); rm -rf "$work"' EXIT
dnsmasq --conf-file="$here/dnsmasq.conf" --pid-file="$work/dnsmasq.pid" || exit
python3 "$here/hostile.py" >hostile.pid || exit

compare() { "$KIV_CGI" -q -d html_errors=0 "$here/$1.kiv" | diff -au "$here/$1.expected" -; }
expect 0 "" compare records
printf 'nameserver 127.0.0.2\noptions timeout:20 attempts:1\n' >resolv.conf
expect 0 "" compare hostile
printf 'nameserver 127.0.0.2\noptions timeout:1 attempts:1\n' >resolv.conf
expect 0 "" compare silence
finish
