#pragma once

#include <array>
#include <cstddef>
#include <list>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Color.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Size.h"

namespace quarnel {

class Buffer;
class ImageSupplement;
class JPEG2000CompressionParameters;
template <typename T>
class Matrix;

namespace vision {
class Homography;
}

/// A frame of 8-bit samples: one plane of packed pixels, or three planes of BT.601 studio-range
/// Y, Cb and Cr. It owns its planes or wraps the caller's memory (`assignReference`).
///
/// Rows are always addressed by their index in memory; the origin only says which way up they are.
/// Unless a member says otherwise it gives its destination the size, colour space and origin that
/// it needs, and fails if the destination wraps memory of another shape. Nothing throws.
///
/// Several threads may read one image at once, except through `filter` (with the filters built on
/// it) and `fft`, which keep work buffers in the image.
class QUARNEL_API Image {
public:
    /// The names give the byte order. The fourth byte of `RGB32` and `BGR32` carries no colour.
    enum ColorSpaceEnum : unsigned int {
        RGB24 = 0,
        RGB32 = 1,
        RGBA32 = 2,
        BGR24 = 3,
        BGR32 = 4,
        BGRA32 = 5,
        GREYSCALE = 6,
        YUV420 = 7,
        YUV422 = 8,
        YUV444 = 9,
    };

    /// Where in the picture the first row in memory lies.
    enum OriginEnum : unsigned int { TOP_LEFT = 0, BOTTOM_LEFT = 1 };

    enum ChannelEnum : unsigned int { RED = 0, GREEN = 1, BLUE = 2, ALPHA = 3 };

    /// The Porter-Duff operators.
    enum AlphaBlendOperationEnum : unsigned int { OVER = 0, IN = 1, OUT = 2, ATOP = 3, XOR = 4 };

    /// The quality factor; any value from 1 to 100 may be cast to it.
    enum JPEGQualityEnum : int {
        QUALITY_LOW = 25,
        QUALITY_MEDIUM = 50,
        QUALITY_HIGH = 75,
        QUALITY_VERY_HIGH = 90,
        QUALITY_BEST = 100,
    };

    enum TIFFCompressionEnum : unsigned int { NONE = 0, LZW = 1, DEFLATE = 2, JPEG = 3 };

    Image();
    Image(ColorSpaceEnum colorSpace, OriginEnum origin);
    Image(const Image&) = delete;
    Image& operator=(const Image&) = delete;
    virtual ~Image();

    // ---- Colour spaces ----

    static constexpr bool isYUV(ColorSpaceEnum space) { return space >= YUV420 && space <= YUV444; }
    /// True for everything that is not YUV, `GREYSCALE` included.
    static constexpr bool isRGB(ColorSpaceEnum space) { return !isYUV(space); }
    static constexpr bool hasAlpha(ColorSpaceEnum space) {
        return space == RGBA32 || space == BGRA32;
    }
    /// Of the first plane; 0 for an unknown colour space.
    static constexpr unsigned int getNumberOfComponents(ColorSpaceEnum space) {
        return space == RGB32 || space == BGR32 ? 3 : getBytesPerPixel(space);
    }
    /// Of the first plane; 0 for an unknown colour space.
    static constexpr unsigned int getBytesPerPixel(ColorSpaceEnum space) {
        if (space >= GREYSCALE) {
            return space <= YUV444 ? 1 : 0;
        }
        return space == RGB24 || space == BGR24 ? 3 : 4;
    }
    static constexpr unsigned int getNumberOfPlanes(ColorSpaceEnum space) {
        return isYUV(space) ? 3 : 1;
    }
    /// Byte offsets inside a packed pixel. Alpha is always the fourth byte.
    static constexpr unsigned int getRedOffset(ColorSpaceEnum space) {
        return space >= BGR24 && space <= BGRA32 ? 2 : 0;
    }
    static constexpr unsigned int getGreenOffset(ColorSpaceEnum space) {
        return space <= BGRA32 ? 1 : 0;
    }
    static constexpr unsigned int getBlueOffset(ColorSpaceEnum space) {
        return space <= RGBA32 ? 2 : 0;
    }

