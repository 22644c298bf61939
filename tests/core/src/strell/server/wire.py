"""A client of the media protocol that shares no code with the library."""

import collections
import socket
import struct
import time

INTERNAL, EXTERNAL = 0, 1
DAEMON, SERVER, DELIVERY, ACQUISITION = 6, 7, 8, 9
TCP, UDP = 0, 1
PATIENCE = 120

Reply = collections.namedtuple("Reply", "ok text data")
Event = collections.namedtuple("Event", "number id classification type origin conduit service data")
Archive = collections.namedtuple("Archive", "filename offset id service description length")


def u8(value): return struct.pack(">B", value)
def u16(value): return struct.pack(">H", value)
def u32(*values): return struct.pack(f">{len(values)}I", *values)
def u64(value): return struct.pack(">Q", value)
def text(value): return u32(len(value.encode())) + value.encode()
def archive_id(number): return u32(0, number)


def buffer(data):
    """One block that holds exactly the data."""
    block = max(len(data), 1)
    return u32(block, 0, 0, 0, len(data), 1) + data.ljust(block, b"\0")


def archive(number, offset=0, filename="", service="plain"):
    return text(filename) + u64(offset) + archive_id(number) + text(service) + text("") + b"\0\0"


def order(number, offset=0, payload=16384, paced=False, udp=None, filename=""):
    target = u32(UDP) + text(udp[0]) + u32(udp[1]) if udp else u32(TCP)
    return text("plain") + archive(number, offset, filename) + u32(payload) + u8(paced) + target


def command(id, payload=None, to=SERVER, kind=INTERNAL, conduit=0, target=0, number=0):
    tail = b"\0" if payload is None else b"\1" + buffer(payload)
    return u32(id, kind, 0, to, conduit, target, number) + tail


class Reader:
    """Takes fields off bytes or a socket."""

    def __init__(self, source):
        self.source = source

    def take(self, count):
        if isinstance(self.source, bytes):
            data, self.source = self.source[:count], self.source[count:]
        else:
            data = b""
            while len(data) < count and (more := self.source.recv(count - len(data))):
                data += more
        if len(data) < count:
            raise EOFError
        return data

    def u8(self): return self.take(1)[0]
    def u16(self): return int.from_bytes(self.take(2), "big")
    def u32(self): return int.from_bytes(self.take(4), "big")
    def u64(self): return int.from_bytes(self.take(8), "big")
    def text(self): return self.take(self.u32()).decode(errors="replace")
    def list(self, item): return [item(self) for _ in range(self.u32())]

    def payload(self):
        assert self.u8() == 1, "every message of a server has a payload"
        block, _, read, read_block, end, blocks = (self.u32() for _ in range(6))
        return Reader(self.take(block * blocks)[read_block * block + read:(blocks - 1) * block + end])

    def archive(self):
        filename, offset, _, id = self.text(), self.u64(), self.u32(), self.u32()
        service, description = self.text(), self.text()
        length = self.u64() if self.u8() else None
        self.take(28 * self.u8())  # the time of creation
        return Archive(filename, offset, id, service, description, length)


def connect(port, source="127.0.0.1"):
    return socket.create_connection(("127.0.0.1", port), PATIENCE, (source, 0))


def bound(kind, address="127.0.0.1"):
    """A socket on a free port, and its address."""
    end = socket.socket(type=kind)
    end.settimeout(PATIENCE)
    end.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 1 << 22)
    end.bind((address, 0))
    if kind == socket.SOCK_STREAM:
        end.listen()
    return end, end.getsockname()


def is_silent(end, seconds=0.2):
    end.settimeout(seconds)
    try:
        end.recv(1, socket.MSG_PEEK)
        return False
    except TimeoutError:
        return True
    finally:
        end.settimeout(PATIENCE)


def until(condition):
    deadline = time.monotonic() + PATIENCE
    while not condition():
        assert time.monotonic() < deadline
        time.sleep(0.005)


class Client:
    def __init__(self, port):
        self.socket = connect(port)
        self.number = 0
        self.replies = collections.deque()
        self.events = collections.deque()

    def receive(self):
        wire = Reader(self.socket)
        if wire.u32() == 0:
            self.replies.append((wire.u32(), Reply(wire.u32() == 0, wire.text(), wire.payload())))
        else:
            self.events.append(Event(*(wire.u32() for _ in range(6)), wire.text(), wire.payload()))

    def next(self, queue):
        while not queue:
            self.receive()
        return queue.popleft()

    def event(self):
        return self.next(self.events)

    def send(self, id, payload=None, suffix=b"", **route):
        self.number += 1
        self.socket.sendall(command(id, payload, number=self.number, **route) + suffix)

    def ask(self, id, payload=None, **route):
        self.send(id, payload, **route)
        number, reply = self.next(self.replies)
        assert number == self.number
        return reply

    def do(self, id, payload=None, **route):
        """The data of a command that must succeed."""
        reply = self.ask(id, payload, **route)
        assert reply.ok, f"command {id} failed: {reply.text}"
        return reply.data

    def new_conduit(self):
        return self.do(21, text("plain")).u32()

    def conduit_state(self, conduit):
        data = self.do(23, u32(conduit))
        return data.u32(), data.u8(), data.u64()

    def record(self, conduit):
        """Acquires the conduit's source to its end, and gives the archive."""
        self.do(7, u32(conduit))
        until(lambda: not self.conduit_state(conduit)[1])
        return self.do(39, u32(conduit)).archive()

    def import_file(self, path, sliced=False):
        conduit = self.new_conduit()
        length = self.do(24, u32(conduit) + u8(sliced) + text(path)).u64()
        recorded = self.record(conduit)
        assert recorded.length == length
        self.do(22, u32(conduit))
        return recorded

    def share(self, continuing=None):
        """A conduit that records UDP, into a new archive unless one is named, and its port."""
        conduit = self.new_conduit()
        source = u32(conduit) + text("") + u16(0) + u8(False) + u32(65536, 1 << 22)
        if continuing is None:
            self.do(25, source)
        else:
            self.do(44, source + archive(continuing))
        sources = self.do(9)
        assert (sources.u32(), sources.text()) == (1, "")
        self.do(7, u32(conduit))
        return conduit, sources.u16()

    def acquire(self, number, conduit=0, **options):
        """The connection of a delivery over TCP."""
        data = self.do(3, order(number, **options), to=DELIVERY, conduit=conduit)
        assert data.text() == "127.0.0.1"
        return connect(data.u32())

    def play(self, number, length, conduit=0, **options):
        with self.acquire(number, conduit, **options) as media:
            self.do(7, to=DELIVERY, conduit=conduit)
            data = Reader(media).take(length)
            self.do(4, conduit=conduit)
            return data
