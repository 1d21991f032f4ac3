# The bridge as an XML extension uses it. The scripts in checks/ need that extension, and print as other tests do.
. "$(dirname "$0")/../fastcgi/nginx.sh"
settings=(-d html_errors=0 -d error_reporting=32767 -d "extension_dir=${KIV_CGI%/cgi/*}/tests")
kiv() { "$KIV_CGI" -q "${settings[@]}" "$@"; }

# Newer versions of the library say in other words, and in a notice for an entity, that a file can't be read. They tell
# the loader of an entity the name of the document type, too.
cat >as_older_versions.sed <<'END'
s/[NW][a-z]*: \(.*(): \).*failed to load \("[^"]*"\): No such file.*/Warning: \1I\/O warning : failed to load external entity \2/
/'entity.txt'/s/'intSubName' => 'a'/'intSubName' => null/
END
for script in "$tests"/libxml/checks/*.kiv; do
    kiv -d extension=markup "$script" "$work" 2>&1 | sed -e "s|$work/||g" -f as_older_versions.sed >printed
    expect 0 "" diff -u "${script%.kiv}.expected" printed
done

# The library comes with a script's first call, or with an extension.
cat >loaded.kiv <<'END'
<?kiv
function loaded() { echo strpos(file_get_contents("/proc/self/maps"), "libxml2") ? "loaded " : "absent "; }
echo LIBXML_LOADED_VERSION == LIBXML_VERSION ? "" : "another version ";
loaded();
libxml_use_internal_errors(true);
loaded();
END
echo '<a/>' >www/a.xml
cat >hooked.kiv <<'END'
<?kiv
function_exists("markup_load") || dl("markup");
ini_set("open_basedir", __DIR__ . "/none");
echo @markup_load(__DIR__ . "/www/a.xml") ? "read" : "refused", " ";
END
expect 0 'absent loaded ' kiv loaded.kiv
expect 0 '*libXML Loaded Version*>2[0-9][0-9][0-9][0-9]*' kiv -i
MARKUP_EXPORTS_NOTHING=1 expect 0 'refused ' kiv -d extension=markup hooked.kiv
MARKUP_EXPORTS_NOTHING=1 expect 0 'refused ' kiv hooked.kiv
expect 0 $'refused refused \nElapsed*' kiv -T2 hooked.kiv

# Nothing of a request is left for the next, however it ends.
cat >www/leave.kiv <<'END'
<?kiv
function stop() { trigger_error("cut off", E_USER_ERROR); }
class Source {
    function url_stat() { return []; }
    function stream_open() { return true; }
    function stream_read() { stop(); }
    function stream_eof() { return false; }
    function stream_close() { libxml_set_external_entity_loader(function () { echo "late loader"; }); }
}
stream_wrapper_register("source", "Source");
libxml_set_streams_context(fopen("source://late", "r"));
libxml_use_internal_errors(true);
markup_parse("<a>");
libxml_set_streams_context(stream_context_create());
markup_keep("a.xml");
$late = fopen("source://late", "r");
$document = markup_parse("<a><b/></a>");
$node = $document->at("cc");
$node->unlink();
libxml_set_external_entity_loader(function () {
    markup_report("half a message");
    if ($_GET["in"] == "read") return fopen("source://entity", "r");
    libxml_disable_entity_loader();
    if ($_GET["in"] == "loader") stop();
    libxml_use_internal_errors(false);
    set_error_handler(function () { exit("cut off"); });
});
markup_parse('<!DOCTYPE a SYSTEM "a.dtd"><a/>', LIBXML_DTDLOAD);
END
cat >www/next.kiv <<'END'
<?kiv
set_error_handler(function ($level, $message) { echo "$message; "; });
echo serialize([libxml_use_internal_errors(), libxml_get_errors(), libxml_get_last_error()]), " ";
markup_report("whole\n");
for ($files = []; count($files) < 20;) $files[] = fopen(__FILE__, "r");
echo markup_load("a.xml") ? "read" : "refused", " ", markup_keep("none.xml"), " ", count(array_filter($files, "is_resource"));
END
start_kiv "${settings[@]}" -d extension=markup -d display_errors=1
start_nginx
for place in loader read handler; do
    expect 0 '*cut off*' curl -s "$site/leave.kiv?in=$place"
    expect 0 'a:3:{i:0;b:0;i:1;a:0:{}i:2;b:0;} markup_report(): whole; read -1 20' curl -s "$site/next.kiv"
done
finish
