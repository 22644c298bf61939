#pragma once

#include <cstdint>

#include "quarnel/Export.h"
#include "quarnel/gis/CameraMetadata.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// A finished mosaic: its raster, the span of video that it covers, in the video source's ticks,
/// and, when it is georegistered, where it lies.
class QUARNEL_API Mosaic {
public:
    explicit Mosaic(std::uint64_t startTimestamp = 0, std::uint64_t endTimestamp = 0)
        : _startTimestamp(startTimestamp), _endTimestamp(endTimestamp) {}

    std::uint64_t getStartTimestamp() const { return _startTimestamp; }
    void setStartTimestamp(std::uint64_t timestamp) { _startTimestamp = timestamp; }
    std::uint64_t getEndTimestamp() const { return _endTimestamp; }
    void setEndTimestamp(std::uint64_t timestamp) { _endTimestamp = timestamp; }

    /// The box is the four image corners of a `CameraMetadata`.
    bool hasBoundingBox() const { return _hasBoundingBox; }
    gis::CameraMetadata getBoundingBox() const { return _boundingBox; }
    void setBoundingBox(const gis::CameraMetadata& box);
    void clearBoundingBox();

    /// Both copy the pixels.
    bool getImage(Image& image) const { return _image.copy(image); }
    bool setImage(const Image& image) { return image.copy(_image); }

    /// False when the raster cannot be copied; all else has been by then.
    bool copy(Mosaic& destination) const;

    // These act on the raster alone, as the members of `Image` do.

    bool scale(Mosaic& destination, double factor) const {
        return _image.scale(destination._image, factor);
    }
    void clear() { _image.clear(); }

    unsigned int getWidth() const { return _image.getWidth(); }
    unsigned int getHeight() const { return _image.getHeight(); }
    unsigned int getStride(unsigned int plane = 0) const { return _image.getStride(plane); }
    Size getSize() const { return _image.getSize(); }
    Image::ColorSpaceEnum getColorSpace() const { return _image.getColorSpace(); }
    Image::OriginEnum getOrigin() const { return _image.getOrigin(); }
    unsigned char* getBaseAddress(unsigned int plane = 0) { return _image.getBaseAddress(plane); }
    const unsigned char* getBaseAddress(unsigned int plane = 0) const {
        return _image.getBaseAddress(plane);
    }
    unsigned char* getEndAddress() { return _image.getEndAddress(); }
    const unsigned char* getEndAddress() const { return _image.getEndAddress(); }

    bool setColorSpace(Image::ColorSpaceEnum colorSpace) {
        return _image.setColorSpace(colorSpace);
    }
    void setOrigin(Image::OriginEnum origin) { _image.setOrigin(origin); }
    bool setParameters(const Size& size, Image::ColorSpaceEnum colorSpace,
                       Image::OriginEnum origin) {
        return _image.setParameters(size, colorSpace, origin);
    }
    bool setSize(const Size& size) { return _image.setSize(size); }
    bool setSize(unsigned int width, unsigned int height) { return setSize(Size(width, height)); }

private:
    Image _image;
    std::uint64_t _startTimestamp;
    std::uint64_t _endTimestamp;
    bool _hasBoundingBox = false;
    gis::CameraMetadata _boundingBox;
};

}  // namespace quarnel::vision
