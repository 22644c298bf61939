#pragma once

#include <iosfwd>
#include <vector>

#include "capture/formats/c3d/C3DRecords.h"

/// Gathers the values of one frame in the form in which a C3D file stores them.
class VC3DDataBlock {
public:
    VC3DDataBlock(bool floatingPoint, double scale, int processorType)
        : m_FloatingPoint(floatingPoint), m_Multiplier(1 / scale), m_ProcessorType(processorType) {}

    /// A residual of -1 also marks the point as missing.
    void AddPoint(bool isPresent, const VC3DPosition& position, double residual = 0);
    /// Stored without scaling.
    void AddValue(double value);

    /// Writes the values and forgets them.
    void Flush(std::ostream& out);

private:
    bool m_FloatingPoint;
    double m_Multiplier;
    int m_ProcessorType;
    std::vector<std::uint8_t> m_Bytes;
};
