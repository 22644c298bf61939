/*
 * Runs a server and a client in one process and sends a transport stream through both over the
 * local network. The fixture's `serve` sets up the service with the factory a test chooses,
 * imports a clip and connects the client; a test then acquires the archive, plays it and looks at
 * what the viewer and the listener gathered. Two factories stand for two services: one adds
 * annotations to the stream, the other transcodes its video. Other tests record from sockets or
 * files while the client follows, or let a channel send in a loop. Callbacks come from other
 * threads, so tests wait on atomic flags.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "quarnel/base/Logger.h"
#include "quarnel/strell/client/Client.h"
#include "quarnel/strell/client/ClientConfiguration.h"
#include "quarnel/strell/database/AnnotationDeliverer.h"
#include "quarnel/strell/media/FileMediaSource.h"
#include "quarnel/strell/media/UDPMediaDestination.h"
#include "quarnel/strell/media/UDPMediaSource.h"
#include "quarnel/strell/protocol/AnnotationHandler.h"
#include "quarnel/strell/protocol/MediaListener.h"
#include "quarnel/strell/server/Channel.h"
#include "quarnel/strell/tools/MPEG2TSClientMediaHandler.h"
#include "quarnel/strell/tools/MPEG2TSControl.h"
#include "quarnel/strell/tools/MPEG2TSMediaProcessorFactory.h"
#include "quarnel/strell/tools/MPEG2TSSchema.h"
#include "quarnel/strell/tools/MPEG2TSServerMediaHandler.h"
#include "quarnel/strell/tools/MPEG2TSTranscoderControl.h"
#include "quarnel/strell/tools/MPEG2TSTranscoderMediaProcessor.h"
#include "quarnel/strell/tools/SampleAnnotationUtilities.h"
#include "tests/core/src/strell/tools/Viewing.h"
#include "tests/support/archive/TestDatabase.h"
#include "tests/support/server/TestServer.h"

// The transport stream service between a real server and a real client.
namespace quarnel::strell::tools {
namespace {

using namespace test;

constexpr char kService[] = "video";
// The factory sends annotations on this PID and the viewer picks them out by it, so both have to
// use the one constant.
constexpr unsigned short kAnnotationPID = 600;

struct VideoSchema : MPEG2TSSchema {
    std::string getServiceID() const override { return kService; }
};

// Makes processors for the annotation PID whose deliverers read from the server's own annotation
// manager, the place where a client's annotations have to arrive to be seen.
struct AnnotatingFactory : MPEG2TSMediaProcessorFactory {
    explicit AnnotatingFactory(Server* server)
        : MPEG2TSMediaProcessorFactory(server, kAnnotationPID) {}

    AnnotationDeliverer* allocateAnnotationDeliverer() override {
        return new AnnotationDeliverer(getServer()->getAnnotationManager());
    }
};

/// Encodes a picture as one byte: its width.
class WidthEncoder : public codecs::VideoEncoder {
public:
    bool isInitialized() const override { return true; }
    bool initialize() override { return true; }
    bool encode(const Image& image, std::uint64_t) override { return encode(image); }
    bool encode(const Image& image) override {
        // One byte goes into the buffer per picture, and `encode` reports failure if it is refused
        // or could not be stored.
        return !refuses && _ready.write(std::string(1, static_cast<char>(image.getWidth()))) == 1;
    }
    bool finish() override { return true; }
    bool write(Buffer& out, std::uint64_t&, bool& timed) override {
        // Tells the caller that the time stamp was not set and must not be used.
        timed = false;
        return write(out);
    }
    // Gives out one byte at a time, so a picture stays one unit; false means that none is waiting.
    bool write(Buffer& out) override { return _ready.read(out, 1) == 1; }
    bool write(unsigned char*, unsigned int, unsigned int&) override { return false; }
    bool reset() override { return true; }

    // Lets a test play an encoder that fails on each picture.
    bool refuses = false;

private:
    Buffer _ready;
};

/// For one delivery at a time.
struct TranscodingFactory : MediaProcessorFactory {
    MediaProcessor* allocate() override {
        // The character 'x' has the value 120, so pictures become 120 wide and 64 high, and
        // `WidthEncoder` turns each into the text "x". The processor points to the codecs of this
        // factory, which therefore has to outlive it.
        return new MPEG2TSTranscoderMediaProcessor(&decoder, &encoder, Size('x', 64));
    }
    void deallocate(MediaProcessor* processor) override { delete processor; }

    codecs::mpeg2::VideoDecoder decoder;
    WidthEncoder encoder;
};

// Gathers pictures as its base does and, beside them, the annotations and the payloads of the
// video packets.
struct AnnotationViewer : Viewer<MPEG2TSClientMediaHandler> {
    // The thread is ended first, because its callbacks use the members below, which are gone once
    // this destructor is through.
    ~AnnotationViewer() override {
        exitThread();
        handler.reset();
    }
    void onOtherPESPacket(codecs::mpeg2::PESPacket* packet, unsigned short pid) override {
        if (pid == kAnnotationPID) handler.updateList(*packet->getPayload());
    }
    void onVideoPID(codecs::mpeg2::PESPacket* packet) override {
        // Each packet replaces the text of the one before, cut off at 188 bytes; the number of
        // packets is counted apart.
        packet->getPayload()->read(lastVideoPayload, 188);
        ++videoPackets;
    }

    std::string lastVideoPayload;
    std::atomic<int> videoPackets = 0;
    // The handler gets pointers to the lock and the list, so both are declared before it and
    // outlive it.
    Semaphore lock;
    AnnotationHandler::List annotations;
    AnnotationHandler handler{&lock, &annotations};
};

struct Listener : MediaListener {
    void mediaUpdated(unsigned int) override { ++updates; }
    // `atEnd` runs before the flag is set, so a test that waits for `ended` goes on after the
    // callback has returned, unless the callback sets the flag itself.
    void endOfMedia() override {
        if (atEnd) atEnd();
        ended = true;
    }
    // Runs on the thread that reports the end, not on that of the test. Has to be set before the
    // play starts.
    std::function<void()> atEnd;

    std::atomic<int> updates = 0;
    std::atomic<bool> ended = false;
};

class TransportService : public testing::Test {
protected:
    // Cuts the ties between conduit, client and server while all members still exist; this also
    // covers tests that an assertion ended early.
    ~TransportService() override {
        client.detach(&conduit);
        client.disconnect();
        server.stop();
    }

    /// Offers the service, imports the clip, and connects the client.
    void serve(MediaProcessorFactory& factory) {
        // Built here and not as a member initializer, because the factory differs from test to
        // test.
        service.emplace(kService, nullptr, &factory, &host.payloads, std::list<std::string>());
        ASSERT_TRUE(server.support(&*service));

        ServerConfiguration* recording = schema.allocateServerConfiguration(&server);
        {
            // The block ends the importer before the configuration it points to is given back.
            ServerConduit importer(recording);
            unsigned long long length = 0;
            ASSERT_TRUE(server.attach(&importer));
            ASSERT_TRUE(importer.import(clip.path(), false, length));
            ASSERT_TRUE(importer.startMediaAcquisition());
            // The import runs in the background, and the archive is complete only when the
            // acquisition has stopped.
            ASSERT_TRUE(eventually([&] { return !importer.isAcquiringMedia(); }));
        }
        schema.deallocateServerConfiguration(recording);

        std::list<ArchiveInformation> archives;
        ASSERT_TRUE(client.initialize());
        ASSERT_EQ(client.connect("127.0.0.1", server.getPort(), 0), Client::CONNECTED);
        ASSERT_TRUE(client.attach(&conduit));
        ASSERT_TRUE(client.query(archives));
        // The import above made the one archive of this fresh database, so the last in the list is
        // the clip.
        archive = archives.back();
    }

    // Waits for `ended`, which nothing resets: before a second play the test has to clear it, or
    // this returns at once.
    void playToTheEnd() {
        ASSERT_TRUE(conduit.startMediaAcquisition());
        ASSERT_TRUE(eventually([&] { return listener.ended.load(); }));
    }

    const Clip clip{mpeg2Recipe()};
    TemporaryDirectory folder;
    TestDatabase database;
    TestServer host{database.dataSource(), folder.path()};
    Server& server = host.server;
    VideoSchema schema;
    AnnotatingFactory annotating{&server};
    TranscodingFactory transcoding;
    std::optional<Service> service;
    ArchiveInformation archive;

    AnnotationViewer viewer;
    Listener listener;
    MPEG2TSControl control;
    MPEG2TSTranscoderControl transcoder;
    // Holds pointers to the viewer, the controls and the listener, and is itself used by the
    // conduit, so it stands between them.
    ClientConfiguration configuration{kService, &viewer, {&control, &transcoder}, {&listener}};
    Client client;
    ClientConduit conduit{&configuration};
};

TEST_F(TransportService, AClientSeesFfmpegsPicturesAndItsAnnotation) {
    ASSERT_NO_FATAL_FAILURE(serve(annotating));
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, true, 0));
    Buffer payload;
    Annotation annotation(0, 2, &payload, "me", {3, 4}, 0);
    SampleAnnotationUtilities::setText(&annotation, "a lorry");
    // Created by the client after it acquired the archive and before the play, at an offset in the
    // middle of the clip, so the delivery has to pick it up on its way.
    ASSERT_TRUE(conduit.create(&annotation, 20000, ""));

    playToTheEnd();
    expectSamePictures(viewer.pixels, decodeVideo(clip.path()));
    // The number belongs to the clip: another recipe changes it here and in the transcoding test.
    EXPECT_EQ(listener.updates, 28);
    std::string text;
    ASSERT_EQ(viewer.annotations.size(), 1u);
    EXPECT_TRUE(SampleAnnotationUtilities::getText(viewer.annotations.front(), text));
    EXPECT_EQ(text, "a lorry");
}

TEST_F(TransportService, AClientSeesAnyNumberOfAnnotations) {
    ASSERT_NO_FATAL_FAILURE(serve(annotating));
    Buffer payload;
    Annotation annotation(0, 2, &payload, "me", {}, 0);
    // The sizes 1, 5001 and so on up to 95001 give 20 annotations, with texts of 1, 5001, 10001
    // and 15001 bytes in turn. All lie at offset 0, so they are due at the same moment.
    for (int size = 1; size <= 100'000; size += 5000) {
        SampleAnnotationUtilities::setText(&annotation, std::string(size % 20'000, 'x'));
        ASSERT_TRUE(host.annotations.create(annotation, archive.getID(), 0, ""));
    }
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, true, 0));
    playToTheEnd();
    EXPECT_EQ(viewer.annotations.size(), 20u);
}

TEST_F(TransportService, AnAnnotatedStreamTurnsAtItsEnd) {
    ASSERT_NO_FATAL_FAILURE(serve(annotating));
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, false, 0));
    Buffer payload;
    Annotation annotation(0, 2, &payload, "me", {}, 0);
    SampleAnnotationUtilities::setText(&annotation, std::string(5000, 'x'));
    ASSERT_TRUE(conduit.create(&annotation, 20000, ""));
    // Sets the flag ahead of time, so that the test goes on and turns the stream while this
    // callback is still asleep.
    listener.atEnd = [&] {
        listener.ended = true;
        Thread::sleep(50);  // The stream turns while its end is still being told.
    };
    playToTheEnd();

    unsigned long long offset = 0;
    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    // Turning alone must not start the delivery again.
    EXPECT_FALSE(conduit.isAcquiringMedia());
    conduit.getOffset(offset);
    // The offset counts bytes of the recording. The annotation put more than 5000 further bytes
    // into the delivery, and they must not show here.
    EXPECT_EQ(offset, clip.bytes().size());
}

TEST_F(TransportService, ACopyOfAControlIsDetached) {
    ASSERT_TRUE(client.initialize());
    ASSERT_TRUE(client.attach(&conduit));
    // The attachment belongs to the object and not to its value: a copy starts without one, and
    // assigning to an attached control leaves it attached.
    EXPECT_FALSE(MPEG2TSControl(control).isAttached());
    EXPECT_FALSE(MPEG2TSTranscoderControl(transcoder).isAttached());
    control = MPEG2TSControl();
    EXPECT_TRUE(control.isAttached());
}

TEST_F(TransportService, TheControlFindsThePacketThatFfprobeNames) {
    ASSERT_NO_FATAL_FAILURE(serve(annotating));
    const ProbedPacket packet = probePackets(clip.path()).at(10);
    unsigned long long offset = 0;
    unsigned long long pts = 0;
    // Without an archive there is nothing to search, so the call has to fail.
    EXPECT_FALSE(control.getPTSOffset(offset, pts, *packet.pts));

    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, false, 0));
    ASSERT_TRUE(control.getPTSOffset(offset, pts, *packet.pts));
    // ffprobe gives the place of the packet in the file, and the recording has the same bytes, so
    // the offsets have to agree exactly.
    EXPECT_EQ(static_cast<std::int64_t>(offset), packet.position);
    EXPECT_EQ(static_cast<std::int64_t>(pts), packet.pts);
    // The service runs with the annotating factory, whose processors do not transcode, so the
    // control's request is refused.
    EXPECT_FALSE(transcoder.enableTranscoding());
}

TEST_F(TransportService, DetachingEndsThePlayOfWhatIsStillBuffered) {
    ASSERT_NO_FATAL_FAILURE(serve(annotating));
    // With timing on, the pictures are shown at their own pace, so the client still holds some
    // when the server has sent the last byte.
    viewer.setTimingEnabled(true);
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, true, 0));
    ASSERT_TRUE(conduit.startMediaAcquisition());
    // Waits for the end of the delivery and not for `ended`, which would come after the buffer has
    // been played.
    ASSERT_TRUE(eventually([&] { return !conduit.isAcquiringMedia(); }));
    ASSERT_TRUE(client.detach(&conduit));
    EXPECT_FALSE(viewer.isActive());
}

TEST_F(TransportService, AListenerOnTheBufferThreadMayAnnotateButNotSteer) {
    ASSERT_NO_FATAL_FAILURE(serve(annotating));
    // Runs on the thread that plays the buffer. Storing an annotation has to work from there,
    // while a call that would replace what is being played has to be refused. `ended` is set after
    // this returns, so the checks are done before the test finishes.
    listener.atEnd = [&] {
        Buffer payload;
        Annotation annotation(0, 2, &payload, "me", {}, 0);
        SampleAnnotationUtilities::setText(&annotation, "the end");
        EXPECT_TRUE(conduit.create(&annotation, ""));
        EXPECT_FALSE(conduit.acquireArchive(archive, TCP, 4096, true, 0));
    };
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, true, 0));
    playToTheEnd();
}

TEST_F(TransportService, TheControlFindsPacketsOfARecordingAsItGrows) {
    ASSERT_NO_FATAL_FAILURE(serve(annotating));
    // Port 0 lets the system choose a free one, which `getPort` then tells the camera.
    UDPMediaSource feed(0);
    UDPMediaSource watched(0);
    feed.setNetworkInterface("127.0.0.1");
    watched.setNetworkInterface("127.0.0.1");
    MPEG2TSServerMediaHandler handler;
    ServerConfiguration recording(kService, &handler);
    ServerConduit recorder(&recording);
    ASSERT_TRUE(server.attach(&recorder));
    ASSERT_TRUE(recorder.setSharedMediaSource(&feed, true, 2048));
    ASSERT_TRUE(recorder.startMediaAcquisition());
    UDPMediaDestination camera("127.0.0.1", feed.getPort());
    ASSERT_TRUE(camera.open());
    // Joins the client to the recorder by its number, so the client watches the recording while it
    // is being made.
    ASSERT_TRUE(conduit.setSharedMediaSource(&watched, recorder.getNumber(), 2048));

    const Bytes stream = clip.bytes();
    const auto packets = probePackets(clip.path());
    // Kept over both rounds: the second goes on where the first stopped, and the recording grows
    // under the client.
    std::size_t sent = 0;
    for (const int sought : {5, 20}) {
        // Packet by packet, so that no datagram is lost.
        for (; std::cmp_less(sent, *packets.at(sought + 3).position); sent += 188) {
            unsigned int written = 0;
            unsigned long long recorded = 0;
            camera.write(&stream[sent], 188, written, false);
            // The next packet waits until the recording has gone past the start of this one.
            EXPECT_TRUE(
                eventually([&] { return recorder.getOffset(recorded) && recorded > sent; }));
        }
        unsigned long long offset = 0;
        unsigned long long pts = 0;
        // The packet sought lies three before the end of what has been sent so far, so it is in
        // the recording while later ones are not.
        EXPECT_TRUE(control.getPTSOffset(offset, pts, *packets[sought].pts));
        EXPECT_EQ(static_cast<std::int64_t>(offset), packets[sought].position);
    }
    // The sources and the recorder are local and are destroyed before the fixture, whose own
    // detach would come too late for them.
    client.detach(&conduit);
}

TEST_F(TransportService, AClientGoesOnWhereARecordingHasGrown) {
    ASSERT_NO_FATAL_FAILURE(serve(annotating));
    const Clip whole({.video = "mpeg2video", .keyInterval = 30});
    const Bytes stream = whole.bytes();
    const auto cut = stream.begin() + stream.size() / 2;  // within a picture
    const Clip begin(Bytes(stream.begin(), cut));
    const Clip end(Bytes(cut, stream.end()));
    FileMediaSource first(begin.path(), 0);
    FileMediaSource second(end.path(), 0);
    MPEG2TSServerMediaHandler handler;
    ServerConfiguration recording(kService, &handler);
    ServerConduit recorder(&recording);
    // Records one source to its end; true means that it started and has stopped by itself.
    const auto record = [&] {
        return recorder.startMediaAcquisition() &&
               eventually([&] { return !recorder.isAcquiringMedia(); });
    };
    ASSERT_TRUE(server.attach(&recorder));
    ASSERT_TRUE(recorder.setMediaSource(&first, true, 4096));
    ASSERT_TRUE(record());
    // Replaces the imported clip by the first half, which is what the client plays now.
    ASSERT_TRUE(client.query(archive, recorder.getNumber()));
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, false, 0));
    playToTheEnd();

    // Given the existing archive, the recorder appends to it, so the second half follows the first
    // without a gap.
    ASSERT_TRUE(recorder.setMediaSource(&second, archive, 4096));
    ASSERT_TRUE(record());
    // Still true from the first play; without this the wait below would end before the second half
    // arrives.
    listener.ended = false;
    playToTheEnd();
    // `pixels` holds the pictures of both plays. The one that was cut in two has to be there
    // whole, so the client must keep its first part until the rest comes.
    expectSamePictures(viewer.pixels, decodeVideo(whole.path()));
}

TEST_F(TransportService, ALoopingChannelDecodesInFfmpeg) {
    ASSERT_NO_FATAL_FAILURE(serve(annotating));
    const auto once = frameHashes(clip.path());
    // Two rounds of the clip have to decode to its frames twice over, with nothing lost or damaged
    // at the seam.
    auto twice = once;
    twice.insert(twice.end(), once.begin(), once.end());
    const std::size_t twoLoops = 2 * clip.bytes().size();
    Channel channel;
    channel.setLoopingEnabled(true);
    ASSERT_TRUE(server.attach(&channel));

    // 1316 is seven packets of 188 bytes, while 40 is less than one and no divisor of it, so
    // packets are split over datagrams.
    for (const unsigned int payloadLength : {40u, 1316u}) {
        SCOPED_TRACE(payloadLength);
        UDPMediaSource receiver(0);
        receiver.setNetworkInterface("127.0.0.1");
        // Datagrams that find the buffer full are lost, and the test reads them in bursts, so
        // there is 1 MiB of room.
        receiver.setReceiveBufferLength(1 << 20);
        // Open before the delivery starts, so that the first datagrams have somewhere to go.
        ASSERT_TRUE(receiver.open());
        ASSERT_TRUE(channel.setMediaDestination(archive, "127.0.0.1", receiver.getPort(),
                                                payloadLength, 1));
        ASSERT_TRUE(channel.startMediaDelivery());

        Bytes received;
        ASSERT_TRUE(eventually([&] {
            Bytes datagram(payloadLength);
            unsigned int length = 0;
            // Each poll empties the socket without waiting and stops as soon as two rounds are
            // there, since the channel goes on sending.
            do {
                receiver.acquire(datagram.data(), datagram.size(), length, false);
                received.insert(received.end(), datagram.begin(), datagram.begin() + length);
            } while (length > 0 && received.size() < twoLoops);
            return received.size() >= twoLoops;
        }));
        // The last datagram may reach into the third round, whose frames would not match.
        received.resize(twoLoops);
        EXPECT_EQ(frameHashes(Clip(received).path()), twice);
    }
}

TEST_F(TransportService, TheControlSwitchesTranscodingOn) {
    ASSERT_NO_FATAL_FAILURE(serve(transcoding));
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, false, 0));
    ASSERT_TRUE(transcoder.enableTranscoding());
    playToTheEnd();
    // The width of 120 from the factory comes back as "x", so the video was decoded, scaled and
    // encoded on the server. The sounds show that the rest of the stream still gets through.
    EXPECT_EQ(viewer.lastVideoPayload, "x");
    EXPECT_EQ(viewer.videoPackets, 28);
    EXPECT_GT(viewer.sounds, 0);
}

TEST_F(TransportService, TheLogTellsWhyATranscodedStreamIsEmpty) {
    std::ostringstream log;
    // Set before the delivery exists, as the flag is a plain bool that the encoder reads from
    // another thread.
    transcoding.encoder.refuses = true;
    ASSERT_NO_FATAL_FAILURE(serve(transcoding));
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, false, 0));
    ASSERT_TRUE(transcoder.enableTranscoding());
    // Switched on just for the play, so that messages from the import do not get into the log.
    Logger::setStream(&log);
    playToTheEnd();
    Logger::setStream(nullptr);
    EXPECT_THAT(log.str(), testing::HasSubstr("The video could not be transcoded."));
}

TEST_F(TransportService, ReverseStandsStillUntilTranscodingIsSwitchedOff) {
    ASSERT_NO_FATAL_FAILURE(serve(transcoding));
    // Starts at the end of the recording, so that there is something to play in reverse.
    archive.setOffset(clip.bytes().size());
    ASSERT_TRUE(conduit.acquireArchive(archive, TCP, 4096, false, 0));
    ASSERT_TRUE(transcoder.enableTranscoding());
    ASSERT_TRUE(conduit.setMediaAcquisitionDirection(MediaSource::REVERSE));
    ASSERT_TRUE(conduit.startMediaAcquisition());

    // Counts the processor time of the whole process, server included. A delivery that tried again
    // and again would use up most of the 500 ms; one that waits stays below the 100 ms allowed.
    const std::clock_t before = std::clock();
    Thread::sleep(500);
    EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 10) << "the delivery spins";
    // Transcoding in reverse gives no pictures, and the delivery has to wait instead of ending.
    EXPECT_EQ(viewer.pictures, 0);

    // The waiting delivery has to notice the change by itself: the test starts nothing anew and
    // expects the play to run to its end.
    ASSERT_TRUE(transcoder.disableTranscoding());
    ASSERT_TRUE(eventually([&] { return listener.ended.load(); }));
    EXPECT_GE(viewer.pictures, 3);
}

}  // namespace
}  // namespace quarnel::strell::tools
