/*
 * Runs a ServerConduit inside a real test server with a database, and checks what becomes of media
 * on its way from a source through the handler to archives and destinations. The handler takes
 * whole packets, so the tests can tell bytes that were read from bytes that were accepted; offsets
 * and archives must follow the latter. Media comes from files or from UDP on the loopback address,
 * and failures are observed as the events a connected client receives. A source is set before
 * acquisition starts, and sources local to a test are often detached before they go out of scope.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <sstream>

#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/Socket.h"
#include "quarnel/base/SocketDeserializer.h"
#include "quarnel/strell/media/FileMediaDestination.h"
#include "quarnel/strell/media/FileMediaSource.h"
#include "quarnel/strell/media/UDPMediaSource.h"
#include "tests/support/Files.h"
#include "tests/support/archive/TestDatabase.h"
#include "tests/support/server/TestServer.h"

namespace quarnel::strell {
namespace {

using namespace test;

/// Takes whole packets only, and keeps them in the order of their arrival.
struct PacketHandler : ServerMediaHandler {
    PacketHandler() : ServerMediaHandler(nullptr, "dat", 0) {}

    using ServerMediaHandler::receiveMedia;
    // Accepts one packet, or nothing if the block is shorter. In reverse the packet at the end of
    // the block is next: with 777 bytes and packets of 100, `data` moves on by 677. Reverse
    // packets are put in front, so `seen` reads in forward order whichever way the media ran.
    bool receiveMedia(const unsigned char* data, unsigned int length, unsigned long long offset,
                      unsigned int& taken, Archive* archive, unsigned long long& adjustment,
                      std::list<MediaDestination*>& destinations, bool end, bool& stop) override {
        const unsigned int count = length < packetLength ? 0 : packetLength;
        if (reverse) data += length - count;
        seen.insert(reverse ? seen.begin() : seen.end(), data, data + count);
        const bool ok = ServerMediaHandler::receiveMedia(data, count, offset, taken, archive,
                                                         adjustment, destinations, end, stop);
        // Tests for equality, so `stopAfter` has to be a multiple of the packet length or it is
        // stepped over.
        stop = seen.size() == stopAfter;
        return ok;
    }
    // Forgets the packets of the earlier run, so `seen` holds only what arrives in the new
    // direction.
    void mediaAcquisitionDirectionSet(MediaSource::DirectionEnum to, unsigned long long) override {
        reverse = to == MediaSource::REVERSE;
        seen.clear();
    }
    // Keeps the command unanswered until its client has left or the wait runs out. Both flags are
    // atomic because the test polls them from its own thread.
    void receiveCommand(Command& command) override {
        isAnswering = true;
        sawClientLeave = eventually([&] { return command.isAbandoned(); });
    }
    void mediaAcquisitionStopped() override {
        if (getConduit()) getConduit()->stopMediaAcquisition();  // Must not wait for itself.
    }

    unsigned int packetLength = 100;
    // Becomes the largest std::size_t, a count that no test reaches, so by default the handler
    // does not ask for a stop.
    std::size_t stopAfter = -1;
    bool reverse = false;
    std::atomic<bool> isAnswering = false;
    std::atomic<bool> sawClientLeave = false;
    Bytes seen;
};

class Conduit : public testing::Test {
protected:
    // The media file is written after `source` has been constructed, so the source must not need
    // the file before it is opened.
    Conduit() {
        writeFile(folder / "media", media);
        host.server.attach(&conduit);
    }

    // Waits for the acquisition to end by itself, so it suits only sources that run out, fail or
    // are stopped by the handler.
    void acquire() {
        ASSERT_TRUE(conduit.startMediaAcquisition());
        ASSERT_TRUE(eventually([&] { return !conduit.isAcquiringMedia(); }));
    }
    // A failed query gives the largest value, which cannot be mistaken for an expected offset.
    unsigned long long offset() const {
        unsigned long long offset = 0;
        return conduit.getOffset(offset) ? offset : -1;
    }
    std::list<ArchiveInformation> archives() {
        std::list<ArchiveInformation> all;
        host.server.getArchives(all);
        return all;
    }
    /// The ID of the event that a connected client gets while `work` runs.
    unsigned int eventOf(const std::function<void()>& work) {
        Socket client;
        client.create(Socket::TYPE_TCP);
        client.connect("127.0.0.1", host.server.getPort());
        client.setBlocking(false);
        // An event sent before the server knows the client would be missed, so `work` has to wait
        // until the client's port is listed.
        eventually([&] {
            std::list<ClientInformation> clients;
            host.server.getConnectedClients(clients);
            return std::ranges::count(clients, client.getPort(), &ClientInformation::getPort) > 0;
        });
        work();
        unsigned int kind = 0;
        Buffer payload;
        // The ID starts at 0, which lets a missing event show up as a mismatch in the caller.
        Event event(0, &payload);
        SocketDeserializer(&client, 30'000).deserializeAll(kind, event);
        return event.getID();
    }

    // One hundred whole packets and 50 bytes over, so a run to the end stops at 10,000 with the
    // handler's default packet length.
    const Bytes media = randomBytes(10'050, 1);
    TemporaryDirectory folder;
    TestDatabase database;
    TestServer host{database.dataSource(), folder.path()};
    FileMediaSource source{folder / "media", 0};
    PacketHandler handler;
    ServerConfiguration configuration{TestServer::kService, &handler};
    // Declared last and so destroyed first, while the server, handler and source it refers to
    // still exist.
    ServerConduit conduit{&configuration};
};

TEST_F(Conduit, OffersTheRestAgainAndTurnsWhereTheHandlerStands) {
    FileMediaDestination copy(folder / "copy");
    handler.stopAfter = 3000;
    ASSERT_TRUE(conduit.addMediaDestination(&copy));
    // 777 bytes hold seven packets and 77 bytes over. That rest has to be offered again together
    // with newer media, or the copy would have gaps.
    ASSERT_TRUE(conduit.setMediaSource(&source, 777));
    acquire();
    // The conduit outlives this local destination, so it must let go of it before the test ends.
    ASSERT_TRUE(conduit.removeMediaDestination(&copy));
    const Bytes start(media.begin(), media.begin() + 3000);
    EXPECT_EQ(readFile(folder / "copy"), start);
    EXPECT_EQ(offset(), 3000U);

    // The turn has to happen at 3000, where the handler stopped, even if the source was read
    // further. Going back from there yields the same 3000 bytes and ends at 0.
    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    acquire();
    EXPECT_EQ(handler.seen, start);
    EXPECT_EQ(offset(), 0U);
}

TEST_F(Conduit, ContinuesAnArchiveAndEndsBeforeAPartialPacket) {
    const ArchiveInformation archive = host.import(folder / "media");
    ASSERT_TRUE(conduit.setMediaSource(&source, archive, 777));
    // Media is being added to an archive here, and that only works forwards.
    EXPECT_FALSE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    acquire();
    // The imported 10,050 bytes plus 100 packets of 100 make 20,050. The last 50 bytes of the
    // source form no whole packet and are left out.
    EXPECT_EQ(offset(), 20'050U);
    unsigned long long length = 0;
    archives().front().getLength(length);
    EXPECT_EQ(length, 20'050U);
}

TEST_F(Conduit, RecordsOnBehindAWholePacketAfterAKill) {
    constexpr unsigned int kPacket = 188;
    // Ten packets and 90 bytes of an eleventh, 1970 bytes in all, like a recording cut off in the
    // middle of a write. The loop marks the start of each packet, the partial one included.
    Bytes killed(10 * kPacket + 90);
    for (std::size_t at = 0; at < killed.size(); at += kPacket) killed[at] = 0x47;
    writeFile(folder / "killed", killed);
    UDPMediaSource feed(0);
    feed.setNetworkInterface("127.0.0.1");
    ASSERT_TRUE(conduit.setMediaSource(&feed, host.import(folder / "killed"), 777));
    // Recording goes on at 1880, so new media follows the tenth packet and not the 90 stray bytes.
    EXPECT_EQ(offset(), 10 * kPacket);
    conduit.setMediaSource(nullptr, 0);
}

TEST_F(Conduit, KeepsItsRecordingWhenAnotherArchiveIsRefused) {
    ServerMediaHandler rivalHandler(nullptr, "dat", 0);
    ServerConfiguration rivalConfiguration(TestServer::kService, &rivalHandler);
    ServerConduit rival(&rivalConfiguration);
    ASSERT_TRUE(host.server.attach(&rival));
    ASSERT_TRUE(conduit.setMediaSource(&source, true, 777));
    ArchiveInformation recorded = archives().front();

    FileMediaSource other(folder / "media", 0);
    // The refusal must come before the current source is given up: the conduit still has its
    // source afterwards, and the archive it records is closed to the rival and to removal.
    EXPECT_FALSE(
        conduit.setMediaSource(&other, ArchiveInformation(ArchiveID(99), "", "", "", 0), 9));
    EXPECT_EQ(conduit.getMediaSourceType(), ServerConduit::APPLICATION_SOURCE);
    EXPECT_FALSE(rival.setMediaSource(&other, recorded, 777));
    EXPECT_FALSE(host.archives.removeArchive(recorded));
}

TEST_F(Conduit, LeavesNoEmptyOrFailedArchiveBehind) {
    FileMediaSource missing(folder / "missing", 0);
    ASSERT_TRUE(conduit.setMediaSource(&source, true, 777));
    // The archive is acceptable here but the source cannot be opened. Unlike a refused archive,
    // this leaves the conduit without a source, and the still empty archive of the first call is
    // removed as well.
    EXPECT_FALSE(conduit.setMediaSource(&missing, true, 777));
    EXPECT_FALSE(conduit.setMediaSource(&source, true, 0));
    EXPECT_EQ(conduit.getMediaSourceType(), ServerConduit::NO_SOURCE);
    EXPECT_EQ(database.shell("SELECT count(*) FROM Archive"), "0");
}

TEST_F(Conduit, ReportsAHandlerThatCanMakeNoProgress) {
    // With room for 99 bytes a packet of 100 can never be complete. The handler takes nothing from
    // a full buffer, which must end in an event and not in an endless loop.
    ASSERT_TRUE(conduit.setMediaSource(&source, handler.packetLength - 1));
    EXPECT_EQ(eventOf([&] { acquire(); }), Event::MEDIA_HANDLING_ERROR);
}

TEST_F(Conduit, TakesAWholeDatagramBesideWhatTheHandlerLeft) {
    constexpr unsigned int kDatagram = 250;
    UDPMediaSource feed(0, false, "", 0);
    feed.setNetworkInterface("127.0.0.1");
    // Asks for 125 bytes although a datagram has 250. A datagram that does not fit loses its end,
    // so the conduit must make room for a whole one beside the rest: after the first, 50 bytes
    // stay behind and 300 are needed.
    ASSERT_TRUE(conduit.setMediaSource(&feed, kDatagram / 2));
    ASSERT_TRUE(conduit.startMediaAcquisition());

    Socket sender;
    sender.create(Socket::TYPE_UDP);
    for (unsigned int at = 0; at < 1000; at += kDatagram) {
        sender.sendTo(&media[at], kDatagram, "127.0.0.1", feed.getPort());
    }
    EXPECT_TRUE(eventually([&] { return offset() == 1000; }));
    // `seen` is not atomic, so it is compared only after the feed has been detached.
    conduit.setMediaSource(nullptr, 0);
    EXPECT_EQ(handler.seen, Bytes(media.begin(), media.begin() + 1000));
}

TEST_F(Conduit, ReportsASourceThatFailsOrOverruns) {
    struct Faulty : FileMediaSource {
        using FileMediaSource::FileMediaSource;
        StatusEnum acquire(unsigned char*, unsigned int length, unsigned int& count,
                           bool) override {
            // Claims one byte more than there was room for and writes none. With SUCCESS the count
            // alone must be caught, before anything reads past the buffer.
            count = length + 1;
            return status;
        }
        StatusEnum status = SUCCESS;
    } faulty(folder / "media", 0);

    for (const auto status : {MediaSource::SUCCESS, MediaSource::FAILURE}) {
        faulty.status = status;
        ASSERT_TRUE(conduit.setMediaSource(&faulty, 777));
        EXPECT_EQ(eventOf([&] { acquire(); }), Event::MEDIA_ACQUISITION_ERROR);
        conduit.setMediaSource(nullptr, 0);
    }
}

TEST_F(Conduit, ReportsAFullDiskAndGoesOnWhenThereIsRoom) {
    std::ostringstream log;
    ASSERT_TRUE(conduit.setMediaSource(&source, true, 777));
    // Exceeding the file size limit raises this signal, which would end the process by default.
    // When it is ignored, the write fails with an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // Lets 30 bytes of the packet at 5000 through, so the write fails halfway. Only the soft limit
    // is lowered, since a lowered hard limit could not be raised again without privileges.
    const rlimit small{5030, usual.rlim_max};
    const unsigned int event = eventOf([&] {
        Logger::setStream(&log);
        setrlimit(RLIMIT_FSIZE, &small);
        acquire();
        // The log must leave the local stream before that goes out of scope.
        Logger::setStream(nullptr);
        setrlimit(RLIMIT_FSIZE, &usual);
    });
    EXPECT_EQ(event, Event::MEDIA_HANDLING_ERROR);
    // Counts the 50 whole packets only. The second run continues from here, and the archive must
    // then hold each byte once, without the 30 that got through.
    EXPECT_EQ(offset(), 5000U);
    EXPECT_NE(log.str().find("(File too large)"), std::string::npos) << log.str();

    acquire();
    std::list<std::string> slices;
    ASSERT_TRUE(SlicedFile::getFilenames(slices, archives().front().getFilename()));
    EXPECT_EQ(readFile(slices.front()), Bytes(media.begin(), media.begin() + 10'000));
}

TEST_F(Conduit, GoesOnWithoutTheHalfBlockWhenOldSlicesMadeTheRoom) {
    struct Failing : PacketHandler {
        using PacketHandler::receiveMedia;
        // Starts a second slice at 1000 and fails once at 1500, after 30 bytes of the packet are
        // written. std::exchange clears the flag as it is read, so the same offset succeeds in the
        // next run.
        bool receiveMedia(const unsigned char* data, unsigned int length, unsigned long long offset,
                          unsigned int&, Archive* archive, unsigned long long&) override {
            if (offset == 1000) archive->newSlice();
            const bool fails = offset == 1500 && std::exchange(isFull, false);
            return archive->write(data, fails ? 30 : length) && !fails;
        }
        bool isFull = true;
    } failing;
    failing.setUseMasterFile(true);
    ServerConfiguration failingOnce(TestServer::kService, &failing);
    ServerConduit recorder(&failingOnce);
    // True when a run has started and ended, whether or not it ended in a failure, so the first
    // run passes as well.
    const auto record = [&] {
        return recorder.startMediaAcquisition() &&
               eventually([&] { return !recorder.isAcquiringMedia(); });
    };
    ASSERT_TRUE(host.server.attach(&recorder));
    ASSERT_TRUE(recorder.setMediaSource(&source, true, 777));
    ASSERT_TRUE(record());

    std::list<std::string> slices;
    ASSERT_TRUE(SlicedFile::getFilenames(slices, archives().front().getFilename()));
    // Stands in for space gained by deleting old media: the first 1000 bytes vanish between the
    // runs, so the archive's offsets no longer match the bytes left on disk.
    ASSERT_EQ(std::remove(slices.front().c_str()), 0);
    ASSERT_TRUE(record());
    ASSERT_TRUE(SlicedFile::getFilenames(slices, archives().front().getFilename()));
    Bytes kept;
    for (const std::string& slice : slices) {
        // The list can still name the slice removed above, so its file is looked for before it is
        // read.
        if (FileUtilities::fileExists(slice)) {
            std::ranges::copy(readFile(slice), back_inserter(kept));
        }
    }
    // The 9000 bytes from 1000 on must follow each other without the 30 of the failed write.
    EXPECT_EQ(kept, Bytes(media.begin() + 1000, media.begin() + 10'000));
}

TEST_F(Conduit, TellsItsHandlerWhenTheClientOfACommandHasLeft) {
    Buffer message;
    const Command question(0, Command::SERVER_MEDIA_HANDLER, nullptr, nullptr, conduit.getNumber());
    ASSERT_TRUE(BufferSerializer(&message).serialize(question));
    Bytes bytes(message.getLength());
    message.read(bytes.data(), message.getLength());
    Socket client;
    client.create(Socket::TYPE_TCP);
    ASSERT_TRUE(client.connect("127.0.0.1", host.server.getPort()));
    ASSERT_EQ(client.send(bytes.data(), bytes.size()), static_cast<int>(bytes.size()));
    // Closing earlier could end the connection before the handler has the command, and then
    // nothing would be learned about a client leaving during the answer.
    ASSERT_TRUE(eventually([&] { return handler.isAnswering.load(); }));
    EXPECT_FALSE(handler.sawClientLeave);
    client.close();
    EXPECT_TRUE(eventually([&] { return handler.sawClientLeave.load(); }));
}

TEST_F(Conduit, GoesOnReceivingWhileItsHandlerWaits) {
    struct Stalling : ServerMediaHandler {
        Stalling() : ServerMediaHandler(nullptr, "dat", 0) {}
        using ServerMediaHandler::receiveMedia;
        bool receiveMedia(const unsigned char* data, unsigned int length, unsigned long long offset,
                          unsigned int& taken, Archive* archive, unsigned long long& by) override {
            // Blocks for as long as the test holds the gate, which stands for a handler held up by
            // slow storage.
            const std::lock_guard lock(gate);
            return ServerMediaHandler::receiveMedia(data, length, offset, taken, archive, by);
        }
        std::mutex gate;
    } stalling;
    struct Counting : UDPMediaSource {
        Counting() : UDPMediaSource(0) {}
        StatusEnum acquire(unsigned char* data, unsigned int length, unsigned int& count,
                           bool controlled) override {
            const StatusEnum status = UDPMediaSource::acquire(data, length, count, controlled);
            // Added after the base class has returned, so the test can tell when a datagram has
            // left the socket.
            received += count;
            return status;
        }
        std::atomic<std::size_t> received = 0;
    } feed;
    feed.setNetworkInterface("127.0.0.1");
    ServerConfiguration stalled(TestServer::kService, &stalling);
    ServerConduit recorder(&stalled);
    ASSERT_TRUE(host.server.attach(&recorder));
    ASSERT_TRUE(recorder.setMediaSource(&feed, true, 2000));

    // Taken before the start, so the very first block gets stuck. As it is declared after
    // `recorder`, an early return frees the gate before the recorder is destroyed.
    std::unique_lock lock(stalling.gate);
    ASSERT_TRUE(recorder.startMediaAcquisition());
    Socket sender;
    sender.create(Socket::TYPE_UDP);
    for (std::size_t at = 0; at < 10'000; at += 100) {
        sender.sendTo(&media[at], 100, "127.0.0.1", feed.getPort());
        // Sends the next datagram only after the last one was received, so the socket's own queue
        // cannot hide a stall. In the end 10,000 bytes have arrived, five times the 2000 asked
        // for, with the handler still waiting.
        ASSERT_TRUE(eventually([&] { return feed.received == at + 100; }));
    }
    // Has to precede the stop, which the handler could otherwise hold up. All that was received
    // must then be in the archive, although the handler saw none of it before this point.
    lock.unlock();
    ASSERT_TRUE(recorder.stopMediaAcquisition());
    std::list<std::string> slices;
    ASSERT_TRUE(SlicedFile::getFilenames(slices, archives().front().getFilename()));
    EXPECT_EQ(readFile(slices.front()), Bytes(media.begin(), media.begin() + 10'000));
}

}  // namespace
}  // namespace quarnel::strell
