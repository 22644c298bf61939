/*
 * Compares the samples of the MPEG audio decoder with those of ffmpeg and lame, and feeds it
 * joined, cut and damaged streams. External encoders turn a synthetic sound into a stream, or a
 * test writes the frames bit by bit where it needs exact fields. `decode` then pushes the stream
 * through a decoder in chunks and gathers 16-bit samples. The bit buffers are also driven
 * directly.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "core/src/codecs/mpeg2/audio/Spectrum.h"
#include "libs/bytes/BitWriter.h"
#include "quarnel/base/Audio.h"
#include "quarnel/codecs/mpeg2/audio/AudioDecoder.h"
#include "quarnel/codecs/mpeg2/audio/CircularBitBuffer.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::codecs::mpeg2 {
namespace {

using test::Bytes;
using Samples = std::vector<std::int16_t>;

// Copies bytes, so alignment does not matter. The length rounds down: 5 bytes become 2 samples of
// 16 bits, and the last byte is dropped.
template <class To>
To reinterpret(const auto& from) {
    To to(from.size() * sizeof from[0] / sizeof(typename To::value_type), 0);
    if (!to.empty()) std::memcpy(to.data(), from.data(), to.size() * sizeof to[0]);
    return to;
}

/// Runs an encoder over a stereo sweep with noise bursts, which call for short blocks.
Bytes encode(const std::string& command) {
    std::mt19937 random(5);
    std::normal_distribution<double> noise;
    Samples sound(6 * 1152);  // ffmpeg looks for a start whose frames have one mode
    for (int i = 0; i < 40000; ++i) {
        // The phase grows with the square of i, so the pitch rises from 0 to 4e-5 * 40000 = 1.6
        // radians a sample, about a quarter of the sample rate.
        const double tone = 7000 * std::sin(2e-5 * i * i);
        const double burst = 60 + 5000 * std::exp(-(i % 7000) / 150.0);
        sound.push_back(std::lround(tone + burst * noise(random) / 2));
        sound.push_back(std::lround((i < 25000 ? 0.9 : -0.1) * tone + burst * noise(random) / 4));
    }
    return reinterpret<Bytes>(
        test::run(test::words(command + " - -"), reinterpret<std::string>(sound)));
}

Samples decode(const Bytes& stream, std::size_t chunk = 1 << 20) {
    AudioDecoder decoder;
    decoder.initialize();
    Audio audio;
    Buffer sound;
    for (std::size_t at = 0; at < stream.size(); at += chunk) {
        decoder.read(&stream[at], std::min(chunk, stream.size() - at));
        while (decoder.decode(audio)) audio.read(sound);
    }
    std::string bytes;
    sound.read(bytes, sound.getLength());
    return reinterpret<Samples>(bytes);
}

Samples decodeWith(const std::string& command, const Bytes& stream) {
    return reinterpret<Samples>(test::run(test::words(command), reinterpret<std::string>(stream)));
}

// A difference of 1 is allowed for rounding. The check of the loudest sample keeps two silent
// results from passing as equal. The ASSERT leaves this function on unequal sizes, so the loop
// cannot read past the end of `expected`.
void expectSameSound(const Samples& ours, const Samples& expected) {
    ASSERT_EQ(ours.size(), expected.size());
    int worst = 0;
    int loudest = 0;
    for (std::size_t i = 0; i < ours.size(); ++i) {
        worst = std::max(worst, std::abs(ours[i] - expected[i]));
        loudest = std::max(loudest, std::abs(+expected[i]));
    }
    EXPECT_LE(worst, 1);
    EXPECT_GT(loudest, 1000);
}

void expectEqualToFfmpeg(const Bytes& stream, const std::string& decoder) {
    // `-f mp3` names the container for both layers, and `-c:a` picks the decoder. Chunks of 101
    // bytes split frames across reads: one of 576 bytes touches at least 6 chunks.
    const std::string command = "ffmpeg -v error -f mp3 -c:a " + decoder + " -i - -f s16le -";
    expectSameSound(decode(stream, 101), decodeWith(command, stream));
}

const std::string kTwolame = "twolame --quiet -r -N 2 ";
// Options are appended directly, hence the blank at the end. `-t` leaves out the tag frame, which
// carries no sound but has a frame header like the others.
const std::string kLame = "lame --quiet -t -r -s 44.1 ";

TEST(MpegAudio, LayerIIEqualsFfmpeg) {
    for (const char* options :
         {"-s 48000 -b 192 -m s", "-s 44100 -b 384 -m d -p", "-s 44100 -b 96 -m j",
          "-s 32000 -b 48 -m m -a", "-s 44100 -b 128 -m j -d", "-s 24000 -b 64 -m j",
          "-s 22050 -b 144 -m s", "-s 16000 -b 24 -m m -a"}) {
        SCOPED_TRACE(options);
        expectEqualToFfmpeg(encode(kTwolame + options), "mp2float");
    }
}

TEST(MpegAudio, LayerIIIEqualsFfmpeg) {
    for (const char* options : {"-b 128 -m j", "-b 320 -m s -p --resample 48", "-V 2 --resample 32",
                                "-b 48 -a --resample 44.1", "-b 64 -m j --resample 22.05",
                                "-V 0 --resample 22.05", "-b 24 -a --resample 16"}) {
        SCOPED_TRACE(options);
        expectEqualToFfmpeg(encode(kLame + options), "mp3float");
    }
}

// At this rate ffmpeg places one band boundary two lines below where encoders do.
TEST(MpegAudio, LayerIIIAt24KilohertzEqualsLame) {
    const Bytes stream = encode(kLame + "-V 0 --resample 24");
    const Samples expected = decodeWith("lame --quiet --decode --mp3input -t - -", stream);
    const Samples ours = decode(stream);
    constexpr int kDelayThatLameDrops = 2 * 529;
    expectSameSound({ours.begin() + kDelayThatLameDrops, ours.end()}, expected);
}

/// Intensity stereo, which no encoder here writes: random quadruples, few in the right channel,
/// and random positions below the values that decoders treat differently.
Bytes intensityStream(bool halfRate, BlockKind blocks) {
    // The number of scale factors: 21 long bands, 12 short bands of 3 windows, or for mixed blocks
    // 8 + 9 * 3 = 35, at half rate 6 + 9 * 3 = 33.
    const int positions = std::array{21, 36, halfRate ? 33 : 35}[static_cast<int>(blocks)];
    const int windowing = std::array{0, 0b1100, 0b1101}[static_cast<int>(blocks)];
    const std::size_t frameLength = halfRate ? 720 : 1440;
    std::mt19937 random(9);
    Bytes stream;
    for (int frame = 0; frame < 8; ++frame) {
        Bytes mainData;
        // Header and side information fill exactly 36 bytes, or 21 at half rate, so the main data
        // can follow without alignment.
        bytes::BitWriter side(stream);
        bytes::BitWriter main(mainData);
        side.write(32, (halfRate ? 0xFFF3E850 : 0xFFFBE850) | frame % 2 << 5);  // odd: mid/side too
        side.write(halfRate ? 10 : 20, 0);
        for (int part = 0; part < (halfRate ? 2 : 4); ++part) {
            const bool right = part % 2;
            const std::size_t start = main.position();
            for (int band = 0; right && band < positions; ++band) main.write(3, random() % 7);
            // The left channel fills 140 * 4 = 560 lines, the right 16 in the first frame and 72
            // in the last, so the bound above which intensity applies moves up.
            for (int quadruple = 0; quadruple < (right ? 4 + 2 * frame : 140); ++quadruple) {
                main.write(8, random() % 16);  // four values of 1, and their signs
            }
            // Selects 3 bits for each scale factor. At half rate the widths are packed as 36a + 6b
            // + c, then doubled to make room for the intensity scale, which is 0 in the first four
            // frames and 1 in the last four.
            const unsigned int threeBits = halfRate ? 2 * (3 * 36 + 3 * 6 + 3) + frame / 4 : 13;
            side.write(12, main.position() - start);
            side.write(9, 0).write(8, 180);  // no pairs; the gain
            side.write(halfRate ? 9 : 4, right ? threeBits : 0);
            side.write(4, windowing).write(19, 0);
            side.write(halfRate ? 2 : 3, 1);  // the quadruple table of four bits
        }
        main.alignToByte();
        stream.insert(stream.end(), mainData.begin(), mainData.end());
        // Pads with zeros up to where the next header must start; the main data is far shorter
        // than that.
        stream.resize((frame + 1) * frameLength);
    }
    return stream;
}

TEST(MpegAudio, IntensityStereoEqualsFfmpeg) {
    for (const bool halfRate : {false, true}) {
        for (const BlockKind blocks : {BlockKind::Long, BlockKind::Short, BlockKind::Mixed}) {
            SCOPED_TRACE(testing::Message() << halfRate << static_cast<int>(blocks));
            expectEqualToFfmpeg(intensityStream(halfRate, blocks), "mp3float");
        }
    }
}

// As in the compliance streams; ffmpeg takes a scale factor for the position.
TEST(MpegAudio, AnIntensityTopBandAboveASoundingOneIsCentred) {
    const AudioFrameHeader header{
        .layer = header.kLayerIII, .mode = header.kJointStereo, .modeExtension = 1};
    Granule granule;
    granule.bands = getScaleFactorBands(header, BlockKind::Long);
    Spectrum left, right{};
    left.fill(1);
    // The only sound of the right channel lies in band 20, so that band is left alone. The band
    // from 418 on is above it, has no position of its own, and is split evenly.
    right[granule.bands[20].start] = 1;
    separateChannels(header, granule, left, right);
    EXPECT_EQ(std::pair(left[417], right[417]), std::pair(1.0, 0.0));
    EXPECT_EQ(std::pair(left[418], right[418]), std::pair(0.5, 0.5));
}

TEST(MpegAudio, TheFreeFormatGivesNothingInAnyChunks) {
    Bytes stream = encode(kLame + "--freeformat -b 150");
    // This is the layer II header that a test below accepts with 576 bytes. Amid free-format data
    // it must not start a frame.
    const Bytes chancePattern = test::fromHex("FFFDA4C0");
    std::ranges::copy(chancePattern, stream.begin() + 2000);
    for (const std::size_t chunk : {1, 3, 1 << 20}) EXPECT_TRUE(decode(stream, chunk).empty());
}

TEST(MpegAudio, ARegionBeyondTheLastBandEndsThere) {
    constexpr int kPairs = 288;
    std::mt19937 random(3);
    Bytes stream;
    for (int frame = 1; frame <= 8; ++frame) {
        bytes::BitWriter bits(stream);
        bits.write(32, 0xFFF3E8C0).write(9, 0);  // half rate, mono
        bits.write(12, 5 * kPairs).write(9, kPairs).write(8, 180).write(10, 0);
        bits.write(5, 1).write(5, 1).write(5, 0);   // the last region's table would be silent
        bits.write(4, 15).write(3, 7).write(2, 0);  // the first two take 24 of the 22 bands
        // Five bits a pair, as the length above says: the code 000 for two ones, then their signs.
        // The 288 pairs cover all 576 lines.
        for (int pair = 0; pair < kPairs; ++pair) bits.write(5, random() % 4);
        stream.resize(frame * 720);
    }
    expectEqualToFfmpeg(stream, "mp3float");
}

TEST(MpegAudio, TakesLayerIIAtAnyRateAndRefusesWhatIsNotBuilt) {
    // The length is that of the frame, as in 144 * 192000 / 48000 = 576. All after the header is
    // zeros, so only the presence of samples is checked.
    const std::tuple<const char*, std::size_t, bool> headers[] = {
        {"FFFDA4C0", 576, true},   // layer II, mono at 192 kbit/s
        {"FFFDE4C0", 1152, true},  // and at 384, which ffmpeg writes
        {"FFFDE400", 1152, true},  // stereo at 384
        {"FFFD2400", 144, true},   // and at 48
        {"FFFF4400", 128, false},  // layer I
        {"FFE38400", 384, false},  // MPEG-2.5
        {"FFFB0400", 384, false},  // free format
    };
    for (const auto& [header, length, isDecoded] : headers) {
        Bytes frame = test::fromHex(header);
        frame.resize(length);
        EXPECT_EQ(!decode(frame).empty(), isDecoded) << header;
    }
}

TEST(MpegAudio, AStraySyncByteBetweenFramesLosesNeither) {
    constexpr int kFrameLength = 576;
    const Bytes intact = encode(kTwolame + "-s 48000 -b 192");
    Bytes stream = intact;
    stream.insert(stream.begin() + 10 * kFrameLength, 0xFF);
    // The first read ends with the stray byte and 3 of the 4 header bytes, so the decoder sees FF
    // FF before it can tell which one starts the frame.
    for (const std::size_t chunk : {10 * kFrameLength + 4, 1 << 20}) {
        EXPECT_TRUE(decode(stream, chunk) == decode(intact)) << chunk;
    }
}

TEST(MpegAudio, FindsFramesAfterJunkAndAcrossAChangeOfLayer) {
    const Bytes layerII = encode(kTwolame + "-s 48000 -b 192");
    const Bytes layerIII = encode(kLame + "-b 128");
    Bytes stream = test::fromHex("00 FF 12 FFFB9000 55 FF");  // with a false header and a stray FF
    stream.insert(stream.end(), layerII.begin(), layerII.end());
    stream.insert(stream.end(), layerIII.begin(), layerIII.end());

    // Each part is expected as a fresh decoder gives it, so no filter state may pass from one
    // layer to the other.
    Samples expected = decode(layerII);
    const Samples second = decode(layerIII);
    expected.insert(expected.end(), second.begin(), second.end());
    EXPECT_EQ(decode(stream), expected);
}

TEST(MpegAudio, JoiningMidwayLosesOnlyTheFramesThatReachBack) {
    const Bytes stream = encode(kLame + "-b 128");
    const Samples whole = decode(stream);
    const Samples tail = decode({stream.begin() + stream.size() / 2, stream.end()});
    // A layer III frame may take main data from earlier ones, which are cut off here. A frame has
    // 2304 values, so about four may go. The check also keeps `rend() - 2 * 2304` in range.
    ASSERT_GT(tail.size(), whole.size() / 2 - 4 * 2304);
    // Compared from the end, since the first two frames may still differ for want of the overlap
    // and filter state before them.
    EXPECT_TRUE(std::equal(tail.rbegin(), tail.rend() - 2 * 2304, whole.rbegin()));
}

TEST(MpegAudio, NeedsInitialisingAndForgetsOnReset) {
    const Bytes stream = encode(kLame + "-b 24 -a --resample 16");
    AudioDecoder decoder;
    Audio audio;
    EXPECT_FALSE(decoder.read(stream.data(), stream.size()));
    ASSERT_TRUE(decoder.initialize());
    ASSERT_TRUE(decoder.read(stream.data(), stream.size()));
    ASSERT_TRUE(decoder.decode(audio));
    EXPECT_EQ(audio.getNumberOfChannels(), 1u);
    EXPECT_EQ(audio.getSampleRate(), 16000u);
    EXPECT_EQ(audio.getLength(), 2 * 576u);
    // Later frames of the stream are still buffered here, and must go.
    decoder.reset();
    EXPECT_FALSE(decoder.decode(audio));
}

TEST(MpegAudio, DamagedStreamsGiveWholeGranules) {
    test::Mutator mutator(160);
    for (Bytes stream :
         {encode(kTwolame + "-s 44100 -b 96 -m j"), encode(kLame + "-b 128"),
          encode(kLame + "-b 32 --resample 22.05"), intensityStream(true, BlockKind::Short)}) {
        stream.resize(1500);
        for (int round = 0; round < 400; ++round) {
            // A layer III granule has 576 samples a channel and a layer II frame 1152, so a
            // remainder would mean a partly written granule.
            EXPECT_EQ(decode(mutator.mutate(stream)).size() % 576, 0u);
        }
    }
}

TEST(BitBuffers, ReadAcrossBytesAndRoundTheRing) {
    const Bytes data = test::fromHex("AB CD 12 34");
    unsigned short value = 0;
    BitBuffer bits(data.data(), 2);
    EXPECT_TRUE(bits.read(value, 12));
    EXPECT_EQ(value, 0xABC);
    // A refused read takes nothing: the four bits left are still there for the copy below.
    EXPECT_FALSE(bits.read(value, 5));
    EXPECT_FALSE(bits.moveReadOffset(13, false));
    EXPECT_TRUE(BitBuffer(bits).read(value, 4));
    EXPECT_EQ(value, 0xD);

    CircularBitBuffer ring(data.data(), 4);
    ring.clear();
    ASSERT_TRUE(ring.append(data.data(), 3));
    EXPECT_FALSE(ring.append(data.data(), 2));
    // Frees two whole bytes. The third keeps 4 unread bits, so 1 + 2 bytes fit into the 4, the
    // last one wrapping round, and the next read joins 2 with ABC.
    ASSERT_TRUE(ring.moveReadOffset(20, true));
    ASSERT_TRUE(ring.append(data.data(), 2));
    EXPECT_TRUE(ring.read(value, 16));
    EXPECT_EQ(value, 0x2ABC);
    EXPECT_FALSE(ring.read(value, 5));
}

}  // namespace
}  // namespace quarnel::codecs::mpeg2
