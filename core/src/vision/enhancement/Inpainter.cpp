#include "quarnel/vision/Inpainter.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <opencv2/photo.hpp>
#include <vector>

#include "core/src/image/PlaneViews.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {

namespace {

/// OpenCV reads the second row and column in place of the first, whether they exist or not and
/// whether they are holes or not. So it is given a frame of sound pixels around the region.
constexpr int kPadding = 2;
constexpr float kLargestRadius = 100;

struct StandIn {
    cv::Point hole;
    cv::Point source;
};

/// The nearest sound pixel to each hole on the edge.
std::vector<StandIn> findStandIns(const cv::Mat1b& holes) {
    std::vector<cv::Point> sound;
    cv::findNonZero(holes == 0, sound);
    if (sound.empty()) return {};
    cv::Mat distances;
    cv::Mat1i nearest;  // Counts the sound pixels from 1, row by row.
    cv::distanceTransform(holes, distances, nearest, cv::DIST_L2, 5, cv::DIST_LABEL_PIXEL);

    std::vector<StandIn> standIns;
    const auto add = [&](const cv::Point& p) {
        if (holes(p) != 0) standIns.push_back({p, sound.at(nearest(p) - 1)});
    };
    for (int x = 0; x < holes.cols; ++x) {
        for (int y : {0, holes.rows - 1}) add({x, y});
    }
    for (int y = 0; y < holes.rows; ++y) {
        for (int x : {0, holes.cols - 1}) add({x, y});
    }
    return standIns;
}

void pad(const cv::Mat& source, cv::Mat& padded, int border) {
    cv::copyMakeBorder(source, padded, kPadding, kPadding, kPadding, kPadding,
                       border | cv::BORDER_ISOLATED);
}

}  // namespace

/// The fill of one region, with its work images.
class InpainterSupplement {
public:
    InpainterSupplement(const cv::Mat& holes, float radius, Inpainter::AlgorithmEnum algorithm)
        : _size(holes.size()),
          _radius(std::min(radius, kLargestRadius)),
          _method(algorithm == Inpainter::TELEA ? cv::INPAINT_TELEA : cv::INPAINT_NS),
          _standIns(findStandIns(holes)) {
        pad(holes, _holes, cv::BORDER_CONSTANT);
    }

    cv::Size size() const { return _size; }

    /// Fills the colours of `pixels` in place.
    void inpaint(const cv::Mat& pixels) {
        if (pixels.channels() == 4) {
            cv::cvtColor(pixels, _colors, cv::COLOR_RGBA2RGB);
        } else {
            pixels.copyTo(_colors);
        }
        for (const auto& [hole, source] : _standIns) {
            std::copy_n(_colors.ptr(source.y, source.x), _colors.channels(),
                        _colors.ptr(hole.y, hole.x));
        }
        pad(_colors, _padded, cv::BORDER_REPLICATE);
        cv::inpaint(_padded, _holes, _filled, _radius, _method);
        planes::copyColors(_filled(cv::Rect({kPadding, kPadding}, _size)), pixels);
    }

private:
    const cv::Size _size;
    const float _radius;
    const int _method;
    const std::vector<StandIn> _standIns;
    cv::Mat _holes;
    cv::Mat _colors;
    cv::Mat _padded;
    cv::Mat _filled;
};

Inpainter::Inpainter() = default;
Inpainter::~Inpainter() = default;

bool Inpainter::initialize(const Mask& mask, const Rectangle& region, float radius,
                           AlgorithmEnum algorithm) {
    reset();
    if (!planes::contains(mask.getImage(), region) || planes::isEmpty(region.getSize()) ||
        !(radius >= 1)) {
        return false;
    }
    return checks::guarded([&] {
        const cv::Mat holes = planes::view(mask.getImage())(planes::toRect(region));
        const auto count = static_cast<std::size_t>(cv::countNonZero(holes));
        if (count == holes.total()) return false;  // there is nothing to fill them from
        _supplement = std::make_unique<InpainterSupplement>(holes, radius, algorithm);
        return true;
    });
}

void Inpainter::reset() {
    _supplement.reset();
}

bool Inpainter::inpaint(Image& output, const Image& input, const Rectangle& region) {
    const cv::Rect area = planes::toRect(region);
    if (!_supplement || !planes::contains(input, region) || area.size() != _supplement->size()) {
        return false;
    }
    if (input.isYUV() && !input.convert(_converted, Image::RGB24)) return false;
    const Image& frame = input.isYUV() ? _converted : input;
    return frame.copy(output) &&
           checks::guarded([&] { _supplement->inpaint(planes::view(output)(area)); });
}

}  // namespace quarnel::vision
