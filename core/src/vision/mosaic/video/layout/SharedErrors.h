#pragma once

#include "core/src/vision/mosaic/video/layout/FrameChange.h"

namespace Tarrow {

/// What the footprints of all frames can have in common, by how it shows.
enum ESign {
    EHeadingSign,  ///< Turned about the point below the aircraft.
    EHeightSign,   ///< Scaled about that point.
    EGrowthSign,
    EShiftXSign,
    EShiftYSign,
    ESlantXSign,
    ESlantYSign,
    EGroundSlantEastSign,
    EGroundSlantSouthSign,
    EDelaySign,  ///< Moved back along the way of the camera.
    ESignCount
};
using Signs = tnl_vector_fixed<ESignCount>;
using SignMatrix = tnl_matrix_fixed<ESignCount, ESignCount>;
/// What each sign changes in a frame.
using ChangeBySign = tnl_matrix_fixed<EChangeCount, ESignCount>;

/// `toGround` takes widths of a frame to the ground. The focal length, too, is in such widths.
ChangeBySign changesBySign(const Homography& toGround, const FrameChange& perSecond,
                           double focalLength);

/// What the metadata of a flight errs by throughout.
struct SharedErrors {
    double focalLength = 1.3;
    double heading = 0;  ///< In radians, like the tilt.
    double tilt = 0;
    double growth = 0;  ///< By a wrong height or angle of view.
    double delay = 0;   ///< In seconds.
    Signs signs = Signs::Zero();
    /// How far the signs of errors of ordinary size may be from these.
    SignMatrix doubt = SignMatrix::Zero();
    /// Twice the negative logarithm of how likely errors like these are.
    double rarity = 0;
};

/// Finds the fewest and most ordinary errors that explain what the frames show. Directions of which
/// they show nothing stay at what was received.
class ErrorExplainer {
public:
    /// The footprints are as wide as `metres`.
    ErrorExplainer(const Homographies& footprints, double metres);

    /// Only the lens.
    SharedErrors explainNothing() const;

    /// For the least squares whose normal equations are `information` * signs = `pull`.
    SharedErrors explain(const SignMatrix& information, const Signs& pull) const;

private:
    struct Lens {
        double focalLength = 1;
        double cost = 0;
    };
    std::vector<Lens> _lenses;
    double _metres;
};

}  // namespace Tarrow
