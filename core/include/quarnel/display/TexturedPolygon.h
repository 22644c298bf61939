#pragma once

#include <list>

#include "quarnel/Export.h"
#include "quarnel/display/Primitive.h"
#include "quarnel/image/Image.h"

namespace quarnel::display {

/// A polygon that shows an image.
///
/// By default it is a rectangle of the image's size with the image's first pixel at (0, 0), so a
/// `TOP_LEFT` image hangs below the x axis and a `BOTTOM_LEFT` image stands on it.
class QUARNEL_API TexturedPolygon : public virtual Primitive {
public:
    TexturedPolygon() = default;
    TexturedPolygon(const TexturedPolygon&) = default;
    TexturedPolygon& operator=(const TexturedPolygon&) = default;
    ~TexturedPolygon() override;

    /// A back-end makes a texture of the image, stores `_textureSize`, `_imageSize` and
    /// `_imageOrigin`, and calls `setDefaultVertices` while `_defaultVerticesInUse`.
    virtual bool setTexture(Image& image) = 0;

    /// Replaces the default corners. False, with nothing changed, unless each vertex has one
    /// texture coordinate.
    bool mapVertices(std::list<Point<double>> vertices,
                     std::list<Point<double>> textureCoordinates);
    /// Makes the corners follow the image again.
    void useDefaultVertices();

    Size getTextureSize() const { return _textureSize; }
    /// The part of the texture that the image fills.
    Size getImageSize() const { return _imageSize; }
    Image::OriginEnum getImageOrigin() const { return _imageOrigin; }
    /// The opacity of the whole polygon.
    unsigned char getAlpha() const { return _alpha; }
    void setAlpha(unsigned char alpha) { _alpha = alpha; }

protected:
    /// Does nothing while there is no texture.
    void setDefaultVertices();

    Size _textureSize;
    Size _imageSize;
    Image::OriginEnum _imageOrigin = Image::TOP_LEFT;
    bool _defaultVerticesInUse = true;
    std::list<Point<double>> _textureCoordinates;

private:
    unsigned char _alpha = 255;
};

}  // namespace quarnel::display
