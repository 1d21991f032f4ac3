# Extensions in shared objects: loaded by the configuration for good, or by a script for its request.
. "$(dirname "$0")/checks.sh"
folder=${KIV_CGI%/cgi/*}/tests
kiv() { "$KIV_CGI" -q -d html_errors=0 -d "extension_dir=$folder" "$@"; }
cat >greet.kiv <<'END'
<?kiv
if ($argc > 1) var_dump(dl($argv[1]));
class Quiet extends Greeter { public $extra = 1; }
$quiet = new Quiet;
echo greet("world"), " ", $quiet->greet("you"), " ", GREETER_LEVEL, " ", $quiet->count, " ";
ini_set("greeter.greeting", "Bye");
echo greet("world"), " ", kivversion("GREETER"), "\n";
END
cat >dl.kiv <<'END'
<?kiv var_dump(dl($argv[1])); echo function_exists("greet") || class_exists("Greeter") ? "left over" : "clean", "\n";
END
greetings='Hello, world! Hello, you! 3 7 Bye, world! 1.2'

# by the configuration
for extension in greeter greeter.so "$folder/greeter.so"; do
    expect 0 "$greetings" kiv -d "extension=$extension" greet.kiv
done
expect 0 "$greetings"$'\n'"$greetings"$'\n\nElapsed*' kiv -d extension=greeter -T2 greet.kiv
expect 0 'Hi, world!*' kiv -d extension=greeter -d greeter.greeting=Hi greet.kiv
expect 0 $'*\nGreeter\n*' kiv -d extension=greeter -m
expect 0 '*<h2><a name="module_greeter">Greeter</a></h2>*<th>Greetings</th>*' kiv -d extension=greeter -i
expect 0 "*Module 'Greeter' already loaded*$greetings" kiv -d extension=greeter -d extension=greeter.so greet.kiv
expect 0 "*Warning: *Unable to load dynamic library 'none' (tried: $folder/none (*), $folder/none.so (*))*clean" \
    kiv -d extension=none dl.kiv none

# a class with a record of its own
cat >guests.kiv <<'END'
<?kiv
class Strict extends Guestbook { function welcomes($guest) { return $guest !== "Eve"; } }
class Unbuilt extends Guestbook { function __construct() {} }
class Last { function __destruct() { echo "collected "; } }
$book = new Strict;
foreach (["Ann", "Eve", "Bob"] as $guest) $book->sign($guest);
$copy = clone $book;
$copy->sign("Eve");
$copy->sign("Cy");
foreach ([$book, $copy] as $each) foreach ($each as $n => $guest) echo "$n:$guest ";
echo compact_text(print_r($copy, true));
function compact_text($text) { return str_replace(["\n", " ", "[", "]"], "", $text) . " "; }
$book->sign($book);
$book->sign(new Last);
unset($book);
gc_collect_cycles();
try { new Guestbook(1); } catch (ArgumentCountError $e) { echo "counted "; }
try { (new Unbuilt)->sign(1); } catch (Error $e) { echo $e->getMessage(); }
END
expect 0 '0:Ann 1:Bob 0:Ann 1:Bob 2:Cy StrictObject(guests:Guestbook:private=>3) collected counted The Unbuilt object has'\
' not been correctly initialized by its constructor' kiv -d extension=greeter guests.kiv

# Records of the same name in two modules are two records.
cat >namesakes.kiv <<'END'
<?kiv
$book = new Guestbook;
$book->sign("Ann");
foreach ([clone $book, clone new Pages] as $each) foreach ($each as $n => $value) echo " $n:$value";
END
expect 0 ' 0:Ann 0:4 1:4 2:4 3:4' kiv -d extension=greeter -d extension=namesake namesakes.kiv
expect 0 ' 0:Ann 0:4 1:4 2:4 3:4' kiv -d extension=namesake -d extension=greeter namesakes.kiv

# by a script: gone with the request
for extension in greeter greeter.so; do
    loaded=$'bool(true)\n'$greetings
    expect 0 "$loaded"$'\n'"$loaded"$'\n'"$loaded"$'\n\nElapsed*' kiv -T3 greet.kiv $extension
done
echo '<?kiv $g = dl("greeter"); var_dump(dl("greeter")); function f() { static $g; $g = new Greeter; exit(greet("f")); } f();' \
    >twice.kiv
expect 0 $'*Warning: Module \'Greeter\' already loaded*bool(false)\nHello, f!*Hello, f!*' kiv -T2 twice.kiv

# After dl() everything is released one by one, also a generator that found no room for the table of its variables.
cat >crowded.kiv <<'END'
<?kiv
dl("greeter");
eval('function many() { yield; get_defined_vars(); $v' . implode('; $v', range(0, 9000)) . '; }');
$many = many();
for ($fill = null; memory_get_usage() < (16 << 20) - 400000;) $fill = [$fill];
$many->next();
END
USE_VORN_ALLOC=1 expect 255 "*Allowed memory size*eval()'d code on line 1" kiv -d memory_limit=16M crowded.kiv

# refused: with the reason, and nothing stays
refused() { expect 0 $'\nWarning: dl(): '"$1"$' in *\nbool(false)\nclean' kiv "${@:2}"; }
refused "Temporary module name should contain only filename" dl.kiv "$folder/greeter.so"
refused "Unable to load dynamic library 'none' (tried: $folder/none (*), $folder/none.so (*))" dl.kiv none
refused "Dynamically loaded extensions aren't enabled" -d enable_dl=0 dl.kiv greeter
refused "File name exceeds the maximum allowed length of 4096 characters" dl.kiv "$(printf %4096s)"
refused "Unable to load dynamic library ' *" dl.kiv "$(printf %4095s)"
refused "Unable to initialize module 'Greeter'" -d greeter.greeting= dl.kiv greeter
refused "Invalid library (appears to be a Vorn Extension, try loading using vorn_extension=plain from kiv.ini)" \
    dl.kiv plain
cp "$(ldd "$KIV_CGI" | sed -n 's/.*libm.so.* => \(.*\) (.*/\1/p')" other.so
refused "Invalid library (maybe not a KIV library) 'other'" -d "extension_dir=$work/" dl.kiv other
refused $'foreign: Unable to initialize module
Module compiled with build ID=API20180731,TS
KIV    compiled with build ID=API20180731,NTS
These options need to match
' dl.kiv foreign
expect 0 '*foreign: Unable to initialize module*clean' kiv -d extension=namesake -d extension=foreign dl.kiv none
export FOREIGN_API=1
refused $'foreign: Unable to initialize module
Module compiled with module API=20170718
KIV    compiled with module API=20180731
These options need to match
' dl.kiv foreign
expect 0 "*Warning: *foreign: Unable to initialize module*bool(true)*" kiv -d extension=foreign greet.kiv greeter

fatal="*Fatal error: *Unable to start Greeter module*"
expect 255 "$fatal$fatal" env GREETER_FAILS=1 "$BASH" -c "$(declare -f kiv); folder=${folder@Q}; kiv -T2 dl.kiv greeter"

# a web server's scripts load nothing
cat >server.kiv <<<'<?kiv echo function_exists("dl") ? "dl" : "no dl";'
expect 0 "dl" kiv server.kiv
expect 0 "*no dl" env GATEWAY_INTERFACE=CGI/1.1 REDIRECT_STATUS=200 "SCRIPT_FILENAME=$work/server.kiv" "$KIV_CGI"
finish
