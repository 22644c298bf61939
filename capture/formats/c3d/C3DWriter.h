#pragma once

#include "capture/formats/c3d/C3DDataBlock.h"
#include "capture/formats/c3d/C3DLayout.h"
#include "capture/formats/c3d/Processor.h"

class IProgressCallback {
public:
    virtual ~IProgressCallback() = default;
    /// The C3D writer ignores the result.
    virtual bool Progress(std::uint32_t percentage) = 0;
};

/// When a label gets its subject's name in front.
enum EC3DPrefixMode {
    EC3DPrefixNever = 0,
    EC3DPrefixWithSeveralSubjects = 1,
    EC3DPrefixAlways = 2
};

/// Writes one C3D file: `WriteHeader`, then `WriteData`. The source and the binary stream are
/// borrowed. C3D has no frame 0, so a range that starts there is numbered one higher in the file.
class VC3DWriter {
public:
    /// An unknown `processorType` counts as `EC3DIntel`.
    VC3DWriter(VC3DSource& source, std::ostream& stream, VC3DSource::Frame firstFrame,
               VC3DSource::Frame lastFrame, int processorType, bool floatingPoint,
               bool dropSingleFramePoints, bool joinUnlabelledPoints, int prefixMode);

    /// False when the stream fails, or, with nothing written, when the trial has more than the
    /// format can describe, such as over about 990 points or 255 analog channels.
    bool WriteHeader();
    /// False when the stream fails.
    bool WriteData(IProgressCallback& progress);

    /// The smallest step of a stored coordinate.
    double GetPrecision() const { return m_FloatingPoint ? 0.00001 : m_Scale; }

private:
    void AddPoints(VC3DSource::Frame frame, std::vector<std::size_t>& chainCursors);
    void AddDerivedQuantities(VC3DSource::Frame frame);
    void AddAnalogSamples(VC3DSource::Frame frame);

    VC3DSource& m_Source;
    std::ostream& m_Stream;
    VC3DSource::Frame m_FirstFrame;
    VC3DSource::Frame m_LastFrame;
    int m_ProcessorType;
    bool m_FloatingPoint;
    bool m_UsePrefixes;
    double m_Scale;
    VC3DLayout m_Layout;
    VC3DDataBlock m_Block;
};
