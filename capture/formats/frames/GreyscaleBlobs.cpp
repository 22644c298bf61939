/*
 * Makes deep copies of greyscale blobs, whose data are only views: a blob points at its lines, and
 * a line at its pixels. A blob or a set keeps its lines in one vector and its pixels in another,
 * in blob order. Adding takes two steps: AppendContents copies the contents, whose pointers still
 * lead to the source, and Repoint then aims them at the owner's vectors.
 */
#include "capture/formats/frames/GreyscaleBlobs.h"

#include <span>

namespace {

using Lines = std::vector<VGreyscaleBlobLine>;
using Pixels = std::vector<std::uint8_t>;

void AppendContents(const VGreyscaleBlobData& blob, Lines& lines, Pixels& pixels) {
    for (const VGreyscaleBlobLine& line : std::span(blob.lines, blob.lineCount)) {
        lines.push_back(line);
        pixels.insert(pixels.end(), line.pixels, line.pixels + line.length);
    }
}

/// Points the views at contents that lie one after another from `line` and `pixel` on.
void Repoint(std::span<VGreyscaleBlobData> blobs, VGreyscaleBlobLine* line,
             const std::uint8_t* pixel) {
    for (VGreyscaleBlobData& blob : blobs) {
        blob.lines = blob.lineCount ? line : nullptr;
        for (const VGreyscaleBlobLine* end = line + blob.lineCount; line != end; ++line) {
            line->pixels = line->length ? pixel : nullptr;
            pixel += line->length;
        }
    }
}

}  // namespace

// A memberwise copy would leave the views pointing into the vectors of the other blob.
VGreyscaleBlob& VGreyscaleBlob::operator=(const VGreyscaleBlob& other) {
    Set(other.m_Data);
    return *this;
}

void VGreyscaleBlob::Set(const IGreyscaleBlobData& blob) {
    // Setting a blob from its own data would clear the contents before they are copied.
    if (&blob == &m_Data) return;
    m_Data = blob;
    m_Lines.clear();
    m_Pixels.clear();
    AppendContents(blob, m_Lines, m_Pixels);
    Repoint({&m_Data, 1}, m_Lines.data(), m_Pixels.data());
}

VGreyscaleBlobSet& VGreyscaleBlobSet::operator=(const VGreyscaleBlobSet& other) {
    CopyFrom(other);
    return *this;
}

void VGreyscaleBlobSet::CopyTo(IGreyscaleBlobSet& destination) const {
    // Set begins with Clear, which would empty the source in a copy to itself.
    if (&destination != this) destination.Set(GetArray(), Size(), m_FrameInfo, m_Name);
}

void VGreyscaleBlobSet::Set(const VGreyscaleBlobData* blobs, std::uint32_t count,
                            std::uint8_t frameInfo, const IString& name) {
    Clear();
    for (const VGreyscaleBlobData& blob : std::span(blobs, count)) AddBlob(blob);
    // Assigned after the blobs are in, because Clear resets it to 0.
    m_FrameInfo = frameInfo;
    SetName(name);
}

bool VGreyscaleBlobSet::GetBlob(std::uint32_t index, IGreyscaleBlob& blob) const {
    return CopyRecord(index, blob);
}

void VGreyscaleBlobSet::AddBlob(const VGreyscaleBlobData& blob) {
    const auto capacity = [this] { return m_Lines.capacity() + m_Pixels.capacity(); };
    const std::size_t oldCapacity = capacity();
    const std::size_t firstLine = m_Lines.size();
    const std::size_t firstPixel = m_Pixels.size();
    AppendContents(blob, m_Lines, m_Pixels);
    m_Records.push_back(blob);

    // Appending never shrinks a vector, so an equal sum means that neither moved and only the new
    // blob needs its pointers set. Otherwise earlier views may dangle, and all are rebuilt from
    // the start.
    if (capacity() == oldCapacity) {
        Repoint({&m_Records.back(), 1}, m_Lines.data() + firstLine, m_Pixels.data() + firstPixel);
    } else {
        Repoint(m_Records, m_Lines.data(), m_Pixels.data());
    }
}

void VGreyscaleBlobSet::GetData(const VGreyscaleBlobData*& blobs, std::int32_t& count,
                                std::uint8_t& frameInfo) const {
    PointAtAll(blobs, count);
    frameInfo = m_FrameInfo;
}

bool VGreyscaleBlobSet::GetBlobPtr(std::uint32_t index, const VGreyscaleBlobData*& blob) const {
    return PointAt(index, blob);
}

// Leaves the name alone; the line and pixel vectors keep their capacity for the next filling.
void VGreyscaleBlobSet::Clear() {
    m_Records.clear();
    m_Lines.clear();
    m_Pixels.clear();
    m_FrameInfo = 0;
}
