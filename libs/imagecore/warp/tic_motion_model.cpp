/*
 * Keeps each motion model as values taken straight from a 3 x 3 matrix, and shifts them so that
 * callers see parameters that are 0 for the identity. `set_from_matrix` and `set_params` both end
 * in `m_values`, from which `to_matrix` builds the matrix again. Kinds with an angle go through
 * sine and cosine, the others through a table of matrix entries.
 */
#include "libs/imagecore/warp/tic_motion_model.h"

#include <cmath>

namespace {

/// The value that a parameter of 0 stands for.
constexpr double neutral(tic_motion_kind kind, int index) {
    if (kind == tic_motion_similarity) return index == 3;
    // Relies on the order of the enumerators: affine and projective come last, and both hold a00
    // and a11 at places 2 and 5.
    return kind >= tic_motion_affine && (index == 2 || index == 5);
}

/// Row and column of the values of the models that are plain entries of the matrix.
constexpr int kEntries[8][2] = {{0, 2}, {1, 2}, {0, 0}, {0, 1}, {1, 0}, {1, 1}, {2, 0}, {2, 1}};

constexpr bool has_angle(tic_motion_kind kind) {
    return kind == tic_motion_rigid || kind == tic_motion_similarity;
}

}  // namespace

template <tic_motion_kind Kind>
std::vector<double> tic_motion_model_of<Kind>::get_params() const {
    std::vector<double> params = m_values;
    for (int i = 0; i < n_params(); ++i) params[i] -= neutral(Kind, i);
    return params;
}

template <tic_motion_kind Kind>
void tic_motion_model_of<Kind>::set_params(const std::vector<double>& params) {
    // Runs from the last index down, so that a list that is too short throws at the first `at`,
    // before any value has changed.
    for (int i = n_params() - 1; i >= 0; --i) m_values[i] = params.at(i) + neutral(Kind, i);
}

template <tic_motion_kind Kind>
tnl_matrix_3x3 tic_motion_model_of<Kind>::to_matrix() const {
    if constexpr (has_angle(Kind)) {
        const double scale = Kind == tic_motion_similarity ? m_values[3] : 1;
        const double c = scale * std::cos(m_values[2]);
        const double s = scale * std::sin(m_values[2]);
        // An angle of 90 degrees with scale 2 gives c = 0 and s = 2, so (1, 0) goes to (0, -2)
        // before the shift: upwards on a screen.
        return tnl_matrix_3x3{{c, s, m_values[0]}, {-s, c, m_values[1]}, {0, 0, 1}};
    }
    tnl_matrix_3x3 H = tnl_matrix_3x3::Identity();
    for (int i = 0; i < n_params(); ++i) H(kEntries[i][0], kEntries[i][1]) = m_values[i];
    return H;
}

template <tic_motion_kind Kind>
std::vector<double> tic_motion_model_of<Kind>::values_of(const tnl_matrix_3x3& H) {
    std::vector<double> values;
    if constexpr (has_angle(Kind)) {
        values = {H(0, 2), H(1, 2), std::atan2(H(0, 1), H(0, 0)), std::hypot(H(0, 0), H(0, 1))};
    } else {
        for (const auto& [row, column] : kEntries) values.push_back(H(row, column));
    }
    // Cuts off what the kind lacks: a rigid model loses the fourth value, the scale, and a
    // translation keeps two of eight.
    values.resize(kCounts[Kind]);
    return values;
}

template <tic_motion_kind Kind>
void tic_motion_model_of<Kind>::set_from_matrix(const tnl_matrix_3x3& H) {
    m_values = values_of(H / H(2, 2));
}

// The members are defined here and not in the header, so a further kind needs a line here as well
// as its count in `kCounts`.
template class tic_motion_model_of<tic_motion_translation>;
template class tic_motion_model_of<tic_motion_rigid>;
template class tic_motion_model_of<tic_motion_similarity>;
template class tic_motion_model_of<tic_motion_affine>;
template class tic_motion_model_of<tic_motion_projective>;

std::unique_ptr<tic_motion_model> tic_motion_model::create(int kind) {
    switch (kind) {
        case tic_motion_translation: return std::make_unique<tic_motion_model_t>();
        case tic_motion_rigid: return std::make_unique<tic_motion_model_Rt>();
        case tic_motion_similarity: return std::make_unique<tic_motion_model_sRt>();
        case tic_motion_affine: return std::make_unique<tic_motion_model_affine>();
        case tic_motion_projective: return std::make_unique<tic_motion_model_projective>();
    }
    return nullptr;
}
