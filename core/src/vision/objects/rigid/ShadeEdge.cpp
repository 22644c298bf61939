#include "core/src/vision/objects/rigid/ShadeEdge.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "core/src/vision/objects/rigid/Similarity.h"

namespace quarnel::vision::objects {
namespace {

/// The ways into the light that are tried, and the distance between the edges on each, in pixels.
constexpr int kWays = 24;
constexpr double kStep = 2;
/// The share of the object, and of the ground around it, on either side of the edge, at the least.
constexpr float kLeastSide = 0.1F;
/// The share of the contrasts that the edge explains, at the least, on the object and around it.
constexpr float kLeastExplained = 0.45F;
/// The light in the shade, at the most: a fainter one hardly misleads.
constexpr double kMostDark = 0.8;
/// How many times as much the brightness may change on the object, which has details of its own.
constexpr double kLikeGround = 2;
/// In pixels beyond the box, where the object surely has ended.
constexpr double kBlur = 1.5;
/// The sum of the three colours, below which noise tells the brightness.
constexpr float kBlack = 20;
// How the edge is fitted to the object: half as far in each round.
constexpr int kRounds = 5;
constexpr double kTurn = 0.15;
constexpr double kShift = 3;
constexpr double kSoftening = 1.5;
constexpr double kDarkening = 0.2;
constexpr double kSharpest = 0.7;

}  // namespace

/// The logarithms of the brightness in some places.
class ShadeEdge::Spots {
public:
    void add(double x, double y, const Colour& colour) {
        _spots.push_back({x, y, std::log(std::max(kBlack, colour.head<3>().sum()))});
    }
    bool isEmpty() const { return _spots.empty(); }

    struct Step {
        float explained = 0;  ///< The share of the variance that it explains.
        float height = 0;
    };
    /// From the mean on one side of a line to that beyond it.
    Step stepAt(const Vector& way, double offset) const {
        float all = 0, squares = 0, beyond = 0, count = 0;
        for (const Spot& spot : _spots) {
            all += spot.value;
            squares += spot.value * spot.value;
            if (way.getX() * spot.x + way.getY() * spot.y < offset) continue;
            beyond += spot.value;
            ++count;
        }
        const auto size = static_cast<float>(_spots.size());
        const float share = count / size;
        if (std::min(share, 1 - share) < kLeastSide) return {};
        const float height = beyond / count - (all - beyond) / (size - count);
        const float variance = squares / size - all / size * (all / size);
        return {share * (1 - share) * height * height / std::max(1e-4F, variance), height};
    }

    float varianceWithout(const ShadeEdge& edge) const {
        float sum = 0, squares = 0;
        for (const Spot& spot : _spots) {
            const float value = spot.value - std::log(edge.light(spot.x, spot.y));
            sum += value;
            squares += value * value;
        }
        const float mean = sum / _spots.size();
        return squares / _spots.size() - mean * mean;
    }

    float meanLight(const ShadeEdge& edge) const {
        float sum = 0;
        for (const Spot& spot : _spots) sum += edge.light(spot.x, spot.y);
        return sum / _spots.size();
    }

private:
    struct Spot {
        double x, y;
        float value;
    };
    std::vector<Spot> _spots;
};

std::optional<ShadeEdge> ShadeEdge::find(const View& shown, const Box& box) {
    ShadeEdge edge;
    edge._centre = box.centre();
    Spots object, ground;
    const Box surroundings = box.grown(kBlur);
    const Rectangle& area = shown.area();
    for (int row = area.getY(); row < area.getTop(); ++row) {
        for (int column = area.getX(); column < area.getRight(); ++column) {
            const Colour& colour = shown.pixel(column, row);
            const double x = column + 0.5;
            const double y = row + 0.5;
            const Vector place = Vector(x, y) - edge._centre;
            if (!surroundings.contains(x, y)) {
                ground.add(place.getX(), place.getY(), colour);
            } else if (box.contains(x, y) && colour[3] >= 0.5F) {
                object.add(place.getX(), place.getY(), colour);
            }
        }
    }
    if (object.isEmpty() || ground.isEmpty()) return std::nullopt;

    float most = kLeastExplained;
    const double reach = std::hypot(area.getWidth(), area.getHeight()) / 2;
    for (int i = 0; i < kWays; ++i) {
        const Vector way = Similarity({}, 2 * std::numbers::pi * i / kWays)({1, 0});
        for (double offset = -reach; offset < reach; offset += kStep) {
            const Spots::Step around = ground.stepAt(way, offset);
            const double dark = std::exp(-around.height);
            if (around.explained <= most || dark > kMostDark) continue;
            const Spots::Step own = object.stepAt(way, offset);
            if (own.explained < kLeastExplained || own.height < around.height / kLikeGround ||
                own.height > around.height * kLikeGround) {
                continue;
            }
            most = around.explained;
            edge._way = way;
            edge._offset = offset;
            edge._dark = dark;
        }
    }
    if (edge._dark == 1) return std::nullopt;
    edge.fitTo(object);
    return edge;
}

void ShadeEdge::fitTo(const Spots& object) {
    float least = object.varianceWithout(*this);
    const auto consider = [&](const ShadeEdge& other) {
        const float left = object.varianceWithout(other);
        if (left >= least) return;
        least = left;
        *this = other;
    };
    double size = 1;
    for (int round = 0; round < kRounds; ++round, size /= 2) {
        for (const double way : {-size, size}) {
            ShadeEdge turned = *this;
            turned._way = Similarity({}, kTurn * way)(_way);
            consider(turned);
            ShadeEdge shifted = *this;
            shifted._offset += kShift * way;
            consider(shifted);
            ShadeEdge softened = *this;
            softened._softness = std::max(kSharpest, _softness * std::exp2(kSoftening * way));
            consider(softened);
            ShadeEdge darkened = *this;
            darkened._dark = std::min(kMostDark, _dark * std::exp(kDarkening * way));
            consider(darkened);
        }
    }
    _mean = object.meanLight(*this);
}

float ShadeEdge::light(double x, double y) const {
    const double beyond = _way.getX() * x + _way.getY() * y - _offset;
    return std::lerp(_dark, 1.0, std::clamp((beyond / _softness + 1) / 2, 0.0, 1.0));
}

void ShadeEdge::removeFrom(View& shown) const {
    const Rectangle& area = shown.area();
    for (int y = area.getY(); y < area.getTop(); ++y) {
        for (int x = area.getX(); x < area.getRight(); ++x) {
            const Vector place = Vector(x + 0.5, y + 0.5) - _centre;
            shown.pixel(x, y).head<3>() /= lightAt(place.getX(), place.getY());
        }
    }
}

}  // namespace quarnel::vision::objects
