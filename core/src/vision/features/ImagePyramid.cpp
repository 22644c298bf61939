/*
 * Keeps one image per pyramid level, where a level may also be empty, and converts positions,
 * sizes, rectangles and homographies between levels. The Gaussian build fills the levels and sets
 * the stored scale factor to 0.5, while the setters go through reach(), which grows the list but
 * doesn't shrink it. The rescale functions use no stored state: their factor, the ratio from one
 * level to the next, is handed in.
 */
#include "quarnel/vision/ImagePyramid.h"

#include <algorithm>
#include <cmath>

#include "core/src/image/ImageSupplement.h"
#include "core/src/image/matrix/Truncate.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

// The two branches keep the unsigned difference from wrapping. With factor 0.5, going from level 1
// to 3 gives 0.25, and from 3 to 1 gives 4.
double factorBetween(unsigned int to, unsigned int from, double factor) {
    return to >= from ? std::pow(factor, to - from) : 1 / std::pow(factor, from - to);
}

int roundDown(double coordinate) {
    return truncateTo<int>(coordinate < 0 ? coordinate - 0.999 : coordinate);
}

}  // namespace

ImagePyramid::ImagePyramid() = default;
ImagePyramid::ImagePyramid(ImagePyramid&&) noexcept = default;
ImagePyramid& ImagePyramid::operator=(ImagePyramid&&) noexcept = default;
ImagePyramid::~ImagePyramid() = default;

bool ImagePyramid::buildGaussianPyramid(const Image& image, unsigned int levels) {
    // The source may be one of the levels about to be overwritten, so it is copied first. The
    // snapshot is no level, so the second call goes straight to the build.
    if (std::ranges::any_of(_levels, [&](const auto& level) { return level.get() == &image; })) {
        Image snapshot;
        return image.copy(snapshot) && buildGaussianPyramid(snapshot, levels);
    }
    if (!checks::guarded(
            [&] { return ImageSupplement::buildGaussianLevels(_levels, image, levels); })) {
        return false;
    }
    _scaleFactor = 0.5;
    return true;
}

void ImagePyramid::reset() {
    _levels.clear();
}

bool ImagePyramid::copy(ImagePyramid& out) const {
    if (&out == this) return true;
    out.reset();
    for (unsigned int level = 0; level < _levels.size(); ++level) {
        if (!(_levels[level] ? out.setImage(*_levels[level], level) : out.reach(level))) {
            out.reset();
            return false;
        }
    }
    return true;
}

void ImagePyramid::setNumberOfLevels(unsigned int count) {
    // A count of 0 ends up here, so count - 1 below cannot wrap.
    if (count <= _levels.size()) {
        _levels.resize(count);
    } else {
        reach(count - 1);
    }
}

bool ImagePyramid::reach(unsigned int level) {
    return checks::guarded([&] {
        _levels.resize(std::max(_levels.size(), std::size_t{level} + 1));
        return true;
    });
}

// A level past the end leaves `image` untouched, whereas an empty level sets it to null; both give
// false.
bool ImagePyramid::getImage(const Image*& image, unsigned int level) const {
    if (level >= _levels.size()) return false;
    image = _levels[level].get();
    return image != nullptr;
}

bool ImagePyramid::getImage(Image*& image, unsigned int level) {
    if (level >= _levels.size()) return false;
    image = _levels[level].get();
    return image != nullptr;
}

bool ImagePyramid::getImageCopy(Image& out, unsigned int level) const {
    const Image* image = nullptr;
    return getImage(image, level) && image->copy(out);
}

void ImagePyramid::setImage(Image* image, unsigned int level) {
    // Owned from the start, so that the new image is deleted if the list cannot grow.
    std::unique_ptr<Image> owned(image);
    if (!reach(level)) return;
    _levels[level].swap(owned);
    static_cast<void>(owned.release());  // The former image is the caller's now.
}

bool ImagePyramid::setImage(const Image& image, unsigned int level) {
    return reach(level) && checks::guarded([&] {
               if (!_levels[level]) _levels[level] = std::make_unique<Image>();
               return image.copy(*_levels[level]);
           });
}

double ImagePyramid::getScaleFactor(unsigned int to, unsigned int from) const {
    return factorBetween(to, from, _scaleFactor);
}

void ImagePyramid::rescale(unsigned int& outX, unsigned int& outY, unsigned int x, unsigned int y,
                           unsigned int to, unsigned int from, double factor) {
    const double f = factorBetween(to, from, factor);
    outX = truncateTo<unsigned int>(x * f);
    outY = truncateTo<unsigned int>(y * f);
}

// Rounds to the nearest size, unlike the positions above: with f = 0.5, a width of 5 becomes 3,
// but an x of 5 becomes 2.
void ImagePyramid::rescale(Size& out, Size in, unsigned int to, unsigned int from, double factor) {
    const double f = factorBetween(to, from, factor);
    out.set(truncateTo<unsigned int>(in.getWidth() * f + 0.5),
            truncateTo<unsigned int>(in.getHeight() * f + 0.5));
}

void ImagePyramid::rescale(Rectangle& out, const Rectangle& in, unsigned int to, unsigned int from,
                           double factor) {
    const double f = factorBetween(to, from, factor);
    Size size;
    rescale(size, in.getSize(), to, from, factor);
    out.set(roundDown(in.getX() * f), roundDown(in.getY() * f), size);
}

// Gives S * in * S^-1 with S = diag(f, f, 1). With f = 0.5, a translation of 8 becomes 4 and a
// perspective term of 0.001 becomes 0.002, while the other entries stay.
void ImagePyramid::rescale(Homography& out, const Homography& in, unsigned int to,
                           unsigned int from, double factor) {
    const double f = factorBetween(to, from, factor);
    out = in;
    for (unsigned int i = 0; i < 2; ++i) {
        out(i, 2) *= f;
        out(2, i) /= f;
    }
}

}  // namespace quarnel::vision
