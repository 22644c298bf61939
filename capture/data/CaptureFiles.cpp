/*
 * Connects a project to its capture files: finds moved files again, reads headers and burn-in
 * settings, rebuilds the timecode record and looks for lost frames through the number burnt into
 * the pictures. File access goes through ReadCaptureFileInfo, whose properties are then queried by
 * name with the small getters at the end. RepairTimecode opens the stored path, so
 * ResolveImageFilePaths belongs before it when a project has moved. CheckFrameDrops works apart
 * from this, on decoded frames from a cache, and takes the burn-in position from its caller.
 */
#include <iostream>

#include "capture/data/CaptureFileInfo.h"
#include "capture/data/CapturePaths.h"
#include "capture/data/CounterReader.h"
#include "capture/data/DataManager.h"
#include "capture/vesk/BurnIn.h"
#include "capture/vesk/properties/Property.h"
#include "libs/diagnostics/Log.h"
#include "libs/multiview/progress/tmv_progress.h"

namespace Fenra {
namespace {

// Stands for a coordinate that the properties lack, so a stored -1 counts as missing too.
constexpr int kNoPosition = -1;

// Channel 0 and the field "pos.x" give "hardware.fpga.framecount_burn_in.0.pos.x".
std::string BurnInProperty(int channel, const char* field) {
    return "hardware.fpga.framecount_burn_in." + std::to_string(channel) + '.' + field;
}

bool IsBurnInEnabled(const TPropertyTexts& properties, int channel) {
    // A missing property counts as off through the fallback 0, and so does a value other than 1.
    return DataManagerUtils::GetIntProperty(properties, BurnInProperty(channel, "enabled"), 0) == 1;
}

/// A recorder may run at a rate that has no code.
bool IsComplete(const VTimecodeData& record) {
    return record.TimecodeStandard != ETimecodeStandardUndefined &&
           (record.SystemFrameRate != EFenraFrameRateInvalid ||
            !record.SystemFrameRateProperty.empty());
}

/// The number burnt into the first camera's first picture, that of frame `frameNumber`.
std::optional<int> ReadFirstCounter(const VDataManager& project, const VCaptureFileInfo& file,
                                    std::int64_t frameNumber) {
    // FirstFrame must be set, which RepairTimecode checks beforehand. The channel in the frame
    // header selects the burn-in settings, since their property names carry a channel number.
    int x = 0, y = 0;
    const auto channel = static_cast<int>(file.FirstFrame->m_ChannelNumber);
    if (!DataManagerUtils::ReadBurnInPosition(file.Properties, channel, x, y)) return std::nullopt;
    const int number = ReadBurnInCounter(
        project.GetImage(project.FrameIdFromIndex(0), project.SensorIdFromIndex(0)), x, y);
    // A negative reading means that no number could be made out.
    if (number < 0) return std::nullopt;
    return file.FirstFrame->GetWholeCounter(frameNumber, number);
}

void LogTimecodeData(const VTimecodeData& record) {
    VANTRACE_DEBUG("Fenra", "m_LtcRateProperty %s", record.LtcRateProperty);
    VANTRACE_DEBUG("Fenra", "m_SystemFrameRate %s", record.SystemFrameRateProperty);
    LogClock(record);
}

}  // namespace

bool DataManagerUtils::IsExistingFile(const std::string& path) {
    return CapturePaths::IsExistingFile(path);
}

bool DataManagerUtils::LoadCaptureFileHeader(const std::string& path,
                                             VVeskCaptureFileHeader& header) {
    const VCaptureFileInfo info = ReadCaptureFileInfo(path);
    // On failure the caller's header keeps its former content.
    if (info.Header) header = *info.Header;
    return info.Header.has_value();
}

bool DataManagerUtils::ReadBurnInPosition(const std::string& path, int channel, int& x, int& y) {
    const TPropertyTexts properties = ReadCaptureFileInfo(path).Properties;
    // The overload below makes the same test, but does not know the path; tested here first, the
    // message can name the file.
    if (!IsBurnInEnabled(properties, channel)) {
        VANTRACE_INFO("Fenra", "Burnt-in frame numbers not enabled for sequence [%s]", path);
        return false;
    }
    return ReadBurnInPosition(properties, channel, x, y);
}

bool DataManagerUtils::ReadBurnInPosition(const TPropertyTexts& properties, int channel, int& x,
                                          int& y) {
    if (!IsBurnInEnabled(properties, channel)) {
        VANTRACE_INFO("Fenra", "Burnt-in frame numbers not enabled for channel %d", channel);
        return false;
    }
    // Both outputs are written before they are judged, so either may hold -1 when the result is
    // false.
    x = GetIntProperty(properties, BurnInProperty(channel, "pos.x"), kNoPosition);
    y = GetIntProperty(properties, BurnInProperty(channel, "pos.y"), kNoPosition);
    // Has to come before the correction, which may change x and so hide the mark for a missing
    // value.
    if (x == kNoPosition) return false;
    std::string bundleVersion;
    GetTextProperty(properties, "system.bundle.version", bundleVersion);
    x = CorrectBurnInColumn(x, bundleVersion);
    return y != kNoPosition;
}

bool DataManagerUtils::CheckFrameDrops(VVeskGopCacheQuarnel& cache, int burnInX, int burnInY,
                                       int frameCount, int firstFrame, std::set<int>& dropped,
                                       tmv_progress_base& progress) {
    dropped.clear();
    const VCounterReader counter(cache, burnInX, burnInY);
    auto frame = cache.GotoFrameWithOffset(0);
    if (!frame) return false;
    // The increment is worked out from the frame at offset 0, not from `firstFrame`. `header`
    // refers into that frame, so it must not be used once the loop has put another one into
    // `frame`.
    const VVeskFrameHeader& header = frame->m_Header;
    const std::optional<int> start = counter.Read(frame);
    const int increment =
        start ? header.GetCounterStep(header.m_FrameNumber, *start) : header.GetCounterStep();
    std::cerr << "Increment = " << increment << std::endl;

    // `timeline` counts the lost frames in, while `done` counts the frames at hand, so the two
    // drift apart at a gap.
    std::int64_t timeline = firstFrame;
    std::optional<int> previous;
    for (int done = 0; done < frameCount; ++done, ++timeline) {
        progress.update(1.0 / frameCount * done, "Checking for frame drops");
        frame = cache.GotoFrameWithOffset(firstFrame + done);
        if (!frame) return false;

        const std::optional<int> number = counter.Read(frame);
        // Two neighbouring pictures must both have been read: an unreadable one leaves `previous`
        // empty, and the comparison after it is skipped.
        if (number && previous && *number - *previous != increment) {
            const double duration = static_cast<double>(*number - *previous) / increment;
            std::cout << "POTENTIAL DROP!  Frame " << firstFrame + done << ", Duration " << duration
                      << std::endl;
            // With an increment of 2, a jump from 10 to 16 has a duration of 3, hence 2 missing
            // frames. A repeated number has a duration of 0 and gives -1, which puts the picture
            // at the same timeline place as the one before it.
            const auto missing = static_cast<int>(duration - 1);
            // Tested before this gap is entered, so that one misread number cannot fill the set
            // with a huge range. Gaps found earlier stay in `dropped` although the result is
            // false.
            if (std::ssize(dropped) + missing > VCounterReader::kMaximumDrops) {
                VANTRACE_ERROR("Fenra", "The burnt-in frame number jumps from %d to %d.", *previous,
                               *number);
                return false;
            }
            // At timeline 5 with 2 missing, 5 and 6 are entered and the picture itself takes place
            // 7.
            for (int i = 0; i < missing; ++i) dropped.insert(static_cast<int>(timeline + i));
            timeline += missing;
        }
        previous = number;
    }
    return true;
}

void DataManagerUtils::ResolveImageFilePaths(const std::shared_ptr<VDatabase>& database,
                                             const std::string& projectFilePath) {
    const VScopedCompoundEdit edit(database, "Repair image file locations");
    for (const SensorId sensor : database->GetSensors().keys()) {
        VImageFileSpec file;
        if (!database->GetImageFileSpecs().get(sensor, file)) continue;
        if (file.MultiFile) {
            VANTRACE_WARN("Fenra", "Multi-file sequences are not currently supported.");
        }
        // This test serves the message alone. FindCapture looks at the stored path again and also
        // compares the capture's identity, so a file that exists here can still be replaced by
        // another.
        if (!IsExistingFile(file.GetPath())) {
            VANTRACE_WARN("Fenra", "File [%s] does not exist. Searching in local directories",
                          file.FileSpec);
        }
        const auto found = CapturePaths::FindCapture(file, projectFilePath);
        if (!found) {
            VANTRACE_WARN("Fenra",
                          "Could not find the capture [%s]. A file of that name may hold another.",
                          file.FileSpec);
        } else if (*found != file.GetPath()) {
            VANTRACE_DEBUG("Fenra", "Found local file [%s]", CapturePaths::Quoted(*found));
            // Reached when the path found differs from the stored one, so a row that is already
            // right causes no edit.
            file.FileSpec = *found;
            database->GetImageFileSpecs().edit(sensor, file);
        }
    }
}

bool DataManagerUtils::RepairTimecode(const std::shared_ptr<VDataManager>& manager) {
    constexpr const char* kTitle = "Repair Timecode";
    std::vector<VTimecodeData>& records = manager->GetDatabase()->m_TimecodeData;
    // Leaves exactly one record, the number that GetTimecodeData accepts: an empty list gains a
    // default one, and those after the first are dropped.
    records.resize(1);
    if (IsComplete(records.front())) return true;

    VANTRACE_INFO("Fenra", "%s | Attempting to repair timecode data", kTitle);
    std::string path;
    bool multiFile = false;
    std::int32_t startFrame = 0;
    if (!manager->GetImageFileSpec(manager->SensorIdFromIndex(0), path, multiFile, startFrame)) {
        return false;
    }

    const VCaptureFileInfo info = ReadCaptureFileInfo(path);
    if (!info.Header) {
        VANTRACE_ERROR("Fenra", "%s | Unable to read capture file header [%s]", kTitle, path);
        return false;
    }
    if (!info.FirstFrame) {
        VANTRACE_ERROR("Fenra", "%s | Unable to read first frame header [%s]", kTitle, path);
        return false;
    }
    VTimecodeData& record = records.front();
    // The project may begin after the recorder's start, and its counter can be faster than that.
    const std::int64_t number = std::int64_t{info.Header->m_FirstFrameNumber} + startFrame;
    // Must be settled before ReadTimecodeData, which replaces the whole record and the old number
    // with it. A number that differs from the default was set earlier and is kept; otherwise the
    // first picture is read.
    const auto counter = record.BurnInFrame0 != VTimecodeData().BurnInFrame0
                             ? std::optional(record.BurnInFrame0)
                             : ReadFirstCounter(*manager, info, number);
    if (!ReadTimecodeData(info.Properties, *info.FirstFrame, record)) {
        VANTRACE_ERROR("Fenra", "%s | Unable to read timecode data.", kTitle);
        return false;
    }
    // Without a readable number in the picture, the frame number takes its place.
    record.BurnInFrame0 = counter.value_or(static_cast<std::int32_t>(number));
    // Keeps the two numbers in the ratio that BurnInStep tests in the clock code: at a counter
    // step of 2, a burnt-in 200 gives a start of 100, and 2 * 100 leads back to 200.
    record.StartCaptureFrameNumber =
        record.BurnInFrame0 / info.FirstFrame->GetCounterStep(number, record.BurnInFrame0);
    return true;
}

bool DataManagerUtils::ReadTimecodeData(const TPropertyTexts& properties,
                                        const VVeskFrameHeader& firstFrame, VTimecodeData& record) {
    std::string ltcRate;
    std::string frameRate;
    // The result is not tested, because a take without jam-sync is acceptable; DescribeClock
    // recognises it by an empty text. The frame rate below is required.
    GetTextProperty(properties, "hardware.fpga_sync.ltc_rate", ltcRate);
    if (!GetTextProperty(properties, kFrameRateProperty, frameRate)) {
        VANTRACE_WARN("Fenra", "Could not read 'system.framerate' property.");
        return false;
    }
    VANTRACE_DEBUG("Fenra", "hardware.fpga_sync.ltc_rate = [%s]", ltcRate);
    VANTRACE_DEBUG("Fenra", "system.framerate = [%s]", frameRate);

    // Replaces the record as a whole, so a caller must first copy what it wants to keep. The
    // failure above leaves the record untouched.
    record = DescribeClock(firstFrame, ltcRate, frameRate);
    LogTimecodeData(record);
    return true;
}

int DataManagerUtils::GetIntProperty(const TPropertyTexts& properties, const std::string& name,
                                     int fallback) {
    int value = 0;
    // The fallback also answers for a failed lookup, so a caller cannot tell it from a stored
    // value that happens to be equal.
    return GetMapValue(properties, name, value) ? value : fallback;
}

int DataManagerUtils::GetIntValue(const VVeskProperty& property, int fallback) {
    return ParseOr(property.m_Value, fallback);
}

bool DataManagerUtils::GetTextProperty(const TPropertyTexts& properties, const std::string& name,
                                       std::string& value) {
    return GetMapValue(properties, name, value);
}

}  // namespace Fenra
