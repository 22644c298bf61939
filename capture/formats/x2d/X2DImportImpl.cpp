/*
 * Walks the block structure of a file and passes the contents to registered headers and data
 * holders, which it borrows. `ReadHeader` settles the offset width, the counts, the record formats
 * and the index, all kept in `m_State`. Reading a frame then depends on the file position: seek to
 * it, call `ReadFrameHeader`, call `ReadCameraData` once for each camera, and last
 * `ReadFrameInfo`. Failures go through `Fail`, which logs and keeps the message.
 */
#include "capture/formats/x2d/X2DImportImpl.h"

#include "libs/diagnostics/Log.h"

namespace {

constexpr std::int32_t kNewestVersion = 3;         // The first with 64-bit offsets, too.
constexpr std::int32_t kLaterFormat = 0x646E6150;  // "Pand"
constexpr std::uint16_t kFrameMarker = 0xFFFF;
constexpr const char* kDamagedHeader = "Corrupt file (header does not fit the file).";
constexpr const char* kDamagedFrame = "Could not read frame.";

template <class Header>
Header Next(X2D::VFile& file) {
    Header header;
    header.Read(file);
    return header;
}

// The items of the layout are told apart by their order, so the item header is read only to get
// past it.
std::uint32_t ReadCountItem(X2D::VFile& file) {
    Next<VX2DItemHeader>(file);
    return X2D::Read<std::uint32_t>(file);
}

std::int64_t ReadOffsetItem(X2D::VFile& file, bool wide) {
    Next<VX2DItemHeader>(file);
    return X2D::ReadOffset(file, wide);
}

}  // namespace

// Drops the borrowed pointers as well, so headers and holders must be registered again. Kept
// messages stay.
void VX2DImportImpl::Reset() {
    CloseFile();
    m_State = VState();
    m_DataHolders.clear();
    m_CustomHeaders.clear();
}

ICustomHeader* VX2DImportImpl::FindCustomHeader(std::uint16_t type) const {
    const auto found = std::ranges::find(m_CustomHeaders, type, &ICustomHeader::GetType);
    return found != m_CustomHeaders.end() ? *found : nullptr;
}

IDataHolder* VX2DImportImpl::FindDataHolder(std::uint16_t type) const {
    for (IDataHolder* holder : m_DataHolders) {
        if (holder->GetFormatInfo().GetTypeId() == type) return holder;
    }
    return nullptr;
}

void VX2DImportImpl::ClearTargets() {
    for (IDataHolder* holder : m_DataHolders) holder->ClearTarget();
}

bool VX2DImportImpl::ReadHeader(bool rebuildIndex) {
    if (!m_File.Seek(0)) return false;
    m_State = VState();
    // The version comes first because it decides how wide the offsets in the layout are.
    if (!ReadVersion() || !ReadLayout()) return false;
    ReadFrameInfoFormat();
    // The data offset is sought at the end because reading the index moved the position away from
    // the first frame.
    return ReadHeaderBlocks() && ReadIndex(rebuildIndex) && m_File.Seek(m_State.m_DataOffset);
}

bool VX2DImportImpl::ReadVersion() {
    const auto version = X2D::Read<std::int32_t>(m_File);
    // As a number this is far above `kNewestVersion`, so it is tested first; such a file is turned
    // down without the version message.
    if (version == kLaterFormat) return false;
    if (version > kNewestVersion) {
        return Fail(Vantrace::Format("Cannot read X2D files of version %d.", version));
    }
    m_State.m_Index.SetWideOffsets(version == kNewestVersion);
    return true;
}

