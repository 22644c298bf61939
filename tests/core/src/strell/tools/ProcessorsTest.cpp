/*
 * Feeds generated or hand-made streams straight to the media processors, the byte rate estimator
 * and the server media handlers, with no server or network between. The processor tests go through
 * `deliver`, which plays the part of a delivery: it offers a block, collects the output, adds up
 * the time that the given rate implies and moves on by what was taken. The estimator tests use a
 * clock that is advanced by hand, so they cover many seconds without waiting. Tests with
 * annotations share a fixture that holds a database, a recorded archive and one processor with two
 * deliverers.
 */
#include <gmock/gmock.h>

#include <set>

#include "core/src/codecs/stream/BufferBytes.h"
#include "core/src/strell/tools/server/ByteRateEstimator.h"
#include "libs/bytes/Endian.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/Thread.h"
#include "quarnel/strell/database/AnnotationDeliverer.h"
#include "quarnel/strell/tools/MPEG2PSMediaProcessor.h"
#include "quarnel/strell/tools/MPEG2PSServerMediaHandler.h"
#include "quarnel/strell/tools/MPEG2TSMediaProcessor.h"
#include "quarnel/strell/tools/MPEG2TSServerMediaHandler.h"
#include "quarnel/strell/tools/SampleAnnotationUtilities.h"
#include "quarnel/strell/tools/VideoDecoderMediaProcessorFactory.h"
#include "tests/core/src/strell/tools/Viewing.h"
#include "tests/support/Mutator.h"
#include "tests/support/archive/TestStore.h"

