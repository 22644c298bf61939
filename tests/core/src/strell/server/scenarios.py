"""Usage: scenarios.py NAME PORT FOLDER [ARGUMENT...]. Runs one scenario against a test server."""

import os
import random
import signal
import subprocess
import sys

sys.dont_write_bytecode = True
from wire import *

name, port, folder, *arguments = sys.argv[1:]
port = int(port)
client = Client(port)
MEDIA = b"plain" + random.Random(1).randbytes(599_995)


def write(name, data=MEDIA):
    with open(f"{folder}/{name}", "wb") as file:
        file.write(data)
    return file.name


def imported(data=MEDIA):
    return client.import_file(write("imports/media", data))


def keep_alive():
    client.socket.sendall(bytes.fromhex("0000002f 00000000 00000000 00000007" + "00" * 8 + "0000000500"))
    expected = u32(0, 5, 0, 0) + b"\1" + u32(256, 0, 0, 0, 0, 1) + bytes(256)
    assert len(expected) == 297 and Reader(client.socket).take(297) == expected
    client.socket.sendall(command(47, number=5) * 50 + command(2, to=DAEMON))
    assert Reader(client.socket).take(50 * 297) == 50 * expected, "what came before a farewell is answered"
    assert client.socket.recv(1) == b"", "a farewell gets no reply"


def play_back():
    recorded = imported()
    assert client.do(10).list(Reader.archive) == [recorded]
    media = client.acquire(recorded.id, conduit=3)
    client.do(7, to=DELIVERY, conduit=3)
    assert Reader(media).take(len(MEDIA)) == MEDIA
    end = client.event()
    assert (end.id, end.classification, end.type, end.origin, end.conduit) == (2, 0, 1, 4, 3)
    assert is_silent(media)

    assert client.ask(31, archive_id(recorded.id)).text == "The ArchiveManager failed to remove the archive."
    client.do(4, conduit=3)
    assert media.recv(1) == b"" and not client.ask(4, conduit=3).ok
    assert client.play(recorded.id, 1000, offset=250_000) == MEDIA[250_000:251_000]
    client.do(31, archive_id(recorded.id))
    assert client.do(10).u32() == 0 and not os.listdir(f"{folder}/archives")


def rate_cap():
    """The server is capped at 400,000 bytes a second; a busy machine can only make it slower."""
    media = client.acquire(imported().id, paced=True)
    client.do(13, u8(4), to=DELIVERY)
    notice = client.event()
    assert (notice.id, notice.classification, notice.origin) == (104, 1, 7)
    start = time.monotonic()
    client.do(7, to=DELIVERY)
    for part in range(1, 7):
        assert Reader(media).take(100_000) == MEDIA[(part - 1) * 100_000:part * 100_000]
        assert time.monotonic() - start >= part * 0.25


def seek_and_reverse():
    media = client.acquire(imported().id, payload=50_000)
    client.do(6, u32(1) + u8(True) + u64(450_001), to=DELIVERY)
    client.do(7, to=DELIVERY)
    assert is_silent(media), "nothing comes before the acknowledgement"
    media.sendall(b"\1")
    backwards, wire = b"", Reader(media)
    while len(backwards) < 450_001:
        backwards = wire.take(wire.u32()) + backwards
    assert backwards == MEDIA[:450_001] and client.event().id == 2

    assert not client.ask(6, u32(0) + u8(True) + u64(1 << 40), to=DELIVERY).ok
    for turn, expected in [(u8(False), MEDIA), (u8(True) + u64(599_000), MEDIA[599_000:])]:
        client.do(6, u32(0) + turn, to=DELIVERY)
        media.sendall(b"\1")
        client.do(7, to=DELIVERY)
        assert wire.take(len(expected)) == expected and client.event().id == 2


def datagrams():
    receiver, address = bound(socket.SOCK_DGRAM)
    client.do(3, order(imported(MEDIA[:40_500]).id, payload=1000, udp=address), to=DELIVERY)
    client.do(7, to=DELIVERY)
    received = [receiver.recv(2000) for _ in range(41)]
    assert received == [MEDIA[at:min(at + 1000, 40_500)] for at in range(0, 40_500, 1000)]
    sums = u32(*(sum(datagram) for datagram in received[8:13]))
    assert client.do(12, u32(8) + buffer(sums)).u64() == 13_000, "the end of the last that matches"


