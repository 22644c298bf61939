#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "core/src/vision/objects/rigid/View.h"

namespace quarnel::vision::objects {

/// How light falls on the parts of an object that drives through shades: on each pixel of its
/// picture, relative to the whole.
class Shades {
public:
    /// A pixel of the object, row by row.
    struct Part {
        Colour own = Colour::Zero();  ///< In a light of 1.
        Colour now = Colour::Zero();
        float weight = 0;    ///< From 0 to 1: how surely it shows the object.
        float expected = 1;  ///< The light that falls on it, unless they tell another.
    };

    /// Takes two lights, and what is between them, if they explain the picture much better than one
    /// does. Returns the mean light.
    float learn(const std::vector<Part>& parts, int columns);
    /// Takes lights that are known already.
    void set(std::vector<float> lights, int columns) {
        _lights = std::move(lights);
        _columns = columns;
    }
    bool areEven() const { return _lights.empty(); }
    /// At that place, or the nearest in the picture.
    float operator()(double column, double row) const {
        if (areEven()) return 1;
        const double bottom = static_cast<double>(_lights.size()) / _columns - 1;
        const auto x = static_cast<std::size_t>(std::clamp(column, 0.0, _columns - 1.0) + 0.5);
        const auto y = static_cast<std::size_t>(std::clamp(row, 0.0, bottom) + 0.5);
        return _lights[y * _columns + x];
    }

private:
    std::vector<float> _lights;
    int _columns = 0;
};

}  // namespace quarnel::vision::objects
