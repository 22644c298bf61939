/*
 * Scores how alike the pixels around blobs are. `ComputePatchAppearance` compares two blobs where
 * they lie: it cuts a window around each and turns the five sums from `MeasurePatches` into a
 * correlation. `SearchPatchMatch` instead slides one blob's patch over a larger window of the
 * other image and takes the best placement. Both cut with `CutWindow`, which clamps to the size of
 * image A even when it cuts from image B.
 */
#include "capture/tracking/matching/PatchAppearance.h"

#include <numeric>
#include <span>

#include "capture/tracking/matching/PatchMoments.h"
#include "capture/tracking/patch/Pixels.h"

namespace Fenra {
namespace {

using TPixel = std::array<int, 2>;

struct VWindow {
    TPixel m_Origin;
    ByteImage m_Pixels;
};

/// The window of `image` around a blob, clamped to the size of `bounds`.
VWindow CutWindow(const ByteImage& image, const ByteImage& bounds, const VBlob_V3& blob,
                  const TPixel& halfSize) {
    TPixel origin{RoundToPixel(blob.x) - halfSize[0], RoundToPixel(blob.y) - halfSize[1]};
    TPixel size{2 * halfSize[0], 2 * halfSize[1]};
    // A window wholly to the left of the image or above it stays empty. That ends as an appearance
    // of 0, or as a search without placements.
    if (origin[0] + size[0] <= 0 || origin[1] + size[1] <= 0) return {};
    ClampRectangleToImage(origin, size, bounds.width(), bounds.height());
    // The size may still be too large, because `bounds` can exceed `image` and because moving a
    // negative origin does not shorten the window. Origin -3 and size 200 in a width of 100 come
    // back as 0 and 102, which is cut to 100 here.
    return {origin,
            image.view_if_inside(origin[0], origin[1], std::min(size[0], image.width() - origin[0]),
                                 std::min(size[1], image.height() - origin[1]))};
}

/// With rows that are contiguous, and zeros beyond them where they are narrow.
ByteImage ForMeasuring(const ByteImage& patch) {
    if (patch.x_step() == 1 && patch.width() >= kNarrowestPatch) return patch;
    // The added zeros raise none of the five sums, and `Correlate` counts pixels by the unpadded
    // width, so padding does not change the result.
    ByteImage copy(std::max(patch.width(), kNarrowestPatch), patch.height());
    for (int y = 0; y < patch.height(); ++y) {
        for (int x = 0; x < patch.width(); ++x) copy(x, y) = patch(x, y);
    }
    return copy;
}

/// Zero-mean correlation of two patches of one size; -1 if flat.
double Correlate(const ByteImage& first, const ByteImage& second) {
    const auto [a, b, aa, bb, ab] = MeasurePatches(ForMeasuring(first), ForMeasuring(second));
    const double n = static_cast<double>(first.width()) * first.height();
    // Pixels 0, 2 against 1, 3 have sums 2 and 4, squares 4 and 10 and products 6. With n = 2 both
    // factors are 4 and the numerator is 12 - 8 = 4, so the correlation is 1. Empty patches give 0
    // here and count as flat.
    const double variances = (n * aa - a * a) * (n * bb - b * b);
    return variances > 0 ? (n * ab - a * b) / std::sqrt(variances) : -1;
}

}  // namespace

float ComputePatchAppearance(const VBlob_V3& i_BlobA, const ByteImage& i_ImageA,
                             const VBlob_V3& i_BlobB, const ByteImage& i_ImageB, int i_Margin,
                             double i_Scale) {
    const auto reach = [&](float a, float b) {
        return ToPixel(std::max(RoundToPixel(a), RoundToPixel(b)) * i_Scale + 0.5) +
               ToPixel(i_Margin);
    };
    // Both windows get the same reach, since the correlation pairs their pixels one to one.
    const TPixel half{reach(i_BlobA.width, i_BlobB.width), reach(i_BlobA.height, i_BlobB.height)};
    const ByteImage a = CutWindow(i_ImageA, i_ImageA, i_BlobA, half).m_Pixels;
    const ByteImage b = CutWindow(i_ImageB, i_ImageA, i_BlobB, half).m_Pixels;
    if (a.width() != b.width() || a.height() != b.height()) return 0;
    // Maps -1..1 to 0..1, so a correlation of 0.8 becomes 0.9.
    return static_cast<float>((Correlate(a, b) + 1) / 2);
}

bool SearchPatchMatch(const VBlob_V3& i_Blob, const ByteImage& i_ImageA, const ByteImage& i_ImageB,
                      float i_MaxDistance, float i_MinScore, int i_Margin, int i_SearchRadius,
                      std::array<float, 2>& o_Position, double& o_RelativeDistance) {
    const int margin = ToPixel(i_Margin), radius = ToPixel(i_SearchRadius);
    const TPixel half{RoundToPixel(i_Blob.width) + margin, RoundToPixel(i_Blob.height) + margin};
    const VWindow area =
        CutWindow(i_ImageB, i_ImageA, i_Blob, {half[0] + radius, half[1] + radius});
    tic_image<float> patch, window, scores;
    // Each image loses its own overall mean once; the mean is not taken again under each
    // placement.
    ToZeroMeanFloatImage(CutWindow(i_ImageA, i_ImageA, i_Blob, half).m_Pixels, patch);
    ToZeroMeanFloatImage(area.m_Pixels, window);
    ComputeCrossCorrelationMap(window, patch, scores);
    if (scores.empty()) return false;

    float best = -1;
    TPixel placement{};
    for (int j = 0; j < scores.height(); ++j) {
        for (int i = 0; i < scores.width(); ++i) {
            // Written as a negation so that NaN, the score where all the pixels under the template
            // are zero, is passed over.
            if (!(scores(i, j) > best)) continue;
            best = scores(i, j);
            placement = {i, j};
        }
    }
    // With the blob at 100, a half size of 12 and a radius of 5, the window starts at 83.
    // Placement 7 then puts the centre at 83 + 7 + 12 = 102, and placement 5 means no move.
    const int x = area.m_Origin[0] + placement[0] + half[0];
    const int y = area.m_Origin[1] + placement[1] + half[1];
    const double distance = std::hypot(x - RoundToPixel(i_Blob.x), y - RoundToPixel(i_Blob.y));
    o_Position = {static_cast<float>(x), static_cast<float>(y)};
    o_RelativeDistance = distance / i_MaxDistance;
    // The outputs are already written, so they also change when this is false. A correlation of
    // 0.8 counts as 0.95, and the lowest possible value is 0.5.
    return (best + 3) / 4 > i_MinScore && distance < i_MaxDistance;
}

void ToZeroMeanFloatImage(const ByteImage& i_Patch, tic_image<float>& o_Image) {
    o_Image = i_Patch.cast<float>();
    // One span covers the whole image, which relies on the converted image having contiguous rows.
    const std::span pixels(o_Image.row(0), o_Image.size());
    const double sum = std::accumulate(pixels.begin(), pixels.end(), 0.0);
    for (float& pixel : pixels) {
        pixel -= static_cast<float>(sum / static_cast<double>(pixels.size()));
    }
}

float NormalisedCrossCorrelation(const float* i_Pixels, std::ptrdiff_t i_ColumnStep,
                                 std::ptrdiff_t i_RowStep, const tic_image<float>& i_Template) {
    double ff = 0, gg = 0, fg = 0;
    for (int j = 0; j < i_Template.height(); ++j) {
        for (int i = 0; i < i_Template.width(); ++i) {
            const double f = i_Template(i, j);
            const double g = i_Pixels[i * i_ColumnStep + j * i_RowStep];
            ff += f * f;
            gg += g * g;
            fg += f * g;
        }
    }
    return static_cast<float>(fg / std::sqrt(ff * gg));
}

void ComputeCrossCorrelationMap(const tic_image<float>& i_Image, const tic_image<float>& i_Template,
                                tic_image<float>& o_Map) {
    // A window 34 wide and a template 24 wide allow 11 placements, in each of which the template
    // stays inside.
    const int width = i_Image.width() - i_Template.width() + 1;
    const int height = i_Image.height() - i_Template.height() + 1;
    if (i_Image.empty() || i_Template.empty() || width < 1 || height < 1) return o_Map.release();
    o_Map.resize(width, height);
    for (int j = 0; j < height; ++j) {
        for (int i = 0; i < width; ++i) {
            o_Map(i, j) = NormalisedCrossCorrelation(&i_Image(i, j), i_Image.x_step(),
                                                     i_Image.y_step(), i_Template);
        }
    }
}

void ClampRectangleToImage(std::array<int, 2>& io_Origin, std::array<int, 2>& io_Size, int i_Width,
                           int i_Height) {
    // In 64 bits, because subtracting a far negative origin could overflow `int`. Origin 95 and
    // size 10 in a width of 100 leave room for 4, so columns 95 to 98 remain.
    const std::array<std::int64_t, 2> limits{i_Width, i_Height};
    for (int axis = 0; axis < 2; ++axis) {
        const std::int64_t room = limits[axis] - io_Origin[axis] - 1;
        io_Size[axis] = static_cast<int>(std::min<std::int64_t>(io_Size[axis], room));
        io_Origin[axis] = std::max(io_Origin[axis], 0);
    }
}

bool IsPointInsidePolygon(const TVector2& i_Point, const std::vector<TVector2>& i_Polygon) {
    const auto [x, y] = i_Point;
    bool isInside = false;
    // For an empty polygon `previous` wraps around, but the loop never runs and the result is
    // false.
    for (std::size_t i = 0, previous = i_Polygon.size() - 1; i < i_Polygon.size(); previous = i++) {
        const auto [x0, y0] = i_Polygon[previous];
        const auto [x1, y1] = i_Polygon[i];
        // The first test takes one end of an edge and not the other, so a vertex level with the
        // point is not counted twice, and horizontal edges never reach the division. In the square
        // from (0, 0) to (4, 4), the point (1, 2) has only the edge at x = 4 to its right: one
        // toggle, so inside.
        if ((y0 > y) != (y1 > y) && x < x1 + (x0 - x1) * (y - y1) / (y0 - y1)) isInside = !isInside;
    }
    return isInside;
}

}  // namespace Fenra
