"""A JPIP server (ISO/IEC 15444-9) for the files of a folder: jpip_server.py FOLDER

It prints its port, and appends every request to FOLDER/requests and the name of every data-bin
that it sends to FOLDER/sent. A request's header steers it:

    X-Framing: chunked | close | 1.0   how the response travels
    X-Fault: NAME [COUNT]              spoils the first COUNT POSTs, or all
    X-Lose: NAME N [ANYTHING]          spoils the Nth answer under this value, once it counts as sent
    X-Budget: BYTES                    ends the channel's responses for good after so many
    X-Damage: SEED                     overwrites a few bytes of some data-bins
"""
import functools
import itertools
import random
import socket
import socketserver
import struct
import sys
import threading
import time
from collections import Counter, deque
from http.server import BaseHTTPRequestHandler
from pathlib import Path

sys.dont_write_bytecode = True
from databins import MAIN_HEADER, METADATA, PRECINCT, TILE_HEADER, Target

WINDOW_DONE, BYTE_LIMIT = 2, 4
LETTERS = {PRECINCT: "P", TILE_HEADER: "H", METADATA: "M"}
channels = {}
losses = Counter()
channel_numbers = itertools.count(1)


@functools.cache
def load(name):
    return Target(Path(sys.argv[1], name).read_bytes())


def log(name, text):
    with open(Path(sys.argv[1], name), "a", newline="") as file:
        file.write(text)


def bin_name(key):
    return "Hm" if key[0] == MAIN_HEADER else LETTERS[key[0]] + str(key[1])


def vbas(value):
    groups = [value & 0x7F]
    while value := value >> 7:
        groups.append(value & 0x7F | 0x80)
    return bytes(reversed(groups))


