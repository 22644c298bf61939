#pragma once

#include <vector>

#include "core/src/vision/mosaic/still/job/MosaicJob.h"
#include "libs/bundle/tbl_parameter_group.h"
#include "libs/bundle/views/tbl_lens_ravell.h"

namespace quarnel::vision::sim {

/// The distortion that is left in the tie points of a cluster, which the fixed coefficient has
/// corrected. For the small coefficients of real lenses, the two add up.
///
/// Its elements are the lenses of the cluster's images, and then each lens once.
class RemainingLenses final : public tbl_parameter_group<tbl_lens_model*> {
public:
    /// There is one coefficient for each image.
    RemainingLenses(const MosaicJob& job, const Cluster& cluster,
                    const std::vector<double>& coefficients);

    int getLensCount() const { return static_cast<int>(_lenses.size()); }
    double getTotalCoefficient(int lens) const { return _fixed + _lenses[lens].kappa(); }
    /// One for each image.
    std::vector<double> getTotalCoefficients() const;

    int size() const override { return static_cast<int>(_lensOfElement.size()); }
    int n_blocks() const override { return _isFree ? getLensCount() : 0; }
    int n_parameters() const override { return n_blocks(); }
    std::vector<int> block_sizes() const override { return std::vector<int>(n_blocks(), 1); }
    int block_index(int element) const override { return _lensOfElement[element]; }
    int parameter_offset(int element) const override { return _lensOfElement[element]; }
    int parameter_count(int /*element*/) const override { return _isFree ? 1 : 0; }
    void get_values(std::span<tbl_lens_model*> out) const override;
    void get_parameters(tnl_vector_view x) const override;
    void set_parameters(tnl_const_vector_view x) override;

private:
    double _fixed;
    bool _isFree;
    mutable std::vector<tbl_lens_ravell> _lenses;  ///< The scene's values point to them.
    std::vector<int> _lensOfElement;
};

}  // namespace quarnel::vision::sim
