#pragma once

#include <cstddef>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Size.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Matrix.h"

namespace quarnel {
class ConfigurationFileElement;
}

namespace quarnel::vision {

/// Marks the pixels of a frame that take part in an operation.
///
/// A mask is a grey image in which bytes of 128 and more are true. It writes 255 and 0 itself.
class QUARNEL_API Mask {
public:
    /// How far, in pixels, `getRectangles` looks around a cluster for others to merge.
    static constexpr unsigned int CLUSTER_REACH = 10;
    static constexpr double CLUSTER_STRENGTH = 0.2;

    Mask();

    /// Resizes the mask and makes every pixel true.
    bool setSize(const Size& size);
    bool setSize(unsigned int width, unsigned int height);

    /// Thresholds the grey levels of an image, or of the part of it inside `region`.
    bool set(const Image& image);
    bool set(const Image& image, const Rectangle& region);
    /// Fills the rectangles. False if any of them had to be clipped; all are applied regardless.
    bool set(const std::vector<Rectangle>& rectangles, bool value);
    /// Reads an element such as
    ///
    ///     <Mask width="640" height="480" value="false">
    ///         <Rectangle x="0" y="0" width="640" height="40"/>
    ///     </Mask>
    ///
    /// The rectangles get `value` (true by default) and the rest of the mask its opposite.
    bool set(const ConfigurationFileElement& element);

    /// The coordinates are not checked.
    bool getValue(unsigned int x, unsigned int y) const { return toBoolean(getRow(y)[x]); }
    void setValue(unsigned int x, unsigned int y, bool value) { getRow(y)[x] = value ? 255 : 0; }

    unsigned int getWidth() const { return _image.getWidth(); }
    unsigned int getHeight() const { return _image.getHeight(); }
    unsigned int getStride() const { return _image.getStride(); }
    Size getSize() const { return _image.getSize(); }
    unsigned char* getBaseAddress() { return _image.getBaseAddress(); }
    const unsigned char* getBaseAddress() const { return _image.getBaseAddress(); }
    unsigned char* getEndAddress() { return _image.getEndAddress(); }
    const unsigned char* getEndAddress() const { return _image.getEndAddress(); }

    /// The grey image behind the mask, without a copy.
    Image& getImage() { return _image; }
    const Image& getImage() const { return _image; }
    bool getImage(Image& out) const;

    /// Makes pixels false.
    void clear();
    void clear(const Rectangle& region);
    void reverse();
    void reverse(const Rectangle& region);
    bool reverse(Mask& out) const;

    bool copy(Mask& out) const;
    bool clip(Mask& out, const Rectangle& region) const;
    bool clip(Mask& out, unsigned int x, unsigned int y, const Size& size) const;
    bool scale(Mask& out, double factor) const;
    bool scale(Mask& out, double horizontalFactor, double verticalFactor) const;
    bool dilate(const Size& window);
    bool dilate(const Size& window, const Rectangle& region);
    bool erode(const Size& window);
    bool erode(const Size& window, const Rectangle& region);

    /// Writes width x height ones and zeros, without padding.
    void getBinaryMask(unsigned char* out) const;
    void getBinaryMask(Matrix<float>& out) const;

    /// The bounds of the groups of pixels that equal `value`. Nearby groups are merged where that
    /// adds little area.
    void getRectangles(std::vector<Rectangle>& out, bool value) const;
    /// The bounds, relative to `region`, of its true areas after growing each by 7 pixels. False
    /// if there are more than 254 areas.
    bool getRectanglesFast(std::vector<Rectangle>& out, const Rectangle& region) const;

private:
    static bool toBoolean(unsigned char byte) { return byte >= 128; }
    unsigned char* getRow(unsigned int y) {
        return getBaseAddress() + std::size_t{y} * getStride();
    }
    const unsigned char* getRow(unsigned int y) const {
        return getBaseAddress() + std::size_t{y} * getStride();
    }

    Image _image;
};

}  // namespace quarnel::vision
