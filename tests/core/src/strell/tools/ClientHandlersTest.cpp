/*
 * Feeds clips made by ffmpeg to the client's media handlers and compares the pictures, sounds and
 * times that come out with what ffmpeg and its probe say of the same clips. A helper stands in for
 * the conduit: it sets the direction, starts, hands over the stream in pieces and stops. Typed
 * cases run for both transport and program streams, while others deal with PIDs, lost packets and
 * damage. The last cases test the frame period meter and the buffer thread by themselves.
 */
#include <gmock/gmock.h>

#include <future>
#include <sstream>

#include "core/src/strell/tools/client/Pacing.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/tools/MPEG2PSClientMediaHandler.h"
#include "quarnel/strell/tools/MPEG2TSClientMediaHandler.h"
#include "tests/core/src/strell/tools/Viewing.h"
#include "tests/support/Mutator.h"
#include "tests/support/server/TestServer.h"

namespace quarnel::strell::tools {
namespace {

using namespace test;
using enum MediaSource::DirectionEnum;

// One picture in 4:2:0: 25344 bytes of luma and half as many of chroma make 38016. It holds only
// for clips of 176 by 144.
constexpr std::size_t kPictureLength = 176 * 144 * 3 / 2;

/// Does what a conduit does from its start to the end of the media.
void play(ClientMediaHandler& handler, const Bytes& stream,
          MediaSource::DirectionEnum direction = FORWARD) {
    handler.mediaAcquisitionDirectionSet(direction, 0);
    handler.mediaAcquisitionStarted();
    for (std::size_t done = 0; done < stream.size();) {
        const std::size_t length = std::min<std::size_t>(1000, stream.size() - done);
        // In reverse the pieces come from the end, but the bytes within each stay in order: 2500
        // bytes are read from 1500, from 500 and then, as a piece of 500, from 0.
        const std::size_t first = direction == FORWARD ? done : stream.size() - done - length;
        done += length;
        unsigned int taken = 0;
        // The last argument is true for the final piece alone and marks the end of the media.
        ASSERT_TRUE(handler.receiveMedia(&stream[first], length, taken, done == stream.size()));
        ASSERT_EQ(taken, length);
    }
    handler.mediaAcquisitionStopped();
}

template <class Handler>
class ClientHandler : public testing::Test {
protected:
    ClientHandler() {
        viewer.initialize();
        // False plays without the buffer thread; cases that want it call this again with true.
        viewer.mediaSourceSet(false);
    }

