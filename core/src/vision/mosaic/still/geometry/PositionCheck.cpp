/*
 * Compares the shifts between matched images with the recorded places of their cameras, to tell
 * how far a pair disagrees with them. The constructor stores what each image sees of its
 * neighbours, takes a common scale from the median, finds a turn per image, and then discards
 * places that several neighbours contradict. getError() uses what is left. If too few places
 * remain, the list is emptied and every pair gets an error of 0.
 */
#include "core/src/vision/mosaic/still/geometry/PositionCheck.h"

#include <algorithm>
#include <limits>

#include "libs/numerics/tnl_median.h"

namespace quarnel::vision::sim {
namespace {

/// In image widths. Tilt moves a view as far from the place below its camera.
constexpr double kTolerance = 0.2;

/// The turn that takes the direction of `from` to that of `to`.
tnl_matrix_2x2 turnBetween(const tnl_vector_2& from, const tnl_vector_2& to) {
    // For (1, 0) and (0, 2), c is 0 and s is 2, which gives a quarter turn. If either vector is
    // zero there is no direction, and the identity is returned.
    const double c = from.dot(to), s = from.x() * to.y() - from.y() * to.x();
    const double length = std::hypot(c, s);
    if (!(length > 0)) return tnl_matrix_2x2::Identity();
    return tnl_matrix_2x2{{c, -s}, {s, c}} / length;
}

}  // namespace

PositionCheck::PositionCheck(std::span<const PairTransform> pairs, const CameraPlaces& places)
    : _places(places), _sightings(places.size()), _turns(places.size()) {
    std::vector<double> scales;
    for (const auto& [first, second, T, weight] : pairs) {
        if (places.empty() || !places[first] || !places[second]) continue;
        const tnl_vector_2 shift = T.topRightCorner<2, 1>();
        _sightings[second].push_back({first, shift});
        // The same shift seen from the other image. The transpose serves as the inverse, which
        // holds as long as that block is a pure rotation.
        _sightings[first].push_back({second, -T.topLeftCorner<2, 2>().transpose() * shift});
        const double distance = (*places[first] - *places[second]).norm();
        if (distance > 0) scales.push_back(shift.norm() / distance);
    }
    if (scales.empty()) {
        _places = {};
        return;
    }
    // Image widths per unit of the places: a shift of 0.5 between cameras 20 apart gives 0.025.
    // The turns and errors below depend on it.
    _scale = tnl_median(scales);

    const int count = static_cast<int>(places.size());
    for (int image = 0; image < count; ++image) _turns[image] = findTurn(image);
    std::vector<int> contradicted;
    for (int image = 0; image < count; ++image) {
        if (isContradicted(image)) contradicted.push_back(image);
    }
    // Cleared only after all images are judged, because measureError() reads the places of both
    // images.
    for (const int image : contradicted) _places[image].reset();
    if (std::ranges::count_if(_places, &std::optional<tnl_vector_2>::has_value) < 2) _places = {};
}

tnl_matrix_2x2 PositionCheck::findTurn(int image) const {
    const std::vector<Sighting>& sightings = _sightings[image];
    const auto expect = [&](const Sighting& sighting) -> tnl_vector_2 {
        return _scale * (*_places[sighting.image] - *_places[image]);
    };
    tnl_matrix_2x2 best = tnl_matrix_2x2::Identity();
    double leastError = std::numeric_limits<double>::infinity();
    // Each sighting proposes a turn, and the others vote on it. Capping an error at the tolerance
    // keeps one wrong match from outweighing several good ones.
    for (const Sighting& guide : sightings) {
        const tnl_matrix_2x2 turn = turnBetween(expect(guide), guide.offset);
        double error = 0;
        for (const Sighting& sighting : sightings) {
            error += std::min((turn * expect(sighting) - sighting.offset).norm(), kTolerance);
        }
        if (error < leastError) {
            leastError = error;
            best = turn;
        }
    }
    return best;
}

tnl_vector_2 PositionCheck::measureError(int observer, const Sighting& sighting) const {
    // Turned back into the axes of the places, so that errors from different observers can be
    // compared.
    return _turns[observer].transpose() * sighting.offset -
           _scale * (*_places[sighting.image] - *_places[observer]);
}

bool PositionCheck::isContradicted(int image) const {
    std::vector<tnl_vector_2> errors;
    for (const auto& [observer, offset] : _sightings[image]) {
        for (const Sighting& back : _sightings[observer]) {
            if (back.image == image) errors.push_back(measureError(observer, back));
        }
    }
    const auto countNear = [&](const tnl_vector_2& place) {
        return std::ranges::count_if(
            errors, [&](const tnl_vector_2& error) { return (error - place).norm() < kTolerance; });
    };
    // The place is rejected if no observer supports it and at least two errors agree. As an error
    // counts itself, more than 1 is needed: (0.5, 0) and (0.55, 0) contradict the place, (0.5, 0)
    // and (-0.5, 0) do not.
    return countNear(tnl_vector_2::Zero()) == 0 &&
           std::ranges::any_of(errors, [&](const auto& place) { return countNear(place) > 1; });
}

double PositionCheck::getError(const PairTransform& pair) const {
    // Here 0 means that there is nothing to compare with, not that the pair fits.
    if (_places.empty() || !_places[pair.first] || !_places[pair.second]) return 0;
    const tnl_vector_2 shift = pair.T.topRightCorner<2, 1>();
    // An image may have its turn from a pair that is wrong; rarely do both.
    return std::min(
        measureError(pair.second, {pair.first, shift}).norm(),
        measureError(pair.first, {pair.second, -pair.T.topLeftCorner<2, 2>().transpose() * shift})
            .norm());
}

}  // namespace quarnel::vision::sim
