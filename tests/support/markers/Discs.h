#pragma once

#include <cmath>
#include <vector>

#include "libs/imagecore/tic_image.h"

namespace quarnel::test {

struct Disc {
    double x;
    double y;
    double radius;
};

/// Anti-aliased discs of grey 40 on 180, under noise of sigma 2: one in each cell of a grid, at a
/// random sub-pixel position.
struct DiscScene {
    struct Recipe {
        int columns = 6;
        int rows = 4;
        int cellWidth = 64;
        int cellHeight = 64;
        double minRadius = 4;  ///< Radii of 0 give a blank picture.
        double maxRadius = 8;
        bool inverted = false;
        unsigned seed = 1;
    };

    explicit DiscScene(const Recipe& recipe);

    /// For each disc that exactly one of `found` lies in, how far that is from its centre.
    template <class Points>
    std::vector<double> errorsOf(const Points& found) const {
        std::vector<double> errors;
        for (const Disc& disc : discs) {
            std::vector<double> inside;
            for (const auto& point : found) {
                const double distance = std::hypot(point.x - disc.x, point.y - disc.y);
                if (distance < disc.radius) inside.push_back(distance);
            }
            if (inside.size() == 1) errors.push_back(inside.front());
        }
        return errors;
    }

    ByteImage image;
    std::vector<Disc> discs;
};

}  // namespace quarnel::test