    // The container has to suit the handler under test: a transport stream for one, a VOB program
    // stream for the other.
    const Clip clip{
        mpeg2Recipe(std::is_same_v<Handler, MPEG2TSClientMediaHandler> ? "mpegts" : "vob")};
    Viewer<Handler> viewer;
};

using Handlers = testing::Types<MPEG2TSClientMediaHandler, MPEG2PSClientMediaHandler>;
TYPED_TEST_SUITE(ClientHandler, Handlers);

TYPED_TEST(ClientHandler, GivesFfmpegsPicturesWithAndWithoutTheBufferThread) {
    auto& viewer = this->viewer;
    const Bytes reference = decodeVideo(this->clip.path());
    const std::size_t audioFrames = probePackets(this->clip.path(), "a:0").size();
    for (const bool buffered : {false, true}) {
        // The same viewer plays twice, so what the first round collected has to go.
        viewer.pixels.clear();
        viewer.sounds = 0;
        viewer.mediaSourceSet(buffered);
        // Smaller than the pieces of 1000 bytes that play() hands over, so the buffered round also
        // goes through a full buffer.
        viewer.setMaximumBufferLength(500);
        play(viewer, this->clip.bytes());
        // With the buffer thread, play() returns before the last pictures are out, so the
        // comparison has to wait for the drain.
        ASSERT_TRUE(eventually([&] { return viewer.drained == buffered; }));
        expectSamePictures(viewer.pixels, reference);
        EXPECT_NEAR(viewer.sounds, audioFrames, 1);
    }
}

TEST(TransportClientHandler, FollowsJoinedRecordingsToAnotherPIDButNotToAnotherCodec) {
    const Clip first(mpeg2Recipe());
    const Clip otherPID({.video = "mpeg2video", .options = "-mpegts_start_pid 0x200"});
    // Shares the start PID of the clip before it and differs in its codec, so the PID alone cannot
    // tell the handler to stop.
    const Clip otherCodec({.options = "-mpegts_start_pid 0x200"});
    Bytes joined;
    Bytes expected;
    for (const Clip* clip : {&first, &otherPID, &otherCodec}) {
        std::ranges::copy(clip->bytes(), std::back_inserter(joined));
        // The third clip is in the stream but not in the expected pictures.
        if (clip != &otherCodec) {
            std::ranges::copy(decodeVideo(clip->path()), std::back_inserter(expected));
        }
    }
    std::ostringstream log;
    Logger::setStream(&log);
    Viewer<MPEG2TSClientMediaHandler> viewer;
    viewer.initialize();
    viewer.mediaSourceSet(false);
    play(viewer, joined);
    // Reset before the log is read, and before the stream goes out of scope.
    Logger::setStream(nullptr);
    expectSamePictures(viewer.pixels, expected);
    EXPECT_THAT(log.str(), testing::HasSubstr("another codec"));
}

TEST(TransportClientHandler, ShowsLargePicturesWhoseLengthIsStatedWrong) {
    // Noise and a high bit rate are there to make pictures larger than 65535 bytes, the most that
    // the 16-bit length of a PES packet can state.
    const Clip clip({.video = "mpeg2video",
                     .width = 640,
                     .height = 480,
                     .options = "-vf noise=alls=40:allf=t -qmin 1 -b:v 60M"});
    Viewer<MPEG2TSClientMediaHandler> viewer;
    viewer.initialize();
    viewer.mediaSourceSet(false);
    play(viewer, withWrappedLengths(clip.bytes()));
    expectSamePictures(viewer.pixels, decodeVideo(clip.path()));
}

TYPED_TEST(ClientHandler, BeginsWithAWholePicture) {
    struct : codecs::mpeg2::VideoDecoder {
        bool decode(Image& image) override {
            const bool isDecoded = codecs::mpeg2::VideoDecoder::decode(image);
            decoded += isDecoded;
            return isDecoded;
        }
        // Reports errors for the first five decoded pictures and for the tenth.
        bool frameHasErrors() const override { return decoded <= 5 || decoded == 10; }
        int decoded = 0;
    } decoder;
    auto& viewer = this->viewer;
    viewer.setVideoDecoder(&decoder);
    play(viewer, this->clip.bytes());
    // The five before the first whole picture are held back. The damaged tenth is shown, because a
    // whole one has come before it.
    EXPECT_EQ(viewer.pictures, 28 - 5);
}

TEST(TransportClientHandler, ShowsVideoThatIsNeverCalledWhole) {
    struct : codecs::mpeg2::VideoDecoder {
        bool frameHasErrors() const override { return true; }
    } decoder;
    Viewer<MPEG2TSClientMediaHandler> viewer;
    viewer.initialize();
    viewer.setVideoDecoder(&decoder);
    viewer.mediaSourceSet(false);
    play(viewer, Clip({.video = "mpeg2video", .frames = 75}).bytes());
    // The handler waits for a whole picture during the first 50, then shows the remaining 25 as
    // they are.
    EXPECT_EQ(viewer.pictures, 75 - 50);
}

TEST(TransportClientHandler, ShowsPicturesInOrderAfterLostPackets) {
    Bytes stream = Clip({.video = "mpeg2video", .frames = 150, .bFrames = 2}).bytes();
    // The later gap is cut first, so that packet 200 is still where it was. Each gap is 75 packets
    // of 188 bytes.
    for (const std::size_t packet : {400, 200}) {
        const auto lost = stream.begin() + packet * 188;
        stream.erase(lost, lost + 75 * 188);
    }
    Viewer<MPEG2TSClientMediaHandler> viewer;
    viewer.initialize();
    viewer.mediaSourceSet(false);
    play(viewer, stream);
    EXPECT_GT(viewer.times.size(), 75u);
    EXPECT_TRUE(std::ranges::is_sorted(viewer.times));

    // Whoever gets the last picture before a gap may begin anew.
    struct : Viewer<MPEG2TSClientMediaHandler> {
        // Sets the decoder anew from within the callback, while the handler is still busy with
        // this picture.
        void onNewImage() override {
            Viewer::onNewImage();
            if (times.size() == last) setVideoDecoder(&videoDecoder);
        }
        std::size_t last = 0;
    } restarting;
    // Times are in ticks of 90 kHz, so 9000 are 100 ms, while pictures at 25 per second are 3600
    // apart.
    const auto isGap = [](std::uint64_t time, std::uint64_t next) { return next > time + 9000; };
    // adjacent_find gives the last picture before the gap, and the 1 turns its index into a count:
    // index 4 means that 5 pictures have been shown.
    restarting.last = std::ranges::adjacent_find(viewer.times, isGap) - viewer.times.begin() + 1;
    restarting.initialize();
    restarting.mediaSourceSet(false);
    play(restarting, stream);
    // The restart at the gap must not end the show: more pictures have to follow.
    EXPECT_GT(restarting.times.size(), restarting.last);
}

TYPED_TEST(ClientHandler, ReverseShowsTheKeyPicturesLastFirstWithoutSound) {
    auto& viewer = this->viewer;
    const Bytes all = decodeVideo(this->clip.path());
    Bytes keys;
    auto picture = all.begin();
    for (ProbeRecord frame : probe(this->clip.path(), "frame", "v:0")) {
        // Inserting at the front puts the last key picture first and leaves the rows within each
        // picture in order.
        if (frame["pict_type"] == "I") keys.insert(keys.begin(), picture, picture + kPictureLength);
        // Moves on for skipped frames too, since the decoded data holds every picture in the order
        // of the probe.
        picture += kPictureLength;
    }
    viewer.mediaSourceSet(true);
    play(viewer, this->clip.bytes(), REVERSE);
    ASSERT_TRUE(eventually([&] { return viewer.drained.load(); }));
    expectSamePictures(viewer.pixels, keys);
    EXPECT_EQ(viewer.sounds, 0);
}

TYPED_TEST(ClientHandler, FastPlaySkipsPicturesAndSound) {
    auto& viewer = this->viewer;
    viewer.playbackSpeedSet(SPEED_4X);
    play(viewer, this->clip.bytes());
    // One picture in four of 28 makes 7, give or take one at the ends.
    EXPECT_NEAR(viewer.pictures, 28 / 4, 1);
    EXPECT_EQ(viewer.sounds, 0);
    viewer.playbackSpeedSet(SPEED_16X);
    EXPECT_EQ(viewer.videoDecoder.getFramesToSkip(), 7u);
}

// However slow the machine, no picture comes early.
TYPED_TEST(ClientHandler, PicturesKeepToTheFrameRate) {
    this->viewer.setTimingEnabled(true);
    const Bytes stream = this->clip.bytes();
    const auto start = std::chrono::steady_clock::now();
    play(this->viewer, stream);
    // 28 pictures have 27 intervals of 40 ms between them; the bound asks for 26, or 1040 ms,
    // which leaves one to spare.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(26 * 40));
}

TYPED_TEST(ClientHandler, SurvivesDamageAndTurnsAmidBufferedPlay) {
    Bytes valid = this->clip.bytes();
    valid.resize(30000);
    Mutator mutator(5);
    for (int round = 0; round < 60; ++round) {
        // Rounds 0, 20 and 40 turn the buffer thread on and rounds 10, 30 and 50 turn it off. Odd
        // rounds play in reverse, and the speed set after a round applies to the next.
        if (round % 10 == 0) this->viewer.mediaSourceSet(round % 20 == 0);
        play(this->viewer, mutator.mutate(valid), round % 2 ? REVERSE : FORWARD);
        this->viewer.playbackSpeedSet(PlaybackSpeedEnum(round % 5));
    }
    // Shows that the damage left something to decode, so the rounds did reach the decoder.
    EXPECT_GT(this->viewer.pictures, 0);
}

TEST(TransportClientHandler, RoutesEachPIDToOneHook) {
    struct Router : Viewer<MPEG2TSClientMediaHandler> {
        using Packet = codecs::mpeg2::PESPacket;
        void onOtherPID(Packet*, unsigned short pid) override { listed.insert(pid); }
        void onOtherPESPacket(Packet*, unsigned short pid) override { rest.insert(pid); }
        void onVideoPID(Packet* packet) override {
            videoBytes += packet->getPayload()->getLength();
        }
        void onProgramMapTable(codecs::mpeg2::ProgramMapTable& table) override {
            table.getElementaryStreamPIDs(announced);
        }
        std::set<unsigned short> listed, rest;
        std::list<unsigned short> announced;
        std::size_t videoBytes = 0;
    } router;
    ClipRecipe recipe = mpeg2Recipe();
    // Maps the same video four times, which gives the PIDs 256 to 259.
    recipe.options = "-map 0:v -map 0:v -map 0:v -map 0:v";
    recipe.audio.clear();
    const Clip clip(recipe);

    router.initialize();
    router.setOtherPIDs({256, 257});
    // PID 256 is in both lists, and being ignored wins, so the hook for listed PIDs sees 257
    // alone.
    router.setIgnoredPIDs({256});
    play(router, clip.bytes());
    unsigned short pid = 0;
    EXPECT_TRUE(router.getVideoPID(pid));
    // The first video that is neither listed nor ignored is chosen, which leaves 259 to the hook
    // for the rest.
    EXPECT_EQ(pid, 258);
    EXPECT_THAT(router.listed, testing::ElementsAre(257));
    EXPECT_THAT(router.rest, testing::ElementsAre(259));
    EXPECT_THAT(router.announced, testing::ElementsAre(256, 257, 258, 259));
    // PID 258 is the third video, which ffmpeg calls v:2 as it counts from 0.
    EXPECT_EQ(router.videoBytes, extractStream(clip.path(), "v:2").size());

    std::vector<std::uint64_t> times;
    for (const ProbedPacket& packet : probePackets(clip.path(), "v:2")) {
        times.push_back(*packet.pts);
    }
    // Packets are probed in decoding order, but pictures are shown in the order of their times.
    std::ranges::sort(times);
    EXPECT_EQ(router.times, times);
}

TEST(VideoDecoderClientMediaHandler, GivesFfmpegsPicturesAtTheirFrameRate) {
    ElementaryViewer handler;
    const Bytes stream = elementaryStream();
    ASSERT_TRUE(handler.initialize());
    handler.mediaSourceSet(false);
    const auto start = std::chrono::steady_clock::now();
    play(handler, stream);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(4 * 40));
    expectSamePictures(handler.pixels, decodeVideo(Clip(stream).path()));
}

TEST(FramePeriodMeter, TakesTheMedianAndForgetsItAfterAJump) {
    FramePeriodMeter meter;
    EXPECT_EQ(meter.add(9000, 0), std::nullopt);
    // 3600 ticks of 90 kHz are 40 ms.
    EXPECT_EQ(meter.add(12600, 0), 40.0);
    // A picture without a time gives no period but still counts towards the next one, as does the
    // skipped picture stated with it.
    EXPECT_EQ(meter.add(std::nullopt, 1), std::nullopt);
    // 18000 ticks are 200 ms, shared by four pictures, of which two were skipped and one had no
    // time: 50 ms each. Of the two periods 40 and 50 the upper is given.
    EXPECT_EQ(meter.add(30600, 1), 50.0);
    // 900 ticks add a period of 10 ms, and the median of 10, 40 and 50 is 40.
    EXPECT_EQ(meter.add(31500, 0), 40.0);
    // A jump of 2100 ms is no frame period, and it clears those collected so far.
    EXPECT_EQ(meter.add(31500 + 2100 * 90, 0), std::nullopt);
    EXPECT_EQ(meter.add(900000, 0), std::nullopt);
    // The result is 10 and not a median with older values, so nothing from before the jumps has
    // stayed.
    EXPECT_EQ(meter.add(900900, 0), 10.0);
}

TEST(MediaHandlerBufferThread, AFullBufferHoldsTheProducerUntilHandlingStops) {
    struct Stuck : MediaHandlerBufferThread {
        Stuck() : MediaHandlerBufferThread(100) {}
        // The thread calls the overrides below, so it has to end before this part of the object is
        // destroyed.
        ~Stuck() override { exitThread(); }
        using MediaHandlerBufferThread::bufferMedia, MediaHandlerBufferThread::getBufferLength,
            MediaHandlerBufferThread::setDirection, MediaHandlerBufferThread::startMediaHandling,
            MediaHandlerBufferThread::stopMediaHandling;
        bool receiveBufferedMedia(const unsigned char*, unsigned int length) override {
            return length != 0;
        }
        // Never done with what it was given, so the thread takes no further block.
        bool decodeBufferedMedia() override { return false; }
    } thread;
    const Bytes block(150);
    ASSERT_TRUE(thread.start());
    thread.startMediaHandling();
    // Larger than the limit of 100, but an empty buffer takes a block of any size, or such a block
    // could never pass.
    EXPECT_TRUE(thread.bufferMedia(block.data(), 150, false));
    // Returns once the thread has taken the first block out, and then leaves 60 bytes in the
    // buffer.
    EXPECT_TRUE(thread.bufferMedia(block.data(), 60, false));

    auto third =
        std::async(std::launch::async, [&] { return thread.bufferMedia(block.data(), 60, false); });
    EXPECT_EQ(third.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    thread.stopMediaHandling();
    // Stopping wakes the waiting call, which reports that its block was not stored; the 60 bytes
    // below are the second block.
    EXPECT_FALSE(third.get());
    EXPECT_EQ(thread.getBufferLength(), 60u);
    // Bytes buffered for one direction are of no use in the other, so the turn empties the buffer.
    thread.setDirection(REVERSE);
    EXPECT_EQ(thread.getBufferLength(), 0u);
}

// As when a growing archive is played on from its end, while its last pictures are still due.
TEST(MediaHandlerBufferThread, AStartWithdrawsAnEndThatIsStillPending) {
    struct Slow : MediaHandlerBufferThread {
        Slow() : MediaHandlerBufferThread(100) {}
        ~Slow() override { exitThread(); }
        using MediaHandlerBufferThread::bufferMedia, MediaHandlerBufferThread::startMediaHandling;
        bool receiveBufferedMedia(const unsigned char*, unsigned int length) override {
            // Being called with no bytes means that the thread has run dry without treating this
            // as the end.
            if (length == 0 && mayFinish) awaitsMore = true;
            return length != 0;
        }
        bool decodeBufferedMedia() override { return mayFinish; }
        void endOfBufferedMedia() override { ended = true; }
        std::atomic<bool> mayFinish = false, awaitsMore = false, ended = false;
    } thread;
    const unsigned char byte = 0;
    ASSERT_TRUE(thread.start());
    // Marks the end of the media, which stays pending while decodeBufferedMedia() returns false.
    ASSERT_TRUE(thread.bufferMedia(&byte, 1, true));
    thread.startMediaHandling();
    // Allowed only after the new start, so the end is still pending when that start withdraws it.
    thread.mayFinish = true;
    // Waits for either outcome, so a wrong one is reported at once and not after a timeout.
    ASSERT_TRUE(eventually([&] { return thread.awaitsMore || thread.ended; }));
    EXPECT_FALSE(thread.ended);
}

}  // namespace
}  // namespace quarnel::strell::tools
