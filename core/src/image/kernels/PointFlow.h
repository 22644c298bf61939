#pragma once

#include <vector>

#include "libs/imagecore/registration/tic_multiscale_lucas_kanade_ipp.h"

namespace quarnel {

/// Follows points from one frame to the next, and back again to tell whether it was them.
class PointFlow {
public:
    using Points = std::vector<tnl_vector_2>;

    /// Where a point went.
    struct Track {
        /// Other things, even those that look like the point, mostly lead back elsewhere.
        bool isSure() const { return wayBack >= 0 && wayBack <= kLongestWayBack; }

        tnl_vector_2 end;
        float residue;
        /// How far from its start it ends when followed back; -1 if it is lost there or on the way,
        /// or what lies there does not look like it.
        double wayBack;
    };
    static constexpr double kLongestWayBack = 1;  // pixels

    /// `search` has the settings. The pyramids' pixels are shared.
    PointFlow(const tic_multiscale_lucas_kanade_ipp& search, const tic_grey_pyramid& previous,
              const tic_grey_pyramid& current);

    /// Seeks each point near its guess, and, unless that is clearly it, where its neighbours went.
    std::vector<Track> follow(const Points& starts, const Points& guesses) const;

private:
    std::vector<Track> followThereAndBack(const Points& starts, const Points& guesses) const;
    bool areAlike(const tnl_vector_2& start, const tnl_vector_2& end) const;
    void seekStrays(const Points& starts, std::vector<Track>& tracks) const;

    tic_multiscale_lucas_kanade_ipp _forward;
    tic_multiscale_lucas_kanade_ipp _backward;
    tic_grey_image _previous;
    tic_grey_image _current;
};

}  // namespace quarnel
