# Where settings come from, and which of them wins. The type of an empty page shows what default_mimetype is.
. "$(dirname "$0")/checks.sh"
unset KIVRC
: >empty.kiv
kiv() { "$KIV_CGI" "$@" empty.kiv | tr -d '\r' | sed -n '/^X-Powered/d; s/^Content-type: //; /./p'; }
# sets TYPE FILE: a configuration file with this type
sets() { mkdir -p "$(dirname "$2")" && echo "default_mimetype = $1" >"$2"; }

expect 0 "text/html; charset=UTF-8" kiv

# the main file: the folder's own, for every program or for this one; a given one
sets here/all kiv.ini
expect 0 here/all kiv
sets here/cgi kiv-cgi-fcgi.ini
expect 0 here/cgi kiv
sets rc/file rc/some.file
expect 0 rc/file env KIVRC=rc/some.file "$BASH" -c "$(declare -f kiv); kiv"
sets rc/folder rc/kiv-cgi-fcgi.ini
expect 0 rc/folder env KIVRC=rc "$BASH" -c "$(declare -f kiv); kiv"
expect 0 rc/file kiv -c rc/some.file
expect 0 rc/file kiv -crc/some.file
expect 0 rc/file kiv --kiv-ini=rc/some.file
expect 0 rc/folder kiv -c "$work/rc"
expect 0 "text/html; charset=UTF-8" kiv -c nowhere
expect 0 "text/html; charset=UTF-8" kiv -n
expect 0 rc/file kiv -n -c rc/some.file

# the scanned folders come after it, in the order of their names
sets scan/a scan/a.ini
sets scan/b scan/b.ini
sets scan/other scan/c.ini.bak
sets scan/other scan/d.INI
sets more/a more/a.ini
mkdir scan/z.ini
export KIV_INI_SCAN_DIR=scan
expect 0 scan/b kiv
KIV_INI_SCAN_DIR=scan:more/: expect 0 more/a kiv
KIV_INI_SCAN_DIR=nowhere expect 0 here/cgi kiv
expect 0 "text/html; charset=UTF-8" kiv -n

# the command line comes last
expect 0 "given/type" kiv -d default_mimetype=given/type
expect 0 "given/last" kiv -d default_mimetype=given/type --define=default_mimetype=given/last
expect 0 "given/type" kiv -n -d default_mimetype=given/type
expect 0 "1" kiv -d default_mimetype
expect 0 ";x/y" kiv -d "default_mimetype=;x/y"
expect 0 "a;b" kiv -d 'default_mimetype="a;b"'
export KIV_INI_SCAN_DIR=

# Settings of a folder or a host are for their requests only. Ordinary sections mean nothing.
printf '[anything]\ndefault_mimetype = all/same\n[PATH=/nowhere]\ndefault_mimetype = path/only\n[HOST=x]\n' >sections.ini
printf 'default_mimetype = host/only\nextension = of_host\n[more]\ndefault_mimetype = host/still\n' >>sections.ini
expect 0 all/same kiv -c sections.ini

# lists are no values of directives
printf 'default_mimetype[] = a/b\ndefault_mimetype[x] = c/d\n' >list.ini
expect 0 "text/html; charset=UTF-8" kiv -c list.ini

# what cannot be read, loaded or is gone
echo 'default_mimetype = (' >broken.ini
expect 0 "*syntax error*broken.ini on line 1*" kiv -c broken.ini -d display_startup_errors=1
# what keeps sites apart may stand behind that line
refused="* on line 1"$'\n'"Status: 500 Internal Server Error"$'\n'"Content-type: *faulty line*"
serve() {
    env GATEWAY_INTERFACE=CGI/1.1 REDIRECT_STATUS=200 SCRIPT_FILENAME="$work/empty.kiv" \
        "$KIV_CGI" "$@" -d session.auto_start=1 -d output_handler=md5 | tr -d '\r'
}
KIVRC=broken.ini expect 255 "$refused" serve
KIVRC=broken.ini QUERY_STRING=- expect 255 "$refused" serve
KIVRC=/proc/self/mem expect 255 "KIV:  /proc/*/mem can't be read: Input/output error"$'\nStatus: 500 *' serve
mkdir broken && mv broken.ini broken
KIV_INI_SCAN_DIR=broken expect 255 "$refused" serve
expect 255 "$refused" serve -d 'html_errors=a (b)'
# Where one socket is input and output, as with Apache's mod_cgid, a body that is left there takes the answer with it.
through_socket() {
    perl -MSocket -e 'socketpair A, B, AF_UNIX, SOCK_STREAM, 0; syswrite A, "body";
        if (!fork) { open STDIN, "<&B"; open STDOUT, ">&B"; exec {$ARGV[0]} @ARGV }
        close B; wait; while ($n = sysread A, $part, 9999) { print $part } die $! if !defined $n' "$@"
}
KIV_INI_SCAN_DIR=broken CONTENT_LENGTH=4 GATEWAY_INTERFACE=CGI/1.1 expect 0 "*faulty line." through_socket "$KIV_CGI"
expect 0 "*nothing*" kiv -n -d extension=nothing
expect 0 "*Failed loading Vorn extension 'nothing' (tried: /x/nothing (*), /x/nothing.so (*))*" \
    kiv -n -d extension_dir=/x -d vorn_extension=nothing
