#include "quarnel/vision/Dehazer.h"

#include <algorithm>
#include <cmath>

#include "core/src/image/Planes.h"
#include "core/src/vision/enhancement/DehazerSupplement.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

using Levels = DehazerSupplement::Color;

/// Analogue video has dark borders at its sides.
Rectangle withoutSides(const Image& frame) {
    const unsigned int margin = frame.getWidth() / 20;
    return {static_cast<int>(margin), 0, Size(frame.getWidth() - 2 * margin, frame.getHeight())};
}

/// Marks the rows whose darkest value reaches `fraction` of the highest such value.
std::vector<bool> calculateRowMask(const std::vector<Levels>& minima, float fraction) {
    float haziest = 0;
    for (const Levels& row : minima) haziest = std::max(haziest, std::ranges::min(row));
    std::vector<bool> marks;
    for (const Levels& row : minima) marks.push_back(std::ranges::min(row) >= fraction * haziest);
    return marks;
}

/// The darkest value of each row as a share of the haze; negative for a row without pixels.
std::vector<float> hazeShares(const std::vector<Levels>& minima, const Levels& haze) {
    std::vector<float> shares;
    for (const Levels& row : minima) {
        shares.push_back(std::min({row[0] / haze[0], row[1] / haze[1], row[2] / haze[2]}));
    }
    return shares;
}

/// For each row, what a quarter of the shares within `reach` rows stay below; -1 if there are none.
/// Negative shares stand for none.
std::vector<float> lowerQuartiles(const std::vector<float>& shares, int reach) {
    const int step = reach / 32 + 1;  // some sixty rows are enough
    const int count = static_cast<int>(shares.size());
    std::vector<float> quartiles, nearby;
    for (int y = 0; y < count; ++y) {
        nearby.clear();
        for (int row = std::max(y - reach, 0); row <= std::min(y + reach, count - 1); row += step) {
            if (shares[row] >= 0) nearby.push_back(shares[row]);
        }
        const auto quartile = nearby.begin() + std::ssize(nearby) / 4;
        std::nth_element(nearby.begin(), quartile, nearby.end());
        quartiles.push_back(nearby.empty() ? -1 : *quartile);
    }
    return quartiles;
}

/// Two passes of a box that is a sixteenth of the column long.
bool smooth(Matrix<float>& column) {
    const unsigned int length = column.getNumberOfRows() / 16 | 1;
    Matrix<float> box;
    if (!box.setDimensions(length, 1)) return false;
    box.setValues(1.0F / static_cast<float>(length));
    return column.filter(column, box) && column.filter(column, box);
}

/// Moves an earlier value only as near to the new one as it must be. Noise and coding change what
/// is measured from frame to frame, and would make a video flicker.
float follow(float earlier, float measured, float slack) {
    return std::clamp(earlier, measured - slack, measured + slack);
}

bool showsAnotherScene(const Matrix<float>& transmission, const Matrix<float>& earlier) {
    constexpr float kLargestChange = 0.1F;
    for (unsigned int y = 0; y < transmission.getNumberOfRows(); ++y) {
        if (std::abs(transmission(y, 0) - earlier(y, 0)) > kLargestChange) return true;
    }
    return false;
}

}  // namespace

bool Dehazer::initialize() {
    _initialized = true;
    return true;
}

bool Dehazer::setROI(const Rectangle& region) {
    if (planes::isEmpty(region.getSize()) || region.getX() < 0 || region.getY() < 0) return false;
    _region = region;
    return true;
}

bool Dehazer::setMask(const Mask& mask) {
    _hasMask = true;
    return mask.copy(_mask);
}

void Dehazer::reset() {
    _estimatedFor.reset();
    _hasMask = false;
    _region.reset();
}

bool Dehazer::dehaze(Image& output, const Image& input, bool update) {
    if (!_initialized) return false;
    const bool isColor = planes::isPackedColor(input);
    if (!isColor && !input.convert(_converted, Image::RGB24)) return false;
    const Image& frame = isColor ? input : _converted;

    const Rectangle region = _region.value_or(planes::bounds(frame));
    if (planes::isEmpty(frame) || !planes::contains(frame, region)) return false;
    if (_hasMask && _mask.getSize() != frame.getSize()) return false;

    return checks::guarded([&] {
        const Mask* mask = _hasMask ? &_mask : nullptr;
        const Layout layout{frame.getSize(), frame.getRedOffset()};
        const Rectangle measured = _region.value_or(withoutSides(frame));
        if ((update || _estimatedFor != layout) &&
            !calculateTransmissivity({frame, measured, mask}, measured.getY(), layout)) {
            return false;
        }
        return DehazerSupplement(frame, region, mask)
            .dehazeImage(output, _transmission, _hazeColor);
    });
}

bool Dehazer::calculateTransmissivity(const DehazerSupplement& frame, int firstRow,
                                      const Layout& layout) {
    const bool hasEarlier = _estimatedFor == layout;
    const Matrix<float> earlier = _transmission;
    const Levels earlierColor = _hazeColor;
    _estimatedFor.reset();
    const std::vector<Levels> minima = frame.calculateRowMinima();
    _hazeColor = frame.calculateHazeColor(calculateRowMask(minima, 0.9F));
    std::ranges::replace(_hazeColor, 0.0F, 1.0F);

    // Haze changes slowly. So a row without anything dark is as hazy as those around it, and so is
    // one with burned-in text, whose outlines are darker than any haze.
    const int rows = static_cast<int>(layout.size.getHeight());
    const std::vector<float> shares = lowerQuartiles(hazeShares(minima, _hazeColor), rows / 8);

    const int last = static_cast<int>(minima.size()) - 1;
    if (!_transmission.setDimensions(rows, 1)) return false;
    for (int y = 0; y < rows; ++y) {
        const float share = shares[std::clamp(y - firstRow, 0, last)];
        _transmission(y, 0) = share >= 0 ? 1 - _attenuation * share : _threshold;
    }
    if (!smooth(_transmission)) return false;
    for (int y = 0; y < rows; ++y) _transmission(y, 0) = std::max(_transmission(y, 0), _threshold);
    if (hasEarlier && !showsAnotherScene(_transmission, earlier)) {
        for (int y = 0; y < rows; ++y) {
            _transmission(y, 0) = follow(earlier(y, 0), _transmission(y, 0), 0.02F);
        }
        for (int c = 0; c < 3; ++c) _hazeColor[c] = follow(earlierColor[c], _hazeColor[c], 4);
    }
    _estimatedFor = layout;
    return true;
}

}  // namespace quarnel::vision
