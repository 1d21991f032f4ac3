# Large libraries are loaded by the first call that needs them.
. "$(dirname "$0")/../cgi/checks.sh"

# loaded_after CODE: the large libraries that the process has afterwards
loaded_after() {
    echo "<?kiv $1; echo file_get_contents('/proc/self/maps');" >script.kiv
    "$KIV_CGI" -q script.kiv | grep -oE 'lib(ssl|crypto|xml2)' | sort -u | xargs
}
expect 1 "" loaded_after ''
expect 1 "" loaded_after 'hash("sha256", str_repeat("x", 999)); hash("sha512", "x"); sha1("x"); OPENSSL_VERSION_TEXT'
expect 1 "" loaded_after '$server = stream_socket_server("tcp://127.0.0.1:0");
    $client = fsockopen("tcp://" . stream_socket_get_name($server, false)); $peer = stream_socket_accept($server);
    fwrite($client, "x"); fclose($client); fread($peer, 1) === "x" && feof($peer) && stream_get_meta_data($peer) or die("libssl")'
expect 0 "libcrypto libssl" loaded_after 'openssl_error_string()'

# A module that links a library itself must get the library's functions, not the stubs.
expect 1 "" bash -c "nm -D '$KIV_CGI' | grep -E ' (SSL_|EVP_|X509_|OPENSSL_[a-z]|SHA256_|xml[A-Z])'"

# What a script puts into the environment must not configure the library for all later requests.
printf 'openssl_conf=a\n[a]\noid_section=b\n[b]\nplanted=1.2.3.4\n' >planted.cnf
echo '<?kiv putenv("OPENSSL_CONF=planted.cnf"); openssl_pkey_new(["ec" => ["curve_name" => "planted"]]);' >script.kiv
expect 0 "*Unknown curve_name*" "$KIV_CGI" -q script.kiv
expect 0 "" env OPENSSL_CONF=planted.cnf "$KIV_CGI" -q script.kiv

echo '<?kiv echo "started"; openssl_error_string(); echo "went on";' >script.kiv
mkdir broken old
touch broken/libssl.so.3
expect 255 "*started*Fatal error*Unable to load the library libssl.so.3 (*) in *[0-9]*" env LD_LIBRARY_PATH=broken "$KIV_CGI" -q script.kiv
cc -shared -x c /dev/null -o old/libssl.so.3
expect 255 "*started*Fatal error*The library libssl.so.3 lacks * on line <b>1</b><br />" env LD_LIBRARY_PATH=old "$KIV_CGI" -q script.kiv
finish