    bool isYUV() const { return isYUV(_colorSpace); }
    bool isRGB() const { return isRGB(_colorSpace); }
    bool hasAlpha() const { return hasAlpha(_colorSpace); }
    unsigned int getNumberOfComponents() const { return getNumberOfComponents(_colorSpace); }
    unsigned int getBytesPerPixel() const { return getBytesPerPixel(_colorSpace); }
    unsigned int getRedOffset() const { return getRedOffset(_colorSpace); }
    unsigned int getGreenOffset() const { return getGreenOffset(_colorSpace); }
    unsigned int getBlueOffset() const { return getBlueOffset(_colorSpace); }

    // ---- Shape and memory ----

    Size getSize() const { return Size(_width, _height); }
    unsigned int getWidth() const { return _width; }
    unsigned int getHeight() const { return _height; }
    ColorSpaceEnum getColorSpace() const { return _colorSpace; }
    OriginEnum getOrigin() const { return _origin; }
    bool isReferenceAssigned() const { return _referenceAssigned; }

    /// The planes the image holds: 0 while it has no pixels.
    unsigned int getNumberOfPlanes() const { return _numberOfPlanes; }
    /// Null where there is no such plane.
    unsigned char* getBaseAddress(unsigned int plane = 0) {
        return plane < _numberOfPlanes ? _planes[plane].base : nullptr;
    }
    const unsigned char* getBaseAddress(unsigned int plane = 0) const {
        return plane < _numberOfPlanes ? _planes[plane].base : nullptr;
    }
    /// Bytes from one row to the next; 0 where there is no such plane.
    unsigned int getStride(unsigned int plane = 0) const {
        return plane < _numberOfPlanes ? _planes[plane].stride : 0;
    }
    /// The first byte after the plane, or after the last plane.
    unsigned char* getEndAddress(unsigned int plane);
    const unsigned char* getEndAddress(unsigned int plane) const;
    unsigned char* getEndAddress();
    const unsigned char* getEndAddress() const;

    /// Relabels the rows; `moveOrigin` moves them.
    void setOrigin(OriginEnum origin) { _origin = origin; }

    /// These keep the planes and their bytes while the memory layout stays the same, and otherwise
    /// allocate uninitialised planes, which a wrapping image refuses to do. `YUV420` needs an even
    /// width and height, `YUV422` an even width; a failed allocation leaves the image 0 x 0.
    bool setSize(const Size& size);
    bool setColorSpace(ColorSpaceEnum colorSpace);
    bool setParameters(const Size& size, ColorSpaceEnum colorSpace, OriginEnum origin);

    /// Wraps memory that stays the caller's: one packed plane, or `count` planes (1 or 3). Without
    /// strides the rows are taken to follow one another without a gap.
    bool assignReference(unsigned char* data, const Size& size, ColorSpaceEnum colorSpace,
                         unsigned int stride, OriginEnum origin);
    bool assignReference(unsigned char* data, const Size& size, ColorSpaceEnum colorSpace,
                         OriginEnum origin);
    bool assignReference(unsigned char* const* planes, const Size& size, ColorSpaceEnum colorSpace,
                         const unsigned int* strides, OriginEnum origin, unsigned int count);
    bool assignReference(unsigned char* const* planes, const Size& size, ColorSpaceEnum colorSpace,
                         OriginEnum origin, unsigned int count);
    /// Leaves the image 0 x 0; false if it wraps nothing.
    bool releaseReference();

    // ---- Single pixels ----
    // The position is not checked. An accessor that does not suit the colour space reads zeros and
    // writes nothing; the RGB accessors suit `GREYSCALE` too.

