/*
 * Plays known bytes through media sources and destinations for files, sliced files, live buffers,
 * TCP and UDP, and checks what comes out and with which status. The Media fixture catches the log
 * and holds 1000 bytes and a temporary folder; Tcp adds a bare listening socket as the other end,
 * and Udp a source and a destination linked by loopback. Most tests go through the helpers acquire
 * and write, so that one comparison covers an outcome and its bytes. The socket calls defined at
 * the top hold for the whole program and steer multicast traffic to the loopback interface.
 */
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstring>
#include <future>
#include <sstream>

#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/media/FileMediaDestination.h"
#include "quarnel/strell/media/FileMediaSource.h"
#include "quarnel/strell/media/MediaBufferMediaSource.h"
#include "quarnel/strell/media/SlicedFileMediaSource.h"
#include "quarnel/strell/media/TCPMediaDestination.h"
#include "quarnel/strell/media/TCPMediaSource.h"
#include "quarnel/strell/media/UDPMediaDestination.h"
#include "quarnel/strell/media/UDPMediaSource.h"
#include "quarnel/strell/media/UDPSynchronizer.h"
#include "quarnel/strell/protocol/MediaBuffer.h"
#include "tests/support/Files.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"

// Counts the joins that name no interface. It is never reset, so another test in this program that
// joins without an interface would upset the count expected by the rejoin test.
int joinsLeftToTheSystem = 0;

/// These two stand in place of the system's, so that it reaches all groups by loopback.
extern "C" int setsockopt(int handle, int level, int name, const void* value,
                          socklen_t size) noexcept {
    // Declared outside the condition because value may point to it until the system call below has
    // run. It stays unset for other options.
    ip_mreq membership;
    if (level == IPPROTO_IP && name == IP_ADD_MEMBERSHIP) {
        std::memcpy(&membership, value, sizeof membership);
        if (membership.imr_interface.s_addr == INADDR_ANY) {
            ++joinsLeftToTheSystem;
            membership.imr_interface.s_addr = htonl(INADDR_LOOPBACK);
            value = &membership;
        }
    }
    // Goes to the kernel directly, since calling setsockopt by name would end up in this same
    // function again.
    return syscall(SYS_setsockopt, handle, level, name, value, size);
}

