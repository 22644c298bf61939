#pragma once

#include "core/src/image/Planes.h"
#include "core/src/image/kernels/KernelStatus.h"
#include "libs/imagecore/warp/Warp.h"
#include "quarnel/image/Homography.h"

/// Translates the SDK's geometry for the warps and for the planes of an image.
namespace quarnel::geometry {

/// The samples of a plane that belong to a region of pixels. Odd values are rounded down.
inline Rectangle inPlane(const Rectangle& region, const Image& image, unsigned int plane) {
    const planes::Subsampling shift = planes::subsampling(image.getColorSpace(), plane);
    const Size size = region.getSize();
    return Rectangle(region.getX() >> shift.x, region.getY() >> shift.y,
                     Size(size.getWidth() >> shift.x, size.getHeight() >> shift.y));
}

/// Whether `region` has pixels, all of them inside the image.
inline bool isWindowOf(const Image& image, const Rectangle& region) {
    return planes::contains(image, region) && !planes::isEmpty(region.getSize());
}

/// For a region that lies inside an image.
inline tic_rectangle<int> toBox(const Rectangle& region) {
    return tic_rectangle<int>::from_size(region.getX(), region.getY(), region.getWidth(),
                                         region.getHeight());
}

/// Borrows the samples of a plane.
inline tic_image_base pixelsOf(const Image& image, unsigned int plane = 0) {
    return tic_image_base::borrow(image.getBaseAddress(plane), planes::width(image, plane),
                                  planes::height(image, plane), image.getStride(plane),
                                  image.getBytesPerPixel());
}

inline imagecore::Projection toProjection(const vision::Homography& h) {
    return {h(0, 0), h(0, 1), h(0, 2), h(1, 0), h(1, 1), h(1, 2), h(2, 0), h(2, 1), h(2, 2)};
}

inline imagecore::Projection toAffineProjection(const vision::Homography& h) {
    return {h(0, 0), h(0, 1), h(0, 2), h(1, 0), h(1, 1), h(1, 2), 0, 0, 1};
}

inline imagecore::WarpOptions toOptions(imagecore::Interpolation interpolation, bool smoothEdge,
                                        imagecore::Edge plainEdge = imagecore::Edge::Centres) {
    return {interpolation, smoothEdge ? imagecore::Edge::Smooth : plainEdge};
}

inline KernelStatus toStatus(imagecore::WarpResult result) {
    return result == imagecore::WarpResult::Done ? KernelStatus::Ok : KernelStatus::Unsupported;
}

}  // namespace quarnel::geometry
