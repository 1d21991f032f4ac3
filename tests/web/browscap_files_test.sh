# Which file of browser capabilities a request gets, and what is said about a bad one.
. "$(dirname "$0")/../fastcgi/nginx.sh"
mkdir www/own www/bad
echo '<?kiv $found = get_browser(null, true); echo $found ? http_build_query(array_slice($found, 2)) : "false";' |
    tee www/page.kiv www/own/page.kiv >www/bad/page.kiv
printf '[curl/*]\nfile=shared\n' >shared.ini
printf '[curl/*]\nfile=own\n' >own.ini
{
    printf '[curl/*]\nParent=CURL/*\nkept=1\n['
    head -c 65536 /dev/zero | tr '\0' x
    printf ']\ndropped=1\n'
} >bad.ini
cat >kiv.ini <<END
html_errors=0
display_errors=1
browscap=$work/shared.ini
[PATH=$work/www/own]
browscap=$work/own.ini
[PATH=$work/www/bad]
browscap=$work/bad.ini
END
start_nginx
start_kiv -c kiv.ini
page() { curl -s --max-time 60 "${@:2}" "$site/$1"; }
expect 0 file=shared page page.kiv
expect 0 file=own page own/page.kiv
expect 0 "*Warning: Invalid browscap ini file: 'Parent' value cannot be same as the section name: curl/\* (in file $work/bad.ini)*\
Warning: Skipping excessively long pattern of length 65536*
kept=1" page bad/page.kiv
expect 0 file=shared page page.kiv
expect 0 false page page.kiv -A other

expect 0 "*Warning: get_browser(): browscap ini directive not set*false" "$KIV_CGI" -qn -d html_errors=0 www/page.kiv
expect 0 "*Cannot open 'missing.ini' for reading*directive not set*false" \
    "$KIV_CGI" -qn -d html_errors=0 -d display_startup_errors=1 -d browscap=missing.ini www/page.kiv
finish
