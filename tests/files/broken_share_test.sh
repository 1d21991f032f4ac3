# A folder whose listing fails in the middle, as on a share that has gone: here, that of a process that has ended.
if [[ ! ${in_own_mounts-} ]]; then
    unshare --mount true 2>/dev/null || { echo "skipped: needs root and namespaces"; exit 77; }
    in_own_mounts=1 exec unshare --mount bash "$0"
fi
. "$(dirname "$0")/../cgi/checks.sh"
mkdir share
sleep 60 &
mount --bind /proc/$!/net share
kill $!
wait $!
echo '<?kiv var_dump(scandir("share"), readdir(opendir("share")));' >list.kiv
expect 0 "
Warning: scandir(): Invalid argument in $work/list.kiv on line 1

Warning: scandir(): (errno 22): Invalid argument in $work/list.kiv on line 1

Warning: readdir(): Invalid argument in $work/list.kiv on line 1
bool(false)
bool(false)" "$KIV_CGI" -q -n -d html_errors=0 list.kiv
umount share
finish