namespace quarnel::strell::tools {
namespace {

using namespace test;
using enum MediaSource::DirectionEnum;

/// Puts the packets so far apart that a busy machine never delivers them late.
ClipRecipe slowed(ClipRecipe recipe) {
    // Multiplying both time stamps by 20 keeps their order and stretches the playing time alone: a
    // clip of 2 s then lasts 40 s with the same pictures.
    recipe.options += " -bsf setts=pts=PTS*20:dts=DTS*20";
    return recipe;
}

// What came out of a processor, put together over a whole run of `deliver`.
struct Delivery {
    Bytes bytes;
    // Handed by reference to each `processMedia` call, so at the end it is the rate that stood
    // after the last block.
    unsigned int byteRate = 0;
    double seconds = 0;  ///< How long it takes at the rates that are given for its blocks.
};

/// Does what a delivery does with a buffer of `capacity` bytes, and fails where it would be stuck.
Delivery deliver(MediaProcessor& processor, const Bytes& stream, std::size_t capacity,
                 MediaSource::DirectionEnum direction = FORWARD, ArchiveInformation archive = {}) {
    // The archive and the direction have to be known before the acquisition starts, and a
    // processor that is used for several runs goes through these calls again for each.
    EXPECT_TRUE(processor.initialize());
    processor.acquiredArchive(archive, TCP);
    processor.mediaAcquisitionDirectionSet(direction);
    processor.mediaAcquisitionStarted();

    // Going backwards, the blocks are cut from the end of the stream, but the bytes within a block
    // stay in their forward order.
    const bool forward = direction == FORWARD;
    Delivery delivery;
    // `done` counts the bytes taken so far from the side where the delivery began. With 10000
    // bytes, a capacity of 4000 and REVERSE, the blocks begin at 6000, 2000 and 0, provided that
    // each is taken whole. What a call leaves over is offered again with the next block.
    for (std::size_t done = 0;;) {
        const std::size_t length = std::min(capacity, stream.size() - done);
        const std::size_t first = forward ? done : stream.size() - done - length;
        Buffer output;
        unsigned int taken = 0;
        // The offset that is passed is the place the delivery has reached after reading the block:
        // its end going forward, its beginning in reverse.
        processor.processMedia(stream.data() + first, length, forward ? first + length : first,
                               taken, output, delivery.byteRate);
        // Emptied after each block, because the time below is worked out from what this one call
        // put out.
        const Bytes sent = codecs::takeUnreadBytes(output);
        // The factor 1.0 makes the division one of doubles; in integers 4000 bytes at 50000
        // bytes/s would count as 0 s. Blocks without a rate add no time.
        if (delivery.byteRate != 0) delivery.seconds += 1.0 * sent.size() / delivery.byteRate;
        // Blocks of a reverse run go in at the front, so the result is in stream order and can be
        // compared with the input directly.
        delivery.bytes.insert(forward ? delivery.bytes.end() : delivery.bytes.begin(), sent.begin(),
                              sent.end());
        done += taken;
        // At the end of the stream `length` is 0 and the processor has to take 0, which ends the
        // loop. Taking more than was offered fails the first check. Taking nothing is allowed for
        // a rest that is shorter than one packet of 188 bytes; with more on offer, a real delivery
        // would come no further.
        if (taken == 0 || taken > length) {
            EXPECT_EQ(taken, 0u);
            EXPECT_LT(length, 188u) << "stuck at " << done;
            return delivery;
        }
    }
}

// Runs eight combinations: picture or sound, two containers, two directions. Both clips have 50
// frames and last 2 s, which `slowed` makes 40 s, and the sum over the blocks may be off by a
// tenth. Bytes have to come out unchanged, since these processors have no annotations to add.
TEST(Processors, PassTheStreamOnAndEstimateItsRate) {
    const ClipRecipe video{
        .video = "mpeg2video", .frames = 50, .keyInterval = 1, .options = "-q:v 2"};
    const ClipRecipe sound{.video = "", .audio = "mp2", .frames = 50};
    for (ClipRecipe recipe : {video, sound}) {
        for (const std::string format : {"mpegts", "vob"}) {
            recipe.format = format;
            const Clip clip(slowed(recipe));
            for (const auto direction : {FORWARD, REVERSE}) {
                MPEG2TSMediaProcessor transport;
                MPEG2PSMediaProcessor program;
                // The two processors have different types, so one side is cast to the common base;
                // the result is then a reference to the chosen object and not a copy.
                MediaProcessor& processor =
                    format == "vob" ? static_cast<MediaProcessor&>(program) : transport;
                const Delivery delivery = deliver(processor, clip.bytes(), 4000, direction);
                EXPECT_TRUE(delivery.bytes == clip.bytes()) << format;
                EXPECT_NEAR(delivery.seconds, 40, 4) << format << recipe.audio << direction;
            }
        }
    }
}

/// A clock that goes on for 20 s, and a camera that sends ten pictures a second in the first five.
Bytes pausingCamera() {
    // A tick is 0.1 s, so 200 of them make the 20 s. In the first 50, a tick has one clock packet,
    // one that begins a picture and 100 that carry it on: 102 * 188 = 19176 bytes. Later ticks
    // have the 188 bytes of the clock packet alone, so the rate falls to about a hundredth.
    Bytes stream;
    const auto add = [&](Bytes packet) {
        // The packet is a copy, so filling it up to 188 bytes leaves the caller's short one as it
        // was.
        packet.resize(188, 0xFF);
        stream.insert(stream.end(), packet.begin(), packet.end());
    };
    for (unsigned int tick = 0; tick < 200; ++tick) {
        Bytes clock = fromHex("47 0100 20 b7 10 00000000 7e00");
        // The clock runs at 90000 a second, and without its lowest bit at 45000, so steps of 4500
        // are 0.1 s apart.
        bytes::store(&clock[6], 4500 * (tick + 1));  // Without the lowest of its 33 bits.
        add(clock);
        if (tick >= 50) continue;
        add(fromHex("47 4101 10 000001e0 0000 800000"));
        for (int part = 0; part < 100; ++part) add(fromHex("47 0101 10"));
    }
    return stream;
}

// The stream has 50 * 19176 + 150 * 188 = 987000 bytes. The largest capacity takes it in one
// block, and the quiet 15 s are only 28200 bytes, which fit within one block of 65536. The time
// has to come out at 20 s even where one block spans both the busy and the quiet part.
TEST(Processors, ATransportStreamKeepsTheTimeOfItsClock) {
    const Bytes stream = pausingCamera();
    for (const auto direction : {FORWARD, REVERSE}) {
        for (const std::size_t capacity : {5000, 65536, 1 << 20}) {
            MPEG2TSMediaProcessor processor;
            const Delivery delivery = deliver(processor, stream, capacity, direction);
            EXPECT_TRUE(delivery.bytes == stream);
            EXPECT_NEAR(delivery.seconds, 20, 0.5) << capacity << direction;
        }
    }
}

// Four stray bytes precede the stream, and one of them is 0x47, the value that begins each packet.
// A search that stopped at the first 0x47 would start in the wrong place; the output has to be the
// clip without those four bytes.
TEST(Processors, ATransportStreamBeginsWithItsFirstWholePacket) {
    const Bytes stream = Clip(mpeg2Recipe()).bytes();
    Bytes cut = fromHex("00 47 01 02");
    cut.insert(cut.end(), stream.begin(), stream.end());
    MPEG2TSMediaProcessor processor;
    EXPECT_TRUE(deliver(processor, cut, 4000).bytes == stream);
}

/// How long the deliveries of a camera's pictures take, each sent in blocks of 1000 bytes.
struct PacedDelivery {
    using Clock = ByteRateEstimator::Clock;

