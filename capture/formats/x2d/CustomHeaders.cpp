/*
 * Reads and writes two blocks that describe themselves: a format lists the ids and sizes of the
 * fields, and a record with their values follows. Reading goes by the format found in the file, so
 * fields may come in another order, be missing or be unknown. Writing uses a fixed format, whose
 * order the values must follow. The camera list is a block within a block: one variable-sized
 * field holds a format, a count and the camera records.
 */
#include "capture/formats/x2d/CustomHeaders.h"

#include <algorithm>
#include <locale>
#include <sstream>

#include "capture/formats/x2d/DataFormat.h"

namespace {

constexpr std::int32_t kVariable = VDataFieldInfo::kVariable;

// Written at the head of each format; the readers here go by the field ids alone.
enum EType : std::uint16_t {
    ECameraBlock = 0xCFAB,
    ECameraRecord = 0xCFAA,
    ETimecodeBlock = 0x5CAA
};

// These ids are stored in files, so changing one makes the readers skip that field in existing
// files. `EHeaderValue` and `ECameraList` belong to the camera block, `ETimecodeText` to the
// timecode block and the rest to a camera record.
enum EField : std::uint16_t {
    EWidth = 0xAA00,
    EHeight = 0xAA01,
    EId = 0xAA02,
    EAspectRatio = 0xAA03,
    EHeaderValue = 0xAA05,
    ECameraList = 0xAA06,
    EIndex = 0xAA07,
    EName = 0xAA08,
    ECode = 0xAA09,
    EEntries = 0xAA10,
    ECameraValue = 0xAA11,
    EName2 = 0xAA12,
    ETimecodeText = 0x5C01,
};

// A new stream takes the global locale, whose digit grouping could change how numbers parse, hence
// the classic one.
std::istringstream NumberStream(const std::string& text) {
    std::istringstream in(text);
    in.imbue(std::locale::classic());
    return in;
}

std::vector<VCameraInfoEntry> ParseEntries(const std::string& text) {
    auto in = NumberStream(text);
    std::size_t count = 0;
    in >> count;
    // The count comes from the file, so the length of the text caps the allocation. No real entry
    // is lost, as each needs more than one character. Entries beyond the end of the text stay
    // zeros.
    std::vector<VCameraInfoEntry> entries(std::min(count, text.size()));
    for (VCameraInfoEntry& entry : entries) {
        for (std::uint32_t& number : entry) in >> number;
    }
    return entries;
}

// One entry of 1 to 5 gives "1 1 2 3 4 5 ", and an empty list gives "0 ", which `ParseEntries`
// reads back.
std::string FormatEntries(const std::vector<VCameraInfoEntry>& entries) {
    std::string text = std::to_string(entries.size()) + ' ';
    for (const VCameraInfoEntry& entry : entries) {
        for (const std::uint32_t number : entry) text += std::to_string(number) + ' ';
    }
    return text;
}

VCameraInfo ReadCamera(X2D::VFile& file, const VDataFields& fields, std::int32_t position) {
    // The place in the list serves as id and index when the file gives neither.
    VCameraInfo camera{.m_Id = position, .m_Index = position};
    // A case that returns false must not have read anything, because `ReadRecord` then skips the
    // whole field.
    X2D::ReadRecord(file, fields, [&](const VDataFieldInfo& field) {
        switch (field.m_Id) {
            case EWidth: return X2D::ReadField(file, field, camera.m_Width);
            case EHeight: return X2D::ReadField(file, field, camera.m_Height);
            case EId: return X2D::ReadField(file, field, camera.m_Id);
            case EIndex: return X2D::ReadField(file, field, camera.m_Index);
            case EAspectRatio: return X2D::ReadField(file, field, camera.m_AspectRatio);
            case EName: return X2D::ReadField(file, field, camera.m_Name);
            case ECode: return X2D::ReadField(file, field, camera.m_Code);
            case ECameraValue: return X2D::ReadField(file, field, camera.m_CameraValue);
            case EName2: return X2D::ReadField(file, field, camera.m_Name2);
            case EEntries: camera.m_Entries = ParseEntries(X2D::ReadText(file)); return true;
            default: return false;
        }
    });
    if (camera.m_Name2.empty()) camera.m_Name2 = camera.m_Name;
    return camera;
}

std::vector<VCameraInfo> ReadCameraList(X2D::VFile& file) {
    // The length is not needed, since the format and the count tell where the list ends.
    X2D::Skip(file, X2D::kLengthSize);
    VDataFormatInfo format;
    format.Read(file);
    const auto count = X2D::Read<std::uint32_t>(file);
    std::vector<VCameraInfo> cameras;
    if (!X2D::Require(file, count)) return cameras;
    while (cameras.size() < count && !X2D::HasOverrun(file)) {
        const std::uint64_t start = file.Tell();
        cameras.push_back(ReadCamera(file, format.GetFields(), std::ssize(cameras)));
        // A record without bytes would let a huge count add cameras while the file stands still.
        if (file.Tell() == start) X2D::GiveUp(file);
    }
    return cameras;
}

void WriteCameraList(ofstream64& out, const std::vector<VCameraInfo>& cameras) {
    // Order and sizes must match the writes in the loop below, or readers take the wrong bytes for
    // every later field.
    const VDataFields fields = {{EWidth, 4},        {EHeight, 4},          {EId, 4},
                                {EIndex, 4},        {EAspectRatio, 8},     {EName, kVariable},
                                {ECode, 4},         {EEntries, kVariable}, {ECameraValue, 8},
                                {EName2, kVariable}};
    VDataFormatInfo(ECameraRecord, fields).Write(out);
    X2D::Write<std::uint32_t>(out, cameras.size());
    for (const VCameraInfo& camera : cameras) {
        X2D::Write(out, camera.m_Width);
        X2D::Write(out, camera.m_Height);
        X2D::Write(out, camera.m_Id);
        X2D::Write(out, camera.m_Index);
        X2D::Write(out, camera.m_AspectRatio);
        X2D::WriteText(out, camera.m_Name);
        X2D::Write(out, camera.m_Code);
        X2D::WriteText(out, FormatEntries(camera.m_Entries));
        X2D::Write(out, camera.m_CameraValue);
        X2D::WriteText(out, camera.m_Name2);
    }
}

}  // namespace

