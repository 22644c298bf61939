#pragma once

#include <vector>

#include "capture/detection/tor/tor_fitters.h"
#include "capture/detection/tor/tor_region_labeller.h"

// The masks within which the labeller looks for a blob that a fitter found at one of its rings.
// They lie in a grid of `count` x `count` pixels about (half, half). A row's span runs from its
// first pixel inside the shape to its last, so the labeller leaves that last one out.

/// One mask for each ring of a fitter.
using tor_ring_templates = std::vector<tor_row_spans>;

/// Indexed by refinement step, fitter and ring.
using tor_level_templates = std::vector<std::vector<tor_ring_templates>>;

/// A row's last column mirrors its first about the middle of the grid.
tor_row_spans tor_disc_row_spans(int half, int count, double radius);
tor_row_spans tor_ellipse_row_spans(int half, int count, double major, double minor,
                                    double orientation);

/// For windows that are `scale` times the fitter's patch.
tor_ring_templates tor_make_disc_templates(const tor_ring_fitter& fitter, int scale);
tor_ring_templates tor_make_ellipse_templates(const tor_ring_fitter& fitter, int scale);

/// Replaces both lists by one entry for each step from 0 to `last_step`, each twice as large as the
/// one before. The first fitter is the circle.
void tor_make_level_templates(const tor_fitter_list& fitters, int last_step,
                              std::vector<tor_region_labeller>& labellers,
                              tor_level_templates& templates);
