#pragma once

#include "capture/formats/c3d/C3DLayout.h"
#include "capture/formats/c3d/PRMStore.h"

/// What the parameters say about the file, as opposed to the source.
struct VC3DFileSettings {
    std::uint32_t m_FirstFrame;  ///< As the file numbers them.
    std::uint32_t m_LastFrame;
    std::uint32_t m_HeaderFrameCount;
    float m_Scale;
    bool m_UsePrefixes;
};

/// Fills `store` with every group that describes the source. POINT:DATA_START is left 0.
void BuildC3DGroups(VPRMStore& store, VC3DSource& source, const VC3DLayout& layout,
                    const VC3DFileSettings& file);
