/*
 * Draws a textured triangle row by row. isTriangleVisible() is the cheap test beforehand;
 * warpTriangle() then finds where a row enters and leaves the triangle, and fills the pixels
 * between by mapping them back into the texture. Pixels lie at whole coordinates, and both ends of
 * a span count. Rows and columns are clamped to the output, and texel positions to the texture.
 */
#include "core/src/vision/georegistration/synthesis/Triangles.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

#include "libs/multiview/geometry/PolygonUtils.h"

namespace quarnel::vision {
namespace {

/// The sine of the angle at the first vertex, below which a triangle is seen edge-on.
constexpr double kLeastOpening = 0.01;

/// Where row `y` meets an edge. Both triangles of an edge get the same answer, so none leaves a
/// gap.
double crossing(const tnl_vector_2& upper, const tnl_vector_2& lower, double y) {
    // The edge must not be level. The caller sees to that by its choice of edge for the row.
    return std::lerp(upper.x(), lower.x(), (y - upper.y()) / (lower.y() - upper.y()));
}

/// The two texels around a position along one axis, and the weight of the first.
struct Taps {
    Taps(float position, unsigned int length) {
        // Positions outside the texture take its border, and NaN fails the comparison and becomes
        // 0.
        position = position > 0 ? std::min(position, length - 1.0F) : 0;
        first = static_cast<unsigned int>(position);
        // At the last texel both taps coincide. With a length of 4, position 2.25 gives texels 2
        // and 3 with a first weight of 0.75, and position 3 gives texel 3 twice.
        second = std::min<std::size_t>(first + 1, length - 1);
        weight = 1 - (position - static_cast<float>(first));
    }

    std::size_t first, second;
    float weight;
};

void sample(unsigned char* pixel, const Image& texture, const Taps& x, const Taps& y) {
    const unsigned int channels = texture.getBytesPerPixel();
    // Rows are a stride apart, which may be more than their pixels take up.
    const unsigned char* top = texture.getBaseAddress() + y.first * texture.getStride();
    const unsigned char* bottom = texture.getBaseAddress() + y.second * texture.getStride();
    const float a = x.weight, b = y.weight;
    for (unsigned int channel = 0; channel < channels; ++channel) {
        const std::size_t left = x.first * channels + channel;
        const std::size_t right = x.second * channels + channel;
        const int topLeft = static_cast<int>(top[left] * (b * a));
        pixel[channel] = static_cast<unsigned char>(
            static_cast<float>(topLeft) + top[right] * (b * (1 - a)) +
            bottom[left] * ((1 - b) * a) + bottom[right] * ((1 - b) * (1 - a)));
    }
}

void fillRow(Image& output, int y, double from, double to, const Image& texture,
             const tnl_matrix_3x3& outputToTexture) {
    // The mapping is linear until the division by z, so one step along the row adds the matrix's
    // first column. Multiplying the step by x, instead of adding it up, keeps rounding errors from
    // growing along the row.
    const Eigen::Vector3f start = (outputToTexture * tnl_vector_3(0, y, 1)).cast<float>();
    const Eigen::Vector3f step = outputToTexture.col(0).cast<float>();
    unsigned char* row = output.getBaseAddress() + static_cast<std::size_t>(y) * output.getStride();
    const int last = static_cast<int>(std::floor(std::min(to, output.getWidth() - 1.0)));
    // From 2.3 to 5.8 this fills the pixels 3, 4 and 5. A span that holds no whole number fills
    // none.
    for (int x = static_cast<int>(std::ceil(std::max(from, 0.0))); x <= last; ++x) {
        const Eigen::Vector3f texel = start + static_cast<float>(x) * step;
        sample(row + static_cast<std::size_t>(x) * output.getBytesPerPixel(), texture,
               Taps(texel.x() / texel.z(), texture.getWidth()),
               Taps(texel.y() / texel.z(), texture.getHeight()));
    }
}

}  // namespace

bool isTriangleVisible(const ScreenTriangle& triangle, const Size& screen) {
    const auto& [a, b, c] = triangle;
    // The sign matters too: with y pointing down, (0, 0), (1, 0), (1, 1) gives about 0.71 and
    // passes, while the same triangle seen from behind gives a negative value. Coinciding vertices
    // and NaN fail as well.
    if (!(PolygonUtils::Cross2((b - a).normalized(), (c - a).normalized()) > kLeastOpening)) {
        return false;
    }
    const Eigen::Array2d size(screen.getWidth(), screen.getHeight());
    const Eigen::Array2d least = a.cwiseMin(b).cwiseMin(c), most = a.cwiseMax(b).cwiseMax(c);
    // The bounding box must touch the screen and reach no more than one screen size beyond it. On
    // a width of 640, x has to stay between -640 and 1280.
    return (least >= -size && most <= 2 * size && most >= 0 && least <= size).all();
}

bool warpTriangle(Image& output, ScreenTriangle triangle, const Image& texture,
                  const tnl_matrix_3x3& outputToTexture) {
    // Pixels are written with the texture's channel count, so a different one in the output would
    // misplace or overrun them.
    if (texture.getBytesPerPixel() != output.getBytesPerPixel()) return false;
    // The order of the vertices may change here, as the mapping to the texture was made beforehand
    // and does not depend on it.
    std::ranges::sort(triangle, {}, [](const tnl_vector_2& vertex) { return vertex.y(); });
    const auto& [top, middle, bottom] = triangle;
    // A level triangle has no height to fill and would divide by zero; it counts as done.
    if (top.y() == bottom.y()) return true;

    const int last = static_cast<int>(std::floor(std::min(bottom.y(), output.getHeight() - 1.0)));
    for (int y = static_cast<int>(std::ceil(std::max(top.y(), 0.0))); y <= last; ++y) {
        const double longSide = crossing(top, bottom, y);
        // The middle row takes its vertex directly. This also covers a level upper or lower edge,
        // on which crossing() would divide by zero.
        const double shortSide = y < middle.y()   ? crossing(top, middle, y)
                                 : y > middle.y() ? crossing(middle, bottom, y)
                                                  : middle.x();
        // The middle vertex may lie on either side of the long edge, so the ends are put in order.
        fillRow(output, y, std::min(longSide, shortSide), std::max(longSide, shortSide), texture,
                outputToTexture);
    }
    return true;
}

}  // namespace quarnel::vision
