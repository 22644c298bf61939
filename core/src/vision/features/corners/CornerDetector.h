#pragma once

#include <list>
#include <vector>

#include "quarnel/image/Feature.h"
#include "quarnel/image/Mask.h"
#include "quarnel/vision/ImagePyramid.h"

namespace quarnel::vision {

/// The corner half of `FeatureDetector`, with the memory that it keeps from frame to frame. Masks
/// may be null.
class CornerDetector {
public:
    struct Request {
        Size window;
        unsigned int count;
        double minimumDistance;
        double threshold;
        bool adaptive;
        /// With `adaptive`: where fewer than `count` corners reach the threshold, the strongest
        /// serve, however dull the image.
        bool fillsCount = false;
    };

    bool detect(std::list<Feature>& features, const Image& image, const Rectangle& region,
                const Mask* mask, const Request& request);
    bool detect(std::list<Feature>& features, const ImagePyramid& pyramid, const Rectangle& region,
                const Mask* mask, const Request& request, bool haarDescriptor);

private:
    /// Null if the image cannot be converted.
    const Image* toGrey(const Image& image);
    bool computeResponse(const Image& image, const Rectangle& region, const Size& window);
    bool detectOnLevel(std::list<Feature>& corners, const Image& level, double scale,
                       const Rectangle& region, const Mask* mask, const Request& request,
                       bool haarDescriptor);

    Image _converted;
    std::vector<float> _response;
};

}  // namespace quarnel::vision
