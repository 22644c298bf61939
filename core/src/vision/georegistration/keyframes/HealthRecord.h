#pragma once

#include <array>
#include <bitset>
#include <string>
#include <vector>

namespace quarnel::vision {

/// The conditions that the key-frame engine has met, and the reports that it makes of them.
class HealthRecord {
public:
    enum Condition {
        kNormal,
        kMissingMetadata,
        kShallowDepression,
        kBrokenTracks,
        kNoGroundIntersection,
        kTooFewLandmarks,
        kResectionError,
        kAngleDiscrepancy,
        kFieldOfViewDiscrepancy,
        kHeightDiscrepancy,
        kTiePointDiscrepancy,
        kSuspiciousHeights,
        kFrequentBreaks,
        kLargeTiePointInterval,
        kLateTiePoints,
        kNoTiePoints,
        kConditionCount
    };

    /// A lasting condition is reported again only after `quietFrames`.
    explicit HealthRecord(int quietFrames = 0) : _quietFrames(quietFrames) {
        _statusFrames.fill(kNever);
    }

    /// The frame at which what follows takes place.
    void setFrame(int index) { _currentFrame = index; }
    /// Any trouble cancels `kNormal`.
    void raise(Condition condition);

    bool isReportDue() const;
    /// Of what has been raised since the last report. A second one for a frame adds to the first.
    void buildReport();
    /// Gives the latest report, and is true only the first time for each.
    bool getReport(std::vector<std::string>& texts);

private:
    static constexpr int kNever = -1;

    int _quietFrames;
    int _currentFrame = 0;
    std::array<int, kConditionCount> _statusFrames;
    int _lastReportFrame = kNever;
    std::bitset<kConditionCount> _unreported, _statusReport;
    bool _isNew = false;
};

}  // namespace quarnel::vision
