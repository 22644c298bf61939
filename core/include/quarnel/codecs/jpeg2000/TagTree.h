#pragma once

#include <vector>

#include "quarnel/base/Size.h"
#include "quarnel/codecs/jpeg2000/BitBuffer.h"

namespace quarnel::codecs::jpeg2000 {

/// Decodes a tag tree (ISO/IEC 15444-1 B.10.2), remembering what earlier packets told.
class QUARNEL_API TagTree {
public:
    static constexpr unsigned int UNKNOWN = 0xFFFFFFFF;

    /// False, leaving the tree empty, without leaves or without the memory for them.
    bool initialize(const Size& leaves);
    void reset() { *this = TagTree(); }
    /// Reads bits until the value of `leaf`, counted in raster order, is known or has been found to
    /// reach `threshold`; then it is still `UNKNOWN`. False for a leaf that does not exist.
    bool getValue(unsigned int& value, unsigned int leaf, unsigned int threshold, BitBuffer& bits);

private:
    struct Node {
        unsigned int value = UNKNOWN;
        unsigned int lowerBound = 0;
    };

    Size _leaves;
    std::vector<std::vector<Node>> _levels;  ///< The leaves first, the root last.
};

}  // namespace quarnel::codecs::jpeg2000
