// The import that aligns channels by the counter burnt into each one's start frame.

#include <algorithm>
#include <atomic>
#include <ranges>

#include "capture/data/CaptureFileInfo.h"
#include "capture/data/CounterReader.h"
#include "capture/data/DataManagerUtils.h"
#include "capture/import/CaptureRows.h"
#include "capture/import/DataManagerImport.h"
#include "capture/vesk/BurnIn.h"
#include "capture/vesk/CapturePrefix.h"
#include "capture/vesk/RecordSearch.h"
#include "capture/vesk/video/GopCacheQuarnel.h"
#include "libs/diagnostics/Log.h"
#include "libs/parallel/ForEach.h"

namespace Fenra {
namespace {

constexpr const char* kTitle = "ImportVeskFiles";
constexpr std::uint64_t kOldestBundleVersion = 201210171306;

struct VCaptureFile : VRecordedChannel {
    /// How many pictures the recorder took until it was stopped, and in the time of how many
    /// frames.
    std::size_t m_PictureCount = 0;
    std::size_t m_FrameCount = 0;

    /// The recorder or a copy stopped before the take's end was written.
    bool m_IsCutOff = false;
    /// The frames of the take that lie before the end of the file.
    std::size_t m_FramesRecorded = 0;
    /// The first frame from which on no picture shows a readable counter.
    std::optional<std::size_t> m_FirstUnread;
};

template <class... Arguments>
bool Fail(const char* format, const Arguments&... arguments) {
    VANTRACE_ERROR("Fenra", format, kTitle, arguments...);
    return false;
}

bool ReadHeaders(VCaptureFile& file) {
    const VFileDescriptor descriptor(FileOpen64(file.m_Name.c_str(), O_RDONLY));
    VVeskCaptureFileHeader stored;
    bool lastFrameReadable = false;
    if (!VeskReadCaptureFilePrefix(descriptor.Get(), stored, file.m_Header, &file.m_Properties,
                                   lastFrameReadable, true, true)) {
        return Fail("%s | Unable to read capture file header [%s]", file.m_Name);
    }
    file.m_IsCutOff = stored.m_StopCaptureFrameNumber != file.m_Header.m_StopCaptureFrameNumber;
    const auto firstFrame = ReadFirstFrameHeader(descriptor.Get(), file.m_Header);
    if (!firstFrame) return Fail("%s | Unable to read first frame header [%s]", file.m_Name);
    file.m_FirstFrame = *firstFrame;
    if (!TryParse(GetValueOr(file.m_Properties, "this_capture.channel_number"), file.m_Channel)) {
        return Fail("%s | Could not read 'this_capture.channel_number' from vesk file.");
    }
    if (!GetFrameCountBurnInPosition(file.m_Properties, file.m_Channel, file.m_BurnInX,
                                     file.m_BurnInY)) {
        return Fail("%s | Unable to read burn-in number location in [%s]", file.m_Name);
    }
    return true;
}

bool AreOfOneTake(const std::vector<VCaptureFile>& files) {
    std::set<std::uint32_t> uids;
    for (const VCaptureFile& file : files) uids.insert(file.m_Header.m_Uid);
    VANTRACE_DEBUG("Fenra", "%s | Uids okay : %d", kTitle, uids.size() == 1);
    if (files.empty()) return Fail("%s | No capture files were given.");
    return uids.size() == 1 || Fail("%s | The capture files are of different takes.");
}

bool IsRecorderSupported(const VCaptureFile& file) {
    const std::uint64_t version = file.GetRecorderVersion();
    const bool isSupported = version >= kOldestBundleVersion;
    VANTRACE_DEBUG("Fenra", "%s | System Bundle Version [%d] okay : %d", kTitle, version,
                   isSupported);
    return isSupported ||
           Fail("%s | [%s] was written by an unsupported version of the recorder.", file.m_Name);
}

void WarnOfEarlyStart(const VCaptureFile& file) {
    const std::uint32_t start = file.m_Header.m_StartCaptureFrameNumber;
    if (start >= file.m_FirstFrame.m_FrameNumber) return;
    VANTRACE_WARN("Fenra",
                  "%s | Header.m_StartCaptureFrameNumber (%d) < FirstFrame.m_FrameNumber (%d)",
                  kTitle, start, file.m_FirstFrame.m_FrameNumber);
}

/// The recorder numbers the pictures of all its cameras alike, but may start them one by one. The
/// take begins where the last of them does, or where it begins in a project that has it already.
void AlignStarts(std::vector<VCaptureFile>& files, std::optional<std::uint32_t> known) {
    const auto startOf = [](const VCaptureFile& file) {
        return file.m_Header.m_StartCaptureFrameNumber;
    };
    const auto [first, last] = std::ranges::minmax(files | std::views::transform(startOf));
    const std::uint32_t start = known.value_or(last);
    if (first < start) {
        VANTRACE_WARN("Fenra",
                      "%s | The cameras started at different times. The take begins with the last "
                      "of them, at frame number [%d], and leaves [%d] earlier frames out.",
                      kTitle, start, start - first);
    }
    for (VCaptureFile& file : files) {
        file.m_Header.m_StartCaptureFrameNumber = start;
        file.m_FirstFrame.m_StartCaptureFrameNumber = start;
    }
}

/// Where the project's first take begins, if the take with the identifier `uid` is that one. It
/// counts as such where the first take's file cannot be read now.
std::optional<std::uint32_t> GetStartOfTake(const VDatabase& database, std::uint32_t uid) {
    const auto& captures = database.GetImageFileSpecs().rows;
    if (captures.empty() || database.m_TimecodeData.empty()) return std::nullopt;
    const auto header = ReadCaptureFileInfo(captures.begin()->value.GetPath()).Header;
    if (header && header->m_Uid != uid) return std::nullopt;
    const VTimecodeData& clock = database.m_TimecodeData.front();
    if (clock.BurnInFrame0 == VTimecodeData().BurnInFrame0) return std::nullopt;
    return clock.StartCaptureFrameNumber;
}

std::uint32_t StopFrameNumber(const VVeskCaptureFileHeader& header) {
    const std::uint32_t stop = header.m_StopCaptureFrameNumber;
    if (header.m_Completed == CaptureFileHeaderStatus_COMPLETED && stop != 0) return stop;
    VANTRACE_DEBUG(
        "Fenra",
        "%s | Unfinished file  Header.m_Completed=[%d] Header.m_StopCaptureFrameNumber=[%d]",
        kTitle, CaptureFileHeaderStatusName(header.m_Completed), stop);
    return header.m_LastGuaranteedFrameNumber;
}

/// Finds the frames that are missing in the file, and those that are missing at its end. A longer
/// channel makes the take go on beyond this one's own end, so it looks at all of the file.
void FindLosses(VCaptureFile& file, VVeskGopCacheQuarnel& cache, const VCounterReader& counter) {
    const auto records = static_cast<int>(cache.GetNumberOfFrames());
    const bool isLastWhole = cache.GotoFrame(records - 1) != nullptr;
    const int last = records - 1 - !isLastWhole - VVeskGopCacheQuarnel::kPictureDelay;
    int lastRead = last;
    const auto drops =
        counter.FindDrops(file.m_StartOffset, file.m_FirstCounter, file.m_CounterStep, lastRead);
    if (drops) file.m_Drops = *drops;
    const auto frameOf = [&](int index) {
        return std::max(index - file.m_StartOffset, 0) + file.m_Drops.size();
    };
    file.m_FramesRecorded = frameOf(last + 1);
    const int unread = drops ? lastRead + 1 : file.m_StartOffset;
    if (const auto picture = cache.FindPicture(unread + VVeskGopCacheQuarnel::kPictureDelay)) {
        file.m_FirstUnread = frameOf(*picture - VVeskGopCacheQuarnel::kPictureDelay);
    }

    file.m_FrameCount = file.m_PictureCount;
    for (const int dropped : file.m_Drops) {
        file.m_FrameCount += std::cmp_less(dropped - file.m_StartOffset, file.m_FrameCount);
    }
}

/// Finds where in the file the take begins, and how long it is. A file without any whole picture
/// keeps a picture count of 0: the other cameras can do without it.
bool LocateTake(VCaptureFile& file) {
    const std::int64_t first = file.m_Header.m_FirstFrameNumber;
    const std::int64_t start = file.m_Header.m_StartCaptureFrameNumber;
    const std::int64_t stop = StopFrameNumber(file.m_Header);
    if (stop < start) {
        return Fail("%s | The capture stops (%d) before it starts (%d) in [%s]", stop, start,
                    file.m_Name);
    }

    VVeskGopCacheQuarnel cache(file.m_Name);
    auto index = static_cast<int>(start - first);
    file.m_StartOffset = index;
    // Damage at the start moves `index` on.
    const VCounterReader counter(cache, file.m_BurnInX, file.m_BurnInY);
    const std::optional<int> read = counter.ReadFrom(index);
    if (!read) {
        VANTRACE_DEBUG("Fenra", "No frame found at %d.", index);
        return index >= 0 || Fail("%s | [%s] lacks the start of the take.", file.m_Name);
    }
    VANTRACE_DEBUG("Fenra", "%s | Burn-in number for channel[%d] = %d", kTitle, file.m_Channel,
                   *read);
    if (*read < 0) return Fail("%s | Unable to read the burn-in number in [%s]", file.m_Name);
    const auto picture = cache.GotoFrameWithOffset(index);
    file.m_Width = picture->m_Image.getWidth();
    file.m_Height = picture->m_Image.getHeight();

    // The picture at a frame's record may be early or late; its counter tells by how much.
    const std::int64_t number = first + index;
    file.m_CounterStep = file.m_FirstFrame.GetCounterStep(number, *read);
    file.m_FirstCounter = static_cast<int>(start * file.m_CounterStep);
    const std::int64_t lag = number - *read / file.m_CounterStep;
    std::int64_t offset = start - first + lag;
    // Frames that were dropped at the start can put it before the file's first picture.
    constexpr int kFirstPicture = -VVeskGopCacheQuarnel::kPictureDelay;
    if (offset < kFirstPicture &&
        counter.Read(kFirstPicture).value_or(file.m_FirstCounter) < file.m_FirstCounter) {
        offset = kFirstPicture;
    }
    const std::int64_t position = offset + VVeskGopCacheQuarnel::kPictureDelay;
    const std::int64_t records = cache.GetNumberOfFrames();
    if (position < 0 || position >= records || stop - first >= records) {
        return Fail("%s | The capture (%d to %d, burn-in number %d) lies outside the file [%s]",
                    start, stop, *read, file.m_Name);
    }
    // Frames that were dropped in between put that off the mark.
    file.m_StartOffset = counter.Find(file.m_FirstCounter, static_cast<int>(offset),
                                      static_cast<int>(std::abs(lag)));
    file.m_PictureCount = stop - start + 1;
    FindLosses(file, cache, counter);
    return true;
}

void WarnOfLosses(const VCaptureFile& file, std::size_t frameCount) {
    const std::string camera = file.GetSensorName();
    if (file.m_PictureCount == 0) {
        VANTRACE_WARN("Fenra", "%s | Camera [%s] has no pictures: none in [%s] can be decoded.",
                      kTitle, camera, file.m_Name);
        return;
    }
    if (!file.m_Drops.empty()) {
        VANTRACE_WARN("Fenra",
                      "%s | Camera [%s] dropped [%d] frames, the first of them frame [%d].", kTitle,
                      camera, file.m_Drops.size(), *file.m_Drops.begin() - file.m_StartOffset);
    }
    if (file.m_FirstUnread && *file.m_FirstUnread < frameCount) {
        VANTRACE_WARN("Fenra",
                      "%s | Camera [%s] shows no readable frame numbers from frame [%d] on. It is "
                      "out of step after any frame that it dropped there.",
                      kTitle, camera, *file.m_FirstUnread);
    }
    if (file.m_FramesRecorded < frameCount) {
        VANTRACE_WARN("Fenra", "%s | Camera [%s] has no pictures from frame [%d] on: [%s] ends.",
                      kTitle, camera, file.m_FramesRecorded, file.m_Name);
    } else if (file.m_IsCutOff && file.m_FrameCount == frameCount) {
        VANTRACE_WARN("Fenra", "%s | Camera [%s] was cut off: the take ends with frame [%d].",
                      kTitle, camera, frameCount - 1);
    }
}

/// As the longest channel tells. One that dropped frames was stopped later, at the same picture.
std::size_t CountFrames(const std::vector<VCaptureFile>& files) {
    const auto length = [](const VCaptureFile& file) {
        return std::pair(file.m_PictureCount, -static_cast<std::int64_t>(file.m_FrameCount));
    };
    return std::ranges::max_element(files, {}, length)->m_FrameCount;
}

void AddTake(const std::shared_ptr<VDatabase>& database, std::vector<VCaptureFile>& files) {
    const std::size_t frameCount = CountFrames(files);
    VANTRACE_DEBUG("Fenra", "%s | NFrames %d  ", kTitle, frameCount);
    AddSequence(database, frameCount, "add sequence");
    for (VCaptureFile& file : files) {
        const int end = file.m_StartOffset + static_cast<int>(frameCount);
        file.m_Drops.erase(file.m_Drops.lower_bound(end), file.m_Drops.end());
    }

    for (const VCaptureFile* file : InChannelOrder(files)) {
        VANTRACE_INFO("Fenra", "%s | Add sequence [%s], multifile [%d], offset [%d]", kTitle,
                      file->m_Name, 0, file->m_StartOffset);
        const SensorId id = AddSensor(*database, *file);
        if (!file->m_Drops.empty()) database->GetImageSequenceDrops().add(id, file->m_Drops);
        WarnOfLosses(*file, frameCount);
    }
}

}  // namespace

bool DataManagerImport::ImportVeskFiles(const std::vector<std::string>& names,
                                        tmv_progress progress, bool& usedBurnInNumbers,
                                        bool& lockpinsAllZero,
                                        TVeskPropertyMap& firstFileProperties) {
    usedBurnInNumbers = true;
    lockpinsAllZero = true;

    progress.update(0.0, "Import .vesk files");
    std::vector<VCaptureFile> files;
    for (const std::string& name : names) files.push_back({{.m_Name = name}});
    if (!std::ranges::all_of(files, ReadHeaders)) return false;
    progress.update(1.0);

    if (!files.empty()) firstFileProperties = files.front().m_Properties.GetValues();
    if (!AreOfOneTake(files) || !IsRecorderSupported(files.front())) return false;
    std::ranges::for_each(files, WarnOfEarlyStart);
    AlignStarts(files, GetStartOfTake(*m_Database, files.front().m_Header.m_Uid));
    std::atomic<bool> areLocated = true;
    quarnel::parallel::forEach(files.size(), quarnel::parallel::availableThreads(),
                               [&](std::size_t i) {
                                   if (!LocateTake(files[i])) areLocated = false;
                               });
    if (!areLocated) return false;
    const auto hasPictures = [](const VCaptureFile& file) { return file.m_PictureCount > 0; };
    const auto located = std::ranges::find_if(files, hasPictures);
    if (located == files.end()) {
        return Fail("%s | Unable to decode the first frame of the take in [%s]",
                    files.front().m_Name);
    }

    const VScopedCompoundEdit edit(m_Database, "Import vesk files");
    AddTake(m_Database, files);
    if (!IsFirstTake(*m_Database)) return true;

    VTimecodeData timecode;
    const VCaptureFile& first = files.front();
    DataManagerUtils::ReadTimecodeData(firstFileProperties, first.m_FirstFrame, timecode);
    // Cameras that come later are aligned by these, also where the frame rate is not known.
    CopyClock(first.m_FirstFrame, timecode);
    timecode.BurnInFrame0 = located->m_FirstCounter;
    m_Database->SetTimecodeData(timecode);
    ImportBlobParameters(firstFileProperties);
    return true;
}

}  // namespace Fenra
