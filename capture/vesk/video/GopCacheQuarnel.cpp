#include "capture/vesk/video/GopCacheQuarnel.h"

#include <algorithm>
#include <functional>
#include <set>

#include "capture/vesk/CaptureHeader.h"
#include "capture/vesk/video/GreyPixels.h"
#include "capture/vesk/video/PictureReader.h"
#include "libs/diagnostics/Log.h"
#include "libs/parallel/ForEach.h"

using VDecodedFrame = VVeskGopCacheQuarnel::VDecodedFrame;

namespace {

/// In a row. A hostile file can make each of them costly.
constexpr int kMostDamagedGroups = 32;
/// Holds 48 pictures of 1280 by 720.
constexpr std::uint64_t kMostBytesAhead = 128 << 20;

/// Logs a failure for the developer and for the user. Always false.
bool Fail(const std::string& detail, const std::string& error) {
    VANTRACE_INFO("FenraQuarnel", detail);
    VANTRACE_ERROR("System.VeskGopCacheQuarnel", error);
    return false;
}

bool Fail(const std::string& error) {
    return Fail(error, error);
}

/// For each of a group's records, in file order, where its picture is shown. A B picture is shown
/// before the picture that it follows in the file.
std::vector<std::uint32_t> DisplayOrder(const std::vector<VVeskFrameHeader>& headers) {
    std::vector<std::uint32_t> slots(headers.size());
    std::uint32_t slot = 0;
    for (std::size_t record = 0; record < headers.size();) {
        const std::size_t reference = record++;
        while (record < headers.size() && headers[record].m_FrameType == EVeskFrameTypeB) {
            slots[record++] = slot++;
        }
        slots[reference] = slot++;
    }
    return slots;
}

}  // namespace

std::shared_ptr<quarnel::Image> VDecodedFrame::ReleaseToImage(
    std::shared_ptr<VDecodedFrame> frame) {
    quarnel::Image* const image = frame ? &frame->m_Image : nullptr;
    return {std::move(frame), image};
}

ByteImage VDecodedFrame::GetGreyView(const std::shared_ptr<VDecodedFrame>& frame) {
    if (!frame) return {};
    quarnel::Image& image = frame->m_Image;
    return ByteImage::strided(image.getWidth(), image.getHeight(), image.getBaseAddress(),
                              image.getStride(), image.getBytesPerPixel(), frame);
}

ByteImage VDecodedFrame::CopyGreyPicture(const std::shared_ptr<VDecodedFrame>& frame,
                                         std::shared_ptr<TPixels> memory) {
    const ByteImage view = GetGreyView(frame);
    if (view.x_step() != 3) return view.clone();

    if (!memory) memory = std::make_shared<TPixels>();
    memory->resize(view.size());
    auto grey =
        ByteImage::strided(view.width(), view.height(), memory->data(), view.width(), 1, memory);
    for (int row = 0; row < view.height(); ++row) {
        VideoDecoding::CopyFirstOfThree(view.row(row), grey.row(row), view.width());
    }
    return grey;
}

VVeskGopCacheQuarnel::VVeskGopCacheQuarnel(const std::string& fileName,
                                           std::uint64_t groupByteLimit)
    : m_File(FileOpen64(fileName.c_str(), O_RDONLY)) {
    m_Failed = !Open(fileName, groupByteLimit);
}

VVeskGopCacheQuarnel::~VVeskGopCacheQuarnel() = default;

bool VVeskGopCacheQuarnel::Open(const std::string& fileName, std::uint64_t groupByteLimit) {
    if (!m_File.IsOpen()) {
        return Fail("Failed to open: VeskFilename=" + fileName, "Failed to open " + fileName);
    }
    VVeskCaptureFileHeader header;
    VVeskProperties properties;
    if (VeskCaptureHeader::ReadCaptureFileHeader(m_File.Get(), header, &properties, true, true)) {
        return Fail("Failed to read capture header");
    }
    m_Index.emplace(m_File, header);
    if (!CreateReaders(fileName, groupByteLimit) || !FindPicture(0)) {
        return Fail("Failed to go to frame 0 VeskFilename=" + fileName,
                    "Failed to go to frame 0 " + fileName);
    }
    return true;
}

bool VVeskGopCacheQuarnel::CreateReaders(const std::string& fileName,
                                         std::uint64_t groupByteLimit) {
    for (auto* reader : {&m_Reader, &m_ReaderAhead}) {
        *reader = std::make_unique<VVeskPictureReader>(
            VFileDescriptor(FileOpen64(fileName.c_str(), O_RDONLY)), groupByteLimit);
        if (!(*reader)->Initialize()) {
            return Fail("The H.264 decoder's initialize() returned false");
        }
    }
    return true;
}

std::shared_ptr<VDecodedFrame> VVeskGopCacheQuarnel::GotoFrame(std::uint32_t position) {
    if (m_Failed || !LoadGroupOf(position)) {
        VANTRACE_INFO("FenraQuarnel", "GotoFrame() failed FrameNumber=%d", position);
        return nullptr;
    }
    return m_CurrentGop.m_Frames[position - m_CurrentGop.m_First];
}

