# A TLS server with a small window. When its client has ended TLS it does so, too, and then says in the clear what it
# has read.
import hashlib
import socket
import ssl
import sys

context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(sys.argv[1], sys.argv[2])
listener = socket.socket()
listener.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 1024)
listener.setsockopt(socket.IPPROTO_TCP, socket.TCP_MAXSEG, 500)
listener.bind(("127.0.0.1", 0))
listener.listen()
print("%s:%d" % listener.getsockname(), flush=True)
client = context.wrap_socket(listener.accept()[0], server_side=True, suppress_ragged_eofs=False)
digest = hashlib.sha1()
while data := client.recv(1000):
    digest.update(data)
client.unwrap().sendall(digest.hexdigest().encode())
