#pragma once

#include <array>

#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/numerics/tnl_matrix.h"

/// Where a template was found. Filled even when the search answers false.
class tic_template_match {
public:
    /// The negated cost: 0 is perfect, and minus infinity means that there was nothing to compare.
    double get_score() const { return score; }
    tic_rectangle<double> get_matched_rect() const { return matched_rect; }
    /// From the template's rectangle to the matched one.
    tnl_vector_2 get_displacement() const { return displacement; }
    /// The principal curvatures of the cost, the larger first; both -1 when none was fitted.
    std::array<double, 2> get_curvatures() const { return curvatures; }

protected:
    void place(const tic_rectangle<int>& template_rect, const tnl_vector_2& shift);

    double score = 1000000.0;
    tic_rectangle<double> matched_rect;
    tnl_vector_2 displacement = tnl_vector_2::Zero();
    std::array<double, 2> curvatures{};
};

/// Tries every placement of a template in a search area. The cost is the sum of squared differences
/// over the product of the two norms. Images and masks are shared, not copied.
class tic_template_matcher : public tic_template_match {
public:
    void set_template(const tic_float_image& image, const tic_rectangle<int>& rect) {
        template_image = image;
        template_rect = rect;
    }
    void set_search(const tic_float_image& image, const tic_rectangle<int>& rect) {
        search_image = image;
        search_rect = rect;
    }
    /// A mask lies over its image; pixels where it is 0 do not count.
    void set_template_mask(const tic_grey_image& mask) { template_mask = mask; }
    void set_search_mask(const tic_grey_image& mask) { search_mask = mask; }

    /// True when the best placement lies inside the area, could be refined to a fraction of a
    /// pixel, and is better than those three or more pixels away by more than noise makes. Throws
    /// `tic_ipp_exception` when a rectangle leaves its image or its mask, or the template is empty
    /// or larger than the area.
    bool run();

private:
    tic_float_image compute_costs() const;
    bool refine(const tic_float_image& costs, int u, int v, tnl_vector_2& offset);

    tic_float_image template_image;
    tic_float_image search_image;
    tic_rectangle<int> template_rect;
    tic_rectangle<int> search_rect;
    tic_grey_image template_mask;
    tic_grey_image search_mask;
};

/// Searches the whole area on the first level, and three pixels around the match on each finer
/// one. Rectangles and results are in the pixels of level 0.
class tic_multiscale_template_matcher : public tic_template_match {
public:
    void set_template(const tic_float_pyramid& pyramid, const tic_rectangle<int>& rect) {
        template_pyramid = pyramid;
        template_rect = rect;
    }
    void set_search(const tic_float_pyramid& pyramid, const tic_rectangle<int>& rect) {
        search_pyramid = pyramid;
        search_rect = rect;
    }
    void set_template_mask(const tic_grey_pyramid& pyramid) { template_mask_pyramid = pyramid; }
    void set_search_mask(const tic_grey_pyramid& pyramid) { search_mask_pyramid = pyramid; }
    /// -1, the default, stands for the coarsest on which the template is not tiny.
    void set_start_level(int level) { start_level = level; }
    void set_stop_level(int level) { stop_level = level; }

    /// Ends with false at the first level that fails, and when there is no level to run. Throws as
    /// a level's matcher does, and when a pyramid lacks a level.
    bool run();

private:
    int first_level() const;
    tic_template_matcher matcher_for(int level, const tic_rectangle<int>& area) const;

    tic_float_pyramid template_pyramid;
    tic_float_pyramid search_pyramid;
    tic_rectangle<int> template_rect;
    tic_rectangle<int> search_rect;
    tic_grey_pyramid template_mask_pyramid;
    tic_grey_pyramid search_mask_pyramid;
    int start_level = -1;
    int stop_level = 0;
};
