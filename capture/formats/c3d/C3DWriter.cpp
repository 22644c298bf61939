/*
 * Turns a motion source into the bytes of a C3D file: one header block, the parameter blocks, then
 * the data frame by frame. The constructor fixes the scale, the layout and the data block, and
 * both writing steps use these same members, so the counts that `WriteHeader` announces are the
 * ones `WriteData` has to deliver. `WriteHeader` must run first, since output goes to the stream
 * in file order. For each frame, `WriteData` collects points, derived quantities and analog
 * samples in `m_Block` and then flushes it. An item that the source lacks in a frame still takes
 * its slot, because a reader finds values by position alone.
 */
#include "capture/formats/c3d/C3DWriter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <ostream>

#include "capture/formats/c3d/C3DGroups.h"
#include "libs/bytes/Endian.h"
#include "libs/diagnostics/Log.h"

namespace {

using Frame = VC3DSource::Frame;
using Index = VC3DSource::Index;

constexpr float kFloatingPointScale = -0.01F;  // The sign marks the file as one of floats.
constexpr int kParameterBlock = 2;
constexpr int kLongEventLabelsKey = 12345;

/// Byte offsets in the header block.
enum EHeaderField {
    EPointCount = 2,
    EAnalogValueCount = 4,
    EFirstFrame = 6,
    ELastFrame = 8,
    EScale = 12,
    EDataStart = 16,
    EAnalogSamplesPerFrame = 18,
    EFrameRate = 20,
    EEventLabelKey = 298,
};

// Builds the header in memory. Each setter stores its value in little-endian form and then
// converts those bytes in place to the target processor's form.
class VHeaderBlock {
public:
    explicit VHeaderBlock(int processor) : m_Processor(processor) {}

    void SetWord(EHeaderField field, std::uint16_t value) {
        quarnel::bytes::store<std::uint16_t, std::endian::little>(&m_Bytes[field], value);
        ConvertWords({&m_Bytes[field], sizeof value}, EC3DIntel, m_Processor);
    }

    void SetFloat(EHeaderField field, float value) {
        quarnel::bytes::store<float, std::endian::little>(&m_Bytes[field], value);
        ConvertFloats({&m_Bytes[field], sizeof value}, EC3DIntel, m_Processor);
    }

    void Write(std::ostream& out) const {
        out.write(reinterpret_cast<const char*>(m_Bytes), sizeof m_Bytes);
    }

private:
    int m_Processor;
    // The first two bytes are set here, and every byte that no setter touches stays zero.
    std::uint8_t m_Bytes[kC3DBlockSize] = {kParameterBlock, kC3DKey};
};

/// Makes the largest coordinate 32000.
double ChooseIntegerScale(VC3DSource& source) {
    VC3DPosition minimum{}, maximum{};
    source.GetBoundingBox(minimum, maximum);
    const double lowest = std::ranges::min(minimum);
    const double highest = std::ranges::max(maximum);
    const double scale = std::max(std::abs(lowest), std::abs(highest)) * (1.0 / 32000);
    // An empty box (lowest above highest), an infinite extent or one close to zero gives no usable
    // step, so the scale falls back to 1. The result must stay positive, as a negative scale would
    // announce floats.
    const bool isUsable =
        lowest <= highest && std::isfinite(scale) && scale > std::numeric_limits<double>::epsilon();
    return isUsable ? scale : 1;
}

// Any mode other than never and always, even an unknown one, depends on the subjects: prefixes are
// used once at least two of them are listed.
bool WantsPrefixes(VC3DSource& source, int mode) {
    if (mode == EC3DPrefixNever || mode == EC3DPrefixAlways) return mode == EC3DPrefixAlways;
    int listed = 0;
    for (Index subject = 0; subject < source.GetSubjectCount(); ++subject) {
        listed += !source.IsSubjectUnlisted(subject);
    }
    return listed > 1;
}

/// One frame's samples of each plate or channel.
template <class Sample>
auto GatherSamples(VC3DSource& source, bool (VC3DSource::*get)(Frame, Index, std::vector<Sample>&),
                   Frame frame, std::size_t devices, std::size_t samples) {
    std::vector<std::vector<Sample>> lists(devices);
    for (Index device = 0; device < devices; ++device) {
        (source.*get)(frame, device, lists[device]);
        // The getter's result is not needed: a device that delivers too little is filled up with
        // value-initialised samples and one that delivers too much is cut. Callers can therefore
        // index every list up to `samples`.
        lists[device].resize(samples);
    }
    return lists;
}

}  // namespace

