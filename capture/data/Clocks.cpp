/*
 * Converts between frame indexes, burnt-in numbers and timecodes, and finds a project's frame
 * rate. The conversions start from one timecode record, which GetTimecodeData takes from the
 * database or reads from the first frame, and rebuild a frame header from it to use the header's
 * clock arithmetic. Frame rates come from the capture files themselves, which are located again
 * for each query. An index or number that cannot be worked out or does not fit an int comes back
 * empty.
 */
#include <algorithm>
#include <utility>

#include "capture/data/CaptureFileInfo.h"
#include "capture/data/CapturePaths.h"
#include "capture/data/DataManager.h"
#include "capture/data/FrameRateReading.h"
#include "capture/data/RowAccess.h"
#include "capture/data/application/AppData.h"
#include "capture/data/images/GlobalImageCache.h"
#include "capture/timecode/TimecodeText.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

// Both burn-in conversions give no answer when BurnInFrame0 has this value.
constexpr std::int32_t kNoBurnIn = -1;

/// The default record, in which nothing is set, stands in for one that cannot be had.
VTimecodeData RecordOf(VDataManager& manager) {
    VTimecodeData record;
    manager.GetTimecodeData(record);
    return record;
}

/// By how much the burnt-in number grows from frame to frame. Some recorders that are locked to
/// timecode count faster than their frames, which the number of frame 0 tells.
std::int64_t BurnInStep(const VTimecodeData& record) {
    VVeskFrameHeader header;
    int standard = 0;
    record.ToFrameHeader(header, standard);
    const std::int64_t step = header.GetCounterStep();
    // With a step of 2 and a start of 100, a take whose frame 0 shows 200 counts by 2, and one
    // whose frame 0 shows 100 counts by 1.
    return record.BurnInFrame0 == step * record.StartCaptureFrameNumber ? step : 1;
}

std::optional<int> IntIfItFits(std::int64_t value) {
    if (!std::in_range<int>(value)) return std::nullopt;
    return static_cast<int>(value);
}

/// The project's capture files that can be found.
std::vector<std::string> FindCaptures(const VDataManager& manager) {
    std::vector<std::string> paths;
    // Sensors without a file, with several files or with a file that cannot be found are skipped,
    // so the list may be empty.
    for (const SensorId sensor : manager.GetSensorIds()) {
        const auto* file = FindValue(manager.GetDatabase()->GetImageFileSpecs(), sensor);
        if (!file || file->MultiFile) continue;
        const auto path =
            CapturePaths::FindLocalCapture(*file, manager.GetAppData()->m_ProjectFilePath);
        if (path) paths.push_back(*path);
    }
    return paths;
}

bool ReadSystemFrameRateOf(const std::string& path, EFenraFrameRate& rate) {
    const VCaptureFileInfo info = ReadCaptureFileInfo(path);
    if (!info.Header) {
        VANTRACE_WARN("Fenra", "Could not open file [%d] for reading.", path);
        return false;
    }
    std::string text;
    if (!GetMapValue(info.Properties, kFrameRateProperty, text)) {
        VANTRACE_WARN("Fenra", "Could not open read 'system.framerate' property from file [%s].",
                      path);
        return false;
    }
    // Writes Invalid into `rate` when the text has no code, whereas the exits above leave `rate`
    // alone.
    rate = FrameRateFromString(text);
    if (rate == EFenraFrameRateInvalid) {
        VANTRACE_WARN("Fenra", "Could not open convert 'system.framerate' value [%s] to number.",
                      text);
        return false;
    }
    return true;
}

}  // namespace

bool VDataManager::ReadSystemFrameRate(EFenraFrameRate& rate) const {
    // Stops at the first file that yields a rate, so a later one cannot overwrite it.
    return std::ranges::any_of(FindCaptures(*this), [&](const std::string& path) {
        return ReadSystemFrameRateOf(path, rate);
    });
}

std::optional<double> ReadFrameRate(const VDataManager& manager, EFenraFrameRate& systemRate) {
    if (manager.ReadSystemFrameRate(systemRate)) return FrameRateToFps(systemRate);
    // The failed read may not have touched the output, for instance when no file was found.
    // Invalid here tells the caller that a returned rate comes from a frame's clock and not from
    // the property.
    systemRate = EFenraFrameRateInvalid;
    for (const std::string& path : FindCaptures(manager)) {
        const auto frame = ReadCaptureFileInfo(path).FirstFrame;
        // A period that is not positive gives no usable rate, so the next file is tried.
        if (frame && frame->GetFramePeriod() > 0) return frame->GetFrameRate();
    }
    return std::nullopt;
}

bool VDataManager::GetTimecodeData(VTimecodeData& record) {
    std::vector<VTimecodeData>& stored = m_Database->m_TimecodeData;
    // Exactly one record is accepted. With none or several, the first frame is read and its record
    // replaces the stored ones, so that later calls find it here.
    if (stored.size() == 1) {
        record = stored.front();
        return true;
    }
    if (!m_GlobalImageCache || !m_GlobalImageCache->ReadTimecodeDataFromFirstFrame(record)) {
        return false;
    }
    stored = {record};
    return true;
}

