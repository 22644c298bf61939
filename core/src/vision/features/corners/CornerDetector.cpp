#include "core/src/vision/features/corners/CornerDetector.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <opencv2/imgproc.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/matrix/Truncate.h"
#include "core/src/vision/features/corners/AdaptiveSuppression.h"
#include "core/src/vision/features/corners/GradientField.h"
#include "core/src/vision/features/corners/HaarDescriptor.h"
#include "libs/checks/Guarded.h"
#include "libs/memory/HugePages.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel::vision {
namespace {

using Request = CornerDetector::Request;
using Candidates = std::vector<CornerCandidate>;

constexpr int kSobelAperture = 3;
const cv::Size kGradientReach(kSobelAperture / 2, kSobelAperture / 2);
/// How many of the strongest pixels are considered for each corner that is wanted.
constexpr std::size_t kCandidatesPerCorner = 10;

cv::Size halfOf(const Size& window) {
    constexpr unsigned int kLargest = 1 << 28;  // leaves room for margins
    return cv::Size(std::min(window.getWidth() / 2, kLargest),
                    std::min(window.getHeight() / 2, kLargest));
}

cv::Mat boxAround(cv::Size reach) {
    return cv::Mat::ones(reach * 2 + cv::Size(1, 1), CV_8U);
}

/// Tells the pixels of a region whose response rests on no false mask pixel. What is masked, such
/// as a black border, makes corners wherever it meets the picture.
class Clearance {
public:
    Clearance(const Mask* mask, const Rectangle& region, const Size& window) {
        if (!mask) return;
        cv::erode(planes::view(mask->getImage())(planes::toRect(region)), _least,
                  boxAround(halfOf(window) + kGradientReach), {-1, -1}, 1, cv::BORDER_REPLICATE);
    }
    bool isClear(int x, int y) const { return !_least.data || _least(y, x) >= 128; }
    void drop(cv::Mat_<float>& response) const {
        if (_least.data) response.setTo(kNoCandidate, _least < 128);
    }

private:
    cv::Mat_<unsigned char> _least;
};

/// Drops the responses that rest on pixels beyond the picture's edge. Those are made up, which
/// turns every line that leaves the picture aslant into a corner.
void dropEdge(cv::Mat_<float>& response, const Rectangle& region, const Size& picture,
              const Size& window) {
    const cv::Size margin = halfOf(window) + kGradientReach;
    const cv::Rect area = planes::toRect(region);
    const cv::Rect sound = cv::Rect({margin.width, margin.height},
                                    cv::Size(picture.getWidth(), picture.getHeight()) - margin * 2);
    const cv::Rect kept = (sound & area) - area.tl();
    if ((sound & area).empty()) {
        response = kNoCandidate;
        return;
    }
    response.rowRange(0, kept.y) = kNoCandidate;
    response.rowRange(kept.br().y, response.rows) = kNoCandidate;
    response.colRange(0, kept.x) = kNoCandidate;
    response.colRange(kept.br().x, response.cols) = kNoCandidate;
}

/// A small square of a picture's responses.
struct Part {
    cv::Mat_<float> responses;
    float peak;
};

/// Leaves out the parts that show nothing at all, such as those of a black bar or a sky that is all
/// white.
std::vector<Part> divide(const cv::Mat_<float>& response) {
    constexpr int kSide = 16;  // pixels, which is more than any grain has
    const cv::Rect whole({}, response.size());
    std::vector<Part> parts;
    for (int y = 0; y < response.rows; y += kSide) {
        for (int x = 0; x < response.cols; x += kSide) {
            const cv::Mat_<float> part = response(cv::Rect(x, y, kSide, kSide) & whole);
            double peak = 0;
            cv::minMaxLoc(part, nullptr, &peak);
            if (peak > 0) parts.push_back({part, static_cast<float>(peak)});
        }
    }
    return parts;
}

/// How far a part's peak rises above its mean.
float measureUnevenness(const Part& part) {
    float sum = 0;
    int count = 0;
    for (const float value : part.responses) {
        if (value == kNoCandidate) continue;
        sum += value;
        ++count;
    }
    return part.peak * static_cast<float>(count) / sum;
}

/// What noise alone hardly exceeds, told by the faintest parts of a picture: some ground is flat,
/// or has straight edges, and shows nothing else.
double findNoiseLevel(const cv::Mat_<float>& response) {
    constexpr float kFaint = 3;  // times the peak of the faintest parts
    std::vector<Part> parts = divide(response);
    if (parts.empty()) return 0;
    const auto faintest = parts.begin() + std::ssize(parts) / 20;
    std::ranges::nth_element(parts, faintest, {}, &Part::peak);
    const float highest = kFaint * faintest->peak;

    std::vector<float> peaks, unevenness;
    for (const Part& part : parts) {
        if (part.peak > highest) continue;
        peaks.push_back(part.peak);
        unevenness.push_back(measureUnevenness(part));
    }
    // A camera's noise is alike everywhere: its peaks are 2.2 times their part's mean, and the
    // highest is twice most others. Compression leaves nothing in some places and grains in
    // others: these are 4 to 6 times the mean, and the highest 10 times most others and more.
    const double ratio = tnl_median(unevenness);
    return tnl_median(peaks) * ratio * ratio / 2;
}

/// Drops the maxima below `least`, but leaves the strongest `count`. Where the last of these are
/// among many equal ones, as the blocks of compressed pictures make, it takes some from all over.
void dropWeak(cv::Mat_<float>& maxima, double least, std::size_t count) {
    std::vector<float> strengths;
    std::copy_if(maxima.begin(), maxima.end(), std::back_inserter(strengths),
                 [](float value) { return value != kNoCandidate; });
    if (strengths.size() <= count) return;
    const auto next = strengths.begin() + static_cast<std::ptrdiff_t>(count);
    std::ranges::nth_element(strengths, next, std::greater());
    const float limit = *next;
    const std::size_t equal = std::ranges::count(strengths, limit);
    const std::size_t wanted = std::count(strengths.begin(), next, limit);
    std::size_t seen = 0;
    for (float& value : maxima) {
        const bool isTaken =
            value >= least || value > limit || (value == limit && seen++ * wanted % equal < wanted);
        if (!isTaken) value = kNoCandidate;
    }
}

/// Replaces every row by the greatest values of the rows within `reach`, which reach `done` rows
/// already. The time hardly depends on the reach.
void spreadOverRows(cv::Mat values, int done, int reach) {
    while (done < reach) {
        const int step = std::min(done + 1, reach - done);
        const cv::Mat before = values.clone();
        cv::Mat upper = values.rowRange(0, values.rows - step);
        cv::Mat lower = values.rowRange(step, values.rows);
        cv::max(upper, before.rowRange(step, values.rows), upper);
        cv::max(lower, before.rowRange(0, values.rows - step), lower);
        done += step;
    }
}

/// The greatest value in the box around each pixel. `reach` is no more than the size.
cv::Mat_<float> findGreatestAround(const cv::Mat_<float>& values, cv::Size reach) {
    // OpenCV takes time in proportion to the sides of its box.
    constexpr int kShortReach = 16;
    constexpr int kStrip = 64;  // few enough columns for the processor's cache
    const cv::Size done(std::min(reach.width, kShortReach), std::min(reach.height, kShortReach));
    cv::Mat_<float> greatest(values.size());
    preferHugePages(greatest.data, greatest.total() * sizeof(float));
    cv::dilate(values, greatest, boxAround(done));
    for (int y = 0; y < greatest.rows && done.width < reach.width; ++y) {
        spreadOverRows(greatest.row(y).reshape(1, greatest.cols), done.width, reach.width);
    }
    for (int x = 0; x < greatest.cols && done.height < reach.height; x += kStrip) {
        spreadOverRows(greatest.colRange(x, std::min(x + kStrip, greatest.cols)), done.height,
                       reach.height);
    }
    return greatest;
}

/// Marks the pixels that lie closer to a corner than the minimum distance.
class TakenArea {
public:
    TakenArea(cv::Size size, double distance)
        : _isTaken(size, 0),
          _distance(std::min<double>(size.width + size.height, std::abs(distance))) {}

