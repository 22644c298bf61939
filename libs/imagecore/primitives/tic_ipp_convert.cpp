/*
 * Changes the depth, the value range or the colour space of pixels. Conversions of depth and range
 * go through `convert_linearly`, except `truncate`, which has its own loop because OpenCV would
 * round. Colour conversions go through `convert_colours`, and planar YUV is joined or split by the
 * functions of `tic_ipp_copy.h` on the way. A failure in one step returns before the next begins.
 */
#include "libs/imagecore/primitives/tic_ipp_convert.h"

#include <opencv2/imgproc.hpp>

#include "libs/imagecore/primitives/Views.h"

namespace tic_ipp {
namespace {

// The code determines how many channels `dst` must have. OpenCV cannot reallocate the constant
// matrix, so a mismatch ends as `tic_ipp_failed`.
int convert_colours(const image& src, const image& dst, int code) {
    return attempt({src, dst}, [&] { cv::cvtColor(mat(src), mat(dst), code); });
}

int convert_linearly(const image& src, const image& dst, double gain, double offset) {
    return attempt({src, dst}, [&] {
        cv::Mat values = mat(src);
        // The floats are viewed as a single channel for the arithmetic, because OpenCV takes a
        // plain number as a scalar with zeros for the further channels, and `offset` would reach
        // the first one alone.
        if (values.depth() == CV_32F) {
            // OpenCV rounds through an int, which turns huge values into 0.
            values = cv::min(values.reshape(1) * gain + offset, 65535);
            // The channels are restored first, since `convertTo` keeps their number. It also
            // rounds and saturates, so 300.0 becomes 255 in 8 bits.
            values.reshape(src.channels()).convertTo(mat(dst), mat(dst).depth());
        } else {
            values.convertTo(mat(dst), mat(dst).depth(), gain, offset);
        }
    });
}

}  // namespace

int convert(const image& src, const image& dst) {
    return convert_linearly(src, dst, 1, 0);
}

int truncate(const image& src, const image& dst) {
    return attempt({src, dst}, [&] {
        for (int y = 0; y < src.height(); ++y) {
            const auto* values = reinterpret_cast<const float*>(src.address(0, y));
            std::transform(values, values + src.width() * src.channels(), dst.address(0, y),
                           [](float value) {
                               // Limits the value before the cast, which is undefined for floats
                               // outside the range of the target. 254.9 becomes 254, 300 becomes
                               // 255, and negative values and NaN become 0.
                               return static_cast<u8>(value > 0 ? std::min(value, 255.0F) : 0);
                           });
        }
    });
}

int scale(const image& src, const image& dst, float low, float high) {
    // Equal bounds would make the level 0 and the division below meaningless. A NaN is refused as
    // well.
    if (!(low < high)) return tic_ipp_bad_argument;
    // The width of one 8-bit level in floats. For 10 ... 520 it is 2: the level 100 becomes 100 *
    // 2 + 10 = 210, and back, 210 / 2 - 10 / 2 = 100.
    const double level = (static_cast<double>(high) - low) / 255;
    return src.pixel_type() == tic_8u ? convert_linearly(src, dst, level, low)
                                      : convert_linearly(src, dst, 1 / level, -low / level);
}

int duplicate(const image& grey, const image& dst) {
    return convert_colours(grey, dst, cv::COLOR_GRAY2RGB);
}

int rgb_to_gray(const image& src, const image& dst) {
    return convert_colours(src, dst, cv::COLOR_RGB2GRAY);
}

int rgb_to_hsv(const image& src, const image& dst) {
    return convert_colours(src, dst, cv::COLOR_RGB2HSV_FULL);
}

int hsv_to_rgb(const image& src, const image& dst) {
    return convert_colours(src, dst, cv::COLOR_HSV2RGB_FULL);
}

int yuv_to_rgb(const image& y, const image& u, const image& v, const image& dst) {
    // `dst` doubles as scratch memory: it holds the merged YUV pixels until they are converted in
    // place.
    const int status = merge_planes(y, u, v, dst);
    return status < 0 ? status : convert_colours(dst, dst, cv::COLOR_YUV2RGB);
}

}  // namespace tic_ipp

using namespace tic_ipp;

int tic_ipp_rgb_to_yuv_8u_C3P3R(const u8* src, int src_step, u8* const dst[3], int dst_step,
                                tic_ipp_size size) {
    const image rgb = region<3>(src, src_step, size);
    // `dst` is an array of pointers and is read by `plane`, so it is checked here. The planes
    // themselves are validated in `split_planes`.
    if (const int status = dst ? validate(rgb) : tic_ipp_null_pointer) return status;
    // OpenCV writes the three channels interleaved, so they need an image of their own before they
    // are split.
    const image yuv(size.width, size.height, tic_colour, tic_8u);
    const auto plane = [&](int i) { return region<1>(dst[i], dst_step, size); };
    const int status = convert_colours(rgb, yuv, cv::COLOR_RGB2YUV);
    return status < 0 ? status : split_planes(yuv, plane(0), plane(1), plane(2));
}

int tic_ipp_cfa_to_rgb_8u_C1C3R(const u8* src, tic_ipp_rect rect, tic_ipp_size src_size,
                                int src_step, u8* dst, int dst_step, int grid, int interpolation) {
    // OpenCV names a grid by the second and third pixels of its second row.
    constexpr int kCodes[] = {cv::COLOR_BayerRG2RGB, cv::COLOR_BayerBG2RGB, cv::COLOR_BayerGR2RGB,
                              cv::COLOR_BayerGB2RGB};
    // The grid is the index into `kCodes`. For grid 0, BGGR, the second row runs G, R, G, so its
    // second and third pixels give the name BayerRG.
    if (grid < 0 || grid > 3) return tic_ipp_bad_argument;
    if (interpolation != 0) return tic_ipp_bad_interpolation;
    // OpenCV makes smaller images black.
    if (src_size.width < 3 || src_size.height < 3) return tic_ipp_bad_size;
    const image mosaic = region<1>(src, src_step, src_size);
    const image result = region<3>(dst, dst_step, {rect.width, rect.height});
    // Subtracting instead of adding x and width avoids an overflow. In an image 10 wide, x = 8
    // leaves 2 columns, so a width of 3 is refused.
    if (rect.x < 0 || rect.y < 0 || rect.width > src_size.width - rect.x ||
        rect.height > src_size.height - rect.y) {
        return tic_ipp_bad_rectangle;
    }
    return attempt({mosaic, result}, [&] {
        // The whole mosaic is converted and then cropped. This way pixels at the edge of `rect`
        // still use their neighbours outside it, and the grid is counted from the image's corner,
        // whatever x and y are.
        cv::Mat colours;
        cv::cvtColor(mat(mosaic), colours, kCodes[grid]);
        colours(cv::Rect(rect.x, rect.y, rect.width, rect.height)).copyTo(mat(result));
    });
}
