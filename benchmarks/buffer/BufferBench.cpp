// Transport packets through a Buffer of 64 KiB blocks, against the same copies by memcpy.

#include <cstring>
#include <vector>

#include "benchmarks/support/Bench.h"
#include "quarnel/base/Buffer.h"

using namespace quarnel;

int main() {
    constexpr unsigned int kBlockLength = 64 * 1024;
    constexpr int kRounds = 10'000;
    // Hidden from the compiler, so that the peer too calls the C library's memcpy.
    const volatile unsigned int hiddenLength = 188;
    const unsigned int length = hiddenLength;
    // Whole packets only: 65,536 / 188 gives 348, which fill 65,424 bytes and leave the last 112
    // unused.
    const unsigned int pieces = kBlockLength / length;

    std::vector<unsigned char> packet(length, 0x47);
    std::vector<unsigned char> flat(kBlockLength);
    Buffer buffer(kBlockLength);

    const auto throughBuffer = [&] {
        for (int round = 0; round < kRounds; ++round) {
            for (unsigned int i = 0; i < pieces; ++i) buffer.write(packet.data(), length);
            for (unsigned int i = 0; i < pieces; ++i) buffer.read(packet.data(), length);
            // A round reads back as many bytes as it wrote, so nothing unread is left here and the
            // next round does not add to this one.
            buffer.clearReadBytes();
        }
    };
    const auto throughMemory = [&] {
        for (int round = 0; round < kRounds; ++round) {
            for (unsigned int i = 0; i < pieces; ++i) {
                std::memcpy(&flat[i * length], packet.data(), length);
            }
            for (unsigned int i = 0; i < pieces; ++i) {
                std::memcpy(packet.data(), &flat[i * length], length);
            }
            // Nothing else looks at the copied bytes, so without this the compiler could drop the
            // copies.
            bench::keep(packet);
        }
    };

    const bench::Timing timing = bench::compare(throughBuffer, throughMemory, 15);
    // A byte counts once although it is copied in and out: 10,000 rounds of 65,424 bytes are 0.654
    // GB.
    const double gigabytes = 1e-9 * kRounds * pieces * length;
    bench::report("buffer", timing.ratio(), "%.1f GB/s in and out, memcpy %.1f GB/s",
                  gigabytes / timing.ours, gigabytes / timing.peer);
}
