#pragma once

#include <span>

#include "quarnel/gis/FourCorners.h"

namespace quarnel::gis {

/// A position of a footprint: where it is in the image, and where `CameraMetadata` keeps it.
struct ImagePoint {
    FourCorners::PositionEnum position;
    double right;  ///< -1 at the left edge, 1 at the right.
    double down;   ///< -1 at the top edge, 1 at the bottom.
    bool (CameraMetadata::*get)(GeoCoordinate&) const;
    void (CameraMetadata::*set)(const GeoCoordinate&);
};

inline constexpr ImagePoint kImagePoints[] = {
    {FourCorners::CENTER, 0, 0, &CameraMetadata::getImageCenter, &CameraMetadata::setImageCenter},
    {FourCorners::UPPER_LEFT, -1, -1, &CameraMetadata::getImageUpperLeft,
     &CameraMetadata::setImageUpperLeft},
    {FourCorners::UPPER_RIGHT, 1, -1, &CameraMetadata::getImageUpperRight,
     &CameraMetadata::setImageUpperRight},
    {FourCorners::LOWER_RIGHT, 1, 1, &CameraMetadata::getImageLowerRight,
     &CameraMetadata::setImageLowerRight},
    {FourCorners::LOWER_LEFT, -1, 1, &CameraMetadata::getImageLowerLeft,
     &CameraMetadata::setImageLowerLeft},
};
inline constexpr std::span<const ImagePoint> kImageCorners(kImagePoints + 1, 4);

}  // namespace quarnel::gis
