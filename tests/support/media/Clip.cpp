/*
 * Makes media files for tests, by running ffmpeg or by storing given bytes, and rewrites transport
 * streams in memory. The three rewriting functions take a stream by value, patch PES headers in
 * place and return it. They rely on packets of 188 bytes from offset 0 and never change the
 * stream's size.
 */
#include "tests/support/media/Clip.h"

#include <sstream>

#include "tests/support/Process.h"

namespace quarnel::test {

Clip::Clip(const ClipRecipe& recipe) {
    std::ostringstream inputs;
    std::ostringstream outputs;
    if (!recipe.video.empty()) {
        inputs << " -f lavfi -i testsrc2=size=" << recipe.width << 'x' << recipe.height
               << ":rate=" << recipe.frameRate << ",trim=end_frame=" << recipe.frames;
        outputs << " -c:v " << recipe.video << " -pix_fmt yuv420p -g " << recipe.keyInterval
                << " -bf " << recipe.bFrames;
    }
    if (!recipe.audio.empty()) {
        // The cast matters: 30 frames at 25 per second last 1.2 s, where integer division would
        // cut the tone to 1 s.
        inputs << " -f lavfi -i sine=frequency=440:sample_rate=48000:duration="
               << static_cast<double>(recipe.frames) / recipe.frameRate;
        outputs << " -c:a " << recipe.audio;
    }
    // ffmpeg wants every input ahead of the output options, hence the two separate streams.
    Arguments command = words("ffmpeg -nostdin -v error" + inputs.str() + outputs.str() +
                              " -threads 1 " + recipe.options + " -f " + recipe.format);
    command.push_back(path());
    run(command);
}

Clip::Clip(std::span<const std::uint8_t> bytes) {
    writeFile(path(), bytes);
}

Bytes withoutDecodingTimes(Bytes stream) {
    for (std::size_t at = 0; at < stream.size(); at += 188) {
        std::uint8_t* const packet = &stream[at];
        if ((packet[1] & 0x5F) != 0x41 || packet[2] != 0) continue;  // begins no picture of PID 256
        // The PES header follows the 4-byte packet header or, when flag 0x20 announces an
        // adaptation field, that field and its length byte.
        std::uint8_t* const header = packet + (packet[3] & 0x20 ? 5 + packet[4] : 4);
        if (header[7] >> 6 != 3) continue;
        // The flags go from "both times" to "PTS only", and the PTS prefix from 3 to 2 to match.
        // The five DTS bytes become stuffing, so the header keeps its length and the payload its
        // place.
        header[7] &= 0xBF;
        header[9] = 0x20 | (header[9] & 0x0F);
        std::fill_n(header + 14, 5, 0xFF);
    }
    return stream;
}

Bytes withDamagedTime(Bytes stream, std::size_t offset, bool ofDecoding) {
    std::uint8_t* const packet = &stream[offset];
    std::uint8_t* const header = packet + (packet[3] & 0x20 ? 5 + packet[4] : 4);
    const bool hasBoth = header[7] >> 6 == 3;
    // Flips bit 28 of a 90 kHz time: 2^28 / 90000 is about 2983 s. A header without a DTS has its
    // PTS changed even if decoding was asked for.
    header[ofDecoding && hasBoth ? 15 : 10] ^= 0x40;
    return stream;
}

Bytes withWrappedLengths(Bytes stream) {
    std::uint8_t* header = nullptr;
    std::uint16_t length = 0;
    for (std::size_t at = 0; at < stream.size(); at += 188) {
        std::uint8_t* const packet = &stream[at];
        if ((packet[1] & 0x1F) != 1 || packet[2] != 0 || !(packet[3] & 0x10)) continue;
        const int skipped = packet[3] & 0x20 ? 5 + packet[4] : 4;
        if (packet[1] & 0x40) {
            header = packet + skipped;
            // The length excludes the six bytes up to and including its own field. As 16 bits this
            // is 65530, and a first payload of 184 bytes wraps it to 178. Each further packet of
            // the picture updates the same header.
            length = -6;
        }
        length += 188 - skipped;
        header[4] = length >> 8;
        header[5] = length & 0xFF;
    }
    return stream;
}

}  // namespace quarnel::test
