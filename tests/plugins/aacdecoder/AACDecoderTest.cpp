/*
 * Checks AACDecoder by decoding short generated ADTS clips and comparing the samples with those of
 * other decoders. makeClip makes the input, and decode drives the decoder: it initializes it,
 * hands over a chunk, drains the audio that is ready, then hands over the next. The tests use it
 * for false headers, raw blocks, downmixing and damaged input; one calls the decoder directly,
 * because it needs a setting between read and decode.
 */
#include "quarnel/thirdparty/mainconcept/mpeg4/AACDecoder.h"

#include <gtest/gtest.h>

#include <cstring>

#include "quarnel/base/Audio.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::test {
namespace {

using thirdparty::mainconcept::mpeg4::AACDecoder;
using Samples = std::vector<std::int16_t>;

/// Without noise substitution, which each decoder fills from a generator of its own.
Clip makeClip(int channels) {
    return Clip({.format = "adts",
                 .video = "",
                 .audio = "aac",
                 .frames = 12,
                 .options = "-aac_pns 0 -ar 48000 -ac " + std::to_string(channels)});
}

Samples decode(AACDecoder& decoder, std::span<const std::uint8_t> stream, std::size_t chunk,
               Audio& audio) {
    decoder.initialize();
    Buffer pcm;
    for (std::size_t at = 0; at < stream.size(); at += chunk) {
        EXPECT_TRUE(decoder.read(&stream[at], std::min(chunk, stream.size() - at)));
        // A pending chunk blocks the next one: a second read has to fail until decode has used up
        // the first.
        EXPECT_FALSE(decoder.read(&stream[at], 1));
        while (decoder.decode(audio)) audio.read(pcm);
    }
    Samples samples(pcm.getLength() / 2);
    pcm.read(reinterpret_cast<unsigned char*>(samples.data()), pcm.getLength());
    return samples;
}

TEST(AACDecoder, AgreesWithFaadBehindNoiseAndInAnyChunks) {
    const Clip clip = makeClip(2);
    const TemporaryDirectory folder;
    run({"faad", "-q", "-f", "2", "-o", folder / "pcm", clip.path()});
    const Bytes pcm = readFile(folder / "pcm");
    Samples expected(pcm.size() / 2);
    std::memcpy(expected.data(), pcm.data(), pcm.size());

    // The eleven bytes before the clip have to be skipped; with chunks of 7 the false header also
    // straddles the first two reads.
    Bytes stream = fromHex("00 fff14c80207ffc 112233");  // with a false header
    const Bytes frames = clip.bytes();
    stream.insert(stream.end(), frames.begin(), frames.end());
    for (const std::size_t chunk : {7, 100'000}) {
        AACDecoder decoder;
        Audio audio;
        const Samples ours = decode(decoder, stream, chunk, audio);
        EXPECT_EQ(audio.getSampleRate(), 48000u);
        constexpr std::size_t kFirstFrame = 2 * 1024;  // which faad leaves out
        ASSERT_EQ(ours.size(), kFirstFrame + expected.size());
        for (std::size_t i = 0; i < expected.size(); ++i) {
            // A difference of 1 allows for different rounding in the two decoders.
            ASSERT_NEAR(ours[kFirstFrame + i], expected[i], 1);
        }
    }
}

TEST(AACDecoder, DecodesRawBlocksAndMixesDown) {
    const Clip clip = makeClip(6);
    const Bytes stream = clip.bytes();
    Bytes blocks;
    for (const ProbedPacket& frame : probePackets(clip.path(), "a:0")) {
        const auto start = stream.begin() + *frame.position;
        // Cuts off the ADTS header, 7 bytes long without a checksum. The joined blocks then carry
        // neither sync words nor lengths, so the decoder depends on setStreamProperties.
        blocks.insert(blocks.end(), start + 7, start + frame.size);
    }
    AACDecoder decoder;
    Audio audio;
    decoder.setStreamProperties(AACDecoder::AAC_LC, 48000, 6);
    const Samples surround = decode(decoder, blocks, blocks.size(), audio);
    EXPECT_TRUE(surround == decodeAudio(clip.path()));

    // The same decoder goes back from raw blocks to ADTS, so the properties set above must no
    // longer apply.
    decoder.reset();
    decoder.useStreamHeaders();
    decoder.setDownmixing(AACDecoder::DOWNMIX_STEREO);
    const Samples stereo = decode(decoder, stream, 1000, audio);
    EXPECT_EQ(audio.getNumberOfChannels(), 2u);
    // Two channels in place of six leave a third of the samples; the peak check below keeps
    // silence of the right length from passing.
    ASSERT_EQ(stereo.size(), surround.size() / 3);
    EXPECT_GT(*std::max_element(stereo.begin(), stereo.end()), 500);
}

TEST(AACDecoder, TakesSettingsUntilTheFirstDecode) {
    const Bytes stream = makeClip(2).bytes();
    AACDecoder decoder;
    Audio audio;
    ASSERT_TRUE(decoder.initialize());
    ASSERT_TRUE(decoder.read(stream.data(), stream.size()));
    decoder.setDownmixing(AACDecoder::DOWNMIX_MONO);
    ASSERT_TRUE(decoder.decode(audio));
    EXPECT_EQ(audio.getNumberOfChannels(), 1u);
}

TEST(AACDecoder, SurvivesDamage) {
    const Bytes valid = makeClip(2).bytes();
    Mutator mutator(2);
    for (int round = 0; round < 300; ++round) {
        AACDecoder decoder;
        decoder.setHEDecodingEnabled(round % 2);
        // The channel counts run from 0 to 8, valid or not: round 45 gives 0 and round 50 gives 5.
        if (round % 5 == 0) decoder.setStreamProperties(AACDecoder::AAC_MAIN, 48000, round % 9);
        Audio audio;
        // The 1 + keeps the chunk above zero, with which the loop in decode would not advance.
        decode(decoder, mutator.mutate(valid), 1 + mutator.below(3000), audio);
    }
}

}  // namespace
}  // namespace quarnel::test
