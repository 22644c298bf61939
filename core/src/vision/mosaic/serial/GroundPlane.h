#pragma once

#include <optional>
#include <vector>

#include "libs/numerics/tnl_matrix.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/image/Homography.h"

namespace quarnel::vision::serial {

/// What the frames' metadata says about the mosaic's place on the Earth. The plane's axes are
/// metres east and south of an origin near the frames.
class GroundPlane {
public:
    /// Goes on to the next frame, whether or not it has metadata.
    void advance(const Homography& toPrevious);

    /// The frame's `metadata` has all four image corners.
    void add(const Size& frameSize, const gis::CameraMetadata& metadata);
    std::size_t frameCount() const { return _frameCount; }

    /// The middle of the latest frames, in the newest. There must be one.
    Point<double> middleOfFrames() const;

    /// The bounding box and the canvas's corners stay.
    void forgetFrames();

    /// Whether all the latest frames lie too far from the origin for the plane to fit the Earth.
    bool hasLeftOrigin() const;

    /// Fits the map from the newest frame to the plane by the corners of the latest, and moves the
    /// origin to these unless it is to stay. Nothing if they determine none.
    std::optional<Homography> remap(bool keepOrigin);

    /// `placement` maps the plane of the last `remap` to the canvas.
    void saveCanvasFourCorners(const Rectangle& canvas, const Homography& placement);
    void forgetCanvas() { _canvasCorners = {}; }

    const gis::CameraMetadata& boundingBox() const { return _boundingBox; }
    const gis::CameraMetadata& canvasCorners() const { return _canvasCorners; }

private:
    void keepLatestFrames();
    std::vector<tnl_vector_3> withoutStrays(const std::vector<tnl_vector_3>& corners) const;
    gis::GeoCoordinate getLocalCartesianOrigin() const;
    std::vector<tnl_vector_3> convertCornersToLocalCartesian(
        const gis::GeoCoordinate& origin) const;
    void growBoundingBox(const gis::GeoCoordinate& corner);

    std::size_t _frameCount = 0;              ///< Also of those whose corners are gone.
    std::vector<tnl_vector_3> _corners;       ///< Of the latest frames in the newest, homogeneous.
    std::vector<tnl_vector_3> _earthCorners;  ///< The same ones, Earth-centred.
    gis::GeoCoordinate _origin;
    gis::CameraMetadata _boundingBox;
    gis::CameraMetadata _canvasCorners;
};

}  // namespace quarnel::vision::serial
