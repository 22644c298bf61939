/*
 * Numbers the distinct lenses of a cluster and exposes one coefficient per lens to the solver, as
 * the difference from the fixed one. Images with the same lens share one model, so a parameter
 * update reaches them all.
 */
#include "core/src/vision/mosaic/still/geometry/Lenses.h"

#include <algorithm>

namespace quarnel::vision::sim {

RemainingLenses::RemainingLenses(const MosaicJob& job, const Cluster& cluster,
                                 const std::vector<double>& coefficients)
    : _fixed(job.settings.fixedRadialCoefficient), _isFree(job.settings.optimizeRadialCoefficient) {
    std::vector<int> known;
    for (std::size_t i = 0; i < cluster.images.size(); ++i) {
        const int lens = job.results.images.lenses[cluster.images[i]];
        const auto found = std::ranges::find(known, lens);
        _lensOfElement.push_back(static_cast<int>(found - known.begin()));
        if (found != known.end()) continue;
        known.push_back(lens);
        // The first image with a lens sets its start value; coefficients of later ones are
        // ignored.
        _lenses.emplace_back(1, 1, _isFree ? coefficients[i] - _fixed : 0);
    }
    // Lenses 7, 3, 7 give the elements 0, 1, 0 for the images, then 0, 1.
    for (int lens = 0; lens < getLensCount(); ++lens) _lensOfElement.push_back(lens);
}

std::vector<double> RemainingLenses::getTotalCoefficients() const {
    std::vector<double> coefficients;
    for (const int lens : std::span(_lensOfElement).first(size() - getLensCount())) {
        coefficients.push_back(getTotalCoefficient(lens));
    }
    return coefficients;
}

// The pointers stay valid only while this object lives and _lenses is not resized.
void RemainingLenses::get_values(std::span<tbl_lens_model*> out) const {
    std::ranges::transform(_lensOfElement, out.begin(), [&](int lens) { return &_lenses[lens]; });
}

void RemainingLenses::get_parameters(tnl_vector_view x) const {
    for (int block = 0; block < n_blocks(); ++block) {
        _lenses[block].get_lens_parameters(x.segment(block, 1));
    }
}

// Changes the models in place, so pointers already handed out see the new values. With a fixed
// coefficient there are no blocks and x is not read.
void RemainingLenses::set_parameters(tnl_const_vector_view x) {
    for (int block = 0; block < n_blocks(); ++block) {
        _lenses[block].set_lens_parameters(x.segment(block, 1));
    }
}

}  // namespace quarnel::vision::sim
