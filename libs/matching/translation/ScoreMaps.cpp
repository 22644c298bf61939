/*
 * Scores how well two grey images agree at each shift of a small grid. The mean absolute
 * difference goes shift by shift: it cuts out the overlap, reads both parts' means from
 * summed-area tables, brightens A by the difference and adds up its rows against B's. The other
 * two scores share one template search and differ only in how they combine its sums. Cells without
 * a score are not written, so the caller has to set the map beforehand.
 */
#include "libs/matching/translation/ScoreMaps.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "libs/imagecore/primitives/Views.h"

namespace Tessel::ScoreMaps {

namespace {

using Rectangle = tic_rectangle<int>;

/// Pixels this near to an edge are left out of the mean absolute difference.
constexpr int kEdge = 2;

bool isSet(const Rectangle& region) {
    return region.valid && !region.is_empty();
}

Rectangle shifted(const Rectangle& rectangle, int dx, int dy) {
    return {rectangle.x0 + dx, rectangle.y0 + dy, rectangle.x1 + dx, rectangle.y1 + dy};
}

/// The pixels p of A that are compared with B(p - (dx, dy)).
Rectangle overlap(const tic_grey_image& A, const tic_grey_image& B, const Rectangle& region, int dx,
                  int dy) {
    const Rectangle usableInB(0, 0, B.width() - kEdge, B.height() - kEdge);
    const Rectangle both =
        Rectangle::shared_area(A.bounds().grown(-kEdge), shifted(usableInB, dx, dy));
    if (!isSet(region)) return both;
    // The region's far edges belong to it, but rectangles here end before x1 and y1. Columns 10 to
    // 19 thus become 10 to 20; at dx = 3 the shifted copy is 13 to 23, which leaves the 7 columns
    // 13 to 19.
    const Rectangle closed(region.x0, region.y0, region.x1 + 1, region.y1 + 1);
    return Rectangle::shared_area(both, Rectangle::shared_area(closed, shifted(closed, dx, dy)));
}

struct Sum {
    std::int64_t total = 0;
    std::int64_t count = 0;
};

// The loops of these two are written so that the compiler uses the processor's instruction for
// sums of absolute differences.
void addRow(const std::uint8_t* a, const std::uint8_t* b, int length, Sum& sum) {
    int total = 0;
    for (int x = 0; x < length; ++x) total += std::abs(a[x] - b[x]);
    sum.total += total;
    sum.count += length;
}

void addMaskedRow(const std::uint8_t* a, const std::uint8_t* b, const std::uint8_t* maskA,
                  const std::uint8_t* maskB, int length, Sum& sum) {
    int total = 0, count = 0;
    for (int x = 0; x < length; ++x) {
        // All ones where both masks are set, otherwise 0. A dropped pair then turns into 0 - 0 and
        // adds nothing to either sum, without a branch in the loop.
        const std::uint8_t keep = -(std::min(maskA[x], maskB[x]) != 0);
        total += std::abs(std::uint8_t(a[x] & keep) - std::uint8_t(b[x] & keep));
        count += std::uint8_t(keep & 1);
    }
    sum.total += total;
    sum.count += count;
}

/// The mean grey level of any part of a picture, over the pixels that its mask keeps.
class Means {
public:
    Means(const tic_grey_image& image, const tic_grey_image& mask) {
        const cv::Mat pixels = tic_ipp::mat(image);
        cv::Mat kept(pixels.size(), CV_8U, cv::Scalar(1)), greys = pixels;
        if (!mask.empty()) {
            // Ones and zeros instead of 255 and 0, so that the product keeps the grey levels and
            // the integral counts pixels.
            kept = (tic_ipp::mat(mask)(cv::Rect({}, pixels.size())) != 0) / 255;
            greys = pixels.mul(kept);
        }
        cv::integral(greys, _greys, CV_64F);
        cv::integral(kept, _counts, CV_64F);
    }

    /// 0 where the mask keeps none.
    double operator()(const Rectangle& part) const {
        return sum(_greys, part) / std::max(sum(_counts, part), 1.0);
    }

private:
    // An entry sums what lies above and to the left of it, its own row and column left out, so
    // four lookups give the sum of a part inside the picture, whatever its size.
    static double sum(const cv::Mat1d& sums, const Rectangle& part) {
        return sums(part.y1, part.x1) - sums(part.y0, part.x1) - sums(part.y1, part.x0) +
               sums(part.y0, part.x0);
    }

    cv::Mat1d _greys;
    cv::Mat1d _counts;
};

/// A copy of a picture, made brighter or darker.
class Brightened {
public:
    explicit Brightened(const tic_grey_image& original) : _original(original) {}