def frame_hashes(data):
    decoded = subprocess.run("ffmpeg -v error -xerror -f mpegts -i - -f framemd5 -".split(),
                             input=data, capture_output=True, check=True).stdout
    return [line.split()[-1] for line in decoded.splitlines() if not line.startswith(b"#")]


def looping_channel():
    clip = open(arguments[0], "rb").read()
    receiver, (host, target) = bound(socket.SOCK_DGRAM)
    channel = u32(client.do(36).u32())
    client.do(33, channel + archive(imported(clip).id) + text(host) + u32(target, 1316) + u8(7))
    client.do(43, channel + u8(True))
    client.do(34, channel)
    stream = b""
    while len(stream) < 2 * len(clip):
        stream += receiver.recv(2000)
    assert stream == 2 * clip and frame_hashes(stream[len(clip):]) == frame_hashes(clip)

    client.do(43, channel + u8(False))
    ended = b"\1\0" + u32(1316) + u8(7)
    until(lambda: client.do(32, channel).source.endswith(ended))
    client.do(37, channel)
    assert client.do(38).u32() == 0


def live_recording():
    conduit, target = client.share()
    added = client.event()
    assert (added.id, added.data.u32(), added.data.text()) == (4, conduit, "plain")
    remux = f"ffmpeg -v error -i {arguments[0]} -c copy -f mpegts "
    sent = subprocess.check_output((remux + "-").split())
    sender = subprocess.Popen((remux.replace("-i", "-re -i", 1) + f"udp://127.0.0.1:{target}?pkt_size=1316").split())
    until(lambda: client.conduit_state(conduit)[2] > 0)
    early = client.do(39, u32(conduit)).archive()
    watched = Client(port).play(early.id, early.length)
    assert sender.wait() == 0
    until(lambda: client.conduit_state(conduit)[2] == len(sent))
    client.do(8, u32(conduit))
    assert client.play(early.id, len(sent)) == sent and sent.startswith(watched)
    client.do(22, u32(conduit))
    while client.event().id != 5:
        pass


def continued_recording():
    recorded = imported(MEDIA[:1000])
    assert not client.ask(40, archive_id(recorded.id)).ok
    conduit, target = client.share(continuing=recorded.id)
    assert client.do(40, archive_id(recorded.id)).u32() == conduit
    bound(socket.SOCK_DGRAM)[0].sendto(MEDIA[1000:3000], ("127.0.0.1", target))
    until(lambda: client.conduit_state(conduit) == (1, True, 3000))
    assert client.do(26, archive_id(recorded.id)).archive() == recorded._replace(length=3000)
    assert client.play(recorded.id, 3000) == MEDIA[:3000]

    listener, (host, target) = bound(socket.SOCK_STREAM)
    listener.close()
    assert not client.ask(46, u32(conduit) + text(host) + u16(target) + u32(0)).ok
    assert client.conduit_state(conduit) == (0, False, 0), "a failed change leaves no source"


def held_port():
    conduit, target = client.share()
    other = Client(port)
    rival = other.new_conduit()
    for feed in [text("") + u16(target) + u8(False), text("127.0.0.1") + u16(target) + u8(True)]:
        other.send(45, u32(1, 5, 20_000) + feed)
        before = client.conduit_state(conduit)[2]
        time.sleep(0.1)
        bound(socket.SOCK_DGRAM)[0].sendto(b"plain", ("127.0.0.1", target))
        assert not other.next(other.replies)[1].ok
        until(lambda: client.conduit_state(conduit)[2] == before + 5)
        assert other.ask(25, u32(rival) + feed + u32(2000, 0)).text == "The port is in use by another conduit."
    again = text("") + u16(target) + u8(False) + u32(2000, 0)
    client.do(25, u32(conduit) + again)
    client.do(22, u32(conduit))
    other.do(25, u32(rival) + text("127.0.0.1") + u16(target) + u8(True) + u32(2000, 0))
    assert "in use" in client.ask(25, u32(client.new_conduit()) + again).text, "it is no group"


