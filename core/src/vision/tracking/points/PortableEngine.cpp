/*
 * Follows point features from one frame to the next by shifting a small window until its pixels
 * match. Two pyramids hold the older and the newer frame; an update swaps them and fills the
 * newer, so tracking needs an initialization and then an update. A feature is searched from the
 * coarsest level down to full size, each level starting from the estimate so far. It is then
 * searched backwards from where it was found, and stays tracked only if it returns close to its
 * start.
 */
#include <cmath>
#include <optional>
#include <utility>

#include "core/src/image/Planes.h"
#include "core/src/image/kernels/PointFlow.h"
#include "core/src/vision/tracking/points/LazyPyramid.h"
#include "core/src/vision/tracking/points/TrackingEngine.h"

namespace quarnel::vision {
namespace {

using Position = Point<double>;
using enum LazyPyramid::Quantity;

/// A gradient matrix with a smaller determinant cannot be solved.
constexpr double kDeterminantFloor = 1e-9;
/// By how much the unscaled Sobel filter overstates a slope.
constexpr double kSobelGain = 8;

/// The search for one feature, which it moves.
class Search {
public:
    // The feature's position at this moment is its place in `from`, so a search must be made
    // before the feature is moved. Half sizes round down and the window spans both sides of the
    // centre: a width of 7 gives 3 and thus 7 samples, a width of 8 gives 4 and thus 9.
    Search(Feature& feature, LazyPyramid& from, LazyPyramid& to,
           const TrackingEngine::Limits& limits)
        : _feature(feature),
          _from(from),
          _to(to),
          _limits(limits),
          _start(feature.getPosition()),
          _halfWidth(static_cast<int>(feature.getWidth() / 2)),
          _halfHeight(static_cast<int>(feature.getHeight() / 2)) {}

    void run(const Position& offset) {
        _feature.setPosition(_start + offset);
        // Coarse levels only bring the estimate closer, so their failure is ignored. Full size
        // must succeed, and the window must still fit after the last step, because the residue is
        // read there.
        for (int level = _from.getNumberOfLevels() - 1; level > 0; --level) searchLevel(level);
        if (!searchLevel(0) || !fits(_to, 0, _feature.getPosition())) _feature.setTracked(false);
        if (!_feature.isTracked()) return;
        _feature.setResidue(measureResidue());
        if (_feature.getResidue() > _limits.maximumResidue) _feature.setTracked(false);
    }

private:
    bool fits(const LazyPyramid& frame, int level, const Position& centre) const {
        // A width or height below 2 halves to 0, and such a feature is lost.
        return _halfWidth > 0 && _halfHeight > 0 &&
               frame.holdsWindow(level, centre.getX(), centre.getY(), _halfWidth, _halfHeight);
    }

    template <typename Visit>
    void forEachOffset(Visit visit) const {
        for (int j = -_halfHeight; j <= _halfHeight; ++j) {
            for (int i = -_halfWidth; i <= _halfWidth; ++i) visit(i, j);
        }
    }

    /// False if the window leaves a frame or has no texture.
    bool searchLevel(int level) {
        // At level 2 the scale is 4: the place (100, 60) becomes (25, 15), and a step of 0.5 moves
        // the feature by 2 pixels. The minimum displacement is thus compared in pixels of the
        // level.
        const double scale = 1U << level;
        const Position origin = _start * (1 / scale);
        Position estimate = _feature.getPosition() * (1 / scale);
        if (!fits(_from, level, origin)) return false;
        for (unsigned int iteration = 0; fits(_to, level, estimate); ++iteration) {
            const std::optional<Position> step = solve(level, origin, estimate);
            if (step) estimate = estimate + *step;
            const bool settled = !step || step->getLength() < _limits.minimumDisplacement;
            if (!settled && iteration < _limits.maximumIterations) continue;
            // A coarse level that does not settle is not trusted.
            if (settled || level == 0) _feature.setPosition(estimate * scale);
            // At full size an estimate that has not settled still counts as found; only a missing
            // step fails.
            return step.has_value();
        }
        return false;
    }

