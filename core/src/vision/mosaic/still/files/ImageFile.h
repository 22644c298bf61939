#pragma once

#include <memory>
#include <string>

#include "libs/imagecore/tic_image.h"

namespace quarnel {
class Image;
}

namespace quarnel::vision::sim {

/// Colours are in the order blue, green, red throughout the mosaic engine.
enum class PixelFormat { Grey8 = 0, Grey16 = 1, Colour24 = 2, Colour48 = 3, Invalid };

/// One decoded picture.
class ImageFile {
public:
    /// The extension decides the format. Deeper samples are scaled to 8 bits, and a palette of
    /// colours is expanded. False leaves no picture.
    bool load(const std::string& path);

    /// 0 without a picture.
    int getWidth() const { return _width; }
    int getHeight() const { return _height; }
    /// Logs why it is `Invalid`.
    PixelFormat format() const;

    /// Views the pixels, top row first, and keeps them alive. Empty unless they are of that type.
    void getView(tic_grey_image& view) const;
    void getView(tic_colour_image& view) const;
    void getView(tic_ushort_image& view) const;

private:
    bool loadJpeg(const std::string& path);
    bool loadTiff(const std::string& path);
    bool loadBitmap(const std::string& path);
    void adopt(const std::shared_ptr<Image>& image);
    template <class Sample, int kChannels>
    tic_image<Sample, kChannels> makeView() const;

    std::shared_ptr<const void> _owner;  ///< Of the pixels; null without a picture.
    std::uint8_t* _pixels = nullptr;
    int _width = 0;
    int _height = 0;
    int _stride = 0;
    int _bitsPerPixel = 0;
};

/// Reads an 8-bit grey file whose name ends in ".png"; logs why it cannot.
bool readPNG(const std::string& path, tic_grey_image& image);

}  // namespace quarnel::vision::sim