// Members are initialised in the order of their declaration, so `m_ProcessorType` and `m_Scale`
// have to stay declared before `m_Block`, which is built from both.
VC3DWriter::VC3DWriter(VC3DSource& source, std::ostream& stream, Frame firstFrame, Frame lastFrame,
                       int processorType, bool floatingPoint, bool dropSingleFramePoints,
                       bool joinUnlabelledPoints, int prefixMode)
    : m_Source(source),
      m_Stream(stream),
      m_FirstFrame(firstFrame),
      m_LastFrame(lastFrame),
      m_ProcessorType(IsC3DProcessor(processorType) ? processorType : EC3DIntel),
      m_FloatingPoint(floatingPoint),
      m_UsePrefixes(WantsPrefixes(source, prefixMode)),
      m_Scale(floatingPoint ? kFloatingPointScale : ChooseIntegerScale(source)),
      m_Layout(source, dropSingleFramePoints, joinUnlabelledPoints),
      m_Block(floatingPoint, m_Scale, m_ProcessorType) {}

bool VC3DWriter::WriteHeader() {
    const Frame first = std::max<Frame>(m_FirstFrame, 1);
    // Both ends move by the same amount, so the length is kept: frames 0 to 99 become 1 to 100.
    const Frame last = m_LastFrame + (first - m_FirstFrame);
    const Frame count = first <= last ? last - first + 1 : 0;
    // The header holds frame numbers in 16 bits. Frames 70000 to 70099 do not fit and are given
    // there as 1 to 100, and a longer range is cut to 65535 frames. The parameters get the full
    // `first` and `last`.
    const Frame headerFirst = last <= UINT16_MAX ? first : 1;
    const Frame headerCount = std::min<Frame>(count, UINT16_MAX);
    const std::size_t analogValues =
        m_Layout.GetAnalogChannelCount() * m_Layout.m_Analog.m_SamplesPerFrame;

    VPRMStore store;
    store.m_ProcessorType = m_ProcessorType;
    BuildC3DGroups(store, m_Source, m_Layout,
                   {first, last, headerCount, static_cast<float>(m_Scale), m_UsePrefixes});
    if (!store.FitsFormat() || analogValues > UINT16_MAX) {
        VANTRACE_ERROR("Fenra", "The trial exceeds the limits of the C3D format.");
        return false;
    }
    // The header fills block 1 and the parameters start at block 2, so 10 parameter blocks put the
    // data at block 12. The number is known only after all groups are built. Writing it into the
    // existing parameter changes no size, so the block count still holds.
    const int dataStart = kParameterBlock + store.GetBlockCount();
    store.FindParameter("POINT", "DATA_START")->SetInt16(dataStart, 0);

    VHeaderBlock header(m_ProcessorType);
    header.SetWord(EPointCount, m_Layout.GetRecordLabels().size());
    header.SetWord(EAnalogValueCount, analogValues);
    header.SetWord(EFirstFrame, headerFirst);
    header.SetWord(ELastFrame, headerFirst + headerCount - 1);
    header.SetFloat(EScale, static_cast<float>(m_Scale));
    header.SetWord(EDataStart, dataStart);
    header.SetWord(EAnalogSamplesPerFrame, m_Layout.m_Analog.m_SamplesPerFrame);
    header.SetFloat(EFrameRate, m_Source.GetFrameRate());
    header.SetWord(EEventLabelKey, kLongEventLabelsKey);
    header.Write(m_Stream);
    return store.Write(m_Stream, store.GetBlockCount()) == EPRMOk;
}

bool VC3DWriter::WriteData(IProgressCallback& progress) {
    // One cursor for each chain, kept from frame to frame. Cursors only move forward, so the
    // frames must be visited in ascending order.
    std::vector<std::size_t> chainCursors(m_Layout.m_Chains.size());
    const std::uint64_t count = std::uint64_t{m_LastFrame} - m_FirstFrame + 1;
    // These are the source's own frame numbers, without the shift that the header applies. The
    // loop stops early once the stream has failed.
    for (std::uint64_t frame = m_FirstFrame; frame <= m_LastFrame && m_Stream; ++frame) {
        AddPoints(frame, chainCursors);
        AddDerivedQuantities(frame);
        AddAnalogSamples(frame);
        m_Block.Flush(m_Stream);
        // A percentage of the frames done: with frames 0 to 199, frame 49 reports 50 * 100 / 200 =
        // 25.
        progress.Progress((frame - m_FirstFrame + 1) * 100 / count);
    }
    // Flushing first brings out a failure that buffered output would otherwise hide.
    return !m_Stream.flush().fail();
}

