#pragma once

#include <cstdint>
#include <span>

#include "tests/support/Files.h"

namespace quarnel::test {

/// Damages valid input, the same way on every run, for testing readers of outside bytes:
///
///     Mutator mutator(7);
///     for (int round = 0; round < 500; ++round) parse(mutator.mutate(valid));
class Mutator {
public:
    explicit Mutator(std::uint64_t seed) : _state(seed) {}

    /// A copy with one to four faults: flipped bits, extreme lengths, noise, and runs that are
    /// dropped, repeated or cut off. Half of them fall near the start, where headers are.
    Bytes mutate(std::span<const std::uint8_t> valid);

    /// The next seeded number in [0, bound); also handy for chunk sizes.
    std::size_t below(std::size_t bound);

private:
    void damage(Bytes& bytes);

    std::uint64_t _state;
};

}  // namespace quarnel::test
