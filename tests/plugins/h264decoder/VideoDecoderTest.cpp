/*
 * Compares the software H.264 decoder with ffmpeg: pictures have to match byte for byte, or within
 * a PSNR where colours are converted or data is lost. The tests share one course: read some bytes,
 * take pictures until none is left, and flush at the end for those held back for reordering. Clips
 * from the encoder serve for whole and damaged streams, flushes in odd places, skipping,
 * timestamps and headers. Small streams written bit by bit serve for fields, restarted frame
 * numbers and a leading picture without its reference.
 */
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <bit>

#include "tests/plugins/support/Video.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Probe.h"

namespace quarnel::test {
namespace {

using testing::ElementsAre;
using thirdparty::mainconcept::h264::VideoDecoder;

// One picture's luma samples, 25344. In YUV420 the two chroma planes add half of that, hence the
// factor 3 / 2 for a picture's bytes.
constexpr std::size_t kPixels = 176 * 144;
constexpr const char* kOpenGroups = "-x264-params open-gop=1:b-adapt=0:scenecut=0";
/// The second refresh begins where frame_num has wrapped to 0.
constexpr const char* kIntraRefresh = "-bf 0 -g 8 -frames:v 36 -x264-params intra-refresh=1";

/// A raw stream with what ffmpeg makes of it.
struct Stream {
    explicit Stream(const std::string& options = {}, int keyInterval = 10, int frames = 30)
        : clip({.format = "h264",
                .frames = frames,
                .keyInterval = keyInterval,
                .bFrames = 3,
                .options = options}) {}