void VCameraInfoHeader::Read(X2D::VFile& file) {
    VDataFormatInfo format;
    format.Read(file);
    // A field that the file lacks leaves the earlier value in `m_Info`.
    X2D::ReadRecord(file, format.GetFields(), [&](const VDataFieldInfo& field) {
        switch (field.m_Id) {
            case EHeaderValue: return X2D::ReadField(file, field, m_Info.m_HeaderValue);
            case ECameraList: m_Info.m_Cameras = ReadCameraList(file); return true;
            default: return false;
        }
    });
}

void VCameraInfoHeader::Write(ofstream64& out) const {
    VDataFormatInfo(ECameraBlock, {{EHeaderValue, 8}, {ECameraList, kVariable}}).Write(out);
    X2D::Write(out, m_Info.m_HeaderValue);

    const std::int64_t start = out.Tell();
    // Holds the place of the length, which is known only once the list is written.
    X2D::Write<std::uint32_t>(out, 0);
    WriteCameraList(out, m_Info.m_Cameras);
    const std::int64_t end = out.Tell();
    out.Seek(start);
    // Counted from `start`, so the length includes its own bytes.
    X2D::Write<std::uint32_t>(out, end - start);
    // Without this, whatever is written next would overwrite the list.
    out.Seek(end);
}

void VStartTimecodeHeader::Read(X2D::VFile& file) {
    VDataFormatInfo format;
    format.Read(file);
    X2D::ReadRecord(file, format.GetFields(), [&](const VDataFieldInfo& field) {
        // The id is tested first, so other fields are declined unread and then skipped.
        return field.m_Id == ETimecodeText && X2D::ReadField(file, field, m_Timecode);
    });
}

void VStartTimecodeHeader::Write(ofstream64& out) const {
    VDataFormatInfo(ETimecodeBlock, {{ETimecodeText, kVariable}}).Write(out);
    X2D::WriteText(out, m_Timecode);
}

bool VStartTimecodeHeader::GetStartTimecode(VTimecode& timecode) const {
    if (m_Timecode.empty()) return false;
    // A text that does not parse still overwrites `timecode`, with an invalid value; only an empty
    // text leaves it alone.
    NumberStream(m_Timecode) >> timecode;
    return timecode.IsValid();
}

void VStartTimecodeHeader::SetStartTimecode(const VTimecode& timecode) {
    // An unset timecode becomes "255 255 255 255 65535 0 4294967295 65535", which is not empty but
    // reads back as invalid.
    m_Timecode = (std::ostringstream() << timecode).str();
}
