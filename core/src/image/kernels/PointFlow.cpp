#include "core/src/image/kernels/PointFlow.h"

#include <algorithm>

#include "libs/numerics/tnl_median.h"

namespace quarnel {
namespace {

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
    : _forward(search), _backward(search) {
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
        const double wayBack = there[i] && back[i] ? (origins[i] - starts[i]).norm() : -1;
        tracks.push_back({ends[i], residues[i], wayBack});
    }
    return tracks;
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
