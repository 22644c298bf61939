#pragma once

#include <vector>

#include "core/src/vision/superresolution/lorim/Conventions.h"
#include "quarnel/base/LoggingClass.h"

namespace Lorim {

/// Reconstructs the first channel on a fine grid from registered chunks.
///
/// It seeks the plane whose bilinear samples are nearest to the chunks' pixels and whose second
/// differences, weighted by the smoothness, are least. Images are shared, and only read.
class Resampler : public Zelm::LoggingClass {
public:
    std::string getName() const override { return "Resampler"; }

    void SetChunks(const std::vector<tic_colour_image>& chunks, const std::vector<int>& fieldModes);
    /// None, or one for each chunk.
    void SetMasks(const std::vector<tic_grey_image>& masks) { _masks = masks; }
    /// From the grid to each chunk.
    void SetHomographies(const std::vector<tnl_matrix_3x3>& maps) { _homographies = maps; }
    void SetSize(int width, int height);
    void SetSmoothness(double smoothness) { _smoothness = smoothness; }
    /// Of the grid's size. Without one the search starts from grey, and there are no outliers.
    void SetInitialEstimate(const tic_colour_image& estimate);
    /// Pixels that differ more from the initial estimate, on the scale from 0 to 1, do not count.
    void SetOutlierThreshold(double threshold) { _outlierThreshold = threshold; }

    void Resample(tic_grey_image& plane) const;

private:
    class System;

    bool IsConsistent() const;
    void AddObservations(System& system, std::size_t chunk) const;

    std::vector<int> _fieldModes;
    std::vector<tic_colour_image> _chunks;
    std::vector<tic_grey_image> _masks;
    std::vector<tnl_matrix_3x3> _homographies;
    int _w = 0;
    int _h = 0;
    tic_grey_image _superResolved;
    double _smoothness = 0;
    double _outlierThreshold = 0;
};

}  // namespace Lorim
