#include "core/src/vision/stabilization/OverlayMemory.h"

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "core/src/vision/stabilization/Halving.h"

namespace quarnel::vision::stabilization {
namespace {

/// Every third picture is compared with one that is three or six frames older, since between two
/// frames the ground may hardly move.
constexpr int kFramesApart = 3;
constexpr int kOldest = 6;
/// In pixels of the halved picture: a shorter way does not tell the ground from what is burned in.
constexpr double kShortestWay = 0.25;
/// In grey levels: as much may change by itself.
constexpr int kNoise = 3;
/// Low enough that a crowd that passes for the ground in a few frames does not make overlays of it.
constexpr float kGain = 0.2F;
constexpr float kCertain = 0.5F;
/// What covers more of the picture than this is the ground, and something else was taken for it.
constexpr double kLargestShare = 0.5;

}  // namespace

void OverlayMemory::push(const cv::Mat& picture) {
    cv::resize(picture, _current, (picture.size() + cv::Size(1, 1)) / 2, 0, 0, cv::INTER_AREA);
    if (_reference.size() != _current.size()) forget();
}

void OverlayMemory::forget() {
    _certainty = cv::Mat1f::zeros(_current.size());
    _overlays.release();
    renewReference();
}

void OverlayMemory::renewReference() {
    _current.copyTo(_reference);
    _toReference = cv::Matx33d::eye();
    _age = 0;
}

void OverlayMemory::learn(const cv::Matx33d& toPrevious) {
    _toReference = _toReference * kHalve * toPrevious * kDouble;
    if (++_age % kFramesApart != 0) return;
    const cv::Vec3d middle(_current.cols / 2.0, _current.rows / 2.0, 1);
    const cv::Vec3d way = _toReference * middle - middle;
    if (std::hypot(way[0], way[1]) >= kShortestWay) compare();
    if (_age >= kOldest) renewReference();
}

/// What is burned in has changed little where it is, and much where the ground would be by now.
void OverlayMemory::compare() {
    _current.copyTo(_misses);  // Which tells nothing where the ground has come into view since.
    cv::warpAffine(_current, _misses, _toReference.get_minor<2, 3>(0, 0), _current.size(),
                   cv::INTER_LINEAR, cv::BORDER_TRANSPARENT);
    cv::absdiff(_misses, _reference, _misses);
    cv::absdiff(_current, _reference, _changes);
    cv::blur(_misses, _misses, {3, 3});
    cv::blur(_changes, _changes, {3, 3});
    for (int y = 0; y < _current.rows; ++y) {
        const unsigned char* changes = _changes[y];
        const unsigned char* misses = _misses[y];
        float* certainties = _certainty[y];
        for (int x = 0; x < _current.cols; ++x) {
            const int change = changes[x] + kNoise;
            const int miss = misses[x] + kNoise;
            const float gain = miss > 2 * change || miss < change ? kGain : 0;
            certainties[x] += gain * ((miss > change ? 1.F : 0.F) - certainties[x]);
        }
    }
    cv::dilate(_certainty > kCertain, _overlays, {});  // Text is blurred a little, too.
    const int covered = cv::countNonZero(_overlays);
    if (covered == 0) _overlays.release();
    if (covered > kLargestShare * _overlays.total()) forget();
}

}  // namespace quarnel::vision::stabilization
