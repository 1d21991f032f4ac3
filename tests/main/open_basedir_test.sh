# Ways out of open_basedir. The script lies in in/, and its neighbour is out/.
. "$(dirname "$0")/../cgi/checks.sh"
work=$(pwd -P)

# confined PATTERN CODE [OPTION ...]: starts above both folders, or in $home, with what $prepare makes
confined() {
    rm -rf in out
    mkdir -p in/a/b in/a/out out/private
    echo secret >out/secret
    echo own >in/x
    eval "${prepare:-}"
    echo "<?kiv $2" >in/script.kiv
    expect 0 "$1" env -C "${home:-$work}" "CODE=$2" GATEWAY_INTERFACE=CGI/1.1 REDIRECT_STATUS=200 "SCRIPT_FILENAME=$work/in/script.kiv" \
        "DOCUMENT_ROOT=$work" bash -c '"$@" | sed "1,/^\r$/d"' - "$KIV_CGI" -d display_errors=0 -d "open_basedir=$work/in" "${@:3}"
    prepare= home=
}

# entries that become links, or mean another place later
swap='symlink("../..", "a/b/up") && rename("a/b/up", "up") or exit("no link"); readfile("../out/secret"); readfile("x");'
confined own 'ini_set("open_basedir", __DIR__ . ":" . __DIR__ . "/up") or exit("refused");'"$swap"
confined own 'ini_set("open_basedir", ".:up") or exit("refused");'"$swap"
prepare='echo "open_basedir = $work/in:$work/in/up" >in/.user.ini' confined own "$swap"
prepare='echo "open_basedir = .:up" >in/.user.ini; ln -s .. in/up' confined own 'readfile("../out/secret"); readfile("x");'
prepare='echo "open_basedir = $work" >in/.user.ini' confined own 'readfile("../out/secret"); readfile("x");' -d open_basedir=.
prepare='echo "open_basedir = ./a:script.kiv" >in/.user.ini' confined "./a:script.kiv 0 1" \
    'echo ini_get("open_basedir"), " ", (int)is_file("x"), " ", (int)is_dir("a/b");'
late='function late() { readfile(dirname(__DIR__) . "/out/secret"); readfile(__DIR__ . "/x"); }'
confined own "$late"' register_shutdown_function("late");' -d open_basedir=.
confined own "$late"' class A { function __destruct() { late(); } } $a = new A;' -d open_basedir=.
confined "$work" 'register_shutdown_function(function () { echo getcwd(); });'

# logs
confined planted 'chdir("a/b"); ini_set("error_log", "../out/x.kiv"); chdir("../.."); error_log("planted");'
expect 0 $'private\nsecret' ls out
prepare='echo "error_log = $work/in/up/${work##*/}/out/x.kiv" >in/.user.ini' \
    confined planted 'symlink("../..", "a/b/up"); rename("a/b/up", "up"); error_log("planted");'
confined planted 'chdir("a/b"); ini_set("error_log", "../out/x.kiv");
    set_error_handler(function () { chdir(__DIR__); }); error_log("planted");' -d date.timezone=Nowhere
expect 0 $'private\nsecret' ls out
prepare='echo "mail.log = $work/in/up/out/x.kiv" >in/.user.ini' confined "" 'symlink("..", "a/up");
    set_error_handler(function () { rename("a/up", "up"); }); mail("a", "b", "c");' \
    -d date.timezone=Nowhere -d sendmail_path=/bin/true
expect 0 $'private\nsecret' ls out
prepare='echo "mail.log = file://$work/out/x.kiv" >in/.user.ini' \
    confined "" 'mail("a", "b", "c");' -d open_basedir=. -d sendmail_path=/bin/true
expect 0 $'private\nsecret' ls out
confined "*] own log" 'ini_set("error_log", "log"); error_log("own log"); readfile("log");'
confined "" 'error_log("for the administrator");' -d "error_log=$work/out/log"
expect 0 "*] for the administrator" cat out/log

# links are judged by where they lie
prepare='ln -s ../in/x out/link' confined "000" \
    'echo (int)unlink("../out/link"), (int)rename("../out/link", "mine"), (int)lchown("../out/link", getmyuid());'
prepare='ln -s ../in/new out/link' confined 0 'echo (int)rename("x", "../out/link");'
prepare='ln -s ../out/secret in/link' confined 11 'echo (int)rename("link", "moved"), (int)unlink("moved");'
confined $'own\n '"$work/in/x" 'symlink("../x", "a/link"); rename("a/link", "link"); readfile("link"); echo " ", readlink("link");'

