"""Checks a record of every serial type from a client, then sends the same record back."""

import socket
import struct

PAYLOAD = bytes(i % 251 for i in range(1_000_000))
BLOCK_LENGTH = 4096
FULL_BLOCKS, REST = divmod(len(PAYLOAD), BLOCK_LENGTH)

RECORD = b"".join([
    struct.pack(">?cBhHiIqQqQfd", True, b"q", 200, -2, 0x1234, -70000, 4_000_000_000,
                -2**40, 2**63 + 1, -1, 2**64 - 2, 1.5, -0.1),
    struct.pack(">I3s", 3, b"abc"),
    struct.pack(">7I", 2013, 4, 5, 6, 7, 8, 9),
    struct.pack(">2I3d", 640, 480, 1, 2, 3),
    struct.pack(">6I", BLOCK_LENGTH, 0, 0, 0, REST, FULL_BLOCKS + 1),
    PAYLOAD + bytes(BLOCK_LENGTH - REST),
])

with socket.create_server(("127.0.0.1", 0)) as server:
    print(server.getsockname()[1], flush=True)
    with server.accept()[0] as client:
        assert client.makefile("rb").read(len(RECORD)) == RECORD
        client.sendall(RECORD)
