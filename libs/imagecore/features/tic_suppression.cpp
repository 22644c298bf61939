#include "libs/imagecore/features/tic_suppression.h"

#include <algorithm>
#include <map>
#include <utility>

namespace {

/// The rivals of one cell, in boxes within boxes. A box that is too far away, or holds nothing
/// strong enough, is passed over as a whole, so that crowded cells cost hardly more than sparse
/// ones.
class rival_tree {
public:
    void add(const tic_rival& rival) { _rivals.push_back(&rival); }
    void build() { add_box(0, static_cast<int>(_rivals.size())); }

    const std::vector<const tic_rival*>& rivals() const { return _rivals; }

    /// The squared distance to the nearest that suppresses `rival`, or `nearest` if that is less.
    double search(const tic_rival& rival, double nearest, int index = 0) const {
        const box& here = _boxes[index];
        if (here.strongest <= rival.bar || here.squared_distance(rival) >= nearest) return nearest;
        if (here.second_half == 0) {
            for (int k = here.begin; k < here.end; ++k) {
                if (_rivals[k]->strength <= rival.bar) continue;
                nearest = std::min(
                    nearest, squared_length(_rivals[k]->x - rival.x, _rivals[k]->y - rival.y));
            }
            return nearest;
        }
        int closer = index + 1, farther = here.second_half;
        if (_boxes[farther].squared_distance(rival) < _boxes[closer].squared_distance(rival)) {
            std::swap(closer, farther);
        }
        return search(rival, search(rival, nearest, closer), farther);
    }

private:
    struct box {
        int begin;
        int end;
        int x0, y0, x1, y1;  ///< Inclusive.
        double strongest;
        int second_half = 0;  ///< The first half follows its parent. 0 for a box without halves.

        double squared_distance(const tic_rival& from) const {
            return squared_length(std::max({x0 - from.x, from.x - x1, 0}),
                                  std::max({y0 - from.y, from.y - y1, 0}));
        }
    };

    static double squared_length(double dx, double dy) { return dx * dx + dy * dy; }

    int add_box(int begin, int end) {
        constexpr int kMostUndivided = 8;
        const int index = static_cast<int>(_boxes.size());
        const tic_rival& first = *_rivals[begin];
        box bounds{begin, end, first.x, first.y, first.x, first.y, first.strength};
        for (int k = begin; k < end; ++k) {
            bounds.x0 = std::min(bounds.x0, _rivals[k]->x);
            bounds.y0 = std::min(bounds.y0, _rivals[k]->y);
            bounds.x1 = std::max(bounds.x1, _rivals[k]->x);
            bounds.y1 = std::max(bounds.y1, _rivals[k]->y);
            bounds.strongest = std::max(bounds.strongest, _rivals[k]->strength);
        }
        _boxes.push_back(bounds);
        if (end - begin <= kMostUndivided) return index;

        const int middle = begin + (end - begin) / 2;
        const bool is_wide = bounds.x1 - bounds.x0 > bounds.y1 - bounds.y0;
        const auto along = is_wide ? &tic_rival::x : &tic_rival::y;
        std::ranges::nth_element(_rivals.begin() + begin, _rivals.begin() + middle,
                                 _rivals.begin() + end, {},
                                 [along](const tic_rival* rival) { return rival->*along; });
        add_box(begin, middle);
        const int second_half = add_box(middle, end);
        _boxes[index].second_half = second_half;
        return index;
    }

    std::vector<const tic_rival*> _rivals;
    std::vector<box> _boxes;
};

}  // namespace

std::vector<double> tic_suppression_distances(const std::vector<tic_rival>& rivals, double limit) {
    std::map<std::pair<int, int>, rival_tree> cells;
    for (const tic_rival& rival : rivals) cells[{rival.row, rival.column}].add(rival);
    for (auto& [place, cell] : cells) cell.build();

    std::vector<double> distances(rivals.size(), limit);
    for (const auto& [place, cell] : cells) {
        // The own cell comes first, since what is found there rules out most of the others.
        for (const int down : {0, -1, 1}) {
            for (const int right : {0, -1, 1}) {
                const auto neighbour = cells.find({place.first + down, place.second + right});
                if (neighbour == cells.end()) continue;
                for (const tic_rival* rival : cell.rivals()) {
                    double& distance = distances[rival - rivals.data()];
                    distance = neighbour->second.search(*rival, distance);
                }
            }
        }
    }
    return distances;
}
