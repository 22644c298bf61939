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
/// New corners keep this many pixels, across and down, from every live track.
constexpr int kTrackClearance = 8;

std::string describe(const char* format, auto value, auto limit) {
    return (boost::format(format, std::locale::classic()) % value % limit).str();
}

}  // namespace

void TrackingPipeline::measureKeyFrameChange() {
    if (frameCount_ < 2) {
        gap_ = 0;
        decay_ = overlap_ = 1;
        return;
    }
    stats_.gap = gap_ = curFrame_ - keyFrame_;

    std::vector<std::uint32_t> keyIds;
    std::vector<TrackPoint> then, now;
    tracks_->getIds(keyFrame_, 2, keyIds);
    tracks_->getMatches(keyFrame_, curFrame_, 2, then, now);
    if (!keyIds.empty()) decay_ = double(then.size()) / keyIds.size();
    stats_.decay = decay_;
    if (then.size() < kMinTracksForOverlap) return;

    std::vector<tnl_vector_2> from, to;
    for (const TrackPoint& point : then) from.push_back(atLevel(point, 0));
    for (const TrackPoint& point : now) to.push_back(atLevel(point, 0));
    stats_.overlap = overlap_ = MultiView::HomographyOverlap(
        HomographyLinearAlgo::ComputeDLT(from, to), 0, 0, params_.width, params_.height);
}

std::string TrackingPipeline::findKeyFrameCause() const {
    const int maxGap = framesFor(params_.keyFrameMaxGap);
    if (tracked_.empty()) return "no active tracks";
    if (gap_ > maxGap) return describe("frame gap %i > %i", gap_, maxGap);
    if (decay_ < params_.keyFrameMinDecay) {
        return describe("track decay %.3f < %.3f", decay_, params_.keyFrameMinDecay);
    }
    if (overlap_ < params_.keyFrameMinOverlap) {
        return describe("overlap %.3f < %.3f", overlap_, params_.keyFrameMinOverlap);
    }
    return {};
}

void TrackingPipeline::updateKeyFrame() {
    const Timer timer(true);
    keyFrameCause_ = findKeyFrameCause();
    if (keyFrameCause_.empty()) return;

    const tic_grey_image& image = curPyramid_[0];
    const double byDensity = image.width() * params_.featureDensity * image.height();
    const int wanted = std::fmax(std::fmin(byDensity, params_.maxFeatures), 0);
    if (const int missing = wanted - std::ssize(tracked_); missing > 0) {
        buildFeatureMask();
        detector_->setMask(featureMask_);
        detector_->setRegion(region_);
        detector_->setFeatureCount(missing);
        detector_->detect(image);
        const FeatureSetPtr corners = detector_->features();
        for (int i = 0; i < corners->size(); ++i) {
            newPoints_.emplace_back(corners->feature(i).x, corners->feature(i).y);
        }
        stats_.added = corners->size();
        stats_.addedFraction = double(stats_.added) / missing;
    }
    keyFrame_ = curFrame_;
    stats_.msKeyFrame = timer.elapsed_ms();
}

void TrackingPipeline::buildFeatureMask() {
    if (userMask_.empty()) {
        featureMask_.resize(curPyramid_.level_width(0), curPyramid_.level_height(0));
        featureMask_.fill(255);
    } else {
        userMask_.copy_to(featureMask_);
    }
    for (const Tracked& point : tracked_) {
        const int x = point.cur.x() + 0.5, y = point.cur.y() + 0.5;
        const int x0 = std::max(x - kTrackClearance, 0), y0 = std::max(y - kTrackClearance, 0);
        const int x1 = std::min(x + kTrackClearance + 1, featureMask_.width());
        const int y1 = std::min(y + kTrackClearance + 1, featureMask_.height());
        featureMask_.view_if_inside(x0, y0, x1 - x0, y1 - y0).fill(0);
    }
}

}  // namespace Tessel
