// How the rigid tracker tells an object from text that is burned into the video. That stays in its
// place in the frame while the ground and the object move.

#include <memory>
#include <opencv2/core.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/vision/objects/Plane.h"
#include "quarnel/vision/Rigid2DObjectTracker.h"

namespace quarnel::vision {

using namespace objects;

namespace {

constexpr std::size_t kMostMemories = 2;
/// How far around an object is remembered, in its lengths.
constexpr double kSurroundings = 3;
/// In pixels: what stays in its place while the ground moves less may be a part of the ground.
constexpr double kLeastGroundMotion = 3;
/// The share of the expected way in the frame below which an object has suddenly stopped there.
constexpr double kStopped = 0.4;
/// In pixels: what is to go less far in a frame may really stop, or seem to, as a find may be half
/// a pixel off.
constexpr double kLeastWay = 1;
/// The least likeness of two pictures that show the same text, perhaps on other ground.
constexpr double kSame = 0.7;

/// At most 1: how much of the two pictures' details are the same. Some light on all changes
/// nothing.
double likeness(const cv::Mat& first, const cv::Mat& second) {
    cv::Scalar mean, deviation, difference;
    double variance = 1;
    for (const cv::Mat& picture : {first, second}) {
        cv::meanStdDev(picture, mean, deviation);
        variance += deviation[0] * deviation[0];
    }
    cv::Mat change;
    cv::subtract(first, second, change, cv::noArray(), CV_32F);
    cv::meanStdDev(change, mean, difference);
    return 1 - difference[0] * difference[0] / variance;
}

}  // namespace

/// Keeps the surroundings of the object whenever it has gone on by its length.
void Rigid2DObjectTracker::remember(Rigid2DObject& object, double length) const {
    std::list<Rigid2DObject::Memory>& memories = object._memories;
    const Vector place = object._position;
    if (!memories.empty() && (place - memories.back().place).getLength() < length) return;
    const auto side = truncateTo<unsigned int>(2 * kSurroundings * length);
    const Rectangle area =
        centredOn(place, Size(side, side)).intersection(planes::bounds(*_greyFrame));
    if (planes::isEmpty(area.getSize())) return;
    const auto picture = std::make_shared<Image>();
    if (!picture->setParameters(area.getSize(), Image::GREYSCALE, _greyFrame->getOrigin())) return;
    const cv::Mat frame = planes::view(*_greyFrame);
    cv::Mat pixels = planes::view(*picture);
    frame(planes::toRect(area)).copyTo(pixels);
    memories.push_back({area, picture, place, place});
    if (memories.size() > kMostMemories) memories.pop_front();
}

/// Whether the frame has shown the same at `position` while the object was elsewhere, and over
/// other ground.
bool Rigid2DObjectTracker::isBurnedIn(const Rigid2DObject& object, const Vector& position,
                                      double length) const {
    const Rigid2DObject::Course& course = object._course;
    const double way = (object._expectedPosition - course.lastPlace).getLength();
    const bool hasStopped =
        way >= kLeastWay && (position - course.lastPlace).getLength() < kStopped * way;
    // An object may pass below text, but does not stand still there.
    if (course.searchingCount == 0 && !hasStopped) return false;
    const Rectangle box = centredOn(position, object.getRegion().getSize());
    if (!planes::contains(*_greyFrame, box)) return false;
    const cv::Mat shown = planes::view(*_greyFrame)(planes::toRect(box));
    bool isKnown = false;
    for (const Rigid2DObject::Memory& memory : object._memories) {
        if ((position - memory.place).getLength() < length ||
            (memory.ground - memory.place).getLength() < kLeastGroundMotion ||
            box.intersection(memory.area) != box) {
            continue;
        }
        const cv::Rect then(box.getX() - memory.area.getX(), box.getY() - memory.area.getY(),
                            box.getWidth(), box.getHeight());
        if (likeness(shown, planes::view(*memory.picture)(then)) < kSame) return false;
        isKnown = true;
    }
    return isKnown;
}

}  // namespace quarnel::vision
