# The launcher between real accounts, groups, folders and set-user-id bits.
cat >/etc/passwd <<'END'
root:x:0:0::/:/bin/sh
games:x:5:60::/:/bin/sh
www-data:x:33:33::/var/www:/bin/sh
alice:x:1001:1001::/home/alice:/bin/sh
bob:x:1002:1002::/home/bob:/bin/sh
END
printf '%s\n' root:x:0: www-data:x:33: games:x:60: staff:x:2000:alice,bob alice:x:1001: bob:x:1002: >/etc/group

idswitch=/launchers/idswitch
chown root:root $idswitch*
chmod 4755 $idswitch*
log=/var/log/tollan2/idswitch.log
notice="idswitch policy violation: see idswitch log for more details"
stamp='\[[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9] [0-9][0-9]:[0-9][0-9]:[0-9][0-9]\]: '

# program OWNER FILE: makes the file, and its folder when it is new, with the program that shows what it got
program() {
    [ -d "$(dirname "$2")" ] || install -d -o "$1" -g "$1" "$(dirname "$2")"
    echo "$show" >"$2"
    chown "$1:$1" "$2"
    chmod 755 "$2"
}
site=/var/www/alice
program alice $site/show
program alice $site/tools/show
program alice /home/alice/public_html/show

as www-data $idswitch alice alice show >/tmp/out 2>&1
check "no log folder" "$? $(</tmp/out)" "1 idswitch failure: could not open log file
fopen: No such file or directory"
mkdir /var/log/tollan2

# These checks look at what the started program gets.
cd $site
out=$(umask 077 && as www-data env -i HTTP_ANYTHING=1 HTTP_PROXY=evil SSL_ANYTHING=2 TZ=UTC TZX=no PATH=/tmp \
    QUERY_STRING=a=b LD_BIND_NOW=1 HOME=/ /launchers/idswitch alice alice show "one two" three)
check "program's output" "$out" "Uid: 1001 1001 1001 1001 Gid: 1001 1001 1001 1001 Groups: 1001 2000 CapPrm: 0000000000000000
env PATH=/usr/local/bin:/usr/bin:/bin
env HTTP_ANYTHING=1
env SSL_ANYTHING=2
env TZ=UTC
env QUERY_STRING=a=b
argument <show>
argument <one two>
argument <three>
no log open"
check "new log" "$(stat -c '%a %U %G' $log)" "640 root root"
check "call line" "$(<$log)" "${stamp}uid: (alice/alice) gid: (alice/alice) cmd: show"
out=$(as www-data env $(seq -f HTTP_%g=x 300) $idswitch 1001 1001 show)
check "254 variables at most" "$(grep -c '^env HTTP_' <<<"$out") $(grep -c 'HTTP_25[45]=' <<<"$out")" "254 1"