    Clip clip;
    Bytes bytes = clip.bytes();
    Pictures pictures = referencePictures(clip, kPixels * 3 / 2);
};

/// Hands over one access unit at a time, with its position as the timestamp.
Pictures playAccessUnits(VideoDecoder& decoder, const Stream& stream, bool flushAtKeys,
                         const std::function<void()>& onPicture = {}) {
    Pictures pictures;
    decoder.initialize();
    const auto flush = [&] {
        EXPECT_TRUE(decoder.flush());
        takePictures(decoder, pictures, Image::YUV420, onPicture);
    };
    for (const ProbedPacket& unit : probePackets(stream.clip.path())) {
        if (flushAtKeys && unit.key) flush();
        // The timestamp belongs to the bytes read next, so it has to be set before them.
        decoder.setImageTimestamp(*unit.position);
        EXPECT_TRUE(decoder.read(&stream.bytes[*unit.position], unit.size));
        takePictures(decoder, pictures, Image::YUV420, onPicture);
    }
    flush();
    return pictures;
}

TEST(H264Decoder, IsBitExactInBothDirections) {
    for (const char* options :
         {"", kOpenGroups, "-x264-params slices=3:aud=1:open-gop=1:b-adapt=0:scenecut=0",
          "-flags +ildct", "-profile:v baseline -bf 0"}) {
        SCOPED_TRACE(options);
        const Stream stream(options);
        const Pictures backwards(stream.pictures.rbegin(), stream.pictures.rend());
        for (const std::size_t chunk : {1, 1000, 1'000'000}) {
            VideoDecoder decoder;
            decoder.setMultipleThreadsEnabled(chunk != 1);
            EXPECT_TRUE(play(decoder, stream.bytes, chunk) == stream.pictures);
            decoder.setDirection(codecs::DirectionEnum::REVERSE);
            // Without this only the key pictures would come in reverse, as
            // SkipsFramesInBothDirections shows.
            decoder.scanInReverse(false);
            EXPECT_TRUE(play(decoder, stream.bytes, chunk) == backwards);
        }
    }
}

TEST(H264Decoder, RepeatsTheLastColumnAndRowOfAnOddSize) {
    const Clip clip({.format = "h264",
                     .width = 161,
                     .height = 121,
                     .frames = 3,
                     .options = "-vf scale=161:121 -pix_fmt yuv444p"});
    const test::Bytes expected = test::decodeVideo(clip.path());
    const test::Bytes stream = clip.bytes();
    VideoDecoder decoder;
    ASSERT_TRUE(decoder.initialize());
    ASSERT_TRUE(decoder.read(stream.data(), stream.size()));
    Image image(Image::YUV420, Image::TOP_LEFT);
    if (!decoder.decode(image)) {
        ASSERT_TRUE(decoder.flush());
        ASSERT_TRUE(decoder.decode(image));
    }
    ASSERT_EQ(image.getSize(), Size(162, 122));
    for (int y = 0; y < 122; ++y) {
        for (int x = 0; x < 162; ++x) {
            // The frame is made even by repeating its edge: the sample at (161, 121) must be the
            // one at (160, 120), with index 120 * 161 + 160 = 19480, the last of the luma plane.
            ASSERT_EQ(image.getBaseAddress(0)[y * image.getStride(0) + x],
                      expected[std::min(y, 120) * 161 + std::min(x, 160)]);
        }
    }
}

TEST(H264Decoder, ReversesAGroupTooLongToHoldAtOnce) {
    // The interval of 2000 is never reached, so all 1100 pictures form one group, and the last,
    // which is shown first, depends on a chain that goes back to the start.
    const Clip clip({.format = "h264",
                     .width = 32,
                     .height = 32,
                     .frames = 1100,
                     .keyInterval = 2000,
                     .bFrames = 2,
                     .options = "-sc_threshold 0"});
    Pictures expected = referencePictures(clip, 32 * 32 * 3 / 2);
    std::ranges::reverse(expected);
    VideoDecoder decoder;
    decoder.setDirection(codecs::DirectionEnum::REVERSE);
    decoder.scanInReverse(false);
    EXPECT_TRUE(play(decoder, clip.bytes()) == expected);
}

TEST(H264Decoder, CarriesTimestampsAndGoesOnAfterFlushWithItsReferences) {
    const Stream stream(kOpenGroups);
    const auto frames = probe(stream.clip.path(), "frame", "v:0");
    for (const bool threads : {false, true}) {
        VideoDecoder decoder;
        decoder.setMultipleThreadsEnabled(threads);
        int shown = 0;
        // Flushing before each key is the hard case with open groups: the B pictures shown before
        // a key also refer to the group before it, so the flush must give out pictures but keep
        // them as references.
        const Pictures pictures = playAccessUnits(decoder, stream, true, [&] {
            std::uint64_t timestamp = 0;
            EXPECT_TRUE(decoder.getImageTimestamp(timestamp));
            EXPECT_EQ(std::to_string(timestamp), frames.at(shown).at("pkt_pos"));
            // The coding type is an index into this string: 0 is P, 1 is B and 2 is I.
            EXPECT_EQ("PBI"[decoder.getPictureCodingType()], frames.at(shown).at("pict_type")[0]);
            // The order grows by two for a frame, one for each field. It counts on over the key
            // pictures, since those of open groups do not restart it.
            EXPECT_EQ(decoder.getPictureOrderCount(), 2 * shown++);
            EXPECT_FALSE(decoder.frameHasErrors());
        });
        EXPECT_TRUE(pictures == stream.pictures);
    }
}

TEST(H264Decoder, KeepsOrderWherePicturesOfALongGroupAreLost) {
    // One key picture for all 120 frames, so nothing after the gap offers a new start.
    const Stream stream("-bf 2 -sc_threshold 0", 200, 120);
    const auto units = probePackets(stream.clip.path());
    const auto frames = probe(stream.clip.path(), "frame", "v:0");
    for (const int lost : {4, 10, 22, 30, 46}) {
        SCOPED_TRACE(lost);
        const std::uint64_t hole = *units[40].position;
        const std::uint64_t end = *units[40 + lost].position;
        std::vector<std::uint64_t> expected;
        for (const auto& frame : frames) {
            const std::uint64_t position = std::stoull(frame.at("pkt_pos"));
            if (position < hole || position >= end) expected.push_back(position);
        }

        VideoDecoder decoder;
        ASSERT_TRUE(decoder.initialize());
        std::vector<std::uint64_t> shown;
        Pictures pictures;
        const auto take = [&] {
            takePictures(decoder, pictures, Image::YUV420, [&] {
                ASSERT_TRUE(decoder.getImageTimestamp(shown.emplace_back()));
                // Pictures from before the gap are right even if they are shown after it was met;
                // the later ones lean on lost references and must say so.
                EXPECT_EQ(decoder.frameHasErrors(), shown.back() >= end);
            });
        };
        // Jumps over the gap: with 4 lost, i goes from 39 to 44.
        for (std::size_t i = 0; i < units.size(); i += i == 39 ? 1 + lost : 1) {
            decoder.setImageTimestamp(*units[i].position);
            ASSERT_TRUE(decoder.read(&stream.bytes[*units[i].position], units[i].size));
            take();
        }
        ASSERT_TRUE(decoder.flush());
        take();
        EXPECT_EQ(shown, expected);
    }
}

TEST(H264Decoder, DamageEndsAtTheNextKeyPicture) {
    const Stream stream("-profile:v baseline -bf 0 -qp 20", 5, 10);
    // Unit 4 is the last before the key picture at 5, so damage that spilled over its end would
    // reach that key.
    const ProbedPacket victim = probePackets(stream.clip.path()).at(4);
    for (std::size_t byte = 20; byte < victim.size; byte += 100) {
        Bytes damaged = stream.bytes;
        damaged[*victim.position + byte] ^= 0x55;
        VideoDecoder decoder;
        decoder.setMultipleThreadsEnabled(false);
        const Pictures pictures = play(decoder, damaged);
        ASSERT_EQ(pictures.size(), 10u);
        EXPECT_TRUE(std::equal(pictures.begin() + 5, pictures.end(), stream.pictures.begin() + 5))
            << "after byte " << byte;
    }
}

TEST(H264Decoder, ConcealsDamagedKeyPicturesByThoseBefore) {
    const Stream stream("-bf 0 -x264-params slices=4", 5, 6);
    const auto units = probePackets(stream.clip.path());
    Bytes damaged = stream.bytes;
    // The later picture is cut first, since erasing moves everything behind it and would make its
    // position wrong.
    for (const int picture : {5, 4}) {
        const auto begin = damaged.begin() + *units[picture].position;
        damaged.erase(begin + units[picture].size / 4, begin + units[picture].size * 3 / 4);
    }
    VideoDecoder decoder;
    decoder.setMultipleThreadsEnabled(false);
    const Pictures pictures = play(decoder, damaged);
    ASSERT_EQ(pictures.size(), 6u);
    EXPECT_GT(worstPSNR({pictures[5]}, {stream.pictures[5]}), 18);
}

TEST(H264Decoder, APictureKeepsItsTimestampWhereItsChunkEndsInItsHeaders) {
    const Stream stream("-x264-params aud=1");
    VideoDecoder decoder;
    decoder.initialize();
    Pictures pictures;
    std::vector<std::string> timestamps;
    const auto take = [&] {
        takePictures(decoder, pictures, Image::YUV420, [&] {
            std::uint64_t timestamp = 0;
            decoder.getImageTimestamp(timestamp);
            timestamps.push_back(std::to_string(timestamp));
        });
    };
    std::size_t from = 0;
    const auto readTo = [&](std::size_t end) {
        decoder.read(&stream.bytes[from], end - from);
        from = end;
        take();
    };
    for (const ProbedPacket& unit : probePackets(stream.clip.path())) {
        decoder.setImageTimestamp(*unit.position);
        // With aud=1 a unit starts with a delimiter of six bytes, so the chunk ends just after it.
        // The slices arrive in the next chunk, under the next unit's timestamp, but the picture
        // must keep the one set when its first byte came.
        readTo(*unit.position + 6);
    }
    readTo(stream.bytes.size());
    decoder.flush();
    take();

    std::vector<std::string> expected;
    for (const auto& frame : probe(stream.clip.path(), "frame", "v:0")) {
        expected.push_back(frame.at("pkt_pos"));
    }
    EXPECT_EQ(timestamps, expected);
}

TEST(H264Decoder, GoesOnAfterAFlushAtAnyPicture) {
    for (const char* options : {"-sc_threshold 0", kOpenGroups, kIntraRefresh}) {
        const Stream stream(options);
        const auto units = probePackets(stream.clip.path());
        // The last round flushes after every picture.
        for (std::size_t flushed = 0; flushed <= units.size(); ++flushed) {
            VideoDecoder decoder;
            decoder.initialize();
            decoder.setMultipleThreadsEnabled(flushed % 2 == 0);
            Pictures pictures;
            const auto check = [&] { EXPECT_FALSE(decoder.frameHasErrors()); };
            for (std::size_t i = 0; i < units.size(); ++i) {
                decoder.read(&stream.bytes[*units[i].position], units[i].size);
                takePictures(decoder, pictures, Image::YUV420, check);
                if (i == flushed || flushed == units.size() || i + 1 == units.size()) {
                    decoder.flush();
                }
                takePictures(decoder, pictures, Image::YUV420, check);
            }
            // An early flush gives out pictures that would have waited for others, so their order
            // may change; none may be lost, altered or doubled.
            EXPECT_TRUE(std::ranges::is_permutation(pictures, stream.pictures))
                << options << ", after " << flushed;
        }
    }
}

TEST(H264Decoder, LosesOnlyThePictureInWhichItIsFlushed) {
    for (const char* options :
         {"-bf 0", "-bf 0 -x264-params slices=3:aud=1", "-bf 0 -profile:v baseline -qp 20"}) {
        const Stream stream(options, 100);
        for (std::size_t tenth = 1; tenth < 10; ++tenth) {
            VideoDecoder decoder;
            decoder.initialize();
            Pictures pictures;
            const std::span whole(stream.bytes);
            const std::size_t cut = whole.size() * tenth / 10;
            for (const auto part : {whole.first(cut), whole.subspan(cut)}) {
                decoder.read(part.data(), part.size());
                takePictures(decoder, pictures);
                decoder.flush();
                takePictures(decoder, pictures);
            }
            ASSERT_EQ(pictures.size(), stream.pictures.size());
            // The first picture that differs is taken for the cut one, and all after it must
            // match, so the damage may not spread through references. If none differs, `damaged`
            // is the end and nothing is left to compare.
            const auto damaged = std::ranges::mismatch(pictures, stream.pictures).in1;
            const auto next = damaged == pictures.end() ? damaged : damaged + 1;
            EXPECT_TRUE(std::equal(next, pictures.end(),
                                   stream.pictures.begin() + (next - pictures.begin())))
                << options << ", cut at " << cut;
        }
    }
}

TEST(H264Decoder, ReportsErrorsForPicturesThatLeanOnWhatCameBeforeTheStream) {
    for (const char* options : {kOpenGroups, kIntraRefresh}) {
        const Stream stream(options);
        const auto units = probePackets(stream.clip.path());
        const auto key =
            std::find_if(units.begin() + 1, units.end(), [](auto& u) { return u.key; });
        VideoDecoder decoder;
        std::vector<bool> hasErrors;
        const Pictures pictures =
            play(decoder, std::span(stream.bytes).subspan(*key->position), 1000, Image::YUV420,
                 [&] { hasErrors.push_back(decoder.frameHasErrors()); });
        ASSERT_EQ(std::ssize(pictures), units.end() - key);
        EXPECT_TRUE(hasErrors.front() && !hasErrors[12]) << options;
        for (std::size_t i = 0; i < pictures.size(); ++i) {
            // Units before the key are also shown before all that follow it, so with k units left
            // out, picture i here is picture k + i of the whole stream. A picture may differ, but
            // only if it is reported.
            EXPECT_TRUE(hasErrors[i] || pictures[i] == stream.pictures[key - units.begin() + i])
                << options << ", picture " << i;
        }
    }
}

/// Writes H.264 by hand, for what no encoder at hand makes.
class BitText {
public:
    // Writes the lowest `count` bits, the highest of them first. Bits above that are dropped
    // without notice, so callers keep their values in range.
    BitText& bits(unsigned int value, int count) {
        while (count-- > 0) _bits.push_back(value >> count & 1);
        return *this;
    }
    // Exp-Golomb code: value + 1 in binary, with one zero in front for each digit after the first.
    // For 5 that is 6, or 110, three digits wide, written in 5 bits as 00110.
    BitText& ue(unsigned int value) { return bits(value + 1, 2 * std::bit_width(value + 1) - 1); }
    // The size is unsigned, so its negation wraps and leaves the distance to the next multiple of
    // 8: 3 for 13 bits, 0 for 16.
    BitText& align() { return bits(0, -_bits.size() % 8); }