    // One Gauss-Newton step: the sums over the window form two linear equations for the shift that
    // best explains the pixel differences. The gradients are those of `_to` around the estimate,
    // so they change with each step.
    std::optional<Position> solve(int level, const Position& origin, const Position& estimate) {
        double xx = 0, yy = 0, xy = 0, ex = 0, ey = 0;
        forEachOffset([&](int i, int j) {
            const auto current = [&](LazyPyramid::Quantity quantity) {
                return _to.interpolate(quantity, level, estimate.getX() + i, estimate.getY() + j);
            };
            const double wanted =
                _from.interpolate(kPixel, level, origin.getX() + i, origin.getY() + j);
            // The difference is scaled like the gradients, so that the gain cancels. Along one
            // axis, a slope of 5 and a difference of 10 give 80 * 40 / (40 * 40) = 2, which is 10
            // / 5.
            const double error = kSobelGain * (wanted - current(kPixel));
            const double gx = current(kGradientX);
            const double gy = current(kGradientY);
            xx += gx * gx;
            yy += gy * gy;
            xy += gx * gy;
            ex += error * gx;
            ey += error * gy;
        });
        const double determinant = xx * yy - xy * xy;
        if (determinant < kDeterminantFloor) return std::nullopt;
        return Position((yy * ex - xy * ey) / determinant, (xx * ey - xy * ex) / determinant);
    }

    double measureResidue() {
        double squares = 0;
        forEachOffset([&](int i, int j) {
            const auto nearest = [&](LazyPyramid& frame, const Position& centre) {
                return frame.at(kPixel, 0, static_cast<int>(centre.getX() + 0.5) + i,
                                static_cast<int>(centre.getY() + 0.5) + j);
            };
            const double difference = nearest(_to, _feature.getPosition()) - nearest(_from, _start);
            squares += difference * difference;
        });
        return std::sqrt(squares / ((2.0 * _halfWidth + 1) * (2.0 * _halfHeight + 1)));
    }

    Feature& _feature;
    LazyPyramid& _from;
    LazyPyramid& _to;
    const TrackingEngine::Limits& _limits;
    const Position _start;
    const int _halfWidth;
    const int _halfHeight;
};

class PortableEngine : public TrackingEngine {
public:
    bool initialize(const Image& frame, unsigned int levels) override {
        return _previous->allocate(frame.getSize(), levels) &&
               _current->allocate(frame.getSize(), levels) &&
               _current->setFrame(frame, planes::bounds(frame));
    }

    Update update(const Image& frame, const Rectangle& region) override {
        if (frame.getSize() != _current->getSize()) return Update::NeedsInitializing;
        // The pyramid of the oldest frame is reused for the new one. A frame of another size has
        // already returned, with both pyramids as they were.
        std::swap(_previous, _current);
        return _current->setFrame(frame, region) ? Update::Done : Update::Failed;
    }

    void track(std::list<Feature>& features, std::list<double>* distances,
               const Point<double>& offset, const Limits& limits) override {
        for (Feature& feature : features) {
            const Position start = feature.getPosition();
            Search(feature, *_previous, *_current, limits).run(offset);
            const double wayBack = trackBack(feature, start, limits);
            // Put this way round, the test also fails for a distance that is not a number. A
            // distance that is too long is still reported as measured.
            if (!(wayBack >= 0 && wayBack <= PointFlow::kLongestWayBack)) feature.setTracked(false);
            if (distances) distances->push_back(wayBack);
        }
    }

private:
    // The feature is a copy, so the way back does not move the caller's. The offset makes the
    // search begin at `start`: for a move from (10, 10) to (14, 10) it is (-4, 0).
    double trackBack(Feature feature, const Position& start, const Limits& limits) {
        const Position way = start - feature.getPosition();
        if (feature.isTracked()) Search(feature, *_current, *_previous, limits).run(way);
        return feature.isTracked() ? (feature.getPosition() - start).getLength() : kNoDistance;
    }

    std::unique_ptr<LazyPyramid> _previous = std::make_unique<LazyPyramid>();
    std::unique_ptr<LazyPyramid> _current = std::make_unique<LazyPyramid>();
};

}  // namespace

std::unique_ptr<TrackingEngine> makePortableEngine() {
    return std::make_unique<PortableEngine>();
}

}  // namespace quarnel::vision
