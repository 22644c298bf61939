#pragma once

#include <optional>
#include <vector>

#include "core/src/vision/features/blobs/IntegralImage.h"
#include "quarnel/image/Feature.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// The determinant of the Hessian, by box filters, over the positions and scales of a region.
class ScaleSpace {
public:
    /// A cell that holds a local maximum.
    struct CandidateStruct {
        unsigned int octave;
        unsigned int interval;
        unsigned int row;
        unsigned int column;
        double value;
    };

    /// Makes the maps of all filters that fit twice into a region. False if none does.
    bool initialize(const Size& regionSize);

    /// `excluded`, if given, counts masked pixels; a filter that covers one responds with 0.
    void calculateHessianResponseMaps(const Rectangle& region, const IntegralImage& grey,
                                      const IntegralImage* excluded);

    /// Strongest first.
    std::vector<CandidateStruct> findMaxima(double threshold) const;

    /// The blob at the peak of a quadratic fit; nothing if that lies in another cell.
    std::optional<Feature> refine(const CandidateStruct& candidate,
                                  const IntegralImage& grey) const;

private:
    /// The maps of one sampling grid, each with a frame of zeros around its samples.
    struct Octave {
        int step;
        int border;  ///< Pixels from the region's edge to the first sample.
        std::vector<Matrix<double>> responses;

        /// Pixels from the region's edge to a row or column of the maps.
        template <typename T>
        T offset(T cell) const {
            return border + (cell - 1) * step;
        }
    };

    CandidateStruct findBlockMaximum(unsigned int octave, unsigned int row,
                                     unsigned int column) const;
    bool isMaximum(const CandidateStruct& candidate) const;

    std::vector<Octave> _octaves;
    Rectangle _region;
};

}  // namespace quarnel::vision
