#pragma once

#include <array>
#include <cstddef>
#include <list>
#include <vector>

#include "quarnel/base/Point.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// The steps from the gradients of a region to its chains of edge pixels, in the order in which
/// they are taken. Works in borrowed buffers.
class EdgeMap {
public:
    using Chains = std::list<std::list<Point<double>>>;

    EdgeMap(const Matrix<double>& gradientX, const Matrix<double>& gradientY,
            std::vector<double>& magnitudes, std::vector<unsigned char>& labels);

    /// Marks the pixels whose squared magnitude peaks across the edge and is at least `low`.
    void suppressNonMaxima(double low, bool minorEdges);
    /// Changes nothing for a region that is flat or has no interior.
    void chooseThresholds(double& low, double& high) const;
    /// Keeps the weaker peaks that join two stronger ones.
    void bridgeMinorEdges();
    void applyHysteresis(double low, double high);
    /// `origin` is added to every point.
    Chains followEdges(const Point<int>& origin, unsigned int minimumLength);

private:
    using Index = std::ptrdiff_t;
    enum Label : unsigned char { kNone, kCandidate, kEdge, kMinor, kBridge };

    /// No pixel this close to a side is labelled, so neighbours need no bounds checks.
    static constexpr Index kMargin = 3;

    template <typename Visit>
    void forEachInner(Visit visit) const {
        for (Index y = kMargin; y < _height - kMargin; ++y) {
            for (Index x = kMargin; x < _width - kMargin; ++x) visit(y * _width + x, x, y);
        }
    }

    bool peaksAcrossEdge(Index pixel, double gx, double gy) const;
    bool peaksInAnyDirection(Index pixel) const;
    void bridgeFrom(Index start);
    void walk(std::vector<Index>& chain, Index from, double directionX, double directionY);

    const Matrix<double>& _gradientX;
    const Matrix<double>& _gradientY;
    std::vector<double>& _magnitudes;
    std::vector<unsigned char>& _labels;
    Index _width;
    Index _height;
    std::array<Index, 8> _neighbours;  ///< Anticlockwise from the right.
};

}  // namespace quarnel::vision
