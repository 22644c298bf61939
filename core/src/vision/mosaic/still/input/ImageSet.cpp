#include "core/src/vision/mosaic/still/input/ImageSet.h"

#include <cmath>
#include <map>
#include <tuple>

namespace quarnel::vision::sim {
namespace {

/// Between cameras, as the tags round focal lengths to whole millimetres. One camera's tags differ
/// only where it was zoomed, but for the digits that the cache keeps.
constexpr double kFocalLengthError = 0.05;
constexpr double kStoredFocalLengthError = 1e-5;

/// How many times the field of view of the usual image another may have; tags that say more are
/// taken to be wrong.
constexpr double kLargestField = 2.5;
constexpr double kSmallestField = 0.1;

/// An image of the commonest size, with its commonest focal length. The shortest one is best of
/// several, as the others are then made smaller, not larger.
const ImageMetadata& findUsualImage(const std::vector<ImageMetadata>& records) {
    std::map<std::pair<int, int>, int> sizes;
    std::map<std::tuple<int, int, double>, int> cameras;
    for (const ImageMetadata& record : records) {
        ++sizes[{record.width, record.height}];
        ++cameras[{record.width, record.height, record.focalLengthX}];
    }
    return *std::ranges::max_element(records, {}, [&](const ImageMetadata& record) {
        return std::tuple(sizes[{record.width, record.height}], record.hasFocalLength(),
                          cameras[{record.width, record.height, record.focalLengthX}],
                          -record.focalLengthX);
    });
}

double findScale(const ImageMetadata& usual, const ImageMetadata& image) {
    const double bySize = 1.0 * usual.getSize().getLongerSide() / image.getSize().getLongerSide();
    if (!usual.hasFocalLength() || !image.hasFocalLength()) return bySize;
    const double byFocalLength = usual.focalLengthX / image.focalLengthX;
    const double error = bySize == 1 ? kStoredFocalLengthError : kFocalLengthError;
    for (const double plain : {1.0, bySize}) {
        if (std::abs(byFocalLength / plain - 1) < error) return plain;
    }
    const double field = byFocalLength / bySize;
    return kSmallestField < field && field < kLargestField ? byFocalLength : bySize;
}

/// A zoom of less than the tags' error hardly changes how a lens distorts.
bool haveOneLens(const ImageMetadata& a, const ImageMetadata& b) {
    const ImageSize one = a.getSize(), other = b.getSize();
    return one.getLongerSide() == other.getLongerSide() &&
           one.width + one.height == other.width + other.height && a.camera == b.camera &&
           std::abs(a.focalLengthX - b.focalLengthX) <=
               kFocalLengthError * std::abs(a.focalLengthX);
}

/// For each image, the first with its lens.
std::vector<int> findLenses(const std::vector<ImageMetadata>& records) {
    std::vector<int> lenses;
    for (const ImageMetadata& record : records) {
        const auto first = std::ranges::find_if(
            records, [&](const ImageMetadata& other) { return haveOneLens(record, other); });
        lenses.push_back(static_cast<int>(first - records.begin()));
    }
    return lenses;
}

}  // namespace

void ImageSet::makeFrame() {
    const ImageMetadata& usual = findUsualImage(records);
    frame = usual.getSize();
    scales.clear();
    for (const ImageMetadata& record : records) scales.push_back(findScale(usual, record));
    lenses = findLenses(records);
}

ImageSize ImageSet::getSizeInFrame(int image) const {
    return records[image].getSize().scale(scales[image]);
}

tnl_matrix_3x3 ImageSet::getPlace(int image, const ImageSize& copy) const {
    const double reduction = 1.0 * records[image].getSize().getLongerSide() / copy.getLongerSide();
    const double s = scales[image] * reduction;
    return tnl_matrix_3x3{{s, 0, (frame.width - 1 - s * (copy.width - 1)) / 2},
                          {0, s, (frame.height - 1 - s * (copy.height - 1)) / 2},
                          {0, 0, 1}};
}

double ImageSet::toRadialCoefficientOf(int image, double coefficient) const {
    return coefficient * std::pow(scales[image] * records[image].width / frame.width, 2);
}

tnl_vector_2 ImageSet::getFocalLengths(int image) const {
    return scales[image] * tnl_vector_2(records[image].focalLengthX, records[image].focalLengthY);
}

std::optional<tnl_vector_2> ImageSet::findFocalLengths(std::span<const int> members) const {
    for (const int image : members) {
        if (records[image].hasFocalLength()) return getFocalLengths(image);
    }
    const auto first = std::ranges::find_if(records, &ImageMetadata::hasFocalLength);
    if (first == records.end()) return {};
    return getFocalLengths(static_cast<int>(first - records.begin()));
}

}  // namespace quarnel::vision::sim
