/*
 * Turns single records into bytes and back. `Read` goes by the field list it is given, which may
 * differ from that of `Describe`, and tells `ReadRecord` with true or false whether it took a
 * field. The centroid `Write` follows its list too, while the track, edge and blob writers have a
 * fixed order that must match `Describe`. Those four need `m_Target` set before a read and
 * `m_Source` before a write; the camera frame info keeps its value in the datum itself.
 */
#include "capture/formats/x2d/Datums.h"

#include <cmath>
#include <span>

namespace {

// Field ids have a meaning only within one record type: `EX` and `ETrackId` are both 0xAA00, and
// `EWord0` and `kFrameByteField` are both 0xCC00.
enum ECentroidField : std::uint16_t { EX = 0xAA00, EY, ERadius, EFraction, EReservedBits };
enum ETrackField : std::uint16_t { ETrackId = 0xAA00, ETrackIndex, ETrackValue };
enum EEdgeField : std::uint16_t { EWord0 = 0xCC00, EWord1, EWord2 };
enum EBlobField : std::uint16_t { ELines = 0xBB00, EFlag };
constexpr std::uint16_t kFrameByteField = 0xCC00;

/// The member that a field holds in fixed point; null for any other field.
double VCentroidData::*ScaledMember(const VDataFieldInfo& field) {
    switch (field.m_Id) {
        case EX: return &VCentroidData::x;
        case EY: return &VCentroidData::y;
        case ERadius: return &VCentroidData::radius;
        case EFraction: return &VCentroidData::fraction;
        default: return nullptr;
    }
}

/// The number in a field's extra data; 0 when there is too little.
template <class T>
T Extra(const VDataFieldInfo& field) {
    if (field.m_Extra.size() < sizeof(T)) return 0;
    return quarnel::bytes::load<T, std::endian::little>(field.m_Extra.data());
}

std::uint64_t ReservedBytes(const VDataFieldInfo& field) {
    // The extra data counts bits, rounded up here to bytes: 12 bits give 19 / 8 = 2. The sum is
    // made in 64 bits so that a count near the 32-bit limit cannot wrap.
    return (std::uint64_t{Extra<std::uint32_t>(field)} + 7) / 8;
}

// The extra data holds the size of one step, range / 256^size. A range of 1024 in 3 bytes gives
// 1024 / 2^24 = 2^-14, so 512.0 is stored as 8388608 steps.
VDataFieldInfo ScaledField(std::uint16_t id, int size, std::uint32_t range) {
    VDataFieldInfo field{id, size, std::vector<std::uint8_t>(sizeof(float))};
    quarnel::bytes::store<float, std::endian::little>(
        field.m_Extra.data(), std::ldexp(static_cast<float>(range), -8 * size));
    return field;
}

void WriteUnsigned(ofstream64& out, std::uint64_t value, std::uint64_t size) {
    // Low byte first, whatever the machine: 0x012345 in 3 bytes becomes 45 23 01. Bits above
    // `size` bytes are dropped, so a value must fit its field.
    for (; size > 0; --size, value >>= 8) X2D::Write<std::uint8_t>(out, value);
}

}  // namespace

// The radius has half the larger range: 1024 by 768 gives 512. The reserved field has a bit count
// of 0, so it takes no bytes in this format.
VDataFormatInfo VCentroidDatum::Describe(std::uint32_t rangeX, std::uint32_t rangeY) {
    return {0xDFAA,
            {ScaledField(EX, 3, rangeX),
             ScaledField(EY, 3, rangeY),
             ScaledField(ERadius, 3, std::max(rangeX, rangeY) / 2),
             ScaledField(EFraction, 2, 1),
             {EReservedBits, 0, {0, 0, 0, 0}}}};
}

std::uint32_t VCentroidDatum::Read(X2D::VFile& file, const VDataFields& fields) {
    return X2D::ReadRecord(file, fields, [&](const VDataFieldInfo& field) {
        if (field.m_Id == EReservedBits) {
            // This field's length comes from its extra data, not from `m_Size`. It counts as
            // decoded although nothing is stored.
            X2D::Skip(file, ReservedBytes(field));
            return true;
        }
        const auto member = ScaledMember(field);
        std::uint64_t steps = 0;
        if (!member || !X2D::ReadField(file, field, steps)) return false;
        // The step comes from the file's own format, so files with other ranges decode correctly.
        // A field without enough extra data has a step of 0 and gives 0.
        m_Target->*member = static_cast<double>(steps) * Extra<float>(field);
        return true;
    });
}

void VCentroidDatum::Write(ofstream64& out, const VDataFields& fields) const {
    for (const VDataFieldInfo& field : fields) {
        if (const auto member = ScaledMember(field)) {
            // Rounds to the nearest step. The lower bound of 0 keeps a negative size from turning
            // into a huge unsigned byte count.
            WriteUnsigned(out, std::llround(m_Source->*member / Extra<float>(field)),
                          std::max(field.m_Size, 0));
        } else {
            WriteUnsigned(out, 0, ReservedBytes(field));
        }
    }
}

VDataFormatInfo VCentroidTrackDatum::Describe() {
    return {0xDFD0, {{ETrackId, 8}, {ETrackIndex, 4}, {ETrackValue, 4}}};
}

// The record is reset first, so a field that the format lacks reads as `kNoId` or 0 and not as
// what the target held before.
std::uint32_t VCentroidTrackDatum::Read(X2D::VFile& file, const VDataFields& fields) {
    *m_Target = {VCentroidTrackData::kNoId, 0, 0};
    return X2D::ReadRecord(file, fields, [&](const VDataFieldInfo& field) {
        switch (field.m_Id) {
            case ETrackId: return X2D::ReadField(file, field, m_Target->id);
            case ETrackIndex: return X2D::ReadField(file, field, m_Target->index);
            case ETrackValue: return X2D::ReadField(file, field, m_Target->value);
            default: return false;
        }
    });
}

