/*
 * Plays transport streams through a video source and compares its frames with those of ffprobe, or
 * with those of an undamaged or fully read clip. Clips are made by an encoder, then cut, joined,
 * stripped of times or damaged byte by byte, and written to files that a Player opens. A Player
 * must be initialized before it reads, and its source keeps a position, so the order of reads,
 * seeks and bounds within a test matters. Frames are compared by timestamp and by a hash of their
 * luma, which makes a wrong picture at the right time fail too. Seeks and bounds are checked
 * against the list that sequential reading gave.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "quarnel/base/SlicedFile.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"
#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"
#include "quarnel/image/Image.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"
#include "quarnel/vision/MPEG2TSVideoSource.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::vision {
namespace {

using enum VideoSource::StatusEnum;
using test::Clip;
using test::ClipRecipe;
using test::withoutDecodingTimes;

// The number of ticks after which 33-bit timestamps begin again at 0. It divides 2^64, so an
// unsigned difference that wraps below zero still has the right remainder by it.
constexpr std::uint64_t kClockPeriod = std::uint64_t{1} << 33;

// Stands for a decoded picture in comparisons. Chroma is not part of it, and a failure prints just
// the timestamp, so two frames that print alike but differ have different luma.
struct Frame {
    std::uint64_t timestamp = 0;
    std::size_t lumaHash = 0;

    bool operator==(const Frame&) const = default;
    friend void PrintTo(const Frame& frame, std::ostream* out) { *out << frame.timestamp; }
};
using Frames = std::vector<Frame>;

/// A source with both decoders, and the frame that it gave last.
struct Player {
    // Both decoders are added here, but the caller still has to initialize the source. The source
    // is declared after the decoders that it is given, so it is destroyed before them.
    explicit Player(const std::string& path, bool sliced = false) : source(path, sliced) {
        h264.setMultipleThreadsEnabled(false);
        source.addDecoder(mpeg2, MPEG2TSVideoSource::MPEG2);
        source.addDecoder(h264, MPEG2TSVideoSource::H264);
    }

    // Hashes the luma row by row, by width and not by stride, so that padding behind a row cannot
    // make equal pictures differ. The image must hold its own pixels and not refer to memory of
    // another.
    Frame frame() const {
        EXPECT_FALSE(image.isReferenceAssigned());
        std::string luma;
        for (unsigned int y = 0; y < image.getHeight(); ++y) {
            const unsigned char* row = image.getBaseAddress() + y * image.getStride();
            luma.append(row, row + image.getWidth());
        }
        return {timestamp, std::hash<std::string>()(luma)};
    }

    // Reads on from wherever the source stands, so after a seek it gives the frames behind the one
    // sought. It may be called again after the end, which the tests with growing files use to
    // fetch what was added.
    Frames readToEnd(VideoSource::StatusEnum expectedEnd = END_OF_STREAM) {
        Frames frames;
        VideoSource::StatusEnum status;
        // The last argument is the number of frames to pass over: 0 gives the next one, and 2
        // right after a start gives the third.
        while ((status = source.getNextImage(image, timestamp, 0)) == SUCCESS) {
            frames.push_back(frame());
        }
        EXPECT_EQ(status, expectedEnd);
        return frames;
    }

    codecs::mpeg2::VideoDecoder mpeg2;
    thirdparty::mainconcept::h264::VideoDecoder h264;
    MPEG2TSVideoSource source;
    Image image{Image::YUV420, Image::TOP_LEFT};
    std::uint64_t timestamp = 0;
};

// Compares in display order, and modulo the clock period, because the two sides may count
// differently around a wrap. Frames must agree in number as well as in time.
void expectTimesOfFFprobe(const Frames& frames, const std::string& path, const char* stream) {
    const auto probed = test::probe(path, "frame", stream);
    ASSERT_EQ(frames.size(), probed.size());
    for (std::size_t i = 0; i < frames.size(); ++i) {
        // The signed time of ffprobe becomes unsigned here. With -3600 from ffprobe and 2^33 -
        // 3600 from the source, the difference is 2^33 and its remainder 0.
        EXPECT_EQ((frames[i].timestamp - std::stoll(probed[i].at("pts"))) % kClockPeriod, 0u) << i;
    }
}

/// The 33-bit clock wraps after 95443.7 seconds.
constexpr const char* kAcrossWrap = "-output_ts_offset 95437";

/// Twelve seconds with B pictures, at 25 frames a second, and their frames as read in order.
class Playing : public testing::TestWithParam<std::pair<const char*, const char*>> {
protected:
    // Reading everything first gives the reference list, and also leaves the source at its end, so
    // each test begins by moving it. ASSERT stops a test whose clip has not exactly 12 * 25 = 300
    // frames, since the tests use fixed indices.
    void SetUp() override {
        ASSERT_EQ(source.initialize(), SUCCESS);
        all = player.readToEnd();
        ASSERT_EQ(all.size(), 300u);
    }

    // Both ends are included: between(298, 299) has two frames. Adding 1 to the address of the
    // last frame avoids indexing behind the end when last is 299.
    Frames between(int first, int last) const { return {&all[first], &all[last] + 1}; }

    // The clip has to be declared before the player, which opens its file while the members are
    // constructed. Key pictures come at least every 12 frames, so the clip has many groups to seek
    // across.
    const Clip clip{{.video = GetParam().first,
                     .audio = "mp2",
                     .width = 64,
                     .height = 48,
                     .frames = 300,
                     .keyInterval = 12,
                     .bFrames = 2,
                     .options = GetParam().second}};
    Player player{clip.path()};
    VideoSource& source = player.source;
    Frames all;
};

// Runs every Playing test on MPEG-2, on H.264 with closed and with open groups, and on a clip
// whose clock wraps. At an offset of 95437 seconds the wrap at 95443.7 falls inside the twelve
// seconds.
INSTANTIATE_TEST_SUITE_P(
    VideoSource, Playing,
    testing::Values(std::pair("mpeg2video", ""), std::pair("libx264", "-x264-params force-cfr=1"),
                    std::pair("libx264", "-x264-params force-cfr=1:open-gop=1"),
                    std::pair("mpeg2video", kAcrossWrap)));

TEST_P(Playing, GivesTheFramesOfFFprobeFromPlainAndSlicedFiles) {
    expectTimesOfFFprobe(all, clip.path(), "v:0");
    // 90000 ticks a second divided by 25 frames.
    EXPECT_EQ(source.getTimestampTicksPerFrame(), 3600u);
    // A duration runs from the first frame to the last, so 300 frames give 11.96 seconds and not
    // 12. The tolerance is two and a half frames.
    EXPECT_NEAR(source.getDurationSeconds(), 299 / 25.0, 2.5 / 25);  // the last may be a B picture

    // After a reset the source must be initialized again, and it then begins at the first frame,
    // so passing over two gives all[2].
    source.reset();
    ASSERT_EQ(source.initialize(), SUCCESS);
    ASSERT_EQ(source.getNextImage(player.image, player.timestamp, 2), SUCCESS);
    EXPECT_EQ(player.frame(), all[2]);
    // A skip of -1 yields no frame but the end of the stream, and must not leave the image
    // referring to memory that it does not own.
    EXPECT_EQ(source.getNextImage(player.image, player.timestamp, -1), END_OF_STREAM);
    EXPECT_FALSE(player.image.isReferenceAssigned());

    const test::TemporaryDirectory folder;
    const test::Bytes bytes = clip.bytes();
    SlicedFile slices;
    // 30001 is no multiple of 188, so packets lie across the borders of slices and have to be put
    // together from two files.
    ASSERT_TRUE(slices.open(folder / "clip.ts", SlicedFile::WRITE, true, 30'001));
    ASSERT_TRUE(slices.write(bytes.data(), bytes.size()));
    slices.close();
    Player sliced(folder / "clip.ts", true);
    ASSERT_EQ(sliced.source.initialize(), SUCCESS);
    EXPECT_EQ(sliced.readToEnd(), all);
    // Seven seconds at 25 frames a second is frame 175.
    ASSERT_EQ(sliced.source.getImageAtTime(sliced.image, sliced.timestamp, 7), SUCCESS);
    EXPECT_EQ(sliced.frame(), all[175]);
}

TEST_P(Playing, SeeksToTheFramesOfSequentialReading) {
    // A failed ASSERT in this lambda leaves only the lambda, so the loops around it go on to the
    // next target.
    const auto expectFrame = [&](Player& seeker, std::uint64_t target, std::size_t index) {
        ASSERT_EQ(seeker.source.getImageAtTimestamp(seeker.image, seeker.timestamp, target),
                  SUCCESS);
        EXPECT_EQ(seeker.frame(), all[index]) << "frame " << index;
    };
    test::Mutator random(3);
    for (int round = 0; round < 40; ++round) {
        const std::size_t index = random.below(all.size());
        // Odd rounds aim up to 3599 ticks before a frame, which is less than one frame, and must
        // still get that frame: the source gives the first one at or after the target. Even rounds
        // aim at the exact time.
        expectFrame(player, all[index].timestamp - round % 2 * random.below(3600), index);
    }
    // Backwards, so that no cached access point hides the search at the borders of two groups.
    Player fresh(clip.path());
    ASSERT_EQ(fresh.source.initialize(), SUCCESS);
    // The decrement in the condition makes this run from 25 down to 0, across the key pictures due
    // every 12 frames.
    for (std::size_t index = 26; index-- > 0;) expectFrame(fresh, all[index].timestamp, index);

    // In the clip that wraps, frame 250 lies behind the wrap, and its time reduced to 33 bits must
    // still find it. In the other clips the remainder changes nothing.
    expectFrame(player, all[250].timestamp % kClockPeriod, 250);
    // A target of 0 means the first frame, even in the clip that wraps, where the clock passes 0
    // in the middle.
    expectFrame(player, 0, 0);
    // Without bounds, a time behind the last frame is the end of the stream and not an invalid
    // argument. The seek after it shows that the source can still be used.
    EXPECT_EQ(source.getImageAtTime(player.image, player.timestamp, 100), END_OF_STREAM);
    expectFrame(player, all[297].timestamp, 297);
    EXPECT_EQ(player.readToEnd(), between(298, 299));
}

TEST_P(Playing, KeepsWithinItsBounds) {
    // Moves the source past the coming bounds' start, so that setBounds has to take it back there.
    ASSERT_EQ(source.getImageAtTime(player.image, player.timestamp, 9), SUCCESS);
    ASSERT_EQ(source.setBounds(2.28, 4.6), SUCCESS);
    EXPECT_DOUBLE_EQ(source.getDurationSeconds(), 4.6 - 2.28);
    // 2.28 * 25 = 57 and 4.6 * 25 = 115, and the frames at both bounds belong to the range.
    EXPECT_EQ(player.readToEnd(), between(57, 115));
    // Times given to getImageAtTime count from the start of the bounds, so 0 is now frame 57. The
    // range is 2.32 seconds long, which puts 2.4 outside it and makes it an invalid argument.
    ASSERT_EQ(source.getImageAtTime(player.image, player.timestamp, 0), SUCCESS);
    EXPECT_EQ(player.frame(), all[57]);
    for (const double outside : {-0.1, 2.4, std::nan("")}) {
        EXPECT_EQ(source.getImageAtTime(player.image, player.timestamp, outside), INVALID_ARGUMENT);
    }
    for (const double start : {5.0, -1.0, std::nan("")}) {
        EXPECT_EQ(source.setBounds(start, 2.0), INVALID_ARGUMENT);
    }
    // An end of 0 leaves the range open to the end of the file, and 11 * 25 = 275 is its first
    // frame. The rejected calls before must not have spoilt the source.
    ASSERT_EQ(source.setBounds(11.0, 0.0), SUCCESS);
    EXPECT_EQ(player.readToEnd(), between(275, 299));

    // From one key picture to the middle of the packet before another, after reading elsewhere.
    const auto packets = test::probePackets(clip.path());
    const auto isKey = [](const test::ProbedPacket& packet) { return packet.key; };
    // Packets are listed in the order of the file. The range goes from the first key picture at or
    // behind packet 50 to the packet before another key picture, at least 30 packets later.
    const auto first = std::find_if(packets.begin() + 50, packets.end(), isKey);
    const auto last = std::find_if(first + 30, packets.end(), isKey) - 1;
    Frames expected;
    // Expected are the pictures whose packets lie in the range and that are shown no earlier than
    // its key picture. In open groups, B pictures that follow the key picture but are shown before
    // it lean on pictures outside the range, so they are left out.
    std::ranges::copy_if(all, std::back_inserter(expected), [&](const Frame& frame) {
        // ffprobe counts the times before a wrap as negative.
        const std::int64_t pts = frame.timestamp - (all[0].timestamp - *packets[0].pts);
        return pts >= first->pts &&
               std::any_of(first, last + 1, [&](const auto& packet) { return packet.pts == pts; });
    });
    const std::uint64_t start = *first->position;
    // The end lies one transport packet into the last picture. That picture is still expected, so
    // a picture belongs to the range if it begins before the end.
    const std::uint64_t end = *last->position + 188;
    // The integer type selects the bounds in bytes instead of those in seconds. Two zeros lift the
    // bounds, and reading begins again at the first frame.
    ASSERT_EQ(source.setBounds(std::uint64_t{0}, std::uint64_t{0}), SUCCESS);
    EXPECT_EQ(player.readToEnd(), all);
    ASSERT_EQ(source.setBounds(start, end), SUCCESS);
    EXPECT_EQ(player.readToEnd(), expected);
    EXPECT_EQ(source.setBounds(end, start), INVALID_ARGUMENT);
    // A start of 2^40 bytes lies far behind the end of the file.
    EXPECT_EQ(source.setBounds(std::uint64_t{1} << 40, std::uint64_t{0}), INVALID_ARGUMENT);
}

// Frames to skip are set on the decoders and not on the source. Reading must honour them, while a
// seek must still land on the exact frame and leave the setting in force for the reads behind it.
TEST_P(Playing, KeepsTheDecodersSkippingExceptForSeeks) {
    Player skipper(clip.path());
    skipper.mpeg2.initialize();
    skipper.mpeg2.setFramesToSkip(4);
    skipper.h264.setFramesToSkip(4);
    ASSERT_EQ(skipper.source.initialize(), SUCCESS);
    // One frame of every five remains: 300 / 5 = 60.
    EXPECT_NEAR(skipper.readToEnd().size(), 60, 1);
    for (const int index : {101, 103}) {
        ASSERT_EQ(skipper.source.getImageAtTime(skipper.image, skipper.timestamp, index / 25.0),
                  SUCCESS);
        EXPECT_EQ(skipper.frame(), all[index]);
    }
    // Behind frame 103 there are 196 frames, and 196 / 5 is about 39.
    EXPECT_NEAR(skipper.readToEnd().size(), 39, 1);
}

// Expects these frames next, from where the player stands, and none of them marked as harmed. It
// does not look whether more follow, so callers that care must check the end themselves.
void expectToGiveSound(const Frames& frames, Player& player) {
    for (const Frame& frame : frames) {
        ASSERT_EQ(player.source.getNextImage(player.image, player.timestamp, 0), SUCCESS);
        EXPECT_EQ(player.frame(), frame);
        EXPECT_FALSE(player.source.frameHasErrors()) << frame.timestamp;
    }
}

// Seeks in random order, so targets lie both before and behind the current position. The
// timestamps must come from the same recording, or from an equal one, as the player reads.
void expectSeeksToGive(const Frames& frames, Player& player) {
    test::Mutator random(5);
    for (int round = 0; round < 60; ++round) {
        const Frame& frame = frames[random.below(frames.size())];
        ASSERT_EQ(
            player.source.getImageAtTimestamp(player.image, player.timestamp, frame.timestamp),
            SUCCESS);
        EXPECT_EQ(player.frame(), frame);
    }
}

// With intra refresh, pictures are renewed piece by piece instead of by key pictures, so a seek
// must begin decoding early enough for a whole refresh to pass before the frame it gives. Pixels
// are compared, which shows a refresh that was not complete.
TEST(VideoSource, SeeksInVideoWithIntraRefresh) {
    // frame_num counts to 16, so every other refresh begins where it is 0.
    const Clip clip({.width = 64,
                     .height = 48,
                     .frames = 200,
                     .keyInterval = 8,
                     .options = "-x264-params intra-refresh=1"});
    Player player(clip.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    const Frames all = player.readToEnd();
    ASSERT_EQ(all.size(), 200u);
    expectSeeksToGive(all, player);

    // Where reading begins amidst a refresh, the first frames are incomplete, and are said to be.
    ASSERT_EQ(player.source.setBounds(clip.bytes().size() / 2, std::uint64_t{0}), SUCCESS);
    int harmed = 0;
    int whole = 0;
    while (player.source.getNextImage(player.image, player.timestamp, 0) == SUCCESS) {
        const bool isWhole = !player.source.frameHasErrors();
        // A frame without errors must match exactly one original in time and pixels. A harmed one
        // may look like anything, so it is just counted.
        EXPECT_TRUE(!isWhole || std::ranges::count(all, player.frame()) == 1) << player.timestamp;
        ++(isWhole ? whole : harmed);
    }
    // Both kinds must occur, or the check in the loop would prove nothing. About half of the 200
    // frames are read, and more than 50 have to be whole.
    EXPECT_GT(harmed, 0);
    EXPECT_GT(whole, 50);
}

TEST(VideoSource, TakesARefreshForOverWhereTheNextBegins) {
    // The encoder counts B pictures too when it says how long a refresh takes.
    const Clip clip({.frames = 200,
                     .keyInterval = 16,
                     .bFrames = 3,
                     .options = "-x264-params intra-refresh=1:b-adapt=0"});
    Player player(clip.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    const Frames all = player.readToEnd();
    ASSERT_EQ(player.source.setBounds(clip.bytes().size() / 2, std::uint64_t{0}), SUCCESS);
    int harmed = 0;
    while (player.source.getNextImage(player.image, player.timestamp, 0) == SUCCESS) {
        const bool isHarmed = player.source.frameHasErrors();
        EXPECT_TRUE(isHarmed || std::ranges::count(all, player.frame()) == 1) << player.timestamp;
        harmed += isHarmed;
    }
    // The count is exact: harm must last for one refresh interval of 16 frames, neither less,
    // which would hide broken pictures, nor more.
    EXPECT_EQ(harmed, 16);
}

/// The packets of PID 256 in which pictures begin, but for every `kept`th.
std::vector<std::uint8_t*> beginnings(test::Bytes& stream, int kept) {
    // The pointers lead into the stream, so they hold only until it is resized. The stream must
    // begin at a packet and consist of whole ones, since the loop steps by 188 without looking for
    // a sync byte.
    std::vector<std::uint8_t*> packets;
    int count = 0;
    for (std::size_t at = 0; at < stream.size(); at += 188) {
        std::uint8_t* const packet = &stream[at];
        // 0x40 marks a packet in which a unit begins, and the low five bits with the next byte are
        // the PID: 0x41 and 0x00 give 256. The mask ignores the error and priority bits.
        const bool beginsPicture = (packet[1] & 0x5F) == 0x41 && packet[2] == 0;
        // The first picture is always left out, and so keeps its header: with 3, pictures 0, 3 and
        // 6 are left out and 1, 2, 4 and 5 returned. The count goes up for packets that begin
        // pictures, not for others.
        if (beginsPicture && count++ % kept != 0) packets.push_back(packet);
    }
    return packets;
}

/// Takes the PES header off all but every third picture, which makes them go on with the packet
/// before.
void joinPictures(test::Bytes& stream) {
    // Turns the PES header into stuffing of the adaptation field, so the packet keeps its 188
    // bytes and the payload its place. Without a field, the payload starts at 4; a header of 14
    // bytes then gives a field length of 4 + 14 - 5 = 13, and the payload begins at 5 + 13 = 18.
    for (std::uint8_t* const packet : beginnings(stream, 3)) {
        const bool hasField = packet[3] & 0x20;
        const int start = hasField ? 5 + packet[4] : 4;
        const int length = 9 + packet[start + 8];
        // Clears the mark of a beginning unit, which makes the payload continue the PES packet
        // before.
        packet[1] &= 0xBF;
        packet[3] |= 0x20;
        std::fill_n(packet + start, length, 0xFF);
        // A new field needs a byte of flags, here with none set. This and the length must be
        // written after the fill, which covers both bytes when there was no field.
        if (!hasField) packet[5] = 0;
        packet[4] = static_cast<std::uint8_t>(start + length - 5);
    }
}

/// Takes the times out of the PES headers of all pictures but every `kept`th.
void dropTimesBetween(test::Bytes& stream, int kept) {
    for (std::uint8_t* const packet : beginnings(stream, kept)) {
        std::uint8_t* const header = packet + (packet[3] & 0x20 ? 5 + packet[4] : 4);
        // Clears the two flags that announce times. The bytes that held them become stuffing, and
        // the header keeps its stated length, so no payload moves.
        header[7] &= 0x3F;
        std::fill_n(header + 9, header[8], 0xFF);
    }
}

// Gives this change the same signature as joinPictures, so that a test can loop over both. In a
// clip of 200 pictures, 40 keep their times.
void dropTimes(test::Bytes& stream) {
    dropTimesBetween(stream, 5);
}

// Stretching the times a hundredfold puts 4 seconds between frames, so neighbours in the file lie
// far apart in time. Forty frames last 39 * 4 = 156 seconds.
TEST(VideoSource, SeeksInSlowVideo) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        const Clip clip({.video = codec,
                         .width = 64,
                         .height = 48,
                         .frames = 40,
                         .bFrames = 3,
                         .options = "-vf setpts=100*PTS -fps_mode passthrough"});
        Player player(clip.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        EXPECT_DOUBLE_EQ(player.source.getDurationSeconds(), 39 * 4);
        const Frames all = player.readToEnd();
        ASSERT_EQ(all.size(), 40u);
        // Without decoding times, the source has to order the pictures by other means, and must
        // give the same frames.
        const Clip plain(withoutDecodingTimes(clip.bytes()));
        Player simple(plain.path());
        ASSERT_EQ(simple.source.initialize(), SUCCESS);
        EXPECT_EQ(simple.readToEnd(), all);
        expectSeeksToGive(all, simple);
        // A new player for each target has no knowledge from earlier reads or seeks, so each
        // search stands on its own.
        for (std::size_t i = all.size(); i-- > 0;) {
            Player fresh(clip.path());
            ASSERT_EQ(fresh.source.initialize(), SUCCESS);
            ASSERT_EQ(
                fresh.source.getImageAtTimestamp(fresh.image, fresh.timestamp, all[i].timestamp),
                SUCCESS);
            EXPECT_EQ(fresh.frame(), all[i]) << codec << " " << i;
        }
    }
}

// The filter moves the frames from the 50th on by 70 seconds. This gap is part of one recording
// and must be kept in the times and in the duration, 3.96 + 70 seconds, and not closed up as
// between joined recordings.
TEST(VideoSource, KeepsTheTimesOfARecordingThatPauses) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        for (const int bFrames : {0, 2}) {
            const Clip clip({.video = codec,
                             .frames = 100,
                             .bFrames = bFrames,
                             .options = "-vf setpts=PTS+floor(N/50)*70/TB -fps_mode passthrough"});
            Player player(clip.path());
            ASSERT_EQ(player.source.initialize(), SUCCESS);
            EXPECT_DOUBLE_EQ(player.source.getDurationSeconds(), 99 / 25.0 + 70);
            expectTimesOfFFprobe(player.readToEnd(), clip.path(), "v:0");

            const Clip plain(withoutDecodingTimes(clip.bytes()));
            Player simple(plain.path());
            ASSERT_EQ(simple.source.initialize(), SUCCESS);
            const Frames all = simple.readToEnd();
            // Compared with the clip that still has its decoding times, since taking those out
            // must not change when a picture is shown.
            expectTimesOfFFprobe(all, clip.path(), "v:0");
            expectSeeksToGive(all, simple);
        }
    }
}

// The first recording ends with a frame at 1.96 seconds. The second begins at 1.92 or 1.96, times
// that the first already used, or at 2, where it follows on exactly. In each case its frames must
// count on without a gap or a repeated time.
TEST(VideoSource, CountsOnWhereJoinedRecordingsOverlapByAFrame) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        for (const int bFrames : {0, 2}) {
            for (const char* const offset : {"1.92", "1.96", "2"}) {
                const ClipRecipe recipe{.video = codec, .frames = 50, .bFrames = bFrames};
                ClipRecipe later = recipe;
                later.options = std::string("-output_ts_offset ") + offset;
                test::Bytes bytes = Clip(recipe).bytes();
                const test::Bytes added = Clip(later).bytes();
                bytes.insert(bytes.end(), added.begin(), added.end());
                const Clip joined(bytes);
                Player player(joined.path());
                ASSERT_EQ(player.source.initialize(), SUCCESS);
                // One hundred frames in a row, whatever the offset: 99 / 25 = 3.96 seconds.
                EXPECT_DOUBLE_EQ(player.source.getDurationSeconds(), 99 / 25.0);
                const Frames all = player.readToEnd();
                ASSERT_EQ(all.size(), 100u);
                for (std::size_t i = 1; i < all.size(); ++i) {
                    EXPECT_EQ(all[i].timestamp, all[0].timestamp + 3600 * i) << codec << offset;
                }
            }
        }
    }
}

// Cuts from 3 to 190 packets out of the middle. Times must still rise strictly, the last frame
// must keep its time, and a frame that is not marked as harmed must equal an original.
TEST(VideoSource, KeepsOrderAfterLostPacketsAndTellsWhichFramesTheyHarm) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        const Clip whole({.video = codec, .frames = 200, .keyInterval = 25, .bFrames = 2});
        Player player(whole.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        const Frames all = player.readToEnd();
        for (const int lost : {3, 16, 20, 190}) {
            SCOPED_TRACE(testing::Message() << codec << " " << lost);
            test::Bytes bytes = whole.bytes();
            // Dividing before multiplying rounds down to the start of a packet, so whole packets
            // are lost and the rest stays aligned.
            const auto middle = bytes.begin() + bytes.size() / 188 / 2 * 188;
            bytes.erase(middle, middle + lost * 188);
            const Clip cut(bytes);
            Player cutPlayer(cut.path());
            ASSERT_EQ(cutPlayer.source.initialize(), SUCCESS);
            int harmed = 0;
            std::uint64_t last = 0;
            while (cutPlayer.source.getNextImage(cutPlayer.image, cutPlayer.timestamp, 0) ==
                   SUCCESS) {
                const Frame frame = cutPlayer.frame();
                // The exchange hands over the time before and stores this one for the next round.
                // Starting from 0, it also demands that the first time is not 0.
                EXPECT_GT(frame.timestamp, std::exchange(last, frame.timestamp));
                harmed += cutPlayer.source.frameHasErrors();
                if (!cutPlayer.source.frameHasErrors()) {
                    EXPECT_EQ(std::ranges::count(all, frame), 1) << frame.timestamp;
                }
            }
            EXPECT_EQ(last, all.back().timestamp);
            EXPECT_GT(harmed, 0);
            // A key picture comes at least every 25 frames, so harm must end soon behind the loss
            // and not spread to the end.
            EXPECT_LE(harmed, 30);
        }
    }
}

TEST(VideoSource, TellsWhatALossHarmsThatThePacketCountersMiss) {
    // Of B pictures that are shown before the damaged one behind them, and where one is missing.
    for (const char* const options :
         {"-c:v mpeg2video -q:v 1", "-x264-params qp=6:b-adapt=0", "-c:v mpeg2video -bf 0"}) {
        // The low quantizers make the pictures large, so that a loss of 3008 bytes can fall inside
        // one.
        const Clip whole({.frames = 60, .keyInterval = 20, .bFrames = 2, .options = options});
        Player player(whole.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        const Frames all = player.readToEnd();
        // The counters of the packets go on after 16 of them.
        constexpr std::size_t kLost = 16 * 188;
        for (int part = 10; part < 30; ++part) {
            test::Bytes bytes = whole.bytes();
            // Moves the loss in steps of a fortieth of the file, from a quarter of it to nearly
            // three quarters, and rounds to a whole packet each time.
            const auto from = bytes.begin() + bytes.size() / 188 * part / 40 * 188;
            bytes.erase(from, from + kLost);
            const Clip cut(bytes);
            Player cutPlayer(cut.path());
            ASSERT_EQ(cutPlayer.source.initialize(), SUCCESS);
            while (cutPlayer.source.getNextImage(cutPlayer.image, cutPlayer.timestamp, 0) ==
                   SUCCESS) {
                // Harmed frames are passed over. Here it matters that no damaged picture, or
                // picture at a wrong time, comes without its mark.
                if (cutPlayer.source.frameHasErrors()) continue;
                EXPECT_EQ(std::ranges::count(all, cutPlayer.frame()), 1) << options << part;
            }
        }
    }
}

TEST(VideoSource, BeginsWithAWholeFrameInAFileCutAmidstOpenGroups) {
    const Clip clip({.width = 64,
                     .height = 48,
                     .frames = 60,
                     .keyInterval = 15,
                     .bFrames = 3,
                     .options = "-x264-params open-gop=1:b-adapt=0"});
    Player whole(clip.path());
    ASSERT_EQ(whole.source.initialize(), SUCCESS);
    const Frames all = whole.readToEnd();

    auto packets = test::probePackets(clip.path());
    std::erase_if(packets, [](const test::ProbedPacket& packet) { return !packet.key; });
    // After the other packets are erased, this is the second key picture, the first that has a
    // group before it.
    const auto& key = packets.at(1);
    const auto first = std::ranges::find(all, std::uint64_t(*key.pts), &Frame::timestamp);
    // Adding 0ul gives the position the type that selects the bounds in bytes. Reading must begin
    // with the key picture itself, and not with B pictures that follow it in the file but need the
    // group before.
    ASSERT_EQ(whole.source.setBounds(*key.position + 0ul, 0ul), SUCCESS);
    EXPECT_EQ(whole.readToEnd(), Frames(first, all.end()));

    test::Bytes bytes = clip.bytes();
    // The file keeps its first three packets, so that the source can find the streams, and goes on
    // at the key picture. It must behave like the bounds above.
    bytes.erase(bytes.begin() + 3 * 188, bytes.begin() + *key.position);  // all but the tables
    const Clip cut(bytes);
    Player player(cut.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    EXPECT_EQ(player.readToEnd(), Frames(first, all.end()));
    ASSERT_EQ(player.source.getImageAtTime(player.image, player.timestamp, 0), SUCCESS);
    EXPECT_EQ(player.frame(), *first);
}

/// From the first frame to the last.
double playingTime(const Frames& frames) {
    return static_cast<double>(frames.back().timestamp - frames.front().timestamp) / 90000;
}

TEST(VideoSource, CountsSecondsFromTheFirstFrameOfAClipCutAmidstGroups) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        const Clip whole({.video = codec, .frames = 200, .keyInterval = 25, .bFrames = 2});
        const test::Bytes bytes = whole.bytes();
        // Rounded down to whole packets, so the cut file below starts at a packet just as the
        // original does.
        const std::size_t third = bytes.size() / 188 / 3 * 188;

        Player bounded(whole.path());
        ASSERT_EQ(bounded.source.initialize(), SUCCESS);
        ASSERT_EQ(bounded.source.setBounds(third, 2 * third), SUCCESS);
        // Taken before any frame is read, so the source must find the first and the last time by
        // itself, passing over pictures at the cut that it will not show.
        const double seconds = bounded.source.getDurationSeconds();
        const Frames frames = bounded.readToEnd();
        EXPECT_DOUBLE_EQ(seconds, playingTime(frames)) << codec;

        // The same bytes as a file of their own must give the same frames and the same duration as
        // the bounds did.
        const Clip clip(test::Bytes(bytes.begin() + third, bytes.begin() + 2 * third));
        Player player(clip.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        EXPECT_DOUBLE_EQ(player.source.getDurationSeconds(), seconds) << codec;
        EXPECT_EQ(player.readToEnd(), frames);
        // The duration is also the time of the last frame, so it is still a valid target. One
        // frame is 0.04 seconds, which makes that time the second frame.
        ASSERT_EQ(player.source.getImageAtTime(player.image, player.timestamp, seconds), SUCCESS);
        EXPECT_EQ(player.frame(), frames.back());
        ASSERT_EQ(player.source.getImageAtTime(player.image, player.timestamp, 0.04), SUCCESS);
        EXPECT_EQ(player.frame(), frames.at(1));
    }
}

TEST(VideoSource, KnowsTheTimesOfFramesThatHaveNone) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        const Clip apart({.video = codec,
                          .width = 64,
                          .height = 48,
                          .frames = 200,
                          .keyInterval = 40,
                          .bFrames = 2,
                          .options = "-sc_threshold 1000000000"});
        Player whole(apart.path());
        ASSERT_EQ(whole.source.initialize(), SUCCESS);
        const Frames all = whole.readToEnd();
        // joinPictures leaves several pictures in one PES packet, dropTimes keeps the packets but
        // empties their headers. In both cases the source has to work out the times of the
        // pictures between those that have one.
        for (const auto takeTimes : {joinPictures, dropTimes}) {
            SCOPED_TRACE(testing::Message() << codec << (takeTimes == dropTimes));
            test::Bytes stream = apart.bytes();
            takeTimes(stream);
            const Clip clip(stream);
            Player player(clip.path());
            ASSERT_EQ(player.source.initialize(), SUCCESS);
            EXPECT_DOUBLE_EQ(player.source.getDurationSeconds(), 199 / 25.0);
            expectToGiveSound(all, player);
            ASSERT_EQ(player.source.setBounds(2.0, 5.0), SUCCESS);
            // Two seconds is frame 50 and five seconds frame 125. The end iterator is one further,
            // since the bounds include both.
            EXPECT_EQ(player.readToEnd(), Frames(all.begin() + 50, all.begin() + 126));
            ASSERT_EQ(player.source.setBounds(0.0, 0.0), SUCCESS);
            // Goes backwards over 199, 191 and so on to 15. The next value, 7, ends the loop
            // before the unsigned index could pass below 0.
            for (std::size_t i = 199; i > 10; i -= 8) {
                ASSERT_EQ(player.source.getImageAtTimestamp(player.image, player.timestamp,
                                                            all[i].timestamp),
                          SUCCESS);
                EXPECT_EQ(player.frame(), all[i]);
            }
        }
    }
}

TEST(VideoSource, KnowsTheTimesOfTheLastFramesOfAClipThatLacksOthersBetweenThem) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        const Clip whole({.video = codec, .frames = 60, .keyInterval = 30, .bFrames = 3});
        Player player(whole.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        const Frames all = player.readToEnd();
        // Few pictures have a time, and the clip ends behind one that is shown after later ones.
        const auto packets = test::probePackets(whole.path());
        // Each end cuts the file where a packet's picture begins, so the clip holds the pictures
        // before it in decoding order. Sixteen ends in a row try different places among the B
        // pictures and the pictures that kept a time.
        for (std::size_t end = 20; end < 36; ++end) {
            test::Bytes stream = whole.bytes();
            dropTimes(stream);
            stream.resize(*packets.at(end).position);
            const Clip clip(stream);
            Player sparse(clip.path());
            ASSERT_EQ(sparse.source.initialize(), SUCCESS);
            // The frames that are given must have their original times. How many are given is not
            // checked, because the cut takes some of them away.
            for (const Frame& frame : sparse.readToEnd()) {
                EXPECT_EQ(std::ranges::count(all, frame), 1) << codec << end << frame.timestamp;
            }
        }
    }
}

// Filler data pads the stream to its rate, so the last picture may begin well before the end of
// the file. The duration is asked for before reading and must agree with the frames read
// afterwards.
TEST(VideoSource, KnowsTheLastTimeOfVideoThatIsFilledUpToAConstantRate) {
    const Clip clip({.bFrames = 2,
                     .options = "-b:v 1000k -x264-params "
                                "nal-hrd=cbr:filler=1:vbv-maxrate=1000:vbv-bufsize=1000"});
    Player player(clip.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    const double seconds = player.source.getDurationSeconds();
    EXPECT_DOUBLE_EQ(seconds, playingTime(player.readToEnd()));
}

TEST(VideoSource, KnowsTheTimesOfFramesWhereOnlyTheFirstHasOne) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {  // without a fixed frame rate
        const Clip whole({.video = codec, .width = 64, .height = 48, .frames = 60, .bFrames = 2});
        Player player(whole.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        const Frames all = player.readToEnd();
        test::Bytes stream = whole.bytes();
        // With 1000 kept apart and 60 pictures in the clip, the first alone keeps its time. The
        // other times and the duration of 59 / 25 = 2.36 seconds must come from the video.
        dropTimesBetween(stream, 1000);
        const Clip clip(stream);
        Player sparse(clip.path());
        ASSERT_EQ(sparse.source.initialize(), SUCCESS);
        EXPECT_DOUBLE_EQ(sparse.source.getDurationSeconds(), 59 / 25.0) << codec;
        EXPECT_EQ(sparse.readToEnd(), all) << codec;
    }
}

TEST(VideoSource, KnowsTheTimesOfFramesWhereTheRateVariesAndTheStreamStatesItsDelays) {
    // The filter lengthens the step behind every seventh frame: frame 6 is at 6 and frame 7 at 10.
    // A constant rate would therefore give wrong times. The nal-hrd option makes the encoder write
    // timing into the stream itself.
    const Clip whole({.width = 64,
                      .height = 48,
                      .frames = 100,
                      .bFrames = 2,
                      .options = "-vf setpts=N+3*floor(N/7) -fps_mode passthrough "
                                 "-x264-params nal-hrd=vbr:vbv-maxrate=2000:vbv-bufsize=2000"});
    Player player(whole.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    test::Bytes stream = whole.bytes();
    dropTimes(stream);
    const Clip clip(stream);
    Player sparse(clip.path());
    ASSERT_EQ(sparse.source.initialize(), SUCCESS);
    int timed = 0;
    // Both players advance together, one with all times in its packets and one with few, and must
    // agree frame by frame.
    for (const Frame& frame : player.readToEnd()) {
        ASSERT_EQ(sparse.source.getNextImage(sparse.image, sparse.timestamp, 0), SUCCESS);
        EXPECT_EQ(sparse.frame(), frame);
        std::uint64_t own = 0;
        // Counts the images for which the decoder itself had a time. Of 100 pictures every fifth
        // kept one, so 20 shows that the other 80 were worked out.
        timed += sparse.h264.getImageTimestamp(own);
    }
    EXPECT_EQ(timed, 20);
}

TEST(VideoSource, KnowsTheTimesOfPicturesWhoseFirstSliceIsLost) {
    const Clip clip({.keyInterval = 30, .options = "-x264-params slices=4:qp=12"});
    test::Bytes stream = clip.bytes();
    // Goes from the last picture to the first, because erasing a packet moves everything behind it
    // while the positions are those of the uncut clip.
    for (const int picture : {20, 11, 10}) {
        const auto packet = stream.begin() + *test::probePackets(clip.path()).at(picture).position;
        stream.erase(packet, packet + 188);
    }
    const Clip cut(stream);
    Player whole(clip.path());
    Player player(cut.path());
    ASSERT_EQ(whole.source.initialize(), SUCCESS);
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    for (const Frame& frame : whole.readToEnd()) {
        ASSERT_EQ(player.source.getNextImage(player.image, player.timestamp, 0), SUCCESS);
        // Only the times are compared, since pictures without their first slice cannot have the
        // original pixels. Each must still be given, at its own time.
        EXPECT_EQ(player.timestamp, frame.timestamp);
    }
}

TEST(VideoSource, KnowsTheTimesOfFilmWithRepeatedFields) {
    const Clip interlaced({.video = "mpeg2video",
                           .width = 64,
                           .height = 48,
                           .frames = 100,
                           .options = "-flags +ildct+ilme"});
    Player whole(interlaced.path());
    ASSERT_EQ(whole.source.initialize(), SUCCESS);
    const std::uint64_t first = whole.readToEnd().at(0).timestamp;
    // Every other frame is shown for three fields of 1800 ticks.
    const auto timeOf = [&](int frame) { return first + (5 * frame - frame % 2) * 900; };

    test::Bytes stream = interlaced.bytes();
    int frame = 0;
    // Leaves out the first picture, whose time is right already, so the counter is raised before
    // use and starts with frame 1.
    for (std::uint8_t* const packet : beginnings(stream, 1000)) {
        const std::uint64_t time = timeOf(++frame);
        std::uint8_t* const pts = packet + (packet[3] & 0x20 ? 5 + packet[4] : 4) + 9;
        // Writes the low 30 bits of the time as two groups of 15, each followed by a marker bit of
        // 1. A low group of 3600 becomes 7201, or 0x1C and 0x21. The first byte with the top three
        // bits stays, so the times must not pass a multiple of 2^30 ticks.
        for (const int i : {4, 2}) {
            const auto bits = static_cast<unsigned int>(time >> (i == 4 ? 0 : 15)) << 1 | 1;
            pts[i - 1] = bits >> 8 & 0xFF;
            pts[i] = bits & 0xFF;
        }
        constexpr std::uint8_t kPictureCoding[] = {0, 0, 1, 0xB5};
        // Several extensions share this start code, and in a key picture that of the sequence
        // comes first, so the last one in the packet is taken. It has to lie in the same packet as
        // the start of the picture.
        std::uint8_t* const coding =
            std::ranges::find_end(std::span(packet, 188), kPictureCoding).data();
        coding[7] |= frame % 2 << 1;  // repeat_first_field
        coding[8] |= 0x80;            // progressive_frame
    }
    // Comes after the new times are written, so the pictures that keep a time have the right one
    // and the rest must follow from the repeated fields.
    dropTimes(stream);
    const Clip film(stream);
    Player player(film.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    EXPECT_DOUBLE_EQ(player.source.getDurationSeconds(), (timeOf(99) - first) / 90000.0);
    const Frames frames = player.readToEnd();
    ASSERT_EQ(frames.size(), 100u);
    for (int i = 0; i < 100; ++i) EXPECT_EQ(frames[i].timestamp, timeOf(i)) << i;
}

/// Cuts the video into packets of so many bytes, wherever that is, as many multiplexers do. Each
/// has the time of the first picture that begins in it.
test::Bytes recut(const test::Bytes& stream, std::size_t length) {
    using namespace codecs::mpeg2;
    // Takes the video out of its packets first. The loop below notes where each timed picture
    // starts in the joined bytes, and the last part cuts these bytes anew.
    TransportStreamDecoder decoder;
    Buffer payload;
    PESPacket packet(&payload);
    decoder.initialize();
    decoder.add(&packet);
    decoder.setSinglePID(256);
    decoder.read(stream.data(), static_cast<unsigned int>(stream.size()));
    // The start is an offset into the whole video, so that it can be compared with the borders of
    // the new packets.
    struct Picture {
        std::size_t start;
        std::uint64_t shown;
        std::uint64_t decoded;
    };
    std::vector<Picture> pictures;
    std::string video;
    unsigned short pid = 0;
    for (PESPacket* next = nullptr; decoder.decode(next, pid) == DecodeStatusEnum::DECODED;) {
        std::string bytes;
        next->getPayload()->peek(bytes, next->getPayload()->getLength());
        if (next->hasPresentationTimestamp()) {
            const std::uint64_t shown = next->getPresentationTimestamp();
            // In MPEG-2, that is where its own header begins, and not those of its group.
            const bool isMPEG2 = bytes.starts_with(std::string("\0\0\1", 3));
            const std::size_t start =
                video.size() + bytes.find(std::string("\0\0\1\0", isMPEG2 ? 4 : 3));
            pictures.push_back(
                {start, shown,
                 next->hasDecodingTimestamp() ? next->getDecodingTimestamp() : shown});
        }
        // Must follow the search above, which adds the size of the video before this packet to the
        // place found in it.
        video += bytes;
        decoder.markUnused(next);
    }

    Buffer cut;
    cut.write(stream.data(), 3 * 188);  // the tables
    TransportStreamEncoder encoder;
    auto picture = pictures.begin();
    for (std::size_t at = 0; at < video.size(); at += length) {
        while (picture != pictures.end() && picture->start < at) ++picture;
        // With a length of 300 and pictures at 0, 250 and 700, the packet at 0 has the time of the
        // first, the one at 300 none, and the one at 600 that of the third. The picture at 250
        // loses its time.
        const bool hasTime = picture != pictures.end() && picture->start < at + length;
        const Picture times = hasTime ? *picture : Picture();
        // The last piece may be shorter, since substr stops at the end.
        const std::string bytes = video.substr(at, length);
        Buffer part;
        part.write(reinterpret_cast<const unsigned char*>(bytes.data()),
                   static_cast<unsigned int>(bytes.size()));
        PESPacket written(&part, 0xE0, hasTime, times.shown, hasTime, times.decoded);
        encoder.encode(written, 256, cut);
    }
    test::Bytes bytes(cut.getLength());
    cut.read(bytes.data(), cut.getLength());
    return bytes;
}

TEST(VideoSource, ReadsPacketsThatAreNotCutAtPictures) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        const Clip whole({.video = codec, .frames = 200, .keyInterval = 25, .bFrames = 2});
        Player player(whole.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        const Frames all = player.readToEnd();
        // The short packets split pictures over several packets, while the longest can hold many
        // pictures and give a time to one of them. Both reading in order and seeking must cope.
        for (const int length : {300, 2000, 20'000}) {
            SCOPED_TRACE(testing::Message() << codec << " " << length);
            const Clip clip(recut(whole.bytes(), length));
            Player cut(clip.path());
            ASSERT_EQ(cut.source.initialize(), SUCCESS);
            EXPECT_DOUBLE_EQ(cut.source.getDurationSeconds(), 199 / 25.0);
            expectToGiveSound(all, cut);
            expectSeeksToGive(all, cut);
        }
    }
}

TEST(VideoSource, ReadsLargePicturesWhoseLengthIsStatedWrong) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        // Noise at 60 megabits a second asks for about 60,000,000 / 25 / 8 = 300,000 bytes a
        // picture, far more than the 65535 that the 16-bit length of a PES packet can state.
        const Clip clip({.video = codec,
                         .width = 640,
                         .height = 480,
                         .options = "-vf noise=alls=40:allf=t -qmin 1 -b:v 60M"});
        Player player(clip.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        const Frames all = player.readToEnd();
        const Clip wrapped(test::withWrappedLengths(clip.bytes()));
        Player wrong(wrapped.path());
        ASSERT_EQ(wrong.source.initialize(), SUCCESS);
        EXPECT_EQ(wrong.readToEnd(), all);
        // The seeks use the times of the clip with right lengths, so a wrong length may neither
        // move nor damage a frame.
        expectSeeksToGive(all, wrong);
    }
}

TEST(VideoSource, KnowsTheTimesOfFramesBeforeTheFirstThatHasOne) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        const Clip whole({.video = codec, .frames = 200, .keyInterval = 24, .bFrames = 2});
        Player player(whole.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        const Frames all = player.readToEnd();
        // The first packet begins with pictures that lack what they lean on, and has their time.
        test::Bytes large = recut(whole.bytes(), 20'000);
        test::Bytes sparse = whole.bytes();
        dropTimes(sparse);
        for (test::Bytes* const stream : {&large, &sparse}) {
            // Keeps the three packets of tables and removes the rest of the first quarter, in
            // whole packets. The video then starts amidst a group, and the first picture shown may
            // have no time of its own.
            stream->erase(stream->begin() + 3 * 188,
                          stream->begin() + stream->size() / 188 / 4 * 188);
            const Clip clip(*stream);
            Player cut(clip.path());
            ASSERT_EQ(cut.source.initialize(), SUCCESS);
            const std::size_t count = cut.readToEnd().size();
            ASSERT_GT(count, 100u);
            // Lifting the bounds that were never set takes the source back to its start, for a
            // second reading.
            ASSERT_EQ(cut.source.setBounds(0.0, 0.0), SUCCESS);
            // The frames must be the last ones of the whole clip, with nothing missing between
            // them. This catches times that are all shifted by the same amount too.
            expectToGiveSound(Frames(all.end() - count, all.end()), cut);
        }
    }
}

TEST(VideoSource, GoesOnWithinALongGroup) {
    // Counts how often decoding begins anew, which tells a seek that goes on reading from one that
    // starts again. It is declared before the player and so outlives the source that uses it.
    struct CountingDecoder : codecs::mpeg2::VideoDecoder {
        void reset() override {
            ++resets;
            VideoDecoder::reset();
        }
        int resets = 0;
    } decoder;
    const Clip clip({.video = "mpeg2video",
                     .width = 64,
                     .height = 48,
                     .frames = 400,
                     .keyInterval = 300,
                     .bFrames = 2,
                     .options = "-sc_threshold 1000000000"});
    Player player(clip.path());
    // Takes the place of the player's own MPEG-2 decoder, and must be added before the source is
    // initialized.
    player.source.addDecoder(decoder, MPEG2TSVideoSource::MPEG2);
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    const Frames all = player.readToEnd();
    ASSERT_EQ(all.size(), 400u);

    // Only going back, and going far into another group, begin anew.
    for (const auto& [index, resets] : {std::pair(10, 1), {250, 0}, {20, 1}, {390, 1}}) {
        // The source stands at the end, so frame 10 needs a reset. Frame 250 lies ahead in the
        // same group of 300 and needs none, 20 lies back again, and 390 is in the second group.
        decoder.resets = 0;
        ASSERT_EQ(player.source.getImageAtTime(player.image, player.timestamp, index / 25.0),
                  SUCCESS);
        EXPECT_EQ(player.frame(), all[index]);
        EXPECT_EQ(decoder.resets, resets) << index;
    }
}

TEST(VideoSource, CountsOnThroughJoinedRecordings) {
    test::Bytes bytes;
    // Back, on again over the same times, far ahead, to another PID, and two hours ahead.
    for (const std::string options :
         {"-output_ts_offset 24", "-output_ts_offset 0", "-output_ts_offset 2 -vf negate",
          "-output_ts_offset 95442 -mpegts_start_pid 0x200", "-output_ts_offset 1 -vf hflip",
          "-output_ts_offset 7200"}) {
        // The first recording has no B pictures and the later ones have, so the order of decoding
        // changes at the join as well.
        const int bFrames = bytes.empty() ? 0 : 2;
        const test::Bytes recording =
            Clip({.frames = 90, .bFrames = bFrames, .options = options}).bytes();
        bytes.insert(bytes.end(), recording.begin(), recording.end());
    }
    const Clip clip(bytes);
    Player player(clip.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    EXPECT_NEAR(player.source.getDurationSeconds(), 539 / 25.0, 2.5 / 25);
    const Frames all = player.readToEnd();
    ASSERT_EQ(all.size(), 540u);
    for (std::size_t i = 0; i < all.size(); ++i) {
        // Whatever jump the clock makes between recordings, 540 frames must count on by 3600
        // ticks. The recording at 95442 seconds also wraps within its own 3.6 seconds.
        ASSERT_EQ(all[i].timestamp, all[0].timestamp + i * 3600);
    }
    ASSERT_EQ(player.source.setBounds(3.0, 16.0), SUCCESS);
    // Three seconds is frame 75 and sixteen is frame 400, included, in a range that spans several
    // joins.
    EXPECT_EQ(player.readToEnd(), Frames(all.begin() + 75, all.begin() + 401));
    // Without B pictures, packet 10 of the first recording holds frame 10.
    ASSERT_EQ(player.source.setBounds(*test::probePackets(clip.path())[10].position + 0ul, 0ul),
              SUCCESS);
    EXPECT_EQ(player.readToEnd(), Frames(all.begin() + 10, all.end()));

    // This player has not read the file through, so a seek must find by itself how the recordings
    // before the target add up.
    Player unread(clip.path());
    ASSERT_EQ(unread.source.initialize(), SUCCESS);
    expectSeeksToGive(all, unread);
}

TEST(VideoSource, GoesOnPastADamagedTime) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        const Clip whole({.video = codec, .width = 64, .height = 48, .frames = 100, .bFrames = 2});
        const auto pictures = test::probePackets(whole.path());
        Player player(whole.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        const Frames all = player.readToEnd();
        for (int i = 1; i < 60; i += 4) {
            const Clip clip(test::withDamagedTime(whole.bytes(), *pictures[i].position));
            Player damaged(clip.path());
            ASSERT_EQ(damaged.source.initialize(), SUCCESS);
            // One wrong time must not be taken for a jump to another recording, which would change
            // the duration.
            EXPECT_DOUBLE_EQ(damaged.source.getDurationSeconds(), 99 / 25.0) << codec << i;
            const Frames frames = damaged.readToEnd();
            ASSERT_EQ(frames.size(), all.size()) << codec << i;
            // Counts the frames that match no original. The damaged one is the single frame that
            // may differ, and the times behind it must be right again.
            EXPECT_EQ(
                std::ranges::count_if(
                    frames, [&](const Frame& frame) { return !std::ranges::count(all, frame); }),
                1)
                << codec << i;
        }
    }
}

TEST(VideoSource, KnowsItsDurationWhereTheLastTimeIsDamaged) {
    // The damaged time is earlier than the others.
    const Clip whole({.frames = 100, .bFrames = 2, .options = "-output_ts_offset 3100"});
    // Chooses the highest presentation time instead of the last packet, since with B pictures the
    // last one in the file need not be the last one shown.
    const auto last =
        std::ranges::max(test::probePackets(whole.path()), {}, &test::ProbedPacket::pts);
    const Clip clip(test::withDamagedTime(whole.bytes(), *last.position));
    Player damaged(clip.path());
    ASSERT_EQ(damaged.source.initialize(), SUCCESS);
    EXPECT_DOUBLE_EQ(damaged.source.getDurationSeconds(), 99 / 25.0);
}

TEST(VideoSource, PlaysOnWhereAGrowingFileEndedWithADamagedTime) {
    const Clip whole({.width = 64, .height = 48, .frames = 100, .bFrames = 2});
    const auto pictures = test::probePackets(whole.path());
    // A picture with both times is needed, because both are changed below.
    const auto damaged = std::find_if(pictures.begin() + 40, pictures.end(),
                                      [](const auto& picture) { return picture.dts.has_value(); });
    test::Bytes bytes = whole.bytes();
    const std::uint8_t startCode[] = {0, 0, 1, 0xE0};
    const auto header = std::search(bytes.begin() + *damaged->position, bytes.end(),
                                    std::begin(startCode), std::end(startCode));
    // Both of its times are three hours ahead, as in another recording.
    for (const int time : {9, 14}) header[time] ^= 2;
    constexpr std::size_t kPacket = 188;
    const std::size_t start = *damaged->position;
    // The file ends just before the damaged picture, so that this is the first thing to arrive
    // when it grows.
    const Clip growing(test::Bytes(bytes.begin(), bytes.begin() + start));
    Player player(growing.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    std::size_t frames = player.readToEnd().size();
    for (std::size_t at = start; at < bytes.size(); at += kPacket) {
        // The temporary stream is closed at the end of the statement, so the packet is in the file
        // before the player reads again.
        std::ofstream(growing.path(), std::ios::binary | std::ios::app)
            .write(reinterpret_cast<const char*>(&bytes[at]), kPacket);
        frames += player.readToEnd().size();
    }
    EXPECT_GT(frames, 95u);  // the last may wait for more
}

TEST(VideoSource, StopsWhereARecordingOfAnotherKindWasJoinedOn) {
    const Clip mpeg2({.video = "mpeg2video", .frames = 90, .bFrames = 2});
    const Clip h264({.frames = 150, .bFrames = 2});
    for (const auto& [first, second] : {std::pair(&mpeg2, &h264), {&h264, &mpeg2}}) {
        Player alone(first->path());
        ASSERT_EQ(alone.source.initialize(), SUCCESS);
        const Frames expected = alone.readToEnd();

        test::Bytes bytes = first->bytes();
        std::ranges::copy(second->bytes(), std::back_inserter(bytes));
        const Clip joined(bytes);
        Player player(joined.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        // The duration covers the first recording alone, and its frames are all given before the
        // source reports the other kind.
        EXPECT_DOUBLE_EQ(player.source.getDurationSeconds(), alone.source.getDurationSeconds());
        EXPECT_EQ(player.readToEnd(UNSUPPORTED_STREAM), expected);
        // A time behind the join gives the same status as reading up to it, and not the end of the
        // stream. The seeks that follow show that the first part can still be reached.
        EXPECT_EQ(player.source.getImageAtTime(player.image, player.timestamp, 100),
                  UNSUPPORTED_STREAM);
        expectSeeksToGive(expected, player);
    }
}

TEST(VideoSource, FollowsAFileToWhichRecordingsAreAppended) {
    const auto append = [](const Clip& clip, const Clip& next) {
        const test::Bytes bytes = next.bytes();
        std::ofstream(clip.path(), std::ios::binary | std::ios::app)
            .write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    };
    const Clip clip({.frames = 100, .bFrames = 2});
    const Clip earlier({.frames = 100, .bFrames = 2, .options = "-vf negate"});  // the same times
    Player alone(earlier.path());
    ASSERT_EQ(alone.source.initialize(), SUCCESS);
    Frames expected = alone.readToEnd();
    // The appended recording has the same times as the first, so its frames must be counted on
    // from there: 100 frames of 3600 ticks later.
    for (Frame& frame : expected) frame.timestamp += 100 * 3600;

    Player player(clip.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    const Frames first = player.readToEnd();
    append(clip, earlier);
    const Frames second = player.readToEnd();  // the last may wait, since the file is growing
    ASSERT_GT(second.size(), 80u);
    // Compares just the beginning, because the last frames may not have been given yet.
    EXPECT_EQ(second, Frames(expected.begin(), expected.begin() + second.size()));
    expectSeeksToGive(first, player);

    // A player that opens the file after it has grown gets both recordings whole.
    Player fresh(clip.path());
    ASSERT_EQ(fresh.source.initialize(), SUCCESS);
    EXPECT_EQ(fresh.readToEnd().size(), 200u);
    append(clip, Clip({.options = "-mpegts_start_pid 0x200"}));
    // A recording with other PIDs that is appended after the source has reached the end is not
    // followed: the status says so and no frame is given.
    EXPECT_TRUE(fresh.readToEnd(UNSUPPORTED_STREAM).empty());
}

TEST(VideoSource, GivesEachFrameOfAFileThatGrows) {
    for (const auto& [codec, isTimed] :
         {std::pair("mpeg2video", true), {"libx264", true}, {"mpeg2video", false}}) {
        test::Bytes bytes =
            Clip({.video = codec, .width = 64, .height = 48, .frames = 200, .bFrames = 2}).bytes();
        if (!isTimed) dropTimes(bytes);
        const Clip clip(bytes);
        Player whole(clip.path());
        ASSERT_EQ(whole.source.initialize(), SUCCESS);
        const Frames all = whole.readToEnd();

        // Steps that are not whole packets leave the file ending in the middle of one, and the
        // source must take up the rest of it later.
        const std::size_t step = bytes.size() / 50;  // not one of whole packets
        const Clip growing(test::Bytes(bytes.begin(), bytes.begin() + 10 * step));
        Player player(growing.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        // Nothing tells yet that its last pictures are not.
        const std::uint64_t known = player.readToEnd().back().timestamp;
        // Collects what each reading adds after the first. Frames given by that first reading are
        // not in it.
        Frames frames;
        for (std::size_t at = 10 * step; at < bytes.size(); at += step) {
            std::ofstream(growing.path(), std::ios::binary | std::ios::app)
                .write(reinterpret_cast<const char*>(&bytes[at]),
                       std::min(step, bytes.size() - at));
            std::ranges::copy(player.readToEnd(), std::back_inserter(frames));
            // At every fourth step the last frame is sought again. The reading that follows must
            // go on behind it, so the seek may neither repeat nor lose a frame. The check for an
            // empty list protects the call of back().
            if (frames.empty() || at / step % 4 != 0) continue;
            const Frame last = frames.back();
            ASSERT_EQ(
                player.source.getImageAtTimestamp(player.image, player.timestamp, last.timestamp),
                SUCCESS);
            EXPECT_EQ(player.frame(), last);
        }
        // The first frame later than those given before the file grew. From there the collected
        // frames must follow one another without a gap.
        const auto first = std::ranges::upper_bound(all, known, {}, &Frame::timestamp);
        ASSERT_GT(frames.size(), 150u);
        EXPECT_EQ(frames, Frames(first, first + frames.size())) << codec;
        // The last frame may not have come by reading, since more could have followed it, but a
        // seek must reach it.
        ASSERT_EQ(
            player.source.getImageAtTimestamp(player.image, player.timestamp, all.back().timestamp),
            SUCCESS);
        EXPECT_EQ(player.frame(), all.back());
    }
}

TEST(VideoSource, FollowsARecordingThatLosesItsOldestSlices) {
    constexpr std::size_t kSlices = 20;
    const Clip clip({.width = 64, .height = 48, .frames = 300});
    Player whole(clip.path());
    ASSERT_EQ(whole.source.initialize(), SUCCESS);
    const Frames all = whole.readToEnd();

    const test::TemporaryDirectory folder;
    const test::Bytes bytes = clip.bytes();
    // Adding 1 after the division makes sure that twenty slices hold the whole clip. The last one
    // is shorter.
    const std::size_t slice = bytes.size() / kSlices + 1;
    // Both players are made before the file exists and are initialized in round 6. One reads on
    // all the time and the other just seeks, so neither helps the other.
    Player follower(folder / "clip.xml", true);
    Player seeker(folder / "clip.xml", true);
    Frames followed;
    for (std::size_t count = 1; count <= kSlices; ++count) {
        SlicedFile file;
        ASSERT_TRUE(file.open(folder / "clip.xml", SlicedFile::WRITE, true, slice));
        const std::size_t at = (count - 1) * slice;
        ASSERT_TRUE(file.write(&bytes[at], std::min(slice, bytes.size() - at)));
        // Five rounds only write. From the sixth on, one slice is added and one removed each time,
        // so the recording keeps five slices.
        if (count < 6) continue;
        ASSERT_TRUE(file.remove(0));
        if (count == 6) {
            ASSERT_EQ(follower.source.initialize(), SUCCESS);
            ASSERT_EQ(seeker.source.initialize(), SUCCESS);
        }
        std::ranges::copy(follower.readToEnd(), std::back_inserter(followed));

        // The target moves along with the slices: in round 6 it is frame 4 * 300 / 20 = 60, a
        // fifth of the way in, while the file holds the bytes from about 5 to 30 percent.
        const Frame& target = all[(count - 2) * all.size() / kSlices];
        ASSERT_EQ(
            seeker.source.getImageAtTimestamp(seeker.image, seeker.timestamp, target.timestamp),
            SUCCESS);
        EXPECT_EQ(seeker.frame(), target) << count;
    }
    const auto first = std::ranges::find(all, followed.front());
    ASSERT_GE(all.end() - first, static_cast<std::ptrdiff_t>(followed.size()));
    // What was followed must be one unbroken run of the original frames, although the file lost
    // its beginning between the readings.
    EXPECT_EQ(followed, Frames(first, first + followed.size()));
    EXPECT_GT(followed.size(), 200u);
}

TEST(VideoSource, PlaysTheLastVideoOfTheProgram) {
    const Clip clip({.options = "-map 0:v -map 0:v -c:v:1 mpeg2video -r:v:1 30000/1001"});
    Player player(clip.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    // The second video stream has 30000 / 1001 frames a second, and 90000 * 1001 / 30000 = 3003.
    // The first would give 3600 at 25 frames a second.
    EXPECT_EQ(player.source.getTimestampTicksPerFrame(), 3003u);
    expectTimesOfFFprobe(player.readToEnd(), clip.path(), "v:1");
}

TEST(VideoSource, ReadsAVeryShortFile) {
    const Clip clip({.video = "mpeg2video", .frames = 5});
    Player player(clip.path());
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    EXPECT_EQ(player.readToEnd().size(), 5u);
}

TEST(VideoSource, KeepsTheFrameThatDoesNotFitTheCallersMemory) {
    for (const char* video : {"mpeg2video", "libx264"}) {
        const Clip clip({.video = video, .width = 64, .height = 48, .frames = 10});
        Player whole(clip.path());
        ASSERT_EQ(whole.source.initialize(), SUCCESS);
        const Frames all = whole.readToEnd();
        ASSERT_EQ(all.size(), 10u);

        Player player(clip.path());
        ASSERT_EQ(player.source.initialize(), SUCCESS);
        std::vector<unsigned char> memory(64 * 64 * 4);
        // Wraps the caller's memory as an image and reads into it. The planes start 4096 bytes
        // apart, which is room enough for each of the sizes and colour spaces tried here.
        const auto readInto = [&](const Size& size, Image::ColorSpaceEnum space) {
            unsigned char* const planes[] = {&memory[0], &memory[4096], &memory[8192]};
            Image wrapper;
            EXPECT_TRUE(wrapper.assignReference(planes, size, space, Image::TOP_LEFT,
                                                Image::getNumberOfPlanes(space)));
            return player.source.getNextImage(wrapper, player.timestamp, 0);
        };
        // The size is right but not the colour space, so the call must fail before it uses up the
        // first frame.
        EXPECT_EQ(readInto(Size(64, 48), Image::YUV444), INVALID_ARGUMENT) << video;
        for (const std::size_t index : {0, 1, 2}) {
            // Each frame is first refused for its size and then read properly. Getting all[0],
            // all[1] and all[2] in turn shows that a refusal loses nothing.
            EXPECT_EQ(readInto(Size(32, 32), Image::YUV420), INVALID_ARGUMENT) << video;
            ASSERT_EQ(player.source.getNextImage(player.image, player.timestamp, 0), SUCCESS);
            EXPECT_EQ(player.frame(), all[index]) << video;
        }
        EXPECT_EQ(readInto(Size(64, 48), Image::YUV420), SUCCESS) << video;
        EXPECT_EQ(player.timestamp, all[3].timestamp);
        // Frame 3 went into the wrapper, so frames 4 to 9 are left.
        EXPECT_EQ(player.readToEnd().size(), 6u);
    }
}

TEST(VideoSource, FillsTheCallersMemoryWithEachFrame) {
    const Clip clip({.width = 64, .height = 48, .frames = 10});
    Player owner(clip.path());
    Player player(clip.path());
    ASSERT_EQ(owner.source.initialize(), SUCCESS);
    ASSERT_EQ(player.source.initialize(), SUCCESS);
    std::vector<unsigned char> memory(64 * 48 * 3 / 2);
    // The planes of a 4:2:0 image without padding: 3072 bytes of luma and 768 for each chroma
    // plane, at 0, 3072 and 3840.
    unsigned char* const planes[] = {&memory[0], &memory[64 * 48], &memory[64 * 48 * 5 / 4]};
    Image wrapper;
    ASSERT_TRUE(wrapper.assignReference(planes, Size(64, 48), Image::YUV420, Image::TOP_LEFT, 3));
    for (const Frame& frame : owner.readToEnd()) {
        // The same wrapper is used for each frame, so the pixels must be written into the memory
        // behind it. The hash is taken from that memory and not through the image.
        ASSERT_EQ(player.source.getNextImage(wrapper, player.timestamp, 0), SUCCESS);
        const std::string luma(memory.begin(), memory.begin() + 64 * 48);
        EXPECT_EQ((Frame{player.timestamp, std::hash<std::string>()(luma)}), frame);
    }
}

TEST(VideoSource, SaysWhyItCannotStart) {
    // The player lives just for this call, so each case starts from a new source.
    const auto statusOf = [](const Clip& clip) { return Player(clip.path()).source.initialize(); };
    EXPECT_EQ(Player("/no/such/file.ts").source.initialize(), FILE_ERROR);
    EXPECT_EQ(Player("/no/such/file.ts", true).source.initialize(), FILE_ERROR);
    EXPECT_EQ(statusOf(Clip(test::randomBytes(5000, 1))), ERROR_OCCURRED);
    EXPECT_EQ(statusOf(Clip({.format = "vob", .video = "mpeg2video"})), UNSUPPORTED_STREAM);
    EXPECT_EQ(statusOf(Clip({.video = "mpeg4"})), UNSUPPORTED_STREAM);

    const Clip clip({.video = "libx264"});
    Player player(clip.path());
    // A source that knows a decoder for MPEG-2 alone, for a clip in H.264.
    MPEG2TSVideoSource source(clip.path(), false);
    source.addDecoder(player.mpeg2, MPEG2TSVideoSource::MPEG2);
    EXPECT_EQ(source.initialize(), DECODER_NOT_FOUND);
    EXPECT_EQ(source.getNextImage(player.image, player.timestamp, 0), NOT_INITIALIZED);
    EXPECT_EQ(source.setBounds(0.0, 1.0), NOT_INITIALIZED);
    source.addDecoder(player.h264, MPEG2TSVideoSource::H264);
    // A failed start is not final: once the missing decoder is added, the same source can be
    // initialized, but not a second time.
    EXPECT_EQ(source.initialize(), SUCCESS);
    EXPECT_EQ(source.initialize(), ALREADY_INITIALIZED);
}

TEST(VideoSource, SurvivesDamagedFiles) {
    for (const char* video : {"mpeg2video", "libx264"}) {
        const test::Bytes valid =
            Clip({.video = video, .width = 64, .height = 48, .bFrames = 2}).bytes();
        test::Mutator mutator(11);
        std::size_t frames = 0;
        for (int round = 0; round < 60; ++round) {
            const Clip damaged(mutator.mutate(valid));
            Player player(damaged.path());
            // Damage may keep a file from opening, which is allowed. Once it opens, reading must
            // finish with the end of the stream, as readToEnd expects.
            if (player.source.initialize() != SUCCESS) continue;
            frames += player.readToEnd().size();
            // The results of these three calls are not looked at, since damage may change them.
            // They have to return, whatever the file holds.
            player.source.getImageAtTime(player.image, player.timestamp, 0.7);
            player.source.setBounds(0.3, 0.9);
            player.source.getNextImage(player.image, player.timestamp, 3);
        }
        // Asks for more than ten frames a round on average, so the test cannot pass by refusing
        // most files.
        EXPECT_GT(frames, 600u) << video;
    }
}

}  // namespace
}  // namespace quarnel::vision