void VC3DWriter::AddPoints(Frame frame, std::vector<std::size_t>& chainCursors) {
    const auto add = [&](Index point) {
        VC3DPosition position{};
        double residual = 0;
        const bool isPresent = m_Source.GetPointPosition(frame, point, position, residual);
        m_Block.AddPoint(isPresent, position, residual);
    };
    // `m_EndFrame` is the first frame after the point's life, not its last one.
    const auto hasEnded = [&](Index point) {
        return static_cast<Frame>(m_Layout.m_Points[point].m_EndFrame) <= frame;
    };

    std::ranges::for_each(m_Layout.m_NamedPoints, add);
    // The points of a chain share one record, one after another. If they end at 50 and 80, frame
    // 49 takes the first, frame 50 the second, and from frame 80 on the record is filled with
    // absent points.
    for (std::size_t index = 0; index < chainCursors.size(); ++index) {
        const std::vector<Index>& chain = m_Layout.m_Chains[index];
        std::size_t& cursor = chainCursors[index];
        while (cursor < chain.size() && hasEnded(chain[cursor])) ++cursor;
        if (cursor < chain.size()) {
            add(chain[cursor]);
        } else {
            m_Block.AddPoint(false, {});
        }
    }
}

// Every quantity is stored as a point record. A C3D file ties labels to records by position, so
// the order of the kinds here must agree with the order of the labels.
void VC3DWriter::AddDerivedQuantities(Frame frame) {
    const auto addEach = [&](const VC3DLayout::Labels& kind, auto get) {
        for (Index index = 0; index < kind.size(); ++index) {
            VC3DPosition value{};
            m_Block.AddPoint((m_Source.*get)(frame, index, value), value);
        }
    };

    for (Index index = 0; index < m_Layout.m_Scalars.size(); ++index) {
        VC3DPosition value{};
        // A scalar travels in the third coordinate; the other two stay zero.
        m_Block.AddPoint(m_Source.GetScalar(frame, index, value[2]), value);
    }
    addEach(m_Layout.m_Angles, &VC3DSource::GetAngle);
    addEach(m_Layout.m_Powers, &VC3DSource::GetPower);
    // Each entry takes two records, the force and then the moment, and both share one presence
    // flag.
    for (Index index = 0; index < m_Layout.m_ForceMoments.size(); ++index) {
        VC3DPosition force{}, moment{};
        const bool isPresent = m_Source.GetForceMoment(frame, index, force, moment);
        m_Block.AddPoint(isPresent, force);
        m_Block.AddPoint(isPresent, moment);
    }
    addEach(m_Layout.m_Forces, &VC3DSource::GetForce);
    addEach(m_Layout.m_Moments, &VC3DSource::GetMoment);
    addEach(m_Layout.m_ModeledMarkers, &VC3DSource::GetModeledMarker);
    addEach(m_Layout.m_UserOutputs, &VC3DSource::GetUserOutput);
}

void VC3DWriter::AddAnalogSamples(Frame frame) {
    const std::size_t samples = m_Layout.m_Analog.m_SamplesPerFrame;
    const auto plates = GatherSamples(m_Source, &VC3DSource::GetForcePlateSamples, frame,
                                      m_Layout.m_ForcePlates.size(), samples);
    const auto channels = GatherSamples(m_Source, &VC3DSource::GetAnalogChannelSamples, frame,
                                        m_Layout.m_Channels.size(), samples);
    // The lists are held by device, but the file wants all devices for one sample before the next
    // sample. Channels A and B with two samples per frame come out as A0 B0 A1 B1, with the
    // plates' values ahead of the channels' in each sample.
    for (std::size_t sample = 0; sample < samples; ++sample) {
        for (const auto& plate : plates) {
            for (const double value : plate[sample]) m_Block.AddValue(value);
        }
        for (const auto& channel : channels) m_Block.AddValue(channel[sample]);
    }
}