def many_deliveries():
    number = imported().id
    for conduit in range(300):
        assert client.ask(3, order(999), to=DELIVERY, conduit=conduit).text == "Failed to open media source."
    large = [client.acquire(number, conduit, payload=16 << 20) for conduit in range(3)]
    assert "too large" in client.ask(3, order(number), to=DELIVERY, conduit=3).text
    for conduit in range(len(large)):
        client.do(4, conduit=conduit)
    _, address = bound(socket.SOCK_DGRAM)
    texts = [client.ask(3, order(number, udp=address), to=DELIVERY, conduit=at).text for at in range(257)]
    assert texts == [""] * 256 + ["The client has too many deliveries."]


def abandoned_sample():
    """Each sample would take 20 s, and all of them longer than this client's patience."""
    leaver = Client(port)
    leaver.do(47)
    for _ in range(3):
        leaver.send(45, u32(1, 1000, 20_000) + text("") + u16(0) + u8(False))
    leaver.send(2, to=DAEMON)
    leaver.socket.close()
    until(lambda: client.do(18).u32() == 1)


def other_imports():
    listener, (host, target) = bound(socket.SOCK_STREAM)
    conduit = client.new_conduit()
    client.do(46, u32(conduit) + text(host) + u16(target) + u32(0))
    with listener.accept()[0] as sender:
        sender.sendall(MEDIA[:30_000])
    assert client.play(client.record(conduit).id, 30_000) == MEDIA[:30_000]

    write("imports/a", MEDIA[:70]), write("imports/b", MEDIA[70:99])
    master = write("imports/all.xml", b"<Slice>a</Slice>\n<Slice>b</Slice>\n")
    assert client.play(client.import_file(master, sliced=True).id, 99) == MEDIA[:99]
    assert client.do(45, u32(0, 100, 1000) + text(master) + u8(True)).text() == "plain"


def query(sql, types=(), maximum=0, with_archive=False, name="column"):
    columns = b"".join(text(name) + u32(type) for type in types)
    return text(sql) + u32(len(types)) + columns + u32(maximum) + u8(with_archive)


def annotations_and_queries():
    recorded = imported()
    client.do(29, archive_id(recorded.id) + text("it's a harbour"))
    assert [client.do(28, text("harb") + u8(exact)).u32() for exact in (False, True)] == [1, 0]
    assert client.do(30, text("plain")).u8() == 1
    for offset, note in [(900, "boat'; --"), (300, "crane"), (600, "boathouse")]:
        annotation = u32(0, 2) + text("me") + u32(1, 2, 0) + b"\1" + buffer(text(note))
        client.do(14, text("plain") + u8(False) + archive_id(recorded.id) + u8(0) + annotation + u64(offset))
    actions = client.do(27, archive_id(recorded.id))
    assert (actions.u32(), actions.u32(), actions.u64()) == (3, 0, 300)

    def row(data):
        offset = data.archive().offset if data.u8() else None
        if data.u8():
            data.list(lambda column: (column.text(), column.u32(), column.u32()))
        return offset, data.payload().text()

    notes = ("SELECT ARCHIVE_ID, OFFSET, ANNOTATION_TEXT FROM AnnotationText, Archive WHERE "
             "((ARCHIVE_ID=Archive.ID) AND {}) ORDER BY ARCHIVE_ID, OFFSET ASC")
    for condition, maximum, expected in [
        ("(ANNOTATION_TEXT LIKE '%boat%')", 0, [(600, "boathouse"), (900, "boat'; --")]),
        ("(ANNOTATION_TEXT='boat''; --')", 0, [(900, "boat'; --")]),
        ("((OFFSET<-1) OR (OFFSET>=600))", 1, [(600, "boathouse")]),
        ("(DATE_TIME_CREATED>{ts '2001-02-03 04:05:06'})", 1, [(300, "crane")]),
        ("(DATE_TIME_CREATED>'2001-02-03T04:05:06')", 1, [(300, "crane")]),
        ("(DATE_TIME_CREATED<{ts '2001-02-03 04:05:06'})", 0, []),
    ]:
        assert client.do(11, query(notes.format(condition), [6], maximum, True)).list(row) == expected
    described = "SELECT DISTINCT DESCRIPTION FROM archive GROUP BY DESCRIPTION"
    assert client.do(11, query(described, [6])).list(row) == [(None, "it's a harbour")]
    assert client.ask(11, query(described)).text == "Query: Incorrect number of columns in result."
    call = "SELECT Archive.pg_column_size FROM Archive"
    assert client.ask(11, query(call, [3])).text == "Query: Statement failed - " + call


