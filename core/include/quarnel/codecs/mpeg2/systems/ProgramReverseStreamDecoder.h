#pragma once

#include <optional>

#include "quarnel/codecs/mpeg2/systems/ProgramDemultiplexer.h"

namespace quarnel::codecs::mpeg2 {

/// Cuts a program stream into its PES packets from the last to the first: each chunk ends where
/// the one before it began. `read` is refused while the last chunk has packets left to `decode`.
///
/// Bytes in a payload that look like a whole packet are taken for one.
class QUARNEL_API ProgramReverseStreamDecoder : public ProgramDemultiplexer {
public:
    void reset() override;

private:
    bool wantsInput() const override { return !_candidate; }
    bool take(std::span<const std::uint8_t> chunk) override;
    bool next(std::uint64_t& offset) override;
    void findCandidateBefore(std::size_t end);

    /// The position in the input of the last start code that has not been tried.
    std::optional<std::size_t> _candidate;
};

}  // namespace quarnel::codecs::mpeg2
