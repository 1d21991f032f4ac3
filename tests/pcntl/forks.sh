# What a page forks is no server. A test sets $site to its server, which has $work/www, and calls check_forks.
cat >www/fork.kiv <<'PAGE'
<?kiv
session_save_path(__DIR__);
session_id('shared');
session_start();
$_SESSION['by'] = 'parent';
$temporary = tmpfile();
$child = pcntl_fork();
if (!$child) {
    $_SESSION['by'] = 'child';
    if (isset($_GET['stays'])) {
        while (!file_exists('go')) usleep(10000);
        session_start(); // one of its own
        $_SESSION['child'] = 'too';
    }
    echo str_repeat("child\n", 10000);
    flush();
    exit(connection_status() ?: 3);
}
if (isset($_GET['stays'])) exit("$child");
pcntl_wait($status);
$files = [stream_get_meta_data($temporary)['uri'], $_FILES['f']['tmp_name']];
echo pcntl_wexitstatus($status), ' ', implode(' ', array_map('filesize', $files));
PAGE
cat >www/session.kiv <<'PAGE'
<?kiv
session_save_path(__DIR__);
session_id('shared');
session_start();
echo implode(' ', $_SESSION);
PAGE
ask_page() { curl -s --max-time 60 "$site/$@"; }
has_ended() { ! readlink "/proc/$1/exe" >/dev/null; } # it may still wait for somebody to collect it
holds() { readlink "/proc/$1/fd/"*; }

check_forks() {
    local child
    echo text >upload
    expect 0 "3 0 5" ask_page fork.kiv -F f=@upload

    # The answer is complete and the session free while the child still runs.
    child=$(ask_page fork.kiv?stays)
    expect 0 parent ask_page session.kiv
    expect 1 "" grep socket <(holds "$child")
    kill "$child"
    until_true has_ended "$child"

    child=$(ask_page fork.kiv?stays)
    touch www/go
    until_true has_ended "$child"
    expect 0 "parent too" ask_page session.kiv
    rm www/go
}