// Ignores the field list: the members go out in the order of `Describe`, and a change to one needs
// the same change to the other.
void VCentroidTrackDatum::Write(ofstream64& out, const VDataFields&) const {
    X2D::Write(out, m_Source->id);
    X2D::Write(out, m_Source->index);
    X2D::Write(out, m_Source->value);
}

VDataFormatInfo VEdgeDatum::Describe() {
    return {0xDFCC, {{EWord0, 2}, {EWord1, 2}, {EWord2, 2}}};
}

std::uint32_t VEdgeDatum::Read(X2D::VFile& file, const VDataFields& fields) {
    return X2D::ReadRecord(file, fields, [&](const VDataFieldInfo& field) {
        switch (field.m_Id) {
            case EWord0: return X2D::ReadField(file, field, m_Target->word0);
            case EWord1: return X2D::ReadField(file, field, m_Target->word1);
            case EWord2: return X2D::ReadField(file, field, m_Target->word2);
            default: return false;
        }
    });
}

// As with tracks, the order is fixed and must stay that of `Describe`.
void VEdgeDatum::Write(ofstream64& out, const VDataFields&) const {
    for (const auto word : {m_Source->word0, m_Source->word1, m_Source->word2}) {
        X2D::Write(out, word);
    }
}

VDataFormatInfo VGreyscaleBlobDatum::Describe() {
    return {0xDFBB, {{ELines, VDataFieldInfo::kVariable}, {EFlag, 4}}};
}

std::uint32_t VGreyscaleBlobDatum::Read(X2D::VFile& file, const VDataFields& fields) {
    // The vectors outlive a record, so without this a format that has no line field would pass on
    // the lines of the previous blob.
    m_Lines.clear();
    std::uint32_t flags = 0;
    const std::uint32_t decoded = X2D::ReadRecord(file, fields, [&](const VDataFieldInfo& field) {
        switch (field.m_Id) {
            case ELines: ReadLines(file); return true;
            case EFlag: return X2D::ReadField(file, field, flags);
            default: return false;
        }
    });
    // Only the lowest flag bit is kept. The data points into `m_Lines` and `m_Pixels`, which the
    // next `Read` overwrites. The line count fits 16 bits because it was read from such a number.
    m_Target->Set({m_Lines.data(), static_cast<std::uint16_t>(m_Lines.size()),
                   static_cast<std::uint8_t>(flags & 1)});
    return decoded;
}

void VGreyscaleBlobDatum::ReadLines(X2D::VFile& file) {
    m_Lines.clear();
    m_Pixels.clear();
    // The stored length is passed over, since the line count and the line lengths already tell
    // where the data ends.
    X2D::Skip(file, X2D::kLengthSize);
    const auto count = X2D::Read<std::uint16_t>(file);
    while (m_Lines.size() < count) {
        // Braces make the reads run from left to right, which the byte order in the file depends
        // on. The pixel pointer stays null for now, because `m_Pixels` may move as it grows.
        const VGreyscaleBlobLine line{X2D::Read<std::uint16_t>(file),
                                      X2D::Read<std::uint16_t>(file), nullptr,
                                      X2D::Read<std::uint16_t>(file)};
        X2D::AppendBytes(file, line.length, m_Pixels);
        // A line cut off by the file's end is dropped, and a count that is too high cannot keep
        // the loop going.
        if (X2D::HasOverrun(file)) break;
        m_Lines.push_back(line);
    }

    // With all pixels in place the pointers can be set: lines of 3 and 5 pixels start at offsets 0
    // and 3.
    const std::uint8_t* pixels = m_Pixels.data();
    for (VGreyscaleBlobLine& line : m_Lines) {
        line.pixels = std::exchange(pixels, pixels + line.length);
    }
}

void VGreyscaleBlobDatum::Write(ofstream64& out, const VDataFields&) const {
    const VGreyscaleBlobData& blob = *m_Source->Data();
    const std::span lines(blob.lines, blob.lineCount);
    // The length includes its own bytes. Each line adds three 16-bit words and its pixels, so
    // lines of 3 and 5 pixels add 9 and 11 bytes.
    std::uint32_t length = X2D::kLengthSize + sizeof blob.lineCount;
    for (const VGreyscaleBlobLine& line : lines) length += 3 * sizeof(std::uint16_t) + line.length;

    X2D::Write(out, length);
    X2D::Write(out, blob.lineCount);
    for (const VGreyscaleBlobLine& line : lines) {
        for (const auto word : {line.word0, line.word1, line.length}) X2D::Write(out, word);
        out.Write(line.pixels, line.length);
    }
    // Written as 32 bits to match the 4 bytes that `Describe` gives `EFlag`.
    X2D::Write<std::uint32_t>(out, blob.flag != 0);
}

VDataFormatInfo VCameraFrameInfoDatum::Describe() {
    return {0xDFEE, {{kFrameByteField, 1}}};
}

std::uint32_t VCameraFrameInfoDatum::Read(X2D::VFile& file, const VDataFields& fields) {
    return X2D::ReadRecord(file, fields, [&](const VDataFieldInfo& field) {
        // Without this field in the format, `m_Value` keeps what it had.
        return field.m_Id == kFrameByteField && X2D::ReadField(file, field, m_Value);
    });
}
