// The import that asks the recorder's lock pins which channels have dropped frames.

#include <algorithm>
#include <ranges>

#include "capture/data/CounterReader.h"
#include "capture/data/DataManagerUtils.h"
#include "capture/import/CaptureRows.h"
#include "capture/import/DataManagerImport.h"
#include "capture/import/ImportedTimecode.h"
#include "capture/vesk/CaptureHeader.h"
#include "capture/vesk/video/GopCacheQuarnel.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

using VDecodedFrame = VVeskGopCacheQuarnel::VDecodedFrame;

constexpr const char* kLog = "Fenra.ImportVeskFiles";
// The bound itself is refused too, and so is a file that states no version, since that reads as 0.
constexpr std::uint64_t kLastUnsupportedBundleVersion = 201207181632;
constexpr double kProgressAfterHeaders = 0.2;
constexpr double kProgressAfterDrops = 0.95;

constexpr const char* kPositionX = "FrameCountBurnIn.PosX";
constexpr const char* kPositionY = "FrameCountBurnIn.PosY";
// The offsets are relative to the first file's position, and the channel number completes the
// name.
constexpr const char* kChannelOffsetX = "FrameCountBurnIn.Channel%dOffsetX";
constexpr const char* kChannelOffsetY = "FrameCountBurnIn.Channel%dOffsetY";

// The fields are filled in stages: ReadHeaders finds start and stop, DecodeStartFrame opens the
// cache and sets the first frame and channel, ReadLockPins adds the last pin, and ReadCounter the
// counter values. A method here may be called only after the stages that set what it uses;
// GetCounter, for one, dereferences `m_Cache`.
struct VChannelFile : VRecordedChannel {
    std::unique_ptr<VVeskGopCacheQuarnel> m_Cache;
    int m_Stop = 0;  ///< The take's last frame, counted from the file's first.
    int m_StopLockPin = 0;

    VCounterReader GetCounter() const { return {*m_Cache, m_BurnInX, m_BurnInY}; }
    /// The burnt-in number at the take's start, in frames.
    int GetInstant() const { return m_FirstCounter / m_CounterStep; }
    bool HasLockPins() const { return m_FirstFrame.m_LockPin != 0 || m_StopLockPin != 0; }
    bool LostLock() const { return m_FirstFrame.m_LockPin != m_StopLockPin; }
    // Dropped frames keep their place in the sequence and so are counted. A start of 10, a stop of
    // 109 and 3 drops give 3 + 109 - 10 + 1 = 103.
    std::int64_t GetFrameCount() const { return std::ssize(m_Drops) + m_Stop - m_StartOffset + 1; }
};

using TFiles = std::vector<VChannelFile>;

// Returns false so that a caller can log and give up in one statement.
template <class... Arguments>
bool Fail(const char* format, const Arguments&... arguments) {
    VANTRACE_ERROR(kLog, format, arguments...);
    return false;
}

// Turns the header's frame numbers into offsets from the file's first frame: with a first frame of
// 1000, a start of 1010 and a stop of 1500, the take runs from 10 to 500. A stop that is 0 or lies
// past the last guaranteed frame is replaced by that frame.
bool FindTakeInFile(VChannelFile& file) {
    const VVeskCaptureFileHeader& header = file.m_Header;
    std::uint32_t stop = header.m_StopCaptureFrameNumber;
    if (stop == 0 || stop > header.m_LastGuaranteedFrameNumber) {
        VANTRACE_WARN(kLog, "StopCaptureFrameNumber missing/suspicious for file [%s]", file.m_Name);
        stop = header.m_LastGuaranteedFrameNumber;
    }
    file.m_StartOffset =
        static_cast<int>(header.m_StartCaptureFrameNumber - header.m_FirstFrameNumber);
    file.m_Stop = static_cast<int>(stop - header.m_FirstFrameNumber);
    VANTRACE_INFO(kLog, "relative capture frames : start [%d], stop [%d]", file.m_StartOffset,
                  file.m_Stop);
    if (file.m_StartOffset > 0 && file.m_Stop >= file.m_StartOffset) return true;
    return Fail("The capture stops before it starts in [%s]", file.m_Name);
}

