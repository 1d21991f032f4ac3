# A web server keeps many of these: what a process has of its own stays below 8 MB.
# Private_Dirty would count the pages of a program that was just linked and is not on the disk yet.
. "$(dirname "$0")/checks.sh"
[[ ${USE_VORN_ALLOC:-1} != 0 ]] || exit 77 # the sanitizers' own memory isn't meant
echo '<?kiv echo file_get_contents("/proc/self/smaps_rollup");' >memory.kiv
size=$("$KIV_CGI" -q memory.kiv | awk '/^Anonymous/ { print $2 }')
expect 0 "$size KB" eval '((size > 0 && size < 8192)) && echo "$size KB"'
finish
