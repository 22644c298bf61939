#include "capture/vesk/video/GopCacheQuarnel.h"

#include <algorithm>
#include <functional>
#include <set>

#include "capture/vesk/CaptureHeader.h"
#include "capture/vesk/video/GreyPixels.h"
#include "capture/vesk/video/PictureReader.h"
#include "libs/diagnostics/Log.h"

using VDecodedFrame = VVeskGopCacheQuarnel::VDecodedFrame;

namespace {

/// In a row. A hostile file can make each of them costly.
constexpr int kMostDamagedGroups = 32;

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
    if (!CreateReader(groupByteLimit) || !FindPicture(0)) {
        return Fail("Failed to go to frame 0 VeskFilename=" + fileName,
                    "Failed to go to frame 0 " + fileName);
    }
    return true;
}

bool VVeskGopCacheQuarnel::CreateReader(std::uint64_t groupByteLimit) {
    m_Reader = std::make_unique<VVeskPictureReader>(m_File, groupByteLimit);
    return m_Reader->Initialize() || Fail("The H.264 decoder's initialize() returned false");
}

std::shared_ptr<VDecodedFrame> VVeskGopCacheQuarnel::GotoFrame(std::uint32_t position) {
    if (m_Failed || !LoadGroupOf(position)) {
        VANTRACE_INFO("FenraQuarnel", "GotoFrame() failed FrameNumber=%d", position);
        return nullptr;
    }
    return m_CurrentGop[position - m_CurrentGopFirst];
}

std::shared_ptr<VDecodedFrame> VVeskGopCacheQuarnel::GotoFrameWithOffset(int index) {
    return GotoFrame(static_cast<std::uint32_t>(index) + kPictureDelay);
}

std::optional<std::uint32_t> VVeskGopCacheQuarnel::FindPicture(std::uint32_t position) {
    std::optional<std::uint32_t> start = m_Failed ? std::nullopt : std::optional(position);
    for (int tries = 0; start && tries < kMostDamagedGroups; ++tries) {
        if (LoadGroupOf(*start)) {
            const auto begin = m_CurrentGop.begin() + (*start - m_CurrentGopFirst);
            const auto found = std::find_if(begin, m_CurrentGop.end(), std::identity());
            if (found != m_CurrentGop.end()) return *start + (found - begin);
        }
        start = m_Index->FindNextGroup(*start);
    }
    return std::nullopt;
}

std::uint32_t VVeskGopCacheQuarnel::GetNumberOfFrames() const {
    return m_Index ? m_Index->CountRecords() : 0;
}

bool VVeskGopCacheQuarnel::LoadGroupOf(std::uint32_t position) {
    if (position >= m_CurrentGopFirst && position - m_CurrentGopFirst < m_CurrentGop.size()) {
        return true;
    }
    const auto group = m_Index->FindGroupOf(position);
    if (!group) return false;

    m_CurrentGop.clear();
    if (!m_Reader->StandsAt(group->m_Start.m_Position)) RestartReaderFor(*group);
    return DecodeGroup(*group);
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

bool VVeskGopCacheQuarnel::DecodeGroup(const VVeskRecordIndex::VGroup& group) {
    const auto pictures = m_Reader->ReadGroup(group.GetEnd());
    if (!pictures) return false;

    // Pictures fill the slots in display order. A record that gave none keeps its slot empty, or
    // every later picture would pass for its predecessor.
    m_CurrentGopFirst = group.m_Start.m_Position;
    const std::vector<std::uint32_t> displayOrder = DisplayOrder(group.m_Headers);
    std::set<std::uint32_t> slots;
    for (const auto& picture : *pictures) {
        slots.insert(displayOrder[picture.m_Position - m_CurrentGopFirst]);
    }

    m_CurrentGop.resize(group.m_Headers.size());
    auto picture = pictures->begin();
    for (const std::uint32_t slot : slots) {
        m_CurrentGop[slot] = picture++->m_Frame;
        m_CurrentGop[slot]->m_Header = group.m_Headers[slot];
    }
    return true;
}
