/*
 * Turns a state and a step's statistics into text for logs.
 */
#include "libs/matching/tracker/TrackingStats.h"

#include <boost/format.hpp>

namespace Tessel {

std::string_view toString(TrackingState state) {
    // Indexed by the enum's value, so the order must match `TrackingState`.
    constexpr std::string_view kNames[] = {"BOOT", "STRT", "TRAK", "SKIP"};
    return kNames[state];
}

std::string toString(const TrackingStats& s) {
    // The classic locale keeps the decimal point. Each placeholder needs one value, in this order,
    // or boost::format throws.
    boost::format line(
        "frm %4d  act %4d  add %4d %5.3f   corr %5.3f   LKrms %6.3f LKfb %5.3f LKfl %5.3f   "
        "MSAC1 %4d %5.3f   MSAC2 %4d %5.3f   died %2d   gap %3d ovlp %5.3f dcy %5.3f   msec %5.3f",
        std::locale::classic());
    line % s.frame % s.active % s.added % s.addedFraction % s.correlation;
    line % s.lkResidual % s.lkForwardBackward % s.lkLostFraction;
    line % s.shortBaselineInliers % s.shortBaselineFraction;
    line % s.longBaselineInliers % s.longBaselineFraction;
    line % s.died % s.gap % s.overlap % s.decay % s.msTotal;
    return line.str();
}

}  // namespace Tessel
