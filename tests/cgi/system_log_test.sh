# What scripts write to the system log, seen on standard error, where LOG_PERROR sends it as well.
. "$(dirname "$0")/checks.sh"
kiv() { "$KIV_CGI" -q "$@"; }
cat >log.kiv <<'END'
<?kiv
openlog("first", LOG_PERROR, LOG_LOCAL7);
syslog(LOG_DEBUG, "100%s\tof\ntwo lines");
openlog("second", LOG_PERROR, LOG_USER);
syslog(LOG_ERR, "more");
if ($argc > 1) var_dump(closelog());
syslog(LOG_ERR, "as the host");
END
expect 0 $'first: 100%s\\\\x09of\nfirst: two lines\nsecond: more\nbool(true)' kiv log.kiv close
expect 0 $'first: 100%s\tof\ntwo lines\nsecond: more\nsecond: as the host' kiv -d syslog.filter=raw log.kiv

# The log stays open for the process's next requests.
echo '<?kiv static $n; getenv("n") || openlog("kept", LOG_PERROR, LOG_USER) && putenv("n=1"); syslog(LOG_ERR, "x"); var_dump(closelog(), closelog());' >close.kiv
expect 0 $'kept: x\nbool(true)\nbool(true)' kiv close.kiv
finish
