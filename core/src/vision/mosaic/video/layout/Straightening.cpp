/*
 * Chooses a plane for a set of homographies by trying candidates and applying the best to the
 * whole set. DistortionSearch maps the frames once and then rates each offered map by how much it
 * changes their areas; the reference frame, the virtual rotation and the plain cost all go through
 * it. The mosaic's height is instead minimised over turns in the plane, which leave areas as they
 * are.
 */
#include "core/src/vision/mosaic/video/layout/Straightening.h"

#include <Eigen/LU>
#include <cmath>

namespace Tarrow {
namespace {

/// Finds, among the maps that it is offered, the first that distorts a set of frames least.
class DistortionSearch {
public:
    DistortionSearch(const FrameRect& rect, const Homographies& set) : _area(areaOf(rect)) {
        for (const Homography& H : set) _frames.emplace_back(H, rect);
    }

    /// True when `M` is the best so far. A worse one is given up as soon as that shows.
    bool offer(const Homography& M) {
        double sum = 0;
        for (const MappedFrame& frame : _frames) {
            const MappedFrame mapped = frame.mappedBy(M);
            if (mapped.crossesHorizon()) return false;
            const double ratio = mapped.area() / _area;
            // Growing and shrinking count alike: ratios of 2 and 1/2 both give an excess of 1.
            const double excess = std::max(ratio, 1 / ratio) - 1;
            sum += excess * excess;
            // The sum can only grow, so the rest of the frames need no look. Written this way
            // round, the test also rejects NaN, and a tie leaves the earlier map in place.
            if (!(sum < _bestSum)) return false;
        }
        if (_frames.empty()) return false;
        _bestSum = sum;
        _best = M;
        return true;
    }

    bool hasFound() const { return _bestSum < kInfiniteCost; }
    // An empty set never finds a map, so this does not divide by zero.
    double bestCost() const { return hasFound() ? _bestSum / _frames.size() : kInfiniteCost; }
    /// The identity until one is found.
    const Homography& best() const { return _best; }

private:
    double _area;
    std::vector<MappedFrame> _frames;
    double _bestSum = kInfiniteCost;
    Homography _best = Homography::Identity();
};

tnl_matrix_3x3 aboutVertical(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    return tnl_matrix_3x3{{c, 0, s}, {0, 1, 0}, {-s, 0, c}};
}

tnl_matrix_3x3 aboutHorizontal(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    return tnl_matrix_3x3{{1, 0, 0}, {0, c, s}, {0, -s, c}};
}

Homography inPlane(int degrees) {
    const double angle = degrees * 3.1415927 / 180;
    const double c = std::cos(angle), s = std::sin(angle);
    return Homography{{c, s, 0}, {-s, c, 0}, {0, 0, 1}};
}

Homography virtualRotation(double a, double b, const tnl_matrix_3x3& K) {
    // Read from the right: pixels become rays, turn about the horizontal axis, then about the
    // vertical one, and become pixels again.
    return K * (aboutVertical(a) * aboutHorizontal(b)) * K.inverse();
}

}  // namespace

double ScaleDistortionCost(int x, int y, int width, int height, const Homographies& set) {
    DistortionSearch search(FrameRect::from_corners(x, y, x + width, y + height), set);
    search.offer(Homography::Identity());
    return search.bestCost();
}

bool ChooseReferenceFrame(const FrameRect& rect, int& index, double& cost, Homographies& set) {
    DistortionSearch search(rect, set);
    index = 0;
    for (int i = 0; i < std::ssize(set); ++i) {
        // The inverse takes frame i to the identity. As offer() is true only for a new best, the
        // last index stored is that of the winner; it stays 0 if there is none.
        if (search.offer(set[i].inverse())) index = i;
    }
    cost = search.bestCost();
    if (search.hasFound()) applyToAll(search.best(), set);
    return search.hasFound();
}

void ApplyVirtualRotation(double a, double b, const tnl_matrix_3x3& K, Homographies& set) {
    applyToAll(virtualRotation(a, b, K), set);
}

void RectifyByVirtualRotation(const FrameRect& rect, Homographies& set) {
    constexpr double kStep = 0.05;
    constexpr int kFocalLengths = 19;
    constexpr int kAngles = 40;  // from -1 radian
    const double width = rect.width(), height = rect.height();

    DistortionSearch search(rect, set);
    for (int f = 1; f <= kFocalLengths; ++f) {
        // The focal length runs from 20 widths at f = 1 down to 1.05 at f = 19, and both angles
        // from -1 to 0.95 radians. That makes 30400 offers, which the early exit in offer() keeps
        // affordable.
        const tnl_matrix_3x3 K = scaleAndShift(width / (f * kStep), width / 2, height / 2);
        for (int a = 0; a < kAngles; ++a) {
            for (int b = 0; b < kAngles; ++b) {
                search.offer(virtualRotation(a * kStep - 1, b * kStep - 1, K));
            }
        }
    }
    // If every candidate crosses the horizon, this is the identity and the plane stays the same.
    applyToAll(search.best(), set);
}

void MinimiseMosaicHeight(const FrameRect& rect, Homographies& set) {
    Homography best = Homography::Identity();
    double leastHeight = 1e8;
    // Half a turn is enough, since turning a box by 180 degrees keeps its height. Each try starts
    // from the untouched set, so no rounding adds up.
    for (int degrees = -90; degrees < 90; degrees += 5) {
        Homographies turned = set;
        applyToAll(inPlane(degrees), turned);
        const Box box = MosaicBoundingBox(rect, turned);
        if (!(box.height() < leastHeight)) continue;
        leastHeight = box.height();
        best = scaleAndShift(1, -box.width() / 2, -box.height() / 2) * inPlane(degrees);
    }
    applyToAll(best, set);
}

}  // namespace Tarrow
