# What a request does with signals and processes is over when it ends, and its commands know nothing of the server.
. "$(dirname "$0")/../fastcgi/nginx.sh"
start_nginx
start_kiv
page() { curl -s --max-time 60 "$site/$1"; }

cat >www/state.kiv <<'END'
<?kiv
echo implode(preg_grep('/^Sig(Blk|Ign|Cgt)/', file('/proc/self/status')));
var_dump(pcntl_alarm(0), pcntl_async_signals(), pcntl_signal_get_handler(SIGTERM), pcntl_errno(), getmypid());
END
cat >www/change.kiv <<'END'
<?kiv
class LateStream {
    function stream_open() { return true; }
    function stream_close() { pcntl_signal(SIGHUP, SIG_IGN); }
}
if (function_exists('stream_wrapper_register')) {
    stream_wrapper_register('late', 'LateStream');
    $late = fopen('late://', 'r');
    $again = $late;
}
pcntl_signal(SIGTERM, function () {});
pcntl_signal(SIGWINCH, function () {});
pcntl_signal(SIGUSR1, SIG_IGN);
pcntl_signal(SIGPIPE, SIG_DFL);
pcntl_sigprocmask(SIG_BLOCK, [SIGTERM, SIGUSR2]);
pcntl_alarm(100);
pcntl_wait($status);
pcntl_signal(SIGINT, function () {
    echo "ticked";
    if (isset($_GET['fatal'])) trigger_error('in the handler', E_USER_ERROR);
});
declare(ticks=1);
exec('kill -USR2 $PPID; kill -INT $PPID');
pcntl_async_signals(true);
END
fresh=$(page state.kiv)
for query in "" "" fatal; do
    expect 0 "ticked*" page "change.kiv?$query"
    expect 0 "$fresh" page state.kiv
done

# The time limit holds in each request, whatever the one before did to its signal, and ends with it.
echo '<?kiv set_time_limit(1); for (;;);' >www/endless.kiv
cat >www/handler.kiv <<'END'
<?kiv
set_time_limit(1);
pcntl_async_signals(true);
pcntl_signal(SIGINT, function () { for (;;); });
exec('kill -INT $PPID');
END
echo '<?kiv pcntl_signal(SIGPROF, SIG_IGN); pcntl_sigprocmask(SIG_BLOCK, [SIGPROF]);' >www/deaf.kiv
for before in state.kiv deaf.kiv; do
    page $before >/dev/null
    expect 0 "*Maximum execution time of 1 second exceeded*" page endless.kiv
    expect 0 "$fresh" page state.kiv
done
expect 0 "*Maximum execution time of 1 second exceeded*" page handler.kiv
expect 0 "$fresh" page state.kiv

# A signal that the page has caught doesn't kill its process before the answer is sent, however late it comes.
stop_kiv
KIV_FCGI_CHILDREN=1 start_kiv
cat >www/flood.kiv <<'END'
<?kiv
file_put_contents('flooded', getmypid());
pcntl_signal(SIGUSR2, function () { $GLOBALS['text'] = 'caught'; });
exec('(while kill -USR2 $PPID; do :; done) >/dev/null 2>&1 &');
while (!isset($text)) pcntl_signal_dispatch();
echo $text;
END
for i in {1..20}; do
    expect 0 caught page flood.kiv
    until_true is_gone "$(<www/flooded)" # the signals go on, and may not hit the next page
done
stop_kiv
start_kiv

cat >www/command.kiv <<'END'
<?kiv
$other = proc_open('cat', [['pipe', 'r'], ['pipe', 'w'], ['pty']], $others);
$process = proc_open('ls /proc/self/fd', [['file', '/dev/null', 'r'], ['file', 'list', 'w']], $pipes);
proc_close($process);
readfile('list');
END
expect 0 "$(ls /proc/self/fd)" page command.kiv

page change.kiv >/dev/null
kill "$kiv"
until_true is_gone "$kiv" || kill -9 "$kiv"

# A server that answers all requests on one connection.
stop_nginx
nginx_settings='upstream kept { server unix:kiv.sock; keepalive 1; } fastcgi_keep_conn on;'
. "$tests/pcntl/forks.sh"
cp "$tests/fastcgi/www/process.kiv" www
start_kiv
start_nginx kept
expect 0 "$kiv" page process.kiv
check_forks
expect 0 "$kiv" page process.kiv
expect 0 "" cat "/proc/$kiv/task/$kiv/children"
finish