    bool contains(int x, int y) const { return _isTaken(y, x) != 0; }

    void surround(int x, int y) {
        const int reach = static_cast<int>(_distance);
        for (int row = std::max(y - reach, 0); row <= std::min(y + reach, _isTaken.rows - 1);
             ++row) {
            const double rise = row - y;
            const double run = std::ceil(std::sqrt(_distance * _distance - rise * rise)) - 1;
            if (!(run >= 0)) continue;
            const int first = std::max(x - static_cast<int>(run), 0);
            const int last = std::min(x + static_cast<int>(run), _isTaken.cols - 1);
            std::fill(_isTaken[row] + first, _isTaken[row] + last + 1, 1);
        }
    }

private:
    cv::Mat_<unsigned char> _isTaken;
    double _distance;
};

/// The strengths of the pixels that nothing within the minimum distance, along both axes, exceeds.
/// Of equal ones, which drawn and compressed pictures have side by side, the first serves.
cv::Mat_<float> findLocalMaxima(const cv::Mat_<float>& response, const Request& request) {
    const int radius = std::max(truncateTo<int>(request.minimumDistance), 0);
    cv::Mat_<float> maxima = findGreatestAround(
        response, {std::min(radius, response.cols), std::min(radius, response.rows)});
    const double least = std::max<double>(request.fillsCount ? 0 : request.threshold,
                                          std::numeric_limits<float>::min());  // 0 is flat.
    TakenArea taken(response.size(), request.minimumDistance);
    for (int y = 0; y < response.rows; ++y) {
        for (int x = 0; x < response.cols; ++x) {
            const float value = response(y, x);
            if (value == maxima(y, x) && value >= least && !taken.contains(x, y)) {
                taken.surround(x, y);
            } else {
                maxima(y, x) = kNoCandidate;
            }
        }
    }
    // Far from any corner, noise would be the first to be taken.
    dropWeak(maxima, std::max(request.threshold, findNoiseLevel(response)), request.count);
    return maxima;
}

Feature toFeature(const CornerCandidate& corner, unsigned int rank, const Rectangle& region,
                  const Size& window) {
    return Feature(region.getX() + corner.x, region.getY() + corner.y, window, rank);
}

std::list<Feature> adaptiveNMS(const cv::Mat_<float>& response, const Rectangle& region,
                               const Request& request) {
    const Candidates ranked = findMostIsolated(findLocalMaxima(response, request), request.count);
    std::list<Feature> corners;
    for (std::size_t i = 0; i < ranked.size(); ++i) {
        corners.push_back(toFeature(ranked[i], i, region, request.window));
    }
    return corners;
}

/// Takes the strongest pixels in turn, of those that `qualifies` admits and that lie in the region
/// by `margin`, and skips what is too close to one that was taken.
template <typename Qualifies, typename Strength>
std::list<Feature> selectStrongest(const Rectangle& region, cv::Size margin, const Request& request,
                                   Qualifies qualifies, Strength strength) {
    const cv::Size size = planes::toRect(region).size();
    const cv::Size end = size - margin;
    if (end.width <= margin.width || end.height <= margin.height) return {};
    TakenArea taken(size, request.minimumDistance);
    const std::size_t mostCandidates = kCandidatesPerCorner * request.count;

    std::list<Feature> corners;
    // The strongest may crowd around a few corners. Then those elsewhere are ranked next.
    for (unsigned int rank = 0; corners.size() < request.count;) {
        CornerRanking ranking(mostCandidates);
        for (int y = margin.height; y < end.height; ++y) {
            for (int x = margin.width; x < end.width; ++x) {
                if (qualifies(x, y) && !taken.contains(x, y)) {
                    ranking.add({strength(x, y), x, y});
                }
            }
        }
        const Candidates candidates = ranking.finish();
        for (const CornerCandidate& candidate : candidates) {
            if (corners.size() == request.count) break;
            const unsigned int id = rank++;
            if (taken.contains(candidate.x, candidate.y)) continue;
            taken.surround(candidate.x, candidate.y);
            corners.push_back(toFeature(candidate, id, region, request.window));
        }
        if (candidates.size() < mostCandidates) break;
    }
    return corners;
}

std::list<Feature> selectFromResponse(const cv::Mat_<float>& response, const Rectangle& region,
                                      const Request& request) {
    if (request.adaptive) return adaptiveNMS(response, region, request);
    const auto strength = [&](int x, int y) { return response(y, x); };
    const auto qualifies = [&](int x, int y) { return response(y, x) > request.threshold; };
    return selectStrongest(region, halfOf(request.window), request, qualifies, strength);
}

std::list<Feature> selectFromGradients(const GradientField& field, const Rectangle& region,
                                       const Mask* mask, const Request& request) {
    const cv::Size half = halfOf(request.window);
    const Clearance clearance(mask, region, request.window);
    const auto strength = [&](int x, int y) {
        return field.smallerEigenvalue(x, y, half.width, half.height);
    };
    const auto qualifies = [&](int x, int y) {
        return field.energy(x, y) >= request.threshold && clearance.isClear(x, y);
    };
    return selectStrongest(region, half + kGradientReach, request, qualifies, strength);
}

int nearest(double value) {
    return truncateTo<int>(value + 0.5);
}

Size scaled(const Size& size, double factor) {
    return Size(nearest(size.getWidth() * factor), nearest(size.getHeight() * factor));
}

}  // namespace

