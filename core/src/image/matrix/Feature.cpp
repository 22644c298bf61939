/*
 * Keeps the position, size and scale of a feature, compares features, and writes them to and reads
 * them from a stream. Width and scale are tied: setting one updates the other, at five pixels per
 * unit of scale. The constructor and `setSize` go through `setWidth` and so set the scale as well.
 */
#include "quarnel/image/Feature.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "core/src/image/matrix/Truncate.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::vision {
namespace {

constexpr double kPixelsInScale = 5;

// Reads as many values from `b` as `a` has, so callers must compare the lengths first.
template <typename Measure>
double sumDifferences(const std::vector<double>& a, const std::vector<double>& b, Measure measure) {
    return std::transform_reduce(a.begin(), a.end(), b.begin(), 0.0, std::plus(),
                                 [&](double x, double y) { return measure(x - y); });
}

}  // namespace

Feature::Feature(double u, double v, const Size& size, unsigned int id) : _id(id), _u(u), _v(v) {
    setSize(size);
}

void Feature::setPosition(const Point<double>& position) {
    _u = position.getX();
    _v = position.getY();
}

void Feature::setScale(double scale) {
    _scale = scale;
    // A scale of 2.5 gives 12.5 + 0.5 = 13 pixels. `_size` is set directly because `setWidth`
    // would replace the scale by 13 / 5 = 2.6.
    const auto extent = truncateTo<unsigned int>(scale * kPixelsInScale + 0.5);
    _size.set(extent, extent);
}

void Feature::setWidth(unsigned int width) {
    _size.setWidth(width);
    // The height has no part in the scale: 12 x 20 pixels give 2.4.
    _scale = width * (1 / kPixelsInScale);
}

void Feature::setSize(const Size& size) {
    setWidth(size.getWidth());
    setHeight(size.getHeight());
}

double Feature::getDescriptorDistance(const Feature& other) const {
    // No distance is negative, so -1 can stand for descriptors of different lengths. For (1, 2)
    // and (4, 6) the result is 5.
    if (_descriptor.size() != other._descriptor.size()) return -1;
    return std::sqrt(
        sumDifferences(_descriptor, other._descriptor, [](double d) { return d * d; }));
}

double Feature::getDescriptorDifference(const Feature& other) const {
    if (_descriptor.size() != other._descriptor.size()) return -1;
    // Dividing by the length gives the mean difference per value: (3 + 4) / 2 = 3.5 for (1, 2) and
    // (4, 6).
    return sumDifferences(_descriptor, other._descriptor, [](double d) { return std::abs(d); }) /
           static_cast<double>(_descriptor.size());
}

double Feature::getPositionDistance(const Feature& other) const {
    return std::hypot(_u - other._u, _v - other._v);
}

bool Feature::serialize(Serializer& serializer) const {
    // The length precedes the values because `deserialize` must know how many to read. Both
    // methods have to list the fields in the same order.
    const auto length = static_cast<unsigned int>(_descriptor.size());
    return serializer.serializeAll(_u, _v, _residue) && _size.serialize(serializer) &&
           serializer.serializeAll(_id, _type, _tracked, _scale, _orientation, _value,
                                   _contrastSign, length) &&
           std::ranges::all_of(_descriptor,
                               [&](double value) { return serializer.serialize(value); });
}

// Reads straight into the fields, so a stream that ends early leaves new values beside old ones.
bool Feature::deserialize(Deserializer& deserializer) {
    unsigned int length = 0;
    if (!deserializer.deserializeAll(_u, _v, _residue) || !_size.deserialize(deserializer) ||
        !deserializer.deserializeAll(_id, _type, _tracked, _scale, _orientation, _value,
                                     _contrastSign, length)) {
        return false;
    }
    // The descriptor grows as its values arrive, so a false length claims no memory.
    _descriptor.clear();
    for (double value = 0; _descriptor.size() < length; _descriptor.push_back(value)) {
        if (!deserializer.deserialize(value)) return false;
    }
    return true;
}

}  // namespace quarnel::vision
