/*
 * Damages copies of valid input with faults drawn from a seeded generator. Every choice goes
 * through `below`, which moves the one shared state on, so the number and order of its calls
 * decide all later results.
 */
#include "tests/support/Mutator.h"

#include <algorithm>
#include <iterator>

namespace quarnel::test {
namespace {

// `Count` is no fault but the number of them, for drawing one.
enum class Fault { FlipBit, SetByte, ExtremeField, Noise, Drop, Repeat, Truncate, Count };

constexpr std::size_t kHeaderSize = 128;
constexpr std::size_t kLongestRun = 32;
constexpr std::uint8_t kExtremes[] = {0x00, 0x7F, 0x80, 0xFF};

}  // namespace

std::size_t Mutator::below(std::size_t bound) {
    // A 64-bit linear congruence (Knuth's MMIX constants), whose upper half is the good one.
    _state = _state * 6364136223846793005ULL + 1442695040888963407ULL;
    // `bound` must not be 0.
    return (_state >> 32) % bound;
}

Bytes Mutator::mutate(std::span<const std::uint8_t> valid) {
    Bytes bytes(valid.begin(), valid.end());
    // Drops and cuts can empty the copy, and `damage` needs at least one byte to pick a place.
    for (std::size_t faults = 1 + below(4); faults > 0 && !bytes.empty(); --faults) damage(bytes);
    bytes.shrink_to_fit();  // lets the address sanitizer see a read past the end
    return bytes;
}

void Mutator::damage(Bytes& bytes) {
    const std::size_t at = below(below(2) ? bytes.size() : std::min(bytes.size(), kHeaderSize));
    const auto first = bytes.begin() + at;
    const auto runOf = [&](std::size_t length) {
        // Runs stop at the end of the data: 8 bytes from place 298 of 300 become 2.
        return first + std::min(length, bytes.size() - at);
    };
    const auto anyByte = [this] { return static_cast<std::uint8_t>(below(256)); };
    const auto last = runOf(1 + below(kLongestRun));

    switch (static_cast<Fault>(below(static_cast<std::size_t>(Fault::Count)))) {
        case Fault::FlipBit: *first ^= 1U << below(8); break;
        case Fault::SetByte: *first = anyByte(); break;
        case Fault::ExtremeField: {
            // The field is 1, 2, 4 or 8 bytes long.
            const auto end = runOf(std::size_t{1} << below(4));
            std::fill(first, end, kExtremes[below(std::size(kExtremes))]);
            break;
        }
        case Fault::Noise: std::generate(first, last, anyByte); break;
        case Fault::Drop: bytes.erase(first, last); break;
        case Fault::Repeat: {
            // The run is copied first, because a vector can't insert a range of its own elements.
            const Bytes run(first, last);
            bytes.insert(first, run.begin(), run.end());
            break;
        }
        // This is Truncate. The new length is below the old one, so at least one byte goes.
        default: bytes.resize(below(bytes.size())); break;
    }
}

}  // namespace quarnel::test