const Image* CornerDetector::toGrey(const Image& image) {
    if (image.getColorSpace() == Image::GREYSCALE) return &image;
    return image.toGreyscale(_converted) ? &_converted : nullptr;
}

bool CornerDetector::computeResponse(const Image& image, const Rectangle& region,
                                     const Size& window) {
    if (window != Size(3, 3) && window != Size(5, 5)) return false;
    _response.resize(std::size_t{region.getWidth()} * region.getHeight());
    const Image* grey = toGrey(image);
    return grey && ImageSupplement::computeMinEigenValues(_response.data(), *grey, region,
                                                          kSobelAperture, window.getHeight());
}

bool CornerDetector::detect(std::list<Feature>& features, const Image& image,
                            const Rectangle& region, const Mask* mask, const Request& request) {
    if (mask && mask->getSize() != image.getSize()) return false;
    features.clear();
    return checks::guarded([&] {
        Rectangle clipped = region.intersection(planes::bounds(image));
        if (computeResponse(image, clipped, request.window)) {
            cv::Mat_<float> response(clipped.getHeight(), clipped.getWidth(), _response.data());
            dropEdge(response, clipped, image.getSize(), request.window);
            Clearance(mask, clipped, request.window).drop(response);
            features = selectFromResponse(response, clipped, request);
            return true;
        }
        GradientField field;
        if (!field.calculateGradients(image, clipped)) return false;
        features = selectFromGradients(field, clipped, mask, request);
        return true;
    });
}

