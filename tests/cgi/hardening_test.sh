# The programs are built as befits those that strangers can reach.
. "$(dirname "$0")/checks.sh"
build=${KIV_CGI%/cgi/*}
! grep -q 'KIV_SANITIZE.*=ON' "$build/CMakeCache.txt" || exit 0
for program in "$KIV_CGI" "$build"/launchers/{idswitch,mdb-size-check-wrapper,nscd-check-wrapper}; do
    expect 0 "*GNU_STACK* RW *GNU_RELRO*Flags: NOW PIE*" readelf -ldW "$program"
    expect 0 "*__stack_chk_fail*" nm -Du "$program"
done
if grep -q 'CMAKE_BUILD_TYPE.*=Release' "$build/CMakeCache.txt"; then
    for program in "$KIV_CGI" "$build/launchers/idswitch"; do expect 0 "*printf_chk*" nm -Du "$program"; done
fi
finish
