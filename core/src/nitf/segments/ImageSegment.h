#pragma once

#include <optional>
#include <string>

#include "core/src/nitf/segments/Segment.h"
#include "quarnel/nitf/ImageSubheader.h"

namespace quarnel::nitf {

/// An image segment. Each setter makes the data and describes them in the subheader; after a
/// failure the segment is of no use.
struct ImageSegment : Segment<ImageSubheader> {
    bool setImage(const Image& image);
    bool setImage(const Image& image, Image::JPEGQualityEnum quality);
    bool setJPEGFile(const std::string& fileName);

    /// Refuses whatever it cannot give the right pixels of.
    bool getImage(Image& image) const;

private:
    template <class ColorFormat>
    bool describe(const std::string& compression, const Size& size, ColorFormat format);
};

}  // namespace quarnel::nitf