bool VX2DImportImpl::ReadLayout() {
    const std::uint32_t cameras = ReadCountItem(m_File);
    // Each camera takes at least a block header in a frame, so a count above the file's size in
    // bytes cannot be right. The count later sizes the frames to be filled.
    if (cameras > m_File.GetFileSize()) return Fail(kDamagedHeader);
    m_State.m_Cameras = cameras;
    m_State.m_Frames = ReadCountItem(m_File);
    // Not a failure yet: `RebuildIndex` can still replace the count.
    if (m_State.m_Frames == 0) ReportError("Invalid file header (number of frames).");

    const std::uint32_t formats = ReadCountItem(m_File);
    // The overrun test ends the loop at the file's end when the count is too high. The order of
    // the formats is kept, since `ReadCameraData` relies on it.
    while (m_State.m_DataFormats.size() < formats && !X2D::HasOverrun(m_File)) {
        Next<VX2DItemHeader>(m_File);
        m_State.m_DataFormats.emplace_back().Read(m_File);
    }

    m_State.m_IndexOffset = ReadOffsetItem(m_File, m_State.m_Index.HasWideOffsets());
    m_State.m_DataOffset = ReadOffsetItem(m_File, m_State.m_Index.HasWideOffsets());
    if (X2D::HasOverrun(m_File)) return Fail(kDamagedHeader);
    // As an unsigned number a negative offset is huge, so this test catches it too. The index
    // offset is not tested here, because a missing index may be rebuilt.
    if (static_cast<std::uint64_t>(m_State.m_DataOffset) > m_File.GetFileSize()) {
        return Fail("Invalid file header (data offset).");
    }
    return true;
}

void VX2DImportImpl::ReadFrameInfoFormat() {
    const std::uint64_t start = m_File.Tell();
    if (Next<VX2DItemHeader>(m_File).m_Id == VFrameInfoDatum::kType) {
        m_State.m_FrameInfoFormat.emplace().Read(m_File);
    } else {
        // The item is optional. Any other item belongs to `ReadHeaderBlocks`, so the position goes
        // back to its start.
        m_File.Seek(start);
    }
}

bool VX2DImportImpl::ReadHeaderBlocks() {
    // Compares by value although one side is unsigned and the other signed.
    while (std::cmp_less(m_File.Tell(), m_State.m_DataOffset)) {
        const auto block = m_State.m_HeaderBlocks.emplace_back(Next<VX2DItemHeader>(m_File));
        if (ICustomHeader* header = FindCustomHeader(block.m_Id)) {
            header->Read(m_File);
        } else {
            X2D::Skip(m_File, block.m_Size);
        }
    }
    return !X2D::HasOverrun(m_File) || Fail(kDamagedHeader);
}

bool VX2DImportImpl::ReadIndex(bool rebuildIndex) {
    // An offset that is negative or past the end means that there is no index.
    if (static_cast<std::uint64_t>(m_State.m_IndexOffset) < m_File.GetFileSize()) {
        m_File.Seek(m_State.m_IndexOffset);
        m_State.m_Index.Read(m_File);
    } else {
        ReportError("Could not find the index table in the file.");
        if (!rebuildIndex) return false;
        RebuildIndex();
    }
    // A table cut short keeps fewer entries than the header promised and is caught here. After a
    // rebuild the two counts agree.
    return m_State.m_Frames == m_State.m_Index.Size() ||
           Fail("Corrupt file (index table wrong length).");
}

void VX2DImportImpl::RebuildIndex() {
    m_File.Seek(m_State.m_DataOffset);
    while (true) {
        const std::uint64_t start = m_File.Tell();
        const auto frame = Next<VX2DBlockHeader>(m_File);
        // A file that was cut off ends with its last whole frame.
        if (frame.m_Id != kFrameMarker || !X2D::Require(m_File, frame.m_Size)) break;
        // Stores where the frame's header starts, since `ReadFrameHeader` expects to be placed
        // there.
        m_State.m_Index.Add(frame.m_Value, start);
        // The size does not include the header, which has been read already.
        X2D::Skip(m_File, frame.m_Size);
    }
    m_State.m_Frames = m_State.m_Index.Size();
}

