#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/src/base/files/File.h"
#include "core/src/vision/mosaic/still/input/ImageMetadata.h"
#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision::sim {

/// The images of a job that could be read, in the order given. Their sizes are known.
///
/// The stages see them in one frame, which has the commonest size. It holds each image about its
/// centre, and scaled so that all would show ground at one distance in one size. So they differ in
/// what they cover, and otherwise are of one camera.
struct ImageSet {
    std::vector<std::string> paths;
    /// One for each path.
    std::vector<ImageMetadata> records;
    /// The files that the records were read from.
    std::vector<std::optional<files::Version>> versions;
    ImageSize frame;
    /// The pixels of the frame across one of each image.
    std::vector<double> scales;
    /// Equal for images that share a lens, going by their sizes, focal lengths and cameras.
    std::vector<int> lenses;

    /// Finds the frame and the lenses of the records.
    void makeFrame();
    /// In pixels of the frame.
    ImageSize getSizeInFrame(int image) const;
    /// From the pixels of an image to those of the frame; or from those of a copy of another size.
    tnl_matrix_3x3 getPlace(int image) const { return getPlace(image, records[image].getSize()); }
    tnl_matrix_3x3 getPlace(int image, const ImageSize& copy) const;
    /// From a radial coefficient in widths of the frame to one in widths of an image.
    double toRadialCoefficientOf(int image, double coefficient) const;
    /// In pixels of the frame, along x and y; only for an image that has them.
    tnl_vector_2 getFocalLengths(int image) const;
    /// Those of the first member that has them, or else of the first image of all; none if no image
    /// has any.
    std::optional<tnl_vector_2> findFocalLengths(std::span<const int> members) const;

    /// False once a file is gone, or another has taken its place.
    bool isUnchanged(int image) const { return files::version(paths[image]) == versions[image]; }
};

}  // namespace quarnel::vision::sim
