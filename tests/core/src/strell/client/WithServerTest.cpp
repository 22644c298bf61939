// The client against our own server.

#include <gmock/gmock.h>

#include <algorithm>
#include <future>
#include <optional>

#include "quarnel/strell/client/ServerManager.h"
#include "quarnel/strell/media/UDPMediaDestination.h"
#include "quarnel/strell/media/UDPMediaSource.h"
#include "quarnel/strell/tools/SampleAnnotationUtilities.h"
#include "tests/core/src/strell/client/Doubles.h"
#include "tests/support/Process.h"
#include "tests/support/archive/TestDatabase.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"
#include "tests/support/server/TestServer.h"

namespace quarnel::test {
namespace {

using namespace strell;
using testing::ElementsAre;
using tools::SampleAnnotationUtilities;

constexpr unsigned int kTextType = 2;

// Starts a server on its own database and folder, and connects one client with one attached viewer
// to it. Fields are built from top to bottom and destroyed in the opposite order, so their order
// matters: the folder and the database must exist before the server that is built from them, and
// the viewer and the client must go before the server does.
struct WithServer : testing::Test {
    void SetUp() override {
        writeFile(folder / "media", bytes);
        // The listener is set before the connection is made, so an event that comes right after
        // connecting finds the log in place.
        client.setEventListener(&events);
        ASSERT_TRUE(client.initialize());
        ASSERT_EQ(client.connect("127.0.0.1", host.server.getPort(), 5000), Client::CONNECTED);
        ASSERT_TRUE(client.attach(&conduit));
    }

    // Imports the file once more on each call. The offset is set on the returned description alone
    // and takes effect when that is acquired: 440'000 leaves the last 10'000 of the 450'000 bytes
    // to play.
    ArchiveInformation archiveFrom(unsigned long long offset) {
        ArchiveInformation archive = host.import(folder / "media");
        archive.setOffset(offset);
        return archive;
    }

    /// The events and offsets of an archive's annotations.
    std::vector<std::pair<int, unsigned long long>> history(const ArchiveInformation& archive) {
        std::list<AnnotationAction> actions;
        EXPECT_TRUE(client.query(actions, archive.getID()));
        std::vector<std::pair<int, unsigned long long>> steps;
        for (const AnnotationAction& action : actions) {
            steps.emplace_back(action.getEventID(), action.getOffset());
            // The query leaves the annotations and their payloads to the caller. The payload goes
            // first, because its pointer is read from the annotation.
            delete action.getAnnotation()->getPayload();
            delete action.getAnnotation();
        }
        return steps;
    }

    // Returns the recorder's offset and, if asked, whether it is still acquiring. It is meant for
    // polling: a failed request marks the test as failed but does not end it.
    static unsigned long long recorded(ServerConduitManager& recorder, bool* acquiring = nullptr) {
        auto type = ServerConduit::NO_SOURCE;
        bool isAcquiring = false;
        unsigned long long offset = 0;
        EXPECT_TRUE(recorder.getInformation(type, isAcquiring, offset));
        if (acquiring) *acquiring = isAcquiring;
        return offset;
    }

