#include "core/src/vision/objects/rigid/Ground.h"

#include <algorithm>
#include <cmath>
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
/// How fast the picture follows what it shows.
constexpr float kRenewal = 0.5;
/// In frames: what differs from the ground for as long is the ground, and nothing that passes by.
constexpr float kSettled = 10;
/// Unlike any colour.
const Colour kNothing(-1000, -1000, -1000, 0);

/// How much of the ground around the object is remembered.
int marginOf(const Rectangle& object) {
    return std::max(24U, 2 * std::min(object.getWidth(), object.getHeight()));
}

/// Holds what lies at `area` after a shift.
Rectangle shifted(const Rectangle& area, const Vector& shift) {
    Rectangle result(truncateTo<int>(std::floor(area.getX() + shift.getX())),
                     truncateTo<int>(std::floor(area.getY() + shift.getY())), area.getSize());
    result.grow(2);
    return result;
}

struct Sample {
    double x, y;
    Colour colour;
    Colour slopeX, slopeY;
};

/// Takes them around the object.
std::vector<Sample> surroundings(const View& picture, const Rectangle& object) {
    const Rectangle& area = picture.area();
    const double count = areaOf(area) - areaOf(object);
    const int step = std::max(1, static_cast<int>(std::sqrt(count / kMostSamples)));
    std::vector<Sample> samples;
    for (int y = area.getY() + 1; y < area.getTop() - 1; y += step) {
        for (int x = area.getX() + 1; x < area.getRight() - 1; x += step) {
            if (object.contains(Point<int>(x, y)) || picture.pixel(x, y)[3] == 0) continue;
            samples.push_back({x + 0.5, y + 0.5, picture.pixel(x, y),
                               (picture.pixel(x + 1, y) - picture.pixel(x - 1, y)) / 2,
                               (picture.pixel(x, y + 1) - picture.pixel(x, y - 1)) / 2});
        }
    }
    return samples;
}

