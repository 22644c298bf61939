#pragma once

#include <vector>

#include "core/src/vision/mosaic/video/interfaces/Data.h"
#include "core/src/vision/mosaic/video/support/Homographies.h"

namespace Tarrow {

/// Key frames, each with the homography that takes its pixels into the plane of a mosaic.
class VLayout final : public ILayout {
public:
    int getFrameCount() const override { return static_cast<int>(m_timestamps.size()); }
    void getTimeRange(Ticks& first, Ticks& last) const override;
    void getSize(int& width, int& height) const override;
    bool isGeoregistered() const override { return m_georegistered; }
    GeoBounds getGeoBounds() const override { return m_geoExtent; }

    void SetActiveArea(const AreaRect& area) { m_activeArea = area; }
    AreaRect GetActiveArea() const { return m_activeArea; }
    void SetMosaicSize(int width, int height);

    void AddFrame(Ticks timestamp, const Homography& frameToMosaic);
    const std::vector<Ticks>& GetTimestamps() const { return m_timestamps; }
    const Homographies& GetHomographies() const { return m_homographies; }

    /// Of the bounding box of all frames. Makes the layout georegistered.
    void SetGeoExtent(const GeoBounds& extent);
    /// In metres.
    void SetGroundSize(double eastWest, double northSouth) {
        m_groundSize = {eastWest, northSouth};
    }
    void GetGroundSize(double& eastWest, double& northSouth) const;

private:
    AreaRect m_activeArea;
    std::vector<Ticks> m_timestamps;
    Homographies m_homographies;
    int m_mosaicWidth = 0;
    int m_mosaicHeight = 0;
    bool m_georegistered = false;
    GeoBounds m_geoExtent;
    std::array<double, 2> m_groundSize = {};
};

class VLayoutSet final : public ILayoutSet {
public:
    int getCount() const override { return static_cast<int>(m_layouts.size()); }
    const ILayout* getLayout(int N) const override;
    ILayoutSet* clone() const override;
    void release() override { delete this; }

    void add(VLayout layout) { m_layouts.push_back(std::move(layout)); }

private:
    std::vector<VLayout> m_layouts;
};

}  // namespace Tarrow
