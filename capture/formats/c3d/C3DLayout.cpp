/*
 * Copies the source's descriptions into lists and decides which points are written and in which
 * record. Points with too short a span are dropped and the rest sorted by first frame; labelled
 * ones get a record each, while unlabelled ones go into chains that each fill one record.
 * GetRecordLabels then names the records in the order that the data has to follow.
 */
#include "capture/formats/c3d/C3DLayout.h"

#include <algorithm>

VC3DLayout::VC3DLayout(VC3DSource& source, bool dropSingleFramePoints, bool joinUnlabelledPoints)
    : m_Points(Gather(source, source.GetPointCount(), &VC3DSource::GetPointInfo)),
      m_Scalars(Gather(source, source.GetScalarCount(), &VC3DSource::GetScalarInfo)),
      m_Angles(Gather(source, source.GetAngleCount(), &VC3DSource::GetAngleInfo)),
      m_Powers(Gather(source, source.GetPowerCount(), &VC3DSource::GetPowerInfo)),
      m_ForceMoments(Gather(source, source.GetForceMomentCount(), &VC3DSource::GetForceMomentInfo)),
      m_Forces(Gather(source, source.GetForceCount(), &VC3DSource::GetForceInfo)),
      m_Moments(Gather(source, source.GetMomentCount(), &VC3DSource::GetMomentInfo)),
      m_ModeledMarkers(
          Gather(source, source.GetModeledMarkerCount(), &VC3DSource::GetModeledMarkerInfo)),
      m_UserOutputs(Gather(source, source.GetUserOutputCount(), &VC3DSource::GetUserOutputInfo)),
      m_ForcePlates(Gather(source, source.GetForcePlateCount(), &VC3DSource::GetForcePlate)),
      m_Channels(Gather(source, source.GetAnalogChannelCount(), &VC3DSource::GetAnalogChannel)) {
    using Index = VC3DSource::Index;
    source.GetAnalogSettings(m_Analog);
    const auto first = [this](Index point) -> VC3DSource::Frame {
        return m_Points[point].m_FirstFrame;
    };
    const auto end = [this](Index point) -> VC3DSource::Frame {
        return m_Points[point].m_EndFrame;
    };

    std::vector<Index> kept;
    for (Index point = 0; point < m_Points.size(); ++point) {
        // When single-frame points are dropped, a span from 7 to 8 goes and one from 7 to 9 stays.
        if (end(point) - first(point) > (dropSingleFramePoints ? 1u : 0u)) kept.push_back(point);
    }
    // Chaining needs ascending starts, as it compares a point only with the last of each chain.
    // Points that start together keep the source's order.
    std::ranges::stable_sort(kept, {}, first);

    for (const Index point : kept) {
        if (!m_Points[point].m_Label.empty()) {
            m_NamedPoints.push_back(point);
            continue;
        }
        const auto ended = std::ranges::find_if(m_Chains, [&](const auto& chain) {
            // The strict comparison leaves a frame without data between neighbours: after an end
            // frame of 20 the next may start at 21, but not at 20.
            return joinUnlabelledPoints && end(chain.back()) < first(point);
        });
        (ended != m_Chains.end() ? *ended : m_Chains.emplace_back()).push_back(point);
    }
}

VC3DLayout::Labels VC3DLayout::GetRecordLabels() const {
    Labels labels;
    const auto append = [&](const auto&... kinds) {
        (labels.insert(labels.end(), kinds.begin(), kinds.end()), ...);
    };
    for (const auto point : m_NamedPoints) labels.push_back(m_Points[point]);
    for (const auto& chain : m_Chains) {
        // The number is the count of labels so far, so after three named points the first chain is
        // *3.
        labels.push_back({'*' + std::to_string(labels.size()), "",
                          m_Points[chain.front()].m_FirstFrame, m_Points[chain.back()].m_EndFrame});
    }
    append(m_Scalars, m_Angles, m_Powers);
    for (const VC3DLabelInfo& pair : m_ForceMoments) {
        for (const char* suffix : {"Force", "Moment"}) labels.emplace_back(pair).m_Label += suffix;
    }
    append(m_Forces, m_Moments, m_ModeledMarkers, m_UserOutputs);
    return labels;
}