    void getRGB(unsigned int x, unsigned int y, unsigned char& r, unsigned char& g,
                unsigned char& b) const;
    void getRGBA(unsigned int x, unsigned int y, unsigned char& r, unsigned char& g,
                 unsigned char& b, unsigned char& a) const;
    void setRGB(unsigned int x, unsigned int y, unsigned char r, unsigned char g, unsigned char b);
    void setRGBA(unsigned int x, unsigned int y, unsigned char r, unsigned char g, unsigned char b,
                 unsigned char a);
    void getGrey(unsigned int x, unsigned int y, unsigned char& grey) const;
    void setGrey(unsigned int x, unsigned int y, unsigned char grey);
    void getY(unsigned int x, unsigned int y, unsigned char& luma) const;
    void setY(unsigned int x, unsigned int y, unsigned char luma);
    void getUV(unsigned int x, unsigned int y, unsigned char& u, unsigned char& v) const;
    void setUV(unsigned int x, unsigned int y, unsigned char u, unsigned char v);
    void getYUV(unsigned int x, unsigned int y, unsigned char& luma, unsigned char& u,
                unsigned char& v) const;
    void setYUV(unsigned int x, unsigned int y, unsigned char luma, unsigned char u,
                unsigned char v);

    // ---- Colour arithmetic ----
    // Results come first, and 8-bit results are truncated. Grey runs from 0 to 255, hue is in
    // degrees, and saturation, value and lightness run from 0 to 1.

    static void convertRGBToYUV(unsigned char& y, unsigned char& u, unsigned char& v,
                                unsigned char r, unsigned char g, unsigned char b);
    static void convertYUVToRGB(unsigned char& r, unsigned char& g, unsigned char& b,
                                unsigned char y, unsigned char u, unsigned char v);
    static void convertRGBToGrayscale(double& grey, unsigned char r, unsigned char g,
                                      unsigned char b);
    static void convertRGBToGrayscale(double& grey, unsigned char r, unsigned char g,
                                      unsigned char b, const double weights[3]);
    static void convertYUVToGrayscale(double& grey, unsigned char y, unsigned char u,
                                      unsigned char v);
    static void convertYUVToGrayscale(double& grey, unsigned char y, unsigned char u,
                                      unsigned char v, const double weights[3]);
    static void convertRGBToHSV(double& h, double& s, double& v, unsigned char r, unsigned char g,
                                unsigned char b);
    static void convertHSVToRGB(unsigned char& r, unsigned char& g, unsigned char& b, double h,
                                double s, double v);
    static void convertRGBToHSL(double& h, double& s, double& l, unsigned char r, unsigned char g,
                                unsigned char b);
    static void convertHSLToRGB(unsigned char& r, unsigned char& g, unsigned char& b, double h,
                                double s, double l);

    // ---- Copying and converting ----

    bool copy(Image& destination) const;
    /// Copies `region` to `position` in a destination of the same colour space, which is not
    /// reshaped and must have room.
    bool copy(Image& destination, const Rectangle& region) const;
    bool copy(Image& destination, const Rectangle& region, Point<int> position) const;

    bool convert(Image& destination, ColorSpaceEnum colorSpace) const;

    /// The Y plane of a YUV image, else 0.299 R + 0.587 G + 0.114 B.
    bool toGreyscale(Image& destination) const;
    /// The weights of red, green and blue must not be negative or add up to more than 1.
    bool toGreyscale(Image& destination, const double weights[3]) const;

    /// Makes the destination a copy of a non-empty region that lies inside the image.
    bool clip(Image& destination, unsigned int x, unsigned int y, const Size& size) const;
    bool clip(Image& destination, const Rectangle& region) const;

    /// Copies the picture with its rows in the order that `origin` asks for.
    bool moveOrigin(Image& destination, OriginEnum origin) const;

    /// Sets every byte to 0, and chroma to 128.
    void clear();
    void clear(Rectangle region);

    /// Copies one channel between packed images of equal size and pixel width, or between a packed
    /// and a grey one. The destination is not reshaped.
    static bool copyChannel(Image& destination, const Image& source, ChannelEnum channel);
    static bool copyChannel(Image& destination, const Image& source, ChannelEnum channel,
                            const Rectangle& region);
    bool getChannel(Image& destination, ChannelEnum channel) const;
    bool getChannel(Image& destination, ChannelEnum channel, const Rectangle& region) const;
    bool setChannel(const Image& source, ChannelEnum channel);
    bool setChannel(const Image& source, ChannelEnum channel, const Rectangle& region);

