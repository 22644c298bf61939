/*
 * Looks frames up by timestamp and reads them from the source on a miss. Before a new one is read,
 * the entry with the lowest use count makes room if the estimated memory is spent.
 */
#include "core/src/vision/mosaic/video/tracking/KeyFrameCache.h"

#include <algorithm>

#include "core/src/vision/mosaic/video/support/ServerSideImage.h"

namespace Tarrow {

std::optional<PreparedFrame> KeyFrameCache::get(Ticks timestamp) {
    if (!_entries.contains(timestamp)) {
        // No entries count as no bytes, so a full cache has at least one to erase.
        if (isFull()) {
            _entries.erase(std::ranges::min_element(
                _entries, {}, [](const auto& entry) { return entry.second.lastUse; }));
        }
        // A failed read is kept as well, as an empty frame, and isn't tried again while its entry
        // lasts.
        _entries[timestamp].frame = read(timestamp);
    }
    Entry& entry = _entries[timestamp];
    entry.lastUse = ++_uses;
    return entry.frame;
}

bool KeyFrameCache::isFull() const {
    constexpr double kBudget = 128 << 20;
    constexpr double kBytesPerFeature = 200;
    const auto [width, height] = _matching.FrameSize();
    const double area = double(width) * height / (_matching.Scale() * _matching.Scale());
    const double detail = 4 * area, pyramid = 4.0 / 3 * area;
    const double features = kBytesPerFeature * std::min<double>(_matching.featureCount, pyramid);
    return _entries.size() * (detail + pyramid + features) >= kBudget;
}

std::optional<PreparedFrame> KeyFrameCache::read(Ticks timestamp) {
    IImageWrapper* image = nullptr;
    Ticks found = 0;
    // The source may hand out a neighbouring frame; only an exact hit counts.
    if (!_source.getImageAtTimestamp(timestamp, image, found) || found != timestamp) return {};
    if (!_started) _started = _matching.Start(sizeOf(*image));
    _maskTooSmall |= !_started;
    if (!_started || sizeOf(*image) != _matching.FrameSize()) return {};
    return _matching.PrepareFrame(timestamp, _matching.TakeGrey(*image));
}

}  // namespace Tarrow
