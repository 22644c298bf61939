/*
 * Finds out where an object's content was at other moments by comparing coarse grids of colours. A
 * Moment keeps a shrunken picture of one frame and samples the grid at a place on the common
 * ground. A Trail remembers the grid it started with, and each call of follow searches the next
 * moment around the place its motion predicts, then updates place, motion and latest colours.
 * Cells that look like unchanging ground can be given little weight first, which then affects all
 * comparisons.
 */
#include "core/src/vision/objects/textured/Trail.h"

#include <algorithm>
#include <limits>

#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision::objects {
namespace {

/// The pixels of an object's shorter side in the small pictures.
constexpr double kPixels = 10;
constexpr int kColumns = 6;
constexpr int kRows = 12;
/// The shares of a region's width and height that are looked at. Around them is mostly ground.
constexpr double kWidth = 0.8;
constexpr double kHeight = 0.9;

/// How far off its way something may be at the next moment, in sides: at first, if its motion is
/// not known, and later.
constexpr double kFirstReach = 0.5;
constexpr double kReach = 0.2;
constexpr double kStep = 0.1;
constexpr double kCoarseStep = 0.15;
/// How fast its motion and its colours follow what is seen.
constexpr double kMotionGain = 0.3;
constexpr float kColourGain = 0.3F;

/// In squared grey levels: the ground changes less.
constexpr float kGroundChange = 300;
// Keeps each weight above 0, so that compare can divide by their sum.
constexpr float kLeastWeight = 0.02F;
constexpr std::size_t kFewestMoments = 3;

// Larger than what real views give, so a search for the least difference passes over places that
// were not seen.
constexpr float kUnseen = std::numeric_limits<float>::max();

/// Shows it the places around one, from `-reach` to `reach`.
template <typename Visit>
void visitAround(Vector middle, double reach, double step, const Visit& visit) {
    // `middle` is a copy for a reason: follow passes its `best` and changes it during the visits,
    // and the grid must not move along. A reach equal to the step visits 9 places.
    const int steps = toPixel(reach / step);
    for (int y = -steps; y <= steps; ++y) {
        for (int x = -steps; x <= steps; ++x) visit(middle + Vector(x * step, y * step));
    }
}

}  // namespace

Moment::Moment(const Image& frame, const Placement& ground, const Vector& position,
               const Size& size, double margin)
    : _ground(ground),
      _size(size),
      _shrinkage(std::max(1, toPixel(std::min(size.getWidth(), size.getHeight()) / kPixels))) {
    // Frame places are multiplied by this factor here and in coloursAt, so both use the small
    // picture's coordinates. A region of 40 by 80 with a margin of 20 shrinks by 4 and gets a
    // picture of 22 by 32, two pixels of that to spare.
    const double factor = 1.0 / _shrinkage;
    const Size shown(truncateTo<unsigned int>((size.getWidth() + 2 * margin) * factor + 2),
                     truncateTo<unsigned int>((size.getHeight() + 2 * margin) * factor + 2));
    _picture = View::of(frame, centredOn(position * factor, shown), _shrinkage);
}

Colours Moment::coloursAt(const Vector& place) const {
    const double factor = 1.0 / _shrinkage;
    const Vector centre = _ground(place) * factor;
    // Steps are taken on the ground and then carried into the frame, so the grid turns and scales
    // with it.
    const auto wayTo = [&](double x, double y) {
        return _ground(place + Vector(x, y)) * factor - centre;
    };
    const Vector across = wayTo(_size.getWidth() * kWidth / kColumns, 0);
    const Vector down = wayTo(0, _size.getHeight() * kHeight / kRows);
    Colours colours;
    colours.reserve(kRows * kColumns);
    for (int row = 0; row < kRows; ++row) {
        const Vector start = centre + down * (row + 0.5 - kRows / 2.0);
        for (int column = 0; column < kColumns; ++column) {
            // Samples lie in the middle of their cells: for an unturned region 60 wide, at -20,
            // -12, -4, 4, 12 and 20 from the centre.
            const Vector at = start + across * (column + 0.5 - kColumns / 2.0);
            // One cell outside makes the whole view unseen. Views that are not empty thus have the
            // same length, which compare relies on.
            if (!_picture.contains(at.getX(), at.getY())) return {};
            colours.push_back(_picture(at.getX(), at.getY()));
        }
    }
    return colours;
}

