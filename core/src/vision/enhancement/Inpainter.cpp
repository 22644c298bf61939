#include "quarnel/vision/Inpainter.h"

#include <algorithm>
#include <opencv2/photo.hpp>

#include "core/src/image/PlaneViews.h"

namespace quarnel::vision {

/// The fill of one region, with its work images.
class InpainterSupplement {
public:
    InpainterSupplement(const cv::Mat& holes, float radius, Inpainter::AlgorithmEnum algorithm)
        : _size(holes.size()),
          _radius(std::min(radius, kLargestRadius)),
          _method(algorithm == Inpainter::TELEA ? cv::INPAINT_TELEA : cv::INPAINT_NS) {
        pad(holes, _holes);
    }

    cv::Size size() const { return _size; }

    /// Fills the colours of `pixels` in place.
    void inpaint(const cv::Mat& pixels) {
        _colors.create(_size, pixels.channels() == 1 ? CV_8UC1 : CV_8UC3);
        if (pixels.channels() == 4) {
            cv::mixChannels(pixels, _colors, {0, 0, 1, 1, 2, 2});
        } else {
            pixels.copyTo(_colors);
        }
        pad(_colors, _padded);
        cv::inpaint(_padded, _holes, _filled, _radius, _method);
        planes::copyColors(_filled(cv::Rect({kPadding, kPadding}, _size)), pixels);
    }

private:
    static constexpr float kLargestRadius = 100;
    /// OpenCV takes the second row and column in place of the first, whether they exist or not and
    /// whether they are holes or not. With the edges repeated that does no harm.
    static constexpr int kPadding = 2;

    static void pad(const cv::Mat& source, cv::Mat& padded) {
        cv::copyMakeBorder(source, padded, kPadding, kPadding, kPadding, kPadding,
                           cv::BORDER_REPLICATE | cv::BORDER_ISOLATED);
    }

    const cv::Size _size;
    const float _radius;
    const int _method;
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
    return planes::attempt([&] {
        _supplement = std::make_unique<InpainterSupplement>(
            planes::view(mask.getImage())(planes::toRect(region)), radius, algorithm);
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
           planes::attempt([&] { _supplement->inpaint(planes::view(output)(area)); });
}

}  // namespace quarnel::vision