extern "C" int connect(int handle, const sockaddr* peer, socklen_t size) {
    const auto& group = *reinterpret_cast<const sockaddr_in*>(peer);
    // The port stays zero, so the system picks a free one when the socket is bound.
    const sockaddr_in loopback{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (IN_MULTICAST(ntohl(group.sin_addr.s_addr))) {
        // Binding before connecting fixes the sender's address to loopback, so that the group is
        // reached without a route to it. The result is not checked; a socket that is already bound
        // keeps its address.
        bind(handle, reinterpret_cast<const sockaddr*>(&loopback), sizeof loopback);
    }
    return syscall(SYS_connect, handle, peer, size);
}

namespace quarnel::strell {
namespace {

using namespace test;
using testing::HasSubstr;
using enum MediaSource::DirectionEnum;

constexpr char kLoopback[] = "127.0.0.1";

// Takes the half-open range from begin to end and checks no bounds, so callers must keep begin <=
// end <= size.
Bytes slice(const Bytes& bytes, std::size_t begin, std::size_t end) {
    return {bytes.begin() + begin, bytes.begin() + end};
}

// Joins status and bytes so that a single EXPECT_EQ checks both and prints a mismatch in either.
struct Acquisition {
    MediaSource::StatusEnum status;
    Bytes bytes = {};

    bool operator==(const Acquisition&) const = default;
};

// Holds no bytes, so a comparison with it also demands that the source reported a count of zero.
// The same goes for kFailure.
const Acquisition kEnd{MediaSource::END_OF_MEDIA};
const Acquisition kFailure{MediaSource::FAILURE};

// With no bytes, got({}) stands for a success that delivered nothing, which is distinct from the
// end of the media: the caller may ask again.
Acquisition got(const Bytes& bytes) {
    return {MediaSource::SUCCESS, bytes};
}

/// Takes the bytes from the end of the buffer at which the direction puts them.
Acquisition acquire(MediaSource& source, unsigned int length, bool serverControlled = false) {
    Bytes buffer(length);
    // The count is used below whatever the status is, so a source has to set it on failure too,
    // and never above length.
    unsigned int count = 99;
    const auto status = source.acquire(buffer.data(), length, count, serverControlled);
    // In reverse the bytes sit at the back of the buffer: with a length of 400 and a count of 100
    // they are at 300 to 400.
    const std::size_t begin = source.getDirection() == FORWARD ? 0 : length - count;
    return {status, slice(buffer, begin, begin + count)};
}

// Demands success and returns how much was taken. Zero for a block that is not empty means that
// the destination refused it without an error.
unsigned int write(MediaDestination& destination, const Bytes& bytes, bool reverse = false) {
    // An empty vector may give a null data pointer, so an empty block is passed with the address
    // of a real byte.
    const unsigned char none = 0;
    unsigned int written = 99;
    EXPECT_EQ(
        destination.write(bytes.empty() ? &none : bytes.data(), bytes.size(), written, reverse),
        MediaDestination::SUCCESS);
    return written;
}

class Media : public testing::Test {
protected:
    Media() { Logger::setStream(&log); }
    // This body runs before the members are destroyed, so the logger's pointer to log is replaced
    // while the stream still exists.
    ~Media() override { Logger::setStream(nullptr); }

    /// Plays a source of `media` from byte 400 to the end, and back.
    void expectPlaysBothWays(MediaSource& source) {
        // The source has to arrive closed, with a base offset of 400.
        EXPECT_EQ(acquire(source, 10).status, MediaSource::NOT_OPEN);
        ASSERT_TRUE(source.open());
        EXPECT_EQ(source.getLastByteOffset(), 1000u);
        // The refused request must not move the position either, as the next read still begins at
        // byte 400.
        EXPECT_EQ(acquire(source, 10, true).status, MediaSource::UNSUPPORTED);
        EXPECT_EQ(acquire(source, 4096), got(slice(media, 400, 1000)));
        EXPECT_EQ(acquire(source, 4096), kEnd);

        // The turn counts its offset from the current position, 1000 - 100 = 900. The second call
        // finds the source already reversed and must not go back again to 800.
        ASSERT_TRUE(source.setDirection(REVERSE, false, -100));
        ASSERT_TRUE(source.setDirection(REVERSE, false, -100));
        EXPECT_EQ(acquire(source, 400), got(slice(media, 500, 900)));
        EXPECT_EQ(acquire(source, 400), got(slice(media, 100, 500)));
        EXPECT_EQ(acquire(source, 400), got(slice(media, 0, 100)));
        EXPECT_EQ(acquire(source, 400), kEnd);

        // Reading backwards ended at byte 0, so an offset of 7 leads to byte 7.
        ASSERT_TRUE(source.setDirection(FORWARD, false, 7));
        EXPECT_EQ(acquire(source, 3), got(slice(media, 7, 10)));
        // Opening a source that is already open starts it over at its base offset.
        ASSERT_TRUE(source.open());
        EXPECT_EQ(acquire(source, 3), got(slice(media, 400, 403)));
    }

    std::ostringstream log;
    const TemporaryDirectory folder;
    const Bytes media = randomBytes(1000, 1);
};

TEST_F(Media, FilePlaysBothWays) {
    writeFile(folder / "clip", media);
    FileMediaSource source(folder / "clip", 400);
    expectPlaysBothWays(source);
    // The position is 403 after the last read, and 403 - 500 lies before the first byte. A refused
    // turn must leave the direction as it was.
    EXPECT_FALSE(source.setDirection(REVERSE, false, -500));
    EXPECT_EQ(source.getDirection(), FORWARD);

    // An offset beyond the end does not keep a plain file from opening; the first read gives an
    // empty success and the next one the end.
    FileMediaSource beyond(folder / "clip", 5000);
    ASSERT_TRUE(beyond.open());
    EXPECT_EQ(acquire(beyond, 10), got({}));
    EXPECT_EQ(acquire(beyond, 10), kEnd);

    // The system lets a directory be opened for reading, so the error shows only at the first
    // read.
    FileMediaSource directory(folder.path());
    ASSERT_TRUE(directory.open());
    EXPECT_EQ(acquire(directory, 10), kFailure);
}

TEST_F(Media, SlicedFilePlaysBothWays) {
    SlicedFile file;
    ASSERT_TRUE(file.open(folder / "clip.ts", SlicedFile::WRITE, true, 130));
    ASSERT_TRUE(file.write(media.data(), media.size()));
    file.close();
    SlicedFileMediaSource source(folder / "clip.ts", 400);
    expectPlaysBothWays(source);

    // One byte beyond the 1000 that were written. Unlike the plain file source, this one refuses
    // to open.
    source.setBaseOffset(1001);
    EXPECT_FALSE(source.open());
    EXPECT_FALSE(source.isOpen());
    EXPECT_THAT(log.str(), HasSubstr("clip.ts at offset 1001."));
}

TEST_F(Media, LiveBufferIsFollowedToItsEndAndPlaysBothWays) {
    writeFile(folder / "clip", media);
    FileMediaSource feed(folder / "clip");
    MediaBuffer buffer;
    ASSERT_TRUE(buffer.start(folder.path(), "live", "ts", 0, 0, &feed));

    MediaBufferMediaSource follower(&buffer);
    ASSERT_TRUE(follower.open());
    Bytes followed;
    // Starts from an empty success so that the first pass adds nothing and then reads. Empty reads
    // on the way are accepted; a status other than success or the end stops the test.
    for (Acquisition next = got({}); next != kEnd; next = acquire(follower, 300)) {
        ASSERT_EQ(next.status, MediaSource::SUCCESS);
        followed.insert(followed.end(), next.bytes.begin(), next.bytes.end());
    }
    EXPECT_EQ(followed, media);

    // The follower has reached the end by now, so the buffer holds all 1000 bytes and the last
    // byte offset is settled.
    MediaBufferMediaSource source(&buffer, 400, true);
    expectPlaysBothWays(source);
    EXPECT_FALSE(MediaBufferMediaSource(&buffer, 1001).open());
    EXPECT_THAT(log.str(), HasSubstr("Failed to seek to offset 1001."));
}

TEST_F(Media, FileDestinationAppendsOrReplacesAndReportsAFullDisk) {
    // The first pass creates the file, the second replaces its two bytes and the third adds two
    // more, which leaves 1, 2, 1, 2. Each destination is destroyed before the next one opens the
    // file.
    for (const bool append : {true, false, true}) {
        FileMediaDestination destination(folder / "out", append);
        ASSERT_TRUE(destination.open());
        EXPECT_EQ(write(destination, {1, 2}), 2u);
    }
    EXPECT_EQ(readFile(folder / "out"), (Bytes{1, 2, 1, 2}));

    // This Linux device opens normally and fails each write as if the disk were full. Ten bytes
    // are enough to show that the error comes from the write itself and not from a later flush.
    FileMediaDestination full("/dev/full");
    ASSERT_TRUE(full.open());
    unsigned int written = 0;
    EXPECT_EQ(full.write(media.data(), 10, written, false), MediaDestination::FAILURE);
}

/// The other end is a bare socket, so that the tests state the bytes on the wire.
class Tcp : public Media {
protected:
    Tcp() {
        listener.create(Socket::TYPE_TCP);
        // Port zero lets the system choose a free port, which the tests then ask for with getPort.
        listener.bind(kLoopback, 0);
        listener.listen(1);
    }

    // Runs on one thread, because the system completes the connection from the listener's queue
    // before accept is called. Both old ends are closed first, so a test can connect again and
    // again.
    void connect(auto& end) {
        peer.close();
        end.close();
        ASSERT_TRUE(end.open());
        ASSERT_TRUE(listener.accept(&peer));
    }

    void send(const Bytes& bytes) { peer.send(bytes.data(), bytes.size()); }

    // Gathers pieces until count bytes are there, as a stream may deliver them in any cut. A
    // result shorter than count means that the connection ended or failed.
    Bytes receive(std::size_t count) {
        Bytes bytes(count);
        for (std::size_t at = 0; at < count;) {
            const int received = peer.receive(&bytes[at], count - at);
            if (received <= 0) return slice(bytes, 0, at);
            at += received;
        }
        return bytes;
    }

    Socket listener;
    Socket peer;
};

TEST_F(Tcp, ChunksAreReadHoweverTheyAreCut) {
    TCPMediaSource source(kLoopback, listener.getPort());
    source.setTransferMode(TCPMediaSource::CHUNKED);
    connect(source);

    // Half of a chunk's header. A header is a four-byte length, highest byte first, and a length
    // of zero ends the media.
    send(fromHex("0000"));
    EXPECT_EQ(acquire(source, 4), got({}));
    // Completes the length 6, then brings its bytes and the first two of a chunk of 4. The second
    // read returns just 5 and 6, as a read does not run on into the next chunk.
    send(fromHex("0006 010203040506 00000004 0708"));
    EXPECT_EQ(acquire(source, 4), got({1, 2, 3, 4}));
    EXPECT_EQ(acquire(source, 4), got({5, 6}));

    // In reverse a chunk is delivered whole or not at all, so the 7 and 8 that are already here
    // have to wait for 9 and 10.
    ASSERT_TRUE(source.setDirection(REVERSE, false, 0));
    EXPECT_EQ(acquire(source, 9), got({})) << "a stalled peer does not hold the caller";
    // Completes the chunk, ends the media, and then announces a chunk that no buffer of 9 bytes
    // can hold, which is a failure.
    send(fromHex("090a 00000000 ffffffff"));
    EXPECT_EQ(acquire(source, 9), got({7, 8, 9, 10}));
    EXPECT_EQ(acquire(source, 9), kEnd);
    EXPECT_EQ(acquire(source, 9), kFailure);
    EXPECT_THAT(log.str(), HasSubstr("large enough to hold the entire chunk."));
}

TEST_F(Tcp, OnlyAnOrderlyCloseEndsTheMedia) {
    TCPMediaSource source(kLoopback, listener.getPort());
    connect(source);
    // A plain stream cannot be turned by the client alone; the turns further down succeed because
    // they are server controlled.
    EXPECT_FALSE(source.setDirection(REVERSE, false, 0));
    peer.close();
    EXPECT_EQ(acquire(source, 9), kEnd);

    // Closing with an unread byte, the acknowledgement, resets the connection.
    connect(source);
    ASSERT_TRUE(source.setDirection(REVERSE, true, 0));
    ASSERT_TRUE(source.setDirection(FORWARD, true, 0));
    peer.close();
    EXPECT_EQ(acquire(source, 9, true), kFailure);

    source.setTransferMode(TCPMediaSource::CHUNKED);
    // The close falls inside a header, then inside a chunk with one of its two bytes. What came
    // before it is still a success, and only the next read fails.
    for (const char* cutShort : {"0000", "00000002 01"}) {
        connect(source);
        send(fromHex(cutShort));
        peer.close();
        EXPECT_EQ(acquire(source, 9).status, MediaSource::SUCCESS);
        EXPECT_EQ(acquire(source, 9), kFailure) << cutShort;
    }
}

TEST_F(Tcp, TurningDiscardsTheOldDirectionAndAcknowledges) {
    TCPMediaSource source(kLoopback, listener.getPort());
    connect(source);
    send(media);
    ASSERT_TRUE(source.setDirection(REVERSE, true, 0));
    // Waiting for the acknowledgement matters: chunks sent before the source has discarded the old
    // bytes could be discarded with them.
    EXPECT_EQ(receive(1), Bytes{1});

    // Under server control an empty chunk reads as an empty success and not as the end. The last
    // header announces 10 bytes, one more than the buffer holds.
    send(fromHex("00000003 010203 00000000 0000000a"));
    EXPECT_EQ(acquire(source, 9, true), got({1, 2, 3}));
    EXPECT_EQ(acquire(source, 9, true), got({}));
    EXPECT_EQ(acquire(source, 9, true), kFailure);
}

TEST_F(Tcp, ASourcePortServesTheNextConnectionToo) {
    TCPMediaSource source(kLoopback, listener.getPort());
    // Borrows a free port from the system and gives it back, so that the source can bind to a
    // known number.
    Socket probe;
    ASSERT_TRUE(probe.create(Socket::TYPE_TCP));
    ASSERT_TRUE(probe.bind(kLoopback, 0));
    source.setSourcePort(probe.getPort());
    probe.close();
    for (int round = 0; round < 2; ++round) {
        source.close();  // The end that closes first lingers.
        connect(source);
    }
}

TEST_F(Tcp, DamagedChunksEndInAVerdict) {
    const Bytes valid = fromHex("00000003 010203 00000005 0405060708 00000001 09 00000000");
    TCPMediaSource source(kLoopback, listener.getPort());
    source.setTransferMode(TCPMediaSource::CHUNKED);
    Mutator mutator(3);
    for (int round = 0; round < 200; ++round) {
        connect(source);
        // Alternates between the path that delivers chunks in pieces and the one that needs them
        // whole.
        source.setDirection(round % 2 ? FORWARD : REVERSE, false, 0);
        const Bytes damaged = mutator.mutate(valid);
        send(damaged);
        peer.close();
        std::size_t calls = 0;
        while (acquire(source, 8).status == MediaSource::SUCCESS) {
            // Bounds the successes by the bytes sent, so a source that keeps succeeding without
            // using up input fails here and does not loop forever.
            ASSERT_LE(++calls, damaged.size());
        }
    }
}

TEST_F(Tcp, AStalledPeerHoldsNeitherTheWriterNorAnyBytes) {
    TCPMediaDestination destination(kLoopback, listener.getPort(), 1000,
                                    TCPMediaDestination::CHUNKED);
    destination.setSendBufferLength(4096);
    connect(destination);
    // At 8 MiB the block is far larger than the send buffer, so part of it stays pending while the
    // peer reads nothing. The destination still takes it whole and refuses the next block until
    // the rest is out.
    const Bytes large = randomBytes(0x800000, 2);
    EXPECT_EQ(write(destination, large), large.size());
    EXPECT_EQ(write(destination, {7}), 0u);
    EXPECT_FALSE(destination.flush());

    // Another thread has to read while this one flushes, or neither would get on. The 13 extra
    // bytes are the large block's header (4), the chunk of one byte (5) and the empty chunk (4).
    auto wire = std::async(std::launch::async, [&] { return receive(large.size() + 13); });
    while (!destination.flush()) continue;
    EXPECT_EQ(write(destination, {7}), 1u);
    write(destination, {});
    const Bytes bytes = wire.get();
    EXPECT_EQ(toHex(slice(bytes, 0, 4)), "00800000");
    EXPECT_TRUE(slice(bytes, 4, large.size() + 4) == large);
    // Just one 7 arrives: the block refused earlier left no trace, not even a header.
    EXPECT_EQ(toHex(slice(bytes, large.size() + 4, bytes.size())), "000000010700000000");

    EXPECT_TRUE(destination.testConnection());
    // A copy takes over the settings but not the open connection.
    EXPECT_FALSE(TCPMediaDestination(destination).isOpen());
    peer.close();
    unsigned int written = 0;
    // The first writes after the peer has closed may still succeed, as the system takes the bytes
    // before it learns of the close.
    while (destination.write(media.data(), 9, written, false) == MediaDestination::SUCCESS) {
        continue;
    }
    EXPECT_FALSE(destination.isOpen());
}

TEST_F(Tcp, AStalledPeerOfAPlainStreamMissesWholeBlocksOnly) {
    TCPMediaDestination destination(kLoopback, listener.getPort(), 1000);
    destination.setSendBufferLength(4096);
    destination.setSendTimeout(10);
    connect(destination);
    const Bytes large = randomBytes(0x800000, 2);
    EXPECT_EQ(write(destination, large), large.size());
    EXPECT_EQ(write(destination, {7}), 0u);

    auto wire = std::async(std::launch::async, [&] { return receive(large.size() + 1); });
    while (!destination.flush()) continue;
    // Follows the refused 7. A plain stream has no headers to find one's place by, so the 8 must
    // come directly after the large block.
    EXPECT_EQ(write(destination, {8}), 1u);
    const Bytes bytes = wire.get();
    EXPECT_TRUE(slice(bytes, 0, large.size()) == large);
    EXPECT_EQ(bytes.back(), 8);
}

TEST_F(Tcp, ClosingLosesNothingThatWasTaken) {
    const Bytes large = randomBytes(0x100000, 2);
    TCPMediaDestination destination(kLoopback, listener.getPort(), 1000);
    destination.setSendBufferLength(4096);
    destination.setSendTimeout(10);
    connect(destination);
    EXPECT_EQ(write(destination, large), large.size());
    // Reading starts before close, which may find part of the block unsent and has to deliver it.
    // Were the connection cut instead, receive would return fewer bytes.
    auto wire = std::async(std::launch::async, [&] { return receive(large.size()); });
    destination.close();
    EXPECT_TRUE(wire.get() == large);
}

TEST_F(Tcp, AListeningEndTakesOnePeerOrTimesOut) {
    const unsigned short port = listener.getPort();
    // Frees the port for the source, which listens on it itself when it is given no host.
    listener.close();
    TCPMediaSource source(port);
    source.setNetworkInterface(kLoopback);
    source.setConnectionTimeout(20);
    EXPECT_FALSE(source.open());
    EXPECT_THAT(log.str(), HasSubstr("Socket connection timed out."));

    source.setConnectionTimeout(30000);
    // Opening waits for a peer, so it runs on another thread. The destination retries because the
    // source may not be listening yet.
    auto opened = std::async(std::launch::async, [&] { return source.open(); });
    TCPMediaDestination destination(kLoopback, port);
    for (int attempt = 0; attempt < 1000 && !destination.open(); ++attempt) Thread::sleep(5);
    ASSERT_TRUE(opened.get());
    write(destination, media);
    EXPECT_EQ(acquire(source, 2000), got(media));
    // Once the source has its peer it no longer listens, so a second connection is refused.
    EXPECT_FALSE(TCPMediaDestination(destination).open());
}

class Udp : public Media {
protected:
    Udp() {
        source.setNetworkInterface(kLoopback);
        // The port is zero until the system assigns one, so the source must be open before the
        // destination can be made for its port.
        source.open();
        destination = UDPMediaDestination(kLoopback, source.getPort());
        destination.open();
    }

    UDPMediaSource source{0};
    UDPMediaDestination destination{"", 0};
};

TEST_F(Udp, BlocksLeaveInDatagramsLastFirstInReverse) {
    destination.setMaximumPacketLength(400);
    write(destination, media);
    // The 1000 bytes leave as 400, 400 and 200.
    for (const int at : {0, 400, 800}) {
        EXPECT_EQ(acquire(source, 500), got(slice(media, at, std::min(at + 400, 1000))));
    }
    // These datagrams are still unread when the source turns, and the turn discards them. The
    // reads below would otherwise meet them first.
    write(destination, media);
    ASSERT_TRUE(source.setDirection(REVERSE, false, 0));
    write(destination, media, true);
    // Cut from the end: 600 to 1000, 200 to 600, then the short rest from 0 to 200.
    for (const int end : {1000, 600, 200}) {
        EXPECT_EQ(acquire(source, 500), got(slice(media, std::max(end - 400, 0), end)));
    }
}

TEST_F(Udp, AnOversizedDatagramIsDroppedAndAnAbsentReceiverIsNoError) {
    write(destination, media);
    write(destination, {1});
    // One byte too small for the datagram, which is dropped whole: the next read gives the 1 and
    // no remainder.
    EXPECT_EQ(acquire(source, 999), got({}));
    EXPECT_EQ(acquire(source, 999), got({1}));

    source.close();
    // A connected UDP socket reports an absent receiver only on a later send, so a single write
    // would not show that the error is ignored.
    for (int round = 0; round < 3; ++round) EXPECT_EQ(write(destination, media), media.size());
}

TEST_F(Udp, TheLogTellsOnceOfDatagramsThatFailInARow) {
    // Longer than a UDP datagram can be, so the system rejects each send.
    const Bytes tooLong(70'000);
    destination.setMaximumPacketLength(tooLong.size());
    log.str("");
    for (int round = 0; round < 6; ++round) {
        unsigned int written = 0;
        // A success after three failures ends the first run, so the three that follow are a new
        // run with a line of its own.
        if (round == 3) write(destination, media);
        EXPECT_EQ(destination.write(tooLong.data(), tooLong.size(), written, false),
                  MediaDestination::FAILURE);
    }
    EXPECT_EQ(std::ranges::count(log.str(), '\n'), 2) << log.str();
}

TEST_F(Udp, ATransportStreamComesOutOfItsRTPPacketsInOrder) {
    const auto packetOf = [](unsigned char number, unsigned char sender, const Bytes& media) {
        // A 12-byte RTP header: version 2, payload type 33 for a transport stream, the sequence
        // number in the third and fourth bytes and the sender in the last.
        Bytes packet = {0x80, 33, 0, number, 0, 0, 0, 0, 0, 0, 0, sender};
        packet.insert(packet.end(), media.begin(), media.end());
        return packet;
    };
    const auto mediaOf = [](unsigned char content) {
        // Two transport stream packets, each opened by the sync byte 0x47. The other bytes repeat
        // the sequence number, so the last byte tells which packet was read.
        Bytes media(2 * 188, content);
        media[0] = media[188] = 0x47;
        return media;
    };
    const auto send = [&](unsigned char number, unsigned char sender) {
        write(destination, packetOf(number, sender, mediaOf(number)));
    };
    // One late, one twice, one lost, and then another sender.
    for (const int number : {10, 12, 11, 12, 13, 15}) send(number, 1);
    for (const int number : {7, 8}) send(number, 2);
    Bytes received;
    // Reads may come back empty while packets are put in order, so the loop counts packets and not
    // reads. Number 14 is skipped in the end, and 7 from the new sender is not taken for a late
    // packet although it is below 15.
    while (received.size() < 7) {
        const Acquisition next = acquire(source, 1000);
        if (next.bytes.empty()) continue;
        received.push_back(next.bytes.back());
        EXPECT_EQ(next, got(mediaOf(received.back())));
    }
    EXPECT_EQ(received, (Bytes{10, 11, 12, 13, 15, 7, 8}));

    Bytes other = packetOf(9, 2, mediaOf(9));
    // Leaves 375 bytes after the header, which is no multiple of 188, so the datagram comes out
    // unchanged, header included.
    other.pop_back();
    write(destination, other);
    EXPECT_EQ(acquire(source, 1000), got(other)) << "other media that only looks alike";
}

TEST_F(Udp, TheLogTellsOfASmallBufferAndOfDroppedDatagrams) {
    EXPECT_EQ(source.getReceiveBufferLength(), 4u << 20);
    UDPMediaSource greedy(0), modest(0);
    greedy.setNetworkInterface(kLoopback);
    // More than the system normally grants, so the log has to name the size it gave instead.
    greedy.setReceiveBufferLength(INT_MAX);
    ASSERT_TRUE(greedy.open());
    EXPECT_NE(log.str().find("bytes in place of 2147483647"), std::string::npos);

    modest.setNetworkInterface(kLoopback);
    modest.setReceiveBufferLength(2048);
    ASSERT_TRUE(modest.open());
    destination = UDPMediaDestination(kLoopback, modest.getPort());
    ASSERT_TRUE(destination.open());
    // Nothing is read meanwhile, so 50,000 bytes meet a buffer asked to hold 2048. The first
    // datagram survives, and the loss is in the log after one read.
    for (int round = 0; round < 50; ++round) write(destination, media);
    EXPECT_EQ(acquire(modest, 1000), got(media));
    EXPECT_NE(log.str().find("The system dropped "), std::string::npos);
}

TEST_F(Udp, StrangersAreDroppedAndListedWithinBounds) {
    ASSERT_TRUE(source.bindToSender("", 0));
    write(destination, {1});
    EXPECT_EQ(acquire(source, 9), got({1}));

    const unsigned char noise = 2;
    for (unsigned int host = 0; host < UDPMediaSource::MAXIMUM_SENDERS + 9; ++host) {
        Socket stranger;
        stranger.create(Socket::TYPE_UDP);
        // On Linux all addresses that begin with 127 are loopback, so each stranger gets an
        // address of its own; host 201 ends in 1.1.
        stranger.bind("127.1." + std::to_string(host / 200) + "." + std::to_string(host % 200), 0);
        stranger.sendTo(&noise, 1, kLoopback, source.getPort());
        // Each datagram is read at once, so that the receive buffer cannot fill up and hide a
        // sender.
        ASSERT_EQ(acquire(source, 9), got({}));
    }
    EXPECT_EQ(source.getSenders().size(), UDPMediaSource::MAXIMUM_SENDERS);

    ASSERT_TRUE(source.bindToSender(kLoopback, 0));
    // The copy opens a socket of its own and so sends from another port. With a port of zero, only
    // the sender's address has to match.
    UDPMediaDestination otherPort(destination);
    ASSERT_TRUE(otherPort.open());
    write(otherPort, {3});
    EXPECT_EQ(acquire(source, 9), got({3}));
}

TEST_F(Media, EachMemberOfAMulticastGroupGetsItsDatagrams) {
    constexpr char kGroup[] = "239.255.18.1";
    UDPMediaSource first(0, true, kGroup);
    first.setNetworkInterface(kLoopback);
    ASSERT_TRUE(first.open());
    const unsigned short port = first.getPort();
    // Opened only to learn a free port, which both members then share.
    first.close();

    UDPMediaSource members[] = {UDPMediaSource(port, true, kGroup),
                                UDPMediaSource(port, true, kGroup)};
    // Both join before anything is sent, as a datagram reaches only those who are members at that
    // moment.
    for (UDPMediaSource& member : members) {
        member.setNetworkInterface(kLoopback);
        ASSERT_TRUE(member.open());
    }
    UDPMediaDestination group(kGroup, port);
    group.setNetworkInterface(kLoopback);
    ASSERT_TRUE(group.open());
    write(group, media);
    for (UDPMediaSource& member : members) EXPECT_EQ(acquire(member, 2000), got(media));
    EXPECT_FALSE(UDPMediaSource(port, true, "339.1.1.1").open()) << "no address";

    // An address from a range reserved for documentation, which no adapter should have.
    first.setNetworkInterface("203.0.113.77");
    EXPECT_FALSE(first.open()) << "no such interface";
    EXPECT_THAT(log.str(), HasSubstr("Could not join the group 239.255.18.1."));
}

/// As the system does when a network adapter goes away.
int endMemberships(const char* group) {
    const ip_mreq membership{{inet_addr(group)}, {inet_addr(kLoopback)}};
    int ended = 0;
    // Tries each possible handle, as the source does not give out its own. The call fails on
    // handles that are no member, and those are not counted.
    for (int handle = 0; handle < 1024; ++handle) {
        ended +=
            setsockopt(handle, IPPROTO_IP, IP_DROP_MEMBERSHIP, &membership, sizeof membership) == 0;
    }
    return ended;
}

TEST_F(Media, AMulticastSourceJoinsAgainWhenItsNetworkAdapterIsBack) {
    constexpr char kGroup[] = "239.255.18.2";
    for (const char* interface : {kLoopback, ""}) {
        UDPMediaSource source(0, true, kGroup);
        source.setNetworkInterface(interface);
        ASSERT_TRUE(source.open());
        UDPMediaDestination group(kGroup, source.getPort());
        group.setNetworkInterface(kLoopback);
        ASSERT_TRUE(group.open());

        ASSERT_EQ(endMemberships(kGroup), 1);
        write(group, {1});
        // The first datagram is lost with the membership. The source has to join again by the end
        // of this read, since the 2 written next arrives.
        EXPECT_EQ(acquire(source, 9), got({}));
        for (const unsigned char next : {2, 3}) {
            write(group, {next});
            EXPECT_EQ(acquire(source, 9), got({next}));
            // The empty read shows that each datagram came once and not twice after the new join.
            EXPECT_EQ(acquire(source, 9), got({}));
        }
    }
    // Both passes together may leave the choice of interface open once; a rejoin has to name the
    // interface that was used before.
    EXPECT_EQ(joinsLeftToTheSystem, 1) << "It may choose another adapter later on.";
}

TEST(UDPSynchronizer, FindsTheNewestDatagramThatBothEndsKnow) {
    UDPSynchronizer server;
    const auto find = [&](std::initializer_list<unsigned int> signatures) {
        Buffer data;
        for (const unsigned int signature : signatures) {
            BufferSerializer(&data).serialize(signature);
        }
        unsigned long long offset = 0;
        // Zero stands for no match, which is why the offsets in this test start at 10.
        return server.getOffset(data, offset) ? offset : 0;
    };
    for (unsigned char value = 1; value <= 6; ++value) {
        // On the last pass five datagrams are recorded and all five signatures agree, yet nothing
        // is found until the sixth is in.
        EXPECT_EQ(find({1, 2, 3, 4, 5}), 0u);
        server.update(&value, 1, value * 10);
    }
    // Set against 2, 3, 4, 5, 6, four signatures agree in their places, and the newest, 6, was
    // recorded with offset 60. In the next list only the 4 keeps its place, and the last list is
    // one signature short.
    EXPECT_EQ(find({2, 3, 9, 5, 6}), 60u);
    EXPECT_EQ(find({3, 2, 4, 9, 9}), 0u);
    EXPECT_EQ(find({2, 3, 4, 5}), 0u);

    // Only the first 1000 bytes of a datagram count.
    const Bytes ones(1500, 1);
    // Makes 6 + 1997 = 2003 datagrams. With a history of 2000 the oldest one left is the 4, and
    // one more update below pushes it out.
    for (int round = 0; round < 1997; ++round) server.update(ones.data(), ones.size(), 70);
    Buffer data;
    ASSERT_TRUE(server.getSynchronizationData(data));
    Bytes sent(data.getLength());
    data.copy(sent.data());
    // Five signatures of four bytes each. 0x3e8 is 1000, not 1500, so the bytes after the first
    // thousand had no effect.
    EXPECT_EQ(toHex(sent), "000003e8000003e8000003e8000003e8000003e8");
    EXPECT_EQ(find({4, 5, 6, 0, 0}), 60u) << "the newest that both know";
    server.update(ones.data(), ones.size(), 70);
    EXPECT_EQ(find({4, 5, 6, 0, 0}), 0u);
}

}  // namespace
}  // namespace quarnel::strell