bool VX2DImportImpl::SeekFrameIndex(std::uint32_t index) {
    VIndexEntry entry;
    if (m_State.m_Index.GetEntry(index, entry)) return m_File.Seek(entry.m_Offset);
    return Fail(Vantrace::Format("There is no frame index %d in the file.", index));
}

bool VX2DImportImpl::SeekFrameNumber(int frameNumber) {
    VIndexEntry entry;
    if (m_State.m_Index.FindEntry(frameNumber, entry)) return m_File.Seek(entry.m_Offset);
    return Fail(Vantrace::Format("There is no frame number %d in the file.", frameNumber));
}

bool VX2DImportImpl::ReadFrameHeader() {
    const auto frame = Next<VX2DBlockHeader>(m_File);
    // Besides the marker, there must be room for at least one block header per camera.
    if (frame.m_Id != kFrameMarker || frame.m_Size <= 0 ||
        !X2D::Require(m_File, m_State.m_Cameras * VX2DBlockHeader::kStoredSize)) {
        return Fail(kDamagedFrame);
    }
    m_State.m_FrameNumber = frame.m_Value;
    return true;
}

bool VX2DImportImpl::ReadCameraData(bool clearTargets) {
    // Comes before any check, so even a failed read has emptied the targets.
    if (clearTargets) ClearTargets();
    const auto camera = Next<VX2DBlockHeader>(m_File);
    if (!X2D::Require(m_File, camera.m_Size)) return Fail(kDamagedFrame);
    const std::uint64_t cameraEnd = m_File.Tell() + camera.m_Size;
    m_State.m_CameraBlockValue = camera.m_Value;

    // A camera's block holds one inner block per format, in the order of the file header.
    for (const VDataFormatInfo& format : m_State.m_DataFormats) {
        // A negative size becomes a large one, -1 giving 4294967295, and so normally fails the
        // test against `cameraEnd`.
        const auto size = static_cast<std::uint32_t>(Next<VX2DBlockHeader>(m_File).m_Size);
        const std::uint64_t end = m_File.Tell() + size;
        // An inner block that would run past the camera's end stops the decoding, but what was
        // read before it is kept.
        if (end > cameraEnd) break;
        if (!ReadRecords(format, end)) return Fail(kDamagedFrame);
        // Passes over fill bytes and records without a holder.
        m_File.Seek(end);
    }
    // Puts the next camera's header at the file position, even after the loop stopped early.
    return m_File.Seek(cameraEnd);
}

bool VX2DImportImpl::ReadRecords(const VDataFormatInfo& format, std::uint64_t end) {
    IDataHolder* holder = FindDataHolder(format.GetTypeId());
    const std::uint64_t smallest = format.GetSmallestRecord();
    // Without a holder for this type nothing is read, and the caller seeks past the block.
    while (holder && m_File.Tell() < end) {
        const std::uint64_t start = m_File.Tell();
        // With a smallest record of 16 bytes, a block of 100 bytes can end with 4 that are not a
        // record.
        if (end - start < smallest) break;  // The rest fills the block up.
        holder->ReadDatum(m_File, format.GetFields());
        // A record that takes no bytes would repeat forever, and one that passes `end` has read
        // bytes of the next block.
        if (m_File.Tell() == start || m_File.Tell() > end) return false;
    }
    return true;
}

bool VX2DImportImpl::ReadFrameInfo() {
    // False only says that the header announced no such record; no message is kept.
    if (!m_State.m_FrameInfoFormat) return false;
    m_FrameInfoHolder.ReadDatum(m_File, m_State.m_FrameInfoFormat->GetFields());
    return true;
}

void VX2DImportImpl::ReportError(const char* message) {
    VANTRACE_INFO("X2DImport", message);
    m_Errors.emplace_back(message);
}

// Returns false so that a caller can report and give up in one expression.
bool VX2DImportImpl::Fail(const std::string& message) {
    ReportError(message.c_str());
    return false;
}
