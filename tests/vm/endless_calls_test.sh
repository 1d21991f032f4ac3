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
finish