def one_result():
    rows = client.do(11, query("SELECT ARCHIVE_ID, OFFSET FROM AnnotationText", with_archive=True))
    assert (rows.u32(), rows.u8(), rows.text(), rows.u64(), rows.u32()) == (1, 1, arguments[0], 77, 1)


def excessive_queries():
    """The four annotation tables have 2,000 rows each."""
    pairs = "SELECT AnnotationSymbol.ID FROM AnnotationSymbol, AnnotationText"
    assert client.do(11, query(pairs, [3], 100)).u32() == 100
    assert client.do(11, query(pairs + " WHERE (AnnotationSymbol.ACTION_NUMBER<=150)", [3])).u32() == 300_000
    assert client.ask(11, query(pairs, [3], 100, name="x" * (2 << 20))).text == "Query: Too many results."

    client.send(11, query(pairs + ", AnnotationBinary, AnnotationAction WHERE ((AnnotationSymbol.ID<0) OR "
                          "(AnnotationText.OFFSET<0) OR (AnnotationBinary.OFFSET<AnnotationAction.X))", [3]))
    time.sleep(0.3)
    print("holding", flush=True)
    signal.pause()


def administration():
    assert client.do(42, text("site")).source == b"\1" + text("north")
    assert client.do(42, text("Site")).source == b"\0"
    disk = client.do(15)
    assert disk.text() == f"{folder}/archives" and disk.u64() == disk.u64() + disk.u64()

    client.do(20, text("libtest_schema_plugin.so"))
    assert client.do(16).list(Reader.text) == client.do(17).list(Reader.text) == ["plain", "plugged"]
    assert not client.ask(20, text("libtest_schema_plugin.so")).ok
    sample = write("imports/sample", b"plugged in")
    assert client.do(45, u32(0, 100, 1000) + text(sample) + u8(False)).text() == "plugged"
    conduit = client.do(21, text("plugged")).u32()
    assert client.do(19).source == u32(1, conduit) + text("plugged") + b"\1"

    recorded = imported()
    with client.acquire(recorded.id):
        for route in [dict(to=3, target=conduit), dict(to=4, suffix=text("plugged")), dict(to=5)]:
            for id in (1, 2):
                assert client.do(id, b"echo", kind=EXTERNAL, **route).source == b"echo"
            assert not client.ask(3, kind=EXTERNAL, **route).ok
        peers = client.do(18)
        assert (peers.u32(), peers.text(), peers.text()) == (1, "127.0.0.1", "")
        assert peers.u16() == client.socket.getsockname()[1]
        peers.take(8)
        assert peers.list(Reader.archive) == [recorded]


def record_until_killed():
    conduit, target = client.share()
    sender, _ = bound(socket.SOCK_DGRAM)
    for at in range(0, 250_000, 10_000):
        sender.sendto(MEDIA[at:at + 10_000], ("127.0.0.1", target))
        until(lambda: client.conduit_state(conduit)[2] == at + 10_000)


def after_restart():
    [recorded] = client.do(10).list(Reader.archive)
    assert client.play(recorded.id, recorded.length) == MEDIA[:250_000]


