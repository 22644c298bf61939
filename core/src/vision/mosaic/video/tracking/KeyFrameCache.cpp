#include "core/src/vision/mosaic/video/tracking/KeyFrameCache.h"

#include <algorithm>

#include "core/src/vision/mosaic/video/support/ServerSideImage.h"

namespace Tarrow {

std::optional<PreparedFrame> KeyFrameCache::get(Ticks timestamp) {
    if (!m_entries.contains(timestamp)) {
        if (isFull()) {
            m_entries.erase(std::ranges::min_element(
                m_entries, {}, [](const auto& entry) { return entry.second.lastUse; }));
        }
        m_entries[timestamp].frame = read(timestamp);
    }
    Entry& entry = m_entries[timestamp];
    entry.lastUse = ++m_uses;
    return entry.frame;
}

bool KeyFrameCache::isFull() const {
    constexpr double kBudget = 128 << 20;
    constexpr double kBytesPerFeature = 200;
    const auto [width, height] = m_matching.FrameSize();
    const double pyramid = 4.0 / 3 * width * height / (m_matching.Scale() * m_matching.Scale());
    const double features = kBytesPerFeature * std::min<double>(m_matching.featureCount, pyramid);
    return m_entries.size() * (pyramid + features) >= kBudget;
}

std::optional<PreparedFrame> KeyFrameCache::read(Ticks timestamp) {
    IImageWrapper* image = nullptr;
    Ticks found = 0;
    if (!m_source.getImageAtTimestamp(timestamp, image, found) || found != timestamp) return {};
    if (!m_started) m_started = m_matching.Start(sizeOf(*image));
    m_maskTooSmall |= !m_started;
    if (!m_started || sizeOf(*image) != m_matching.FrameSize()) return {};

    PreparedFrame frame;
    m_matching.PrepareFrame(timestamp, *image, frame);
    return frame;
}

}  // namespace Tarrow
