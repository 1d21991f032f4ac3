# Mail, through a program that keeps what it gets, and as a real parser of messages reads it.
. "$(dirname "$0")/../cgi/checks.sh"
cat >sendmail <<'END'
#!/bin/sh
printf '<%s>' "$@" >arguments
cat >message
exit ${STATUS:-0}
END
chmod +x sendmail
# run CODE [OPTION ...]: prints the warnings and the result
run() {
    rm -f message arguments
    echo "<?kiv set_error_handler(function (\$_, \$text) { echo \$text, \"\\n\"; }); var_export($1);" >page.kiv
    "$KIV_CGI" -q -d html_errors=0 -d "sendmail_path=$work/sendmail" "${@:2}" page.kiv
}
sent() { cat message; echo .; }
parsed() {
    python3 -c 'import email, email.policy
message = email.message_from_bytes(open("message", "rb").read(), policy=email.policy.default)
for name, value in message.items(): print(f"{name}={value}")
print(repr(message.get_content()), len(message.defects))'
}

expect 0 true run 'mail("a@x.test,\r\n b@x.test ", "long\r\n\tsubject", "Hello\n\nBcc: no\0header", ["From" => "me@x.test",
    "Received" => ["from a\r\n by b", "from c\n\tby d"], "X-Empty" => ""])'
expect 0 $'To=a@x.test, b@x.test\nSubject=long\tsubject\nFrom=me@x.test\nReceived=from a by b\nReceived=from c\tby d
X-Empty=\n\'Hello\\\\n\\\\nBcc: no header\\\\n\' 0' parsed
expect 0 true run 'mail("a\r\nBcc: b", "s\0\nX: y\n", "", "X-A: 1\0 2\r\n")'
expect 0 $'To: a  Bcc: b\nSubject: s  X: y\nX-A: 1  2\n\n\n.' sent
expect 0 true run 'error_log("broken", 1, "ops\nBcc: b", "X-A: 1")'
expect 0 $'To: ops Bcc: b\nSubject: KIV error_log message\nX-A: 1\n\nbroken\n.' sent

expect 0 "mail(): Found numeric header (5)
mail(): Extra header cannot contain 'To' header
mail(): Extra header cannot contain 'Subject' header
mail(): 'from' header must be at most one header. Array is passed for 'from'
mail(): Extra header element 'N' cannot be other than string or array.
mail(): Header field name (a b) contains invalid chars
mail(): Header field value (A => 1?
Bcc: b) contains invalid chars or format
mail(): Header field value (B => 1
Bcc: b) contains invalid chars or format
mail(): Header field value (C => 1
) contains invalid chars or format
mail(): Header field value (D => 1) contains invalid chars or format
mail(): Multiple header key must be numeric index (k)
mail(): Multiple header values must be string (M)
true" run 'mail("a", "s", "m", [5 => "x", "TO" => "x", "subject" => "x", "From" => ["a"], "N" => 1, "a b" => "x",
    "A" => "1\r\nBcc: b", "B" => "1\nBcc: b", "C" => "1\n", "D" => "1\0", "M" => ["k" => "x", 1, "2", "3"]])'
expect 0 $'To: a\nSubject: s\nM: 2\r\nM: 3\n\nm\n.' sent
for headers in 'A: 1\r\n\r\nB: 2' 'A: 1\n\nB: 2' 'A: 1\r\rB: 2' '\nA: 1' ': 1'; do
    expect 0 $'mail(): Multiple or malformed newlines found in additional_header\nfalse' run "mail('a', 's', 'm', \"$headers\")"
done
expect 0 $'mail(): headers parameter must be string or array\nfalse' run 'mail("a", "s", "m", 1)'

expect 0 true run 'mail("a", "s", "m", [], "-f me; touch \$HOME")'
expect 0 '<-f><me;><touch><$HOME>' cat arguments
expect 0 $'To: a\nSubject: s\n\nm\n.' sent
expect 0 true run 'mail("a", "s", "m", "", "-f me")' -d mail.force_extra_parameters=-oi
expect 0 '<-oi>' cat arguments

STATUS=75 expect 0 true run 'mail("a", "s", "m")'
STATUS=1 expect 0 false run 'mail("a", "s", "m") || error_log("m", 1, "a")'
expect 0 false run 'mail("a", "s", "m")' -d sendmail_path=
expect 0 false run 'mail("a", "s", str_repeat("unread", 1e6))' -d sendmail_path=/bin/true
# A signal cuts a write short.
printf '#!/bin/sh\nhead -c 200000; kill -USR1 $VICTIM; cat\n' >interrupting
expect 0 true run 'pcntl_signal(SIGUSR1, "max", false) && putenv("VICTIM=" . getmypid()) && mail("a", "s", str_repeat("x", 1e6))' \
    -d 'sendmail_path="sh interrupting >message"'
expect 0 "1000019 message" wc -c message

expect 0 true run 'mail("a,\r\n b", "s\r\n t", "m") && mail("c", "s", "m", "A: 1\nB: 2")' -d mail.log=log -d mail.add_x_header=1
expect 0 "\[??-???-???? ??:??:?? UTC] mail() on \[$work/page.kiv:1]: To: a,   b -- Headers:  -- Subject: s   t
\[*] mail() on \[$work/page.kiv:1]: To: c -- Headers: A: 1 B: 2 -- Subject: s" cat log
expect 0 "To: c
Subject: s
X-KIV-Originating-Script: $EUID:page.kiv
A: 1
B: 2

m
." sent
expect 0 $'mail: mail() on *: To: a -- Headers:  -- Subject: 100%s\ntrue' \
    run 'openlog("mail", LOG_PERROR, LOG_MAIL) && mail("a", "100%s", "m")' -d mail.log=syslog

expect 0 "'28 1'" run 'ezmlm_hash("") . " " . (ezmlm_hash("Me@X.test") == ezmlm_hash("me@x.TEST"))'
expect 0 "*Path to sendmail*/usr/sbin/sendmail -t -i*" "$KIV_CGI" -n -i
finish