# The caller's settings don't reach the log.
: >$log
before=$(date '+%F %H') && as www-data env TZ=XXX-11 $idswitch alice alice show >/dev/null && after=$(date '+%F %H')
check "time stamp with the caller's TZ" "$(grep -c -e "^\[$before" -e "^\[$after" $log)" 1
printf '#!/bin/sh\ngrep "^Max file size" /proc/$$/limits | tr -s " "\n' | install -o alice -g alice /dev/stdin limits
: >$log
out=$(as www-data prlimit --fsize=10:unlimited $idswitch alice alice limits)
check "soft file-size limit" "$out, $(<$log)" "Max file size 10 unlimited bytes , ${stamp}uid: *cmd: limits"
: >$log
out=$(as www-data prlimit --fsize=10 $idswitch alice alice limits 2>&1)
if prlimit --fsize=10 prlimit --fsize=unlimited true 2>/dev/null; then # in a container not even root may raise it
    check "hard file-size limit" "$out, $(<$log)" "Max file size 10 10 bytes , ${stamp}uid: *cmd: limits"
else
    check "hard file-size limit" "$out, $(<$log)" "idswitch failure: could not write log file: File too large, "
fi
mv $log{,.kept} && ln -s /dev/full $log
check "full disk" "$(as www-data $idswitch alice alice show 2>&1)" \
    "idswitch failure: could not write log file: No space left on device"
mv $log{.kept,}

# accepted NAME FOLDER USER COMMAND
accepted() {
    cd "$2"
    check "$1" "$(as www-data $idswitch "$3" alice "$4" 2>&1 | head -1)" "Uid: 1001 *"
}
ln -s /var/www/alice/tools $site/link
accepted "home of a ~ target" /home/alice/public_html "~alice" show
accepted "program in a folder below" $site alice tools/show
accepted "program behind a link to a folder" $site alice link/show

# These calls must be refused.
# refused STATUS MESSAGE COMMAND ...: the exit status, the notice, and the last line of the log
refused() {
    local status=$1 message=$2
    shift 2
    : >$log
    "$@" >/tmp/out 2>&1
    check "$status $message" "$? $(</tmp/out)" "$status $notice"
    check "$status $message: log" "$(tail -n 1 $log)" "$stamp$message"
}
# call ARGUMENT ...: as the web server does
call() { as www-data $idswitch "$@"; }

cd $site
big=$(((1 << 32) + 1001))
refused 101 "too few arguments" call
refused 101 "too few arguments" call alice alice
refused 101 "too few arguments" as alice $idswitch -V
refused 102 "crit: invalid uid: (4242)" as 4242 $idswitch alice alice show
refused 103 "user mismatch (root instead of www-data)" $idswitch alice alice show
refused 103 "user mismatch (alice instead of www-data)" as alice $idswitch -V alice show
for command in /bin/true ../alice/show tools/../show; do
    refused 104 "invalid command ($command)" call nobody-known alice $command
done
refused 105 "invalid target user name: (carol)" call carol alice show
refused 106 "invalid target group name: (carol)" call alice carol show
refused 106 "invalid target group id: (4242)" call alice 4242 show
refused 106 "invalid target group id: ($big)" call alice $big show
refused 107 "cannot run as forbidden uid (0/show)" call "" alice show
refused 107 "cannot run as forbidden uid (0/show)" call "~0" alice show
refused 107 "cannot run as forbidden uid (5/show)" call games alice show
refused 108 "cannot run as forbidden gid (60/show)" call alice games show
refused 121 "invalid target user id: (4242)" call 4242 alice show
refused 121 "invalid target user id: ($big)" call $big alice show
refused 121 "invalid target user id: (4294967295)" call 4294967295 alice show
refused 104 'invalid command (/x\\x0a\[2024-01-01 00:00:00\]: forged\\x1b\\x7f)' \
    call alice alice $'/x\n[2024-01-01 00:00:00]: forged\e\x7f'
check "a control byte starts no line" "$(wc -l <$log)" 1

refused 112 "cannot get docroot information (/home/bob)" call "~bob" bob show
chmod 711 $site && chown root $site
refused 111 "cannot open current working directory" call alice alice show
chmod 755 $site && chown alice $site
chmod 700 /var/www
refused 113 "cannot get docroot information (/var/www)" call alice alice show
chmod 755 /var/www
program alice /var/www-more/show
program alice /var/www/closed/site/show
for folder in /home/alice/public_html /var/www-more; do
    cd $folder
    refused 114 "command not in docroot ($folder/show)" call alice alice show
done
cd $site
refused 114 "command not in docroot ($site/show)" call "~alice" alice show
cd /var/www/closed/site
chown root .. && chmod 700 ..
refused 115 "cannot stat directory: (/var/www/closed/site)" call alice alice show

cd $site
chmod g+w .
refused 116 "directory is writable by others: ($site)" call alice alice show
chmod g-w .
refused 117 "cannot stat program: (missing)" call alice alice missing
ln -s show alias
refused 117 "cannot stat program: (alias)" call alice alice alias
chmod o+w show
refused 118 "file is writable by others: ($site/show)" call alice alice show
for mode in 4755 2755; do
    chmod $mode show
    refused 119 "file is either setuid or setgid: ($site/show)" call alice alice show
done
chmod 644 show
refused 121 "file has no execute permission: ($site/show)" call alice alice show
chmod 755 show
refused 120 "target uid/gid (1002/1002) mismatch with directory (1001/1001) or program (1001/1001)" call bob bob show
refused 120 "target uid/gid (1001/2000) mismatch with directory (1001/1001) or program (1001/1001)" \
    call alice staff show
chown bob:bob show
refused 120 "target uid/gid (1001/1001) mismatch with directory (1001/1001) or program (1002/1002)" \
    call alice alice show
chown alice:alice show
echo '#!/no/such/shell' >show
refused 255 "(2)No such file or directory: exec failed (show)" call alice alice show

# A command with a folder: the folder that really holds the program counts.
ln -s /var/www-more outside
refused 114 "command not in docroot (/var/www-more/show)" call alice alice outside/show
chmod o+w tools
refused 116 "directory is writable by others: ($site/tools)" call alice alice tools/show
refused 116 "directory is writable by others: ($site/tools)" call alice alice link/show
chmod o-w tools
chown bob:bob tools
refused 120 "target uid/gid (1001/1001) mismatch with directory (1002/1002) or program (1001/1001)" \
    call alice alice tools/show
chown alice:alice tools
program alice /var/www/uploads/tools/show
ln -s ../uploads/tools uploaded
accepted "program behind a link that goes up" $site alice uploaded/show
chown www-data /var/www/uploads # who could exchange the folder after the check
refused 120 "target uid/gid (1001/1001) mismatch with directory (33/0) or program (1001/1001)" \
    call alice alice uploaded/show

# System calls fail here, or only say that they worked.
program alice $site/show
# fault CALL:N[:RESULT] TARGET-USER: the N-th of these calls fails. (The first three fcntl ask for descriptors 0 to 2.)
fault() { as www-data env FAULT="$1" /launchers/idswitch-faults "$2" alice show; }
refused 109 "failed to setgid (1001: show)" fault setresgid:1 alice
refused 109 "failed to setgid (1001: show)" fault initgroups:1 alice
refused 110 "failed to setuid (1001: show)" fault setresgid:1:0 alice
refused 110 "failed to setuid (1001: show)" fault setresuid:1 alice
refused 110 "failed to setuid (1001: show)" fault setresuid:1:0 alice
refused 111 "cannot get current working directory" fault getcwd:1 alice
refused 112 "cannot get docroot information (/home/alice)" fault getcwd:2 "~alice"
refused 122 "error: can't set close-on-exec flag" fault fcntl:4 alice
check "the log ends with a whole line" "$(tail -c 1 $log | od -An -c)" '*\\n'
refused 123 "failed to malloc memory for environment" fault malloc:1 alice
refused 124 "failed to malloc memory for environment" fault strdup:1 alice
refused 125 "failed to alloc memory" fault strdup:2 alice
refused 126 "failed to alloc memory" fault strdup:3 alice
refused 126 "failed to alloc memory" fault strdup:4 alice

mkfifo /tmp/pipe
exec 9<>/tmp/pipe 8>/tmp/pipe 9>&-
: >$log
call alice alice /x 2>&8
check "standard error that nobody reads" "$(<$log)" "${stamp}invalid command (/x)"
exec 8>&-

# A closed standard error doesn't become the log. (As root, for whom the C library doesn't open it first.)
: >$log
$idswitch alice alice show 2>&-
check "closed standard error" "$? $(<$log)" "103 ${stamp}user mismatch (root instead of www-data)"

# These checks are about the settings.
settings=' -D QZ_DOC_ROOT="/var/www"
 -D QZ_GID_MIN=100
 -D QZ_HTTPD_USER="www-data"
 -D QZ_LOG_EXEC="/var/log/tollan2/idswitch.log"
 -D QZ_SAFE_PATH="/usr/local/bin:/usr/bin:/bin"
 -D QZ_UID_MIN=100
 -D QZ_USERDIR_SUFFIX="public_html"'
for user in root www-data; do
    out=$(as $user $idswitch -V 2>&1 >/dev/null)
    check "-V as $user" "$? $out" "0 $settings"
done
