# Repeats the handshake with the server at HOST:PORT up to six times, and prints how often that succeeded.
import socket
import sys

from OpenSSL import SSL

host, port = sys.argv[1].split(":")
connection = SSL.Connection(SSL.Context(SSL.TLS_METHOD), socket.create_connection((host, port)))
connection.set_connect_state()
connection.do_handshake()
count = 0
try:
    while count < 6:
        connection.renegotiate()
        connection.do_handshake()
        count += 1
except SSL.Error:
    pass
print(count)
