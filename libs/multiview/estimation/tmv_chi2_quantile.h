#pragma once

/// The chi-square quantile, cut to four decimals, for 1 to 10 degrees of freedom and a `p` of
/// exactly 0.9, 0.95, 0.98, 0.99, 0.995 or 0.999. Zero for anything else.
double tmv_chi2_quantile(int dof, double p);