folder=${KIV_CGI%/cgi/*}/tests # of the test's modules
for extension in plain plain.so "$folder/plain.so"; do
    expect 0 "*with Plain v1.0, for tests, by Somebody" \
        "$KIV_CGI" -d "extension_dir=$folder" -d "vorn_extension=$extension" -v
done
status() { "$KIV_CGI" -q -d error_reporting=32767 -d html_errors=0 "$@" empty.kiv; }
expect 255 "*Fatal error: Directive 'safe_mode' is no longer available in KIV*" status -d safe_mode=1
expect 0 "" status -d safe_mode=0
expect 0 "*Deprecated: Directive 'track_errors' is deprecated*" status -d track_errors=1

# A starting server says once what is there but closed to it. The command line goes on without a word.
mkdir -m 0 closed
install -m 0 /dev/null scan/closed.ini
chmod 711 .
stranger=()
((EUID)) || stranger=(setpriv --reuid=65534 --clear-groups) # root may read everything
closed() { KIV_INI_SCAN_DIR=scan:nowhere "${stranger[@]}" "$KIV_CGI" -c closed "$@"; }
missed() { echo "Kiv runs without the settings in $work/$1, which it can't open: Permission denied"; }
expect 255 "$(missed closed; missed scan/closed.ini)"$'\nCannot bind*' closed -b nowhere/socket
expect 0 "KIV 7*" closed -v
removed() { mkdir gone && cd gone && chmod 0 . && rmdir "$work/gone" && closed "$@"; }
expect 255 "Cannot bind*" removed -b nowhere/socket

# functions and classes that are switched off
echo '<?kiv echo strlen("abc"); new ErrorException; var_dump(1);' >disabled.kiv
off() { "$KIV_CGI" -q -d html_errors=0 -d "disable_functions=$1" -d "disable_classes=$2" disabled.kiv; }
expect 0 "*: strlen() has been disabled*: ErrorException() has been disabled*: var_dump() has been disabled*" \
    off "strlen, var_dump,,nothing" ErrorException
echo '<?kiv sort([1]);' >disabled.kiv
expect 0 "*: sort() has been disabled*" off sort ""
echo '<?kiv echo new ErrorException("a");' >disabled.kiv
expect 0 "ErrorException: a in *" off "" Exception
echo '<?kiv function g() { yield 1; } $f = function () { return g(); }; echo hash_final(hash_init("md5")), gettype($f());
    try { unserialize("C:7:\"Closure\":0:{}"); } catch (Exception $e) { echo $e->getMessage(); }' >disabled.kiv
expect 0 "*Closure() has been disabled*HashContext() has*d41d8*Generator() has*objectUnserialization of*" \
    off "" Closure,Generator,HashContext,Closure
# Some classes alone, and all together: the class, a script's subclass and every other native class stay safe to use.
echo '<?kiv echo implode(" ", array_merge(get_declared_classes(), get_declared_interfaces()));' >disabled.kiv
classes=$(off "" "")
cat >disabled.kiv <<'END'
<?kiv error_reporting(0);
ob_start(function () {}, 1);
$off = explode(' ', ini_get('disable_classes'));
foreach (get_declared_classes() as $class) {
    if (count($off) == 1 && !is_a($class, $off[0], true)) continue;
    $uses = ['print_r($o, true)', 'clone $o', 'serialize($o)', '$o == new $class', '$o[0] = $o[1]', 'count($o)',
        '(array)$o', '$o->self = $o', 'foreach ($o as $value) break', 'throw $o', '$o = null', 'gc_collect_cycles()'];
    if ($class == 'RecursiveIteratorIterator') $uses = preg_grep('/^foreach/', $uses, PREG_GREP_INVERT); // a fatal error
    foreach (['$o = new $class', '$o = unserialize("O:" . strlen($class) . ":\"$class\":0:{}")'] as $make)
        foreach (array_merge([$make], $uses) as $use) try { eval("$use;"); } catch (Throwable $e) {} catch (Exception $e) {}
}
ob_end_clean();
echo 'safe';
END
for class in Exception Error RuntimeException Closure Iterator "$classes"; do expect 0 "*safe" off "" "$class"; done

# a first line for the shell counts towards the offset of the data
printf '#!/bin/kiv\n<?kiv echo substr(file_get_contents(__FILE__), __COMPILER_HALT_OFFSET__); __halt_compiler();data' >halt.kiv
expect 0 data "$KIV_CGI" -q halt.kiv
expect 0 data "$KIV_CGI" -q -f halt.kiv
expect 0 "*"$'\n'data env REDIRECT_STATUS=200 GATEWAY_INTERFACE=CGI/1.1 "SCRIPT_FILENAME=$PWD/halt.kiv" "$KIV_CGI"
finish