    // ---- Resampling and blending ----

    /// Warps this image bilinearly into a destination of the same colour space and origin, which
    /// is not reshaped. The transform maps source to destination positions; pixels that it does
    /// not reach keep their values. YUV images take no perspective transform.
    bool insert(Image& destination, const Rectangle& destinationRegion,
                const Rectangle& sourceRegion, const vision::Homography& transform,
                bool clearFirst) const;
    /// `transform` is 3 x 3, or 2 x 3 for an affine one.
    bool insert(Image& destination, const Rectangle& destinationRegion,
                const Rectangle& sourceRegion, const Matrix<double>& transform,
                bool clearFirst) const;
    bool insert(Image& destination, const vision::Homography& transform, bool clearFirst) const;
    bool insert(Image& destination, const Matrix<double>& transform, bool clearFirst) const;
    /// Rotates by `angle` radians and scales about (0, 0), then shifts by (x, y).
    bool insert(Image& destination, double x, double y, double angle, double scale,
                bool clearFirst) const;

    /// Resizes bilinearly. The size is rounded, then down to even where chroma needs it.
    bool scale(Image& destination, double factor) const;
    bool scale(Image& destination, double factorX, double factorY) const;

    /// Composes this image with `other`. All three images must agree in size, origin and a colour
    /// space with alpha. The resulting colours are premultiplied by their alpha.
    bool alphaBlend(Image& destination, const Image& other, const Rectangle& region,
                    AlphaBlendOperationEnum operation) const;

    // ---- Filtering ----

    /// Convolves with a kernel of odd dimensions (so the kernel is flipped), repeating the edge
    /// pixels. Alpha is copied, and a YUV image gives `RGB24`.
    bool filter(Image& destination, const Matrix<double>& kernel) const;
    bool applyGaussianFilter(Image& destination, double sigma, unsigned int size) const;
    bool applyLaplacianFilter(Image& destination) const;
    bool applyHorizontalSobelFilter(Image& destination) const;
    bool applyVerticalSobelFilter(Image& destination) const;

    /// Puts `color` wherever the grey `mask` is 0. Not for `YUV420` and `YUV422`.
    bool mask(Image& destination, const Image& mask, const Color& color) const;
    /// Clips to `region` first; the mask has the region's size.
    bool mask(Image& destination, const Image& mask, const Rectangle& region,
              const Color& color) const;
    bool mask(const Image& mask, const Color& color);

    /// Each colour channel's maximum or minimum over `window`, in place. Not for YUV images.
    bool dilate(const Size& window);
    bool dilate(const Size& window, const Rectangle& region);
    bool erode(const Size& window);
    bool erode(const Size& window, const Rectangle& region);

    /// Replaces the odd rows, but for the last two, by the mean of their neighbours. Needs 6 rows.
    bool deinterlace();

    // ---- Drawing ----

    /// A closed outline, clipped to the image. Thickness grows towards higher rows and columns.
    void draw(const std::list<Point<int>>& points, unsigned int thickness, unsigned char r,
              unsigned char g, unsigned char b, unsigned char a);
    void draw(const Rectangle& rectangle, unsigned int thickness, unsigned char r, unsigned char g,
              unsigned char b, unsigned char a);

    // ---- Measuring ----

    /// The intensity-weighted centre, truncated; (0, 0) for a black image.
    bool getCentroid(Point<unsigned int>& centroid) const;
    /// The share of the pixels at each grey level.
    bool getNormalizedLuminosityHistogram(double histogram[256]) const;
    /// The unscaled spectrum of the grey levels, padded with zeros to powers of two.
    bool fft(Matrix<double>& spectrum) const;

