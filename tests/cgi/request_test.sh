# How a request ends, whatever ends it, and that it leaves nothing to the next one in the same process.
. "$(dirname "$0")/checks.sh"
kiv() { env -u USE_VORN_ALLOC "$KIV_CGI" -q -d html_errors=0 -d memory_limit=16M "$@"; }

cat >end.inc <<'END'
<?kiv
class last { function __destruct() { echo " object"; } }
$object = new last;
register_shutdown_function(function () {
    echo " first";
    register_shutdown_function(function () { echo " late"; });
});
register_shutdown_function(function () { echo " second"; });
declare (ticks=1);
register_tick_function(function () { $GLOBALS['ticks'] = true; });
ob_start(function ($text, $mode) { return "($text" . ($mode & KIV_OUTPUT_HANDLER_FINAL ? ")" : ""); });
ob_start();
echo "script";
END
# ends PATTERN CODE
ends() {
    { cat end.inc; echo "$2"; } >end.kiv
    expect "$1" "$3" kiv end.kiv
}
ends 0 '' '(script first second late object)'
ends 3 'exit(3);' '(script first second late object)'
ends 0 'exit(" bye");' '(script bye first second late object)'
ends 255 'throw new Exception("x");' '(script*Uncaught Exception: x* first second late)'
ends 255 'missing();' '(script*undefined function*first second late)'
ends 255 'trigger_error("fatal", E_USER_ERROR);' '(script*Fatal error: fatal* first second late)'
ends 255 'for ($text = "0123456789abcdef"; ; ) $text .= $text;' '(script*Allowed memory size* first second late)'
ends 255 'set_time_limit(1); while (true);' '(script*Maximum execution time* first second late)'
ends 0 'register_shutdown_function(function () { exit; }); register_shutdown_function(function () { echo " no"; });' \
    '(script first second object)'
ends 255 'register_shutdown_function(function () { missing(); });' '(script first second*undefined function*)'
# A signal that comes at the very last counts as the script has wanted it.
for signal in USR1 TERM HUP USR2; do
    ends 0 "pcntl_signal(SIG$signal, SIG_IGN); exec('(while kill -$signal \$PPID; do :; done) >/dev/null 2>&1 &'); usleep(20000);" \
        '(script first second late object)'
done

# Memory that runs out while native code writes a property: shutdown functions see their own objects as always.
cat >write.kiv <<'END'
<?kiv
class Own { private $secret = "reached"; function tell() { echo $this->secret; } }
register_shutdown_function([new Own, "tell"]);
$full = new stdClass;
for ($i = 0; $i < 1 << 16; ++$i) $full->{"p$i"} = 1;
$property = new ReflectionProperty($full, "p65535");
unset($full->p65535);
$full->other = 1;
ini_set("memory_limit", memory_get_usage(true) + 1000000);
$property->setValue($full, 1); // the table has to grow
END
expect 255 "*Allowed memory size*reached" kiv write.kiv

# Where there is no memory to order an array anew, shutdown functions find it as it was.
cat >order.kiv <<'END'
<?kiv
$list = range(100000, 1);
foreach ($list as $number) $names["n$number"] = $number;
register_shutdown_function(function () {
    global $list, $names;
    $wrong = key($names) !== 'n100000';
    foreach ($list as $key => $number) $wrong += $key + $number !== 100000 || $list[$key] !== $number;
    foreach ($names as $key => $number) $wrong += $key !== "n$number" || $names[$key] !== $number;
    echo " wrong: $wrong";
});
function leave($bytes) { ini_set('memory_limit', memory_get_usage(true) + $bytes); }
leave(0);
END
for call in 'asort($list)' 'ksort($list)' 'sort($names)' 'shuffle($names)' \
    'leave(11000000); array_multisort($list, $names)'; do # there is room for one of the two
    { cat order.kiv; echo "$call;"; } >end.kiv
    expect 255 '*Allowed memory size* wrong: 0' kiv end.kiv
done

# Everything that a request may leave behind.
cat >state.kiv <<'END'
<?kiv
function show($name, $value) { echo $name, "=", var_export($value, true), " "; }
function count_calls() { static $calls = 0; return ++$calls; }
class counter { static $count = 0; }
const ONE = 1;
show("variable", isset($left));
show("static", count_calls());
show("property", ++counter::$count);
show("precision", ini_get("precision"));
show("environment", getenv("LEFT"));
show("time", ini_get("max_execution_time"));
show("error", error_get_last());
show("locale", setlocale(LC_ALL, 0));
show("included", count(get_included_files()));
show("buffers", ob_get_level());
show("modified", count(headers_list()));
echo "\n";
ini_set("precision", 5);
putenv("LEFT=behind");
setlocale(LC_ALL, "C.UTF-8");
set_time_limit(7);
set_error_handler(function () { echo "handler left behind\n"; return false; });
header("X-Left: behind");
$left = [new counter];
$left[] = &$left;
ob_start();
@$undefined;
throw new Exception;
END
kiv state.kiv >once 2>/dev/null
kiv -T 3 state.kiv >thrice 2>/dev/null
expect 0 "variable=false static=1 property=1 *modified=1 " head -1 once
expect 0 "" diff thrice <(cat once once once)
finish
