/*
 * Checks how the video and system indexers, the start code scanner and the time search find
 * positions and times in recordings. Clips made by ffmpeg, or streams assembled byte by byte, go
 * through an indexer, and its answers are compared with ffprobe's packets, ffmpeg's decoded frames
 * or arithmetic on the known layout. Many tests also write an indexer to its serial form and put
 * the questions to a second one restored from it, so the record must hold what the lookups need.
 * Seconds come from the 90 kHz clock of the packets or from the time codes of MPEG-2 groups.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"
#include "core/src/codecs/mpeg2/systems/files/TimeSearch.h"
#include "libs/bytes/BitWriter.h"
#include "libs/bytes/Endian.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/SlicedFile.h"
#include "quarnel/codecs/h264/NALU.h"
#include "quarnel/codecs/h264/VideoUtilities.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"
#include "quarnel/codecs/mpeg2/video/VideoUtilities.h"
#include "tests/support/Mutator.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::codecs {
namespace {

using mpeg2::SystemUtilities;
using Offsets = std::vector<std::uint64_t>;

/// Ten seconds, with a key frame every ten frames.
test::Clip makeClip(const char* format, const char* video, int bFrames = 0) {
    // Both names are compared as std::string, since == on two char pointers would compare
    // addresses. Only the two containers get sound, as the elementary streams have room for
    // nothing but video.
    const bool isMultiplex = format == std::string("mpegts") || format == std::string("vob");
    // The huge scene threshold keeps ffmpeg's MPEG-2 encoder from starting a group at a scene
    // change, which would upset the regular spacing that the expected offsets and times are
    // reckoned from.
    return test::Clip({.format = format,
                       .video = video,
                       .audio = isMultiplex ? "mp2" : "",
                       .frames = 250,
                       .bFrames = bFrames,
                       .options = video == std::string("libx264") ? "-x264-params force-cfr=1"
                                                                  : "-sc_threshold 1000000000"});
}

// Returns the plain name of the file. It must go to initialize() with true as the second argument,
// which says that the file is sliced, and the folder stays the caller's to keep while the name is
// in use.
std::string storeSliced(const test::TemporaryDirectory& folder, const Bytes& bytes) {
    SlicedFile file;
    EXPECT_TRUE(file.open(folder / "clip.ts", SlicedFile::WRITE, true, 30011));
    EXPECT_TRUE(file.write(bytes.data(), bytes.size()));
    return folder / "clip.ts";
}

// A key frame for which ffprobe tells no position makes value() throw, so the test fails instead
// of comparing a list with a gap.
Offsets keyFrameOffsets(const test::Clip& clip) {
    Offsets offsets;
    for (const auto& packet : test::probePackets(clip.path())) {
        if (packet.key) offsets.push_back(packet.position.value());
    }
    return offsets;
}

// Walks the file in both directions and demands the same list from both, so a caller has only one
// list to compare.
Offsets accessPoints(VideoFileIndexer& indexer) {
    Offsets forwards, backwards;
    // The search takes in its starting offset, so the next one has to begin a byte beyond the last
    // find or it would return the same point for ever.
    for (std::uint64_t at, from = 0; indexer.getNextAccessPoint(at, from); from = at + 1) {
        forwards.push_back(at);
    }
    // Here the last find is itself the next starting point. The loop ends only because the
    // backward search looks strictly before that offset. Inserting at the front turns the
    // descending finds into ascending order.
    for (std::uint64_t at = kEndOfFile; indexer.getPreviousAccessPoint(at, at);) {
        backwards.insert(backwards.begin(), at);
    }
    EXPECT_EQ(backwards, forwards);
    return forwards;
}

Bytes serialForm(const Serial& object) {
    Buffer buffer;
    BufferSerializer serializer(&buffer);
    EXPECT_TRUE(object.serialize(serializer));
    return takeUnreadBytes(buffer);
}

// Passes on the verdict of deserialize() rather than expecting success, because some tests hand in
// cut or damaged records. Bytes left over after the object are not looked at.
bool restore(Serial& object, const Bytes& form) {
    Buffer buffer;
    appendBytes(buffer, form);
    BufferDeserializer deserializer(&buffer);
    return object.deserialize(deserializer);
}

// Compares an indexer of the plain file with one that never saw initialize() and knows the sliced
// copy only through the record of another. Equal answers show both that the slices read as one
// file and that the record carries the name and the sliced flag.
template <class Indexer>
void expectAccessPointsOnKeyFrames(const test::Clip& clip) {
    // Declared before the indexers and so destroyed after them, which keeps the sliced copy in
    // place for as long as they exist.
    const test::TemporaryDirectory folder;
    Indexer plain, sliced, restored;
    ASSERT_TRUE(plain.initialize(clip.path(), false));
    ASSERT_TRUE(sliced.initialize(storeSliced(folder, clip.bytes()), true));
    ASSERT_TRUE(restore(restored, serialForm(sliced)));
    EXPECT_EQ(restored.getSize(), Size(176, 144));

    const Offsets expected = keyFrameOffsets(clip);
    // 250 frames with a key frame every ten make 25. Without this bound two empty lists would
    // count as agreement.
    EXPECT_GE(expected.size(), 25u);
    EXPECT_EQ(accessPoints(plain), expected);
    EXPECT_EQ(accessPoints(restored), expected);
}

TEST(VideoUtilities, AccessPointsAreFfprobesKeyFrames) {
    expectAccessPointsOnKeyFrames<h264::VideoUtilities>(makeClip("h264", "libx264", 2));
    expectAccessPointsOnKeyFrames<h264::VideoUtilities>(makeClip("mpegts", "libx264", 2));
    expectAccessPointsOnKeyFrames<mpeg2::VideoUtilities>(makeClip("mpeg2video", "mpeg2video", 2));
    expectAccessPointsOnKeyFrames<mpeg2::VideoUtilities>(makeClip("mpegts", "mpeg2video", 2));
}

TEST(StartCodeScanner, FindsEveryStartCodeAcrossChunks) {
    Bytes bytes;
    Offsets expected;
    // Units grow from 5 to 9 bytes and start over, 35 bytes a cycle, so start codes meet the ends
    // of the scanner's chunks at varying places, some of them split. With a filler of 0 the next
    // zeros follow directly on the 0x67.
    for (int filler = 0; bytes.size() < 600000; filler = (filler + 1) % 5) {
        expected.push_back(bytes.size());
        bytes.insert(bytes.end(), {0, 0, 0, 1, 0x67});
        bytes.insert(bytes.end(), filler, 0x55);
    }
    for (const DirectionEnum direction : {FORWARD, REVERSE}) {
        StartCodeScanner scanner(ByteSource::of(bytes), std::nullopt,
                                 {direction == FORWARD ? 0 : kEndOfFile, direction, 3, true});
        Offsets found;
        while (const auto unit = scanner.next()) {
            // A unit with another code is recorded as offset 1. No start code lies there, since
            // the first two are at 0 and 5, so a false find spoils the comparison.
            found.push_back(unit->code() == 0x67 ? unit->offset : 1);
        }
        // A backward scan finds the last unit first, so its list is turned round before it is
        // compared.
        if (direction == REVERSE) std::ranges::reverse(found);
        EXPECT_EQ(found, expected);
    }
}

TEST(StartCodeScanner, TellsTheTimeOfAPacketThroughout) {
    const test::Clip clip = makeClip("mpegts", "libx264", 2);
    std::vector<std::optional<std::int64_t>> expected, slices;
    for (const auto& packet : test::probePackets(clip.path())) expected.push_back(packet.pts);
    // Before those of key frames lie parameter sets and the encoder's long message.
    StartCodeScanner scanner(ByteSource::of(clip.bytes()),
                             Container{SystemUtilities::TRANSPORT_STREAM}, {});
    while (const auto unit = scanner.next()) {
        // The low five bits of the first byte of a NAL unit are its type. Only slices are kept,
        // which gives one entry a picture, in file order as ffprobe lists the packets. With B
        // frames the times in that order go up and down, so a time carried over from a neighbour
        // would show.
        const int type = unit->code() & 0x1F;
        const bool isSlice = type == h264::NALU::NON_IDR_SLICE || type == h264::NALU::IDR_SLICE;
        if (isSlice) slices.push_back(unit->shown);
    }
    EXPECT_EQ(slices, expected);
}

/// Decoding from each answer's offset, ffmpeg's `count`-th frame must be the one asked for.
template <class Indexer>
void expectFramesWhereSaid(const test::Clip& clip) {
    // The frames of the whole clip decoded from its start, against which the decodings from later
    // offsets are held.
    const auto all = test::frameHashes(clip.path());
    const Bytes bytes = clip.bytes();
    Indexer indexer, restored;
    ASSERT_TRUE(indexer.initialize(clip.path(), false));
    std::uint64_t offset;
    unsigned int count;
    // Frames count from 0, so 249 is the last of the 250 and 250 must be refused.
    EXPECT_FALSE(indexer.getFrameOffset(offset, count, 250));
    ASSERT_TRUE(restore(restored, serialForm(indexer)));

    for (const unsigned int frame : {0, 11, 109, 249}) {
        ASSERT_TRUE(restored.getFrameOffset(offset, count, frame)) << frame;
        // Keeps an indexer from passing by always naming the start of the file: frame 109 would
        // then need a count of 110. The limit lies above the ten frames of a group because a frame
        // may have to be decoded from the group before its own.
        EXPECT_LE(count, 14u);
        const test::Clip rest(ByteSpan(bytes).subspan(offset));
        // The count includes the frame asked for, so a count of 1 is the first frame decoded and
        // sits at index 0. If decoding from the offset yields too few frames, at() throws and the
        // test fails.
        EXPECT_EQ(test::frameHashes(rest.path()).at(count - 1), all[frame]) << frame;
    }
    // Lookups on the restored indexer must leave its record as it was, byte for byte.
    EXPECT_EQ(serialForm(restored), serialForm(indexer));
}

// With three slices to a picture, an indexer that took each slice for a frame would count three
// times too fast.
TEST(VideoUtilities, H264FramesAreWhereItSays) {
    expectFramesWhereSaid<h264::VideoUtilities>(
        test::Clip({.format = "h264", .frames = 250, .options = "-slices 3"}));
}

TEST(VideoUtilities, H264FramesAreFoundInBothContainers) {
    // Offsets are positions in the container here, not in the video inside it, and what follows
    // them must still decode when cut off as a file of its own.
    for (const char* format : {"mpegts", "vob"}) {
        expectFramesWhereSaid<h264::VideoUtilities>(makeClip(format, "libx264"));
    }
}

/// The headers of an H.264 stream, written by hand as ffmpeg codes no field pictures. Each field
/// has two slices, and every 30th frame has parameter sets before it.
Bytes makeFieldStream(unsigned int frames, Offsets& accessPoints) {
    const Bytes sets = test::fromHex("00000001 674d001e da0b1248 00000001 68ce3880");
    Bytes stream;
    for (unsigned int frame = 0; frame < frames; ++frame) {
        if (frame % 30 == 0) {
            // The access point is where the parameter sets begin, ahead of the slices that need
            // them. Offsets are appended, so the caller should pass an empty list.
            accessPoints.push_back(stream.size());
            stream.insert(stream.end(), sets.begin(), sets.end());
        }
        // Slices 0 and 1 make up the first field and 2 and 3 the second: slice / 2 picks the field
        // and slice % 2 is the first macroblock, which is 0 only where a field begins.
        for (unsigned int slice = 0; slice < 4; ++slice) {
            bytes::BitWriter bits(stream);
            // A three-byte start code and the NAL header, then the first macroblock, slice type 2
            // (I) and parameter set 0.
            bits.write(24, 1).write(8, h264::NALU::NON_IDR_SLICE).ue(slice % 2).ue(2).ue(0);
            // The frame number has four bits, so it runs from 0 to 15 and starts over at frame 16.
            // Both fields of a frame share it. The two flags after it say that this is a field,
            // and whether it is the bottom one.
            bits.write(4, frame).flag(true).flag(slice / 2).se(0).flag(true).alignToByte();
        }
    }
    return stream;
}

TEST(VideoUtilities, H264FieldsCountInPairsAndTheRecordHoldsTheIndex) {
    Offsets access;
    const test::Clip clip(makeFieldStream(260, access));
    h264::VideoUtilities indexer;
    ASSERT_TRUE(indexer.initialize(clip.path(), false));
    std::uint64_t offset;
    unsigned int count;
    // The last frame comes first, so later questions go back to parts already passed. Frame 259
    // belongs to access point 259 / 30 = 8, at frame 240, and is the 20th from there. Counting
    // fields instead of pairs would give about twice that.
    for (const unsigned int frame : {259, 0, 35, 130}) {
        ASSERT_TRUE(indexer.getFrameOffset(offset, count, frame)) << frame;
        EXPECT_EQ(std::pair(offset, count), std::pair(access[frame / 30], frame % 30 + 1));
    }
    EXPECT_FALSE(indexer.getFrameOffset(offset, count, 260));

    const Bytes form = serialForm(indexer);
    // The file name and its four-byte length are skipped, as the name differs from run to run.
    // Thirty frames take 740 bytes: 20 of parameter sets and 120 slices of 6. The index entries at
    // the end are thus frame 120 (0x78) at 4 * 740 = 0xb90 and frame 240 (0xf0) at 8 * 740 =
    // 0x1720.
    EXPECT_EQ(toBytes(ByteSpan(form).subspan(4 + clip.path().size())),
              test::fromHex("00 01 00000000 0000 00000007 4d001eda0b1248 00000003 ce3880 00000002"
                            "0000000000000b90 00000078 0000000000001720 000000f0"));
}

TEST(StartCodeScanner, StopsWhenItMayNotProceed) {
    Offsets access;
    // 3000 frames make 100 * 740 = 74,000 bytes. Starting in the middle leaves 37,000 on either
    // side, so the refusal ends the scan and not the end of the stream.
    const Bytes stream = makeFieldStream(3000, access);
    for (const DirectionEnum direction : {FORWARD, REVERSE}) {
        int chunks = 0;
        StartCodeScanner scanner(ByteSource::of(stream), std::nullopt,
                                 {.from = stream.size() / 2,
                                  .direction = direction,
                                  .proceed = [&](std::uint64_t) { return ++chunks < 3; }});
        while (scanner.next()) EXPECT_LT(chunks, 3);
        // The callback agrees twice and refuses the third time, so exactly two buffers may have
        // been read. The loop above also demands that no unit comes out once it has refused.
        EXPECT_EQ(scanner.consumed(), 2u * VideoFileIndexer::BUFFER_LENGTH);
    }
}

TEST(StartCodeScanner, StopsAtItsLimitWhereThereIsNoStartCode) {
    // Zeros might be the beginning of a start code at any point, yet none is ever completed, so
    // nothing but the limit can end this scan early.
    const Bytes zeros(100'000);
    StartCodeScanner scanner(ByteSource::of(zeros), std::nullopt, {});
    scanner.stopAfter(10'000);
    EXPECT_FALSE(scanner.next());
    // Reading goes by whole buffers, so the scanner may overshoot its limit, but by less than one
    // buffer.
    EXPECT_LT(scanner.consumed(), 10'000u + VideoFileIndexer::BUFFER_LENGTH);
}

TEST(VideoUtilities, Mpeg2FramesOfOpenGroupsAreWhereItSays) {
    expectFramesWhereSaid<mpeg2::VideoUtilities>(makeClip("vob", "mpeg2video", 2));
}

TEST(VideoUtilities, LeadingPicturesOfTheFirstGroupAreLeftOutOnce) {
    const test::Clip whole = makeClip("mpeg2video", "mpeg2video", 2);
    const Bytes bytes = whole.bytes();
    // The stream now begins with the second key frame. B pictures shown ahead of it refer to
    // pictures that are gone, so a decoder cannot produce them and they must not be numbered.
    const test::Clip cut(ByteSpan(bytes).subspan(keyFrameOffsets(whole).at(1)));
    mpeg2::VideoUtilities indexer;
    ASSERT_TRUE(indexer.initialize(cut.path(), false));
    std::uint64_t offset;
    unsigned int count;
    ASSERT_TRUE(indexer.getFrameOffset(offset, count, 4));
    // Frame 4 is the fifth that can be decoded from the start. Were the lost pictures left out of
    // only one of the two, the numbering or the count, the result would not be 5.
    EXPECT_EQ(std::pair(offset, count), std::pair(0ul, 5u));
}

TEST(VideoUtilities, TimeCodesLeadToTheGroupAtOrBeforeTheTarget) {
    for (const char* format : {"mpeg2video", "vob"}) {
        const test::Clip clip = makeClip(format, "mpeg2video");
        mpeg2::VideoUtilities indexer;
        ASSERT_TRUE(indexer.initialize(clip.path(), false));
        EXPECT_EQ(indexer.getFrameRate(), 25);
        EXPECT_EQ(indexer.getCodingType(), mpeg2::VideoUtilities::IP);

        std::uint64_t offset;
        double time;
        // The estimate only says where to begin looking, so the start, the middle and the end of
        // the file must lead to the same group. Groups begin every 10 / 25 = 0.4 seconds, and of
        // those at 4.0 and 4.4 the first is the last not after 4.3.
        for (const std::uint64_t estimate : {0ul, clip.bytes().size() / 2, kEndOfFile}) {
            EXPECT_TRUE(indexer.getTimeCodeOffset(offset, time, 4.3, estimate) && time == 4)
                << time;
        }
        // A target beyond the end leads to the last group, which begins at frame 240, or 9.6
        // seconds. Its offset is used again for the discontinuity below.
        EXPECT_TRUE(indexer.getTimeCodeOffset(offset, time, 99));
        EXPECT_EQ(time, 9.6);
        unsigned int bitRate;
        ASSERT_TRUE(indexer.getAverageBitRate(bitRate, 0, 0));
        // An end of 0 stands for the end of the file. The clip lasts ten seconds, so its rate is
        // size * 8 / 10 bits a second.
        EXPECT_NEAR(bitRate, clip.bytes().size() * 0.8, bitRate * 0.05);

        indexer.addDiscontinuity(100, offset);
        indexer.abort();  // concerns only a running scan
        {
            EXPECT_TRUE(indexer.getDuration(time));
            // The duration reaches to the start of the last group. The discontinuity lies exactly
            // at that group's offset and already applies to it: 9.6 + 100.
            EXPECT_EQ(time, 109.6);
        }
    }
}

// At such rates ffmpeg's time codes count 25 pictures a second.
TEST(VideoUtilities, TimeCodesTellTheTimeAtRatesWithAnExtension) {
    // MPEG-2 has no frame rate code for 15 a second, so the rate needs the extension. The last of
    // the 151 pictures begins a group of its own at 150 / 15 = 10 seconds.
    const test::Clip clip({.format = "mpeg2video",
                           .video = "mpeg2video",
                           .frames = 151,
                           .frameRate = 15,
                           .keyInterval = 15});
    mpeg2::VideoUtilities indexer, restored;
    ASSERT_TRUE(indexer.initialize(clip.path(), false));
    ASSERT_TRUE(restore(restored, serialForm(indexer)));
    // The restored indexer has not scanned the headers itself, so it can be right only if its
    // record carries what the time codes have to be corrected by.
    for (mpeg2::VideoUtilities* utilities : {&indexer, &restored}) {
        double seconds = 0;
        EXPECT_TRUE(utilities->getDuration(seconds));
        EXPECT_NEAR(seconds, 10, 1e-6);
    }
}

TEST(VideoUtilities, ReadsAndWritesTheStoredMpeg2Index) {
    const Bytes form = test::fromHex(
        "00000001 61 01 4000000000000000 0000000000000234 "  // the file, and its first group
        "00000001 40AC200000000000 0000000000001000 "        // a discontinuity
        "4039000000000000 00000002 000000B0 00000090 00 00000000 0100 "  // the format
        "00000001 0000000000009000 00000064 00000002 0000000000008000 0000000A");
    mpeg2::VideoUtilities indexer;
    ASSERT_TRUE(restore(indexer, form));
    // Fixes the layout byte for byte, so that records stored earlier stay readable. A change to
    // the order or width of a field fails here.
    EXPECT_EQ(serialForm(indexer), form);
    EXPECT_EQ(indexer.getFilename(), "a");
    EXPECT_TRUE(indexer.isSlicedFile());
    EXPECT_EQ(indexer.getFrameRate(), 25);
    EXPECT_EQ(indexer.getCodingType(), mpeg2::VideoUtilities::IPB);
    EXPECT_EQ(indexer.getSize(), Size(176, 144));
    double timeCode = 1;
    // The discontinuity of 3600 seconds counts from its own offset on, 0x1000 included, and so
    // turns 1 into 3601.
    indexer.adjustTimeCode(timeCode, 0x1000);
    EXPECT_EQ(timeCode, 3601);

    // One byte short, the record must be refused. The object held a good one before, and must now
    // count as uninitialized rather than keep a mixture of the two.
    EXPECT_FALSE(restore(indexer, {form.begin(), form.end() - 1}));
    EXPECT_FALSE(indexer.isInitialized());
}

TEST(VideoUtilities, EachDetectsItsOwnCodec) {
    for (const auto& [format, video] : {std::pair{"mpegts", "libx264"},
                                        {"h264", "libx264"},
                                        {"vob", "mpeg2video"},
                                        {"mpeg1video", "mpeg1video"}}) {
        SCOPED_TRACE(format);
        Buffer data;
        appendBytes(data, test::Clip({.format = format, .video = video}).bytes());
        bool elementary;
        SystemUtilities::SystemTypeEnum type;
        EXPECT_EQ(h264::VideoUtilities::detect(data, elementary, type),
                  video == std::string("libx264"));
        // MPEG-1 video must not pass for MPEG-2, although its start codes look alike.
        EXPECT_EQ(mpeg2::VideoUtilities::detect(data, elementary, type),
                  video == std::string("mpeg2video"));
        // This flag comes from the MPEG-2 detection just above, which says no to the H.264 and
        // MPEG-1 streams. It must tell an elementary stream from a container even then.
        EXPECT_EQ(elementary, format == std::string("h264") || format == std::string("mpeg1video"));
    }
}

TEST(VideoUtilities, LongerTransportPacketsDoNotPassForAnotherStream) {
    const Bytes stream = test::Clip(test::ClipRecipe()).bytes();
    for (const std::size_t length : {192, 204}) {
        Bytes padded;
        for (std::size_t at = 0; at < stream.size(); at += 188) {
            padded.insert(padded.end(), stream.begin() + at, stream.begin() + at + 188);
            // Appends zeros after each packet of 188 bytes, 4 or 16 of them. With a length of 192,
            // the second packet (at = 188) starts at 192 and the buffer grows to 384. The clip
            // must consist of whole packets, as 188 bytes are copied each time.
            padded.resize(at / 188 * length + length);
        }
        Buffer data;
        appendBytes(data, padded);
        bool elementary;
        SystemUtilities::SystemTypeEnum type;
        EXPECT_FALSE(h264::VideoUtilities::detect(data, elementary, type));
        EXPECT_FALSE(SystemUtilities::detect(data, type));
        EXPECT_FALSE(h264::VideoUtilities().initialize(test::Clip(padded).path(), false));
        EXPECT_FALSE(SystemUtilities().initialize(test::Clip(padded).path(), false));
    }
}

TEST(VideoUtilities, OneMpeg2PictureIsEnough) {
    // With a key interval of 9 both clips consist of a single group, so neither detection nor
    // initialize() may wait for a second one.
    for (const int frames : {1, 9}) {
        const test::Clip clip(
            {.format = "mpeg2video", .video = "mpeg2video", .frames = frames, .keyInterval = 9});
        Buffer data;
        appendBytes(data, clip.bytes());
        bool elementary;
        SystemUtilities::SystemTypeEnum type;
        EXPECT_TRUE(mpeg2::VideoUtilities::detect(data, elementary, type));
        mpeg2::VideoUtilities indexer;
        ASSERT_TRUE(indexer.initialize(clip.path(), false));
        // The boolean is compared as a number: the coding type has to be 0 for a single picture
        // and 1 for nine.
        EXPECT_EQ(indexer.getCodingType(), frames > 1);
    }
}

TEST(VideoUtilities, H264StatesItsRateAndMpeg2NeedsOne) {
    h264::VideoUtilities avc;
    double rate;
    EXPECT_TRUE(avc.initialize(makeClip("h264", "libx264").path(), false));
    EXPECT_TRUE(avc.getFrameRate(rate));
    EXPECT_EQ(rate, 25);

    Bytes bytes = makeClip("mpeg2video", "mpeg2video").bytes();
    // Byte 7 of the sequence header holds the aspect ratio in its upper half and the frame rate
    // code in its lower. Clearing the lower half leaves code 0, which stands for no rate, so times
    // could not be reckoned.
    bytes[7] &= 0xF0;
    EXPECT_FALSE(mpeg2::VideoUtilities().initialize(test::Clip(bytes).path(), false));
}

TEST(SystemUtilities, TimesAndOffsetsEqualFfprobes) {
    for (const char* format : {"mpegts", "vob"}) {
        SCOPED_TRACE(format);
        const test::Clip clip = makeClip(format, "mpeg2video", 2);
        auto packets = test::probePackets(clip.path());
        // Leaves only packets with both a time and a position, so the loops below can dereference
        // the two without asking.
        std::erase_if(packets, [](const auto& packet) { return !packet.pts || !packet.position; });
        const test::TemporaryDirectory folder;
        SystemUtilities original, file;
        ASSERT_TRUE(original.initialize(storeSliced(folder, clip.bytes()), true));
        ASSERT_TRUE(restore(file, serialForm(original)));

        std::uint64_t offset, pts;
        for (std::size_t i = 1; i < packets.size(); i += 7) {
            // 100 ticks are far less than the 3600 between pictures at 25 a second, so packet i is
            // still the latest at or before the target. The loop starts at 1 because it also looks
            // at packet i - 1.
            ASSERT_TRUE(file.getPTSOffset(offset, pts, *packets[i].pts + 100));
            EXPECT_EQ(std::pair(offset, pts), (std::pair<std::uint64_t, std::uint64_t>(
                                                  *packets[i].position, *packets[i].pts)));
            // Going back from a packet's own offset must find the one before it, not the packet
            // itself.
            ASSERT_TRUE(file.getPTS(pts, offset, offset, REVERSE));
            EXPECT_EQ(pts, std::uint64_t(*packets[i - 1].pts));
        }
        double seconds;
        // With B pictures the last packet in the file is not the last one shown, so the duration
        // goes by the greatest time.
        const auto last = std::ranges::max(
            packets, {}, [](const test::ProbedPacket& packet) { return *packet.pts; });
        ASSERT_TRUE(file.getDuration(seconds));
        EXPECT_DOUBLE_EQ(seconds, (*last.pts - *packets[0].pts) / 90000.0);
        // 90000 ticks are one second. Only the last packet in the file lies at or after this
        // offset, and the added second puts it beyond the others, so the duration now ends with
        // it.
        file.addDiscontinuity(90000, *packets.back().position);
        ASSERT_TRUE(file.getDuration(seconds));
        EXPECT_DOUBLE_EQ(seconds, 1 + (*packets.back().pts - *packets[0].pts) / 90000.0);
        EXPECT_FALSE(file.getSecondsOffset(offset, -1));

        mpeg2::ProgramMapTable program;
        unsigned short pid;
        EXPECT_EQ(original.getVideoPID(pid) && original.getPMT(program, 1) &&
                      program.isElementaryStream(pid),
                  format == std::string("mpegts"));
    }
}

TEST(SystemUtilities, FindsTimesOfSoundWhereThereIsNoVideo) {
    const test::Clip clip({.video = "", .audio = "mp2", .frames = 100});
    SystemUtilities file;
    // A file without video is refused here, but the same object can then be opened by way of any
    // stream it has.
    EXPECT_FALSE(file.initialize(clip.path(), false));
    ASSERT_TRUE(initializeAnyStream(file, clip.path(), false, nullptr));
    const auto packets = test::probePackets(clip.path(), "a:0");
    ASSERT_FALSE(packets.empty());
    for (const auto& packet : packets) {
        if (!packet.pts || !packet.position) continue;
        std::uint64_t offset, pts;
        ASSERT_TRUE(file.getPTSOffset(offset, pts, *packet.pts + 100));
        EXPECT_EQ(std::pair(offset, pts),
                  (std::pair<std::uint64_t, std::uint64_t>(*packet.position, *packet.pts)));
    }
}

TEST(SystemUtilities, FindsTimesByTheClockWhereNoStreamHasAny) {
    // A group of four packets has one clock reference and three packets without times. References
    // are 9000 ticks, or 0.1 seconds, apart.
    constexpr std::uint64_t kReferences = 3000, kSpacing = 4 * 188, kPeriod = 9000;
    const Bytes untimed = test::fromHex("47 4101 10 000001bd 0004 800000 01");
    Bytes stream;
    // Takes its packet by value, so that filling it up to 188 bytes leaves the short original as
    // it is for the next call.
    const auto add = [&](Bytes packet) {
        packet.resize(188, 0xFF);
        stream.insert(stream.end(), packet.begin(), packet.end());
    };
    for (std::uint64_t index = 0; index < kReferences; ++index) {
        Bytes clock = test::fromHex("47 0100 20 b7 10 00000000 7e00");
        // The clock reference has 33 bits, and these four bytes hold the upper 32, hence the
        // division by 2. The second one stores 4500 for 9000 ticks. The period is even, so the
        // lowest bit, which stays 0 in the byte after them, loses nothing.
        bytes::store(&clock[6], static_cast<std::uint32_t>(index * kPeriod / 2));
        add(clock);
        for (int part = 0; part < 3; ++part) add(untimed);
    }
    const test::Clip clip(stream);
    SystemUtilities file;
    ASSERT_TRUE(initializeAnyStream(file, clip.path(), false, nullptr));
    double seconds = 0;
    EXPECT_TRUE(file.getDuration(seconds));
    EXPECT_DOUBLE_EQ(seconds, (kReferences - 1) * 0.1);
    // Wherever the search starts, even at the very end, it must arrive at the same reference.
    for (const std::uint64_t start : {0ul, 100'000ul, stream.size()}) {
        for (std::uint64_t index = 0; index < kReferences; index += 7) {
            std::uint64_t offset = 0, pts = 0;
            ASSERT_TRUE(file.getPTSOffset(offset, pts, index * kPeriod + 100, start));
            EXPECT_EQ(std::pair(offset, pts), std::pair(index * kSpacing, index * kPeriod));
        }
    }
}

TEST(SystemUtilities, FindsPicturesOfOnePacketFromAnyStart) {
    constexpr std::uint64_t kPictures = 20, kSpacing = 3 * 188, kPeriod = 3600;
    mpeg2::TransportStreamEncoder multiplexer;
    Buffer stream, payload;
    for (std::uint64_t picture = 0; picture < kPictures; ++picture) {
        mpeg2::PESPacket packet(&payload, 0xE0, true, picture * kPeriod, false, 0);
        // Two null packets precede the picture's single packet, so picture n lies at n * 564 +
        // 376.
        multiplexer.insertNullPackets(stream, 2);
        multiplexer.encode(packet, 0x100, stream);
    }
    const test::Clip clip(storedBytes(stream));
    SystemUtilities file;
    ASSERT_TRUE(file.initialize(clip.path(), false));

    std::uint64_t offset, pts;
    // Steps of half a packet put every other start in the middle of one, and the last starts lie
    // beyond the end of the file.
    for (std::uint64_t start = 0; start < kPictures * kSpacing + 200; start += 94) {
        for (const std::uint64_t picture : {0ul, kPictures - 1}) {
            ASSERT_TRUE(file.getPTSOffset(offset, pts, picture * kPeriod, start));
            EXPECT_EQ(offset, picture * kSpacing + 2 * 188) << start;
        }
    }
    bool isInterrupted = false;
    // Returns false at the first call and true from then on, so a search is broken off after it
    // has begun. It must then report failure, although the picture exists. The flag has to be
    // reset before the next use.
    const auto interrupt = [&] { return std::exchange(isInterrupted, true); };
    EXPECT_FALSE(file.getPTSOffset(offset, pts, 0, kPictures * kSpacing, interrupt));
    isInterrupted = false;
    EXPECT_FALSE(SystemUtilities().initialize(file.getFilename(), false, interrupt));
    for (const std::uint64_t end : {0, 5000}) {
        unsigned int bitRate = 0;
        EXPECT_TRUE(file.getAverageBitRate(bitRate, 1000, end));
        // 564 bytes a picture at 25 a second are 112,800 bits a second, whether the range ends at
        // byte 5000 or, given as 0, with the file.
        EXPECT_NEAR(bitRate, kSpacing * 8 * 25, 1);
    }

    file.addDiscontinuity(-2, 7);
    // The first picture's offset is in the record as 0x178 = 376, behind the two null packets. The
    // negative jump is written in two's complement over eight bytes.
    const Bytes form = serialForm(file);
    EXPECT_EQ(toBytes(ByteSpan(form).subspan(4 + clip.path().size())),
              test::fromHex("00 00000000 0100 0000000000000000 0000000000000178 00000001"
                            "fffffffffffffffe 0000000000000007"));
}

/// A transport stream of one-packet pictures with these times, and where each begins.
std::pair<Bytes, std::vector<std::uint64_t>> picturesAt(const std::vector<std::uint64_t>& times) {
    mpeg2::TransportStreamEncoder multiplexer;
    Buffer stream, payload;
    std::vector<std::uint64_t> offsets;
    for (const std::uint64_t pts : times) {
        mpeg2::PESPacket packet(&payload, 0xE0, true, pts, false, 0);
        multiplexer.insertNullPackets(stream, 2);
        // Taken after the null packets, so the offset is that of the picture's own packet, as the
        // lookups report it.
        offsets.push_back(stream.getLength());
        multiplexer.encode(packet, 0x100, stream);
    }
    return {storedBytes(stream), offsets};
}

TEST(SystemUtilities, CountsSecondsAcrossTheWrapOfTheClock) {
    constexpr std::uint64_t kRange = std::uint64_t{1} << 33;
    // Less than a second, more than half of the clock's 26.5 hours, and more than once round.
    for (const auto& [pictures, period] : {std::pair(20, 0.04), {1500, 50.0}, {1500, 100.0}}) {
        const std::uint64_t ticks = period * 90000;
        std::vector<std::uint64_t> times;
        // Starts seven periods before the wrap, so picture 7 has time 0. Adding the range first
        // keeps the unsigned difference from dropping below zero.
        for (int i = 0; i < pictures; ++i)
            times.push_back((kRange + i * ticks - 7 * ticks) % kRange);
        const auto [stream, offsets] = picturesAt(times);
        const test::Clip clip(stream);
        SystemUtilities file;
        ASSERT_TRUE(file.initialize(clip.path(), false));

        double seconds = 0;
        EXPECT_TRUE(file.getDuration(seconds));
        EXPECT_NEAR(seconds, period * (pictures - 1), 1e-9);
        for (int i = 0; i < pictures; i += pictures / 20) {
            std::uint64_t offset = 0;
            // The extra millisecond is 90 ticks. It keeps a product that rounds down from falling
            // just before the picture and finding the previous one.
            ASSERT_TRUE(file.getSecondsOffset(offset, period * i + 0.001));
            EXPECT_EQ(offset, offsets[i]);
        }
    }
}

TEST(SystemUtilities, CountsSecondsThroughJoinedRecordings) {
    constexpr int kPictures = 100;
    std::vector<std::uint64_t> times;
    // The clock jumps back, repeats, leaps ahead and falls back again. The second and third
    // recordings have the very same times, so only their place in the file tells them apart.
    const std::vector<std::uint64_t> starts{4'000'000'000, 3'000'000'000, 3'000'000'000,
                                            8'000'000'000, 100'000'000};
    for (const std::uint64_t start : starts) {
        for (int i = 0; i < kPictures; ++i) times.push_back(start + i * 3600);
    }
    const auto [stream, offsets] = picturesAt(times);
    const test::Clip clip(stream);
    SystemUtilities file;
    ASSERT_TRUE(file.initialize(clip.path(), false));
    double seconds = 0;
    EXPECT_TRUE(file.getDuration(seconds));
    // Each recording counts as following the last after one picture's length, whatever its clock
    // says: 499 * 0.04 = 19.96 seconds.
    EXPECT_DOUBLE_EQ(seconds, (5 * kPictures - 1) * 0.04);
    for (int i = 0; i < 5 * kPictures; i += 9) {
        std::uint64_t offset = 0;
        ASSERT_TRUE(file.getSecondsOffset(offset, i * 0.04 + 0.001));
        EXPECT_EQ(offset, offsets[i]);
        ASSERT_TRUE(file.getSeconds(seconds, offset, offset, FORWARD));
        EXPECT_DOUBLE_EQ(seconds, i * 0.04);
    }
}

TEST(SystemUtilities, CountsOnlyTheJumpsThatACallerRegisters) {
    constexpr int kPictures = 300;
    std::vector<std::uint64_t> times;
    // The clock starts anew half way.
    for (int i = 0; i < kPictures; ++i) times.push_back(i % (kPictures / 2) * 3600 + 90'000);
    const auto [stream, offsets] = picturesAt(times);
    const test::Clip clip(stream);
    for (const std::int64_t jump : {2, 20, 40}) {  // Hours; the clock has 26.5.
        SystemUtilities file;
        ASSERT_TRUE(file.initialize(clip.path(), false));
        double seconds = 0;
        EXPECT_TRUE(file.getDuration(seconds));
        // Without a registered jump the restart is bridged, and 300 pictures last 299 * 0.04
        // seconds.
        EXPECT_DOUBLE_EQ(seconds, 11.96);
        file.addDiscontinuity(jump * 3600 * 90'000, offsets[kPictures / 2]);
        EXPECT_TRUE(file.getDuration(seconds));
        // Once registered, the jump is added to what the clock itself says. The last picture is
        // 149 * 0.04 = 5.96 seconds into the second half, so the duration is that plus the jump.
        EXPECT_DOUBLE_EQ(seconds, jump * 3600 + 5.96);
        for (int i = 0; i < kPictures; i += 7) {
            const double expected = i % (kPictures / 2) * 0.04 + (i < 150 ? 0 : jump * 3600);
            std::uint64_t offset = 0, pts = 0;
            ASSERT_TRUE(file.getSeconds(seconds, offset, offsets[i], FORWARD));
            EXPECT_DOUBLE_EQ(seconds, expected);
            ASSERT_TRUE(file.getSecondsOffset(offset, expected + 0.001));
            EXPECT_EQ(offset, offsets[i]);
            // The halves have the same clock times, and 40 hours are more than the clock can hold.
            // The converted value must therefore include the jump for getPTSOffset() to find the
            // right half.
            ASSERT_TRUE(file.convert(pts, expected + 0.001));
            ASSERT_TRUE(file.getPTSOffset(offset, pts, pts));
            EXPECT_EQ(offset, offsets[i]);
        }
    }
}

TEST(SystemUtilities, CountsAnOutage) {
    std::vector<std::uint64_t> times;
    for (int i = 0; i < 100; ++i) times.push_back(i * 3600 + (i < 50 ? 0 : 120 * 90000));
    auto [stream, offsets] = picturesAt(times);
    // Removes picture 49 and the null packets in front of picture 50, so that data is really
    // missing where the time leaps by two minutes. Unlike the seam of two recordings, this gap
    // belongs to the duration.
    stream.erase(stream.begin() + offsets[49], stream.begin() + offsets[50]);
    const test::Clip clip(stream);
    SystemUtilities file;
    ASSERT_TRUE(file.initialize(clip.path(), false));
    double seconds = 0, converted = 0;
    EXPECT_TRUE(file.getDuration(seconds));
    EXPECT_DOUBLE_EQ(seconds, 99 * 0.04 + 120);
    std::uint64_t offset = 0;
    // The offsets date from before the cut, which took out 564 bytes, exactly one picture's share.
    // At offsets[70] there is now picture 71, hence times[71] below.
    EXPECT_TRUE(file.getSeconds(seconds, offset, offsets[70], FORWARD));
    EXPECT_TRUE(file.convert(converted, times[71]));
    EXPECT_DOUBLE_EQ(seconds, converted);
}

TEST(SystemUtilities, CountsOnPastADamagedTime) {
    for (const char* const codec : {"mpeg2video", "libx264"}) {
        const test::Clip whole(
            {.video = codec, .width = 64, .height = 48, .frames = 100, .bFrames = 2});
        const auto pictures = test::probePackets(whole.path());
        for (int i = 1; i < 60; i += 4) {
            for (const bool ofDecoding : {false, true}) {
                // One damaged time, of showing or of decoding, must neither count as the seam of a
                // new recording nor lengthen the clip: 100 pictures remain 3.96 seconds.
                const test::Clip clip(
                    test::withDamagedTime(whole.bytes(), *pictures[i].position, ofDecoding));
                SystemUtilities file;
                double seconds = 0;
                ASSERT_TRUE(file.initialize(clip.path(), false));
                EXPECT_TRUE(file.getDuration(seconds));
                EXPECT_DOUBLE_EQ(seconds, 99 * 0.04) << codec << i;
            }
        }
    }
}

TEST(SystemUtilities, CountsOnWhereAGrowingFileEndedWithADamagedTime) {
    // There the damaged time is earlier, as that of another recording may be.
    const test::Clip whole({.frames = 100, .options = "-output_ts_offset 3100"});
    const auto pictures = test::probePackets(whole.path());
    const Bytes bytes = test::withDamagedTime(whole.bytes(), *pictures[50].position);
    const std::size_t start = *pictures[50].position, end = *pictures[54].position;
    // The file at first ends just before the picture with the damaged time.
    const test::Clip growing(Bytes(bytes.begin(), bytes.begin() + start));
    SystemUtilities file;
    double seconds = 0;
    ASSERT_TRUE(file.initialize(growing.path(), false));
    const auto grow = [&](std::size_t from, std::size_t to) {
        // The temporary stream is closed at the end of this statement, so the packet is in the
        // file before the duration is asked for.
        std::ofstream(growing.path(), std::ios::binary | std::ios::app)
            .write(reinterpret_cast<const char*>(&bytes[from]), to - from);
        EXPECT_TRUE(file.getDuration(seconds));
    };
    constexpr std::size_t kPacket = 188;
    // Grows by single packets through four pictures, so the duration is also asked for while the
    // damaged time is the newest and nothing after it can yet tell it from a new recording. Once
    // the rest is there, the result must be as if that time had never misled it.
    for (std::size_t at = start; at < end; at += kPacket) grow(at, at + kPacket);
    grow(end, bytes.size());
    EXPECT_DOUBLE_EQ(seconds, 99 * 0.04);
}

/// Recordings put together as `cat` does.
Bytes join(std::initializer_list<test::ClipRecipe> recipes) {
    Bytes stream;
    for (const test::ClipRecipe& recipe : recipes) {
        // Recordings are appended whole, so each brings its own tables and its clock begins anew
        // at the seam.
        const Bytes recording = test::Clip(recipe).bytes();
        stream.insert(stream.end(), recording.begin(), recording.end());
    }
    return stream;
}

TEST(SystemUtilities, FollowsTheVideoToAnotherPID) {
    const test::Clip clip(join(
        {{.frames = 50}, {.frames = 75, .options = "-mpegts_start_pid 0x300"}, {.frames = 25}}));
    SystemUtilities file;
    double seconds = 0;
    ASSERT_TRUE(file.initialize(clip.path(), false));
    EXPECT_TRUE(file.getDuration(seconds));
    EXPECT_DOUBLE_EQ(seconds, 149 * 0.04);
    std::uint64_t offset = 0;
    // Four seconds are picture 100, which lies in the second recording (pictures 50 to 124) and so
    // on the other PID.
    ASSERT_TRUE(file.getSecondsOffset(offset, 4));
    ASSERT_TRUE(file.getSeconds(seconds, offset, offset, FORWARD));
    EXPECT_DOUBLE_EQ(seconds, 4);
    h264::VideoUtilities video;
    ASSERT_TRUE(video.initialize(clip.path(), false));
    // With a key frame every ten pictures, 50, 75 and 25 of them have 5, 8 and 3.
    EXPECT_EQ(accessPoints(video).size(), 16u);
}

// There and back twice; and to the PID of the sound, while that goes on on the video's.
TEST(SystemUtilities, FollowsTheVideoWhereverTheProgramMapsPutIt) {
    const auto recording = [](const char* options) {
        return test::ClipRecipe{.audio = "mp2", .frames = 50, .options = options};
    };
    for (const char* options : {"-mpegts_start_pid 0x300", "-streamid 0:257 -streamid 1:256"}) {
        const test::Clip clip(
            join({recording(""), recording(options), recording(""), recording(options)}));
        SystemUtilities file;
        ASSERT_TRUE(file.initialize(clip.path(), false));
        double seconds = 0;
        EXPECT_TRUE(file.getDuration(seconds));
        EXPECT_DOUBLE_EQ(seconds, 199 * 0.04) << options;
        int packets = 0;
        std::uint64_t next = 0, pts = 0;
        // Steps through the times one by one. There are 4 * 50 pictures, so a higher count would
        // mean that packets of the sound were taken for video, and a lower one that the video was
        // lost after a move.
        for (std::uint64_t offset; file.getPTS(pts, offset, next, FORWARD); next = offset + 1) {
            ++packets;
        }
        EXPECT_EQ(packets, 200) << options;
    }
}

TEST(SystemUtilities, FollowsTheVideoFromAMapThatComesBeforeTheNextAssociationTable) {
    Bytes stream = test::Clip(test::ClipRecipe{.frames = 50}).bytes();
    Bytes moved = test::Clip({.frames = 50, .options = "-mpegts_start_pid 0x300"}).bytes();
    for (std::size_t at = 0; at < moved.size() / 2; at += 188) {
        // A PID of 0 marks the association table. Giving those packets another PID hides the table
        // in the first half of the second recording, so only the program map can tell there that
        // the video has moved.
        if ((moved[at + 1] & 0x1F) == 0 && moved[at + 2] == 0) moved[at + 2] = 0x11;
    }
    stream.insert(stream.end(), moved.begin(), moved.end());
    const test::Clip clip(stream);
    SystemUtilities file;
    double seconds = 0;
    ASSERT_TRUE(file.initialize(clip.path(), false));
    EXPECT_TRUE(file.getDuration(seconds));
    EXPECT_DOUBLE_EQ(seconds, 99 * 0.04);
}

TEST(VideoUtilities, CountsTheDurationThroughJoinedRecordingsAndPastMidnight) {
    const std::string noScenes = "-sc_threshold 1000000000 ";
    for (const char* format : {"mpeg2video", "mpegts"}) {
        const auto recording = [&](int frames, int bFrames, const std::string& options) {
            return test::ClipRecipe{.format = format,
                                    .video = "mpeg2video",
                                    .frames = frames,
                                    .bFrames = bFrames,
                                    .options = noScenes + options};
        };
        // The first recording passes midnight after two seconds, where its time codes fall to
        // zero. The third begins at 10:00:01, inside the four seconds that the second covers, so
        // its codes go back without leaving the range already seen.
        const test::Clip clip(join({recording(95, 2, "-timecode 23:59:58:00"),
                                    recording(100, 0, "-timecode 10:00:00:00"),
                                    recording(60, 2, "-timecode 10:00:01:00")}));
        mpeg2::VideoUtilities indexer;
        ASSERT_TRUE(indexer.initialize(clip.path(), false));
        double seconds = 0;
        EXPECT_TRUE(indexer.getDuration(seconds));
        EXPECT_NEAR(seconds, 250 / 25.0, 1e-6);  // when ffmpeg's last group begins
    }
}

TEST(VideoUtilities, SeeksByTheTimeCodesOfEachRecording) {
    const auto recording = [](const char* options) {
        return test::ClipRecipe{.video = "mpeg2video", .frames = 100, .options = options};
    };
    const test::Clip clip(
        join({recording("-timecode 10:00:00:00"), recording("-timecode 12:00:00:00")}));
    mpeg2::VideoUtilities indexer;
    ASSERT_TRUE(indexer.initialize(clip.path(), false));
    // Time codes are sought as the stream states them, not as seconds since its start. Two seconds
    // are 50 pictures, where a group begins, so the target is met exactly in both recordings.
    for (const double target : {10 * 3600 + 2.0, 12 * 3600 + 2.0}) {
        double found = 0, read = 0;
        std::uint64_t offset = 0;
        ASSERT_TRUE(indexer.getTimeCodeOffset(offset, found, target));
        EXPECT_NEAR(found, target, 1e-6);
        EXPECT_TRUE(indexer.getTimeCode(read, offset, offset, FORWARD));
        EXPECT_EQ(read, found);
    }

    const test::Clip midnight(recording("-timecode 23:59:58:00"));
    double found = 0;
    std::uint64_t offset = 0;
    // The same object is opened again on another file, so nothing of the first index may remain.
    ASSERT_TRUE(indexer.initialize(midnight.path(), false));
    EXPECT_TRUE(indexer.getTimeCodeOffset(offset, found, 24 * 3600 - 0.01));
    // Groups begin every 0.4 seconds, the last one before midnight at 23:59:59.6. The recording
    // goes on for two seconds after it with codes near zero, which must not mislead the search.
    EXPECT_NEAR(found, 24 * 3600 - 0.4, 1e-6);
}

TEST(TimeSearch, FindsATimeInADayOfRunsByLookingAtFewPackets) {
    // 150 GB of pictures at 25 a second. Every hour the encoder starts anew, at another time.
    constexpr std::uint64_t kLength = 200'000, kPeriod = 3600, kPictures = 750'000, kHour = 90'000;
    // Hours at which the nine runs start, out of order, so a time further on in the file may be
    // earlier. No two runs overlap, so a time belongs to one picture only.
    constexpr std::uint64_t kStarts[] = {40, 2, 30, 6, 8, 20, 12, 4, 16};
    const auto timeOf = [&](std::uint64_t picture) {
        return (kStarts[picture / kHour] * kHour + picture % kHour) * kPeriod;
    };
    for (std::uint64_t sought = 7; sought < kPictures; sought += 50'000) {
        for (std::uint64_t start = 0; start <= kPictures; start += 75'000) {
            int looks = 0;
            TimeSearch search(
                [&](std::uint64_t offset) -> std::optional<TimeSearch::Packet> {
                    ++looks;
                    // Rounds up to the first picture that begins at or after the offset: 0 gives
                    // picture 0, while 1 and 200,000 both give picture 1.
                    const std::uint64_t picture = (offset + kLength - 1) / kLength;
                    if (picture >= kPictures) return std::nullopt;
                    return TimeSearch::Packet{0, timeOf(picture), picture * kLength};
                },
                kPictures* kLength, timeOf(sought));
            const auto found = search.find(start * kLength);
            ASSERT_TRUE(found);
            // The search may end up to 50 pictures, or two seconds, from the one sought. The limit
            // on looks keeps it from reading through the 750,000 pictures.
            EXPECT_NEAR(1.0 * found->offset / kLength, sought, 50) << "from " << start;
            EXPECT_LT(looks, 600);
        }
    }
}

TEST(SystemUtilities, DetectsTheTables) {
    Buffer data;
    appendBytes(data, test::Clip(test::ClipRecipe()).bytes());
    SystemUtilities::SystemTypeEnum type;
    mpeg2::ProgramAssociationTable association;
    std::map<unsigned int, mpeg2::ProgramMapTable*> programs;
    ASSERT_TRUE(SystemUtilities::detect(data, type, association, programs));
    EXPECT_EQ(type, SystemUtilities::TRANSPORT_STREAM);
    // The map holds plain pointers, so the test takes ownership of the table to have it freed.
    EXPECT_TRUE(std::unique_ptr<mpeg2::ProgramMapTable>(programs.at(1))->isElementaryStream(0x100));
}

TEST(FileUtilities, SurviveDamagedFilesAndRecords) {
    test::Mutator mutator(140);
    for (const auto& [format, video] : {std::pair{"mpegts", "libx264"}, {"vob", "mpeg2video"}}) {
        const Bytes valid =
            test::Clip({.format = format, .video = video, .width = 64, .height = 48}).bytes();
        for (int round = 0; round < 100; ++round) {
            const test::Clip damaged(mutator.mutate(valid));
            // Takes the indexer by value, so every call works on a fresh one. Refusing the damaged
            // file is a valid outcome.
            const auto exercise = [&](auto indexer) {
                if (!indexer.initialize(damaged.path(), false)) return;
                // Starts at 0, so the check at the end also holds when the lookups find nothing.
                std::uint64_t offset = 0;
                unsigned int count;
                indexer.getPreviousAccessPoint(offset, kEndOfFile);
                // The record is damaged in its turn. If it is still accepted, a lookup must cope
                // with whatever it claims and not name an offset beyond the file.
                if (restore(indexer, mutator.mutate(serialForm(indexer)))) {
                    indexer.getFrameOffset(offset, count, 25);
                }
                EXPECT_LE(offset, damaged.bytes().size());
            };
            exercise(h264::VideoUtilities());
            exercise(mpeg2::VideoUtilities());
        }
    }
}

}  // namespace
}  // namespace quarnel::codecs
