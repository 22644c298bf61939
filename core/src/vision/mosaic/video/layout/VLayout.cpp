/*
 * Fills and reads the layouts that VLayout.h declares, and hands them out through a set that
 * checks the index. A layout grows frame by frame, while its sizes and extent are set separately
 * and not derived from the frames.
 */
#include "core/src/vision/mosaic/video/layout/VLayout.h"

#include <algorithm>

#include "core/src/vision/mosaic/video/support/NewOrNull.h"
#include "libs/checks/Check.h"

namespace Tarrow {

void VLayout::getTimeRange(Ticks& first, Ticks& last) const {
    // Without frames, both arguments keep what the caller put there.
    if (_timestamps.empty()) return;
    // Searches all timestamps, so frames may be added in any order.
    first = std::ranges::min(_timestamps, isEarlier);
    last = std::ranges::max(_timestamps, isEarlier);
}

void VLayout::getSize(int& width, int& height) const {
    width = _mosaicWidth;
    height = _mosaicHeight;
}

void VLayout::SetMosaicSize(int width, int height) {
    _mosaicWidth = width;
    _mosaicHeight = height;
}

void VLayout::AddFrame(Ticks timestamp, const Homography& frameToMosaic) {
    _timestamps.push_back(timestamp);
    _homographies.push_back(frameToMosaic);
}

void VLayout::SetGeoExtent(const GeoBounds& extent) {
    _geoExtent = extent;
    _georegistered = true;
}

void VLayout::GetGroundSize(double& eastWest, double& northSouth) const {
    eastWest = _groundSize[0];
    northSouth = _groundSize[1];
}

const ILayout* VLayoutSet::getLayout(int N) const {
    if (!QUARNEL_CHECK_AS(N >= 0 && N < getCount(), "N < (int)m_layouts.size()")) return nullptr;
    // Points into the set's vector: a later add() or release() can leave it dangling.
    return &_layouts[N];
}

ILayoutSet* VLayoutSet::clone() const {
    return newOrNull<VLayoutSet>(*this);
}

}  // namespace Tarrow
