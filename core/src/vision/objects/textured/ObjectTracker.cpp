// What the object tracker does once for each frame.

#include "quarnel/vision/ObjectTracker.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <optional>

#include "core/src/image/Planes.h"
#include "core/src/vision/objects/Plane.h"
#include "core/src/vision/objects/textured/FrameDifference.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

using namespace objects;

namespace {

constexpr unsigned int kFewestBlobsKept = 5;
constexpr unsigned int kMostBlobsKept = 1000;

/// In grey levels on average, and as a share of the usual change: what a repeated frame differs by
/// once it has been compressed.
constexpr double kRepeatChange = 1;
constexpr double kRepeatShare = 0.25;
/// What stays the same for longer stands still.
constexpr unsigned int kMostRepeats = 4;
/// Over which the usual change is taken.
constexpr std::size_t kChangesKept = 12;

/// Over every other pixel of each other row.
double meanChange(const Image& current, const Image& previous, const Rectangle& region) {
    double sum = 0;
    int count = 0;
    for (int y = region.getY(); y < region.getTop(); y += 2) {
        const unsigned char* now = planes::row(current, y);
        const unsigned char* before = planes::row(previous, y);
        for (int x = region.getX(); x < region.getRight(); x += 2, ++count) {
            sum += std::abs(now[x] - before[x]);
        }
    }
    return count == 0 ? 0 : sum / count;
}

bool isReady(const TexturedObject* object) {
    return object && object->isInitialized();
}

void extend(std::optional<Rectangle>& region, const Rectangle& other) {
    region = region ? region->union_(other) : other;
}

/// Adds one, joined with those that it overlaps.
void add(std::vector<Rectangle>& regions, Rectangle region) {
    const auto overlaps = [&](const Rectangle& other) {
        return !planes::isEmpty(region.intersection(other).getSize());
    };
    for (auto other = std::ranges::find_if(regions, overlaps); other != regions.end();
         other = std::ranges::find_if(regions, overlaps)) {
        region = region.union_(*other);
        regions.erase(other);
    }
    regions.push_back(region);
}

}  // namespace

bool ObjectTracker::initialize(const Image& firstFrame, bool differenceMode,
                               bool registrationMode) {
    reset();
    _differenceMode = differenceMode;
    _registrationMode = registrationMode;
    if ((registrationMode && !_registrar.initialize()) || !_featureDetector.initialize() ||
        !ingest(firstFrame) ||
        !_featureTracker.initialize(currentFrame(), FEATURE_TRACKER_MAXIMUM_ITERATIONS,
                                    FEATURE_TRACKER_MINIMUM_DISPLACEMENT, CORNER_TRACKER_RESIDUE,
                                    FEATURE_TRACKER_LEVELS)) {
        return false;
    }
    _edgeDetector.setThresholds(EDGE_LOW_THRESHOLD, EDGE_HIGH_THRESHOLD);
    _edgeDetector.setSigma(EDGE_DETECTOR_SIGMA);
    _edgeDetector.setMinimumEdgeLength(MINIMUM_EDGE_LENGTH);
    _blobThreshold = INITIAL_BLOB_THRESHOLD;
    _blobThresholdAdapted = false;
    _maximumDescriptorDifference = BLOB_DESCRIPTOR_DIFFERENCE;
    _maximumTrackerResidue = CORNER_TRACKER_RESIDUE;
    _initialized = true;
    return true;
}

void ObjectTracker::reset() {
    _initialized = false;
    _repeats = 0;
    _changes.clear();
    _blobs.clear();
    _featureTracker.reset();
}

bool ObjectTracker::track(TexturedObject& object, const Image& frame, unsigned int framesSkipped) {
    return checks::guarded([&] { return track(std::list{&object}, frame, framesSkipped); });
}

bool ObjectTracker::track(const std::list<TexturedObject*>& objects, const Image& frame,
                          unsigned int framesSkipped) {
    return checks::guarded([&] { return track(objects, frame, std::list{framesSkipped}); });
}

bool ObjectTracker::track(const std::list<TexturedObject*>& objects, const Image& frame,
                          std::list<unsigned int> framesSkipped) {
    return _initialized && !objects.empty() && checks::guarded([&] {
               if (!ingest(frame)) return false;
               const unsigned int repeats = _repeats <= kMostRepeats ? _repeats : 0;
               _repeats = isRepeat(objects) ? _repeats + 1 : 0;
               if (_repeats > 0 && _repeats <= kMostRepeats) {
                   _current = 1 - _current;
                   return std::ranges::all_of(objects, isReady);
               }
               if (!update(objects)) return false;
               std::vector<TexturedObject*> ready;
               unsigned int skipped = 0;
               for (TexturedObject* object : objects) {
                   if (!framesSkipped.empty()) {
                       skipped = framesSkipped.front();
                       framesSkipped.pop_front();
                   }
                   if (!isReady(object)) continue;
                   const auto unseen = truncateTo<unsigned int>(
                       (skipped + 1.0) * (_repeats > 0 ? 1 : repeats + 1) - 1);
                   object->updateState(unseen);
                   if (object->_hypothesis) object->_hypothesis->updateState(unseen);
                   ready.push_back(object);
               }
               trackTogether(std::move(ready));
               return std::ranges::all_of(objects, isReady);
           });
}

void ObjectTracker::trackTogether(std::vector<TexturedObject*> objects) {
    // A lost one is not sought where others are.
    std::ranges::stable_partition(objects, &TexturedObject::isTracked);
    for (TexturedObject* object : objects) {
        object->heedOthers(objects);
        track(*object);
    }
    for (TexturedObject* object : objects) {
        for (const TexturedObject* other : objects) object->partFrom(*other);
    }
}

