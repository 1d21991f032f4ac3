# A process that has served many requests is no larger than one that has served a few.
. "$(dirname "$0")/nginx.sh"
cp "$tests"/fastcgi/www/* www
count=100000
[[ ${USE_VORN_ALLOC:-} != 0 ]] || count=2000 # the sanitizers are slow, and keep freed blocks for a while
export KIV_FCGI_MAX_REQUESTS=0
start_kiv -d fastcgi.logging=0
start_nginx
memory() { awk '/RssAnon/ { print $2 }' /proc/$kiv/status; }
# ask FROM TO: four clients side by side
ask() {
    local clients=() i
    for i in 0 1 2 3; do
        curl -sf "$site/work.kiv?n=[$(($1 + i))-$2:4]" -o /dev/null &
        clients+=($!)
    done
    for i in "${clients[@]}"; do
        wait "$i" || { echo "FAILED  a client: $?"; failures=$((failures + 1)); }
    done
}
expect 0 "noneitem x387" curl -s "$site/work.kiv?n=1"
ask 1 $((count / 50))
before=$(memory)
ask 1 $count
after=$(memory)
echo "$before KB after $((count / 50)) requests, $after KB after $count more"
[[ ${USE_VORN_ALLOC:-} == 0 ]] || expect 0 "" test $((after - before)) -lt 200
finish
