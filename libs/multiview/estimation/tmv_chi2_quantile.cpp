/*
 * Looks the quantile up in a fixed table, without interpolation.
 */
#include "libs/multiview/estimation/tmv_chi2_quantile.h"

#include <algorithm>
#include <iterator>

namespace {

// The order is that of the columns below, so a new probability needs a new column at the same
// position.
constexpr double kProbabilities[] = {0.9, 0.95, 0.98, 0.99, 0.995, 0.999};

/// A row for each number of degrees of freedom, from 1.
constexpr double kQuantiles[][std::size(kProbabilities)] = {
    {2.7055, 3.8414, 5.4118, 6.6348, 7.8794, 10.8275},
    {4.6051, 5.9914, 7.824, 9.2103, 10.5966, 13.8155},
    {6.2513, 7.8147, 9.8374, 11.3448, 12.8381, 16.2662},
    {7.7794, 9.4877, 11.6678, 13.2767, 14.8602, 18.4668},
    {9.2363, 11.0704, 13.3882, 15.0862, 16.7496, 20.515},
    {10.6446, 12.5915, 15.0332, 16.8118, 18.5475, 22.4577},
    {12.017, 14.0671, 16.6224, 18.4753, 20.2777, 24.3218},
    {13.3615, 15.5073, 18.1682, 20.0902, 21.9549, 26.1244},
    {14.6836, 16.9189, 19.679, 21.6659, 23.5893, 27.8771},
    {15.9871, 18.307, 21.1607, 23.2092, 25.1881, 29.5882},
};

}  // namespace

double tmv_chi2_quantile(int dof, double p) {
    // Compared exactly: a p that was computed and differs in its last bit is not found.
    const double* const column = std::ranges::find(kProbabilities, p);
    if (dof < 1 || dof > std::ssize(kQuantiles) || column == std::end(kProbabilities)) return 0;
    // Two degrees of freedom and 0.99 lead to row 1, column 3: 9.2103.
    return kQuantiles[dof - 1][column - kProbabilities];
}