    // Ends the unit with a 1 bit and zeros up to a whole byte, then writes a start code and the
    // bits. It changes the text, so call it once. No emulation prevention bytes are added: the
    // content must not have two zero bytes followed by one below 4.
    void appendUnitTo(Bytes& stream) {
        bits(1, 1).align();
        stream.insert(stream.end(), {0, 0, 0, 1});
        for (std::size_t i = 0; i < _bits.size(); ++i) {
            if (i % 8 == 0) stream.push_back(0);
            stream.back() = stream.back() << 1 | _bits[i];
        }
    }

private:
    std::vector<bool> _bits;
};

/// Fields of one uncompressed macroblock; both fields of frame n have the value 20 + n.
Bytes makeFields(unsigned int fields) {
    Bytes stream;
    BitText sps;
    // The first ue(1) and the ue(3) make frame numbers 1 + 4 = 5 bits wide and picture orders 3 +
    // 4 = 7, the widths that all slices below use. The picture is one macroblock wide and, as it
    // may consist of fields, two high: 16x32.
    sps.bits(0x67, 8).bits(77, 8).bits(0, 8).bits(30, 8).ue(0).ue(1).ue(0).ue(3).ue(1).bits(0, 1);
    sps.ue(0).ue(0).bits(0b00100, 5).appendUnitTo(stream);
    BitText pps;
    pps.bits(0x68, 8).ue(0).ue(0).bits(0, 2).ue(0).ue(0).ue(0).bits(0, 3).ue(0).ue(0).ue(0);
    pps.bits(0, 3).appendUnitTo(stream);
    for (unsigned int field = 0; field < fields; ++field) {
        BitText slice;
        // Only the first field is an IDR unit, 0x65; its partner and all others are plain
        // reference units, 0x61. Both fields of a frame share the number field / 2. Five bits hold
        // numbers below 32, so at most 64 fields fit.
        slice.bits(field == 0 ? 0x65 : 0x61, 8).ue(0).ue(7).ue(0).bits(field / 2, 5);
        slice.bits(1, 1).bits(field % 2, 1);
        if (field == 0) slice.ue(0);
        // ue(25) announces raw samples, which start at a byte border and come as 256 for luma and
        // 2 * 64 for chroma, 384 in all.
        slice.bits(field, 7).bits(0, field == 0 ? 2 : 1).ue(0).ue(25).align();
        for (int sample = 0; sample < 384; ++sample) slice.bits(20 + field / 2, 8);
        slice.appendUnitTo(stream);
    }
    return stream;
}

/// Appends an intra frame of the same kind, which every later picture may lean on. With `restarts`
/// it makes the decoder forget all before it, and the numbers start again.
void appendFrame(Bytes& stream, unsigned int number, unsigned int order, unsigned char value,
                 bool restarts = false) {
    BitText frame;
    frame.bits(0x61, 8).ue(0).ue(7).ue(0).bits(number, 5).bits(0, 1).bits(order, 7);
    frame.bits(restarts, 1);
    // Operation 5 drops all references and sets number and order back to 0; the 0 after it ends
    // the list of operations.
    if (restarts) frame.ue(5).ue(0);
    frame.ue(0);
    for (int macroblock = 0; macroblock < 2; ++macroblock) {
        frame.ue(25).align();
        for (int sample = 0; sample < 384; ++sample) frame.bits(value, 8);
    }
    frame.appendUnitTo(stream);
}

TEST(H264Decoder, FindsNothingMissingWhereTheNumbersStartAgain) {
    Bytes stream = makeFields(2);
    Pictures expected{Bytes(16 * 32 * 3 / 2, 20)};
    for (unsigned int frame = 1; frame < 30; ++frame) {
        // Frame 15 restarts and then counts as number 0, so frame 16 follows with number 1 and no
        // gap is seen.
        const unsigned int number = frame <= 15 ? frame : frame - 15;
        appendFrame(stream, number, 2 * number, 20 + frame, frame == 15);
        expected.emplace_back(16 * 32 * 3 / 2, 20 + frame);
    }
    VideoDecoder decoder;
    int shown = 0;
    EXPECT_EQ(play(decoder, stream, 1000, Image::YUV420,
                   [&] {
                       EXPECT_FALSE(decoder.frameHasErrors());
                       EXPECT_EQ(decoder.getPictureOrderCount(), 2 * (shown++ % 15));
                   }),
              expected);
}

TEST(H264Decoder, GivesAllWholeFramesWhenFlushedBetweenTwoFields) {
    const Bytes whole = makeFields(20);
    // 13 fields are six frames and the first field of the seventh. The shorter stream is a prefix
    // of the longer, so its size is the place to cut.
    const std::size_t cut = makeFields(13).size();
    Pictures expected;
    for (int frame = 0; frame < 10; ++frame) expected.emplace_back(16 * 32 * 3 / 2, 20 + frame);
    for (const bool threads : {false, true}) {
        VideoDecoder decoder;
        decoder.setMultipleThreadsEnabled(threads);
        EXPECT_EQ(play(decoder, std::span(whole).first(cut)),
                  Pictures(expected.begin(), expected.begin() + 6));
        // The lone field is neither shown nor forgotten: its partner opens the second part, and
        // frame 6 comes out whole.
        EXPECT_EQ(play(decoder, std::span(whole).subspan(cut)),
                  Pictures(expected.begin() + 6, expected.end()));
    }
}

TEST(H264Decoder, CountsFramesNotFieldsWhenItScansInReverse) {
    VideoDecoder decoder;
    decoder.setDirection(codecs::DirectionEnum::REVERSE);
    // All fields are intra coded, but only frame 0 starts a sequence. Frames 9 to 1 are skipped,
    // which makes 9, where a count of fields would give 18.
    EXPECT_EQ(play(decoder, makeFields(20)), Pictures{Bytes(16 * 32 * 3 / 2, 20)});
    EXPECT_EQ(decoder.getFramesSkipped(), 9u);
}

// As in a broadcast that is cut before an open group. libavcodec finds nothing wrong with it.
TEST(H264Decoder, ReportsErrorsForALeadingPictureThatDecodesWithoutComplaint) {
    Bytes stream = makeFields(0);
    appendFrame(stream, 3, 8, 20);
    BitText skipped;
    // A B frame in which both macroblocks are skipped. Its order 4 is below the 8 of the frame
    // before, so it is shown first; an earlier picture for it to refer to was never in the stream.
    skipped.bits(0x01, 8).ue(0).ue(6).ue(0).bits(4, 5).bits(0, 1).bits(4, 7).bits(0b1000, 4);
    skipped.ue(0).ue(2).appendUnitTo(stream);

    VideoDecoder decoder;
    std::vector<bool> hasErrors;
    play(decoder, stream, 1000, Image::YUV420,
         [&] { hasErrors.push_back(decoder.frameHasErrors()); });
    EXPECT_THAT(hasErrors, ElementsAre(true, false));
}

TEST(H264Decoder, KeepsItsParameterSetsOverAFlush) {
    const Stream stream("-sc_threshold 0");
    // Unit 10 is the second key picture. The search then passes over the parameter sets in front
    // to the key slice itself, so the decoder can only use the sets from its first play.
    const auto laterGroups =
        std::span(stream.bytes).subspan(*probePackets(stream.clip.path())[10].position);
    const auto withoutSets =
        std::span(std::ranges::search(laterGroups, fromHex("00000165")).begin(), laterGroups.end());
    for (const bool threads : {false, true}) {
        VideoDecoder decoder;
        decoder.setMultipleThreadsEnabled(threads);
        EXPECT_TRUE(playAccessUnits(decoder, stream, true) == stream.pictures);
        EXPECT_TRUE(play(decoder, withoutSets) ==
                    Pictures(stream.pictures.begin() + 10, stream.pictures.end()));
    }
}

// Random access into an open group: the group before is decoded first, without its B pictures.
TEST(H264Decoder, NeedsOnlyTheAnchorsOfTheGroupBefore) {
    const Stream stream(std::string(kOpenGroups) + ":b-pyramid=none");
    VideoDecoder decoder;
    decoder.initialize();
    Pictures pictures;
    std::size_t given = 0;
    int group = -1;
    std::int64_t latestShown = 0;
    std::map<std::int64_t, std::int64_t> shownAt;  // by position in the stream
    for (const ProbeRecord& frame : probe(stream.clip.path(), "frame")) {
        shownAt.emplace(std::stoll(frame.at("pkt_pos")), shownAt.size());
    }
    for (const ProbedPacket& unit : probePackets(stream.clip.path())) {
        group += unit.key;
        // A B picture is shown before a picture that was already decoded, so it falls short of the
        // latest place. An anchor does not.
        const bool isAnchor = shownAt.at(*unit.position) >= latestShown;
        if (isAnchor) latestShown = shownAt.at(*unit.position);
        // Group 0 is left out altogether, and group 1 gives only its anchors. The B pictures at
        // the start of group 2 need no more than those, as b-pyramid=none keeps B pictures from
        // being references.
        if (group == 0 || (group == 1 && !isAnchor)) continue;
        given += decoder.read(&stream.bytes[*unit.position], unit.size);
        takePictures(decoder, pictures);
    }
    decoder.flush();
    takePictures(decoder, pictures);
    ASSERT_EQ(pictures.size(), given);
    EXPECT_TRUE(std::equal(pictures.rbegin(), pictures.rbegin() + 11, stream.pictures.rbegin()));
}

TEST(H264Decoder, GivesDecodingOrderWithoutReordering) {
    const Stream stream(kOpenGroups);
    VideoDecoder decoder;
    decoder.setFrameReorderingEnabled(false);
    std::vector<std::uint64_t> positions;
    const Pictures pictures = playAccessUnits(
        decoder, stream, false, [&] { decoder.getImageTimestamp(positions.emplace_back()); });
    EXPECT_TRUE(std::ranges::is_sorted(positions));
    EXPECT_TRUE(std::ranges::is_permutation(pictures, stream.pictures));
}

TEST(H264Decoder, GivesOnePictureForAnAccessUnitThatCannotBeDecoded) {
    Stream stream("-sc_threshold 0");
    const ProbedPacket victim = probePackets(stream.clip.path()).at(3);
    const auto header = stream.bytes.begin() + *victim.position + 5;
    std::fill(header, header + 4, 0x80);  // an absent picture parameter set

    VideoDecoder decoder;
    int damaged = 0;
    const Pictures pictures = play(decoder, stream.bytes, 1000, Image::YUV420,
                                   [&] { damaged += decoder.frameHasErrors(); });
    ASSERT_EQ(pictures.size(), 30u);
    EXPECT_GE(damaged, 1);
    // The damage may last until the key picture at 10. Up to there a damaged picture still takes
    // its place, so the count stays 30.
    EXPECT_TRUE(std::equal(pictures.begin() + 10, pictures.end(), stream.pictures.begin() + 10));
}

TEST(H264Decoder, SkipsFramesInBothDirections) {
    const Stream stream("-sc_threshold 0");
    VideoDecoder decoder;
    // Finds each shown picture among ffmpeg's by its content, which gives its place in showing
    // order. An index of 30 would mean that it matches none.
    const auto shown = [&](unsigned int expectedSkipped) {
        std::vector<int> indices;
        const auto check = [&] { EXPECT_EQ(decoder.getFramesSkipped(), expectedSkipped); };
        for (const Bytes& picture : play(decoder, stream.bytes, 1000, Image::YUV420, check)) {
            indices.push_back(std::ranges::find(stream.pictures, picture) -
                              stream.pictures.begin());
        }
        return indices;
    };
    decoder.setFramesToSkip(6);
    EXPECT_THAT(shown(6), ElementsAre(6, 13, 20, 27));

    decoder.setDirection(codecs::DirectionEnum::REVERSE);
    // From the end only key pictures come: 29 to 21 are nine skipped, then 20 is shown, and so on.
    // The 6 set above plays no part.
    EXPECT_THAT(shown(9), ElementsAre(20, 10, 0));

    decoder.reset();
    decoder.scanInReverse(false);
    decoder.setFramesToSkip(12);
    // All pictures count now, not just the keys: 29 - 12 = 17, then 17 - 13 = 4.
    EXPECT_THAT(shown(12), ElementsAre(17, 4));

    decoder.setDirection(codecs::DirectionEnum::FORWARD);
    decoder.setSkipMode(VideoDecoder::SKIP_NON_INTRA);
    EXPECT_THAT(shown(0), ElementsAre(0, 10, 20));

    decoder.reset();
    decoder.setFramesToSkip(1);
    decoder.setReturnOnSkippedFrames(true);
    std::vector<bool> skipped;
    play(decoder, stream.bytes, 1000, Image::YUV420,
         [&] { skipped.push_back(decoder.lastFrameSkipped()); });
    // The mode outlasts the reset: just the three key pictures count, and the first and third of
    // them are skipped.
    EXPECT_THAT(skipped, ElementsAre(true, false, true));
}

/// What `YUV420` pictures look like.
Pictures inColor(Pictures pictures) {
    for (Bytes& samples : pictures) {
        // Y, U and V lie one behind the other, at 0, 25344 and 31680. The image only borrows them,
        // so `samples` may be replaced only after the conversion.
        unsigned char* planes[] = {&samples[0], &samples[kPixels], &samples[kPixels * 5 / 4]};
        Image yuv, bgr;
        EXPECT_TRUE(yuv.assignReference(planes, {176, 144}, Image::YUV420, Image::TOP_LEFT, 3));
        EXPECT_TRUE(yuv.convert(bgr, Image::BGR24));
        samples = packedPixels(bgr);
    }
    return pictures;
}

TEST(H264Decoder, GivesTheColoursOfEverySamplingMatrixAndRange) {
    for (const char* options :
         {"-pix_fmt yuv420p", "-pix_fmt yuv422p", "-pix_fmt yuv444p", "-pix_fmt yuv420p10le",
          "-pix_fmt gray", "-colorspace bt709", "-color_range pc",
          "-colorspace bt2020nc -color_range pc -pix_fmt yuv422p"}) {
        SCOPED_TRACE(options);
        const Stream stream(std::string("-vf boxblur=5 ") + options);
        const Pictures expected = referencePictures(stream.clip, kPixels * 3, "bgr24");
        VideoDecoder decoder;
        // Checked by two ways, through the decoder's YUV420 and through its own RGB output, both
        // against ffmpeg's conversion. Resampled chroma and rounding rule out equality, so 35 dB
        // is the bound.
        EXPECT_GE(worstPSNR(inColor(play(decoder, stream.bytes)), expected), 35);
        EXPECT_GE(worstPSNR(play(decoder, stream.bytes, 1000, Image::RGBA32), expected), 35);
    }
}

TEST(H264Decoder, TakesHighDefinitionForBT709AndFollowsAChange) {
    const auto encode = [](const std::string& matrix) {
        return Clip({.format = "h264",
                     .width = 1280,
                     .height = 64,
                     .frames = 3,
                     .options = "-colorspace " + matrix})
            .bytes();
    };
    const auto decode = [](const Bytes& stream) {
        VideoDecoder decoder;
        return play(decoder, stream);
    };
    const Bytes unnamed = encode("unknown"), bt601 = encode("smpte170m");
    Pictures expected = decode(unnamed);
    // 1280 wide but only 64 high: the width alone has to be enough for the BT.709 matrix when the
    // stream names none.
    EXPECT_TRUE(expected == decode(encode("bt709")));

    const Pictures others = decode(bt601);
    EXPECT_FALSE(expected == others);
    expected.insert(expected.end(), others.begin(), others.end());
    Bytes joined = unnamed;
    joined.insert(joined.end(), bt601.begin(), bt601.end());
    EXPECT_TRUE(decode(joined) == expected);
}

TEST(H264Decoder, ReportsTheHeadersThatFfmpegTraces) {
    const Stream stream("-vf setsar=4/3 -x264-params force-cfr=1:ref=2:chroma-qp-offset=5");
    const std::string trace =
        Process(words("ffmpeg -i " + stream.clip.path() + " -c copy -bsf trace_headers -f null -"))
            .wait()
            .errors;
    const auto traced = [&](const std::string& name) {
        // Takes the number after the first "= " that follows the name. The spaces around the name
        // keep it from matching inside a longer one, and stoi stops at the first character that is
        // no digit.
        return std::stoi(trace.substr(trace.find("= ", trace.find(' ' + name + ' ')) + 2, 16));
    };
    VideoDecoder decoder;
    play(decoder, stream.bytes);

    const auto sps = decoder.getSequenceParameterSet();
    const auto pps = decoder.getPictureParameterSet();
    const std::pair<const char*, int> elements[] = {
        {"profile_idc", sps.getProfileIDC()},
        {"level_idc", sps.getLevelIDC()},
        {"max_num_ref_frames", sps.getNumRefFrames()},
        {"pic_width_in_mbs_minus1", sps.getPicWidthInMBSMinus1()},
        {"time_scale", sps.getVUIParameters().getTimeScale()},
        {"chroma_qp_index_offset", pps.getChromaQPIndexOffset()},
        {"weighted_bipred_idc", pps.getWeightedBipredIDC()}};
    for (const auto& [name, value] : elements) EXPECT_EQ(value, traced(name)) << name;

    double value = 0;
    EXPECT_TRUE(decoder.getFramePeriod(value));
    // 40 ms, for 25 frames a second. The aspect ratio below is 176 / 144 widened by the 4 / 3 of
    // each pixel, about 1.63.
    EXPECT_DOUBLE_EQ(value, 40);
    EXPECT_TRUE(decoder.getAspectRatio(value));
    EXPECT_DOUBLE_EQ(value, 176.0 / 144 * 4 / 3);
    decoder.reset();
    EXPECT_FALSE(decoder.getFramePeriod(value));
    EXPECT_FALSE(decoder.getSequenceParameterSet().isValid());
}

TEST(H264Decoder, TakesTurnsAndStartsAtTheFirstUsableSequence) {
    const Stream stream("-sc_threshold 0");
    VideoDecoder decoder;
    Buffer buffer;
    buffer.write(stream.bytes.data(), 100);
    EXPECT_FALSE(decoder.read(buffer, 10));
    EXPECT_FALSE(decoder.flush());
    decoder.initialize();
    EXPECT_FALSE(decoder.read(buffer, 101));
    EXPECT_FALSE(decoder.read(nullptr, 1));
    EXPECT_TRUE(decoder.read(buffer, 10));
    EXPECT_FALSE(decoder.read(buffer, 10));
    EXPECT_FALSE(decoder.flush());
    // Of all the calls above only one read was accepted, so 10 of 100 bytes are gone; a refused
    // read takes nothing.
    EXPECT_EQ(buffer.getLength(), 90u);

    decoder.reset();
    const Clip tooWide({.format = "h264", .width = 4112, .height = 16, .frames = 2});
    EXPECT_TRUE(play(decoder, tooWide.bytes()).empty());
    // Without its first 100 bytes the stream lacks a whole start, so nothing can be shown until
    // the next key picture, at 10.
    EXPECT_TRUE(play(decoder, std::span(stream.bytes).subspan(100)) ==
                Pictures(stream.pictures.begin() + 10, stream.pictures.end()));
}

TEST(H264Decoder, SurvivesDamage) {
    const Bytes valid = Clip({.format = "h264",
                              .width = 64,
                              .height = 48,
                              .frames = 12,
                              .keyInterval = 5,
                              .bFrames = 2})
                            .bytes();
    Mutator mutator(8);
    for (int round = 0; round < 300; ++round) {
        // A new decoder for each round, so a failure depends on that round alone. 5, 7, 2 and 3
        // share no factor, so all 210 combinations of threads, order, direction and format rounds
        // occur within the 300.
        VideoDecoder decoder;
        decoder.setMultipleThreadsEnabled(round % 5 == 0);
        decoder.setFrameReorderingEnabled(round % 7 != 0);
        decoder.setDirection(static_cast<codecs::DirectionEnum>(round % 2));
        decoder.scanInReverse(false);
        play(decoder, mutator.mutate(valid), 1 + mutator.below(2000),
             round % 3 ? Image::YUV420 : Image::BGR24);
    }
}

}  // namespace
}  // namespace quarnel::test
