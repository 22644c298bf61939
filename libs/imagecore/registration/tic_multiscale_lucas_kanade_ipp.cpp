#include "libs/imagecore/registration/tic_multiscale_lucas_kanade_ipp.h"

#include "libs/checks/Check.h"
#include "libs/imagecore/primitives/tic_ipp_optical_flow.h"

namespace {

std::vector<tic_ipp_point_32f> to_floats(const std::vector<tnl_vector_2>& points) {
    std::vector<tic_ipp_point_32f> floats;
    floats.reserve(points.size());
    for (const tnl_vector_2& point : points) {
        floats.push_back({static_cast<float>(point.x()), static_cast<float>(point.y())});
    }
    return floats;
}

}  // namespace

void tic_multiscale_lucas_kanade_ipp::track(const std::vector<tnl_vector_2>& points1,
                                            const std::vector<tnl_vector_2>& predicted,
                                            std::vector<tnl_vector_2>& points2,
                                            std::vector<bool>& found,
                                            std::vector<float>& errors) const {
    if (points1.empty()) return;
    const int nLevels = m_pyr1.n_levels();
    const std::size_t count = points1.size();
    const bool consistent = QUARNEL_CHECK(m_pyr2.n_levels() == nLevels) &&
                            QUARNEL_CHECK_AS(predicted.empty() || predicted.size() == count,
                                             "p2_predicted.size() == nFeatures");

    const auto starts = to_floats(points1);
    auto ends = consistent && !predicted.empty() ? to_floats(predicted) : starts;
    std::vector<std::int8_t> lost(count, 1);
    errors.assign(count, 0);
    if (consistent) {
        tic_ipp_optical_flow_state state{m_window_size, m_is_exposure_constant};
        tic_ipp_optical_flow_pyr_lk_8u_C1R(&m_pyr1, &m_pyr2, starts.data(), ends.data(),
                                           lost.data(), errors.data(), static_cast<int>(count),
                                           m_window_size, nLevels - 1, m_max_iterations,
                                           m_threshold, &state);
    }

    points2.resize(count);
    found.resize(count);
    for (std::size_t k = 0; k < count; ++k) {
        points2[k] = {ends[k].x, ends[k].y};
        found[k] = lost[k] == 0;
    }
}