    /// Grey levels, one row of the matrix for each row in memory. Weighted sums are exact in a
    /// double matrix and whole numbers in a float matrix.
    bool toMatrix(Matrix<double>& matrix) const;
    bool toMatrix(Matrix<double>& matrix, const double weights[3]) const;
    bool toMatrix(Matrix<float>& matrix) const;
    bool toMatrix(Matrix<float>& matrix, const double weights[3]) const;
    bool toMatrix(Matrix<float>& matrix, ChannelEnum channel) const;
    /// Element (y, x) is the sum of grey / 255 over the pixels from (0, 0) to (x, y).
    bool toSummedAreaTable(Matrix<double>& table) const;

    // ---- Image files ----
    // Readers take bytes from the buffer's read position, and writers append. Pictures come as they
    // are stored, whatever the file says about how to hold them.

    /// Uncompressed 24- and 32-bit BMP, read as `BGR24` or `BGRA32` in the file's row order.
    /// Many writers leave the fourth byte at zero, which makes it an alpha of zero.
    bool readBitmap(Buffer& buffer);
    bool readBitmap(const std::string& fileName);
    bool writeBitmap(Buffer& buffer) const;
    bool writeBitmap(const std::string& fileName) const;

    /// Gives `GREYSCALE` or `RGB24`, also for CMYK, taking at most `length` bytes. False when the
    /// picture is cut off.
    bool readJPEG(Buffer& buffer, unsigned int length);
    bool readJPEG(const std::string& fileName);
    bool writeJPEG(Buffer& buffer, JPEGQualityEnum quality) const;
    bool writeJPEG(const std::string& fileName, JPEGQualityEnum quality) const;

    /// Gives `GREYSCALE`, `RGB24` or `RGBA32`. Samples of 16 bits keep their high byte.
    bool readPNG(Buffer& buffer);
    bool readPNG(const std::string& fileName);
    bool writePNG(Buffer& buffer) const;
    bool writePNG(const std::string& fileName) const;

    /// Gives `BGR24` (also for a grey file) or `BGRA32`. Grey samples of 16 bits and more are
    /// stretched from the least to the greatest; coloured ones keep their high byte. The file must
    /// start where the buffer's contents do.
    bool readTIFF(Buffer& buffer);
    bool readTIFF(const std::string& fileName);
    bool writeTIFF(Buffer& buffer, TIFFCompressionEnum compression) const;
    bool writeTIFF(const std::string& fileName, TIFFCompressionEnum compression) const;

    /// Reads a JP2 file or a raw codestream as `RGB24` (also a grey one), or as YUV if it is sYCC.
    /// Each step of `reduce` halves the size; `layers` limits the quality layers, 0 meaning all.
    bool readJPEG2000(Buffer& buffer, unsigned int length, unsigned int reduce = 0,
                      unsigned int layers = 0);
    bool readJPEG2000(const std::string& fileName, unsigned int reduce = 0,
                      unsigned int layers = 0);
    /// Always writes red, green and blue.
    bool writeJPEG2000(Buffer& buffer, const JPEG2000CompressionParameters& parameters) const;
    bool writeJPEG2000(const std::string& fileName,
                       const JPEG2000CompressionParameters& parameters) const;

    // ---- Raw video frames ----
    // `stride` is that of the luma or packed rows. The first three give `YUV420`, the last two
    // `YUV422`.

    bool readYU12(const unsigned char* data, unsigned int stride, const Size& size);
    bool readYV12(const unsigned char* data, unsigned int stride, const Size& size);
    bool readNV12(const unsigned char* data, unsigned int stride, const Size& size);
    bool readYUYV(const unsigned char* data, unsigned int stride, const Size& size);
    bool readUYVY(const unsigned char* data, unsigned int stride, const Size& size);

private:
    struct Plane {
        unsigned char* base = nullptr;
        unsigned int stride = 0;
    };

    bool allocate(const Size& size, ColorSpaceEnum colorSpace);
    bool allocatePlanes(const Size& size, ColorSpaceEnum colorSpace);
    /// Frees or lets go of the planes, leaving the image 0 x 0.
    void deallocate();
    /// Made on first use.
    ImageSupplement& supplement() const;

