#pragma once

#include "capture/formats/c3d/C3DSource.h"

/// All items of one kind: `Gather(source, source.GetEventCount(), &VC3DSource::GetEvent)`.
template <class Item>
std::vector<Item> Gather(VC3DSource& source, VC3DSource::Index count,
                         void (VC3DSource::*get)(VC3DSource::Index, Item&)) {
    std::vector<Item> items(count);
    for (VC3DSource::Index index = 0; index < count; ++index) (source.*get)(index, items[index]);
    return items;
}

/// What the records of a frame hold, decided once for the parameters and the data alike.
struct VC3DLayout {
    using Labels = std::vector<VC3DLabelInfo>;

    VC3DLayout(VC3DSource& source, bool dropSingleFramePoints, bool joinUnlabelledPoints);

    /// One for each point record, in the order of the data.
    Labels GetRecordLabels() const;
    std::size_t GetAnalogChannelCount() const {
        return 6 * m_ForcePlates.size() + m_Channels.size();
    }

    Labels m_Points;  ///< By the source's index.
    std::vector<VC3DSource::Index> m_NamedPoints;
    /// Unlabelled points. Those of one chain follow each other in time and share a record.
    std::vector<std::vector<VC3DSource::Index>> m_Chains;
    Labels m_Scalars, m_Angles, m_Powers, m_ForceMoments, m_Forces, m_Moments, m_ModeledMarkers,
        m_UserOutputs;

    VC3DAnalogSettings m_Analog;
    std::vector<VC3DForcePlate> m_ForcePlates;
    std::vector<VC3DAnalogChannel> m_Channels;
};
