# Makes the certificates of the TLS tests in the current folder: NAME.crt, NAME.key, and NAME.pem with both.
set -e
exec 2>/dev/null
key=(ec -pkeyopt ec_paramgen_curve:prime256v1)

# issue NAME ISSUER COMMON_NAME [EXTENSION]: one that is its own issuer signs itself.
issue() {
    local signer=(-CA "$2.crt" -CAkey "$2.key")
    [[ $1 != "$2" ]] || signer=(-key "$1.key")
    openssl req -new -utf8 -config <(printf '[req]\ndistinguished_name=req\nstring_mask=%s' "${mask:-utf8only}") \
        -newkey "${key[@]}" -nodes -keyout "$1.key" -subj "/CN=$3" -out "$1.csr"
    openssl x509 -req -in "$1.csr" "${signer[@]}" -days "${days:-2}" -extfile <(echo "${4:-}") -out "$1.crt"
    cat "$1.crt" "$1.key" >"$1.pem"
}
issue ca ca 'The CA' basicConstraints=CA:true
issue middle ca 'In the middle' basicConstraints=CA:true
issue good ca good 'subjectAltName=DNS:localhost,IP:127.0.0.1,DNS:*.b.c,DNS:ab*ba.d,DNS:a.*.e,DNS:dot.f.'
issue client ca client
issue self self 127.0.0.1
issue deep middle 127.0.0.1
cat middle.crt >>deep.pem
mask=MASK:0x800 issue wide ca 扡湫⹯湥 # in two-byte letters, as the system's default never writes a name
days=0 issue expired ca 127.0.0.1 # over as it begins, since newer programs refuse an end before the beginning
key=(rsa:1024)
issue weak ca 127.0.0.1
openssl pkey -in good.key -aes128 -passout pass:secret -out locked.key
chmod -R a+rX .
