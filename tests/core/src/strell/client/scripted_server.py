"""Plays one script of a media server, and insists on each byte that the client sends.

Prints its port first, and "held" whenever it has a command that it does not answer.
"""

import contextlib
import pathlib
import socket
import sys
import time

sys.dont_write_bytecode = True
sys.path.append(str(pathlib.Path(__file__).parent.parent / "server"))
from wire import (DAEMON, DELIVERY, EXTERNAL, INTERNAL, PATIENCE, SERVER, TCP, UDP, Reader, archive,
                  archive_id, bound, buffer, is_silent, text, u8, u16, u32, u64)

HOME = text("127.0.0.1")
FEED = text("239.1.2.3") + u16(5000) + u8(True)
RECORD = archive(7, 100, "seven")
NOTE = u32(0, 2) + text("anna") + u32(3, 4, 5) + u8(False)
ORDER = text("plain") + RECORD + u32(2000)


def blocks(data):
    """A buffer in blocks of 256 bytes."""
    count = max(1, -(-len(data) // 256))
    return u32(256, 0, 0, 0, len(data) - 256 * (count - 1), count) + data.ljust(256 * count, b"\0")


class Peer:
    def __init__(self, listener):
        self.socket = listener.accept()[0]
        self.socket.settimeout(PATIENCE)
        self.wire = Reader(self.socket)
        self.number = -1

    def read(self, id, to=SERVER, origin=0, kind=INTERNAL, conduit=0, target=0):
        """The next command's payload."""
        *route, number = (self.wire.u32() for _ in range(7))
        assert route == [id, kind, origin, to, conduit, target], f"{route} in place of command {id}"
        assert number > self.number
        self.number = number
        if not self.wire.u8():
            return None
        block, _, _, _, end, count = (self.wire.u32() for _ in range(6))
        assert block == 256
        return self.wire.take(block * count)[:block * (count - 1) + end]

    def reply(self, data=b"", status=0, number=None):
        number = self.number if number is None else number
        self.socket.sendall(u32(0, number, status) + text("") + u8(True) + buffer(data))

    def expect(self, id, payload=None, answer=b"", **route):
        received = self.read(id, **route)
        assert received == payload, f"command {id}: {received} in place of {payload}"
        if answer is not None:
            self.reply(answer)

    def conduit(self, id, payload=None, answer=b"", **route):
        self.expect(id, payload, answer, origin=1, **route)

    def event(self, id, data=b"", kind=INTERNAL, type=1, conduit=0):
        header = u32(1, 1000 + id, id, kind, type, 1, conduit)
        self.socket.sendall(header + text("plain") + u8(True) + buffer(data))

    def hold(self, id, **route):
        self.read(id, **route)
        print("held", flush=True)

    def farewell(self):
        self.expect(2, None, None, to=DAEMON, origin=3)
        assert self.socket.recv(1) == b""


def requests(peer):
    peer.socket.sendall(u32(99))  # an unknown kind of message
    peer.reply(b"to no command", number=12345)
    peer.expect(16, None, u32(2) + text("a") + text("b"))
    peer.expect(9, None, u32(0))
    peer.expect(10, None, u32(2) + RECORD + archive(8))
    peer.expect(28, text("truck") + u8(True), u32(1) + RECORD)
    peer.expect(26, archive_id(7), RECORD)
    peer.expect(39, u32(3), RECORD)
    peer.expect(40, archive_id(7), u32(3))
    peer.expect(27, archive_id(7), u32(1, 1) + u64(500) + NOTE)
    peer.expect(11, text("SELECT ID FROM Archive") + u32(1) + text("ID") + u32(3, 5) + u8(False),
                u32(1) + u8(False) + u8(False) + u8(True) + buffer(u32(7)))
    peer.expect(42, text("site"), u8(True) + text("north"))
    peer.expect(42, text("none"), u8(False))
    peer.farewell()


def administration(peer):
    peer.expect(19, None, u32(1, 4) + text("plain") + u8(False))
    peer.expect(23, u32(4), u32(2) + u8(True) + u64(900))
    peer.expect(21, text("plain"), u32(5))
    peer.expect(24, u32(5) + u8(True) + text("far.ts"), u64(1 << 33))
    peer.expect(25, u32(5) + FEED + u32(1316, 65536))
    peer.expect(44, u32(5) + FEED + u32(1316, 65536) + RECORD)
    peer.expect(7, u32(5))
    peer.expect(8, u32(5))
    peer.expect(22, u32(5))
    peer.expect(38, None, u32(1, 2) + u8(False))
    peer.expect(32, u32(2), u8(True) + RECORD + HOME + u32(6000) + u8(True) + u64(77) + u8(False) +
                u8(True) + u32(1316) + u8(9))
    peer.expect(36, None, u32(3))
    peer.expect(33, u32(3) + RECORD + HOME + u32(6000, 1316) + u8(9))
    peer.expect(43, u32(3) + u8(True))
    peer.expect(34, u32(3))
    peer.expect(35, u32(3))
    peer.expect(37, u32(3))
    peer.expect(20, text("schema.so"))
    peer.expect(31, archive_id(7))
    peer.expect(29, archive_id(7) + text("truck"))
    peer.expect(17, None, u32(1) + text("plain"))
    peer.expect(15, None, text("/disk") + u64(10) + u64(6) + u64(4))
    peer.expect(18, None, u32(1) + HOME + text("here") + u16(80) + u64(0) + u32(1) + RECORD)
    peer.expect(45, u32(0, 1000, 2000) + text("far.ts") + u8(False), text("a"))
    peer.expect(45, u32(1, 1000, 2000) + FEED, text("b"))
    peer.farewell()


def fetch(payload, before):
    """Takes the file that a client offers, after a stranger has been turned away."""
    assert payload.startswith(before + HOME) and payload[len(before + HOME) + 2:] == u32(3000)
    address = ("127.0.0.1", Reader(payload[len(before + HOME):]).u16())
    assert socket.create_connection(address, PATIENCE, ("127.0.0.2", 0)).recv(1) == b""
    return socket.create_connection(address, PATIENCE)


def upload(peer):
    sample = fetch(peer.read(45), u32(2, 1000, 2000))
    peer.reply(text(Reader(sample).take(5).decode()))
    peer.expect(21, text("plain"), u32(5))
    media = fetch(peer.read(46), u32(5))
    peer.reply()
    peer.expect(7, u32(5))
    assert Reader(media).take(11) == b"local bytes"
    peer.expect(16, None, u32(0))
    peer.farewell()


def playback(peer):
    listener, (_, port) = bound(socket.SOCK_STREAM)
    peer.conduit(3, ORDER + u8(False) + u32(TCP), text("127.0.0.2") + u32(port), to=DELIVERY)
    media = listener.accept()[0]
    peer.conduit(13, u8(2), to=DELIVERY)
    peer.conduit(7, to=DELIVERY)
    peer.conduit(30, text("plain"), None)
    peer.event(8)  # about the server's conduit 0
    peer.event(9, type=0)  # and one that poses as the client's own
    peer.reply(u8(True))
    media.sendall(b"forward")

    about = text("plain") + u8(False) + archive_id(7)
    peer.conduit(14, about + u8(0) + NOTE + u64(107) + text("extra"), u32(42))
    peer.conduit(14, about + u8(1) + u32(42, 3, 4) + u64(200))
    peer.conduit(14, about + u8(2) + u32(42) + NOTE[4:] + u64(107))
    peer.conduit(14, about + u8(3) + u32(42) + u64(300))

    peer.conduit(8, to=DELIVERY)
    peer.conduit(6, u32(1) + u8(True) + u64(107), to=DELIVERY)
    assert media.recv(1) == b"\1"
    peer.conduit(7, to=DELIVERY)
    media.sendall(text("ward") + text("for"))
    peer.event(2)
    peer.conduit(4)
    peer.farewell()


def datagrams(peer):
    before = ORDER + u8(True) + u32(UDP) + HOME
    order = peer.read(3, to=DELIVERY, origin=1)
    assert order[:-4] == before
    target = ("127.0.0.1", Reader(order[-4:]).u32())
    peer.reply()
    peer.conduit(7, to=DELIVERY)
    bound(socket.SOCK_DGRAM, "127.0.0.2")[0].sendto(b"stranger", target)
    for value in range(1, 7):
        bound(socket.SOCK_DGRAM)[0].sendto(bytes([value]), target)
    peer.conduit(12, u32(DELIVERY) + blocks(u32(2, 3, 4, 5, 6)), u64(9000))
    peer.event(6)
    peer.conduit(8, to=DELIVERY)
    peer.conduit(4)

    peer.conduit(14, text("plain") + u8(True) + u32(3) + u8(3) + u32(0) + u8(False), None)
    peer.event(5, u32(2))
    peer.reply()
    peer.conduit(14, text("plain") + u8(True) + u32(3) + u8(3) + u32(0) + u8(True) + u64(50))
    peer.event(5, u32(3))
    peer.farewell()


def failed_handler(peer):
    listener, (_, port) = bound(socket.SOCK_STREAM)
    peer.conduit(3, ORDER + u8(False) + u32(TCP), HOME + u32(port), to=DELIVERY)
    peer.conduit(7, to=DELIVERY)
    peer.conduit(8, to=DELIVERY)
    peer.farewell()


def refusal(peer):
    listener, (_, port) = bound(socket.SOCK_STREAM)
    peer.conduit(3, ORDER + u8(False) + u32(TCP), HOME + u32(port), to=DELIVERY)
    peer.read(3, to=DELIVERY, origin=1)
    peer.reply(status=1)
    peer.conduit(4)
    peer.farewell()


def excess(peer):
    """Both messages are sound but for their size."""
    peer.expect(16, None, u32(1_000_001) + text("") * 1_000_001)
    with contextlib.suppress(ConnectionError):
        peer.event(100, bytes(17 << 20), kind=EXTERNAL)
        peer.socket.recv(1)


def events(peer):
    peer.event(4)  # lacks its payload
    peer.event(10)
    peer.event(7, u64(512))
    peer.event(4, u32(3) + text("a"))
    peer.event(1, b"own", kind=EXTERNAL)
    peer.event(1)
    peer.farewell()


def controls(peer):
    route = dict(origin=1, kind=EXTERNAL)
    peer.expect(11, b"service", None, to=4, **route)
    assert peer.wire.text() == "plain"
    peer.reply(b"done")
    peer.expect(12, b"handler", None, to=3, target=6, **route)
    peer.reply(status=2)
    late = []
    for id, conduit in ((13, 0), (14, 0), (15, 1)):
        peer.hold(id, to=5, conduit=conduit, **route)
        late.append(peer.number)
    peer.read(16)
    for number in late + [peer.number]:
        peer.reply(u32(0), number=number)
    peer.farewell()


def stall(peer):
    """Begins a reply, and never ends it."""
    peer.hold(3, to=DELIVERY, origin=1)
    peer.socket.sendall(u32(0, peer.number, 0, 1000))
    peer.farewell()


def stall_behind_an_event(peer):
    peer.read(3, to=DELIVERY, origin=1)
    peer.event(5, u32(2))
    print("held", flush=True)
    peer.farewell()


def half_a_block(peer):
    listener, (_, port) = bound(socket.SOCK_STREAM)
    peer.conduit(3, ORDER + u8(False) + u32(TCP), HOME + u32(port), to=DELIVERY)
    media = listener.accept()[0]
    peer.conduit(6, u32(1) + u8(True) + u64(100), to=DELIVERY)
    peer.conduit(7, to=DELIVERY)
    peer.conduit(8, None, None, to=DELIVERY)
    media.sendall(u32(5) + b"wh")
    time.sleep(0.1)
    peer.reply()
    peer.conduit(7, None, None, to=DELIVERY)
    media.sendall(b"ole")
    peer.reply()
    peer.event(2)
    peer.farewell()


def late_bytes(peer):
    listener, (_, port) = bound(socket.SOCK_STREAM)
    peer.conduit(3, ORDER + u8(False) + u32(TCP), HOME + u32(port), to=DELIVERY)
    media = listener.accept()[0]
    peer.conduit(7, to=DELIVERY)
    media.sendall(b"seen")
    peer.conduit(8, None, None, to=DELIVERY)
    media.sendall(b"late")
    time.sleep(0.1)
    peer.reply()
    peer.conduit(7, to=DELIVERY)
    peer.event(2)
    peer.farewell()


def late_media(peer):
    """As over a slow link, what is said of the media comes before it."""
    listener, (_, port) = bound(socket.SOCK_STREAM)
    peer.conduit(3, ORDER + u8(False) + u32(TCP), HOME + u32(port), to=DELIVERY)
    media = listener.accept()[0]
    peer.conduit(7, to=DELIVERY)
    peer.event(2, u64(7))
    for part in (b"for", b"ward"):
        time.sleep(0.4)
        media.sendall(part)

    peer.conduit(6, u32(1) + u8(True) + u64(107), u64(12), to=DELIVERY)
    time.sleep(0.3)
    media.sendall(b"stale")
    assert media.recv(1) == b"\1"
    peer.conduit(7, to=DELIVERY)
    peer.event(2, u64(27))
    media.sendall(text("ward") + u32(3)[:2])
    time.sleep(1.2)
    media.sendall(u32(3)[2:] + b"for")

    peer.conduit(7, to=DELIVERY)
    peer.event(2, u64(99))
    media.close()
    peer.conduit(8, to=DELIVERY)
    peer.farewell()


def lost_datagrams(peer):
    target = ("127.0.0.1", Reader(peer.read(3, to=DELIVERY, origin=1)[-4:]).u32())
    peer.reply()
    peer.conduit(7, to=DELIVERY)
    bound(socket.SOCK_DGRAM)[0].sendto(b"seen", target)
    peer.event(2, u64(10))
    peer.farewell()


def vanish(peer):
    peer.hold(10)
    peer.hold(13, to=5, origin=1, kind=EXTERNAL)
    peer.socket.close()


def keep_alive(peer):
    peer.expect(47)
    assert is_silent(peer.socket, 0.5)
    peer.expect(47, None, None)
    peer.farewell()


def ignore(peer):
    peer.read(1, kind=EXTERNAL, to=5)
    peer.read(47)
    peer.farewell()


door, (_, door_port) = bound(socket.SOCK_STREAM)
print(door_port, flush=True)
for script in sys.argv[1:]:
    globals()[script](Peer(door))
