/*
 * Checks how H.264, MPEG-2 video and MPEG-2 transport streams are cut into RTP packets and timed.
 * Real clips are packetized and compared with what FFmpeg's tools report about them, while small
 * hand-made streams pin down packet sizes, flags and time arithmetic. The common cycle is to
 * initialize a packetizer from sample data, enable a stream, and then alternate read() with
 * packetize() until nothing more is ready; flush() brings out the rest. Many tests repeat this
 * with tiny and huge chunks, because the result must not depend on how the input is cut, and some
 * go on with damaged input.
 */
#include <gmock/gmock.h>
#include <malloc.h>

#include "core/src/protocols/rtp/packetizers/H264Timeline.h"
#include "quarnel/protocols/rtp/H264VideoPacketizer.h"
#include "quarnel/protocols/rtp/MPEG2TSPacketizer.h"
#include "quarnel/protocols/rtp/MPEG2VideoPacketizer.h"
#include "quarnel/protocols/rtp/MPEG2VideoProcessor.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"
#include "tests/support/rtp/Loopback.h"

namespace quarnel::protocols::rtp {
namespace {

using namespace test;
using testing::ElementsAre;
using Times = std::vector<std::int64_t>;

// The assertions leave just this helper when they fail, so a test goes on with a packetizer that
// is not ready and reports further failures.
void open(MediaPacketizer& packetizer, const Clip& clip) {
    ASSERT_TRUE(packetizer.initialize(clip.path(), false, 65530));
    ASSERT_TRUE(packetizer.enableStream("quarnel1"));
}

/// Takes what is ready.
void drain(MediaPacketizer& packetizer, MediaPackets& packets) {
    // One buffer and one packet serve for the whole loop, so MediaPacket::of has to keep its own
    // copy of what it takes.
    Buffer payload;
    RTPPacket packet(&payload);
    std::string name;
    while (packetizer.packetize(packet, name) == MediaPacketizer::PACKET_READY) {
        packets.push_back(MediaPacket::of(packet));
    }
}

/// Feeds a whole stream, from a fresh start.
MediaPackets packetize(MediaPacketizer& packetizer, ByteSpan stream, std::size_t chunk = 184) {
    MediaPackets packets;
    // Clears what an earlier run left behind, so that one packetizer can be used for several runs
    // in the same test.
    packetizer.reset();
    packetizer.resume();
    for (std::size_t i = 0; i < stream.size(); i += chunk) {
        EXPECT_TRUE(packetizer.read(&stream[i], std::min(chunk, stream.size() - i)));
        drain(packetizer, packets);
    }
    // The end of a unit shows when the next one starts, so the last one is held back until the
    // flush, and a second drain is needed to collect it.
    packetizer.flush();
    drain(packetizer, packets);
    return packets;
}

Times pictureTimes(const MediaPackets& packets) {
    Times times;
    // The marker is set on the last packet of a picture, which gives one time per picture, in the
    // order of sending.
    for (const MediaPacket& packet : packets) {
        if (packet.marker) times.push_back(packet.timestamp);
    }
    return times;
}

Times presentationTimes(const Clip& clip, bool fromZero) {
    const auto packets = probePackets(clip.path());
    Times times;
    // As a factor, fromZero is 0 or 1. An elementary stream carries no times and its packetizer
    // counts from 0, so pts values of 126000 and 133200 have to be compared as 0 and 7200.
    for (const auto& packet : packets) times.push_back(*packet.pts - fromZero * *packets[0].pts);
    return times;
}

/// Units, each given by its first bytes and its length.
Bytes makeStream(std::initializer_list<std::pair<const char*, std::size_t>> units) {
    Bytes stream;
    for (const auto& [start, length] : units) {
        const Bytes first = fromHex(start);
        // The length includes the starting bytes, so it must not be smaller than their number or
        // the unsigned difference would wrap round. For example, "00000141" with 50 gives 4 bytes
        // and 46 of filling. The filling has no zeros and so cannot form a start code.
        ByteWriter(stream).bytes(first).fill(length - first.size(), 0x55);
    }
    return stream;
}

/// For each packet its length, the payload byte at `flags` in hexadecimal, and any marker.
std::vector<std::string> outline(const MediaPackets& packets, std::size_t flags) {
    std::vector<std::string> lines;
    for (const MediaPacket& packet : packets) {
        // Using at() makes a payload too short to hold the flags fail loudly instead of reading
        // past its end.
        lines.push_back(std::to_string(packet.payload.size()) + ' ' +
                        toHex({&packet.payload.at(flags), 1}) + (packet.marker ? " M" : ""));
    }
    return lines;
}

void feedDamaged(MediaPacketizer& packetizer, const Bytes& stream) {
    // The fixed seed repeats the same damage in each run. The packets are ignored, but packetize()
    // still expects each read to be accepted.
    Mutator mutator(5);
    for (int round = 0; round < 40; ++round) {
        packetize(packetizer, mutator.mutate(stream), 1 + mutator.below(5000));
    }
}

TEST(H264VideoPacketizer, DerivesTheTimesThatTheEncoderGaveItsPictures) {
    // Without B pictures the order count is of type 2.
    for (const int bFrames : {0, 2}) {
        // The transport stream keeps the encoder's times, while the elementary stream taken from
        // it has none, so the packetizer has to work them out from the order counts. The key
        // picture at 40 restarts those counts in mid-stream, and two slices per picture check that
        // a picture still gets one marker.
        const Clip transport({.frames = 50,
                              .keyInterval = 40,
                              .bFrames = bFrames,
                              .options = "-x264-params slices=2"});
        const Clip clip(extractStream(transport.path()));
        H264VideoPacketizer packetizer(1);
        open(packetizer, clip);
        for (const std::size_t chunk : {1, 100'000}) {
            EXPECT_EQ(pictureTimes(packetize(packetizer, clip.bytes(), chunk)),
                      presentationTimes(transport, true));
        }
        feedDamaged(packetizer, clip.bytes());
    }
}

TEST(H264VideoPacketizer, AnnouncesTheParameterSetsThatFFmpegWould) {
    const Clip clip({.format = "h264", .frames = 2, .options = "-profile:v baseline -level 3.0"});
    H264VideoPacketizer packetizer(1);
    open(packetizer, clip);
    sdp::SessionDescription session;
    std::string text;
    ASSERT_TRUE(packetizer.generateSessionDescription(session));
    ASSERT_TRUE(session.write(text));

    // FFmpeg prints its own session description for the same clip. The parameter sets are cut out
    // of it up to the next semicolon and placed in the expected text.
    const std::string theirs = run(words("ffmpeg -nostdin -v error -i " + clip.path() +
                                         " -c copy -frames:v 0 -f rtp rtp://127.0.0.1:9"));
    const std::size_t sets = theirs.find("sprop-parameter-sets=");
    EXPECT_THAT(
        text,
        testing::EndsWith(
            "s=Quarnel Session\r\nc=IN IP4 0.0.0.0\r\nt=0 0\r\na=control:*\r\na=range:npt=0-\r\n"
            "m=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n"
            "a=fmtp:96 packetization-mode=1;profile-level-id=42C01E;" +
            theirs.substr(sets, theirs.find(';', sets) - sets) + "\r\na=control:quarnel1\r\n"));
}

TEST(H264VideoPacketizer, FragmentsAbove1400BytesAndSkipsEmptyUnits) {
    Buffer start;
    const Bytes clip = Clip({.format = "h264", .frames = 1}).bytes();
    start.write(clip.data(), clip.size());
    H264VideoPacketizer packetizer(1);
    ASSERT_TRUE(packetizer.initialize(start, 0));
    // The first unit is missing from the outcome, because sending starts at the parameter set
    // after it. A unit of 1400 bytes goes out whole. One of 1401 is split: its first 1400 bytes
    // lose the unit header and gain two bytes of fragment header, giving 1401, and the last byte
    // makes a packet of 3. In the same way 2801 bytes give 1401, 1402 and 3. In the flag byte 0x80
    // marks the first fragment, 0x40 the last, and the low bits repeat the unit type.
    const Bytes stream = makeStream({{"00000141", 50},
                                     {"00000167", 3 + 1400},
                                     {"000001 000001 00000000", 10},
                                     {"00000106", 3 + 1401},
                                     {"00000165", 3 + 2801}});
    EXPECT_THAT(outline(packetize(packetizer, stream), 1),
                ElementsAre("1400 55", "1401 86", "3 46", "1401 85", "1402 05", "3 45 M"));
}

TEST(H264VideoPacketizer, SendsALongUnitWhileItComes) {
    H264VideoPacketizer packetizer(1);
    open(packetizer, Clip({.format = "h264", .video = "libx264", .frames = 1}));
    Buffer payload;
    RTPPacket packet(&payload);
    std::string name;
    int packets = 0;
    const auto sendWith = [&](const Bytes& input) {
        EXPECT_TRUE(packetizer.read(input.data(), input.size()));
        while (packetizer.packetize(packet, name) == MediaPacketizer::PACKET_READY) ++packets;
    };
    sendWith(makeStream({{"0000000167", 20}, {"0000000165888400", 1000}}));
    // Measured after the first units, so that what the packetizer sets up once is not counted as
    // growth.
    const std::size_t before = ::mallinfo2().uordblks;
    for (int chunk = 0; chunk < 1000; ++chunk) sendWith(Bytes(14000, 0x55));
    // 1000 chunks of 14,000 bytes make 10,000 packets of 1400 bytes, so hardly any may be held
    // back although the unit never ends. Collecting the unit first would take 14 MB, far above the
    // growth allowed below.
    EXPECT_GE(packets, 9998);
    EXPECT_LT(::mallinfo2().uordblks, before + 100'000);
}

TEST(H264Timeline, AFieldLiesHalfAFrameAfterTheOneBefore) {
    codecs::h264::SequenceParameterSet interlaced;
    interlaced.setFrameMBSOnlyFlag(false);
    H264Timeline timeline(interlaced, {}, 25);
    Times times;
    for (const unsigned int count : {0, 1, 2, 3, 0, 1}) {
        // Three codes of 0, frame_num, the field flags, any idr_pic_id, and the order count.
        const unsigned int start = 0b111'0000'10 | count % 2;
        // The common part has 9 bits. A key slice adds one bit for its picture id, and the 6 zeros
        // below it contain the 4-bit order count of 0; another slice adds its 4-bit count and 3
        // zeros. Both fill 16 bits. For a count of 3, 1 1100 0011 becomes 1 1100 0011 0011 and
        // then 0xE198.
        const unsigned int bits = count == 0 ? (start << 1 | 1) << 6 : (start << 4 | count) << 3;
        Bytes slice;
        ByteWriter(slice).u8(count == 0 ? 0x65 : 0x41).u16(bits);
        times.push_back(timeline.advance(slice).value());
    }
    // At 25 frames a second a frame lasts 90000 / 25 = 3600 ticks and a field 1800. The second key
    // slice sets the count back to 0, but time goes on from the four fields before it.
    EXPECT_THAT(times, ElementsAre(0, 1800, 3600, 5400, 7200, 9000));
}

TEST(H264Timeline, FollowsACycleOfExpectedOrderCounts) {
    codecs::h264::SequenceParameterSet sequence;
    sequence.setFrameMBSOnlyFlag(true);
    sequence.setPicOrderCntType(1);
    sequence.setDeltaPicOrderAlwaysZeroFlag(true);
    // Reference frame 1 has an expected count of 4, frame 2 has 4 + 6 = 10, and frame 3 begins the
    // next cycle at 10 + 4 = 14. A picture that is not a reference takes the count of the
    // reference before it minus 2, which gives 2 and 8. Two counts make a frame, so in decoding
    // order the frames are 0, 2, 1, 5, 4 and 7.
    sequence.setOffsetForRefFrame({4, 6});
    sequence.setOffsetForNonRefPic(-2);
    H264Timeline timeline(sequence, {}, 25);
    Times frames;
    // I, P, B, P, B and P slices with the frame numbers 0, 1, 2, 2, 3 and 3.
    for (const char* slice : {"65e1", "41e3", "01e5", "41e5", "01e7", "41e7"}) {
        frames.push_back(timeline.advance(fromHex(slice)).value() / 3600);
    }
    EXPECT_THAT(frames, ElementsAre(0, 2, 1, 5, 4, 7));
}

TEST(MPEG2VideoPacketizer, CarriesTheStreamWholeAndOnTime) {
    const Clip transport({.video = "mpeg2video", .bFrames = 2});
    const Clip clip(extractStream(transport.path()));
    MPEG2VideoPacketizer packetizer(1);
    open(packetizer, clip);
    for (const std::size_t chunk : {1, 100'000}) {
        const MediaPackets packets = packetize(packetizer, clip.bytes(), chunk);
        EXPECT_EQ(pictureTimes(packets), presentationTimes(transport, true));
        MPEG2VideoProcessor processor;
        processor.initialize(90000);
        // Putting the packets together again must give back the stream byte for byte.
        EXPECT_EQ(depacketize(processor, packets), clip.bytes());
    }
    feedDamaged(packetizer, clip.bytes());

    // Sending starts at the sequence header, so the group header before it is dropped. Each packet
    // has 4 bytes of its own header: 12 + 8 + 4 = 24. The 2000 bytes of user data stay in one
    // packet, while a slice of 3000 is cut into 1400, 1400 and 200. In the flag byte 0x20 stands
    // for a sequence header, 0x10 for the start of a slice, 0x08 for its end, and the low bits for
    // the picture type: 1 from 0008 and 2 from 0050.
    const Bytes stream = makeStream({{"000001b8", 8},
                                     {"000001b3", 12},
                                     {"00000100 0008", 8},
                                     {"000001b2", 2000},
                                     {"00000101", 3000},
                                     {"00000100 0050", 8},
                                     {"00000101", 3000},
                                     {"00000102", 100},
                                     {"000001b7", 4}});
    EXPECT_THAT(outline(packetize(packetizer, stream), 2),
                ElementsAre("24 21", "2004 01", "1404 11", "1404 01", "204 09 M", "1404 12",
                            "1404 02", "212 0a", "104 1a M", "8 02"));
}

TEST(MPEG2VideoPacketizer, KeepsTimeAtRatesWithAnExtension) {
    // The frame rate codes of MPEG-2 do not include 15, so it has to be written as a listed rate
    // with a fraction in the extension, such as 30 × 1 / 2. Ignoring the fraction would give wrong
    // steps instead of 6000 ticks.
    const Clip transport({.video = "mpeg2video", .frames = 40, .frameRate = 15});
    const Clip clip(extractStream(transport.path()));
    MPEG2VideoPacketizer packetizer(1);
    open(packetizer, clip);
    EXPECT_EQ(pictureTimes(packetize(packetizer, clip.bytes())),
              presentationTimes(transport, true));
}

TEST(MPEG2VideoPacketizer, SeeksThroughJoinedRecordings) {
    Bytes both;
    for (const char* options : {"-timecode 10:00:00:00", "-timecode 12:00:00:00"}) {
        const Clip clip({.format = "mpeg2video", .video = "mpeg2video", .options = options});
        std::ranges::copy(clip.bytes(), std::back_inserter(both));
    }
    const Clip clip(both);
    MPEG2VideoPacketizer packetizer(1);
    open(packetizer, clip);
    std::uint64_t start;
    // The time codes jump by two hours at the join, so the offset has to come from the pictures
    // themselves. Each clip has 30 pictures at 25 a second, so 1.7 seconds falls after picture 42.
    // The group there starts at picture 40, which leaves 20 of the 60.
    ASSERT_TRUE(packetizer.getStartTimeOffset(start, 1.7));
    EXPECT_EQ(pictureTimes(packetize(packetizer, ByteSpan(both).subspan(start))).size(), 20u);
}

TEST(MPEG2VideoPacketizer, GivesBothFieldsOfAFrameItsTimestamp) {
    const Bytes frame = makeStream({{"000001b3", 12},
                                    {"00000100 0008", 8},
                                    {"00000101", 50},
                                    {"00000100 0008", 8},
                                    {"00000101", 50},
                                    {"000001b7", 4}});
    Buffer start;
    const Bytes clip = extractStream(Clip({.video = "mpeg2video"}).path());
    start.write(clip.data(), clip.size());
    MPEG2VideoPacketizer packetizer(1);
    ASSERT_TRUE(packetizer.initialize(start, 0));

    Buffer payload;
    RTPPacket packet(&payload);
    std::string name;
    Times times;
    // Hides the function of the same name, as just the marked times are of interest here.
    const auto drain = [&] {
        while (packetizer.packetize(packet, name) == MediaPacketizer::PACKET_READY) {
            if (packet.getMarker()) times.push_back(packet.getTimestamp());
        }
    };
    for (const int time : {300, 100, 200}) {
        packetizer.setTimestamp(time);
        packetizer.read(frame.data(), frame.size());
        drain();
    }
    packetizer.flush();
    drain();
    // Each frame consists of two field pictures, so each time appears twice. The times stay in the
    // order in which the frames were fed, even though they go backwards.
    EXPECT_THAT(times, ElementsAre(300, 300, 100, 100, 200, 200));
}

TEST(VideoPacketizers, GoOnFromTheLastTimestampWherePicturesHaveNone) {
    for (const char* encoder : {"libx264", "mpeg2video"}) {
        const Clip clip({.video = encoder, .frames = 50, .keyInterval = 12, .bFrames = 2});
        const Bytes stream = extractStream(clip.path());
        H264VideoPacketizer h264(1);
        MPEG2VideoPacketizer mpeg2(1);
        // The cast gives both branches the common base type, so that one reference can serve for
        // either packetizer.
        MediaPacketizer& packetizer =
            std::string(encoder) == "libx264" ? static_cast<MediaPacketizer&>(h264) : mpeg2;
        Buffer start;
        start.write(stream.data(), stream.size());
        ASSERT_TRUE(packetizer.initialize(start, 0));

        MediaPackets packets;
        std::size_t at = 0;
        for (int i = 0; const auto& picture : probePackets(clip.path())) {
            // Pictures 0, 7, 14 and so on up to 49 get a time, and the packetizer has to derive
            // the rest. Key pictures come every 12, so after the first they fall between the given
            // times. The time must be set before its picture is read.
            if (i++ % 7 == 0) packetizer.setTimestamp(*picture.pts);
            packetizer.read(&stream.at(at), picture.size);
            drain(packetizer, packets);
            at += picture.size;
        }
        packetizer.flush();
        drain(packetizer, packets);
        EXPECT_EQ(pictureTimes(packets), presentationTimes(clip, false)) << encoder;
    }
}

TEST(MPEG2TSPacketizer, SendsEachVideoWithItsPresentationTimes) {
    for (const char* encoder : {"libx264", "mpeg2video"}) {
        const Clip clip({.video = encoder, .audio = "mp2", .bFrames = 2});
        MPEG2TSPacketizer packetizer(1);
        open(packetizer, clip);
        // The second stream of the clip is sound, which is not offered for sending.
        EXPECT_FALSE(packetizer.enableStream("quarnel2"));
        // A chunk of 100 is shorter than a transport packet of 188 bytes, so packets arrive in
        // parts and have to be put together.
        for (const std::size_t chunk : {100, 100'000}) {
            EXPECT_EQ(pictureTimes(packetize(packetizer, clip.bytes(), chunk)),
                      presentationTimes(clip, false));
        }
        feedDamaged(packetizer, clip.bytes());
    }
}

TEST(MPEG2TSPacketizer, FollowsTheVideoToAnotherPID) {
    for (const char* encoder : {"libx264", "mpeg2video"}) {
        const ClipRecipe recipe{.video = encoder, .audio = "mp2"};
        ClipRecipe moved = recipe;
        // FFmpeg numbers the streams from PID 256 by default, so from the join on the video uses
        // 257, which carried sound until then.
        moved.options = "-mpegts_start_pid 257";  // where the sound was
        const Clip first(recipe), second(moved);
        Bytes both = first.bytes();
        const std::uint64_t join = both.size();
        std::ranges::copy(second.bytes(), std::back_inserter(both));
        const Clip clip(both);
        MPEG2TSPacketizer packetizer(1);
        open(packetizer, clip);
        const Times later = presentationTimes(second, false);
        Times all = presentationTimes(first, false);
        all.insert(all.end(), later.begin(), later.end());
        EXPECT_EQ(pictureTimes(packetize(packetizer, both)), all);

        // Into the last group of pictures.
        std::uint64_t start;
        ASSERT_TRUE(packetizer.getStartTimeOffset(start, 2.3));
        // 2.3 seconds is past picture 57 of the 60, or picture 27 of the second clip, whose last
        // group starts at picture 20. Its position counts from the beginning of that clip, hence
        // the added length of the first.
        EXPECT_EQ(start, join + *probePackets(second.path())[20].position);
        EXPECT_EQ(pictureTimes(packetize(packetizer, ByteSpan(both).subspan(start))),
                  Times(later.begin() + 20, later.end()));
    }
}

TEST(MPEG2TSPacketizer, HoldsABoundedNumberOfUnfinishedPackets) {
    const Clip clip(ClipRecipe{});
    MPEG2TSPacketizer packetizer(1);
    open(packetizer, clip);
    Bytes starts;
    for (unsigned int pid = 1000; pid < 1600; ++pid) {
        // A transport packet that starts a PES packet: 3 bytes of header, 10 from the text and 175
        // of filling make 188. The PES length of 0 means open-ended, so the packet stays
        // unfinished until the same PID starts another.
        ByteWriter(starts).u8(0x47).u16(0x4000 | pid).bytes(fromHex("10 000001e0 0000 800000"));
        starts.resize(starts.size() + 175, 0x55);
    }
    Buffer payload;
    RTPPacket packet(&payload);
    std::string name;
    const auto memoryAfter = [&](int rounds) {
        while (rounds-- > 0) {
            packetizer.read(starts.data(), starts.size());
            packetizer.packetize(packet, name);
        }
        return mallinfo2().uordblks;
    };
    const std::size_t settled = memoryAfter(5);
    // The 50 rounds feed 50 × 600 × 188 = 5.64 million bytes, while about one million may stay in
    // memory. The five rounds before let the buffers reach their usual size first.
    EXPECT_LT(memoryAfter(50), settled + (1 << 20));
}

TEST(MPEG2TSPacketizer, SendsOnlyTheEnabledOfTwoVideos) {
    const Clip clip({.options = "-map 0:v -map 0:v -c:v:1 mpeg2video"});
    MPEG2TSPacketizer packetizer(1);
    std::list<std::string> names;
    // Does not use open(), which would enable the first stream, whereas this test needs the second
    // one alone.
    ASSERT_TRUE(packetizer.initialize(clip.path(), false, 0));
    ASSERT_TRUE(packetizer.getStreams(names));
    EXPECT_THAT(names, ElementsAre("quarnel1", "quarnel2"));

    packetizer.enableStream("quarnel2");
    MPEG2VideoProcessor processor;
    processor.initialize(90000);
    EXPECT_EQ(depacketize(processor, packetize(packetizer, clip.bytes())),
              extractStream(clip.path(), "v:1"));
}

TEST(MPEG2TSPacketizer, StartsAtTheLastKeyPictureWhenNoneFollows) {
    for (const char* encoder : {"libx264", "mpeg2video"}) {
        const Clip clip({.video = encoder, .audio = "mp2"});
        std::uint64_t lastKey = 0;
        for (const auto& packet : probePackets(clip.path())) {
            // The last assignment wins, so this ends as the position of the final key picture.
            if (packet.key) lastKey = packet.position.value();
        }
        for (const bool elementary : {true, false}) {
            MPEG2TSPacketizer packetizer(1);
            // The mode is set before the packetizer is opened. Seeking must give the same result
            // whether the video or the whole transport stream is sent.
            packetizer.setElementaryStreamMode(elementary);
            open(packetizer, clip);
            std::uint64_t early, late;
            ASSERT_TRUE(packetizer.getStartTimeOffset(early, 0.6));
            ASSERT_TRUE(packetizer.getStartTimeOffset(late, 1.1));
            EXPECT_LT(early, lastKey);
            EXPECT_EQ(late, lastKey) << encoder;
        }
    }
}

TEST(MPEG2TSPacketizer, TimesAWholeStreamFromItsFirstPacketOn) {
    const Clip clip({.video = "mpeg2video", .options = "-b:v 3M"});
    MPEG2TSPacketizer packetizer(1);
    packetizer.setElementaryStreamMode(false);
    open(packetizer, clip);
    std::uint32_t start;
    ASSERT_TRUE(packetizer.getRTPTime(start, "quarnel1", 0));
    const Bytes bytes = clip.bytes();
    EXPECT_EQ(packetize(packetizer, bytes).front().timestamp, start);
    // As after a jump, the next clock reference is some way off.
    const auto later = packetize(packetizer, ByteSpan(bytes).subspan(4 * 188));
    EXPECT_NEAR(later.front().timestamp, start, 9000);
    EXPECT_NE(later.front().timestamp, start);
}

TEST(MPEG2TSPacketizer, SendsTheWholeStreamButForDamagedPackets) {
    const Clip clip({.audio = "mp2"});
    MPEG2TSPacketizer packetizer(1);
    packetizer.setElementaryStreamMode(false);
    open(packetizer, clip);

    Bytes expected = clip.bytes();
    Bytes damaged = expected;
    // Destroys the sync byte of the eighth packet, which must then be left out as a whole. This
    // comes before the insertion, which shifts the positions by two. The two stray bytes in front
    // must be skipped.
    damaged[7 * 188] = 0;
    damaged.insert(damaged.begin(), {1, 2});
    expected.erase(expected.begin() + 7 * 188, expected.begin() + 8 * 188);

    const MediaPackets packets = packetize(packetizer, damaged);
    Bytes carried;
    for (const MediaPacket& packet : packets) ByteWriter(carried).bytes(packet.payload);
    EXPECT_EQ(carried, expected);
    // Seven transport packets fill 7 × 188 = 1316 bytes of payload. Adding 1315 rounds up, so that
    // 1880 bytes count as two packets.
    EXPECT_EQ(packets.size(), (expected.size() + 1315) / 1316);
    // From the first to the last of 30 pictures there are 29 steps of 3600 ticks; the clock of the
    // whole stream may differ from that by a tenth of a second.
    EXPECT_NEAR(packets.back().timestamp - packets.front().timestamp, 29 * 3600, 9000);
    feedDamaged(packetizer, clip.bytes());
}

}  // namespace
}  // namespace quarnel::protocols::rtp