    const TemporaryDirectory folder;
    // With random content, a stretch taken from a wrong offset does not compare equal by chance.
    const Bytes bytes = randomBytes(450'000, 2);
    // Stands before the server so that it is destroyed after it, because the server is handed a
    // plain pointer to it.
    std::optional<UDPMediaDestination> relay;
    TestDatabase database;
    TestServer host{database.dataSource(), folder.path()};
    // The note is built with a pointer to this buffer, so the buffer has to come first.
    Buffer notePayload;
    Annotation note{0, kTextType, &notePayload, "anna", {3, 4}, 0};
    EventLog events;
    ServerManager client;
    Viewer viewer;
    ClientConduit& conduit = viewer.conduit;
};

TEST_F(WithServer, ImportsAnnotatesPlaysBackAndRemoves) {
    ServerConduitManager recorder;
    unsigned long long length = 0;
    ASSERT_TRUE(client.attach(recorder, "plain"));
    ASSERT_TRUE(recorder.import(folder / "media", false, 0, 5000, length));
    ASSERT_TRUE(recorder.startMediaAcquisition());
    bool acquiring = true;
    // `recorded` has filled `acquiring` by the time the right side of && reads it. Both conditions
    // are needed: the offset must reach the length that the import reported, and the acquisition
    // must have ended.
    ASSERT_TRUE(eventually([&] { return recorded(recorder, &acquiring) == length && !acquiring; }));
    ASSERT_TRUE(client.detachServerConduit(recorder.getNumber()));

    std::list<ArchiveInformation> archives;
    ASSERT_TRUE(client.query(archives));
    ASSERT_EQ(archives.size(), 1u);
    const ArchiveInformation archive = archives.front();
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 16384, false, 0));
    ASSERT_TRUE(SampleAnnotationUtilities::setText(&note, "white truck"));
    EXPECT_TRUE(conduit.create(&note, 1000, ""));
    EXPECT_TRUE(conduit.move(&note, 2000));
    EXPECT_EQ(viewer.play(), bytes);
    EXPECT_TRUE(events.sees(Event::END_OF_MEDIA));
    // No offset is given here, so the step is recorded where playback stopped, at the end of the
    // media. The history below therefore ends with 450'000, after 1000 for the creation and 2000
    // for the move.
    EXPECT_TRUE(conduit.clear(&note));
    EXPECT_THAT(history(archive),
                ElementsAre(std::pair(0, 1000), std::pair(1, 2000), std::pair(3, bytes.size())));

    std::list<QueryResult> found;
    ASSERT_TRUE(SampleAnnotationUtilities::queryTextAnnotation("truck", false, "AnnotationText",
                                                               &client, found));
    ASSERT_EQ(found.size(), 1U);
    // The data of a result belongs to the caller. The archive information is still read from the
    // result afterwards.
    delete found.front().getData();
    ArchiveInformation place;
    ASSERT_TRUE(found.front().getArchiveInformation(place));
    ASSERT_TRUE(conduit.acquireArchive(place, TCP, 16384, false, 0));
    // A found note leads to the place where it was created, 1000, and not to 2000, where it was
    // moved later.
    EXPECT_EQ(viewer.play(), slice(bytes, 1000, bytes.size()));

