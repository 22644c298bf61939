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
    explicit System(int unknowns) : m_SquaredNorms(tnl_vector::Zero(unknowns)) {}

    /// Asks for `weight` * `block` x = `values`.
    void Add(const std::shared_ptr<SparseMatrixRowStorage>& block, const tnl_vector& values,
             double weight = 1) {
        const Operator rows = block;
        m_Blocks.push_back(weight == 1 ? rows : weight * rows);
        m_SquaredNorms += (weight * block->ColumnNorms()).cwiseAbs2();
        m_Values.insert(m_Values.end(), values.begin(), values.end());
    }

    tnl_vector Solve(const tnl_vector& start) const {
        constexpr int kIterations = 100;
        // Columns of unit length make the iteration converge sooner.
        const tnl_vector scales = m_SquaredNorms.unaryExpr(
            [](double squared) { return squared >= 1e-8 ? 1 / std::sqrt(squared) : 1.0; });
        const Operator D = std::make_shared<tnl_implicit_matrix_diag_impl<double>>(scales);
        const Operator A = std::make_shared<tnl_implicit_matrix_stack_impl<double>>(m_Blocks);

        tnl_lsqr solver(A * D, tnl_vector::Map(m_Values.data(), A->rows()) - A * start);
        solver.max_iterations = kIterations;
        tnl_vector change;
        solver.minimize(change);
        return start + scales.cwiseProduct(change);
    }

private:
    using Operator = tnl_implicit_matrix<double>;

    std::vector<Operator> m_Blocks;
    std::vector<double> m_Values;
    tnl_vector m_SquaredNorms;
};

void Resampler::SetChunks(const std::vector<tic_colour_image>& chunks,
                          const std::vector<int>& fieldModes) {
    m_Chunks = chunks;
    m_FieldModes = fieldModes;
}

void Resampler::SetSize(int width, int height) {
    m_W = width;
    m_H = height;
}

void Resampler::SetInitialEstimate(const tic_colour_image& estimate) {
    m_SR.release();
    FirstPlane(estimate, m_SR);
}

bool Resampler::IsConsistent() const {
    return QUARNEL_CHECK(m_Masks.empty() || (m_Masks.size() == m_Chunks.size())) &&
           QUARNEL_CHECK(m_Homographies.size() == m_Chunks.size()) &&
           QUARNEL_CHECK(m_FieldModes.size() == m_Chunks.size()) &&
           (m_SR.empty() || QUARNEL_CHECK(m_SR.width() == m_W && m_SR.height() == m_H));
}

void Resampler::AddObservations(System& system, std::size_t chunk) const {
    const tnl_matrix_3x3& P = m_Homographies[chunk];
    tic_grey_image observed;
    FirstPlane(m_Chunks[chunk], observed);
    tic_grey_image excluded(observed.width(), observed.height());
    if (!m_SR.empty()) MaskOutliers(m_SR, observed, P, m_OutlierThreshold, excluded);
    if (!m_Masks.empty()) MergeMasks(excluded, m_Masks[chunk], excluded);

    std::vector<int> xs, ys;
    SampleLocations({1, 1, m_W - 1, m_H - 1}, ClosedBox::Of(observed), P, m_FieldModes[chunk], xs,
                    ys);
    KeepUsableLocations(excluded, xs, ys);
    std::vector<double> X, Y;
    MapLocations(P, xs, ys, X, Y);
    const auto sampling = std::make_shared<SparseMatrixRowStorage>();
    BilinearSamplingMatrix(m_W, m_H, X, Y, *sampling);
    system.Add(sampling, ObservedValues(observed, xs, ys));
}

void Resampler::Resample(tic_grey_image& plane) const {
    if (!IsConsistent()) return;
    System system(m_W * m_H);
    for (std::size_t chunk = 0; chunk < m_Chunks.size(); ++chunk) AddObservations(system, chunk);
    const auto smoothness = std::make_shared<SparseMatrixRowStorage>();
    SmoothnessMatrix(m_W, m_H, *smoothness);
    system.Add(smoothness, tnl_vector::Zero(smoothness->rows()), m_Smoothness);

    const tnl_vector solution =
        system.Solve(m_SR.empty() ? tnl_vector::Constant(m_W * m_H, 0.5) : ModelValues(m_SR));
    plane.resize(m_W, m_H);
    for (int y = 0; y < m_H; ++y) {
        for (int x = 0; x < m_W; ++x) {
            plane(x, y) = std::clamp(tic_truncate(solution[x + m_W * y] * 255 + 0.5), 0, 255);
        }
    }
}

}  // namespace Lorim