std::shared_ptr<VDecodedFrame> VVeskGopCacheQuarnel::GotoFrameWithOffset(int index) {
    return GotoFrame(static_cast<std::uint32_t>(index) + kPictureDelay);
}

std::optional<std::uint32_t> VVeskGopCacheQuarnel::FindPicture(std::uint32_t position) {
    std::optional<std::uint32_t> start = m_Failed ? std::nullopt : std::optional(position);
    for (int tries = 0; start && tries < kMostDamagedGroups; ++tries) {
        if (LoadGroupOf(*start)) {
            const auto& frames = m_CurrentGop.m_Frames;
            const auto begin = frames.begin() + (*start - m_CurrentGop.m_First);
            const auto found = std::find_if(begin, frames.end(), std::identity());
            if (found != frames.end()) return *start + (found - begin);
        }
        start = m_Index->FindNextGroup(*start);
    }
    return std::nullopt;
}

std::uint32_t VVeskGopCacheQuarnel::GetNumberOfFrames() const {
    return m_Index ? m_Index->CountRecords() : 0;
}

bool VVeskGopCacheQuarnel::LoadGroupOf(std::uint32_t position) {
    if (m_CurrentGop.Contains(position)) return true;
    if (m_NextGop.Contains(position)) {
        m_CurrentGop = std::exchange(m_NextGop, {});
        return true;
    }
    const auto group = m_Index->FindGroupOf(position);
    if (!group) return false;

    const bool isReadInOrder = group->m_Start.m_Position == m_CurrentGop.GetEnd();
    m_CurrentGop = m_NextGop = {};
    if (!m_Reader->StandsAt(group->m_Start.m_Position)) RestartReaderFor(*group);
    const auto next = isReadInOrder ? FindGroupToReadAhead(group->GetEnd()) : std::nullopt;
    quarnel::parallel::forEach(next ? 2 : 1, 2, [&](std::size_t index) {
        if (index == 0) {
            m_CurrentGop = DecodeGroup(*m_Reader, *group);
        } else {
            m_NextGop = DecodeGroup(*m_ReaderAhead, *next);
        }
    });
    return m_CurrentGop.Contains(position);
}

/// The group that begins at `position`, if it can be decoded without those before it.
auto VVeskGopCacheQuarnel::FindGroupToReadAhead(std::uint32_t position)
    -> std::optional<VVeskRecordIndex::VGroup> {
    if (!m_ReadAheadEnabled) return std::nullopt;
    auto group = m_Index->FindGroupOf(position);
    if (!group || group->m_Start.m_Position != position) return std::nullopt;
    const VVeskFrameHeader& header = group->m_Headers.front();
    const std::uint64_t bytes = 3 * std::uint64_t{header.m_SizeX} * header.m_SizeY;
    if (bytes * group->m_Headers.size() > kMostBytesAhead) return std::nullopt;
    if (!m_ReaderAhead->IsSelfContained(group->m_Start)) return std::nullopt;
    m_ReaderAhead->Restart(group->m_Start, position, /*lacksReferences=*/false);
    return group;
}

void VVeskGopCacheQuarnel::RestartReaderFor(const VVeskRecordIndex::VGroup& group) {
    VVeskRecordPlace start = group.m_Start;
    bool lacksReferences = false;
    if (m_PreGopEnabled) {
        const auto previous = m_Index->FindGroupBefore(group);
        if (start.m_Position == 0) {
            VANTRACE_INFO("FenraQuarnel",
                          "Not doing pre-GOP because first GOP, but re-creating decoder...");
        } else if (!m_Reader->IsSelfContained(start)) {
            start = previous.value_or(start);
            lacksReferences = !previous;
        }
    }
    m_Reader->Restart(start, group.m_Start.m_Position, lacksReferences);
}

/// Empty when the group is too damaged.
auto VVeskGopCacheQuarnel::DecodeGroup(VVeskPictureReader& reader,
                                       const VVeskRecordIndex::VGroup& group) -> VGop {
    const auto pictures = reader.ReadGroup(group.m_Start, group.GetEnd());
    if (!pictures) return {};

    // Pictures fill the slots in display order. A record that gave none keeps its slot empty, or
    // every later picture would pass for its predecessor.
    VGop gop{group.m_Start.m_Position};
    const std::vector<std::uint32_t> displayOrder = DisplayOrder(group.m_Headers);
    std::set<std::uint32_t> slots;
    for (const auto& picture : *pictures) {
        slots.insert(displayOrder[picture.m_Position - gop.m_First]);
    }

    gop.m_Frames.resize(group.m_Headers.size());
    auto picture = pictures->begin();
    for (const std::uint32_t slot : slots) {
        gop.m_Frames[slot] = picture++->m_Frame;
        gop.m_Frames[slot]->m_Header = group.m_Headers[slot];
    }
    return gop;
}
