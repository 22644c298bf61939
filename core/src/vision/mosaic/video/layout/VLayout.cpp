#include "core/src/vision/mosaic/video/layout/VLayout.h"

#include <algorithm>

#include "core/src/vision/mosaic/video/support/NewOrNull.h"
#include "libs/checks/Check.h"

namespace Tarrow {

void VLayout::getTimeRange(Ticks& first, Ticks& last) const {
    if (m_timestamps.empty()) return;
    first = std::ranges::min(m_timestamps, isEarlier);
    last = std::ranges::max(m_timestamps, isEarlier);
}

void VLayout::getSize(int& width, int& height) const {
    width = m_mosaicWidth;
    height = m_mosaicHeight;
}

void VLayout::SetMosaicSize(int width, int height) {
    m_mosaicWidth = width;
    m_mosaicHeight = height;
}

void VLayout::AddFrame(Ticks timestamp, const Homography& frameToMosaic) {
    m_timestamps.push_back(timestamp);
    m_homographies.push_back(frameToMosaic);
}

void VLayout::SetGeoExtent(const GeoBounds& extent) {
    m_geoExtent = extent;
    m_georegistered = true;
}

void VLayout::GetGroundSize(double& eastWest, double& northSouth) const {
    eastWest = m_groundSize[0];
    northSouth = m_groundSize[1];
}

const ILayout* VLayoutSet::getLayout(int N) const {
    if (!QUARNEL_CHECK_AS(N >= 0 && N < getCount(), "N < (int)m_layouts.size()")) return nullptr;
    return &m_layouts[N];
}

ILayoutSet* VLayoutSet::clone() const {
    return newOrNull<VLayoutSet>(*this);
}

}  // namespace Tarrow
