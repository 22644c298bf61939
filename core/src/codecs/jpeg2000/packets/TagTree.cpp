/*
 * Decodes tag trees, in which each node holds the minimum of up to four below it. Level 0 has the
 * leaves and the last level the root; nodes keep their bounds between calls, so a later call reads
 * only what is still unknown.
 */
#include "quarnel/codecs/jpeg2000/TagTree.h"

#include <algorithm>
#include <exception>

#include "core/src/codecs/jpeg2000/Geometry.h"

namespace quarnel::codecs::jpeg2000 {

bool TagTree::initialize(const Size& leaves) try {
    reset();
    Area level{0, 0, leaves.getWidth(), leaves.getHeight()};
    if (level.empty()) return false;
    // For 5 by 3 leaves the levels have 15, 6, 2 and 1 nodes.
    for (; level.count() > 1; level = level.reduced(1)) _levels.emplace_back(level.count());
    _levels.emplace_back(1);
    _leaves = leaves;
    return true;
} catch (const std::exception&) {
    reset();
    return false;
}

bool TagTree::getValue(unsigned int& value, unsigned int leaf, unsigned int threshold,
                       BitBuffer& bits) {
    if (_levels.empty() || leaf >= _levels[0].size()) return false;
    const std::size_t x = leaf % _leaves.getWidth(), y = leaf / _leaves.getWidth();
    unsigned int inherited = 0;
    for (unsigned int level = _levels.size(); level-- > 0;) {
        Node& node =
            _levels[level][(y >> level) * ceilShift(_leaves.getWidth(), level) + (x >> level)];
        // A child cannot be smaller than its parent, so the parent's bound saves bits here.
        node.lowerBound = std::max(node.lowerBound, inherited);
        // A 0 raises the bound by one and a 1 settles the value; at the threshold the search
        // pauses.
        while (node.lowerBound < threshold && node.lowerBound < node.value) {
            unsigned char reached = 0;
            if (!bits.read(reached)) return false;
            if (reached) {
                node.value = node.lowerBound;
            } else {
                ++node.lowerBound;
            }
        }
        inherited = node.lowerBound;
    }
    value = _levels[0][leaf].value;
    return true;
}

}  // namespace quarnel::codecs::jpeg2000
