#include "core/src/vision/georegistration/keyframes/HealthRecord.h"

#include <utility>

namespace quarnel::vision {
namespace {

constexpr int kFramesBetweenReports = 60;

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
    int& stamp = statusFrames_[condition];
    if (stamp == kNever || stamp < currentFrame_ - quietFrames_) {
        stamp = currentFrame_;
        unreported_.set(condition);
    }
    if (condition != kNormal) {
        statusFrames_[kNormal] = kNever;
        unreported_.reset(kNormal);
    }
}

bool HealthRecord::isReportDue() const {
    return currentFrame_ - kFramesBetweenReports > lastReportFrame_;
}

void HealthRecord::buildReport() {
    if (lastReportFrame_ != currentFrame_) statusReport_.reset();
    statusReport_ |= std::exchange(unreported_, {});
    lastReportFrame_ = currentFrame_;
    isNew_ = true;
}

bool HealthRecord::getReport(std::vector<std::string>& texts) {
    texts.clear();
    for (int condition = 0; condition < kConditionCount; ++condition) {
        if (statusReport_[condition]) texts.push_back(kTexts[condition]);
    }
    return std::exchange(isNew_, false);
}

}  // namespace quarnel::vision
