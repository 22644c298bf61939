/*
 * Travels through the picture queue without a frame until its own arrives or a neighbour's is
 * lent.
 */
#pragma once

#include "plugins/libav/decoding/StreamSyntax.h"

namespace quarnel::plugins {

struct DecodedPicture {
    std::shared_ptr<const AVFrame> frame;
    std::shared_ptr<const PictureInfo> info;
    std::optional<std::uint64_t> timestamp;
    bool hasErrors = false;
};

}  // namespace quarnel::plugins
