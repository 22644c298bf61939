#include "core/src/image/kernels/MaskClusters.h"

#include <algorithm>
#include <cstdint>
#include <limits>

namespace quarnel::vision {
namespace {

double paddedArea(const Rectangle& bounds) {
    return (bounds.getWidth() + 1.0) * (bounds.getHeight() + 1.0);
}

/// Starts with a cluster for each vertical run of pixels, and lets clusters absorb their
/// neighbours.
class Clustering {
public:
    Clustering(const Mask& mask, bool value)
        : _width(static_cast<int>(mask.getWidth())),
          _height(static_cast<int>(mask.getHeight())),
          _runOfPixel(std::size_t{mask.getWidth()} * mask.getHeight(), kNone) {
        for (int x = 0; x < _width; ++x) {
            for (int y = 0; y < _height; ++y) {
                const int start = y;
                const auto run = static_cast<Index>(_clusters.size());
                for (; y < _height && mask.getValue(x, y) == value; ++y) runAt(x, y) = run;
                if (y > start) _clusters.push_back({run, Rectangle(x, start, Size(1, y - start))});
            }
        }
    }

    /// One pass over the clusters. Returns whether another pass is called for.
    bool mergeClusters() {
        bool changed = false;
        for (Index index = 0; index < _clusters.size(); ++index) {
            if (isRoot(index)) changed |= absorbNeighbours(index);
        }
        return changed;
    }

    std::vector<Rectangle> getBounds() const {
        std::vector<Rectangle> bounds;
        for (Index index = 0; index < _clusters.size(); ++index) {
            if (isRoot(index)) bounds.push_back(_clusters[index].bounds);
        }
        return bounds;
    }

private:
    using Index = std::uint32_t;
    static constexpr Index kNone = std::numeric_limits<Index>::max();
    static constexpr int kReach = Mask::CLUSTER_REACH;

    struct Cluster {
        Index parent;
        Rectangle bounds;
        std::uint64_t lastVisit = 0;  ///< The search that last tried to absorb this cluster.
    };

    Index& runAt(int x, int y) { return _runOfPixel[static_cast<std::size_t>(y) * _width + x]; }
    bool isRoot(Index index) const { return _clusters[index].parent == index; }

    Index findRoot(Index index) {
        while (!isRoot(index)) {
            Index& parent = _clusters[index].parent;
            index = parent = _clusters[parent].parent;
        }
        return index;
    }

    /// Searches beside and below a cluster, in a window that grows with it. Returns whether the
    /// last neighbour that it met was absorbed.
    bool absorbNeighbours(Index index) {
        const Rectangle& bounds = _clusters[index].bounds;
        _clusters[index].lastVisit = ++_visit;
        bool absorbed = false;
        for (int y = bounds.getY(); y < std::min(bounds.getTop() + kReach, _height); ++y) {
            for (int x = std::max(bounds.getX() - kReach, 0);
                 x < std::min(bounds.getRight() + kReach, _width); ++x) {
                if (runAt(x, y) == kNone) continue;
                Cluster& neighbour = _clusters[findRoot(runAt(x, y))];
                if (neighbour.lastVisit == _visit) continue;
                neighbour.lastVisit = _visit;
                absorbed = absorb(index, neighbour);
            }
        }
        return absorbed;
    }

    /// The more of the mask the union would cover, the less empty area the merge may add.
    bool absorb(Index index, Cluster& neighbour) {
        Rectangle& bounds = _clusters[index].bounds;
        const Rectangle merged = Rectangle::union_(bounds, neighbour.bounds);
        const auto [small, large] = std::minmax({paddedArea(bounds), paddedArea(neighbour.bounds)});
        const double added = std::max(paddedArea(merged) - large, 1.0);
        if (small / added <= 4 * paddedArea(merged) / _height / _width) return false;
        neighbour.parent = index;
        bounds = merged;
        return true;
    }

    int _width;
    int _height;
    std::vector<Index> _runOfPixel;
    std::vector<Cluster> _clusters;
    std::uint64_t _visit = 0;
};

}  // namespace

std::vector<Rectangle> findClusters(const Mask& mask, bool value) {
    Clustering clustering(mask, value);
    while (clustering.mergeClusters()) {
    }
    return clustering.getBounds();
}

}  // namespace quarnel::vision
