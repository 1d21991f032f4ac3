# The pages that every way behind a web server must show alike, through a socket in the file system and through TCP.
. "$(dirname "$0")/nginx.sh"
. "$tests/cgi/site.sh"
export KIV_FCGI_CHILDREN=2
start_kiv
start_nginx
check_site
stop_nginx
stop_kiv
start_kiv_tcp
start_nginx 127.0.0.1:$kiv_port
check_site
((failures == 0)) || tail -n 20 kiv.log nginx.log
finish
