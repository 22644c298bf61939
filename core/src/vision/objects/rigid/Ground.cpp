#include "core/src/vision/objects/rigid/Ground.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

namespace quarnel::vision {

using namespace objects;

namespace {

/// Squared grey levels: a difference of more is a change, whatever the noise.
constexpr double kChange = 200;
constexpr double kMostSamples = 400;
/// Of that, the average that suggests a jerk of the camera.
constexpr double kJerk = 0.05;
/// In pixels, for a jerk.
constexpr int kReach = 3;
/// What a shift must gain over none, so that still ground stays still.
constexpr double kLeastGain = 0.02;
constexpr int kMostSteps = 8;

struct Sample {
    Vector position;
    Colour colour;
    Colour slopeX, slopeY;
};

std::optional<Sample> sampleAt(const Image& frame, const Vector& at) {
    const Vector right(1, 0), down(0, 1);
    if (!isInFrame(frame, at - right - down) || !isInFrame(frame, at + right + down)) return {};
    return Sample{at, colourAt(frame, at),
                  (colourAt(frame, at + right) - colourAt(frame, at - right)) / 2,
                  (colourAt(frame, at + down) - colourAt(frame, at - down)) / 2};
}

/// Takes them from a picture of the ground that has moved by `shift` since.
std::vector<Sample> surroundings(const Image& frame, const Rectangle& object, const Vector& shift) {
    const double width = object.getWidth();
    const double height = object.getHeight();
    const double margin = std::max(6.0, std::min(width, height) / 2);
    const Vector middle = centreOf(object) - shift;
    const double step = std::max(
        1.0,
        std::sqrt(((width + 4 * margin) * (height + 4 * margin) - width * height) / kMostSamples));
    std::vector<Sample> samples;
    for (double y = -height / 2 - 2 * margin; y <= height / 2 + 2 * margin; y += step) {
        for (double x = -width / 2 - 2 * margin; x <= width / 2 + 2 * margin; x += step) {
            if (std::abs(x) < width / 2 + 2 && std::abs(y) < height / 2 + 2) continue;
            const Vector at(std::floor(middle.getX() + x) + 0.5,
                            std::floor(middle.getY() + y) + 0.5);
            if (const auto sample = sampleAt(frame, at)) samples.push_back(*sample);
        }
    }
    return samples;
}

double errorOf(const std::vector<Sample>& samples, const Image& frame, const Vector& motion) {
    double sum = 0;
    for (const Sample& sample : samples) {
        const Vector at = sample.position + motion;
        sum += isInFrame(frame, at)
                   ? std::min(kChange, squared(colourAt(frame, at) - sample.colour))
                   : kChange;
    }
    return sum;
}

}  // namespace

Ground::Ground(const Image& frame, const Rectangle& object) : _unknown(object) {
    _unknown.grow(2);
    frame.copy(_picture);
}

Ground::Ground(const Ground& other)
    : _shift(other._shift), _motion(other._motion), _unknown(other._unknown) {
    other._picture.copy(_picture);
}

void Ground::follow(const Image& frame, const Rectangle& object) {
    const std::vector<Sample> samples = surroundings(_picture, object, _shift);
    Vector best = _shift;
    double least = errorOf(samples, frame, best) * (1 - kLeastGain);
    const auto consider = [&](const Vector& motion) {
        const double error = errorOf(samples, frame, motion);
        if (error >= least) return false;
        least = error;
        best = motion;
        return true;
    };
    consider(_shift + _motion);
    const Vector start = best;
    if (least > kJerk * kChange * samples.size()) {
        for (int y = -kReach; y <= kReach; ++y) {
            for (int x = -kReach; x <= kReach; ++x) consider(start + Vector(x, y));
        }
    }
    for (int i = 0; i < kMostSteps; ++i) {
        double xx = 1e-6, xy = 0, yy = 1e-6, xe = 0, ye = 0;
        for (const Sample& sample : samples) {
            const Vector at = sample.position + best;
            if (!isInFrame(frame, at)) continue;
            const Colour error = colourAt(frame, at) - sample.colour;
            if (squared(error) > kChange) continue;
            xx += sample.slopeX.square().sum();
            xy += (sample.slopeX * sample.slopeY).sum();
            yy += sample.slopeY.square().sum();
            xe += (sample.slopeX * error).sum();
            ye += (sample.slopeY * error).sum();
        }
        const double determinant = xx * yy - xy * xy;
        if (determinant < 1e-3 * xx * yy) break;
        const Vector step((yy * xe - xy * ye) / determinant, (xx * ye - xy * xe) / determinant);
        if (step.getLength() > 2 || !consider(best - step)) break;
    }
    _motion = best - _shift;
    _shift = best;
}

void Ground::update(const Image& frame, const Rectangle& object) {
    Rectangle hidden = object;
    hidden.grow(2);
    hidden = hidden.intersection(planes::bounds(frame));
    std::vector<Colour> below;
    for (int y = hidden.getY(); y < hidden.getTop(); ++y) {
        for (int x = hidden.getX(); x < hidden.getRight(); ++x) {
            const Vector at(x + 0.5, y + 0.5);
            below.push_back(isInFrame(_picture, at - _shift) ? colourAt(_picture, at - _shift)
                                                             : colourAt(frame, at));
        }
    }
    frame.copy(_picture);
    auto colour = below.begin();
    for (int y = hidden.getY(); y < hidden.getTop(); ++y) {
        for (int x = hidden.getX(); x < hidden.getRight(); ++x) {
            unsigned char* pixel = planes::at(_picture, x, y);
            for (const double value : *colour++) *pixel++ = std::lround(value);
        }
    }
    _unknown.setPoint(
        {_unknown.getX() + toPixel(_shift.getX()), _unknown.getY() + toPixel(_shift.getY())});
    _unknown = _unknown.intersection(hidden);
    _shift = {};
}

auto Ground::compare(const Vector& position, const Colour& shown, const Colour& expected) const
    -> Difference {
    const Vector at = position - _shift;
    if (!isInFrame(_picture, at)) return {};
    const Colour ground = colourAt(_picture, at);
    return {std::min(1.0, squared(shown - ground) / kChange),
            isKnownAt(position) ? squared(expected - ground) : 0};
}

bool Ground::isKnownAt(const Vector& position) const {
    const Vector at = position - _shift;
    return at.getX() < _unknown.getX() || at.getY() < _unknown.getY() ||
           at.getX() >= _unknown.getRight() || at.getY() >= _unknown.getTop();
}

}  // namespace quarnel::vision