/// `firstFile` may be `file` itself.
bool ReadHeader(VChannelFile& file, const VChannelFile& firstFile) {
    const VFileDescriptor descriptor(FileOpen64(file.m_Name.c_str(), O_RDONLY));
    if (VeskCaptureHeader::ReadCaptureFileHeader(descriptor.Get(), file.m_Header,
                                                 &file.m_Properties, true, true) != 0) {
        return Fail("Unable to read capture file header [%s]", file.m_Name);
    }
    // ReadHeaders begins with the first file, which is compared with itself, so its header is
    // already there when the others are checked against it.
    if (file.m_Header.m_Uid != firstFile.m_Header.m_Uid) {
        return Fail(
            ".vesk files appear to come from different capture sessions (based on header UIDs)");
    }
    if (file.GetRecorderVersion() <= kLastUnsupportedBundleVersion ||
        file.m_Header.m_StartCaptureFrameNumber <= file.m_Header.m_FirstFrameNumber) {
        return Fail("Unsupported/corrupt .vesk file detected.");
    }
    return FindTakeInFile(file);
}

bool ReadHeaders(TFiles& files, tmv_progress progress) {
    for (std::size_t i = 0; i < files.size(); ++i) {
        if (progress.is_cancelled()) return false;
        progress.update(static_cast<double>(i) / files.size());
        if (!ReadHeader(files[i], files.front())) return false;
    }
    progress.update(1.0);
    // An empty list passes the loop untouched and must fail here, because later steps use the
    // first and last file.
    return !files.empty() || Fail("No capture files were given.");
}

std::shared_ptr<VDecodedFrame> Decode(VChannelFile& file, int index) {
    auto frame = file.m_Cache->GotoFrameWithOffset(index);
    if (!frame) Fail("Unable to read frame [%s] for .vesk file [%s]", index, file.m_Name);
    return frame;
}

bool DecodeStartFrame(VChannelFile& file) {
    file.m_Cache = std::make_unique<VVeskGopCacheQuarnel>(file.m_Name);
    constexpr int kDelay = VVeskGopCacheQuarnel::kPictureDelay;
    // FindPicture counts positions that lie `kPictureDelay` after the index that Decode takes, so
    // the delay is added for the search and taken off its result. If nothing is found, the start
    // frame itself is tried. `m_StartOffset` stays where it is even if another frame was decoded.
    const auto found = file.m_Cache->FindPicture(file.m_StartOffset + kDelay);
    const auto frame = Decode(file, found ? static_cast<int>(*found) - kDelay : file.m_StartOffset);
    if (!frame) return false;
    file.m_FirstFrame = frame->m_Header;
    file.m_Channel = static_cast<int>(frame->m_Header.m_ChannelNumber);
    file.m_Width = frame->m_Image.getWidth();
    file.m_Height = frame->m_Image.getHeight();
    return true;
}

// Only the take's last frame is decoded here; LostLock compares its pin with that of the frame
// from DecodeStartFrame.
bool ReadLockPins(VChannelFile& file) {
    const auto stopFrame = Decode(file, file.m_Stop);
    if (!stopFrame) return false;
    file.m_StopLockPin = stopFrame->m_Header.m_LockPin;
    VANTRACE_DEBUG(kLog, "Sequence [%s], Lockpins [%d, %d]", file.m_Name,
                   file.m_FirstFrame.m_LockPin, file.m_StopLockPin);
    return true;
}

void TakePositionsFromProject(TFiles& files, const VAppData& project) {
    const auto setting = [&](const std::string& name) {
        int value = 0;
        project.GetProperty(name, value);
        return std::int64_t{value};
    };
    const std::int64_t x = setting(kPositionX);
    const std::int64_t y = setting(kPositionY);
    VANTRACE_INFO(kLog, "Force frame burn-in location to [%d,%d]", x, y);
    for (VChannelFile& file : files) {
        file.m_BurnInX = x + setting(Vantrace::Format(kChannelOffsetX, file.m_Channel));
        file.m_BurnInY = y + setting(Vantrace::Format(kChannelOffsetY, file.m_Channel));
    }
}

// Positions 40 and 52 are stored as 40 with the offsets 0 and 12, which TakePositionsFromProject
// adds up again. The first file's own offset is therefore 0.
void StorePositionsInProject(const TFiles& files, VAppData& project) {
    const VChannelFile& first = files.front();
    project.SetProperty(kPositionX, first.m_BurnInX);
    project.SetProperty(kPositionY, first.m_BurnInY);
    for (const VChannelFile& file : files) {
        project.SetProperty(Vantrace::Format(kChannelOffsetX, file.m_Channel),
                            file.m_BurnInX - first.m_BurnInX);
        project.SetProperty(Vantrace::Format(kChannelOffsetY, file.m_Channel),
                            file.m_BurnInY - first.m_BurnInY);
    }
}