    // Hands over a packet with a time stamp for each picture, then its bytes in blocks, and moves
    // `now` on by the time that each block takes at the estimated rate. `length` is best a
    // multiple of 1000, as a shorter last block still counts as 1000 bytes.
    void send(std::uint64_t pts, unsigned int period, int pictures, std::size_t length) {
        for (; pictures > 0; --pictures, pts += period) {
            Buffer payload;
            codecs::appendBytes(payload, Bytes(1));
            // Time stamps have 33 bits, so the count starts again at 0 after 2^33 - 1, as it would
            // in a stream.
            estimator.addPacket({&payload, 0xE0, true, pts % (1ull << 33), false, 0});
            for (std::size_t sent = 0; sent < length; sent += 1000) {
                estimator.addBlock(1000, now);
                // As long as the estimator has no rate, a block counts as sent at 1e9 bytes/s, so
                // it takes 1 µs and hardly adds to the sum.
                const double rate = estimator.blockRate() ? estimator.blockRate() : 1e9;
                // 1000 bytes at `rate` bytes/s take 1e12 / rate nanoseconds: at 50000 bytes/s that
                // is 2e7 ns, or 20 ms.
                now += std::chrono::nanoseconds(static_cast<std::int64_t>(1e12 / rate));
            }
        }
    }
    double seconds() const { return std::chrono::duration<double>(now - start).count(); }

