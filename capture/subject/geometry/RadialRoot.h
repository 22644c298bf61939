#pragma once

namespace CorePandrelTypesUtils {

/// The lens equation r + k1 r^3 + k2 r^5 = t, which ties an observed radius r to the ideal one.
struct VRadialEquation {
    double m_K1;
    double m_K2;
    double m_IdealRadius;

    /// Refines an estimate of the observed radius by second-order steps. Stops early once the
    /// residual or the slope falls below its tolerance.
    double PolishRadialRoot(double i_Start, unsigned i_MaxSteps, double i_ResidualTolerance,
                            double i_SlopeTolerance) const;
};

}  // namespace CorePandrelTypesUtils