    EXPECT_EQ(viewer.remote.ask({1, Command::MEDIA_PROCESSOR, "processor"}), "processor");
    EXPECT_EQ(viewer.remote.ask({2, Command::SERVICE_COMMAND_HANDLER, "service"}), "service");
    // An archive cannot be removed while a conduit still has it as its source. Once the source is
    // replaced by none, removal succeeds, and the old description can no longer be acquired.
    EXPECT_FALSE(client.removeArchive(archive.getID()));
    ASSERT_TRUE(conduit.setMediaSource(nullptr, 1));
    EXPECT_TRUE(client.removeArchive(archive.getID()));
    EXPECT_FALSE(conduit.acquireArchive(archive, TCP, 16384, false, 0));
}

TEST_F(WithServer, PassesOverDeliveryPortsThatOtherProgramsUse) {
    Socket other;
    ASSERT_TRUE(other.create(Socket::TYPE_TCP));
    // Port 0 lets the system pick a free port. Listening on it keeps it occupied for the whole
    // test.
    ASSERT_TRUE(other.bind("127.0.0.1", 0));
    ASSERT_TRUE(other.listen(1));
    const unsigned short first = other.getPort();
    ASSERT_TRUE(host.server.stop());
    // The range begins with the occupied port, so the server has to move on to one of the nine
    // after it. The range is changed while the server is stopped, and the client must connect
    // again after the restart.
    ASSERT_TRUE(host.server.setArchiveDeliveryPortRange(first, first + 9));
    ASSERT_TRUE(host.server.start(0));
    ASSERT_EQ(client.connect("127.0.0.1", host.server.getPort(), 5000), Client::CONNECTED);
    ASSERT_TRUE(conduit.acquireArchive(archiveFrom(0), TCP, 16384, false, 0));
    EXPECT_EQ(viewer.play(), bytes);
}

TEST_F(WithServer, AClientThatHasJustConnectedHearsOfTheShutdown) {
    // From the second round on, the stop comes straight after a connect, before the client has
    // done anything else. A shutdown that it missed would leave it in the old connection when it
    // connects again. Many rounds give a rare timing a chance to occur.
    for (int round = 0; round < 20; ++round) {
        ASSERT_TRUE(host.server.stop());
        ASSERT_TRUE(host.server.start(0));
        ASSERT_EQ(client.connect("127.0.0.1", host.server.getPort(), 5000), Client::CONNECTED);
    }
}

TEST_F(WithServer, SeeksAndTurnsIntoContiguousStretches) {
    // The handler stalls with bytes held, while the server runs on to its end.
    viewer.media.packetLength = 188;
    // Lets the handler take `count` bytes, waits until the viewer stands at `offset`, then stops.
    // The three steps are joined by &&, so a failed start or wait skips the rest and the caller's
    // assertion reports it.
    const auto stallAfter = [&](std::size_t count, unsigned long long offset) {
        viewer.media.limit = count;
        return conduit.startMediaAcquisition() &&
               eventually([&] { return viewer.offset() == offset; }) &&
               conduit.stopMediaAcquisition();
    };
    ASSERT_TRUE(conduit.acquireArchive(archiveFrom(150'000), TCP, 4000, false, 0));
    // 188'000 bytes are 1000 packets of 188, and 150'000 + 188'000 gives 338'000.
    ASSERT_TRUE(stallAfter(188'000, 338'000));
    EXPECT_EQ(viewer.media.take(), slice(bytes, 150'000, 338'000));

    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    // The turn starts from where the handler stood, not from where the server had got to: 338'000
    // - 282'000 gives 56'000. The reverse stretch is compared in file order.
    ASSERT_TRUE(stallAfter(282'000, 56'000));
    EXPECT_EQ(viewer.media.take(), slice(bytes, 56'000, 338'000));

    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::FORWARD));
    viewer.media.limit = SIZE_MAX;
    EXPECT_EQ(viewer.play(), slice(bytes, 56'000, bytes.size()));
    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    EXPECT_EQ(viewer.play(), bytes);
}

TEST_F(WithServer, BytesThatAHandlerDropsAtATurnDoNotShiftTheOffset) {
    ASSERT_TRUE(conduit.acquireArchive(archiveFrom(400'000), TCP, 4000, false, 0));
    viewer.play();
    // Playback has reached 450'000. With 30'000 bytes that were never shown, the turn has to start
    // at 420'000, and the reverse run must deliver exactly the bytes below that.
    viewer.media.unshown = 30'000;
    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    EXPECT_EQ(viewer.offset(), 420'000U);
    EXPECT_TRUE(viewer.play() == slice(bytes, 0, 420'000));

    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::FORWARD));
    EXPECT_TRUE(viewer.play() == bytes);
}

TEST_F(WithServer, AHandlerMayAnnotateWhatItIsGiven) {
    const ArchiveInformation archive = archiveFrom(440'000);
    ASSERT_TRUE(SampleAnnotationUtilities::setText(&note, "seen"));
    // The note is created from inside the media callback, so the request to the server has to
    // complete while a delivery is still in progress. `std::exchange` returns true once and false
    // from then on, which gives one note however many pieces arrive; the lambda is mutable because
    // it changes its own flag.
    viewer.media.onMedia = [&, isFirst = true]() mutable {
        if (std::exchange(isFirst, false)) {
            EXPECT_TRUE(conduit.create(&note, ""));
        }
        return true;
    };
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4000, false, 0));
    viewer.play();
    // A note made during the first piece belongs to where that piece begins, 440'000, and not to
    // its end.
    EXPECT_THAT(history(archive), ElementsAre(std::pair(0, 440'000)));
}

TEST_F(WithServer, AnAnnotationMayHaveMegabytes) {
    const ArchiveInformation archive = archiveFrom(0);
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 16384, false, 0));
    // The text has 15 million characters, so the annotation has to survive the way to the server
    // and, in `history`, the way back. The number of entries is checked, not the text.
    ASSERT_TRUE(SampleAnnotationUtilities::setText(&note, std::string(15'000'000, 'a')));
    EXPECT_TRUE(conduit.create(&note, 1000, ""));
    EXPECT_EQ(history(archive).size(), 1u);
}

TEST_F(WithServer, AFullBufferIsNotTheEndOfTheMedia) {
    // The handler takes 1000 bytes while 10'000 are left to play. The server can thus report the
    // end of the media long before the viewer has seen it.
    viewer.media.limit = 1000;
    ASSERT_TRUE(conduit.acquireArchive(archiveFrom(440'000), TCP, 2000, false, 0));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    ASSERT_TRUE(events.sees(Event::END_OF_MEDIA));
    // The pause gives the receiving side time to run full before it is stopped.
    Thread::sleep(50);
    ASSERT_TRUE(conduit.stopMediaAcquisition());
    viewer.media.limit = SIZE_MAX;
    // The 1000 bytes held so far were not taken out, so they count as the beginning of what `play`
    // returns. A lost remainder would make it shorter than 10'000.
    EXPECT_EQ(viewer.play(), slice(bytes, 440'000, bytes.size()));
}

TEST_F(WithServer, PlaysOverUDPAndAgreesOnTheOffset) {
    viewer.media.packetLength = 188;
    ASSERT_TRUE(conduit.acquireArchive(archiveFrom(400'000), UDP, 1000, true, 0));
    EXPECT_EQ(viewer.play(), slice(bytes, 400'000, bytes.size()));
    unsigned long long offset = 0;
    EXPECT_EQ(conduit.getOffset(offset), ClientConduit::SYNCHRONIZED);
    EXPECT_NEAR(offset, bytes.size(), 1000);  // The last datagram's place.
}

TEST_F(WithServer, OverUDPAStalledHandlerIsFoundWhereItIsAndTurnsThere) {
    viewer.media.packetLength = 188;
    viewer.media.limit = 9400;
    ASSERT_TRUE(conduit.acquireArchive(archiveFrom(400'000), UDP, 1000, true, 0));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    ASSERT_TRUE(events.sees(Event::END_OF_MEDIA));
    // The event tells that the server is done, but not what the handler has received, so that is
    // awaited separately. 9400 bytes are 50 packets of 188.
    ASSERT_TRUE(eventually([&] { return viewer.media.size() == 9400; }));
    ASSERT_TRUE(conduit.stopMediaAcquisition());
    unsigned long long offset = 0;
    EXPECT_EQ(conduit.getOffset(offset), ClientConduit::SYNCHRONIZED);
    // The place reported is the handler's, 400'000 + 9400, although the server has already run to
    // 450'000.
    EXPECT_EQ(offset, 409'400U);

    // The held bytes are taken out first, so that the next `play` returns the reverse stretch
    // alone.
    viewer.media.take();
    viewer.media.limit = SIZE_MAX;
    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    EXPECT_TRUE(viewer.play() == slice(bytes, 0, 409'400));
}

TEST_F(WithServer, ImportsAndDeliversAtASecondAddress) {
    ASSERT_TRUE(client.disconnect());
    ASSERT_TRUE(host.server.stop());
    // The address is changed between stop and start. The client then has to use the same address,
    // and both the import and the UDP delivery run over it.
    host.server.setNetworkInterface("127.0.1.1");
    ASSERT_TRUE(host.server.start(0));
    ASSERT_EQ(client.connect("127.0.1.1", host.server.getPort(), 0), Client::CONNECTED);

    ServerConduitManager recorder;
    unsigned long long length = 0;
    ArchiveInformation archive;
    ASSERT_TRUE(client.attach(recorder, "plain"));
    ASSERT_TRUE(recorder.import(folder / "media", false, 0, 5000, length));
    ASSERT_TRUE(recorder.startMediaAcquisition());
    ASSERT_TRUE(client.query(archive, recorder.getNumber()));
    // The archive is described while it may still be growing, so the test waits for all 450'000
    // bytes before it plays the last 10'000.
    ASSERT_TRUE(eventually([&] { return recorded(recorder) == bytes.size(); }));
    archive.setOffset(440'000);
    ASSERT_TRUE(conduit.acquireArchive(archive, UDP, 1000, true, 0));
    EXPECT_EQ(viewer.play(), slice(bytes, 440'000, bytes.size()));
}

TEST_F(WithServer, RecordsLiveUDPWhileItIsWatched) {
    ServerConduitManager recorder;
    ASSERT_TRUE(client.attach(recorder, "plain"));
    // The feed is asked for with port 0. The number that was really assigned is learned from the
    // query for feeds below, and the camera sends there.
    ASSERT_TRUE(
        recorder.setSharedMediaSource(UDPMediaSourceInformation("127.0.0.1", 0), 65536, 1 << 21));
    ASSERT_TRUE(recorder.startMediaAcquisition());
    EXPECT_TRUE(events.sees(Event::SERVER_UDP_MEDIA_SOURCE_ADDED));
    std::list<ServerUDPMediaSourceInformation> feeds;
    ASSERT_TRUE(client.query(feeds));
    ASSERT_EQ(feeds.size(), 1u);
    ArchiveInformation archive;
    ASSERT_TRUE(client.query(archive, recorder.getNumber()));

    // On loopback there is no multicast, so the server passes each datagram on to the viewer.
    UDPMediaSource shared(0);
    shared.setNetworkInterface("127.0.0.1");
    // Declared after `shared` and so destroyed before it, because the conduit is given a pointer
    // to that source.
    Viewer watcher;
    ASSERT_TRUE(client.attach(&watcher.conduit));
    ASSERT_TRUE(watcher.conduit.setSharedMediaSource(&shared, recorder.getNumber(), 2048));
    ASSERT_TRUE(watcher.conduit.startMediaAcquisition());
    relay.emplace("127.0.0.1", shared.getPort());
    ASSERT_TRUE(host.server.getConduit(recorder.getNumber())->addMediaDestination(&*relay));

    const Clip clip({.frames = 40});
    const std::string remux = "-v error -i " + clip.path() + " -c copy -f mpegts ";
    // With -re, ffmpeg sends at the clip's own pace, so the recording is still growing when the
    // first viewer joins. A datagram of 1316 bytes holds seven transport stream packets of 188.
    Process camera(words("ffmpeg -re " + remux + "udp://127.0.0.1:" +
                         std::to_string(feeds.front().getPort()) + "?pkt_size=1316"));
    ASSERT_TRUE(eventually([&] { return recorded(recorder) > 0; }));
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 16384, false, 0));
    Bytes followed = viewer.play();  // As far as the archive has grown.
    EXPECT_FALSE(followed.empty());

    ASSERT_EQ(camera.wait().status, 0);
    // The same remux, written to standard output without pacing, gives the number of bytes that
    // the camera must have sent. Both the watcher and the recorder are held to it.
    const std::size_t sent = run(words("ffmpeg " + remux + "-")).size();
    ASSERT_TRUE(eventually([&] { return watcher.media.size() == sent; }));
    ASSERT_TRUE(eventually([&] { return recorded(recorder) == sent; }));
    const Bytes watched = watcher.media.take();
    EXPECT_EQ(frameHashes(Clip(watched).path()), frameHashes(clip.path()));

    unsigned long long offset = 0;
    EXPECT_EQ(watcher.conduit.getOffset(offset), ClientConduit::SYNCHRONIZED);
    EXPECT_NEAR(offset, sent, 1316);
    ASSERT_TRUE(SampleAnnotationUtilities::setText(&note, "live"));
    EXPECT_TRUE(watcher.conduit.create(&note, ""));
    // A note without an offset is placed exactly at the offset that the watcher has just reported,
    // even if that is up to one datagram away from the end.
    EXPECT_THAT(history(archive), ElementsAre(std::pair(0, offset)));

    ASSERT_TRUE(client.detachServerConduit(recorder.getNumber()));
    ASSERT_TRUE(events.sees(Event::SERVER_UDP_MEDIA_SOURCE_REMOVED));
    EXPECT_EQ(watcher.conduit.getMediaSourceType(), ClientConduit::OTHER);
    // The second playback starts where the first one ended. Joined together, the two must equal
    // what the watcher saw, so a gap or an overlap at the seam would show.
    archive.setOffset(followed.size());
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 16384, false, 0));
    std::ranges::copy(viewer.play(), std::back_inserter(followed));
    EXPECT_EQ(followed, watched);
}

TEST_F(WithServer, AChannelAtTheEndOfItsMediaStartsOnlyToLoop) {
    UDPMediaSource viewing(0);
    viewing.setNetworkInterface("127.0.0.1");
    ASSERT_TRUE(viewing.open());
    ChannelManager channel;
    ASSERT_TRUE(client.attach(channel));
    // True once the channel reports the end and has stopped delivering. The other values must be
    // passed because one call fills them all.
    const auto hasEnded = [&] {
        ArchiveInformation archive;
        std::string address;
        unsigned int port = 0, payloadLength = 0;
        unsigned long long offset = 0;
        unsigned char timeToLive = 0;
        bool isSet = false, delivering = false, ended = false, looping = false;
        EXPECT_TRUE(channel.getInformation(isSet, archive, address, port, delivering, offset, ended,
                                           looping, payloadLength, timeToLive));
        return ended && !delivering;
    };
    // The last 5000 bytes fit into four payloads of 1316, so the end comes soon.
    ASSERT_TRUE(channel.setMediaDestination(archiveFrom(bytes.size() - 5000), "127.0.0.1",
                                            viewing.getPort(), 1316, 1));
    ASSERT_TRUE(channel.startMediaDelivery());
    ASSERT_TRUE(eventually(hasEnded));
    // At the end there is nothing left to deliver, so a start is refused. With looping enabled the
    // same call succeeds, and the channel no longer counts as ended.
    EXPECT_FALSE(channel.startMediaDelivery());
    EXPECT_TRUE(channel.setLoopingEnabled(true));
    EXPECT_TRUE(channel.startMediaDelivery());
    EXPECT_FALSE(hasEnded());
}

TEST_F(WithServer, HandlesOutliveAConnectionButNotTheServer) {
    ChannelManager oldChannel, newChannel;
    ServerConduitManager oldRecorder, newRecorder;
    ASSERT_TRUE(client.attach(oldChannel));
    ASSERT_TRUE(client.attach(oldRecorder, "plain"));
    const UDPMediaSourceInformation feed("", 0);
    ASSERT_TRUE(client.disconnect());
    ASSERT_EQ(client.connect("127.0.0.1", host.server.getPort(), 5000), Client::CONNECTED);
    // The client is connected to the same server again, so handles from before the disconnect
    // still work.
    EXPECT_TRUE(oldChannel.setLoopingEnabled(true));
    EXPECT_TRUE(oldRecorder.setSharedMediaSource(feed, 65536, 0));

    // As after a restart, the other server numbers from 0 again.
    const TemporaryDirectory home;
    TestDatabase store;
    TestServer restarted(store.dataSource(), home.path());
    ASSERT_TRUE(client.disconnect());
    ASSERT_EQ(client.connect("127.0.0.1", restarted.server.getPort(), 5000), Client::CONNECTED);
    ServerManager other;
    ChannelManager othersChannel;
    ServerConduitManager othersRecorder;
    ASSERT_TRUE(other.initialize());
    ASSERT_EQ(other.connect("127.0.0.1", restarted.server.getPort(), 5000), Client::CONNECTED);
    ASSERT_TRUE(other.attach(othersChannel));
    ASSERT_TRUE(other.attach(othersRecorder, "plain"));
    // The old handles carry numbers that now belong to the other client's channel and conduit.
    // Detaching by them has to fail, and the two calls of the other client that follow prove that
    // its handles were left alone.
    EXPECT_FALSE(client.detachChannel(oldChannel.getNumber()));
    EXPECT_FALSE(client.detachServerConduit(oldRecorder.getNumber()));
    EXPECT_TRUE(other.detachChannel(othersChannel.getNumber()));
    EXPECT_TRUE(other.detachServerConduit(othersRecorder.getNumber()));

    ASSERT_TRUE(client.attach(newChannel));
    ASSERT_TRUE(client.attach(newRecorder, "plain"));
    // New handles on this server may have the same numbers as the old ones. An old handle must
    // still be refused, rather than act on the new one.
    EXPECT_FALSE(oldChannel.setLoopingEnabled(true));
    EXPECT_TRUE(newChannel.setLoopingEnabled(true));
    EXPECT_FALSE(oldRecorder.setSharedMediaSource(feed, 65536, 0));
    EXPECT_TRUE(newRecorder.setSharedMediaSource(feed, 65536, 0));
}

TEST_F(WithServer, SurvivesTheServerStoppingUnderManyCallers) {
    const ArchiveInformation archive = archiveFrom(0);
    std::atomic<int> rounds = 0;
    const auto churn = [&] {
        // Each pass builds a viewer, uses it and destroys it. Apart from attaching, the results
        // are ignored, because the server may stop between two calls. The loop ends when the
        // client notices that the connection is gone.
        while (client.isConnected()) {
            Viewer passing;
            std::list<ArchiveInformation> archives;
            EXPECT_TRUE(client.attach(&passing.conduit));
            passing.conduit.acquireArchive(archive, TCP, 4000, false, 0);
            passing.conduit.startMediaAcquisition();
            passing.remote.ask({1, Command::MEDIA_PROCESSOR, "hello"});
            client.query(archives);
            ++rounds;
        }
    };
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4000, true, 0));
    std::vector<std::future<void>> callers;
    for (int count = 0; count < 4; ++count) {
        callers.push_back(std::async(std::launch::async, churn));
    }
    // Twelve rounds in total, three per caller on average, make sure that the callers are busy
    // when the server stops.
    EXPECT_TRUE(eventually([&] { return rounds >= 12; }));

    EXPECT_TRUE(host.server.stop());
    EXPECT_TRUE(events.sees(Event::SERVER_SHUTDOWN));
    // The future of `std::async` waits for its thread when it is destroyed, so this line returns
    // once all four callers have left their loops. A call that never came back from the shutdown
    // would hang here.
    callers.clear();
    EXPECT_EQ(conduit.getMediaSourceType(), ClientConduit::NONE);

    ASSERT_TRUE(host.server.start(0));
    ASSERT_EQ(client.connect("127.0.0.1", host.server.getPort(), 0), Client::CONNECTED);
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 16384, false, 0));
    EXPECT_EQ(viewer.play(), bytes);
}

}  // namespace
}  // namespace quarnel::test