std::optional<int> VDataManager::BurnInFromIndex(int frameIndex) {
    const VTimecodeData record = RecordOf(*this);
    if (record.BurnInFrame0 == kNoBurnIn) return std::nullopt;
    // If frame 0 shows 200 and the step is 2, frame 5 gets 210. The remainder taken below follows
    // the burnt-in counter, which starts again after its range.
    const auto counter = IntIfItFits(record.BurnInFrame0 + frameIndex * BurnInStep(record));
    if (!counter) return std::nullopt;
    return static_cast<int>(*counter % VVeskFrameHeader::kCounterRange);
}

std::optional<int> VDataManager::IndexFromBurnIn(int burnIn) {
    const VTimecodeData record = RecordOf(*this);
    if (record.BurnInFrame0 == kNoBurnIn) return std::nullopt;
    const std::int64_t step = BurnInStep(record);
    // `burnIn` is what a picture shows, so frame 0's number is brought into the same range first.
    // If frame 0 shows the highest number and 3 is looked for, the difference is 4 less the range,
    // and adding the range gives 4.
    std::int64_t elapsed = burnIn - record.BurnInFrame0 % VVeskFrameHeader::kCounterRange;
    // The counter may start anew during the take.
    if (elapsed < -VVeskFrameHeader::kCounterRange / 2) elapsed += VVeskFrameHeader::kCounterRange;
    const bool isEarlier = elapsed < 0;
    // Rounds down before frame 0 as well: at a step of 2, differences of -1 and -2 give index -1,
    // and -3 gives -2. Plain division would turn -1 into frame 0.
    return IntIfItFits((elapsed + isEarlier) / step - isEarlier);
}

int VDataManager::GetTimecodeStandard() {
    return RecordOf(*this).TimecodeStandard;
}

bool VDataManager::IsJamSynced() {
    return RecordOf(*this).IsJamSynced;
}

std::optional<CaptureTimecode> VDataManager::GetJamsyncTimecode(int frameIndex) {
    const VTimecodeData record = RecordOf(*this);
    if (record.TimecodeStandard == ETimecodeStandardUndefined) return std::nullopt;

    VVeskFrameHeader header;
    int ltcStandard = 0;  // Knows no drop-frame counting, so the record's own standard is used.
    record.ToFrameHeader(header, ltcStandard);
    CaptureTimecode timecode =
        header.GetTimecode(static_cast<std::uint32_t>(frameIndex), record.TimecodeStandard);
    if (!timecode.IsValid()) return std::nullopt;
    // IndexFromTimecode takes this as the length of a frame.
    timecode.m_SubframeLength = header.GetFramePeriod();
    return timecode;
}

bool VDataManager::GetTimecodeStrings(int frameIndex, std::string& timecode,
                                      std::string& standard) {
    const std::optional<CaptureTimecode> value = GetJamsyncTimecode(frameIndex);
    // Both texts stay as they were when there is no timecode.
    if (!value) return false;
    timecode = TimecodeToString(*value, /*withStandard=*/false, /*withSubframe=*/true);
    standard = IsJamSynced() ? TimecodeStandardToDisplayString(value->m_Standard)
                             : TimecodeStandardToShortString(value->m_Standard) + " Internal";
    return true;
}

std::optional<int> VDataManager::IndexFromTimecode(const CaptureTimecode& timecode) {
    const std::optional<CaptureTimecode> start = GetJamsyncTimecode(0);
    // These are 0 for a standard or a clock that is undefined or, in a damaged project, unknown.
    const std::int64_t day = start ? start->DayLength() : 0;
    const std::int64_t period = start ? start->m_SubframeLength : 0;
    // A missing start also ends here, through a `day` of 0, so `start` can be dereferenced below.
    if (day == 0 || !timecode.IsValid() || period == 0) return std::nullopt;

    // A frame can begin after its label, since a clock's ticks do not divide every frame rate.
    const std::int64_t leeway = timecode.m_SubframeTime == 0 ? period / 4 : 0;
    // With a period of 40 the leeway is 10. A label 75 after the start gives (75 + 10) / 40 = 2,
    // where 75 / 40 would give 1. A timecode with a subframe time is taken exactly.
    const std::int64_t earliest = start->ToTime() - leeway;
    std::int64_t elapsed = 0;
    if (__builtin_sub_overflow(timecode.ToTime(), earliest, &elapsed)) return std::nullopt;
    // The frame count is not consulted here, so the index may lie past the last frame.
    if (elapsed >= 0) return IntIfItFits(elapsed / period);

    // People write no day, but midnight may have passed since the recorder was jam-synced.
    const std::int64_t index = (elapsed % day + day) % day / period;
    // With a start at 23:00, a timecode of 01:00 lies 22 hours before it, which becomes 2 hours
    // after. A time just before the start wraps in the same way to almost a day later, so an index
    // beyond the take is refused.
    return std::cmp_less(index, GetFrameCount()) ? IntIfItFits(index) : std::nullopt;
}

}  // namespace Fenra
