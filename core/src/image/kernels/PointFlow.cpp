#include "core/src/image/kernels/PointFlow.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "libs/imagecore/primitives/Views.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel {
namespace {

using Patch = cv::Mat_<float>;

/// The grey levels around a place, without their mean.
Patch cutPatch(const tic_grey_image& image, const tnl_vector_2& middle, int window) {
    Patch patch;
    cv::getRectSubPix(tic_ipp::mat(image), {window, window}, cv::Point2d(middle.x(), middle.y()),
                      patch, CV_32F);
    patch.convertTo(patch, CV_32F, 1, -cv::mean(patch)[0]);  // faster than to subtract it
    return patch;
}

/// All pixels of white noise, but the fewer the smoother a patch is.
double countIndependentPixels(const Patch& patch) {
    const int last = patch.cols - 1;
    const double across =
        cv::norm(patch.colRange(1, patch.cols), patch.colRange(0, last), cv::NORM_L2SQR);
    const double down =
        cv::norm(patch.rowRange(1, patch.rows), patch.rowRange(0, last), cv::NORM_L2SQR);
    const double share = std::sqrt(across * down) / (2 * cv::norm(patch, cv::NORM_L2SQR));
    return static_cast<double>(patch.total()) * std::min(share, 1.0);
}

/// Whether one is like the other, but for its brightness and contrast, and not by chance: the
/// search leads to where even noise is most alike.
bool resemble(const Patch& before, const Patch& now) {
    constexpr double kDeviations = 4;  // of Fisher's transform of a correlation
    constexpr double kLeast = 0.3, kEnough = 0.9;
    const double correlation = before.dot(now) / (cv::norm(before) * cv::norm(now));
    if (!(correlation > kLeast) || correlation > kEnough) return correlation > kEnough;
    return std::atanh(correlation) * std::sqrt(countIndependentPixels(before)) > kDeviations;
}

/// How the points around a place moved, of those that were surely followed.
class CommonMotion {
public:
    CommonMotion(const PointFlow::Points& starts, const std::vector<PointFlow::Track>& tracks) {
        for (std::size_t i = 0; i < starts.size(); ++i) {
            if (tracks[i].isSure()) _guides.push_back({starts[i], tracks[i].end - starts[i]});
        }
        thinOut();
    }

    bool isKnown() const { return std::ssize(_guides) > kNeighbours; }

    tnl_vector_2 at(const tnl_vector_2& place) {
        const auto distance = [&](const Guide& guide) {
            return (guide.place - place).squaredNorm();
        };
        std::ranges::nth_element(_guides, _guides.begin() + kNeighbours, {}, distance);
        std::vector<double> across, down;
        for (int i = 0; i < kNeighbours; ++i) {
            across.push_back(_guides[i].motion.x());
            down.push_back(_guides[i].motion.y());
        }
        return {tnl_median(across), tnl_median(down)};
    }

private:
    /// Enough for some of them to be wrong.
    static constexpr int kNeighbours = 7;
    /// So many tell the motion everywhere; with more, the time would grow with their square.
    static constexpr std::size_t kMostGuides = 100;

    struct Guide {
        tnl_vector_2 place, motion;
    };

    void thinOut() {
        const std::size_t step = 1 + _guides.size() / kMostGuides;
        std::size_t kept = 0;
        for (std::size_t i = 0; i < _guides.size(); i += step) _guides[kept++] = _guides[i];
        _guides.resize(kept);
    }

    std::vector<Guide> _guides;
};

}  // namespace

PointFlow::PointFlow(const tic_multiscale_lucas_kanade_ipp& search,
                     const tic_grey_pyramid& previous, const tic_grey_pyramid& current)
    : _forward(search), _backward(search), _previous(previous[0]), _current(current[0]) {
    _forward.set_pyramids(previous, current);
    _backward.set_pyramids(current, previous);
}

std::vector<PointFlow::Track> PointFlow::follow(const Points& starts, const Points& guesses) const {
    std::vector<Track> tracks = followThereAndBack(starts, guesses);
    seekStrays(starts, tracks);
    return tracks;
}

std::vector<PointFlow::Track> PointFlow::followThereAndBack(const Points& starts,
                                                            const Points& guesses) const {
    Points ends, origins;
    std::vector<bool> there, back;
    std::vector<float> residues, residuesBack;
    _forward.track(starts, guesses, ends, there, residues);
    _backward.track(ends, starts, origins, back, residuesBack);
    std::vector<Track> tracks;
    for (std::size_t i = 0; i < starts.size(); ++i) {
        const bool isFound = there[i] && back[i] && areAlike(starts[i], ends[i]);
        const double wayBack = isFound ? (origins[i] - starts[i]).norm() : -1;
        tracks.push_back({ends[i], residues[i], wayBack});
    }
    return tracks;
}

bool PointFlow::areAlike(const tnl_vector_2& start, const tnl_vector_2& end) const {
    const int window = _forward.window_size();
    return resemble(cutPatch(_previous, start, window), cutPatch(_current, end, window));
}

/// A fast or repeating picture misleads the search for single points, but rarely for most.
void PointFlow::seekStrays(const Points& starts, std::vector<Track>& tracks) const {
    constexpr double kTogether = 3;  // pixels, by which neighbours may move apart
    CommonMotion motion(starts, tracks);
    if (!motion.isKnown()) return;

    std::vector<std::size_t> strays;
    Points origins, guesses;
    for (std::size_t i = 0; i < starts.size(); ++i) {
        if (!starts[i].allFinite()) continue;
        const tnl_vector_2 guess = starts[i] + motion.at(starts[i]);
        if (tracks[i].isSure() && (tracks[i].end - guess).norm() < kTogether) continue;
        strays.push_back(i);
        origins.push_back(starts[i]);
        guesses.push_back(guess);
    }
    if (strays.empty()) return;

    PointFlow search = *this;
    search._forward.set_exposure_constant(true);
    search._backward.set_exposure_constant(true);
    const std::vector<Track> rejoined = search.followThereAndBack(origins, guesses);
    auto found = rejoined.begin();
    for (const std::size_t stray : strays) {
        Track& track = tracks[stray];
        if (found->isSure() && (!track.isSure() || found->residue < track.residue)) track = *found;
        ++found;
    }
}

}  // namespace quarnel
