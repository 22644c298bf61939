#include "core/src/vision/objects/rigid/Ground.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "core/src/vision/objects/Plane.h"

namespace quarnel::vision {

using namespace objects;

namespace {

/// Squared grey levels: a difference of more is a change, whatever the noise.
constexpr float kChange = 200;
/// A difference of less is none. Coded video may not change for some time, and then all at once.
constexpr float kLeastChange = 10;
/// The share of the surroundings that is surely ground, and nothing that passes by.
constexpr double kGroundShare = 0.85;
/// A change is so many times as large as what the noise makes there, in squared grey levels.
constexpr float kChangePerNoise = 5;
/// How fast a calmer picture is believed, in each frame.
constexpr float kCalming = 0.05;
/// The least change where the ground has not been seen without the object.
constexpr float kUnseenChange = 0.1;
constexpr double kMostSamples = 400;
/// Of that, the average that suggests a jerk of the camera.
constexpr double kJerk = 0.05;
/// In pixels, for a jerk.
constexpr int kReach = 8;
/// The share of the samples that a jerk is sought with.
constexpr std::size_t kCoarse = 4;
/// What another shift must gain over the camera's, since noise tells many a shift of dull ground.
constexpr double kLeastGain = 0.3;
constexpr int kMostSteps = 8;
/// What a turn or a growth must gain, in squared grey levels for a radian or for doubling.
constexpr double kTurnCertainty = 1e7;
/// The same for a shift by a pixel, where the camera's motion may just be a little off.
constexpr double kShiftCertainty = 5000;
/// How much of the ground may change at once. A cut or another field of view changes more.
constexpr double kMostChanged = 0.6;
/// In pixels around the object: what may still show it.
constexpr double kMargin = 2;
/// The logarithm of how much the ground may grow or shrink before its picture is drawn anew.
constexpr double kMostGrowth = 0.2;
/// How fast the picture follows what it shows.
constexpr float kRenewal = 0.5;
/// In frames: what differs from the ground for as long is the ground, and nothing that passes by.
constexpr float kSettled = 10;
/// In frames: what differs from the ground for as long is no blur or noise.
constexpr float kSeen = 2;
/// Unlike any colour.
const Colour kNothing(-1000, -1000, -1000, 0);

/// The object's own place, and how much of the ground around it is remembered.
Rectangle surroundingsOf(const Box& object) {
    return object.grown(std::max(24.0, 2 * object.breadth())).bounds();
}

/// Holds what lies at `area` after a motion.
Rectangle moved(const Rectangle& area, const Similarity& motion) {
    Rectangle result = Box(area).moved(motion).bounds();
    result.grow(2);
    return result;
}

struct Sample {
    double x, y;
    Colour colour;
    Colour slopeX, slopeY;
};

/// Takes them around the object.
std::vector<Sample> surroundings(const View& picture, const Box& object) {
    const Rectangle& area = picture.area();
    const double count = areaOf(area) - object.area();
    const int step = std::max(1, static_cast<int>(std::sqrt(count / kMostSamples)));
    std::vector<Sample> samples;
    for (int y = area.getY() + 1; y < area.getTop() - 1; y += step) {
        for (int x = area.getX() + 1; x < area.getRight() - 1; x += step) {
            if (object.contains(x + 0.5, y + 0.5) || picture.pixel(x, y)[3] == 0) continue;
            samples.push_back({x + 0.5, y + 0.5, picture.pixel(x, y),
                               (picture.pixel(x + 1, y) - picture.pixel(x - 1, y)) / 2,
                               (picture.pixel(x, y + 1) - picture.pixel(x, y - 1)) / 2});
        }
    }
    return samples;
}

/// What text hides tells nothing, wherever the ground may be.
double errorOf(const std::vector<Sample>& samples, const View& frame, const Similarity& placement,
               std::size_t stride = 1) {
    double sum = 0;
    std::size_t count = 0, hidden = 0;
    for (std::size_t i = 0; i < samples.size(); i += stride, ++count) {
        const double x = placement.x(samples[i].x, samples[i].y);
        const double y = placement.y(samples[i].x, samples[i].y);
        if (!frame.contains(x, y)) {
            sum += kChange;
        } else if (frame.showsScene(x, y)) {
            sum += std::min(kChange, squared(frame(x, y) - samples[i].colour));
        } else {
            ++hidden;
        }
    }
    return hidden < count ? sum * count / (count - hidden) : kChange * count;
}

/// From 0 to 1: how much of what the frame still shows has changed.
double changedShare(const std::vector<Sample>& samples, const View& frame,
                    const Similarity& placement) {
    double sum = 0;
    int count = 0;
    for (const Sample& sample : samples) {
        const double x = placement.x(sample.x, sample.y);
        const double y = placement.y(sample.x, sample.y);
        if (!frame.showsScene(x, y)) continue;
        sum += std::min(1.0F, squared(frame(x, y) - sample.colour) / kChange);
        ++count;
    }
    return sum / std::max(1, count);
}

/// What the values stay below where there is surely ground.
float mostOnGround(std::vector<float> values) {
    if (values.empty()) return 0;
    const auto last =
        values.begin() + static_cast<std::ptrdiff_t>(kGroundShare * (values.size() - 1));
    std::nth_element(values.begin(), last, values.end());
    return *last;
}

/// What noise and coding do not change, in squared grey levels. Details may be a pixel off: below
/// an object, the picture grows old.
float changeOf(const std::vector<Sample>& samples, const View& frame, const Similarity& placement) {
    std::vector<float> differences;
    std::vector<float> slopes;
    for (const Sample& sample : samples) {
        const double x = placement.x(sample.x, sample.y);
        const double y = placement.y(sample.x, sample.y);
        if (!frame.showsScene(x, y)) continue;
        differences.push_back(squared(frame(x, y) - sample.colour));
        slopes.push_back(squared(sample.slopeX) + squared(sample.slopeY));
    }
    return std::clamp(std::max(kChangePerNoise * mostOnGround(differences), mostOnGround(slopes)),
                      kLeastChange, kChange);
}

/// How much brighter the frame is.
double lightOf(const std::vector<Sample>& samples, const View& frame, const Similarity& placement) {
    struct Pair {
        float before, now;
        float ratio() const { return now / before; }
    };
    std::vector<Pair> pairs;
    for (const Sample& sample : samples) {
        const double x = placement.x(sample.x, sample.y);
        const double y = placement.y(sample.x, sample.y);
        const float before = sample.colour.head<3>().sum();
        if (!frame.showsScene(x, y) || before < 30) continue;
        pairs.push_back({before, frame(x, y).head<3>().sum()});
    }
    if (pairs.empty()) return 1;
    const auto middle = pairs.begin() + pairs.size() / 2;
    std::ranges::nth_element(pairs, middle, {}, &Pair::ratio);
    const float median = middle->ratio();
    // Coded video follows a slow change here and there in turn, which only the mean shows.
    double before = 0, now = 0;
    for (const Pair& pair : pairs) {
        if (std::abs(pair.now - median * pair.before) > 3 * std::sqrt(kChange)) continue;
        before += pair.before;
        now += pair.now;
    }
    return std::clamp(now / before, 0.5, 2.0);
}

/// Takes what the frame shows for the ground, unless it may be passing by. `newcomer` is what was
/// there of late instead of the ground; its fourth value counts the frames.
void renew(Colour& ground, Colour& newcomer, const Colour& now, float change) {
    if (ground[3] == 0) {
        ground = now;
    } else if (squared(now - ground) <= change) {
        ground += (now - ground) * kRenewal;
    } else if (squared(now - newcomer) > change) {
        newcomer.head<3>() = now.head<3>();
        newcomer[3] = 1;
    } else {
        newcomer.head<3>() += (now - newcomer).head<3>() * kRenewal;
        if (++newcomer[3] < kSettled) return;
        std::swap(ground, newcomer);
        ground[3] = 1;
        // If it comes back, it is known at once.
        newcomer[3] = kSettled;
    }
}

/// A Gauss-Newton step, about `centre` in the picture. Nothing where the ground is too plain.
std::optional<Similarity> stepOf(const std::vector<Sample>& samples, const View& frame,
                                 const Similarity& placement, const Vector& centre,
                                 double shiftCertainty = 0) {
    // The shift, the growth and the turn.
    Eigen::Matrix4d hessian = Eigen::Matrix4d::Zero();
    Eigen::Vector4d gradient = Eigen::Vector4d::Zero();
    for (const Sample& sample : samples) {
        const double x = placement.x(sample.x, sample.y);
        const double y = placement.y(sample.x, sample.y);
        if (!frame.showsScene(x, y)) continue;
        const Colour error = frame(x, y) - sample.colour;
        if (squared(error) > kChange) continue;
        const auto right = static_cast<float>(sample.x - centre.getX());
        const auto down = static_cast<float>(sample.y - centre.getY());
        Eigen::Matrix<float, 4, 3> slopes;
        slopes << sample.slopeX.head<3>().transpose(), sample.slopeY.head<3>().transpose(),
            (right * sample.slopeX + down * sample.slopeY).head<3>().transpose(),
            (right * sample.slopeY - down * sample.slopeX).head<3>().transpose();
        hessian += (slopes * slopes.transpose()).cast<double>();
        gradient += (slopes * error.head<3>().matrix()).cast<double>();
    }
    hessian(0, 0) += shiftCertainty;
    hessian(1, 1) += shiftCertainty;
    const double plain = hessian(0, 0) * hessian(1, 1);
    if (plain - hessian(0, 1) * hessian(0, 1) <= 1e-3 * plain) return std::nullopt;
    // The whole frame tells these better than dull ground.
    hessian(2, 2) += kTurnCertainty;
    hessian(3, 3) += kTurnCertainty;
    const Eigen::Vector4d step = hessian.ldlt().solve(gradient);
    if (step.head<2>().norm() > 2) return std::nullopt;
    const Similarity turn({}, -step[3], 1 - step[2]);
    return turn.taking(centre, centre - Vector(step[0], step[1]));
}

}  // namespace

Ground::Ground(std::shared_ptr<const Image> frame, const Box& object, int shrinkage,
               const Tone& tone, bool isWhole)
    : _shrinkage(shrinkage),
      _tone(tone),
      _isWhole(isWhole),
      _object(object.grown(kMargin)),
      _change(kLeastChange),
      _frame(std::move(frame)),
      _frameTone(tone) {
    _picture = pictureOf(surroundingsOf(_object));
    const Rectangle& area = _picture.area();
    for (int y = area.getY(); y < area.getTop(); ++y) {
        for (int x = area.getX(); x < area.getRight(); ++x) {
            if (_object.contains(x + 0.5, y + 0.5)) _picture.pixel(x, y)[3] = 0;
        }
    }
}

Similarity Ground::follow(const Image& frame, const Similarity& camera, const Tone& tone) {
    _tone = tone;
    std::vector<Sample> samples = surroundings(_picture, _object);
    const Similarity before = _placement;
    Rectangle area = moved(_picture.area(), before);
    for (const Similarity& motion : {_motion, camera}) {
        area = area.union_(moved(_picture.area(), motion.after(before)));
    }
    area.grow(kReach);
    const View shown = View::of(frame, area, _shrinkage, _tone);
    _light = lightOf(samples, shown, _motion.after(before));
    for (Sample& sample : samples) {
        sample.colour *= _light;
        sample.slopeX *= _light;
        sample.slopeY *= _light;
    }

    Similarity best = camera.after(before);
    double least = errorOf(samples, shown, best) * (1 - kLeastGain);
    const auto consider = [&](const Similarity& placement) {
        const double error = errorOf(samples, shown, placement);
        if (error >= least) return false;
        least = error;
        best = placement;
        return true;
    };
    consider(before);
    consider(_motion.after(before));
    if (least > kJerk * kChange * samples.size()) {
        const Similarity start = best;
        Similarity jerk = best;
        double leastCoarse = errorOf(samples, shown, best, kCoarse);
        for (int y = -kReach; y <= kReach; ++y) {
            for (int x = -kReach; x <= kReach; ++x) {
                const Similarity placement = Similarity(Vector(x, y)).after(start);
                const double error = errorOf(samples, shown, placement, kCoarse);
                if (error >= leastCoarse) continue;
                leastCoarse = error;
                jerk = placement;
            }
        }
        consider(jerk);
    }
    for (int i = 0; i < kMostSteps; ++i) {
        const std::optional<Similarity> step = stepOf(samples, shown, best, _object.centre());
        if (!step || !consider(best.after(*step))) break;
    }
    // Small errors that all point the same way would add up.
    if (_isWhole) {
        least = errorOf(samples, shown, best);
        const std::optional<Similarity> correction =
            stepOf(samples, shown, best, _object.centre(), kShiftCertainty);
        if (correction) consider(best.after(*correction));
    }
    _placement = best;
    _origin = best.inverse();
    _motion = best.after(before.inverse());
    _isThere = changedShare(samples, shown, best) <= kMostChanged;
    const float change = changeOf(samples, shown, best);
    _change = std::max(change, std::lerp(_change, change, kCalming));
    return _motion;
}

/// The picture, continued by the last frame that was learnt.
View Ground::pictureOf(const Rectangle& area) const {
    View picture(area);
    const Rectangle& known = _picture.area();
    const bool isWhole = area.intersection(known) == area;
    const View frame =
        isWhole ? View() : View::of(*_frame, moved(area, _framePlacement), _shrinkage, _frameTone);
    for (int y = area.getY(); y < area.getTop(); ++y) {
        for (int x = area.getX(); x < area.getRight(); ++x) {
            Colour& pixel = picture.pixel(x, y);
            if (x >= known.getX() && x < known.getRight() && y >= known.getY() &&
                y < known.getTop()) {
                pixel = _picture.pixel(x, y);
                continue;
            }
            const double u = _framePlacement.x(x + 0.5, y + 0.5);
            const double v = _framePlacement.y(x + 0.5, y + 0.5);
            pixel = frame.contains(u, v) ? frame(u, v) : kNothing;
            pixel[3] = frame.showsScene(u, v);
        }
    }
    return picture;
}

View Ground::compare(const Image& frame, const Rectangle& area) const {
    View shown = View::of(frame, area, _shrinkage, _tone);
    const Rectangle& visible = shown.area();
    const View ground = pictureOf(moved(visible, _origin));
    const auto light = static_cast<float>(_light);
    for (int y = visible.getY(); y < visible.getTop(); ++y) {
        for (int x = visible.getX(); x < visible.getRight(); ++x) {
            Colour& pixel = shown.pixel(x, y);
            if (pixel[3] < 0) continue;
            const double u = _origin.x(x + 0.5, y + 0.5);
            const double v = _origin.y(x + 0.5, y + 0.5);
            const Colour below = ground(u, v);
            const float least = kUnseenChange * (1 - below[3]);
            // Ground that has just come into the picture is no change.
            float change = below[0] < 0 ? 0 : squared(pixel - below * light);
            // In a convoy, the ground is only seen in the gaps.
            const Colour* newcomer = _isWhole && below[3] > 0 ? newcomerAt(u, v) : nullptr;
            if (newcomer) change = std::min(change, squared(pixel - *newcomer * light));
            pixel[3] = std::clamp(change / _change, least, 1.0F);
        }
    }
    return shown;
}

const Colour* Ground::newcomerAt(double x, double y) const {
    const Point<int> place(truncateTo<int>(std::floor(x)), truncateTo<int>(std::floor(y)));
    if (!_newcomers.area().contains(place)) return nullptr;
    const Colour& newcomer = _newcomers.pixel(place.getX(), place.getY());
    return newcomer[3] >= kSeen ? &newcomer : nullptr;
}

void Ground::uncover(const Image& frame) {
    const Rectangle place = _object.bounds().intersection(_picture.area());
    const View shown = View::of(frame, moved(place, _placement), _shrinkage, _tone);
    for (int y = place.getY(); y < place.getTop(); ++y) {
        for (int x = place.getX(); x < place.getRight(); ++x) {
            const double u = _placement.x(x + 0.5, y + 0.5);
            const double v = _placement.y(x + 0.5, y + 0.5);
            Colour& pixel = _picture.pixel(x, y);
            if (pixel[3] > 0 || !shown.showsScene(u, v)) continue;
            pixel = shown(u, v) / static_cast<float>(_light);
            pixel[3] = 1;
        }
    }
    _known = 1;
}

bool Ground::isKnownAt(double x, double y) const {
    const int column = truncateTo<int>(std::floor(_origin.x(x, y)));
    const int row = truncateTo<int>(std::floor(_origin.y(x, y)));
    return !_picture.area().contains(Point<int>(column, row)) || _picture.pixel(column, row)[3] > 0;
}

float Ground::differenceAt(double x, double y, const Colour& now) const {
    const double u = _origin.x(x, y);
    const double v = _origin.y(x, y);
    if (!_picture.contains(u, v)) return kChange;
    return squared(now - _picture(u, v) * static_cast<float>(_light));
}

/// Draws the picture anew, as large as the latest frame shows it.
void Ground::redraw() {
    const Box object = _object.moved(_placement);
    View picture(surroundingsOf(object));
    const Rectangle& area = picture.area();
    const View old = pictureOf(moved(area, _origin));
    for (int y = area.getY(); y < area.getTop(); ++y) {
        for (int x = area.getX(); x < area.getRight(); ++x) {
            Colour& pixel = picture.pixel(x, y);
            pixel = old(_origin.x(x + 0.5, y + 0.5), _origin.y(x + 0.5, y + 0.5));
            if (pixel[0] < 0) pixel = kNothing;
            pixel[3] = pixel[3] > 0.5F;
        }
    }
    _picture = std::move(picture);
    _newcomers = {};
    _object = object;
    _framePlacement = _framePlacement.after(_origin);
    _placement = _origin = {};
}

void Ground::learn(std::shared_ptr<const Image> frame, const Box& object) {
    if (std::abs(std::log(_placement.scale())) > kMostGrowth) redraw();
    _object = object.grown(kMargin).moved(_origin);
    const Rectangle area = surroundingsOf(_object);
    View picture = pictureOf(area);
    View newcomers(area);
    const View shown = View::of(*frame, moved(area, _placement), _shrinkage, _tone);
    double known = 0, below = 0;
    for (int y = area.getY(); y < area.getTop(); ++y) {
        for (int x = area.getX(); x < area.getRight(); ++x) {
            Colour& pixel = picture.pixel(x, y);
            pixel.head<3>() *= _light;
            Colour& newcomer = newcomers.pixel(x, y);
            if (_newcomers.area().contains(Point<int>(x, y))) {
                newcomer = _newcomers.pixel(x, y);
                newcomer.head<3>() *= _light;
            }
            if (_object.contains(x + 0.5, y + 0.5)) {
                known += pixel[3];
                ++below;
                continue;
            }
            const double u = _placement.x(x + 0.5, y + 0.5);
            const double v = _placement.y(x + 0.5, y + 0.5);
            if (!shown.showsScene(u, v)) continue;
            Colour now = shown(u, v);
            now[3] = 1;
            renew(pixel, newcomer, now, _change);
        }
    }
    _known = known / std::max(1.0, below);
    _picture = std::move(picture);
    _newcomers = std::move(newcomers);
    _frame = std::move(frame);
    _framePlacement = _placement;
    _frameTone = _tone;
    _light = 1;
}

}  // namespace quarnel::vision
