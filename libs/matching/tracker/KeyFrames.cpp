// The last stages of a pipeline's step: deciding on a key frame, and topping up the corners there.

#include <algorithm>
#include <boost/format.hpp>

#include "libs/matching/tracker/TrackingPipeline.h"
#include "libs/multiview/geometry/HomographyErrorMetrics.h"
#include "libs/multiview/solvers/HomographyLinearAlgo.h"
#include "libs/numerics/timing/Timer.h"

namespace Tessel {

namespace {

constexpr std::size_t kMinTracksForOverlap = 25;
/// In pixels, from live tracks to where corners are sought. The detector keeps 4 more from a mask.
constexpr int kTrackClearance = 4;

std::string describe(const char* format, auto value, auto limit) {
    // The classic locale keeps the decimal point the same whatever the global locale is.
    return (boost::format(format, std::locale::classic()) % value % limit).str();
}

}  // namespace

void TrackingPipeline::measureKeyFrameChange() {
    if (_frameCount < 2) {
        _gap = 0;
        // Without an earlier frame to compare, these values stand for no change, so neither decay
        // nor overlap calls for a key frame.
        _decay = _overlap = 1;
        return;
    }
    _stats.gap = _gap = _curFrame - _keyFrame;

    std::vector<std::uint32_t> keyIds;
    std::vector<TrackPoint> then, now;
    _tracks->getIds(_keyFrame, 2, keyIds);
    _tracks->getMatches(_keyFrame, _curFrame, 2, then, now);
    // The share of the key frame's tracks that are still alive: 150 of 200 give 0.75. A key frame
    // without tracks leaves the former value.
    if (!keyIds.empty()) _decay = double(then.size()) / keyIds.size();
    _stats.decay = _decay;
    // Too few pairs leave `_overlap` at its former value, which `findKeyFrameCause` then still
    // uses.
    if (then.size() < kMinTracksForOverlap) return;

    // Both sides are brought to level 0 because the overlap is measured against the full frame's
    // width and height.
    std::vector<tnl_vector_2> from, to;
    for (const TrackPoint& point : then) from.push_back(atLevel(point, 0));
    for (const TrackPoint& point : now) to.push_back(atLevel(point, 0));
    _stats.overlap = _overlap = MultiView::HomographyOverlap(
        HomographyLinearAlgo::ComputeDLT(from, to), 0, 0, _params.width, _params.height);
}

// Gives the first cause that applies, or an empty string, which `updateKeyFrame` takes as no key
// frame. The limits themselves are still allowed: a gap equal to `maxGap` causes nothing.
std::string TrackingPipeline::findKeyFrameCause() const {
    const int maxGap = framesFor(_params.keyFrameMaxGap);
    if (_tracked.empty()) return "no active tracks";
    if (_gap > maxGap) return describe("frame gap %i > %i", _gap, maxGap);
    if (_decay < _params.keyFrameMinDecay) {
        return describe("track decay %.3f < %.3f", _decay, _params.keyFrameMinDecay);
    }
    if (_overlap < _params.keyFrameMinOverlap) {
        return describe("overlap %.3f < %.3f", _overlap, _params.keyFrameMinOverlap);
    }
    return {};
}

void TrackingPipeline::updateKeyFrame() {
    const Timer timer(true);
    _keyFrameCause = findKeyFrameCause();
    if (_keyFrameCause.empty()) return;

    const tic_grey_image& image = _curPyramid[0];
    const double byDensity = image.width() * _params.featureDensity * image.height();
    // The density applies to the finest tracked level, not to the full frame. An image of 960 by
    // 540 at a density of 0.001 wants 518 corners, the fraction being cut off, unless
    // `maxFeatures` is lower.
    const int wanted = std::fmax(std::fmin(byDensity, _params.maxFeatures), 0);
    // The signed size lets the difference go below zero when there are more tracks than wanted;
    // detection is then skipped.
    if (const int missing = wanted - std::ssize(_tracked); missing > 0) {
        buildFeatureMask();
        _detector->setMask(_featureMask);
        _detector->setRegion(_region);
        _detector->setFeatureCount(missing);
        _detector->detect(image);
        const FeatureSetPtr corners = _detector->features();
        for (int i = 0; i < corners->size(); ++i) {
            // The corners have no ids yet. `trackPoints` takes them up from `_newPoints` together
            // with the known tracks.
            _newPoints.emplace_back(corners->feature(i).x, corners->feature(i).y);
        }
        _stats.added = corners->size();
        _stats.addedFraction = double(_stats.added) / missing;
    }
    // Set even when no corner was sought or found, so that gap, decay and overlap are measured
    // from this frame on.
    _keyFrame = _curFrame;
    _stats.msKeyFrame = timer.elapsed_ms();
}

void TrackingPipeline::buildFeatureMask() {
    if (_userMask.empty()) {
        _featureMask.resize(_curPyramid.level_width(0), _curPyramid.level_height(0));
        _featureMask.fill(255);
    } else {
        // A copy, since the squares cleared below must not mark the user's mask.
        _userMask.copy_to(_featureMask);
    }
    // Drops old entries from the front, which relies on `_burnedIn` being in order of frame. At
    // frame 200 with an age of 60 frames, entries before 140 go and 140 stays.
    const int oldest = _curFrame - framesFor(_params.cullMinAge);
    while (!_burnedIn.empty() && _burnedIn.front().frame < oldest) _burnedIn.pop_front();

    std::vector<tnl_vector_2> taken;
    for (const Tracked& point : _tracked) taken.push_back(point.cur);
    for (const BurnedIn& point : _burnedIn) taken.push_back(point.position);
    for (const tnl_vector_2& point : taken) {
        // Rounds to the nearest pixel and clears a square of 9 by 9 around it, cut at the image's
        // edges: x = 10.6 becomes 11 and clears columns 7 to 15.
        const int x = point.x() + 0.5, y = point.y() + 0.5;
        const int x0 = std::max(x - kTrackClearance, 0), y0 = std::max(y - kTrackClearance, 0);
        const int x1 = std::min(x + kTrackClearance + 1, _featureMask.width());
        const int y1 = std::min(y + kTrackClearance + 1, _featureMask.height());
        _featureMask.view_if_inside(x0, y0, x1 - x0, y1 - y0).fill(0);
    }
}

}  // namespace Tessel
