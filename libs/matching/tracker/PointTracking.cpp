// The first stages of a pipeline's step: following points into the current frame.

#include <complex>

#include "libs/matching/features/Median.h"
#include "libs/matching/tracker/TrackingPipeline.h"
#include "libs/numerics/timing/Timer.h"

namespace Tessel {

namespace {

bool isInside(const tnl_vector_2& point, const tic_rectangle<int>& region) {
    const double column = std::trunc(point.x()), row = std::trunc(point.y());
    return region.x0 <= column && column < region.x1 && region.y0 <= row && row < region.y1;
}

using Complex = std::complex<double>;

Complex asComplex(const tnl_vector_2& point) {
    return {point.x(), point.y()};
}

/// How far tracking misplaces a point whose surroundings turn and grow by the factor `1 + change`:
/// it finds the shift that suits the whole window, in which each pixel moves otherwise.
Complex misplacement(const tic_grey_image& image, const Complex& point, const Complex& change,
                     int window) {
    const int reach = window / 2;
    const int column = std::lround(point.real()), row = std::lround(point.imag());
    if (column <= reach || row <= reach || column + reach + 1 >= image.width() ||
        row + reach + 1 >= image.height()) {
        return 0;
    }
    double xx = 0, xy = 0, yy = 0, x = 0, y = 0;
    for (int v = row - reach; v <= row + reach; ++v) {
        for (int u = column - reach; u <= column + reach; ++u) {
            const double gx = image.row(v)[u + 1] - image.row(v)[u - 1];
            const double gy = image.row(v + 1)[u] - image.row(v - 1)[u];
            const Complex move = change * (Complex(u, v) - point);
            const double along = gx * move.real() + gy * move.imag();
            xx += gx * gx;
            xy += gx * gy;
            yy += gy * gy;
            x += gx * along;
            y += gy * along;
        }
    }
    const double determinant = xx * yy - xy * xy;
    if (determinant <= 0) return 0;
    return {(yy * x - xy * y) / determinant, (xx * y - xy * x) / determinant};
}

}  // namespace

tnl_vector_2 TrackingPipeline::estimateShift() {
    const Timer timer(true);
    _correlator.setCurrent(_curPyramid[_curPyramid.n_levels() - 1]);
    if (_frameCount == 0) return {0, 0};

    float dx, dy, peak, secondPeak;
    _correlator.correlate();
    _correlator.getShift(dx, dy);
    _correlator.getPeaks(peak, secondPeak);
    if (peak > 0) _stats.correlation = 1 - secondPeak / peak;
    _stats.msCorrelation = timer.elapsed_ms();
    return std::ldexp(1.0, _curPyramid.n_levels() - 1) * tnl_vector_2(dx, dy);
}

void TrackingPipeline::loadPreviousTracks() {
    _tracks->getPoints(_prevFrame, 2, _prevPoints);
}

void TrackingPipeline::trackPoints(const tnl_vector_2& shift) {
    const Timer timer(true);
    _tracked.clear();
    for (const TrackPoint& point : _prevPoints) {
        _tracked.push_back({point.id, atLevel(point, _params.finestLevel), {0, 0}});
    }
    for (const tnl_vector_2& corner : _newPoints) {
        _tracked.push_back({TrackSet::kNoId, corner, {0, 0}});
    }
    const float total = _tracked.size();
    if (total == 0) return;

    _lk->set_window_size(_params.lkWindow);
    trackBackward(trackForward(shift));
    _stats.lkLostFraction = (total - _tracked.size()) / total;
    _stats.msTracking = timer.elapsed_ms();
}

// Returns the residuals of the points that it keeps.
std::vector<float> TrackingPipeline::trackForward(const tnl_vector_2& shift) {
    std::vector<tnl_vector_2> starts, guesses, ends;
    for (const Tracked& point : _tracked) {
        starts.push_back(point.prev);
        guesses.push_back(point.prev + shift);
    }
    std::vector<bool> found;
    std::vector<float> residuals, keptResiduals;
    _lk->set_pyramids(_prevPyramid, _curPyramid);
    _lk->track(starts, guesses, ends, found, residuals);

    std::vector<Tracked> kept;
    for (std::size_t i = 0; i < found.size(); ++i) {
        if (found[i] && isInside(ends[i], _region) && residuals[i] <= _params.lkMaxResidual) {
            kept.push_back({_tracked[i].id, starts[i], ends[i]});
            keptResiduals.push_back(residuals[i]);
        }
    }
    _tracked = std::move(kept);
    return keptResiduals;
}

// Keeps the points that, followed back, return to where they came from.
void TrackingPipeline::trackBackward(const std::vector<float>& forwardResiduals) {
    std::vector<tnl_vector_2> starts, origins, ends;
    for (const Tracked& point : _tracked) {
        starts.push_back(point.cur);
        origins.push_back(point.prev);
    }
    std::vector<bool> found;
    std::vector<float> residuals;
    _lk->set_pyramids(_curPyramid, _prevPyramid);
    _lk->track(starts, origins, ends, found, residuals);

    std::vector<Tracked> kept;
    std::vector<float> allResiduals, squaredMisses;
    for (std::size_t i = 0; i < found.size(); ++i) {
        if (!found[i]) continue;
        const double miss = (ends[i] - origins[i]).norm();
        squaredMisses.push_back(miss * miss);
        allResiduals.insert(allResiduals.end(), {forwardResiduals[i], residuals[i]});
        if (residuals[i] <= _params.lkMaxResidual && miss <= _params.lkMaxForwardBackward) {
            kept.push_back(_tracked[i]);
        }
    }
    _tracked = std::move(kept);
    _stats.lkResidual = median(std::move(allResiduals));
    _stats.lkForwardBackward = std::sqrt(median(std::move(squaredMisses)));
}

// Below an orbiting aircraft the error is small in each frame, but always goes the same way.
void TrackingPipeline::allowForTurning() {
    Complex from, to;
    for (const Tracked& point : _tracked) {
        from += asComplex(point.prev) / double(_tracked.size());
        to += asComplex(point.cur) / double(_tracked.size());
    }
    Complex factor;
    double spread = 0;
    for (const Tracked& point : _tracked) {
        const Complex offset = asComplex(point.prev) - from;
        factor += std::conj(offset) * (asComplex(point.cur) - to);
        spread += std::norm(offset);
    }
    if (spread == 0) return;
    for (Tracked& point : _tracked) {
        const Complex miss = misplacement(_prevPyramid[0], asComplex(point.prev),
                                          factor / spread - 1.0, _params.lkWindow);
        point.cur -= tnl_vector_2(miss.real(), miss.imag());
    }
}

}  // namespace Tessel
