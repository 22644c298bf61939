#pragma once

#include "capture/formats/c3d/C3DWriter.h"

/// Writes all of a source as a C3D file, with options that last from file to file.
class VC3DFileWriter {
public:
    /// False when the stream fails, which keeps what was written, or the trial exceeds the format.
    bool Write(VC3DSource& source, std::ostream& stream, IProgressCallback& progress,
               int prefixMode);

    /// The precision of the coordinates in the last file; 0 before the first.
    double GetScale() const { return m_Scale; }

    /// Leaves out points that last a single frame.
    bool GetSkipOneFrameEvents() const { return m_SkipOneFrameEvents; }
    void SetSkipOneFrameEvents(bool skip) { m_SkipOneFrameEvents = skip; }

    /// Lets unlabelled points that do not overlap in time share a record.
    bool GetPackEvents() const { return m_PackEvents; }
    void SetPackEvents(bool pack) { m_PackEvents = pack; }

    bool GetFloatingPoint() const { return m_FloatingPoint; }
    void SetFloatingPoint(bool floatingPoint) { m_FloatingPoint = floatingPoint; }

    /// An `EC3DProcessor`; any other value is written as `EC3DIntel`.
    int GetProcessorType() const { return m_ProcessorType; }
    void SetProcessorType(int type) { m_ProcessorType = type; }

private:
    bool m_SkipOneFrameEvents = false;
    bool m_PackEvents = false;
    bool m_FloatingPoint = true;
    int m_ProcessorType = EC3DIntel;
    double m_Scale = 0;
};