def refused_commands(recorded, conduit, channel):
    """Each is (id, payload, route, the text of its failure). Conduit and channel 0 are the host's."""
    secret = write("secret")
    os.symlink(secret, f"{folder}/imports/link")
    os.mkfifo(f"{folder}/imports/pipe")
    os.mkdir(f"{folder}/imports-not")
    master = write("imports/master.xml", f"<Slice>media</Slice>\n<Slice>{secret}</Slice>\n".encode())
    files = [(secret, False), (f"{folder}/imports/../secret", False), (f"{folder}/imports/link", False),
             (f"{folder}/imports/pipe", False), (write("imports-not/file"), False), (master, True),
             (f"{folder}/imports/media\0", False), (recorded.filename, True)]
    for path, sliced in files:
        yield 24, conduit + u8(sliced) + text(path), {}, f"ServerConduit::import() failed for file {path}."
        yield 45, u32(0, 100, 1000) + text(path) + u8(sliced), {}, "Schema detection failed."
    for library in [f"{arguments[0]}/libtest_schema_plugin.so", "../tests/libtest_schema_plugin.so", ""]:
        yield 20, text(library), {}, ""

    stranger, (host, target) = bound(socket.SOCK_STREAM, "127.0.0.2")
    yield 46, conduit + text(host) + u16(target) + u32(100), {}, f"ServerConduit::import() failed for {host} : {target}."
    yield 45, u32(2, 100, 1000) + text(host) + u16(target) + u32(100), {}, "Schema detection failed."
    stranger.setblocking(False)
    try:
        assert not stranger.accept(), "the server called a third host"
    except BlockingIOError:
        pass

    delivery = dict(to=DELIVERY)
    yield 3, order(recorded.id, udp=(host, target)), delivery, "The destination must be the client's own address."
    yield 3, order(999, filename=recorded.filename), delivery, "Failed to open media source."
    yield 3, order(recorded.id, payload=0), delivery, "Maximum delivery payload length cannot be zero."
    yield 3, order(recorded.id, payload=0xFFFFFFFF), delivery, "Maximum delivery payload length is too large."
    yield 3, order(recorded.id, udp=("127.0.0.1", 70_000)), delivery, "Socket initialization error."
    yield 3, text("plain"), delivery, "Deserialization error."
    yield 7, None, delivery, "The media source is not set."
    yield 13, u8(5), delivery, "Invalid playback speed."
    yield 25, conduit + text("") + u16(0) + u8(0) + u32(0xFFFFFFFF, 0), {}, ""

    yield 1, None, delivery, "Invalid command ID."
    for id, to in [(1, DAEMON), (1, SERVER), (1, ACQUISITION), (5, ACQUISITION), (41, SERVER), (47, 5)]:
        yield id, None, dict(to=to, target=Reader(conduit).u32()), ""
    yield 1, None, dict(kind=7, to=4, suffix=text("unknown")), ""
    yield 7, None, dict(to=ACQUISITION), "Conduit cannot be managed remotely."
    yield 7, u32(0), {}, "Conduit cannot be managed remotely."
    yield 22, u32(0), {}, "Cannot remotely detach unmanaged ServerConduit."
    yield 37, u32(0), {}, "Cannot remotely detach unmanaged Channel."
    destination = archive(recorded.id) + text("127.0.0.1") + u32(9, 1000) + u8(1)
    for id, rest in [(33, destination), (34, b""), (35, b""), (43, u8(True))]:
        yield id, u32(0) + rest, {}, "Channel cannot be managed remotely."
    yield 33, channel + archive(999, 0, recorded.filename) + text("127.0.0.1") + u32(9, 1000) + u8(1), {}, "Failed to set archive."

    for sql in ["SELECT name FROM sqlite_master", "SELECT ID FROM Archive; DROP TABLE Archive",
                "SELECT ID FROM Archive -- x", "DELETE FROM Archive", "SELECT CURRENT_DATE FROM Archive",
                "SELECT random() FROM Archive", "SELECT ID FROM Archive, Archive",
                "SELECT ID FROM Archive WHERE (ID='1) OR (1=1)",
                "SELECT ID FROM Archive WHERE " + "(" * 100_000 + "ID=1" + ")" * 100_000]:
        yield 11, query(sql, [3]), {}, "Query: Statement failed - " + sql
    yield 11, text("") + u32(0xFFFFFFFF), {}, "Query: Deserialization error."
    yield 42, u32(0xFFFFFFFF), {}, "Deserialization error."


