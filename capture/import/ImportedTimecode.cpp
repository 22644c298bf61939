/*
 * Builds a take's timecode record and makes its LTC rate agree with the recorder's frame rate.
 * DescribeClock makes the record from the start frame and both rates; then, if an LTC rate was
 * stated, the table of lockable rates is searched for the frame rate, a mismatch is logged and the
 * rate replaced. A mismatch does not stop the import.
 */
#include "capture/import/ImportedTimecode.h"

#include <algorithm>

#include "capture/data/CaptureFileInfo.h"
#include "capture/vesk/records/FrameHeader.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

struct VLockableRate {
    EFenraFrameRate m_Rate;
    const char* m_LtcRate;
    ETimecodeStandard m_Standard;
    /// The film standard of which the rate is 2.5 times.
    ETimecodeStandard m_OtherStandard = m_Standard;
};

// From 47.94 upwards, a frame rate is paired with the LTC rate of half its speed.
constexpr VLockableRate kLockableRates[] = {
    {EFenraFrameRate23_97, "23.97", ETimecodeStandard23_97},
    {EFenraFrameRate47_94, "23.97", ETimecodeStandard23_97},
    {EFenraFrameRate24, "24", ETimecodeStandard24},
    {EFenraFrameRate48, "24", ETimecodeStandard24},
    {EFenraFrameRate25, "25", ETimecodeStandard25},
    {EFenraFrameRate50, "25", ETimecodeStandard25},
    {EFenraFrameRate29_97, "29.97", ETimecodeStandard29_97},
    {EFenraFrameRate59_94, "29.97", ETimecodeStandard29_97, ETimecodeStandard23_97},
    {EFenraFrameRate30, "30", ETimecodeStandard30},
    {EFenraFrameRate60, "30", ETimecodeStandard30, ETimecodeStandard24},
};

void LogRecord(const VTimecodeData& record) {
    VANTRACE_DEBUG("Fenra", "m_LtcRateProperty %d", record.LtcRateProperty);
    LogClock(record);
}

// The conversion to a frame header is done just for the standard that it yields. At
// EFenraFrameRate59_94 a standard of 23.97 passes without an error as the other standard, yet the
// record's rate still becomes "29.97".
void ReconcileWithFrameRate(VTimecodeData& record, const std::string& frameRate) {
    VVeskFrameHeader unused;
    int standard = ETimecodeStandardUndefined;
    record.ToFrameHeader(unused, standard);

    const auto* rate =
        std::ranges::find(kLockableRates, FrameRateFromString(frameRate), &VLockableRate::m_Rate);
    const bool isKnown = rate != std::end(kLockableRates);
    if (!isKnown || (standard != rate->m_Standard && standard != rate->m_OtherStandard)) {
        VANTRACE_ERROR(
            "Fenra",
            "%s | Incompatible Fenra Logger Rate [%s] and Timecode standard [%s] detected!",
            "Import Vesk Files", frameRate, record.LtcRateProperty);
    }
    // This follows the message, which has to show the rate as it was stated. An unknown frame rate
    // leaves the record alone.
    if (isKnown) record.LtcRateProperty = rate->m_LtcRate;
}

}  // namespace

VTimecodeData MakeTimecodeRecord(const VVeskFrameHeader& startFrame,
                                 const VVeskProperties& recorded) {
    const std::string ltcRate = GetValueOr(recorded, "hardware.fpga_sync.ltc_rate");
    const std::string frameRate = GetValueOr(recorded, kFrameRateProperty);
    VTimecodeData record = DescribeClock(startFrame, ltcRate, frameRate);
    LogRecord(record);
    if (!ltcRate.empty()) ReconcileWithFrameRate(record, frameRate);
    return record;
}

}  // namespace Fenra
