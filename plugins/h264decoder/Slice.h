#pragma once

#include "quarnel/codecs/h264/SliceHeader.h"

namespace quarnel::plugins {

/// A slice header with what its NAL unit header adds.
struct Slice : codecs::h264::SliceHeader {
    bool isIDR = false;
    bool isReference = false;
};

}  // namespace quarnel::plugins