def refuses_broken_streams():
    header = u32(47, 0, 0, SERVER, 0, 0, 0) + b"\1"
    for stream in [header + u32(0xFFFFFFFF, 0, 0, 0, 0, 1), header + u32(256, 0, 0, 0, 0, 0xFFFFFFFF),
                   header + u32(256, 0, 300, 9, 0, 1), header + u32(1, 0, 0, 0, 1, 17 << 20),
                   command(1, kind=EXTERNAL, to=4) + u32(0xFFFFFFFF)]:
        with connect(port) as end:
            try:
                end.sendall(stream + bytes(17 << 20))
                assert end.recv(1) == b""
            except ConnectionError:
                pass


def survives_damaged_payloads(recorded):
    damage = random.Random(2)
    seeds = [order(recorded.id, udp=("127.0.0.1", 9)), query("SELECT ID FROM Archive WHERE (ID>1.5)", [3]),
             u32(2) + archive(recorded.id), text("plain") + bytes(60), u32(8) + buffer(bytes(20))]
    for id in set(range(50)) - {31, 33, 45, 46}:  # not those that remove, or look a host's name up
        for seed in seeds:
            payload = bytearray(seed[:damage.randrange(len(seed) // 2, len(seed) + 1)])
            payload[damage.randrange(len(payload))] = damage.choice([0, 1, 0x7F, 0xFF])
            client.ask(id, bytes(payload))


def survives_races():
    """Conduits and sessions go while their commands are still running."""
    other = Client(port)
    for _ in range(3):
        conduit = client.new_conduit()
        for id in (2, 1, 2):
            other.send(id, b"late", kind=EXTERNAL, to=3, target=conduit)
        other.send(23, u32(conduit))
        client.do(22, u32(conduit))
    other.number = 0  # equal numbers are different commands
    other.send(2, b"a", kind=EXTERNAL, to=4, suffix=text("plain"))
    assert len([other.next(other.replies) for _ in range(13)]) == 13
    other.send(2, b"b", kind=EXTERNAL, to=4, suffix=text("plain"))
    other.socket.close()


def obstruct(recorded):
    """Connections that stay open, each with the server waiting for it in another way."""
    half = connect(port)
    half.sendall(command(47)[:11])
    deaf = connect(port)
    deaf.settimeout(0.5)
    try:
        while True:
            deaf.sendall(command(47) * 1000)
    except TimeoutError:
        pass
    mute = Client(port)
    media = mute.acquire(recorded.id)
    mute.do(6, u32(1) + u8(False), to=DELIVERY)
    mute.do(7, to=DELIVERY)
    mute.do(8, to=DELIVERY)
    mute.do(7, to=DELIVERY)
    return half, deaf, mute, media


def hostile():
    recorded = imported()
    conduit, channel = u32(client.new_conduit()), u32(client.do(36).u32())
    bystander = Client(port)
    for id, payload, route, failure in refused_commands(recorded, conduit, channel):
        reply = client.ask(id, payload, **route)
        assert (reply.ok, reply.text) == (False, failure), (id, payload and payload[:80], reply.text[:80])
        bystander.do(47)
    assert client.do(10).list(Reader.archive) == [recorded]

    # The file name counts for nothing, and a stranger who is first at the data port gets nothing.
    data = client.do(3, order(recorded.id, filename=imported(b"other").filename), to=DELIVERY)
    data.text()
    target = data.u32()
    stranger, media = connect(target, "127.0.0.2"), connect(target)
    client.do(7, to=DELIVERY)
    assert Reader(media).take(len(MEDIA)) == MEDIA and stranger.recv(1) == b""

    refuses_broken_streams()
    survives_races()
    survives_damaged_payloads(recorded)
    held = obstruct(recorded)
    assert bystander.play(recorded.id, len(MEDIA)) == MEDIA
    print("holding", flush=True)
    while bystander.event().id != 1:
        pass
    print("told of the shutdown", flush=True)
    signal.pause()
    return held


globals()[name]()