bool ReadPosition(VChannelFile& file) {
    return DataManagerUtils::ReadBurnInPosition(file.m_Name, file.m_Channel, file.m_BurnInX,
                                                file.m_BurnInY);
}

bool ReadCounter(VChannelFile& file) {
    int frame = file.m_StartOffset;
    const int number = file.GetCounter().ReadFrom(frame).value_or(-1);
    const VVeskFrameHeader& header = file.m_FirstFrame;
    // The first readable number may belong to a later frame, so it is counted back to the start.
    // With a start of 10, the number 248 read at frame 12 and a step of 2, the first counter is
    // 248 - 2 * 2 = 244. If none is read, these values come from -1, and the false result keeps
    // them from being used.
    file.m_CounterStep = header.GetCounterStep(header.m_FrameNumber, number);
    file.m_FirstCounter = number - (frame - file.m_StartOffset) * file.m_CounterStep;
    return number != -1 ||
           Fail("Could not read burn-in frame counter from sequence [%s]", file.m_Name);
}

// Moves each channel's start to the latest instant at which one of them begins. Counters may grow
// by different steps, so they are compared in frames: 244 at step 2 is instant 122, and 125 at
// step 1 is instant 125. The first channel is then 3 frames late, and the number 250 is looked for
// with its start offset plus 3.
void AlignByCounters(TFiles& files) {
    const auto [earliest, latest] =
        std::ranges::minmax(files | std::views::transform(&VChannelFile::m_FirstCounter));
    VANTRACE_INFO(kLog, "First frame burn-in numbers : min [%d], max [%d]", earliest, latest);

    const int start = std::ranges::max(files | std::views::transform(&VChannelFile::GetInstant));
    for (VChannelFile& file : files) {
        const int late = start - file.GetInstant();
        // This must come after `late`, which is worked out from the old counter. From now on
        // GetInstant gives `start` for this channel, and FindDrops begins at the new number.
        file.m_FirstCounter = start * file.m_CounterStep;
        // Frames that were dropped in between bring the instant nearer.
        file.m_StartOffset =
            file.GetCounter().Find(file.m_FirstCounter, file.m_StartOffset + late, late);
    }
}

// Nothing is shifted here. The import goes on with the channels as they are, and the log names
// those whose lock pin changed.
void ReportUnaligned(const TFiles& files) {
    const auto numberOf = [](const VChannelFile& file) { return file.m_FirstFrame.m_FrameNumber; };
    const auto [earliest, latest] = std::ranges::minmax(files | std::views::transform(numberOf));
    VANTRACE_INFO(kLog, "First frame vesk frame numbers : min [%d], max [%d]", earliest, latest);

    if (std::ranges::none_of(files, &VChannelFile::LostLock)) return;
    VANTRACE_ERROR(kLog, "Cannot automatically correct dropped frames!");
    for (const VChannelFile& file : files | std::views::filter(&VChannelFile::LostLock)) {
        VANTRACE_ERROR(kLog, "  Sequence [%s], Lockpins : first [%d], last [%d]", file.m_Name,
                       file.m_FirstFrame.m_LockPin, file.m_StopLockPin);
    }
}

// Runs after AlignByCounters, since the search begins at the shared start. A channel whose numbers
// cannot be read keeps an empty set of drops, and the import continues.
void FindDrops(TFiles& files, tmv_progress progress) {
    // Held as a double so that the progress is a fraction: the first of 4 suspects reports 0.25.
    // With no suspects the loop does not run, so nothing is divided by 0.
    const double suspects = std::ranges::count_if(files, &VChannelFile::LostLock);
    int done = 0;
    for (VChannelFile& file : files | std::views::filter(&VChannelFile::LostLock)) {
        VANTRACE_WARN("Fenra",
                      "ImportVeskFiles | Using burn-in frame numbers to detect dropped frames in "
                      "sequence [%s]",
                      file.m_Name);
        // Starts as the take's last frame. Whatever the search leaves in it is not used, and
        // `m_Stop` keeps its value.
        int lastRead = file.m_Stop;
        const auto drops = file.GetCounter().FindDrops(file.m_StartOffset, file.m_FirstCounter,
                                                       file.m_CounterStep, lastRead);
        if (drops) {
            file.m_Drops = *drops;
        } else {
            VANTRACE_WARN("Fenra", "ImportVeskFiles | Could not read burn-in numbers on frames");
        }
        progress.update(++done / suspects, "Checking for frame drops");
    }
}

}  // namespace

