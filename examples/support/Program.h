#pragma once

#include <quarnel/codecs/mpeg2/systems/SystemUtilities.h>

#include <cstdint>
#include <optional>
#include <set>
#include <string>

/// The video that an `MPEG2TSVideoSource` plays, and the streams that go with it.
struct Program {
    explicit Program(const std::string& path);

    /// How the source counts the time of a picture near that offset. Nothing for those before the
    /// first.
    std::optional<std::int64_t> timeOf(std::uint64_t pts, std::uint64_t offset) const;
    /// Whether the source closes breaks in the times, as between joined recordings.
    bool isJoined() const;

    quarnel::codecs::mpeg2::SystemUtilities file;  ///< Goes by that video.
    std::uint64_t firstPTS = 0;
    std::set<unsigned short> pids;
    bool isOnly = true;  ///< What the file holds beside these belongs to it too.
};
