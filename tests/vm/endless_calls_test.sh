# Recursion without an end is a fatal error, whichever way the engine itself calls the script.
. "$(dirname "$0")/../cgi/checks.sh"
endless() {
    echo "<?kiv $1" >endless.kiv
    expect 255 '*Fatal error: Maximum nesting of calls through native functions reached in *' \
        "$KIV_CGI" -q -d html_errors=0 -d memory_limit=1G endless.kiv
}
endless 'class A { function __toString() { return "" . $this; } } echo new A;'
endless 'class A { function __get($name) { return (new A)->$name; } } (new A)->x;'
endless 'class A { function __destruct() { new A; } } new A;'
endless 'class A { function __clone() { clone $this; } } clone new A;'
endless 'class A implements IteratorAggregate { function getIterator() { foreach ($this as $x); } } foreach (new A as $x);'
endless 'function f($x) { return array_map("f", [$x]); } f(1);'
endless 'function f() { set_error_handler("f"); echo $none; } set_error_handler("f"); echo $none;'
endless 'ob_start(function ($text) { return $text; }, 1); function f($x) { return array_map("f", [$x]); } f(1);'
endless '$a = ["call_user_func_array"]; $a[1] = &$a; $f = $a[0]; $f(...$a);'

# One that fills the memory leaves room for the page's last words.
if [[ ${USE_VORN_ALLOC:-} != 0 ]]; then # only the heap of its own has a limit
    echo '<?kiv register_shutdown_function(function () { echo "sorry: ", count(error_get_last()); });
        function f($n) { return f($n + 1) + 1; } f(1);' >endless.kiv
    expect 255 'sorry: 4' "$KIV_CGI" -q -d display_errors=0 -d log_errors=0 endless.kiv
fi

# What is nested deeply, but has an end, succeeds or ends in an error.
ulimit -s 1024
deep() {
    echo "<?kiv $3" >deep.kiv
    expect "$1" "$2" "$KIV_CGI" -q -d html_errors=0 -d memory_limit=1G deep.kiv
}
deep 0 '*done' 'for ($a = [], $n = 1; $n <= 30000; $n++) { $a = [$a]; if ($n % 2000 == 0) @define("C$n", $a); } echo "done";'
deep 255 '*Fatal error: Constant expression is nested too deeply*' '$all = [];
    for ($n = 20000; $n; $n--) $all[] = "const C$n = self::C" . ($n - 1) . ";";
    eval("class A {" . implode($all) . "const C0 = 1; }"); echo A::C20000;'
deep 0 'no' 'interface I0 {} interface Other {}
    for ($n = 1; $n <= 80; $n++) eval("interface I$n extends I" . ($n - 1) . " {}");
    class A implements I80 {} echo new A instanceof Other || !new A instanceof I0 ? "yes" : "no";'
deep 255 '*Fatal error: Maximum nesting of calls through native functions reached*' 'symlink(".", "link0");
    for ($n = 1; $n < 32; $n++) symlink("link" . ($n - 1), "link$n");
    function f($x) { if (!realpath("link31")) die("missing"); return array_map("f", [$x]); } f(1);'
finish
