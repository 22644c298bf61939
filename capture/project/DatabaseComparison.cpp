/*
 * Compares two databases table by table, either for a single answer or as a named list of results.
 * ComparedTables gives both sides in the same order, so tables are paired by position. The single
 * answers stop at the first difference, while the list goes through every pair. The head-bar SVG
 * is compared last, as plain text and without tolerance.
 */
#include <algorithm>
#include <iostream>

#include "capture/project/DatabaseImpl.h"

namespace Fenra {
namespace {

using TTableList = std::vector<const tdb_table_common*>;

/// Every table but the point properties, in the order of the report.
TTableList ComparedTables(const VDatabase::VImpl& set) {
    // A table missing here is ignored by all the comparisons. The order differs from that of
    // ListTables, where m_Points3D follows m_Points, so an index into one list does not fit the
    // other.
    return {&set.m_Sensors,
            &set.m_Frames,
            &set.m_Sequences,
            &set.m_ImageFileSpecs,
            &set.m_CameraIntrinsics,
            &set.m_CameraExtrinsics,
            &set.m_HeadBarPoints,
            &set.m_Detections,
            &set.m_TrackData,
            &set.m_MotionGroups,
            &set.m_Points,
            &set.m_Structures,
            &set.m_CaddyStructures,
            &set.m_Grids,
            &set.m_Transforms,
            &set.m_TransformData,
            &set.m_MotionGroupTransforms,
            &set.m_SensorOrientations,
            &set.m_ImageSequenceDrops,
            &set.m_TargetTrackKeys,
            &set.m_TargetTrackScores,
            &set.m_Points3D,
            &set.m_PointLabels,
            &set.m_Sticks,
            &set.m_StabilizationTransforms};
}

}  // namespace

bool VDatabase::IsEqualExact(const VDatabase& other) const {
    // Calls compare, not is_equal, so that the tolerance set for some tables does not apply.
    const auto same = [](const auto* a, const auto* b) { return a->compare(*b); };
    return std::ranges::equal(ComparedTables(*m_Impl), ComparedTables(*other.m_Impl), same) &&
           m_HeadBarSVG == other.m_HeadBarSVG;
}

bool VDatabase::IsEqual(const VDatabase& other, bool flag) const {
    const auto same = [flag](const auto* a, const auto* b) { return a->is_equal(*b, flag); };
    return std::ranges::equal(ComparedTables(*m_Impl), ComparedTables(*other.m_Impl), same) &&
           m_HeadBarSVG == other.m_HeadBarSVG;
}

std::vector<std::pair<std::string, bool>> VDatabase::GetComparison(const VDatabase& other) const {
    const TTableList ours = ComparedTables(*m_Impl);
    const TTableList theirs = ComparedTables(*other.m_Impl);
    std::vector<std::pair<std::string, bool>> results;
    for (std::size_t i = 0; i < ours.size(); ++i) {
        // Uses is_equal without the flag, so the results agree with IsEqual at its default. The
        // prefix turns a table's name into the form used for the SVG below.
        results.emplace_back("m_" + ours[i]->name, ours[i]->is_equal(*theirs[i], false));
    }
    results.emplace_back("m_HeadBarSVG", m_HeadBarSVG == other.m_HeadBarSVG);
    return results;
}

std::ostream& VDatabase::PrintComparison(const VDatabase& other) const {
    for (const auto& [name, isEqual] : GetComparison(other)) {
        // Each line is flushed by endl and reads like "m_HeadBarSVG : 1", where 1 means equal.
        std::cerr << name << " : " << (isEqual ? '1' : '0') << std::endl;
    }
    return std::cerr;
}

}  // namespace Fenra
