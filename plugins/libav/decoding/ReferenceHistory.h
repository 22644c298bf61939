#pragma once

#include <algorithm>

#include "plugins/libav/decoding/StreamSyntax.h"

namespace quarnel::plugins {

/// The coded pictures from which a decoder that has lost its references can make them again. Of
/// an overlong group it keeps the end.
class ReferenceHistory {
public:
    /// Forgets what neither `next` nor a later picture needs.
    void trimFor(const CodedPicture& next) {
        const auto needed = next.dependence.earliestForLater;
        while (!_pictures.empty() && needed > _pictures.front().offset) dropOldest();
    }

    void add(CodedPicture picture) {
        if (!picture.dependence.isReference) return;
        _bytes += weightOf(picture);
        _pictures.push_back(std::move(picture));
        while (_bytes > kMostBytes || _pictures.size() > kMostPictures) dropOldest();
    }

    /// False when there is no picture of that offset.
    bool replace(CodedPicture picture) {
        const auto old = std::ranges::find(_pictures, picture.offset, &CodedPicture::offset);
        if (old == _pictures.end()) return false;
        _bytes += weightOf(picture) - weightOf(*old);
        *old = std::move(picture);
        return true;
    }

    const std::deque<CodedPicture>& pictures() const { return _pictures; }

private:
    static constexpr std::size_t kMostBytes = 64 << 20;
    static constexpr std::size_t kMostPictures = 2048;

    static std::size_t weightOf(const CodedPicture& picture) {
        return picture.bytes.size() + picture.dependence.parameterSets->size();
    }

    void dropOldest() {
        _bytes -= weightOf(_pictures.front());
        _pictures.pop_front();
    }

    std::deque<CodedPicture> _pictures;
    std::size_t _bytes = 0;
};

}  // namespace quarnel::plugins
