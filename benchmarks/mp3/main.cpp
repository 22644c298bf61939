// Fifty minutes of 192 kbit/s stereo layer III to 16-bit samples, against ffmpeg on one thread.

#include "benchmarks/support/Bench.h"
#include "quarnel/base/Audio.h"
#include "quarnel/codecs/mpeg2/audio/AudioDecoder.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

using namespace quarnel;

namespace {

constexpr int kSeconds = 600;
constexpr int kRepeats = 5;

// The file is fed in pieces of 4096 bytes, cut without regard to frames, and the decoder is
// drained after each. All samples go into the same Audio.
void decode(const std::string& path) {
    const test::Bytes stream = test::readFile(path);
    codecs::mpeg2::AudioDecoder decoder;
    decoder.initialize();
    Audio audio;
    for (std::size_t at = 0; at < stream.size(); at += 4096) {
        decoder.read(&stream[at], std::min<std::size_t>(4096, stream.size() - at));
        while (decoder.decode(audio)) bench::keep(audio);
    }
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    const std::string path = folder / "noise.mp3";
    // The two channels get noise from different seeds, so they are not copies of each other. The
    // Xing header and the ID3 tag are left out so that the output is nothing but frames and can be
    // repeated end to end.
    const std::string noise = test::run(
        test::words("ffmpeg -v error -filter_complex "
                    "anoisesrc=c=pink:s=1[l];anoisesrc=c=pink:s=2[r];[l][r]amerge "
                    "-b:a 192k -compression_level 9 -write_xing 0 -id3v2_version 0 -f mp3 -t " +
                    std::to_string(kSeconds) + " -"));
    std::string stream;
    for (int i = 0; i < kRepeats; ++i) stream += noise;
    test::writeText(path, stream);

    const auto peer = test::words("ffmpeg -v error -threads 1 -i " + path + " -f null -");
    const auto timing = bench::compare([&] { decode(path); }, [&] { test::run(peer); });
    // The stream lasts 3000 s, so decoding it in 6 s is 500 times real time.
    bench::report("mp3", timing.ratio(), "%.0f times real time, ffmpeg %.0f",
                  kRepeats * kSeconds / timing.ours, kRepeats * kSeconds / timing.peer);
}
