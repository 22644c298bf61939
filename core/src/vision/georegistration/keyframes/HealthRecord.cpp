/*
 * Gathers the conditions raised at the current frame and turns them into texts. What is raised
 * waits in one set of bits until a report takes it over, and the report then stays readable until
 * a later one replaces it. The current frame must be set before anything is raised, since the
 * quiet time is counted from it.
 */
#include "core/src/vision/georegistration/keyframes/HealthRecord.h"

#include <utility>

namespace quarnel::vision {
namespace {

constexpr int kFramesBetweenReports = 60;

// Indexed by Condition, so the order must be that of the enum.
constexpr const char* kTexts[HealthRecord::kConditionCount] = {
    "Normal operation",
    "Skipping frames due to missing metadata fields",
    "Skipping frames due to shallow depression angle",
    "Skipping frames due to broken feature tracks",
    "Skipping frames due to DEM intersection failure",
    "Skipping frames due to insufficient landmarks",
    "Skipping frames due to excessive resectioning error",
    "Large camera angle discrepancy compared to metadata",
    "Large FoV discrepancy compared to metadata",
    "Large height discrepancy compared to DEM",
    "Large tie-point discrepancy",
    "Suspicious heights (~0m) suggest DEM data is unavailable",
    "Frequent tracking breaks",
    "Large interval between tie-point frames",
    "Tie-points added too late to be usable",
    "Optimizing without tie-points",
};

}  // namespace

void HealthRecord::raise(Condition condition) {
    int& stamp = _statusFrames[condition];
    // The stamp is not renewed during the quiet time. With 100 quiet frames, a condition stamped
    // at frame 10 is reported again from 111.
    if (stamp == kNever || stamp < _currentFrame - _quietFrames) {
        stamp = _currentFrame;
        _unreported.set(condition);
    }
    if (condition != kNormal) {
        // Forgetting the stamp lets normal operation be reported at once when it returns.
        _statusFrames[kNormal] = kNever;
        _unreported.reset(kNormal);
    }
}

bool HealthRecord::isReportDue() const {
    // Before any report the last frame is -1, so the first falls due at frame 60.
    return _currentFrame - kFramesBetweenReports > _lastReportFrame;
}

void HealthRecord::buildReport() {
    if (_lastReportFrame != _currentFrame) _statusReport.reset();
    _statusReport |= std::exchange(_unreported, {});
    _lastReportFrame = _currentFrame;
    _isNew = true;
}

bool HealthRecord::getReport(std::vector<std::string>& texts) {
    texts.clear();
    for (int condition = 0; condition < kConditionCount; ++condition) {
        if (_statusReport[condition]) texts.push_back(kTexts[condition]);
    }
    return std::exchange(_isNew, false);
}

}  // namespace quarnel::vision
