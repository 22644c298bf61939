/*
 * Builds the masks that confine the region labeller, as one span of columns per row. For each
 * refinement step, `tor_make_level_templates` creates a labeller and a matching set of masks, one
 * per fitter and ring. The disc and ellipse makers turn ring radii into scaled outlines, which
 * `spans_of` rasterises by testing every pixel of the grid.
 */
#include "capture/detection/tor/tor_templates.h"

#include <cmath>
#include <utility>

namespace {

/// How far a mask reaches beyond its ring, in pixels of the patch.
constexpr double kMargin = 1.5;
constexpr int kMaxLabels = 3;

// Only the first and last inside pixels of a row are kept, so the shape must have no gaps within a
// row. A row that it misses keeps its initial span.
template <class IsInside>
tor_row_spans spans_of(int half, int count, IsInside is_inside) {
    tor_row_spans spans(count);
    for (int row = 0; row < count; ++row) {
        bool entered = false;
        for (int column = 0; column < count; ++column) {
            if (!is_inside(column - half, row - half)) continue;
            if (!std::exchange(entered, true)) spans[row].first = column;
            spans[row].second = column;
        }
    }
    return spans;
}

}  // namespace

tor_row_spans tor_disc_row_spans(int half, int count, double radius) {
    const auto is_inside = [&](int x, int y) { return x * x + y * y <= radius * radius; };
    tor_row_spans spans = spans_of(half, count, is_inside);
    for (int row = 0; row < count; ++row) {
        // If the middle column is outside, the whole row is, and its span stays as it was.
        // Otherwise, with count 24, half 12 and radius 5, the middle row starts at 7 and its end
        // moves from 17 to 24 - 1 - 7 = 16.
        if (is_inside(0, row - half)) spans[row].second = count - 1 - spans[row].first;
    }
    return spans;
}

tor_row_spans tor_ellipse_row_spans(int half, int count, double major, double minor,
                                    double orientation) {
    const double cos = std::cos(orientation);
    const double sin = std::sin(orientation);
    return spans_of(half, count, [&](int x, int y) {
        // Turns the offset into the ellipse's own axes; at orientation 0, `along` is x and
        // `across` is y.
        const double along = x * cos + y * sin;
        const double across = y * cos - x * sin;
        return across * across * (1 / (minor * minor)) + along * along * (1 / (major * major)) <= 1;
    });
}

tor_ring_templates tor_make_disc_templates(const tor_ring_fitter& fitter, int scale) {
    const tor_patch_geometry patch;
    tor_ring_templates masks;
    for (const double radius : fitter.radii()) {
        masks.push_back(tor_disc_row_spans(scale * patch.centre, scale * patch.width,
                                           (radius + kMargin) * scale));
    }
    return masks;
}

tor_ring_templates tor_make_ellipse_templates(const tor_ring_fitter& fitter, int scale) {
    const tor_patch_geometry patch;
    tor_ring_templates masks;
    for (const double radius : fitter.radii()) {
        const double major = (radius + kMargin) * scale;
        // The half pixel is added after scaling, so it does not grow with the scale. Radius 4,
        // scale 2 and axis ratio 2 give a major half-axis of 11 and a minor one of 6.
        const double minor = major * (1 / fitter.axis_ratio()) + 0.5;
        masks.push_back(tor_ellipse_row_spans(scale * patch.centre, scale * patch.width, major,
                                              minor, fitter.orientation()));
    }
    return masks;
}

void tor_make_level_templates(const tor_fitter_list& fitters, int last_step,
                              std::vector<tor_region_labeller>& labellers,
                              tor_level_templates& templates) {
    const tor_patch_geometry patch;
    labellers.clear();
    templates.clear();
    for (int step = 0; step <= last_step; ++step) {
        const int scale = 1 << step;
        labellers.emplace_back(patch.width, patch.centre, patch.centre, kMaxLabels).rescale(scale);
        std::vector<tor_ring_templates>& masks = templates.emplace_back();
        for (const auto& fitter : fitters) {
            // The list is empty only for the first fitter, so position alone decides which one
            // gets discs.
            masks.push_back(masks.empty() ? tor_make_disc_templates(*fitter, scale)
                                          : tor_make_ellipse_templates(*fitter, scale));
        }
    }
}