/// Whether the current frame shows the objects just as the previous one did.
bool ObjectTracker::isRepeat(const std::list<TexturedObject*>& objects) {
    if (currentFrame().getSize() != previousFrame().getSize()) return false;
    double change = 0;
    for (const TexturedObject* object : objects) {
        if (!isReady(object)) continue;
        // What is lost coasts on, also while the video shows nothing.
        if (!object->_textureInitialized || !object->isTracked()) return false;
        change = std::max(change, meanChange(currentFrame(), previousFrame(), getROI(*object)));
    }
    _changes.push_front(change);
    if (_changes.size() > kChangesKept) _changes.pop_back();
    std::vector<double> sorted(_changes.begin(), _changes.end());
    std::ranges::sort(sorted, std::greater());
    const double usual = sorted[sorted.size() / 6];  // Most may be repeats.
    return change < std::min(kRepeatChange, kRepeatShare * usual);
}

bool ObjectTracker::update(const std::list<TexturedObject*>& objects) {
    std::optional<Rectangle> ofObjects;
    std::vector<Rectangle> withHypotheses;
    for (const TexturedObject* object : objects) {
        if (!isReady(object)) continue;
        extend(ofObjects, getROI(*object));
        add(withHypotheses, getROI(*object));
        if (object->_hypothesis) add(withHypotheses, getROI(*object->_hypothesis));
    }
    const Rectangle region = ofObjects.value_or(Rectangle());

    if (!_featureTracker.update(currentFrame(), region)) return false;
    if (_differenceMode) updateDifference(region);
    detectBlobs(withHypotheses);
    return true;
}

/// Memory that is new to the process takes as long to get as to fill.
std::shared_ptr<Image> ObjectTracker::unusedFrame() {
    const auto unused =
        std::ranges::find_if(_memory, [](const auto& frame) { return frame.use_count() == 1; });
    return unused != _memory.end() ? *unused : _memory.emplace_back(std::make_shared<Image>());
}

bool ObjectTracker::ingest(const Image& frame) {
    const unsigned int next = 1 - _current;
    _frames[next].reset();
    std::shared_ptr<Image>& colours = _frames[next] = unusedFrame();
    if (!frame.convert(*colours, Image::YUV420) ||
        !_greys[next].assignReference(colours->getBaseAddress(), colours->getSize(),
                                      Image::GREYSCALE, colours->getStride(),
                                      colours->getOrigin())) {
        return false;
    }
    _current = next;
    return true;
}

Rectangle ObjectTracker::getROI(const TexturedObject& object) const {
    const Rectangle& region = object._region;
    const double width = region.getWidth();
    const double height = region.getHeight();
    const double growth = std::max(
        ROI_SEARCH_EXTENSION_COEFFICIENT * (object._searchingCount + 1.0), ROI_EXTENSION_MINIMUM);
    const Vector reach = object.isTracked() ? object._motionVector : Vector(width, height) * growth;

    const auto span = [&](double start, double length, double wanted, double limit) {
        const double least = std::min(width, height) * ROI_EXTENSION_MINIMUM;
        const int margin = toPixel(std::max(std::abs(wanted), least));
        return std::pair<int, int>(std::clamp(start - margin, 0.0, limit),
                                   std::clamp(start + length + margin, 0.0, limit));
    };
    const auto [left, right] = span(region.getX(), width, reach.getX(), currentFrame().getWidth());
    const auto [top, bottom] =
        span(region.getY(), height, reach.getY(), currentFrame().getHeight());
    return {left, top, Size(right - left, bottom - top)};
}

void ObjectTracker::updateDifference(const Rectangle& region) {
    Homography toPrevious;
    if (_registrationMode &&
        !(_registrar.isReferenceSet() &&
          _registrar.registerImage(toPrevious, *_frames[_current], ImageRegistrar::SIMILARITY))) {
        toPrevious.setToIdentity();
        _registrar.setReference(*_frames[_current]);
    }
    _hasDifference =
        subtractImages(_difference, *_frames[_current], *_frames[1 - _current], region, toPrevious);
}

/// Each region by itself, since what lies between them costs time and may have the strongest blobs.
void ObjectTracker::detectBlobs(const std::vector<Rectangle>& regions) {
    _blobs.clear();
    double least = _blobThreshold;  // It only falls, for later frames may be duller.
    for (const Rectangle& region : regions) {
        const auto area = truncateTo<unsigned int>(areaOf(region));
        const unsigned int minimum =
            std::min(area / MINIMUM_BLOB_FEATURES_DIVISOR + 1, MAXIMUM_INITIAL_BLOB_FEATURES);
        const unsigned int maximum =
            std::clamp(area / MAXIMUM_BLOB_FEATURES_DIVISOR, kFewestBlobsKept, kMostBlobsKept);
        double threshold = _blobThreshold;
        std::list<Feature> blobs;
        _featureDetector.detectBlobs(blobs, currentFrame(), region, threshold, minimum, maximum,
                                     /*orientation=*/false, /*extended=*/false, /*halfScale=*/true,
                                     /*normalise=*/true);
        least = std::min(least, threshold);
        _blobs.splice(_blobs.end(), blobs);
    }
    unsigned int id = 0;
    for (Feature& blob : _blobs) blob.setID(id++);
    if (!_blobThresholdAdapted) _blobThreshold = least;
    _blobThresholdAdapted = true;
}

}  // namespace quarnel::vision
