# Every family of the sodium functions agrees with Python's binding of the library, and refuses forged messages.
here=$(dirname "$(readlink -f "$0")")
. "$here/../cgi/checks.sh"
{ echo "<?kiv require '$here/../shared/check.kiv';"; /usr/bin/python3 "$here/peer.py"; echo 'echo "done";'; } >peer.kiv
differences() { "$KIV_CGI" -q peer.kiv | grep -v ': ok$'; }
expect 0 done differences