// Everything that can fail or be cancelled works on `files` alone, and the project is first
// written to inside the compound edit near the end. The order matters: headers give the take's
// limits, start frames the channel numbers, lock pins decide whether counters are needed, and
// positions must be known before a counter can be read.
bool DataManagerImport::ImportVeskFiles(const std::vector<std::string>& names,
                                        tmv_progress progress, bool& usedBurnInNumbers,
                                        bool& lockpinsAllZero, bool forceBurnInLocation) {
    using std::ranges::all_of;
    usedBurnInNumbers = false;

    progress.update(0.0, "Import .vesk files");
    TFiles files;
    for (const std::string& name : names) files.push_back({{.m_Name = name}});
    if (!ReadHeaders(files, progress.sub_progress(0.0, kProgressAfterHeaders))) return false;
    if (!all_of(files, DecodeStartFrame)) return false;
    VTimecodeData timecode =
        MakeTimecodeRecord(files.front().m_FirstFrame, files.back().m_Properties);

    if (progress.is_cancelled() || !all_of(files, ReadLockPins)) return false;
    lockpinsAllZero = std::ranges::none_of(files, &VChannelFile::HasLockPins);
    VANTRACE_DEBUG(kLog, "LockpinsAllZero [%s], LockpinDisagreements [%d]",
                   lockpinsAllZero ? "true" : "false",
                   std::ranges::count_if(files, &VChannelFile::LostLock));

    if (forceBurnInLocation) TakePositionsFromProject(files, *m_AppData);
    // Evaluated from left to right. Without lock pins no position or counter is read, and forced
    // positions skip ReadPosition, which would overwrite them. A single unreadable channel makes
    // this false for the whole take, so channels are not aligned in part.
    usedBurnInNumbers = !lockpinsAllZero && (forceBurnInLocation || all_of(files, ReadPosition)) &&
                        all_of(files, ReadCounter);
    if (usedBurnInNumbers) {
        AlignByCounters(files);
        // After alignment the first value is in frames and the second in counter units: at instant
        // 125 with a step of 2 they are 125 and 250.
        timecode.StartCaptureFrameNumber = files.front().GetInstant();
        timecode.BurnInFrame0 = files.front().m_FirstCounter;
        FindDrops(files, progress.sub_progress(kProgressAfterHeaders, kProgressAfterDrops));
    } else {
        timecode.BurnInFrame0 = VTimecodeData().BurnInFrame0;
        ReportUnaligned(files);
    }

    const std::int64_t frameCount =
        std::ranges::min(files | std::views::transform(&VChannelFile::GetFrameCount));
    VANTRACE_DEBUG("Fenra.ImportVeskFrames", "NFrames %d  ", frameCount);
    // Alignment can move a start past its stop: 120 and 109 give -10 frames. This has to be caught
    // before AddSequence, whose count is unsigned.
    if (frameCount <= 0) return Fail("The .vesk files have no frame in common.");
    if (progress.is_cancelled()) return false;

    // Encloses the edit that AddSequence opens and the sensor rows, so that they are undone
    // together.
    const VScopedCompoundEdit edit(m_Database, "Import vesk files");
    AddSequence(m_Database, frameCount, "add sequence");
    for (const VChannelFile* file : InChannelOrder(files)) {
        VANTRACE_INFO(kLog, "Add sequence [%s], multifile [%d], offset [%d]", file->m_Name, 0,
                      file->m_StartOffset);
        const SensorId id = AddSensor(*m_Database, *file);
        m_Database->GetImageSequenceDrops().add_or_edit(id, file->m_Drops);
    }
    // Forced positions were taken from these same properties, so there is nothing to write back.
    if (usedBurnInNumbers && !forceBurnInLocation) StorePositionsInProject(files, *m_AppData);
    // AddSequence has run by now, so a count of one means this take. A later take leaves the
    // project's clock and detector settings as they are.
    if (IsFirstTake(*m_Database)) {
        m_Database->SetTimecodeData(timecode);
        ImportBlobParameters(names.front());
    }
    progress.update(1.0);
    return true;
}

}  // namespace Fenra
