# The memory limit may end a compile at any allocation; what was made of the function until then can be destroyed.
. "$(dirname "$0")/../cgi/checks.sh"
cat >broken.kiv <<'END'
<?kiv
for ($body = '', $n = 0; $n < 3000; $n++) $body .= $argv[1] == 'variables' ? "\$v$n;" : 'echo 1;';
$code = "function f() { $body }";
ini_set('memory_limit', 4 << 20);
// All but a little is taken, so that the compile runs out somewhere on its way.
$kept = str_repeat('x', (4 << 20) - memory_get_usage() - $argv[2] * 1024);
eval($code);
END
for what in variables literals; do
    for left in $(seq 100 60 1000); do
        "$KIV_CGI" -q broken.kiv $what $left >/dev/null 2>&1
        status=$?
        expect 0 '' test $status = 0 -o $status = 255
    done
done
finish
