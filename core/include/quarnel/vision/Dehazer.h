#pragma once

#include <array>
#include <optional>

#include "quarnel/Export.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

class DehazerSupplement;

/// Removes haze that varies from row to row, as it does in an oblique view. The darkest pixels
/// around a row tell its transmission, and the brightest of the haziest rows the colour of the
/// haze. For one thread at a time.
class QUARNEL_API Dehazer {
public:
    bool initialize();
    bool isInitialized() const { return _initialized; }

    /// Limits the work to a region, which must not be empty or start at a negative position.
    /// Without one, whole frames are dehazed, but the haze is measured without a twentieth of the
    /// width at each side, where analogue video has dark borders.
    bool setROI(const Rectangle& region);
    /// Limits the work to the pixels above 128 in a mask of the frames' size, which is copied.
    bool setMask(const Mask& mask);
    /// Forgets the region, the mask and the estimate of the haze.
    void reset();

    /// Pixels outside the region or the mask are copied. A grey or YUV input gives `RGB24`. The
    /// output may be the input. False when the region or the mask does not fit the frame.
    ///
    /// Without `update` an earlier frame's estimate serves, as long as the size and the channels
    /// stay the same. With it, a frame that differs from that one by little more than noise changes
    /// the estimate as little as possible, so that a video does not flicker. The region may move
    /// from frame to frame.
    bool dehaze(Image& output, const Image& input, bool update);

private:
    /// The share of the haze that is removed, and the least transmission.
    static constexpr float _attenuation = 0.9F;
    static constexpr float _threshold = 0.15F;

    /// What an estimate is good for.
    struct Layout {
        Size size;
        unsigned int redOffset;

        bool operator==(const Layout&) const = default;
    };

    /// `frame` begins at its row `firstRow`.
    bool calculateTransmissivity(const DehazerSupplement& frame, int firstRow,
                                 const Layout& layout);

    bool _initialized = false;
    std::optional<Rectangle> _region;
    bool _hasMask = false;
    Mask _mask;

    std::optional<Layout> _estimatedFor;
    std::array<float, 3> _hazeColor{};
    /// One row for each of the frame's.
    Matrix<float> _transmission;

    Image _converted;
};

}  // namespace quarnel::vision