# paths with "..", whose meaning a script could change after the check
confined "1 1" 'echo (int)unlink("a/none/../../x"), " ", (int)!file_exists("x");'
prepare="mkdir out/guess" confined 11 'echo (int)file_exists("../out/guess/../../in/x"), (int)file_exists("../out/none/../../in/x");'
confined "$work/in/a/b" 'chdir("a/b/../b"); echo getcwd();'
confined "0 0 0" 'echo (int)link("a/../../out/secret", "s"), " ", (int)rename("a/../../out/secret", "s"), " ", (int)file_exists("a/../../out/secret");'
confined 1 'set_error_handler(function ($level, $text) { echo (int)(strpos($text, "File(a/../../out/secret) is not") > 0); }); stat("a/../../out/secret");'

confined 1111111 'function at($name) { return __DIR__ . "/a/none/../../$name"; }
    ini_set("error_log", at("log")); error_log("own"); $key = openssl_pkey_new(["private_key_bits" => 1024]);
    echo (int)is_file("log"), (int)openssl_pkey_export_to_file($key, at("key")), (int)(bool)openssl_pkey_get_private("file://" . at("key")),
        (int)(bool)stream_socket_server("unix://a/none/../../new"), (int)(ftok(at("x"), "x") > 0), (int)(disk_free_space(at("a")) > 0), (int)(linkinfo(at("x")) > 0);'

# a process may soon be elsewhere
confined "$work/in/x own" 'symlink("/proc/self/cwd/x", "link"); echo readlink("link"), " "; readfile("/proc/" . getmypid() . "/cwd/x");'
prepare='ln -s x in/link' confined "1 1" 'echo (int)unlink("//proc/self/cwd/link"), " ", (int)file_exists("x");'
# ... however the path is spelled, and also if it is relative to the root, where shutdown functions of a service run
confined "$work/in/x $work/in/x " '$folder = opendir("."); foreach (["/dev//fd", "/dev/./fd"] as $open) for ($i = 3; $i < 20; ++$i)
    if (@file_exists("$open/$i/x") && symlink("$open/$i/x", "link")) { echo readlink("link"), " "; unlink("link"); }'
home=/ confined "$work/in/new" 'register_shutdown_function(function () {
    $folder = opendir(__DIR__); for ($i = 3; $i < 20 && !@file_exists("proc/self/fd/$i/x"); ++$i);
    echo stream_socket_get_name(stream_socket_server("unix://proc/self/fd/$i/new"), false); });'
# ... but other links stay, though an allowed folder is one of a process
confined "x link" 'symlink("x", "link"); rename("link", "a/link"); echo readlink("a/link"), " ", filetype("a/link");' \
    -d "open_basedir=/dev/stderr:$work/in"

# in a removed working directory
confined refused 'mkdir("gone"); chdir("gone"); rmdir("../gone"); echo @file_get_contents("../../out/secret") ?: "refused";' -d open_basedir=.
confined 0 'mkdir("gone"); chdir("gone"); rmdir("../gone"); echo (int)@mkdir("a/b", 0777, true);'

# sockets are files
confined "0 0" 'echo (int)(bool)stream_socket_server("unix://../out/new"), " ", (int)(bool)stream_socket_server("udg://$_SERVER[DOCUMENT_ROOT]/out/new", $e, $m, 4);'
expect 0 $'private\nsecret' ls out
confined "1 1" 'echo (int)(bool)stream_socket_server("unix://new"), " ", (int)(bool)stream_socket_server("unix://\0kiv" . getmypid());'

# session files behind a link
link='symlink("../out", "a/link"); rename("a/link", "s");'
prepare='echo "k|i:1;" >out/sess_s1' confined 0 "$link"' session_save_path("1;."); session_id("s1"); session_start(); echo (int)!empty($_SESSION);'
prepare='touch out/sess_s1; mkdir in/s' confined 0 \
    'session_save_path("s"); session_start(["gc_maxlifetime" => -9]); rename("s", "t");'"$link"' echo (int)session_gc();'
confined 1 'session_save_path("a"); session_start(); session_regenerate_id(true); echo count(glob("a/sess_*"));'

# names outside
found='function found($pattern) { $list = glob($pattern, GLOB_BRACE); echo $list === false ? "false;" : implode(",", $list) . ";"; }'
confined ";" "$found"' found("../out/*/../../in/x");'
confined ";;" "$found"' found("{../out/secret,none}"); found("{../out/none,none}");'
confined ";;" "$found"' found("{../out/private/../../in/x,none}"); found("{../out/none/../../in/x,none}");'
confined "a/b,a/out;../in/x;x;" "$found"' found("*/*"); found("../*/x"); found("{x,../out/secret}");'
confined 0 '$list = opendir("glob://../out/*/../../in/x"); echo (int)($list && readdir($list));'
confined "false '$work/in/x'" \
    'var_export(stream_resolve_include_path("../out/secret")); echo " "; var_export(stream_resolve_include_path("x"));'
confined "$work/in/x" 'realpath("../out/secret"); realpath("x"); ini_set("open_basedir", __DIR__);
    echo implode(" ", preg_grep("~/(out|secret|x)$~", array_keys(realpath_cache_get())));' -d open_basedir=
finish