// If the start does not show the whole region, the colours stay empty and follow returns false.
Trail::Trail(const Moment& start, const Vector& place, double side,
             const std::optional<Vector>& motion)
    : _colours(start.coloursAt(place)),
      _latest(_colours),
      _weights(_colours.size(), 1.0F),
      _place(place),
      _motion(motion.value_or(Vector())),
      _isMotionKnown(motion),
      _side(side) {}

// Must be called before follow, while _place is still where _colours were taken. With fewer than
// three usable moments the weights stay as they are.
void Trail::ignoreGround(const std::vector<const Moment*>& moments) {
    std::vector<Colours> before;
    for (const Moment* moment : moments) {
        Colours colours = moment->coloursAt(_place);
        if (!colours.empty()) before.push_back(std::move(colours));
    }
    if (before.size() < kFewestMoments) return;
    std::vector<float> changes(before.size());
    const auto middle = changes.begin() + changes.size() / 2;
    for (std::size_t i = 0; i < _colours.size(); ++i) {
        std::ranges::transform(before, changes.begin(), [&](const Colours& colours) {
            return squared(colours[i] - _colours[i]);
        });
        std::ranges::nth_element(changes, middle);
        // Uses the median change, so a few moments in which something passed by don't count. A
        // cell that never changes gets 0.02, a median of 300 gives 0.52 and one of 2700 gives
        // 0.92.
        _weights[i] = kLeastWeight + *middle / (*middle + kGroundChange);
    }
}

// `frames` may be negative but not 0, as the motion is divided by it. On failure the trail is left
// unchanged.
bool Trail::follow(const Moment& next, int frames) {
    Vector best = _place + _motion * frames;
    Colours found;
    float least = kUnseen;
    const auto search = [&](double reach, double step) {
        visitAround(best, reach * _side, step * _side, [&](const Vector& place) {
            Colours colours = next.coloursAt(place);
            const float difference = compare(_latest, colours);
            if (difference >= least) return;
            least = difference;
            best = place;
            found = std::move(colours);
        });
    };
    search(_steps == 0 && !_isMotionKnown ? kFirstReach : kReach, kStep);
    if (found.empty()) return false;
    // Refines around the best coarse place. `least` is kept, so only a better match moves it.
    search(kStep / 2, kStep / 2);

    ++_steps;
    // An unknown motion starts as a plain average, with gains of 1, 1/2 and 1/3, and then stays at
    // 0.3. A known one is trusted from the first step.
    const double gain = _isMotionKnown ? kMotionGain : std::max(kMotionGain, 1.0 / _steps);
    _motion = _motion + ((best - _place) * (1.0 / frames) - _motion) * gain;
    _place = best;
    for (std::size_t i = 0; i < found.size(); ++i) {
        // Only the latest colours adapt; _colours keep the start's look for difference.
        _latest[i] += kColourGain * (found[i] - _latest[i]);
    }
    return true;
}

float Trail::difference(const Moment& moment, const Vector& place, double reach) const {
    float least = kUnseen;
    visitAround(place, reach * _side, kCoarseStep * _side, [&](const Vector& near) {
        least = std::min(least, compare(_colours, moment.coloursAt(near)));
    });
    return least;
}

float Trail::change(const Moment& earlier, const Moment& later) const {
    return compare(earlier.coloursAt(_place), later.coloursAt(_place));
}

/// What was not seen differs.
float Trail::compare(const Colours& first, const Colours& second) const {
    if (first.empty() || second.empty()) return kUnseen;
    float sum = 0;
    float weights = 0;
    for (std::size_t i = 0; i < first.size(); ++i) {
        sum += _weights[i] * squared(first[i] - second[i]);
        weights += _weights[i];
    }
    return sum / weights;
}

}  // namespace quarnel::vision::objects
