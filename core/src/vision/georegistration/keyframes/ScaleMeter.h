#pragma once

#include <deque>

#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision {

/// Tells from a minute of video whether the ground passes faster or more slowly than the received
/// metadata say, as where the field of view or the height is wrong.
class ScaleMeter {
public:
    /// By how many pixels the middle of the picture has moved since the last time.
    void add(const tnl_vector_2& tracked, const tnl_vector_2& expected);
    /// Goes on from a picture that has nothing in common with the last.
    void startStretch();
    /// Whether the two differ beyond doubt, and by more than this share.
    bool isOffByMoreThan(double share) const;

private:
    /// How far the picture has come since the stretch began.
    struct Place {
        int stretch = 0;
        tnl_vector_2 tracked = tnl_vector_2::Zero(), expected = tnl_vector_2::Zero();
    };
    std::deque<Place> _places;
};

}  // namespace quarnel::vision
