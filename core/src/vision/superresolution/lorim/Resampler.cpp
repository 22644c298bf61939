/*
 * Builds one linear least-squares problem over all grid pixels and solves it in one go. Each
 * usable chunk pixel gives a row that asks a bilinear sample of the grid to equal the observed
 * value, and the smoothness rows ask second differences to be 0. An initial estimate, where there
 * is one, both rejects outliers and starts the iteration. The setters may come in any order, since
 * their agreement is checked only when resampling begins.
 */
#include "core/src/vision/superresolution/lorim/Resampler.h"

#include "core/src/vision/superresolution/lorim/MaskOutliers.h"
#include "core/src/vision/superresolution/lorim/Planes.h"
#include "core/src/vision/superresolution/lorim/SparseBicubicImageModel.h"
#include "libs/checks/Check.h"
#include "libs/imagecore/tic_truncate.h"
#include "libs/numerics/tnl_implicit_operators.h"
#include "libs/numerics/tnl_lsqr.h"

namespace Lorim {

/// A least-squares problem that grows by blocks of rows.
class Resampler::System {
public:
    explicit System(int unknowns) : _squaredNorms(tnl_vector::Zero(unknowns)) {}

    /// Asks for `weight` * `block` x = `values`.
    void Add(const std::shared_ptr<SparseMatrixRowStorage>& block, const tnl_vector& values,
             double weight = 1) {
        const Operator rows = block;
        _blocks.push_back(weight == 1 ? rows : weight * rows);
        // Squared column norms of stacked blocks add up: entries 0.6 and 0.8 of one column, from
        // two blocks, give 0.36 + 0.64 = 1.
        _squaredNorms += (weight * block->ColumnNorms()).cwiseAbs2();
        _values.insert(_values.end(), values.begin(), values.end());
    }

    // Solves for a scaled change z with x = start + D z, so the right side is what `start` leaves
    // unexplained. A pixel that hardly any row touches keeps the scale 1 instead of a division by
    // almost 0.
    tnl_vector Solve(const tnl_vector& start) const {
        constexpr int kIterations = 100;
        // Columns of unit length make the iteration converge sooner.
        const tnl_vector scales = _squaredNorms.unaryExpr(
            [](double squared) { return squared >= 1e-8 ? 1 / std::sqrt(squared) : 1.0; });
        const Operator D = std::make_shared<tnl_implicit_matrix_diag_impl<double>>(scales);
        const Operator A = std::make_shared<tnl_implicit_matrix_stack_impl<double>>(_blocks);

        tnl_lsqr solver(A * D, tnl_vector::Map(_values.data(), A->rows()) - A * start);
        solver.max_iterations = kIterations;
        tnl_vector change;
        solver.minimize(change);
        // The solver's change is in scaled units; the scales turn it back into pixel values.
        return start + scales.cwiseProduct(change);
    }

private:
    using Operator = tnl_implicit_matrix<double>;

    std::vector<Operator> _blocks;
    std::vector<double> _values;
    tnl_vector _squaredNorms;
};

void Resampler::SetChunks(const std::vector<tic_colour_image>& chunks,
                          const std::vector<int>& fieldModes) {
    _chunks = chunks;
    _fieldModes = fieldModes;
}

void Resampler::SetSize(int width, int height) {
    _w = width;
    _h = height;
}

void Resampler::SetInitialEstimate(const tic_colour_image& estimate) {
    // Lets go of the old plane first, so that filling the new one cannot write to pixels shared
    // with another holder.
    _superResolved.release();
    FirstPlane(estimate, _superResolved);
}

bool Resampler::IsConsistent() const {
    // AddObservations indexes these lists by chunk, and the estimate supplies one start value for
    // each unknown, so a mismatch would read past an end.
    return QUARNEL_CHECK_AS(_masks.empty() || (_masks.size() == _chunks.size()),
                            "m_Masks.empty() || (m_Masks.size() == m_Chunks.size())") &&
           QUARNEL_CHECK_AS(_homographies.size() == _chunks.size(),
                            "m_Homographies.size() == m_Chunks.size()") &&
           QUARNEL_CHECK_AS(_fieldModes.size() == _chunks.size(),
                            "m_FieldModes.size() == m_Chunks.size()") &&
           (_superResolved.empty() ||
            QUARNEL_CHECK_AS(_superResolved.width() == _w && _superResolved.height() == _h,
                             "m_SR.width() == m_W && m_SR.height() == m_H"));
}

void Resampler::AddObservations(System& system, std::size_t chunk) const {
    const tnl_matrix_3x3& P = _homographies[chunk];
    tic_grey_image observed;
    FirstPlane(_chunks[chunk], observed);
    tic_grey_image excluded(observed.width(), observed.height());
    if (!_superResolved.empty()) {
        MaskOutliers(_superResolved, observed, P, _outlierThreshold, excluded);
    }
    if (!_masks.empty()) MergeMasks(excluded, _masks[chunk], excluded);

    std::vector<int> xs, ys;
    // Observed pixels that map before column 1 or row 1 are left out; for a grid 100 wide, x runs
    // from 1 to 99.
    SampleLocations({1, 1, _w - 1, _h - 1}, ClosedBox::Of(observed), P, _fieldModes[chunk], xs, ys);
    // Must come before the mapping, so that matrix rows and observed values follow the same
    // shortened lists.
    KeepUsableLocations(excluded, xs, ys);
    std::vector<double> X, Y;
    MapLocations(P, xs, ys, X, Y);
    const auto sampling = std::make_shared<SparseMatrixRowStorage>();
    BilinearSamplingMatrix(_w, _h, X, Y, *sampling);
    system.Add(sampling, ObservedValues(observed, xs, ys));
}

void Resampler::Resample(tic_grey_image& plane) const {
    // On a mismatch `plane` stays as it was.
    if (!IsConsistent()) return;
    System system(_w * _h);
    for (std::size_t chunk = 0; chunk < _chunks.size(); ++chunk) AddObservations(system, chunk);
    const auto smoothness = std::make_shared<SparseMatrixRowStorage>();
    SmoothnessMatrix(_w, _h, *smoothness);
    // The weight multiplies rows, so its square acts on the cost: a smoothness of 0.1 counts
    // squared differences 0.01 times.
    system.Add(smoothness, tnl_vector::Zero(smoothness->rows()), _smoothness);

    const tnl_vector solution = system.Solve(
        _superResolved.empty() ? tnl_vector::Constant(_w * _h, 0.5) : ModelValues(_superResolved));
    plane.resize(_w, _h);
    for (int y = 0; y < _h; ++y) {
        for (int x = 0; x < _w; ++x) {
            // The solution is not bound to 0 to 1, hence the clamp; 0.5 gives 127.5 + 0.5 = 128.
            plane(x, y) = std::clamp(tic_truncate(solution[x + _w * y] * 255 + 0.5), 0, 255);
        }
    }
}

}  // namespace Lorim
