#pragma once

#include <algorithm>
#include <limits>

#include "core/src/vision/mosaic/video/support/ServerSideImage.h"
#include "core/src/vision/mosaic/video/support/VAlgorithm.h"
#include "core/src/vision/mosaic/video/tracking/MatchingBase.h"

namespace Tarrow {

/// The settings and the opening steps of the algorithms that match frames.
template <class Interface>
class VMatchingAlgo : public VAlgorithm<Interface> {
public:
    void setMovieSource(IMovieSource* source) final { _movieSource = source; }
    void setActiveArea(const AreaRect& area) final { _matching.activeArea = toFrameRect(area); }
    void setMask(const IImageWrapper* mask) final {
        if (mask) copyAsGrey(*mask, _matching.overlayMask);
    }
    void setFeatureCount(unsigned int count) final {
        _matching.featureCount = std::min(count, kMostFeatures);
    }
    void setMinimumPyramidLevel(unsigned int level) final {
        _matching.minPyrLevel = std::min(level, kCoarsestLevel);
    }
    void setMatchFraction(double fraction) final { _matching.matchFrac = fraction; }
    void setInlierFraction(double fraction) final { _matching.inlierFrac = fraction; }
    void setDebugDirectory(const char* directory) final {
        _debugDirectory = directory ? directory : "";
    }

protected:
    static constexpr const char* kMaskTooSmall = "ERROR: The mask is smaller than the frames";

    using VAlgorithm<Interface>::VAlgorithm;

    /// The line to log for the first input that is missing; null when all are there.
    const char* findMissingInput() const {
        if (!_movieSource) return "ERROR: No movie source";
        return _matching.activeArea.is_empty() ? "ERROR: No active area specified" : nullptr;
    }

    /// Ends a line that has just named the mask.
    void logMaskAndArea() {
        const FrameRect& area = _matching.activeArea;
        this->log() << (_matching.overlayMask.empty() ? "no" : "yes")
                    << ", active area : " << area.x0 << ',' << area.y0 << ',' << area.x1 << ','
                    << area.y1 << '\n';
    }

    void clearDebugDirectory() const {
        if (!_debugDirectory.empty()) ClearDirectory(_debugDirectory, R"(.+\.(jpg|png|dat|txt))");
    }

    IMovieSource* _movieSource = nullptr;
    MatchingBase _matching;

private:
    // No frame has more pixels, or any left at a coarser level.
    static constexpr unsigned int kMostFeatures = 1 << 30;
    static constexpr unsigned int kCoarsestLevel = 16;

    std::string _debugDirectory;
};

}  // namespace Tarrow