def message(key, previous_class, offset, body, last):
    """A.2. The class is left out where it repeats."""
    kind, number = key
    more = max(0, (number.bit_length() + 2) // 7)
    first = (more > 0) << 7 | (1 if kind == previous_class else 2) << 5 | last << 4
    rest = vbas(number & (1 << 7 * more) - 1).rjust(more, b"\x80") if more else b""
    return (bytes([first | number >> 7 * more]) + rest
            + (b"" if kind == previous_class else vbas(kind)) + vbas(offset) + vbas(len(body)) + body)


def pair(text):
    return tuple(int(part) for part in text.split(",")[:2])


class Channel:
    def __init__(self, target, transport):
        self.target, self.transport = target, transport
        self.id = f"C{next(channel_numbers)}"
        self.complete, self.offsets = set(), {}
        self.request, self.queue, self.fields = None, deque(), {}
        self.sent = 0
        self.auxiliary, self.joined = None, threading.Event()

    def plan(self, query):
        self.complete.update(query.get("model", "").split(","))
        request = [query.get(name) for name in ("fsiz", "roff", "rsiz", "metareq")]
        if request == self.request:
            return
        self.request, self.fields = request, {}
        self.queue = deque(key for key in self.target.bins if key[0] == METADATA and any(request))
        if "fsiz" not in query:
            return
        self.queue.append((MAIN_HEADER, 0))
        frame = pair(query["fsiz"])
        if 0 in frame:
            return
        area = lambda size: size[0] * size[1]
        reduction = min(range(self.target.levels + 1),
                        key=lambda r: abs(area(self.target.size(r)) - area(frame)))
        full = self.target.size(reduction)
        offset, size = ([v * a // b for v, a, b in zip(pair(query[name]), full, frame)]
                        for name in ("roff", "rsiz"))
        if full != frame:
            self.fields = {f"JPIP-{name}": "%d,%d" % tuple(value)
                           for name, value in (("fsiz", full), ("roff", offset), ("rsiz", size))}
        self.queue += self.target.bins_for(reduction, offset, size)

    def respond(self, limit, budget, damage):
        body, previous_class, names = b"", PRECINCT, []
        while self.queue and len(body) < limit and self.sent < budget:
            key = self.queue[0]
            if bin_name(key) in self.complete:
                self.queue.popleft()
                continue
            data, start = self.target.bins[key], self.offsets.get(key, 0)
            piece = bytearray(data[start:start + min(limit - len(body), budget - self.sent)])
            while damage and piece and damage.random() < 0.2:
                piece[damage.randrange(min(len(piece), damage.choice((8, 200))))] = damage.randrange(256)
            self.offsets[key] = start + len(piece)
            self.sent += len(piece)
            last = self.offsets[key] == len(data)
            if last:
                self.complete.add(bin_name(key))
            body += message(key, previous_class, start, piece, last)
            previous_class = key[0]
            names.append(bin_name(key) + "\n")
        log("sent", "".join(names))
        return body + bytes([0, BYTE_LIMIT if self.queue and self.sent < budget else WINDOW_DONE, 0])


class Handler(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True

    def log_message(self, *_):
        pass

    def do_GET(self):
        self.answer(self.path.partition("?")[2], "")

    def do_POST(self):
        body = self.rfile.read(int(self.headers["Content-Length"])).decode()
        self.answer(body, body)

    def answer(self, fields, posted):
        head = "".join(f"{name}: {value}\r\n" for name, value in self.headers.items())
        log("requests", f"{self.requestline}\r\n{head}\r\n{posted}")
        query = dict(field.split("=", 1) for field in fields.split("&"))
        headers = {}
        if "cnew" in query:
            channel = Channel(load(self.path[1:].partition("?")[0]), query["cnew"])
            channels[channel.id] = channel
            headers = {"JPIP-tid": "T1", "JPIP-cnew": f"cid={channel.id},path=jpip,transport="
                       f"{channel.transport},auxport={self.server.auxiliary_port}"}
        elif not (channel := channels.get(query.get("cid") or query.get("cclose"))):
            return self.send_error(503)
        if posted and self.misbehave(channel, query):
            return
        channel.plan(query)
        seed = self.headers["X-Damage"]
        body = channel.respond(int(query["len"]), int(self.headers.get("X-Budget", 1 << 60)),
                               seed and random.Random(f"{seed} {channel.sent}"))
        if not self.lose(channel, body):
            self.deliver(channel, headers | channel.fields, body)

    def lose(self, channel, body):
        value = self.headers.get("X-Lose", "")
        losses[value] += 1
        fault, number = (value.split() + ["", "0"])[:2]
        if losses[value] != int(number):
            return False
        page = b"<html><body>Gateway time-out</body></html>"
        if fault == "late":
            self.rfile.read()
        elif fault == "cut":
            self.wfile.write(b"HTTP/1.1 200 OK\r\nContent-Length: %d\r\n\r\n" % len(body))
            self.wfile.write(body[:len(body) // 2])
            if channel.auxiliary:
                channel.auxiliary.shutdown(socket.SHUT_RDWR)
        elif fault in ("200", "504"):
            self.wfile.write(b"HTTP/1.1 %s X\r\nContent-Length: %d\r\n\r\n%s"
                             % (fault.encode(), len(page), page))
        self.close_connection = fault in ("late", "cut", "close", "hangup")
        if fault != "hangup":
            return True
        # The end of the connection travels with the end of the answer.
        self.connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_CORK, 1)
        return False

    def deliver(self, channel, headers, body):
        framing = self.headers["X-Framing"]
        if channel.transport == "http":
            if framing == "chunked":
                headers["Transfer-Encoding"] = "Chunked"
                pieces = [body[at:at + 777] for at in range(0, len(body), 777)] + [b""]
                body = b"".join(b"%x;a=b\r\n%s\r\n" % (len(piece), piece) for piece in pieces)
            else:
                headers["Content-Length"] = len(body)
        if framing == "close":
            headers["Connection"] = "close"
        if framing == "1.0":
            self.protocol_version, self.close_connection = "HTTP/1.0", True
        self.send_response(200)
        for name, value in headers.items():
            self.send_header(name, value)
        self.end_headers()
        if channel.transport == "http":
            self.wfile.write(body)
        if self.close_connection:
            self.connection.shutdown(socket.SHUT_WR)
        if channel.transport != "http":
            self.send_chunks(channel, body)

    def send_chunks(self, channel, body):
        """Annex G. A new main connection comes with a new auxiliary one."""
        if not hasattr(self, "auxiliary"):
            channel.joined.wait()
            channel.joined.clear()
            self.auxiliary = channel.auxiliary
        pieces = [b""] + [body[at:at + 5000] for at in range(0, len(body), 5000)]
        for number, piece in enumerate(pieces):
            header = struct.pack(">HHI", len(piece) + 8, 0, number)
            self.auxiliary.sendall(header + piece)
            if self.auxiliary.recv(8, socket.MSG_WAITALL) != header:
                raise ConnectionError("no acknowledgement")

    def misbehave(self, channel, query):
        fault, _, count = self.headers.get("X-Fault", "").partition(" ")
        if not fault or count and self.server.faults >= int(count):
            return False
        self.server.faults += 1
        if fault == "stall":
            self.rfile.read()
        elif fault == "trickle":
            self.wfile.write(b"HTTP/1.1 200 OK\r\nContent-Length: 9999999\r\n\r\n")
            while self.wfile.write(b"\0"):
                time.sleep(0.01)
        elif fault == "error":
            self.wfile.write(b"HTTP/1.1 500 Oops\r\nContent-Length: 9000\r\n\r\n" + b"HTTP 400\n" * 1000)
        elif fault == "garbage":
            self.deliver(channel, {}, b"\x40\x03\x00\x00")
        elif fault == "endless":
            self.deliver(channel, {}, message((PRECINCT, 1), PRECINCT, 1 << 31, b"x", False) + b"\0\4\0")
        elif fault == "forget":
            del channels[channel.id]
        self.close_connection = fault in ("stall", "close", "forget")
        return True


def accept_auxiliaries(listener):
    while True:
        connection, _ = listener.accept()
        connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        channel = channels[connection.recv(100).decode().removesuffix("\r\n\r\n")]
        channel.auxiliary = connection
        channel.joined.set()


def main():
    listener = socket.create_server(("127.0.0.1", 0))
    threading.Thread(target=accept_auxiliaries, args=[listener], daemon=True).start()
    server = socketserver.ThreadingTCPServer(("127.0.0.1", 0), Handler)
    server.daemon_threads = True
    server.auxiliary_port, server.faults = listener.getsockname()[1], 0
    print(server.server_address[1], flush=True)
    server.serve_forever()


if __name__ == "__main__":
    main()
