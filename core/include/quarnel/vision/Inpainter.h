#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision {

class InpainterSupplement;

/// Fills a fixed set of pixels, such as burned-in text, from those around them. For one thread at
/// a time.
class QUARNEL_API Inpainter {
public:
    enum AlgorithmEnum : unsigned int { TELEA = 0, NAVIER_STOKES = 1 };

    Inpainter();
    ~Inpainter();

    /// The pixels to fill are those that are not 0 in `region` of the mask, which is copied.
    /// `radius`, at least 1, is how far around a pixel its sources lie; it is rounded, and counts
    /// up to 100. Failure, as for a region without a pixel to fill from, leaves the object not
    /// initialised.
    bool initialize(const Mask& mask, const Rectangle& region, float radius,
                    AlgorithmEnum algorithm);
    bool isInitialized() const { return _supplement != nullptr; }
    void reset();

    /// Copies the input and fills it. `region` has the size of the mask's and may lie anywhere
    /// inside the frame; only its own pixels are sources. A YUV input gives `RGB24`. The output may
    /// be the input.
    bool inpaint(Image& output, const Image& input, const Rectangle& region);

private:
    std::unique_ptr<InpainterSupplement> _supplement;
    Image _converted;
};

}  // namespace quarnel::vision
