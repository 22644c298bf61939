#include "core/src/image/kernels/TrackingKernels.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>

#include "core/src/image/PlaneViews.h"
#include "core/src/image/kernels/Geometry.h"

namespace quarnel {
namespace {

using Levels = std::vector<std::unique_ptr<Image>>;
using Points = std::vector<cv::Point2f>;

bool makeBaseLevel(Image& level, const Image& source) {
    if (source.isYUV()) return source.toGreyscale(level);
    if (source.getBytesPerPixel() != 4) return source.copy(level);
    return source.convert(level, source.getRedOffset() == 0 ? Image::RGB24 : Image::BGR24);
}

void resize(Levels& levels, unsigned int count) {
    levels.resize(count);
    for (auto& level : levels) {
        if (!level) level = std::make_unique<Image>();
    }
}

/// Computes every level but the first from the one before.
bool reduceLevels(Levels& levels) {
    for (std::size_t i = 1; i < levels.size(); ++i) {
        const Image& larger = *levels[i - 1];
        Image& smaller = *levels[i];
        const Size half((larger.getWidth() + 1) / 2, (larger.getHeight() + 1) / 2);
        if (!smaller.setParameters(half, larger.getColorSpace(), larger.getOrigin()) ||
            !planes::attempt([&] { cv::pyrDown(planes::view(larger), planes::view(smaller)); })) {
            return false;
        }
    }
    return true;
}

bool makeGreyLevel(Image& level, const Image& source) {
    if (source.getColorSpace() == Image::GREYSCALE) return source.copy(level);
    if (source.getColorSpace() == Image::YUV444) {
        Image colours;
        return source.convert(colours, Image::RGB24) && makeGreyLevel(level, colours);
    }
    return level.setParameters(source.getSize(), Image::GREYSCALE, source.getOrigin()) &&
           RegionKernels::convertToWeightedGrey(level.getBaseAddress(), level.getStride(), source,
                                                planes::kLumaWeights);
}

/// The largest extent of a feature, within what the frame and the tracker allow.
int chooseWindow(const std::list<vision::Feature>& features, const Image& frame) {
    unsigned int window = 0;
    for (const vision::Feature& feature : features) {
        window = std::max({window, feature.getWidth(), feature.getHeight()});
    }
    window = std::min(window, std::max(frame.getWidth(), frame.getHeight()));
    return static_cast<int>(std::max(window, 3U));
}

/// OpenCV takes a ready pyramid only if a margin of one window can be read around each level.
std::vector<cv::Mat> withMargins(const TrackingPyramid& pyramid, int margin) {
    std::vector<cv::Mat> levels;
    for (const auto& level : pyramid.levels) {
        const cv::Mat pixels = planes::view(*level);
        cv::Mat padded;
        cv::copyMakeBorder(pixels, padded, margin, margin, margin, margin, cv::BORDER_REFLECT_101);
        levels.push_back(padded(cv::Rect({margin, margin}, pixels.size())));
    }
    return levels;
}

struct Flow {
    Points ends;
    std::vector<unsigned char> found;
    std::vector<float> residues;
};

Flow computeFlow(const std::vector<cv::Mat>& from, const std::vector<cv::Mat>& to,
                 const Points& starts, Points guesses, int window, const cv::TermCriteria& stop) {
    Flow flow{std::move(guesses)};
    cv::calcOpticalFlowPyrLK(from, to, starts, flow.ends, flow.found, flow.residues,
                             {window, window}, static_cast<int>(from.size()) - 1, stop,
                             cv::OPTFLOW_USE_INITIAL_FLOW);
    return flow;
}

void moveFeatures(std::list<vision::Feature>& features, const Flow& flow, double maximumResidue) {
    std::size_t i = 0;
    for (vision::Feature& feature : features) {
        feature.setPosition({flow.ends[i].x, flow.ends[i].y});
        feature.setResidue(flow.residues[i]);
        feature.setTracked(flow.found[i] && flow.residues[i] < maximumResidue);
        ++i;
    }
}

}  // namespace

bool TrackingKernels::buildGaussianLevels(Levels& levels, const Image& source, unsigned int count) {
    if (count == 0 || source.getBytesPerPixel() == 0 || planes::isEmpty(source)) return false;
    resize(levels, count);
    return makeBaseLevel(*levels.front(), source) && reduceLevels(levels);
}

std::unique_ptr<TrackingPyramid> TrackingKernels::buildTrackingPyramid(const Image& source,
                                                                       unsigned int count) {
    if (count == 0 || planes::isEmpty(source)) return nullptr;
    auto pyramid = std::make_unique<TrackingPyramid>();
    resize(pyramid->levels, count);
    const bool built =
        makeGreyLevel(*pyramid->levels.front(), source) && reduceLevels(pyramid->levels);
    return built ? std::move(pyramid) : nullptr;
}

bool TrackingKernels::initializeTrackingPyramids(const Image& source, unsigned int count,
                                                 TrackingContext& context) {
    auto pyramid = buildTrackingPyramid(source, count);
    if (!pyramid) return false;
    context = {nullptr, std::move(pyramid)};
    return true;
}

bool TrackingKernels::updateTrackingPyramids(const Image& source, TrackingContext& context) {
    if (!context.current) return false;
    auto pyramid = buildTrackingPyramid(source, context.current->levels.size());
    if (!pyramid) return false;
    context = {std::move(context.current), std::move(pyramid)};
    return true;
}

bool TrackingKernels::trackFeatures(std::list<vision::Feature>& features,
                                    unsigned int maximumIterations, double minimumDisplacement,
                                    double maximumResidue, const TrackingContext& context,
                                    const Point<double>* offset, std::list<double>* distances) {
    if (distances) distances->clear();
    if (features.empty()) return true;
    if (!context.previous || !context.current) return false;
    const Image& frame = *context.current->levels.front();
    if (context.previous->levels.front()->getSize() != frame.getSize()) return false;

    const int window = chooseWindow(features, frame);
    const cv::TermCriteria stop(cv::TermCriteria::COUNT | cv::TermCriteria::EPS,
                                cv::saturate_cast<int>(maximumIterations), minimumDisplacement);
    const cv::Point2f shift = offset ? cv::Point2f(offset->getX(), offset->getY()) : cv::Point2f();
    return planes::attempt([&] {
        Points starts;
        Points guesses;
        for (const vision::Feature& feature : features) {
            starts.emplace_back(feature.getU(), feature.getV());
            guesses.push_back(starts.back() + shift);
        }
        const auto previous = withMargins(*context.previous, window);
        const auto current = withMargins(*context.current, window);
        const Flow forth = computeFlow(previous, current, starts, std::move(guesses), window, stop);
        moveFeatures(features, forth, maximumResidue);
        if (!distances) return;

        const Flow back = computeFlow(current, previous, forth.ends, starts, window, stop);
        for (std::size_t i = 0; i < starts.size(); ++i) {
            const bool found = forth.found[i] && back.found[i];
            distances->push_back(found ? cv::norm(back.ends[i] - starts[i]) : -1);
        }
    });
}

bool TrackingKernels::computeMinEigenValues(float* output, const Image& image,
                                            const Rectangle& region, int apertureSize,
                                            int averagingWindow) {
    const auto isAllowed = [](int size) { return size == 3 || size == 5; };
    Image window;
    if (!output || image.getColorSpace() != Image::GREYSCALE ||
        !geometry::isWindowOf(image, region) || !isAllowed(apertureSize) ||
        !isAllowed(averagingWindow) || !planes::wrapRegion(window, image, region)) {
        return false;
    }
    return planes::attempt([&] {
        cv::Mat values(planes::toRect(region).size(), CV_32F, output);
        cv::cornerMinEigenVal(planes::view(window), values, averagingWindow, apertureSize,
                              cv::BORDER_REPLICATE);
        values *= 255;  // The scale on which the corner detector's thresholds are stated.
    });
}

}  // namespace quarnel
