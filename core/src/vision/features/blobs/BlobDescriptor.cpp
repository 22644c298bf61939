#include "core/src/vision/features/blobs/BlobDescriptor.h"

#include <array>
#include <cmath>
#include <numbers>

#include "core/src/vision/features/Normalise.h"

namespace quarnel::vision {
namespace {

constexpr double kFullTurn = 2 * std::numbers::pi;

// Distances are in samples, which lie one scale apart.
constexpr int kOrientationRadius = 6;
constexpr int kDescriptorRadius = 10;
constexpr int kCellSide = 5;

constexpr double kSectorWidth = std::numbers::pi / 3;
constexpr double kSectorStep = 0.15;
constexpr int kSectors = 42;

struct Vector {
    double x = 0;
    double y = 0;

    double squaredLength() const { return x * x + y * y; }
    /// From the x axis towards the y axis, from 0 to a full turn.
    double angle() const {
        const double angle = std::atan2(y, x);
        return angle < 0 ? angle + kFullTurn : angle;
    }
};

/// Gaussian weights of the samples around a blob, which also bring grey levels to 0 to 1.
class Weights {
public:
    Weights(double sigma, int radius) : _radius(radius) {
        _values.setToGaussianFilter(sigma, 2 * radius + 1);
        _values *= kGreyUnit;
    }
    double operator()(int i, int j) const { return _values(j + _radius, i + _radius); }

private:
    int _radius;
    Matrix<double> _values;
};

/// The squares have even sides, and so their middles between pixels. This is the first pixel past
/// the middle that is nearest to a position. Centred on a pixel, squares would lie half a pixel
/// beside it, and on another side of it in a turned picture.
int pastMiddle(double position) {
    return static_cast<int>(std::floor(position + 1));
}

/// Right minus left half, and lower minus upper half, of a square; (x, y) is past its middle.
Vector haarResponse(const IntegralImage& grey, int x, int y, int half, double weight) {
    const int whole = grey.clippedSum(y - half, x - half, 2 * half, 2 * half);
    return {(2 * grey.clippedSum(y - half, x, 2 * half, half) - whole) * weight,
            (2 * grey.clippedSum(y, x - half, half, 2 * half) - whole) * weight};
}

/// Where a blob is sampled.
struct Patch {
    double x;
    double y;
    double scale;
    int wholeScale;
    bool isUpright;

    /// Upright blobs are centred on a pixel, and so are their squares; stored descriptors depend on
    /// that.
    int pixelAt(double position) const {
        return isUpright ? static_cast<int>(position + 0.5) : pastMiddle(position);
    }
};

using SectorSums = std::array<Vector, kSectors>;

/// Adds a response to every sector that holds its direction. Sectors overlap, and exclude their
/// ends.
void addToSectors(SectorSums& sums, const Vector& response) {
    const double angle = response.angle();
    if (angle == 0) return;
    constexpr int kOverlapping = static_cast<int>(kSectorWidth / kSectorStep) + 2;
    const auto latest = static_cast<int>(angle / kSectorStep);
    for (int i = latest; i > latest - kOverlapping; --i) {
        const int sector = i < 0 ? i + kSectors : i;
        const double beyondStart = angle - sector * kSectorStep + (i < 0 ? kFullTurn : 0);
        if (beyondStart > 0 && beyondStart < kSectorWidth) {
            sums[sector].x += response.x;
            sums[sector].y += response.y;
        }
    }
}

/// The direction of the largest sum of the responses within one sector.
double findOrientation(const Patch& patch, const IntegralImage& grey) {
    static const Weights weights(2.0, kOrientationRadius);
    const int step = patch.wholeScale;
    const int x = pastMiddle(patch.x);
    const int y = pastMiddle(patch.y);
    SectorSums sums;
    for (int i = -kOrientationRadius; i <= kOrientationRadius; ++i) {
        for (int j = -kOrientationRadius; j <= kOrientationRadius; ++j) {
            if (i * i + j * j >= kOrientationRadius * kOrientationRadius) continue;
            addToSectors(sums,
                         haarResponse(grey, x + i * step, y + j * step, 2 * step, weights(i, j)));
        }
    }
    return std::ranges::max_element(sums, {}, &Vector::squaredLength)->angle();
}

/// The sums of dx, dy, |dx| and |dy| over one cell of the descriptor.
class CellSums {
public:
    explicit CellSums(bool extended) : _extended(extended) {}

    /// An extended cell has a second set of sums. It receives a component while the first set's
    /// sum of the other component is negative; stored descriptors depend on that.
    void add(double dx, double dy) {
        addComponent(0, dx);
        addComponent(1, dy);
    }

    void appendTo(std::vector<double>& descriptor) const {
        descriptor.insert(descriptor.end(), _sums.begin(), _sums.begin() + (_extended ? 8 : 4));
    }

private:
    void addComponent(int axis, double value) {
        const int set = _extended && _sums[1 - axis] < 0 ? 4 : 0;
        _sums[set + axis] += value;
        _sums[set + axis + 2] += std::abs(value);
    }

    bool _extended;
    std::array<double, 8> _sums{};
};

bool isExcluded(const Mask* mask, unsigned int x, unsigned int y) {
    return mask && x < mask->getWidth() && y < mask->getHeight() && !mask->getValue(x, y);
}

/// Sums the cell whose first sample is (left, top) on the grid turned to `axis`.
bool sumCell(CellSums& sums, int left, int top, const Patch& patch, const Vector& axis,
             const IntegralImage& grey, const Mask* mask) {
    static const Weights weights(3.3, kDescriptorRadius);
    for (int i = left; i < left + kCellSide; ++i) {
        for (int j = top; j < top + kCellSide; ++j) {
            const double along = i * patch.scale;
            const double across = j * patch.scale;
            const int x = patch.pixelAt(patch.x + along * axis.x - across * axis.y);
            const int y = patch.pixelAt(patch.y + across * axis.x + along * axis.y);
            if (isExcluded(mask, x, y)) return false;
            // The grid is turned into the image; the response is turned back onto the grid.
            const Vector r = haarResponse(grey, x, y, patch.wholeScale, weights(i, j));
            sums.add(r.x * axis.x + r.y * axis.y, r.y * axis.x - r.x * axis.y);
        }
    }
    return true;
}

}  // namespace

bool calculateDescriptor(Feature& blob, const IntegralImage& grey, const Mask* mask,
                         const DescriptorOptions& options) {
    const double scale = options.halfScale ? blob.getScale() / 2 : blob.getScale();
    Patch patch{blob.getU(), blob.getV(), scale, static_cast<int>(scale + 0.5),
                !options.orientation};
    if (patch.isUpright) {
        patch.x = patch.pixelAt(patch.x);
        patch.y = patch.pixelAt(patch.y);
    }
    const double orientation = options.orientation ? findOrientation(patch, grey) : 0;
    const Vector axis{std::cos(orientation), std::sin(orientation)};

    std::vector<double> descriptor;
    descriptor.reserve(options.extended ? 128 : 64);
    for (int left = -kDescriptorRadius; left < kDescriptorRadius; left += kCellSide) {
        for (int top = -kDescriptorRadius; top < kDescriptorRadius; top += kCellSide) {
            CellSums sums(options.extended);
            if (!sumCell(sums, left, top, patch, axis, grey, mask)) return false;
            sums.appendTo(descriptor);
        }
    }
    if (options.normalise) normaliseDescriptor(descriptor);
    blob.setOrientation(orientation);
    blob.setDescriptor(std::move(descriptor));
    return true;
}

}  // namespace quarnel::vision
