# ftp:// against a real server.
. "$(dirname "$0")/shared/servers.sh"
mkdir files
serve /usr/bin/python3 "$here/shared/ftp_server.py" "$work/files"
client ftp_client ADDRESS="$address" ROOT="$work/files" TZ=Asia/Tokyo
expect 0 last cat files/last
finish