double errorOf(const std::vector<Sample>& samples, const View& frame, const Vector& shift,
               std::size_t stride = 1) {
    double sum = 0;
    for (std::size_t i = 0; i < samples.size(); i += stride) {
        const double x = samples[i].x + shift.getX();
        const double y = samples[i].y + shift.getY();
        sum += frame.contains(x, y) ? std::min(kChange, squared(frame(x, y) - samples[i].colour))
                                    : kChange;
    }
    return sum;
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
float changeOf(const std::vector<Sample>& samples, const View& frame, const Vector& shift) {
    std::vector<float> differences;
    std::vector<float> slopes;
    for (const Sample& sample : samples) {
        const double x = sample.x + shift.getX();
        const double y = sample.y + shift.getY();
        if (!frame.contains(x, y)) continue;
        differences.push_back(squared(frame(x, y) - sample.colour));
        slopes.push_back(squared(sample.slopeX) + squared(sample.slopeY));
    }
    return std::clamp(std::max(kChangePerNoise * mostOnGround(differences), mostOnGround(slopes)),
                      kLeastChange, kChange);
}

/// How much brighter the frame is.
double lightOf(const std::vector<Sample>& samples, const View& frame, const Vector& shift) {
    struct Pair {
        float before, now;
        float ratio() const { return now / before; }
    };
    std::vector<Pair> pairs;
    for (const Sample& sample : samples) {
        const double x = sample.x + shift.getX();
        const double y = sample.y + shift.getY();
        const float before = sample.colour.head<3>().sum();
        if (!frame.contains(x, y) || before < 30) continue;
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

}  // namespace

Ground::Ground(std::shared_ptr<const Image> frame, const Rectangle& object, int shrinkage)
    : _shrinkage(shrinkage), _object(object), _change(kLeastChange), _frame(std::move(frame)) {
    _object.grow(2);
    Rectangle area = _object;
    area.grow(marginOf(object));
    _picture = pictureOf(area);
    for (int y = _object.getY(); y < _object.getTop(); ++y) {
        for (int x = _object.getX(); x < _object.getRight(); ++x) _picture.pixel(x, y)[3] = 0;
    }
}

Vector Ground::follow(const Image& frame, const Vector& camera) {
    std::vector<Sample> samples = surroundings(_picture, _object);
    const Vector before = _shift;
    Rectangle area = shifted(_picture.area(), before);
    for (const Vector& motion : {_motion, camera}) {
        area = area.union_(shifted(_picture.area(), before + motion));
    }
    area.grow(kReach);
    const View shown = View::of(frame, area, _shrinkage);
    _light = lightOf(samples, shown, before + _motion);
    for (Sample& sample : samples) {
        sample.colour *= _light;
        sample.slopeX *= _light;
        sample.slopeY *= _light;
    }

    Vector best = before + camera;
    double least = errorOf(samples, shown, best) * (1 - kLeastGain);
    const auto consider = [&](const Vector& shift) {
        const double error = errorOf(samples, shown, shift);
        if (error >= least) return false;
        least = error;
        best = shift;
        return true;
    };
    consider(before);
    consider(before + _motion);
    if (least > kJerk * kChange * samples.size()) {
        const Vector start = best;
        Vector jerk = best;
        double leastCoarse = errorOf(samples, shown, best, kCoarse);
        for (int y = -kReach; y <= kReach; ++y) {
            for (int x = -kReach; x <= kReach; ++x) {
                const double error = errorOf(samples, shown, start + Vector(x, y), kCoarse);
                if (error >= leastCoarse) continue;
                leastCoarse = error;
                jerk = start + Vector(x, y);
            }
        }
        consider(jerk);
    }
    for (int i = 0; i < kMostSteps; ++i) {
        double xx = 1e-6, xy = 0, yy = 1e-6, xe = 0, ye = 0;
        for (const Sample& sample : samples) {
            const double x = sample.x + best.getX();
            const double y = sample.y + best.getY();
            if (!shown.contains(x, y)) continue;
            const Colour error = shown(x, y) - sample.colour;
            if (squared(error) > kChange) continue;
            xx += sample.slopeX.head<3>().square().sum();
            xy += (sample.slopeX * sample.slopeY).head<3>().sum();
            yy += sample.slopeY.head<3>().square().sum();
            xe += (sample.slopeX * error).head<3>().sum();
            ye += (sample.slopeY * error).head<3>().sum();
        }
        const double determinant = xx * yy - xy * xy;
        if (determinant < 1e-3 * xx * yy) break;
        const Vector step((yy * xe - xy * ye) / determinant, (xx * ye - xy * xe) / determinant);
        if (step.getLength() > 2 || !consider(best - step)) break;
    }
    _shift = best;
    _motion = best - before;
    const float change = changeOf(samples, shown, best);
    _change = std::max(change, std::lerp(_change, change, kCalming));
    return _motion;
}

/// The picture, continued by the last frame that was learnt.
View Ground::pictureOf(const Rectangle& area) const {
    View picture(area);
    const Rectangle& known = _picture.area();
    const bool isWhole = area.intersection(known) == area;
    const View frame = isWhole ? View() : View::of(*_frame, shifted(area, _frameShift), _shrinkage);
    for (int y = area.getY(); y < area.getTop(); ++y) {
        for (int x = area.getX(); x < area.getRight(); ++x) {
            Colour& pixel = picture.pixel(x, y);
            if (x >= known.getX() && x < known.getRight() && y >= known.getY() &&
                y < known.getTop()) {
                pixel = _picture.pixel(x, y);
                continue;
            }
            const double u = x + 0.5 + _frameShift.getX();
            const double v = y + 0.5 + _frameShift.getY();
            pixel = frame.contains(u, v) ? frame(u, v) : kNothing;
            pixel[3] = pixel[0] >= 0;
        }
    }
    return picture;
}

View Ground::compare(const Image& frame, const Rectangle& area) const {
    View shown = View::of(frame, area, _shrinkage);
    const Rectangle& visible = shown.area();
    const View ground = pictureOf(shifted(visible, _shift * -1));
    const auto light = static_cast<float>(_light);
    for (int y = visible.getY(); y < visible.getTop(); ++y) {
        for (int x = visible.getX(); x < visible.getRight(); ++x) {
            Colour& pixel = shown.pixel(x, y);
            const Colour below = ground(x + 0.5 - _shift.getX(), y + 0.5 - _shift.getY());
            const float least = kUnseenChange * (1 - below[3]);
            // Ground that has just come into the picture is no change.
            const float change = below[0] < 0 ? 0 : squared(pixel - below * light) / _change;
            pixel[3] = std::clamp(change, least, 1.0F);
        }
    }
    return shown;
}

void Ground::uncover(const Image& frame) {
    const View shown = View::of(frame, shifted(_object, _shift), _shrinkage);
    const Rectangle place = _object.intersection(_picture.area());
    for (int y = place.getY(); y < place.getTop(); ++y) {
        for (int x = place.getX(); x < place.getRight(); ++x) {
            const double u = x + 0.5 + _shift.getX();
            const double v = y + 0.5 + _shift.getY();
            Colour& pixel = _picture.pixel(x, y);
            if (pixel[3] > 0 || !shown.contains(u, v)) continue;
            pixel = shown(u, v) / static_cast<float>(_light);
            pixel[3] = 1;
        }
    }
    _known = 1;
}

bool Ground::isKnownAt(double x, double y) const {
    const int column = truncateTo<int>(std::floor(x - _shift.getX()));
    const int row = truncateTo<int>(std::floor(y - _shift.getY()));
    return !_picture.area().contains(Point<int>(column, row)) || _picture.pixel(column, row)[3] > 0;
}

void Ground::learn(std::shared_ptr<const Image> frame, const Rectangle& object) {
    _object = shifted(object, _shift * -1);
    Rectangle area = _object;
    area.grow(marginOf(object));
    View picture = pictureOf(area);
    View newcomers(area);
    const View shown = View::of(*frame, shifted(area, _shift), _shrinkage);
    double known = 0;
    for (int y = area.getY(); y < area.getTop(); ++y) {
        for (int x = area.getX(); x < area.getRight(); ++x) {
            Colour& pixel = picture.pixel(x, y);
            pixel.head<3>() *= _light;
            Colour& newcomer = newcomers.pixel(x, y);
            if (_newcomers.area().contains(Point<int>(x, y))) {
                newcomer = _newcomers.pixel(x, y);
                newcomer.head<3>() *= _light;
            }
            if (_object.contains(Point<int>(x, y))) {
                known += pixel[3];
                continue;
            }
            const double u = x + 0.5 + _shift.getX();
            const double v = y + 0.5 + _shift.getY();
            if (!shown.contains(u, v)) continue;
            Colour now = shown(u, v);
            now[3] = 1;
            renew(pixel, newcomer, now, _change);
        }
    }
    _known = known / areaOf(_object);
    _picture = std::move(picture);
    _newcomers = std::move(newcomers);
    _frame = std::move(frame);
    _frameShift = _shift;
    _light = 1;
}

}  // namespace quarnel::vision
