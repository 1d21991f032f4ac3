"""A name server on 127.0.0.2 that answers as the first word of the name tells it to. Prints its process's number."""
import os
import socket
import struct


def record(kind, data, name=b"\xc0\x0c", length=None):
    return name + struct.pack(">HHIH", kind, 1, 0xFFFFFFFF, len(data) if length is None else length) + data


ADDRESS = record(1, b"\1\2\3\4")
# The counts of answers, authorities and additional records, and the bytes behind the question.
ANSWERS = {
    b"sections": (1, 1, 1, ADDRESS + record(2, b"\2ns\xc0\x0c") + record(16, b"\1x")),
    b"count": (65535, 9, 9, ADDRESS),
    b"long": (2, 0, 0, ADDRESS + record(1, b"\5\6\7\x08", length=5)),
    b"short": (3, 0, 0, ADDRESS + record(1, b"\5") + ADDRESS),
    b"empty": (3, 0, 0, ADDRESS + record(1, b"") + ADDRESS),
    b"loop": (2, 0, 0, record(15, b"\0\1\xc0\x29") + ADDRESS),
    b"text": (2, 0, 0, record(16, b"\1a\xffbc") + ADDRESS),
}
FAILURES = {b"failure": 2, b"format": 1}

server = socket.socket(type=socket.SOCK_DGRAM)
server.bind(("127.0.0.2", 53))
if child := os.fork():
    print(child)
    raise SystemExit
os.close(1)
os.close(2)
while True:
    question, client = server.recvfrom(512)
    word = question[13:13 + question[12]]
    if word == b"rubbish":
        server.sendto(question[:2] + b"\x81\x80" + b"\xff" * 40, client)
    elif word != b"silence":
        *counts, records = ANSWERS.get(word, (0, 0, 0, b""))
        head = question[:2] + struct.pack(">HHHHH", 0x8180 | FAILURES.get(word, 0), 1, *counts)
        server.sendto(head + question[12:] + records, client)
