#pragma once

#include <deque>
#include <mutex>

#include "plugins/support/Bytes.h"

namespace quarnel::plugins {

struct EncodedPicture {
    Bytes bytes;
    std::optional<std::uint64_t> timestamp;
};

/// Coded pictures that wait to be collected. Safe to share between threads.
class OutputQueue {
public:
    void push(EncodedPicture picture);
    /// Appends what is left of the oldest picture; false when there is none or `out` is full.
    bool takePicture(Buffer& out, std::optional<std::uint64_t>& timestamp);
    /// Fills `room` as far as there are bytes, and returns their number.
    std::size_t takeBytes(std::span<std::uint8_t> room);
    void clear();

private:
    ByteSpan restOfOldest() const { return ByteSpan(_pictures.front().bytes).subspan(_taken); }
    void dropOldest();

    std::mutex _mutex;
    std::deque<EncodedPicture> _pictures;
    std::size_t _taken = 0;  ///< Bytes of the oldest picture.
};

}  // namespace quarnel::plugins
