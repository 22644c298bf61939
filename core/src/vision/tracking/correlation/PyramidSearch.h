#pragma once

#include <vector>

#include "quarnel/vision/ImageCorrelator.h"

namespace quarnel::vision {

/// Finds a template from coarse to fine. A small one's coarse copy resembles many places, so
/// several are followed, and the finest level decides.
class ImageCorrelator::PyramidSearch {
public:
    /// The regions are those of level 0. All but they are borrowed.
    PyramidSearch(ImageCorrelator& correlator, const ImagePyramid& templates,
                  const Rectangle& templateROI, const ImagePyramid& images,
                  const Rectangle& searchROI)
        : _correlator(correlator),
          _templates(templates),
          _templateROI(templateROI),
          _images(images),
          _searchROI(searchROI) {}

    /// Leaves the scores around the best placement in the correlator.
    ResultEnum run();

private:
    /// A part of the template, and where on the same level to look for it.
    struct Attempt {
        Rectangle pattern;
        Rectangle window;
        double merit = 0;  ///< Of the coarser placement that led here; more is better.
    };
    using Attempts = std::vector<Attempt>;

    bool isCoarsest(unsigned int level) const {
        return level + 1 == _templates.getNumberOfLevels();
    }
    ResultEnum score(const Attempt& attempt, unsigned int level);
    ResultEnum decide(const Attempts& attempts);
    Attempts refine(const Attempts& attempts, unsigned int level, ResultEnum& outcome);
    void followBest(Attempts& next, const Rectangle& pattern, unsigned int level) const;
    void followPassing(Attempts& next, const Rectangle& pattern, unsigned int level) const;
    Attempt follow(double x, double y, const Size& spread, unsigned int level) const;
    double meritOf(float score, unsigned int level) const;

    ImageCorrelator& _correlator;
    const ImagePyramid& _templates;
    const Rectangle _templateROI;
    const ImagePyramid& _images;
    const Rectangle _searchROI;
};

}  // namespace quarnel::vision