    // The copy is rebuilt only when the level changes, and a later call may overwrite what an
    // earlier one returned. It starts out unfilled, but with `_levels` at 0, a request that the
    // original answers.
    const tic_grey_image& by(int levels) {
        if (levels == 0) return _original;
        // In bytes throughout, of which the processor takes most at a time.
        const std::uint8_t least = std::max(-levels, 0), most = 255 - std::max(levels, 0);
        const int width = _original.width();
        for (int y = 0; levels != _levels && y < _original.height(); ++y) {
            const std::uint8_t* from = _original.row(y);
            std::uint8_t* to = _copy.row(y);
            // Clamping first keeps the byte from wrapping round: at +20 a pixel of 250 is cut to
            // 235 and ends at 255, at -20 one of 5 is raised to 20 and ends at 0.
            for (int x = 0; x < width; ++x) to[x] = std::clamp(from[x], least, most) + levels;
        }
        _levels = levels;
        return _copy;
    }

private:
    const tic_grey_image& _original;
    tic_grey_image _copy{_original.width(), _original.height()};
    int _levels = 0;
};

/// Fills the map with `score(ΣAB, ΣA², ΣB²)` wherever neither block is black.
bool slideTemplate(const tic_grey_image& A, const tic_grey_image& B, const Rectangle& region,
                   tic_float_image& map, auto score) {
    const int searchX = map.width() / 2, searchY = map.height() / 2;
    // The margin equals the largest shift, so the template stays inside A's region: with a region
    // 100 wide and a map 21 wide it is 80 wide and has 21 positions, of which number 10, counted
    // from 0, is no shift.
    const Rectangle middle(region.x0 + searchX, region.y0 + searchY, region.x1 - searchX,
                           region.y1 - searchY);
    const int w = middle.width(), h = middle.height();
    if (w <= 0 || h <= 0 || !A.bounds().contains(region) || !B.bounds().contains(region)) {
        return false;
    }
    const cv::Mat source = tic_ipp::mat(A.view(region)), pattern = tic_ipp::mat(B.view(middle));
    cv::Mat1f products;
    cv::matchTemplate(source, pattern, products, cv::TM_CCORR);
    cv::Mat1d sums, squares;
    cv::integral(source, sums, squares, CV_64F, CV_64F);
    const double bb = cv::norm(pattern, cv::NORM_L2SQR);

    for (int v = 0; v < map.height(); ++v) {
        for (int u = 0; u < map.width(); ++u) {
            const double aa =
                squares(v + h, u + w) - squares(v + h, u) - squares(v, u + w) + squares(v, u);
            if (aa > 0 && bb > 0) map(u, v) = score(products(v, u), aa, bb);
        }
    }
    return true;
}

}  // namespace

void normaliseBrightness(tic_grey_image& image, const Rectangle& region,
                         const tic_grey_image& mask) {
    const Rectangle area =
        Rectangle::shared_area(isSet(region) ? region : image.bounds(), image.bounds());
    Sum sum;
    for (int y = area.y0; y < area.y1; ++y) {
        for (int x = area.x0; x < area.x1; ++x) {
            if (!mask.empty() && mask(x, y) == 0) continue;
            sum.total += image(x, y);
            ++sum.count;
        }
    }
    if (sum.count == 0) return;
    cv::Mat pixels = tic_ipp::mat(image);
    pixels += 128 - int(sum.total / sum.count);
}

void meanAbsoluteDifference(const tic_grey_image& A, const tic_grey_image& B,
                            const Rectangle& region, const tic_grey_image& mask,
                            tic_float_image& map) {
    const Means meansOfA(A, mask), meansOfB(B, mask);
    Brightened levelled(A);
    for (int v = 0; v < map.height(); ++v) {
        for (int u = 0; u < map.width(); ++u) {
            const int dx = u - map.width() / 2, dy = v - map.height() / 2;
            const Rectangle area = overlap(A, B, region, dx, dy);
            if (area.is_empty()) continue;
            // The whole pictures' means differ by what only one of them shows.
            const double change = meansOfB(shifted(area, -dx, -dy)) - meansOfA(area);
            const tic_grey_image& a = levelled.by(int(std::lround(change)));
            const int x = area.x0;
            Sum sum;
            for (int y = area.y0; y < area.y1; ++y) {
                if (mask.empty()) {
                    addRow(&a(x, y), &B(x - dx, y - dy), area.width(), sum);
                } else {
                    // One mask serves both pictures: it is read at p for A and at p - (dx, dy) for
                    // B.
                    addMaskedRow(&a(x, y), &B(x - dx, y - dy), &mask(x, y), &mask(x - dx, y - dy),
                                 area.width(), sum);
                }
            }
            if (sum.count > 0) map(u, v) = -float(sum.total) / float(sum.count);
        }
    }
}

bool squaredDistance(const tic_grey_image& A, const tic_grey_image& B, const Rectangle& region,
                     tic_float_image& map) {
    return slideTemplate(A, B, region, map, [](double ab, double aa, double bb) {
        // The products are floats, so rounding could push the distance of equal blocks just below
        // 0. With A twice as bright as B, aa = 4bb and ab = 2bb, and the score is -(4 - 4 + 1) / 2
        // = -0.5.
        return -std::max(aa - 2 * ab + bb, 0.0) / std::sqrt(aa * bb);
    });
}

bool crossCorrelation(const tic_grey_image& A, const tic_grey_image& B, const Rectangle& region,
                      tic_float_image& map) {
    // At most 1, up to rounding, by the Cauchy-Schwarz inequality, and 1 where one block is a
    // multiple of the other, so a change of contrast alone costs nothing here.
    return slideTemplate(A, B, region, map,
                         [](double ab, double aa, double bb) { return ab / std::sqrt(aa * bb); });
}

}  // namespace Tessel::ScoreMaps
