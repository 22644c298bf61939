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
    explicit HealthRecord(int quietFrames = 0) : quietFrames_(quietFrames) {
        statusFrames_.fill(kNever);
    }

    /// The frame at which what follows takes place.
    void setFrame(int index) { currentFrame_ = index; }
    /// Any trouble cancels `kNormal`.
    void raise(Condition condition);

    bool isReportDue() const;
    /// Of what has been raised since the last report. A second one for a frame adds to the first.
    void buildReport();
    /// Gives the latest report, and is true only the first time for each.
    bool getReport(std::vector<std::string>& texts);

private:
    static constexpr int kNever = -1;

    int quietFrames_;
    int currentFrame_ = 0;
    std::array<int, kConditionCount> statusFrames_;
    int lastReportFrame_ = kNever;
    std::bitset<kConditionCount> unreported_, statusReport_;
    bool isNew_ = false;
};

}  // namespace quarnel::vision
