// Conduits and controls without any server.

#include <gmock/gmock.h>

#include "quarnel/strell/client/Client.h"
#include "quarnel/strell/media/FileMediaSource.h"
#include "quarnel/strell/media/UDPMediaDestination.h"
#include "quarnel/strell/media/UDPMediaSource.h"
#include "tests/core/src/strell/client/Doubles.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/server/TestServer.h"

namespace quarnel::test {
namespace {

using namespace strell;
using testing::ElementsAre;

// Gives each test an initialized client with one attached conduit and a file of 50,000 bytes, but
// no connection. The order of the members matters: the viewer goes before the client, and the
// client before the listener it was given.
struct LocalMedia : testing::Test {
    void SetUp() override {
        writeFile(folder / "media", bytes);
        client.setEventListener(&events);
        ASSERT_TRUE(client.initialize());
        ASSERT_TRUE(client.attach(&conduit));
    }

    std::list<unsigned int> attachedNumbers() {
        // The 99 has to vanish: the call must replace what the list holds, not add to it.
        std::list<unsigned int> numbers{99};
        EXPECT_TRUE(client.getAttachedConduitNumbers(numbers));
        return numbers;
    }

    const TemporaryDirectory folder;
    const Bytes bytes = randomBytes(50'000, 1);
    FileMediaSource file{folder / "media"};
    EventLog events;
    Client client;
    Viewer viewer;
    ClientConduit& conduit = viewer.conduit;
};

TEST_F(LocalMedia, OffersUntakenBytesAgainInBothDirections) {
    // 50,000 bytes are 265 packets of 188 and 180 bytes over. Bytes left over from one delivery
    // have to come again with the next, and the last 180 pass only because the end of the media
    // lifts the whole-packet rule.
    viewer.media.packetLength = 188;
    ASSERT_TRUE(conduit.setMediaSource(&file, 1000));
    EXPECT_EQ(conduit.getMediaSourceType(), ClientConduit::OTHER);
    EXPECT_EQ(viewer.play(), bytes);
    EXPECT_EQ(viewer.offset(), bytes.size());

    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    EXPECT_EQ(viewer.play(), bytes);
    EXPECT_EQ(viewer.offset(), 0U);
}

TEST_F(LocalMedia, TurnsAtTheLastByteTaken) {
    // The limit is no multiple of 1000, so the handler stops taking in the middle of a block. The
    // acquisition goes on without progress, and the offset rests at 12,345 until the stop.
    viewer.media.limit = 12'345;
    ASSERT_TRUE(conduit.setMediaSource(&file, 1000));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    EXPECT_FALSE(conduit.startMediaAcquisition());
    ASSERT_TRUE(eventually([&] { return viewer.offset() == 12'345; }));
    ASSERT_TRUE(conduit.stopMediaAcquisition());
    EXPECT_FALSE(conduit.stopMediaAcquisition());

    viewer.media.limit = SIZE_MAX;
    // The turn empties the collector, so play returns only what came in reverse. Bytes that were
    // offered but not taken before the turn must not be among it.
    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    EXPECT_EQ(viewer.play(), slice(bytes, 0, 12'345));
}

TEST_F(LocalMedia, UntakenBytesLeaveRoomForAWholeDatagram) {
    // Port 0 leaves the choice to the system, so the sender below has to ask the source for its
    // port.
    UDPMediaSource feed(0);
    feed.setNetworkInterface("127.0.0.1");
    viewer.media.packetLength = 188;
    ASSERT_TRUE(conduit.setMediaSource(&feed, 200));
    ASSERT_TRUE(conduit.startMediaAcquisition());

    // These are 5640 bytes, far more than the 200 given to setMediaSource. A datagram read into
    // too little room loses its tail, so one cut would spoil the comparison.
    const Bytes packets = slice(bytes, 0, 30 * 188);
    UDPMediaDestination camera("127.0.0.1", feed.getPort());
    unsigned int written = 0;
    EXPECT_TRUE(camera.open());
    camera.write(packets.data(), packets.size(), written, false);
    eventually([&] { return viewer.media.size() == packets.size(); });
    EXPECT_TRUE(viewer.media.take() == packets);
    // The feed is a local that dies before the fixture does, so the conduit must let go of it
    // here.
    client.detach(&conduit);
}

TEST_F(LocalMedia, RefusesWhatItCannotDo) {
    FileMediaSource missing(folder / "missing");
    Annotation note;
    unsigned long long offset = 0;
    // Without a source there is nothing to start and no offset, and without a connection there is
    // no archive.
    EXPECT_FALSE(conduit.startMediaAcquisition());
    EXPECT_FALSE(conduit.setMediaSource(&file, 0));
    EXPECT_EQ(conduit.getOffset(offset), ClientConduit::FAILED);
    EXPECT_FALSE(conduit.acquireArchive({{}, "", "plain", "", 0}, TCP, 1000, false, 0));

    ASSERT_TRUE(conduit.setMediaSource(&file, 1000));
    EXPECT_FALSE(conduit.create(&note, ""));
    EXPECT_TRUE(conduit.setPlaybackSpeed(SPEED_8X));
    EXPECT_EQ(viewer.media.speed, SPEED_8X);
    // A source that fails to open still displaces the one before: the conduit ends up with none,
    // and the old file is closed.
    EXPECT_FALSE(conduit.setMediaSource(&missing, 1000));
    EXPECT_EQ(conduit.getMediaSourceType(), ClientConduit::NONE);
    EXPECT_FALSE(file.isOpen());
}

TEST_F(LocalMedia, AHandlerMayAskButNotSteerAndItsRefusalIsAnEvent) {
    // Called from within a delivery, where the offset may be asked but a stop is refused. If the
    // file comes in blocks of 1000, the calls at 0, 1000 and 2000 pass, and the one at 3000 sends
    // event 77 and refuses.
    viewer.media.onMedia = [&] {
        EXPECT_FALSE(conduit.stopMediaAcquisition());
        if (viewer.offset() < 3000) return true;
        Buffer payload;
        payload.write("!");
        Event event(77, &payload);
        EXPECT_TRUE(viewer.media.sendEvent(event));
        return false;
    };
    ASSERT_TRUE(conduit.setMediaSource(&file, 1000));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    ASSERT_TRUE(events.sees(Event::MEDIA_HANDLING_ERROR));
    EXPECT_THAT(events.entries(),
                ElementsAre(EventLog::Entry{Event::CLIENT, 77, {'!'}},
                            EventLog::Entry{Event::CLIENT, Event::MEDIA_HANDLING_ERROR}));
    EXPECT_FALSE(conduit.isAcquiringMedia());

    // The collector still holds what it took before the refusal, so the result equals the file
    // only if the refused bytes come again, and come once.
    viewer.media.onMedia = nullptr;
    EXPECT_EQ(viewer.play(), bytes);
}

TEST_F(LocalMedia, ControlsReachTheirOwnHandler) {
    // Collector::block is true for ID 1 alone, so these two commands take different ways through
    // the client and must give the same echo.
    EXPECT_EQ(viewer.remote.ask({1, Command::CLIENT_MEDIA_HANDLER, "in line"}), "in line");
    EXPECT_EQ(viewer.remote.ask({2, Command::CLIENT_MEDIA_HANDLER, "aside"}), "aside");
    EXPECT_EQ(viewer.remote.ask({1, Command::MEDIA_PROCESSOR, "no server"}), "not sent");
    EXPECT_EQ(viewer.remote.ask({1, 6, "no such place"}), "not sent");
}

TEST_F(LocalMedia, NumbersConduitsAndUndoesFailedAttachments) {
    Collector handler;
    Remote first;
    // The list starts with a free control and ends with one that the fixture's conduit already
    // has. The refusal must release the first and leave the last attached.
    ClientConfiguration greedy("plain", &handler, {&first, nullptr, &viewer.remote}, {});
    ClientConduit refused(&greedy);
    EXPECT_FALSE(client.attach(&refused));
    EXPECT_FALSE(first.isAttached());
    EXPECT_EQ(handler.getServiceID(), "");
    EXPECT_TRUE(viewer.remote.isAttached());
    EXPECT_FALSE(client.attach(&conduit));
    EXPECT_FALSE(client.detach(&refused));  // Its number, 0, is also that of ours.

    ASSERT_TRUE(client.attach(&first, "plain"));
    EXPECT_FALSE(client.getConduit(1)->setMediaSource(&file, 1000));
    {
        Remote passing;
        ASSERT_TRUE(client.attach(&passing, "plain"));
        // The control `passing` takes its conduit, number 2, with it when it is destroyed at the
        // end of this block.
        EXPECT_THAT(attachedNumbers(), ElementsAre(0, 1, 2));
    }
    EXPECT_TRUE(client.detach(&first));
    EXPECT_TRUE(client.detach(0U));
    EXPECT_EQ(client.getConduit(0), nullptr);
    ASSERT_TRUE(client.attach(&conduit));
    // Numbers are not given out twice: 0, 1 and 2 are free again by now, yet the conduit becomes
    // 3.
    EXPECT_THAT(attachedNumbers(), ElementsAre(3));
}

}  // namespace
}  // namespace quarnel::test
