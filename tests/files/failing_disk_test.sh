# A disk or a share refuses a single call in the middle of a request.
strace -o /dev/null true 2>/dev/null || { echo "skipped: strace may not look at programs here"; exit 77; }
. "$(dirname "$0")/../cgi/checks.sh"

# refusing FILE CALL:error=ERROR:when=NUMBER SCRIPT: what the script prints when that call for the file fails
refusing() {
    strace -qqo /dev/null -P "$(pwd -P)/$1" -e "inject=$2" "$KIV_CGI" -n -d display_errors=0 "$3" | sed '1,/^\r$/d'
}

# A share hesitates once. The page is whole all the same, and its first line isn't shown.
{ printf '#!/usr/bin/kiv-cgi\n<?kiv'; yes ' // a comment' | head -2000; echo 'echo "whole";'; } >page.kiv
for read in 1 2; do expect 0 whole refusing page.kiv read:error=ETIMEDOUT:when=$read page.kiv; done
expect 255 "" refusing page.kiv read:error=EIO:when=2+ page.kiv

# A disk that copies what it changes has room for a session's new end, and none for its beginning: the old text stays.
cat >store.kiv <<'END'
<?kiv
ini_set('session.save_path', __DIR__);
session_id('visitor');
foreach ([['cart' => str_repeat('a', 5000)], ['cart' => str_repeat('b', 9000), 'paid' => true]] as $values) {
    session_start();
    $_SESSION = $values;
    session_write_close();
}
session_start();
echo count($_SESSION), ' ', strlen($_SESSION['cart']);
END
expect 0 "1 5000" refusing sess_visitor pwrite64:error=ENOSPC:when=3 store.kiv
finish