    ByteRateEstimator estimator;
    // Has to stand before `now`, which is initialized from it; members are initialized in the
    // order of their declaration. After this one reading, the real clock plays no part.
    const Clock::time_point start = Clock::now();
    Clock::time_point now = start;
};

// In each case the period times the number of pictures is 1,800,000 ticks of 1/90000 s, which is
// 20 s. The cases go from one picture a second to 120, and from one block a picture to 500.
TEST(ByteRateEstimator, KeepsTheTimeOfAnyStream) {
    const struct {
        unsigned int period;
        int pictures;
        std::size_t length;
    } cases[] = {{90000, 20, 2000}, {90000, 20, 500'000}, {3600, 500, 1000}, {750, 2400, 20'000}};
    for (const auto& [period, pictures, length] : cases) {
        PacedDelivery delivery;
        delivery.send(900, period, pictures, length);
        EXPECT_NEAR(delivery.seconds(), 20, 1) << period << ' ' << length;
    }
}

// First 250 small pictures in 10 s, at 25000 bytes/s, then 25 large ones in 1 s, at 12.5 million.
// The second call goes on exactly one period after the last stamp of the first, so there is no
// jump in time, only in size.
TEST(ByteRateEstimator, KeepsTheTimeWhereAQuietSceneEnds) {
    PacedDelivery delivery;
    delivery.send(3600, 3600, 250, 1000);
    delivery.send(3600 * 251, 3600, 25, 500'000);
    EXPECT_NEAR(delivery.seconds(), 11, 0.5);
}

TEST(ByteRateEstimator, KeepsTheTimePastAWrapAJumpAndADelay) {
    PacedDelivery delivery;
    // Begins 90000 ticks, or one second, before the wrap, so the first 25 pictures lie before it
    // and the others after it.
    delivery.send((1ull << 33) - 90000, 3600, 250, 5000);
    // A jump far ahead, and the next call jumps back. Neither may count as playing time: three
    // times 250 pictures of 1/25 s make 30 s.
    delivery.send(1'000'000'000, 3600, 250, 1000);
    delivery.send(3600, 3600, 250, 50'000);
    EXPECT_NEAR(delivery.seconds(), 30, 1.5);
    // The delivery is held up for 5 s, which `seconds` counts as well. The next 10 s of pictures
    // still have to end at 40 s and not at 45 s, so the estimator has to make up for the delay.
    delivery.now += std::chrono::seconds(5);
    delivery.send(3600 * 251, 3600, 250, 50'000);
    EXPECT_NEAR(delivery.seconds(), 40, 1.5);
}

// The members depend on their order: the store uses the database and the folder, the deliverers
// point to the annotations of the store, and the processor points to the deliverers. Each is
// destroyed before what it refers to.
class Annotating : public testing::Test {
protected:
    // Stores a text at a byte offset of the recorded archive. A failed assertion leaves this
    // helper alone, and the test goes on.
    void annotate(unsigned long long offset, const std::string& text) {
        Buffer payload;
        Annotation annotation(0, TestStore::kText, &payload, "", {}, 0);
        SampleAnnotationUtilities::setText(&annotation, text);
        ASSERT_TRUE(store.annotations.create(annotation, information.getID(), offset, ""));
    }

    TemporaryDirectory folder;
    TestDatabase database;
    TestStore store{database, folder.path()};
    Archive archive;
    const ArchiveInformation information{store.record(archive), "", "", "", 0};
    AnnotationDeliverer first{&store.annotations};
    AnnotationDeliverer second{&store.annotations};
    // The deliverers and the PIDs belong together by position: `first` goes out on 600 (0x258) and
    // `second` on 601 (0x259).
    MPEG2TSMediaProcessor processor{{&first, &second}, {600, 601}};
    const Clip clip{mpeg2Recipe()};
};

TEST_F(Annotating, EachPIDGetsTheAnnotationsAndTheVideoStaysTheSame) {
    // 150,008 bytes are too many for one packet, so the text has to be split. The two ends are
    // marked so that the search below finds it just when it is whole and in order.
    const std::string text = "begin" + std::string(150000, '-') + "end";
    annotate(20000, text);
    first.setMode(AnnotationDeliverer::RANGE_MODE);
    second.setMode(AnnotationDeliverer::RANGE_MODE);

    for (const auto direction : {FORWARD, REVERSE}) {
        const Clip sent(deliver(processor, clip.bytes(), 4000, direction, information).bytes);
        // The packets of the annotations change the bytes of the stream, so the decoded frames are
        // compared instead.
        EXPECT_EQ(frameHashes(sent.path()), frameHashes(clip.path()));
        // For the reverse run, the unchanged pictures are what is checked; the packets of the
        // annotation are looked at in the forward run.
        if (direction == REVERSE) continue;

        auto streams = probe(sent.path(), "stream", "d");
        ASSERT_EQ(streams.size(), 2u);
        EXPECT_EQ(streams[1]["id"], "0x259");
        EXPECT_EQ(streams[1]["codec_tag_string"], "KLVA");
        for (const char* stream : {"d:0", "d:1"}) {
            const Bytes media = extractStream(sent.path(), stream);
            EXPECT_NE(std::string(media.begin(), media.end()).find(text), std::string::npos);
            const auto packets = probePackets(sent.path(), stream);
            // The three packets belong to one annotation: the middle one is filled up to 60000
            // bytes, and the time stamp stands in the first alone, not in the one that carries it
            // on.
            ASSERT_EQ(packets.size(), 3u);
            EXPECT_EQ(packets[1].size, 60000u);
            ASSERT_TRUE(packets[0].pts);
            EXPECT_FALSE(packets[1].pts);
        }
    }
}

TEST_F(Annotating, TellsOfTheStreamsThatAFeedHasAfterARestart) {
    // Joins two feeds with different PIDs, as if the sender had started anew with other settings
    // in the middle of a recording.
    Bytes stream = clip.bytes();
    const Clip later({.audio = "mp2", .options = "-mpegts_start_pid 0x300"});
    std::ranges::copy(later.bytes(), std::back_inserter(stream));
    for (const auto direction : {FORWARD, REVERSE}) {
        const Clip sent(deliver(processor, stream, 4000, direction, information).bytes);
        std::set<std::string> pids;
        for (auto& found : probe(sent.path(), "stream")) pids.insert(found["id"]);
        // No annotation was stored here, and still both annotation PIDs have to be listed beside
        // the streams of both feeds. The IDs are equally long, so the set sorts them in the order
        // of their numbers.
        EXPECT_THAT(pids,
                    testing::ElementsAre("0x100", "0x101", "0x258", "0x259", "0x300", "0x301"));
    }
}

// The text goes out on both PIDs, so the stream grows by more than 2 * 200,000 bytes. The rate has
// to rise with it, or the pictures would come late; the total time may differ by a tenth.
TEST_F(Annotating, TakesNoTimeFromTheVideo) {
    const Bytes stream = Clip(slowed(mpeg2Recipe())).bytes();
    MPEG2TSMediaProcessor plain;
    const Delivery video = deliver(plain, stream, 4000);
    annotate(0, std::string(200'000, '-'));
    const Delivery both = deliver(processor, stream, 4000, FORWARD, information);
    EXPECT_GT(both.bytes.size(), video.bytes.size() + 400'000);
    EXPECT_NEAR(both.seconds, video.seconds, 0.1 * video.seconds);
}

TEST_F(Annotating, BlocksWithoutSyncAndDamagedStreamsMakeProgress) {
    // Holds no 0x47, so no packet can be found in it. It has to be passed on all the same, but for
    // a rest of less than 188 bytes: in blocks of 188, 26 * 188 = 4888 bytes go through and 112
    // may stay behind.
    const Bytes noise(5000, 0x11);
    for (const std::size_t capacity : {188, 376, 377, 1000}) {
        const Bytes sent = deliver(processor, noise, capacity, FORWARD, information).bytes;
        EXPECT_GT(sent.size(), noise.size() - 188);
    }

    annotate(0, "always");
    Bytes valid = clip.bytes();
    valid.resize(20000);
    Mutator mutator(9);
    for (int round = 0; round < 300; ++round) {
        // Blocks are at least one packet long, because with less `deliver` accepts that nothing is
        // taken and the round would test nothing. The checks are those within `deliver`: damaged
        // input may come out in any form, but the processor has to get to the end.
        deliver(processor, mutator.mutate(valid), 188 + mutator.below(2000),
                round % 2 ? REVERSE : FORWARD, information);
    }
}

// First come 2000 PIDs that each begin a packet and never finish it, then a sound clip. The video
// has to arrive complete although so many beginnings are still open.
TEST(ServerHandler, ShowsThePacketsAndBoundsThoseLeftUnfinished) {
    struct Counter : MPEG2TSServerMediaHandler {
        void onPESPacket(codecs::mpeg2::PESPacket* packet, unsigned short,
                         unsigned long long) override {
            if (packet->isVideo()) videoBytes += packet->getPayload()->getLength();
        }
        std::size_t videoBytes = 0;
    } handler;

    Bytes stream;
    for (unsigned int pid = 1000; pid < 3000; ++pid) {
        Bytes packet = fromHex("47 4000 10 000001bd ffff 800000");
        // The PID is spread over two bytes, and the bits already set in the first have to stay:
        // 1000 is 0x3E8, which gives 0x43 and 0xE8.
        packet[1] |= pid >> 8;
        packet[2] = pid & 0xFF;
        packet.resize(188);
        stream.insert(stream.end(), packet.begin(), packet.end());
    }
    const Clip clip(mpeg2Recipe());
    std::ranges::copy(clip.bytes(), std::back_inserter(stream));

    unsigned int taken = 0;
    unsigned long long adjustment = 0;
    ASSERT_TRUE(handler.initialize());
    ASSERT_TRUE(handler.receiveMedia(stream.data(), stream.size(), 0, taken, nullptr, adjustment));
    // Equality shows two things: no byte of the clip's video was lost, and nothing from the
    // unfinished packets was counted as video.
    EXPECT_EQ(handler.videoBytes, extractStream(clip.path()).size());

    Reply reply(nullptr);
    // The handler has no command with this ID and has to say so in the reply.
    Command command(7, Command::SERVER_MEDIA_HANDLER, &reply, nullptr);
    handler.receiveCommand(command);
    EXPECT_EQ(reply.getReturnStatusString(), "Unknown comand ID (7).");
}

TEST(ServerHandler, TellsThatItRecordsOtherMedia) {
    std::ostringstream log;
    // The logger writes to this local stream from here on and has to be given another before the
    // test returns.
    Logger::setStream(&log);
    MPEG2TSServerMediaHandler handler;
    ASSERT_TRUE(handler.initialize());
    const Clip clip(mpeg2Recipe());
    const auto receive = [&](const Bytes& media) {
        // Repeats the media until 2 MiB have been offered, at growing offsets; 100,000 bytes are
        // sent 21 times.
        for (std::size_t done = 0; done < 2 << 20; done += media.size()) {
            unsigned int taken = 0;
            unsigned long long adjustment = 0;
            handler.receiveMedia(media.data(), media.size(), done, taken, nullptr, adjustment);
        }
    };
    receive(clip.bytes());
    EXPECT_EQ(log.str(), "");
    ArchiveInformation archive;
    // The handler is told of a new source before the other media arrive, so that they are judged
    // apart from the good clip before.
    handler.mediaSourceSet(archive, false);
    receive(Bytes(100'000, 0x80));
    EXPECT_THAT(log.str(), testing::HasSubstr("no transport stream"));

    // A short one from a camcorder, which puts four bytes before each packet.
    const Bytes stream = clip.bytes();
    Bytes padded;
    // Twenty packets of 4 + 188 = 192 bytes make 3840 bytes, far less than the 2 MiB above. The
    // log is therefore read after the acquisition has been stopped.
    for (auto packet = stream.begin(); packet < stream.begin() + 20 * 188; packet += 188) {
        padded.insert(padded.end(), 4, 0);
        padded.insert(padded.end(), packet, packet + 188);
    }
    unsigned int taken = 0;
    unsigned long long adjustment = 0;
    handler.mediaSourceSet(archive, false);
    handler.receiveMedia(padded.data(), padded.size(), 0, taken, nullptr, adjustment);
    handler.mediaAcquisitionStopped();
    Logger::setStream(nullptr);
    EXPECT_THAT(log.str(), testing::HasSubstr("have 192 bytes"));
}

TEST(ServerHandler, ShowsThePacketsOfAProgramStream) {
    struct Gatherer : MPEG2PSServerMediaHandler {
        void onPESPacket(codecs::mpeg2::PESPacket* packet) override {
            // Appends the payload to what was gathered before. A packet of a program stream gives
            // its length in 16 bits, so UINT16_MAX covers a whole payload.
            if (packet->isVideo()) packet->getPayload()->read(video, UINT16_MAX);
        }
        Buffer video;
    } handler;
    const Clip clip(mpeg2Recipe("vob"));
    const Bytes stream = clip.bytes();
    ASSERT_TRUE(handler.initialize());
    // 777 bytes is no fixed unit of the stream, so packets are split at changing places. The next
    // block begins where the handler stopped, which may be before the end of the last one; the
    // loop relies on each call taking something.
    for (std::size_t at = 0; at < stream.size();) {
        unsigned int taken = 0;
        unsigned long long adjustment = 0;
        ASSERT_TRUE(handler.receiveMedia(&stream[at],
                                         std::min<std::size_t>(777, stream.size() - at), at, taken,
                                         nullptr, adjustment));
        at += taken;
    }
    EXPECT_TRUE(codecs::takeUnreadBytes(handler.video) == extractStream(clip.path()));
}

TEST(VideoDecoderMediaProcessor, ReportsTheDefaultRateUnlessItDetects) {
    struct Factory : VideoDecoderMediaProcessorFactory {
        // Sets 1234 as the rate to report when `detects` is false.
        explicit Factory(bool detects) : VideoDecoderMediaProcessorFactory(1234, detects) {}
        codecs::VideoDecoder* allocateVideoDecoder() override {
            return new codecs::mpeg2::VideoDecoder;
        }
        void deallocateVideoDecoder(codecs::VideoDecoder* decoder) override { delete decoder; }
    };
    const Bytes stream = Clip({.format = "mpeg2video",
                               .video = "mpeg2video",
                               .options = "-b:v 400k -maxrate 400k -bufsize 400k"})
                             .bytes();
    for (const bool detects : {false, true}) {
        Factory factory(detects);
        MediaProcessor* processor = factory.allocate();
        // A factory has to leave alone a processor that another one allocated: this one is still
        // used below and is freed by its own factory at the end.
        Factory(detects).deallocate(processor);
        const Delivery delivery = deliver(*processor, stream, 4000);
        EXPECT_TRUE(delivery.bytes == stream);
        // The stream states 400,000 bits/s, which is 50000 bytes/s. Without detection the default
        // from the constructor is reported instead.
        EXPECT_EQ(delivery.byteRate, detects ? 50000u : 1234u);
        factory.deallocate(processor);
    }
}

}  // namespace
}  // namespace quarnel::strell::tools
