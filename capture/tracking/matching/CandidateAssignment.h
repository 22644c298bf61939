#pragma once

#include <map>
#include <utility>
#include <vector>

#include "capture/project/Keys.h"

namespace Fenra {

/// Detections with their costs. Having none costs 1, so one that costs as much is never chosen.
using TCandidateList = std::vector<std::pair<Point2DIndex, float>>;

struct VMatchCandidate {
    PointId m_Point;
    std::vector<Point2DIndex> m_Detections;  ///< One for each sensor; invalid where there is none.
};

/// Shares each sensor's detections out among points at the least total cost, none to two points.
class VCandidateAssignment {
public:
    explicit VCandidateAssignment(std::vector<SensorId> i_Sensors)
        : m_Sensors(std::move(i_Sensors)) {}

    void AddPoint(PointId i_Point, std::map<SensorId, TCandidateList> i_Candidates);

    /// One match for each point, in the order of addition.
    void Solve(std::vector<VMatchCandidate>& o_Matches) const;

private:
    std::vector<Point2DIndex> SolveSensor(SensorId sensor) const;

    std::vector<SensorId> m_Sensors;
    std::vector<PointId> m_Points;
    std::vector<std::map<SensorId, TCandidateList>> m_Candidates;  ///< One entry for each point.
};

}  // namespace Fenra
