#pragma once

#include <memory>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Size.h"
#include "quarnel/image/Homography.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// A frame at several resolutions: level 0 is the frame, and each further level is smaller by the
/// scale factor. A level may be empty, that is, hold no image.
class QUARNEL_API ImagePyramid {
public:
    ImagePyramid();
    ImagePyramid(ImagePyramid&&) noexcept;
    ImagePyramid& operator=(ImagePyramid&&) noexcept;
    ~ImagePyramid();

    /// Level 0 is the image without its fourth byte or its chroma. Each further level is smoothed
    /// and half as large, rounded up. The scale factor becomes 0.5, and level images are reused.
    bool buildGaussianPyramid(const Image& image, unsigned int levels);
    /// Removes all levels.
    void reset();
    /// Copies the levels, but not the scale factor.
    bool copy(ImagePyramid& out) const;

    unsigned int getNumberOfLevels() const { return static_cast<unsigned int>(_levels.size()); }
    /// New levels are empty.
    void setNumberOfLevels(unsigned int count);

    /// Lends a level's image. False for a level that is empty or does not exist.
    bool getImage(const Image*& image, unsigned int level) const;
    bool getImage(Image*& image, unsigned int level);
    bool getImageCopy(Image& out, unsigned int level) const;
    /// Takes over an image made with `new`. The level's former image is not deleted: it passes to
    /// the caller, who has it from `getImage`. Both forms add empty levels as needed.
    void setImage(Image* image, unsigned int level);
    /// Copies the image.
    bool setImage(const Image& image, unsigned int level);

    /// The size of a level over that of the level before.
    double getScaleFactor() const { return _scaleFactor; }
    void setScaleFactor(double factor) { _scaleFactor = factor; }
    /// What takes coordinates at level `from` to level `to`.
    double getScaleFactor(unsigned int to, unsigned int from) const;

    // Conversions from level `from` to level `to`, with the given scale factor or the pyramid's.
    // Positions are rounded down and sizes to the nearest. The result may be the input itself.

    static void rescale(unsigned int& outX, unsigned int& outY, unsigned int x, unsigned int y,
                        unsigned int to, unsigned int from, double factor);
    static void rescale(Size& out, Size in, unsigned int to, unsigned int from, double factor);
    static void rescale(Rectangle& out, const Rectangle& in, unsigned int to, unsigned int from,
                        double factor);
    static void rescale(Homography& out, const Homography& in, unsigned int to, unsigned int from,
                        double factor);

    void rescale(unsigned int& outX, unsigned int& outY, unsigned int x, unsigned int y,
                 unsigned int to, unsigned int from) const {
        rescale(outX, outY, x, y, to, from, _scaleFactor);
    }
    void rescale(Size& out, Size in, unsigned int to, unsigned int from) const {
        rescale(out, in, to, from, _scaleFactor);
    }
    void rescale(Rectangle& out, const Rectangle& in, unsigned int to, unsigned int from) const {
        rescale(out, in, to, from, _scaleFactor);
    }
    void rescale(Homography& out, const Homography& in, unsigned int to, unsigned int from) const {
        rescale(out, in, to, from, _scaleFactor);
    }

private:
    /// Makes sure that the level exists; false without memory.
    bool reach(unsigned int level);

    std::vector<std::unique_ptr<Image>> _levels;
    double _scaleFactor = 0.5;
};

}  // namespace quarnel::vision
