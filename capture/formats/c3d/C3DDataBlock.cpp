/*
 * Encodes each frame value as four or two little-endian bytes, depending on the storage form, and
 * converts the collected buffer to the file's processor type only when it is flushed.
 */
#include "capture/formats/c3d/C3DDataBlock.h"

#include <cmath>
#include <ostream>

#include "capture/formats/c3d/Processor.h"
#include "libs/bytes/ByteWriter.h"

namespace {

constexpr double kMissing = -1;

// NaN and values beyond the 64-bit range give 0, since converting them would be undefined.
std::int64_t Truncate(double value) {
    return std::abs(value) < 0x1p63 ? static_cast<std::int64_t>(value) : 0;
}

}  // namespace

void VC3DDataBlock::AddPoint(bool isPresent, const VC3DPosition& position, double residual) {
    if (!isPresent || residual == kMissing) {
        for (const double value : {0.0, 0.0, 0.0, kMissing}) AddValue(value);
        return;
    }
    for (const double coordinate : position) {
        // A scale of 0.1 makes the multiplier 10, so 12.34 is stored as 123.
        AddValue(m_FloatingPoint ? coordinate : coordinate * m_Multiplier);
    }
    // The byte above the residual would tell which cameras saw the point.
    AddValue(Truncate(std::abs(m_Multiplier) * residual) & 0xFF);
}

void VC3DDataBlock::AddValue(double value) {
    quarnel::bytes::LittleEndianWriter writer(m_Bytes);
    if (m_FloatingPoint) {
        writer.f32(static_cast<float>(value));
    } else {
        // The cast wraps negative values, so -1 becomes 0xFFFF.
        writer.u16(static_cast<std::uint16_t>(Truncate(value)));
    }
}

void VC3DDataBlock::Flush(std::ostream& out) {
    (m_FloatingPoint ? ConvertFloats : ConvertWords)(m_Bytes, EC3DIntel, m_ProcessorType);
    out.write(reinterpret_cast<const char*>(m_Bytes.data()), std::ssize(m_Bytes));
    m_Bytes.clear();
}
