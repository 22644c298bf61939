/*
 * Detects blobs as local maxima of an approximate Hessian determinant over position and filter
 * size. initialize() lays out the maps for a region size, calculateHessianResponseMaps() fills
 * them for one frame, findMaxima() lists the candidate cells, and refine() turns one into a
 * feature with subcell position and scale; they have to run in that order. Each octave samples the
 * image twice as coarsely as the one before, and its maps share one grid, so a cell means the same
 * pixel in each of them. A margin of zero cells around every map lets neighbours be read without
 * bounds checks.
 */
#include "core/src/vision/features/blobs/ScaleSpace.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "quarnel/vision/FeatureDetector.h"

namespace quarnel::vision {
namespace {

constexpr auto& kFilterWidths = FeatureDetector::FILTER_WIDTH;
/// Balances the mixed box derivative against the two plain ones.
constexpr double kMixedWeight = 0.9;
/// The side of the blocks of cells, in each of which only the largest can be a maximum.
constexpr unsigned int kBlock = 3;
/// A fitted peak this many cells away belongs to a neighbour.
constexpr double kMaximumOffset = 0.55;

struct BoxHessian {
    int xx;
    int yy;
    int xy;
};

// Second derivatives from box sums, centred on (x, y). For width 9 the lobes are 3 wide: xx takes
// a box of 5 rows by 9 columns and subtracts its middle 3 columns three times, which weights the
// lobes 1, -2, 1 and gives 0 on a flat area. The boxes are not clipped, so the whole filter must
// lie inside the region.
inline BoxHessian boxHessian(const IntegralImage& grey, int x, int y, int width) {
    const int lobe = width / 3;
    const int half = width / 2;
    const int across = 2 * lobe - 1;
    return {grey.sum(y - lobe + 1, x - half, across, width) -
                3 * grey.sum(y - lobe + 1, x - lobe / 2, across, lobe),
            grey.sum(y - half, x - lobe + 1, width, across) -
                3 * grey.sum(y - lobe / 2, x - lobe + 1, lobe, across),
            grey.sum(y - lobe, x + 1, lobe, lobe) + grey.sum(y + 1, x - lobe, lobe, lobe) -
                grey.sum(y - lobe, x - lobe, lobe, lobe) - grey.sum(y + 1, x + 1, lobe, lobe)};
}

/// Samples of one filter along a row of the image.
struct SampleRow {
    double* responses;
    int count;
    // The centre of the first filter in image coordinates; the others follow every `step` pixels.
    int x;
    int y;
    int step;
    int width;
};

void respond(const SampleRow row, const IntegralImage& grey) {
    // Dividing by the filter's area makes responses of different widths comparable. The
    // determinant is a product of two sums, so the unit enters squared; the 2 halves the doubled
    // determinant.
    const double unit = kGreyUnit / (row.width * row.width);
    for (int i = 0; i < row.count; ++i) {
        const BoxHessian h = boxHessian(grey, row.x + i * row.step, row.y, row.width);
        const double mixed = kMixedWeight * h.xy;
        // Converted before multiplying, as the product of two box sums can exceed an int: 100000 *
        // 100000 already does.
        const double determinant = static_cast<double>(h.xx) * h.yy - mixed * mixed;
        // The sign is random, so this avoids a branch: it is the determinant or 0.
        row.responses[i] = (determinant + std::abs(determinant)) * (unit * unit / 2);
    }
}

void silenceMasked(const SampleRow row, const IntegralImage& excluded) {
    const int half = row.width / 2;
    for (int i = 0; i < row.count; ++i) {
        // One excluded pixel anywhere under the filter is enough. The 0 can't become a candidate,
        // since findMaxima() asks for more than 0.
        if (excluded.sum(row.y - half, row.x + i * row.step - half, row.width, row.width) > 0) {
            row.responses[i] = 0;
        }
    }
}

/// Where the quadratic through `at(dx, dy, ds)`, for steps of -1 to 1, is level.
template <typename At>
std::optional<Point<double>> fitPeak(At at) {
    // Builds slope and curvatures from central differences and solves for the offset where the
    // slope vanishes. Along one axis, values 1, 4, 3 give slope 1 and curvature -4, so the peak
    // lies 0.25 steps towards the 3.
    const double twice = 2 * at(0, 0, 0);
    const double xy = (at(1, 1, 0) - at(-1, 1, 0) - at(1, -1, 0) + at(-1, -1, 0)) / 4;
    const double xs = (at(1, 0, 1) - at(-1, 0, 1) - at(1, 0, -1) + at(-1, 0, -1)) / 4;
    const double ys = (at(0, 1, 1) - at(0, -1, 1) - at(0, 1, -1) + at(0, -1, -1)) / 4;
    const double curvatures[] = {at(1, 0, 0) + at(-1, 0, 0) - twice, xy, xs, xy,
                                 at(0, 1, 0) + at(0, -1, 0) - twice, ys, xs, ys,
                                 at(0, 0, 1) + at(0, 0, -1) - twice};
    const Point<double> slope((at(1, 0, 0) - at(-1, 0, 0)) / 2, (at(0, 1, 0) - at(0, -1, 0)) / 2,
                              (at(0, 0, 1) - at(0, 0, -1)) / 2);
    Matrix<double> hessian;
    hessian.setRealValues(curvatures, 3, 3, Matrix<double>::ROW_MAJOR);
    // The pseudo-inverse is the inverse wherever that exists, but is much slower to find.
    Matrix<double> inverse;
    if (!hessian.invert(inverse, 0) && !hessian.pseudoinvert(inverse)) return std::nullopt;
    return (inverse * slope) * -1.0;
}

}  // namespace

bool ScaleSpace::initialize(const Size& regionSize) {
    // Cleared first and refilled only at the end, so a failure leaves no octaves rather than some
    // of them.
    _octaves.clear();
    const auto width = static_cast<int>(regionSize.getWidth());
    const auto height = static_cast<int>(regionSize.getHeight());
    const auto fits = [&](int filter) { return std::min(width, height) >= 2 * filter - 1; };

    std::vector<Octave> octaves;
    for (const auto& filters : kFilterWidths) {
        // The count is used as the length of a prefix, so the widths must rise within an octave.
        const auto intervals = std::ranges::count_if(filters, fits);
        if (intervals == 0) break;
        Octave octave{FeatureDetector::INITIAL_SAMPLE << octaves.size(),
                      filters[intervals - 1] / 2 + 1, std::vector<Matrix<double>>(intervals)};
        // Samples between the borders, plus a margin cell at each end. With 100 pixels, border 14
        // and step 2 this gives 39 cells, 37 of them sampled. The last sample is at pixel 86,
        // where a filter 27 wide ends at pixel 99, just inside.
        const auto cells = [&](int pixels) {
            return (pixels - 2 * octave.border) / octave.step + 3;
        };
        for (Matrix<double>& map : octave.responses) {
            if (!map.setToZeros(cells(height), cells(width))) return false;
        }
        octaves.push_back(std::move(octave));
    }
    _octaves = std::move(octaves);
    return !_octaves.empty();
}

void ScaleSpace::calculateHessianResponseMaps(const Rectangle& region, const IntegralImage& grey,
                                              const IntegralImage* excluded) {
    // Kept for refine(), which turns cells into image positions. The region must have the size
    // given to initialize(), and both integral images must cover it, because the filters read them
    // unclipped.
    _region = region;
    for (std::size_t o = 0; o < _octaves.size(); ++o) {
        Octave& octave = _octaves[o];
        for (std::size_t interval = 0; interval < octave.responses.size(); ++interval) {
            Matrix<double>& map = octave.responses[interval];
            for (int row = 1; row + 1 < static_cast<int>(map.getNumberOfRows()); ++row) {
                const SampleRow samples{map.getRowAddress(row) + 1,
                                        static_cast<int>(map.getNumberOfColumns()) - 2,
                                        region.getX() + octave.border,
                                        region.getY() + octave.offset(row),
                                        octave.step,
                                        kFilterWidths[o][interval]};
                respond(samples, grey);
                if (excluded) silenceMasked(samples, *excluded);
            }
        }
    }
}

ScaleSpace::CandidateStruct ScaleSpace::findBlockMaximum(unsigned int octave, unsigned int row,
                                                         unsigned int column) const {
    const auto& maps = _octaves[octave].responses;
    const unsigned int endRow = std::min(row + kBlock, maps[0].getNumberOfRows() - 1);
    const unsigned int endColumn = std::min(column + kBlock, maps[0].getNumberOfColumns() - 1);
    // Octaves overlap, so their outer intervals are searched only at the ends of the scale space.
    const std::size_t endInterval = maps.size() - (octave + 1 == _octaves.size() ? 0 : 1);

    CandidateStruct best{octave, 0, row, column, 0};
    // With three octaves of four intervals, this searches intervals 0 to 2, then 1 to 2, then 1 to
    // 3. If no cell is above 0, the result keeps the value 0, which findMaxima() rejects.
    for (unsigned int interval = octave == 0 ? 0 : 1; interval < endInterval; ++interval) {
        for (unsigned int y = row; y < endRow; ++y) {
            const double* values = maps[interval].getRowAddress(y);
            for (unsigned int x = column; x < endColumn; ++x) {
                if (values[x] > best.value) best = {octave, interval, y, x, values[x]};
            }
        }
    }
    return best;
}

bool ScaleSpace::isMaximum(const CandidateStruct& candidate) const {
    // Compares with the 3 by 3 cells around the candidate in every interval of the octave, not
    // just the adjacent ones. Equal neighbours don't disqualify it, and so neither does the
    // candidate itself.
    for (const Matrix<double>& map : _octaves[candidate.octave].responses) {
        for (unsigned int row = candidate.row - 1; row <= candidate.row + 1; ++row) {
            const double* values = map.getRowAddress(row) + candidate.column;
            if (std::max({values[-1], values[0], values[1]}) > candidate.value) return false;
        }
    }
    return true;
}

std::vector<ScaleSpace::CandidateStruct> ScaleSpace::findMaxima(double threshold) const {
    std::vector<CandidateStruct> maxima;
    for (unsigned int octave = 0; octave < _octaves.size(); ++octave) {
        const Matrix<double>& map = _octaves[octave].responses.front();
        for (unsigned int row = 1; row + 1 < map.getNumberOfRows(); row += kBlock) {
            for (unsigned int column = 1; column + 1 < map.getNumberOfColumns(); column += kBlock) {
                const CandidateStruct best = findBlockMaximum(octave, row, column);
                // The test against 0 matters when the threshold is 0 or less, since flat and
                // masked areas hold zeros.
                if (best.value > 0 && best.value >= threshold && isMaximum(best)) {
                    maxima.push_back(best);
                }
            }
        }
    }
    std::ranges::reverse(maxima);  // Among equals, later finds rank first.
    std::ranges::stable_sort(maxima, std::greater(), &CandidateStruct::value);
    return maxima;
}

std::optional<Feature> ScaleSpace::refine(const CandidateStruct& candidate,
                                          const IntegralImage& grey) const {
    const Octave& octave = _octaves[candidate.octave];
    const auto row = static_cast<int>(candidate.row);
    const auto column = static_cast<int>(candidate.column);
    const auto shift = fitPeak([&](int dx, int dy, int ds) {
        // Below interval 0 the unsigned sum wraps to a huge number, so this one comparison catches
        // both ends. Intervals outside the octave count as 0.
        const unsigned int interval = candidate.interval + ds;
        return interval < octave.responses.size()
                   ? octave.responses[interval](row + dy, column + dx)
                   : 0.0;
    });
    const auto isNear = [](double offset) { return std::abs(offset) < kMaximumOffset; };
    if (!shift || !isNear(shift->getX()) || !isNear(shift->getY()) || !isNear(shift->getZ())) {
        return std::nullopt;
    }
    // Computed again because the maps hold only the determinant, which is the same for dark and
    // bright blobs. The sum xx + yy is positive where the centre is darker than its surroundings.
    const BoxHessian h = boxHessian(grey, _region.getX() + octave.offset(column),
                                    _region.getY() + octave.offset(row),
                                    kFilterWidths[candidate.octave][candidate.interval]);
    // The value is the cell's own, not that of the fitted peak, which keeps it comparable with the
    // search threshold. The scale does follow the fit: octave 1, interval 0 and no shift give 0.4
    // * (1 * 4 + 1) = 2.
    Feature blob;
    blob.setType(1);
    blob.setValue(candidate.value);
    blob.setU(_region.getX() + octave.offset(column + shift->getX()));
    blob.setV(_region.getY() + octave.offset(row + shift->getY()));
    blob.setContrastSign(h.xx + h.yy >= 0 ? 1 : -1);
    // A filter 9 pixels wide stands for a Gaussian of scale 1.2.
    blob.setScale(0.4 * ((candidate.interval + shift->getZ() + 1) * (2 << candidate.octave) + 1));
    return blob;
}

}  // namespace quarnel::vision
