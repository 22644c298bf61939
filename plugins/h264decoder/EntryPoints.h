#pragma once

#include <optional>

#include "libs/avc/GradualRefresh.h"

namespace quarnel::plugins {

/// Follows the pictures at which decoding can begin: IDR pictures, and the recovery points of H.264
/// clause D.2.8. They are known by their offsets in the stream.
class EntryPoints {
public:
    struct Picture {
        std::uint64_t offset;
        std::int64_t displayRank;
        /// For a recovery point, the frames that pass until the pictures are right.
        std::optional<std::uint32_t> recoveryFrames;
    };

    /// Takes each picture in decoding order, and gives the latest entry point from which it comes
    /// out right; nothing when that lies before the stream.
    std::optional<std::uint64_t> next(const Picture& picture, const avc::SlicedPicture& slice,
                                      const avc::OrderRules& rules);

    /// The latest that serves the last picture and all that follow it.
    std::optional<std::uint64_t> settled() const { return _settled; }

private:
    struct Recovery {
        std::uint64_t offset;
        avc::GradualRefresh refresh;
        std::optional<std::int64_t> rightFromRank = {};
    };

    std::optional<std::uint64_t> _settled;
    std::optional<Recovery> _recovery;
};

}  // namespace quarnel::plugins
