// A 2 GB transport stream to PES packets, against `ffmpeg -c copy -f null`.

#include <sys/resource.h>

#include <deque>
#include <fstream>

#include "benchmarks/support/Bench.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"
#include "tests/support/Process.h"
#include "tests/support/media/Clip.h"

using namespace quarnel;
using namespace quarnel::codecs::mpeg2;

namespace {

constexpr int kMegabytes = 2'000;

void makeStream(const std::string& path) {
    const test::Clip clip({.audio = "mp2",
                           .width = 1280,
                           .height = 720,
                           .frames = 50,
                           .options = "-preset ultrafast -b:v 8M"});
    // The short clip is repeated without end and copied without encoding it again; only the size
    // limit of about 2,000,000,000 bytes stops ffmpeg. The LL suffix keeps the product in 64 bits,
    // as an int would overflow from 2,148 megabytes on.
    test::run({"ffmpeg", "-nostdin", "-v", "error", "-stream_loop", "-1", "-i", clip.path(), "-c",
               "copy", "-fs", std::to_string(kMegabytes * 1'000'000LL), path});
}

/// Returns the number of payload bytes.
std::uint64_t demultiplex(const std::string& path) {
    TransportStreamDecoder decoder;
    decoder.initialize();
    // The decoder is given pointers to the packets, and these point to their buffers. A deque
    // leaves its elements where they are as it grows, which a vector would not.
    std::deque<Buffer> payloads;
    std::deque<PESPacket> pool;

    std::uint64_t total = 0;
    std::ifstream file(path, std::ios::binary);
    std::vector<unsigned char> chunk(65536);
    // The last chunk may be short and set the stream's fail state, but its bytes are still
    // decoded; the next read then gives 0.
    while (file.read(reinterpret_cast<char*>(chunk.data()), chunk.size()).gcount() > 0) {
        decoder.read(chunk.data(), file.gcount());
        PESPacket* packet = nullptr;
        unsigned short pid = 0;
        // Drains the decoder before the next chunk is read. A call that yields no packet is
        // answered with a new one from the pool. A finished packet is handed back once its length
        // has been counted, so the payload must not be used after that.
        while (decoder.decode(packet, pid) != DecodeStatusEnum::NEED_MORE_DATA) {
            if (packet) {
                total += packet->getPayload()->getLength();
                decoder.markUnused(packet);
            } else {
                decoder.add(&pool.emplace_back(&payloads.emplace_back(4096)));
            }
        }
    }
    return total;
}

double peakMegabytes() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    // Linux gives the peak in kilobytes. It covers the life of this process and never falls, and
    // it leaves out child processes such as ffmpeg.
    return usage.ru_maxrss / 1024.0;
}

}  // namespace

int main() {
    const test::TemporaryDirectory folder;
    const std::string path = folder / "long.ts";
    makeStream(path);

    // Taken after the stream is made, so that the growth reported at the end does not include that
    // work.
    const double memoryBefore = peakMegabytes();
    std::uint64_t payload = 0;
    const bench::Timing timing =
        bench::compare([&] { payload = demultiplex(path); },
                       [&] {
                           test::run({"ffmpeg", "-nostdin", "-v", "error", "-i", path, "-c", "copy",
                                      "-f", "null", "-"});
                       });
    bench::report("demux", timing.ratio(),
                  "%.0f MB of payload; ours %.2f s, ffmpeg %.2f s; peak memory grew by %.1f MB",
                  payload / 1e6, timing.ours, timing.peer, peakMegabytes() - memoryBefore);
}
