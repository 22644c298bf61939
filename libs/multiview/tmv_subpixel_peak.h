#pragma once

#include <span>

// The extremum of the quadratic through a 3x3 neighbourhood, given row by row, as an offset from
// its centre: dx along a row, dy down a column.

/// Fits by least squares or, when `smoothed`, from derivatives smoothed 1-2-1. `value` is the fit's
/// height there, and `w0` >= `w1` are the magnitudes of its principal curvatures.
///
/// A flat fit gives the centre sample and false; a least-squares saddle the centre sample and true.
/// An extremum more than one sample away gives false and `value` 0, and leaves the offsets alone.
bool tmv_subpixel_peak(std::span<const double, 9> samples, double& dx, double& dy, double& value,
                       double& w0, double& w1, bool smoothed);
bool tmv_subpixel_peak(std::span<const double, 9> samples, double& dx, double& dy, double& value,
                       bool smoothed);
bool tmv_subpixel_peak(std::span<const double, 9> samples, double& dx, double& dy, bool smoothed);

/// The smoothed fit. Offsets of a sample or more are not written; a flat fit gives zeros.
void tmv_subpixel_peak_float(std::span<const float, 9> samples, float& dx, float& dy);

/// The smoothed fit in 1/256 sample. Offsets of half a sample or more are not written.
void tmv_subpixel_peak_int(std::span<const int, 9> samples, int& dx, int& dy);
