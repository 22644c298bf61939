/*
 * Turns a confidence into a squared-distance threshold by scaling a chi-squared quantile by
 * sigma^2; the two public functions differ only in their degrees of freedom.
 */
#include <boost/math/distributions/chi_squared.hpp>
#include <cmath>

#include "libs/checks/Check.h"
#include "libs/multiview/geometry/EpipolarErrorMetrics.h"
#include "libs/multiview/geometry/HomographyErrorMetrics.h"

namespace MultiView {
namespace {

double InlierThreshold(int degreesOfFreedom, double confidenceFrac, double sigma) {
    QUARNEL_CHECK(confidenceFrac > 0 && confidenceFrac < 1.0);
    // The quantile at 1 is infinite, which Boost by default reports by throwing.
    if (confidenceFrac == 1) return sigma * sigma * HUGE_VAL;
    // Two degrees of freedom, 0.95 and a sigma of 2 give 4 * 5.99, about 23.97.
    return sigma * sigma * quantile(boost::math::chi_squared(degreesOfFreedom), confidenceFrac);
}

}  // namespace

double HomographyInlierThreshold(double confidenceFrac, double sigma) {
    return InlierThreshold(2, confidenceFrac, sigma);
}

double EpipolarInlierThreshold(double confidenceFrac, double sigma) {
    return InlierThreshold(1, confidenceFrac, sigma);
}

}  // namespace MultiView
