#pragma once

#include <optional>
#include <vector>

#include "libs/numerics/tnl_matrix.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/image/Homography.h"

namespace quarnel::vision::serial {

/// What the frames' metadata says about the mosaic's place on the Earth. The plane's axes are
/// metres east and south of the mean of all their corners.
class GroundPlane {
public:
    /// `metadata` has all four image corners.
    void add(const Size& frameSize, const Homography& frameToReference,
             const gis::CameraMetadata& metadata);
    std::size_t frameCount() const { return _corners.size() / 4; }

    /// The bounding box and the canvas's corners stay.
    void forgetFrames();

    /// Moves the origin to the frames, and fits the map from the reference to the plane. Nothing if
    /// their corners determine none.
    std::optional<Homography> remap();

    /// `placement` maps the plane of the last `remap` to the canvas.
    void saveCanvasFourCorners(const Rectangle& canvas, const Homography& placement);
    void forgetCanvas() { _canvasCorners = {}; }

    const gis::CameraMetadata& boundingBox() const { return _boundingBox; }
    const gis::CameraMetadata& canvasCorners() const { return _canvasCorners; }

private:
    gis::GeoCoordinate getLocalCartesianOrigin() const;
    std::vector<tnl_vector_3> convertCornersToLocalCartesian(
        const gis::GeoCoordinate& origin) const;
    void growBoundingBox(const gis::GeoCoordinate& corner);

    std::vector<tnl_vector_3> _corners;       ///< In the reference, homogeneous.
    std::vector<tnl_vector_3> _earthCorners;  ///< The same ones, Earth-centred.
    gis::GeoCoordinate _origin;
    gis::CameraMetadata _boundingBox;
    gis::CameraMetadata _canvasCorners;
};

}  // namespace quarnel::vision::serial
