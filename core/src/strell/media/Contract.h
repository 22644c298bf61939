#pragma once

#include <algorithm>
#include <climits>
#include <optional>

#include "quarnel/strell/media/MediaDestination.h"
#include "quarnel/strell/protocol/MediaSource.h"

// The answers that sources and destinations give before they touch their medium.
namespace quarnel::strell {

/// For a source that no server steers. Nothing when there are bytes to be read.
inline std::optional<MediaSource::StatusEnum> screenLocalAcquisition(bool serverControlled,
                                                                     bool open,
                                                                     const unsigned char* buffer,
                                                                     unsigned int length) {
    if (serverControlled) return MediaSource::UNSUPPORTED;
    if (!open) return MediaSource::NOT_OPEN;
    if (length == 0) return MediaSource::SUCCESS;
    if (!buffer) return MediaSource::FAILURE;
    return std::nullopt;
}

/// Nothing when there are bytes to be written.
inline std::optional<MediaDestination::StatusEnum> screenWrite(bool open, const unsigned char* data,
                                                               unsigned int length) {
    if (!open) return MediaDestination::NOT_OPEN;
    if (!data) return MediaDestination::FAILURE;
    if (length == 0) return MediaDestination::SUCCESS;
    return std::nullopt;
}

/// As much of `length` as an interface that counts in `int` takes.
inline int clampToInt(unsigned long long length) {
    return static_cast<int>(std::min<unsigned long long>(length, INT_MAX));
}

}  // namespace quarnel::strell