bool CornerDetector::detectOnLevel(std::list<Feature>& corners, const Image& level, double scale,
                                   const Rectangle& region, const Mask* mask,
                                   const Request& request, bool haarDescriptor) {
    const Image* grey = toGrey(level);
    const Rectangle levelRegion(nearest(region.getX() * scale), nearest(region.getY() * scale),
                                scaled(region.getSize(), scale));
    if (!grey || !detect(corners, *grey, scale == 1 ? region : levelRegion, mask, request)) {
        return false;
    }
    for (Feature& corner : corners) {
        if (haarDescriptor) {
            corner.setDescriptor(
                getHaarDescriptor(*grey, nearest(corner.getU()), nearest(corner.getV())));
        }
        corner.setPosition({corner.getU() / scale, corner.getV() / scale});
        corner.setSize(scaled(request.window, 1 / scale));
    }
    return true;
}

bool CornerDetector::detect(std::list<Feature>& features, const ImagePyramid& pyramid,
                            const Rectangle& region, const Mask* mask, const Request& request,
                            bool haarDescriptor) {
    return checks::guarded([&] {
        Mask smallerMask;
        Request levelRequest = request;
        for (unsigned int level = 0; level < pyramid.getNumberOfLevels(); ++level) {
            const double scale = pyramid.getScaleFactor(level, 0);
            if (level > 0) {
                levelRequest.count = truncateTo<unsigned int>(request.count * scale * scale + 0.5);
                if (levelRequest.count == 0) break;
                if (mask && !mask->scale(smallerMask, pyramid.getScaleFactor())) return false;
                if (mask) mask = &smallerMask;
            }
            const Image* image = nullptr;
            std::list<Feature> corners;
            if (!pyramid.getImage(image, level) ||
                !detectOnLevel(corners, *image, scale, region, mask, levelRequest,
                               haarDescriptor)) {
                return false;
            }
            if (level == 0) features.clear();
            features.splice(features.end(), corners);
        }
        return true;
    });
}

}  // namespace quarnel::vision
