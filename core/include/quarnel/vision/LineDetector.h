#pragma once

#include <list>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"

namespace quarnel::vision {

/// Turns chains of points, such as those of `EdgeDetector`, into straight segments. Has no state.
/// A chain of pixels that jumps back once to beside its first is taken from end to end.
///
/// A chain is cut where it strays farthest from its chord, again and again. A cut stays if one of
/// its pieces is more significant (longer for its deviation) than the whole.
class QUARNEL_API LineDetector {
public:
    struct LineStruct {
        Point<double> first;
        Point<double> last;
    };

    LineDetector() = default;
    LineDetector(const LineDetector&) = default;
    LineDetector& operator=(const LineDetector&) = default;
    virtual ~LineDetector();

    /// Replaces `lines` by the segments of all edges, in order. Pieces of up to `minimumLength`
    /// steps are not cut. `minimumDeviation`, in square pixels, is the least squared deviation
    /// that a piece is taken to have. False if there are edges and all of them are empty.
    bool detect(std::list<LineStruct>& lines, const std::list<std::list<Point<double>>>& edges,
                unsigned int minimumLength, double minimumDeviation) const;
};

}  // namespace quarnel::vision
