/*
 * Solves a separate assignment problem for each sensor. `AddPoint` stores the cleaned candidate
 * lists, and `Solve` creates one match per point and lets `SolveSensor` fill in a detection,
 * sensor by sensor. Points, candidate lists, matrix rows and matches share one order, so an index
 * means the same point in all of them.
 */
#include "capture/tracking/matching/CandidateAssignment.h"

#include <algorithm>
#include <cmath>

#include "capture/tracking/matching/Assignment.h"

namespace Fenra {
namespace {

constexpr float kCostOfNone = 1;

}  // namespace

void VCandidateAssignment::AddPoint(PointId i_Point,
                                    std::map<SensorId, TCandidateList> i_Candidates) {
    // `operator[]` also creates an empty list for a sensor that has none; without it, `at` in
    // `SolveSensor` would throw.
    for (const SensorId sensor : m_Sensors) {
        std::erase_if(i_Candidates[sensor], [](const auto& candidate) {
            return !candidate.first.IsValid() || !std::isfinite(candidate.second);
        });
    }
    m_Points.push_back(i_Point);
    m_Candidates.push_back(std::move(i_Candidates));
}

void VCandidateAssignment::Solve(std::vector<VMatchCandidate>& o_Matches) const {
    o_Matches.clear();
    for (const PointId point : m_Points) o_Matches.push_back({point, {}});
    for (const SensorId sensor : m_Sensors) {
        auto match = o_Matches.begin();
        for (const Point2DIndex chosen : SolveSensor(sensor)) {
            (match++)->m_Detections.push_back(chosen);
        }
    }
}

std::vector<Point2DIndex> VCandidateAssignment::SolveSensor(SensorId sensor) const {
    std::vector<Point2DIndex> columns;
    for (const auto& lists : m_Candidates) {
        for (const auto& candidate : lists.at(sensor)) columns.push_back(candidate.first);
    }
    // Sorting serves both the removal of duplicates and the binary search that turns a detection
    // into its column.
    std::ranges::sort(columns);
    columns.erase(std::unique(columns.begin(), columns.end()), columns.end());

    tnl_matrix costs = tnl_matrix::Constant(std::ssize(m_Points), std::ssize(columns), kCostOfNone);
    for (int row = 0; row < costs.rows(); ++row) {
        for (const auto& [detection, cost] : m_Candidates[row].at(sensor)) {
            costs(row, std::ranges::lower_bound(columns, detection) - columns.begin()) =
                std::min(cost, kCostOfNone);
        }
    }

    // If detection 7 costs point A 0.2 and point B 0.3, and detection 9 costs B 0.4, then A gets 7
    // and B gets 9 for 0.6; giving 7 to B would total 1.3.
    const std::vector<int> columnOfRow = SolveAssignment(costs);
    std::vector<Point2DIndex> chosen(m_Points.size());
    for (int row = 0; row < costs.rows(); ++row) {
        const int column = columnOfRow[row];
        if (column != kUnassigned && costs(row, column) < kCostOfNone) {
            chosen[row] = columns[column];
        }
    }
    return chosen;
}

}  // namespace Fenra
