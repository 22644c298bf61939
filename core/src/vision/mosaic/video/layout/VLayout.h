/*
 * Stores the result of laying out a mosaic: timestamps and homographies of its frames, its size,
 * and its place on the ground if known. VLayoutSet owns several such layouts and serves them
 * through the ILayoutSet interface. Callers fill a layout first and then add it, since the set
 * gives only const access afterwards.
 */
#pragma once

#include <vector>

#include "core/src/vision/mosaic/video/interfaces/Data.h"
#include "core/src/vision/mosaic/video/support/Homographies.h"

namespace Tarrow {

/// Key frames, each with the homography that takes its pixels into the plane of a mosaic.
class VLayout final : public ILayout {
public:
    int getFrameCount() const override { return static_cast<int>(_timestamps.size()); }
    void getTimeRange(Ticks& first, Ticks& last) const override;
    void getSize(int& width, int& height) const override;
    bool isGeoregistered() const override { return _georegistered; }
    GeoBounds getGeoBounds() const override { return _geoExtent; }

    void SetActiveArea(const AreaRect& area) { _activeArea = area; }
    AreaRect GetActiveArea() const { return _activeArea; }
    void SetMosaicSize(int width, int height);

    void AddFrame(Ticks timestamp, const Homography& frameToMosaic);
    const std::vector<Ticks>& GetTimestamps() const { return _timestamps; }
    const Homographies& GetHomographies() const { return _homographies; }

    /// Of the bounding box of all frames. Makes the layout georegistered.
    void SetGeoExtent(const GeoBounds& extent);
    /// In metres.
    void SetGroundSize(double eastWest, double northSouth) { _groundSize = {eastWest, northSouth}; }
    void GetGroundSize(double& eastWest, double& northSouth) const;

private:
    AreaRect _activeArea;
    // Runs parallel to `_homographies`: AddFrame appends to both, so an index means the same frame
    // in each.
    std::vector<Ticks> _timestamps;
    Homographies _homographies;
    int _mosaicWidth = 0;
    int _mosaicHeight = 0;
    bool _georegistered = false;
    GeoBounds _geoExtent;
    // East-west first, then north-south.
    std::array<double, 2> _groundSize = {};
};

class VLayoutSet final : public ILayoutSet {
public:
    int getCount() const override { return static_cast<int>(_layouts.size()); }
    const ILayout* getLayout(int N) const override;
    ILayoutSet* clone() const override;
    // The set must have been created with new, and must not be used after this call.
    void release() override { delete this; }

    // Takes a copy or a moved layout, so later changes to the caller's own do not show here.
    void add(VLayout layout) { _layouts.push_back(std::move(layout)); }

private:
    std::vector<VLayout> _layouts;
};

}  // namespace Tarrow