    unsigned char* pixel(unsigned int x, unsigned int y) const {
        return _planes[0].base + std::size_t{y} * _planes[0].stride +
               std::size_t{x} * getBytesPerPixel();
    }
    unsigned char& chroma(unsigned int plane, unsigned int x, unsigned int y) const {
        const std::size_t row = _colorSpace == YUV420 ? y / 2 : y;
        return _planes[plane]
            .base[row * _planes[plane].stride + (_colorSpace == YUV444 ? x : x / 2)];
    }

    unsigned int _width = 0;
    unsigned int _height = 0;
    ColorSpaceEnum _colorSpace = RGB24;
    OriginEnum _origin = TOP_LEFT;
    bool _referenceAssigned = false;
    unsigned int _numberOfPlanes = 0;
    std::array<Plane, 3> _planes;
    std::unique_ptr<unsigned char[]> _storage;
    mutable std::unique_ptr<ImageSupplement> _supplement;
};

inline void Image::getRGB(unsigned int x, unsigned int y, unsigned char& r, unsigned char& g,
                          unsigned char& b) const {
    if (isYUV()) {
        r = g = b = 0;
        return;
    }
    const unsigned char* bytes = pixel(x, y);
    r = bytes[getRedOffset()];
    g = bytes[getGreenOffset()];
    b = bytes[getBlueOffset()];
}

inline void Image::getRGBA(unsigned int x, unsigned int y, unsigned char& r, unsigned char& g,
                           unsigned char& b, unsigned char& a) const {
    getRGB(x, y, r, g, b);
    a = hasAlpha() ? pixel(x, y)[3] : 255;
}

inline void Image::setRGB(unsigned int x, unsigned int y, unsigned char r, unsigned char g,
                          unsigned char b) {
    if (_colorSpace == GREYSCALE) {
        *pixel(x, y) = static_cast<unsigned char>((r + g + b) / 3);
    } else if (isRGB()) {
        unsigned char* bytes = pixel(x, y);
        bytes[getRedOffset()] = r;
        bytes[getGreenOffset()] = g;
        bytes[getBlueOffset()] = b;
    }
}

inline void Image::setRGBA(unsigned int x, unsigned int y, unsigned char r, unsigned char g,
                           unsigned char b, unsigned char a) {
    setRGB(x, y, r, g, b);
    if (hasAlpha()) {
        pixel(x, y)[3] = a;
    }
}

inline void Image::getGrey(unsigned int x, unsigned int y, unsigned char& grey) const {
    grey = _colorSpace == GREYSCALE ? *pixel(x, y) : 0;
}

inline void Image::setGrey(unsigned int x, unsigned int y, unsigned char grey) {
    if (_colorSpace == GREYSCALE) {
        *pixel(x, y) = grey;
    }
}

inline void Image::getY(unsigned int x, unsigned int y, unsigned char& luma) const {
    luma = isYUV() ? *pixel(x, y) : 0;
}

inline void Image::setY(unsigned int x, unsigned int y, unsigned char luma) {
    if (isYUV()) {
        *pixel(x, y) = luma;
    }
}

inline void Image::getUV(unsigned int x, unsigned int y, unsigned char& u, unsigned char& v) const {
    u = isYUV() ? chroma(1, x, y) : 0;
    v = isYUV() ? chroma(2, x, y) : 0;
}

inline void Image::setUV(unsigned int x, unsigned int y, unsigned char u, unsigned char v) {
    if (isYUV()) {
        chroma(1, x, y) = u;
        chroma(2, x, y) = v;
    }
}

inline void Image::getYUV(unsigned int x, unsigned int y, unsigned char& luma, unsigned char& u,
                          unsigned char& v) const {
    getY(x, y, luma);
    getUV(x, y, u, v);
}

inline void Image::setYUV(unsigned int x, unsigned int y, unsigned char luma, unsigned char u,
                          unsigned char v) {
    setY(x, y, luma);
    setUV(x, y, u, v);
}

}  // namespace quarnel
