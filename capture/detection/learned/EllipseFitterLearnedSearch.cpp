/*
 * Reads linear models and uses them to shift boxes onto markers before ellipses are fitted.
 * ReadModel folds components and weights into one weight per pixel; MoveOntoMarker then alternates
 * between sampling a normalised patch and stepping by what the regressors answer. Fit passes the
 * moved boxes to FitEllipses and tests the results against the boxes as they were given. The
 * two-model class splits candidates by polarity and joins the results. Models must be read first,
 * or the boxes are fitted where they stand.
 */
#include "capture/detection/learned/EllipseFitterLearnedSearch.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <istream>
#include <numeric>
#include <opencv2/core.hpp>
#include <string>

#include "libs/text/Number.h"

namespace Blob {
namespace {

constexpr double kMinStep = 0.1;
constexpr int kMaxIterations = 10;
constexpr int kFitMargin = 20;
constexpr int kNarrowMargin = 10;

/// The least share of its box that a marker's major axis takes up.
constexpr float kLeastFilling = 0.4f;

/// Beyond any image, yet safe to convert to an integer.
constexpr float kFarAway = 1e9f;

/// Reads a model's tokens. After the first fault it yields zeros and empty lists.
class VTokenReader {
public:
    explicit VTokenReader(std::istream& stream) : m_Stream(stream) {}

    bool IsGood() const { return !m_Stream.fail(); }

    template <class T>
    T NumberAfterLabels(int labels) {
        // One turn more than there are labels, so the last token kept is the number: with 2 labels
        // the third token is parsed.
        for (int i = 0; i <= labels; ++i) m_Stream >> m_Token;
        const auto value = quarnel::parseNumber<T>(m_Token);
        if (!value || !std::isfinite(*value)) m_Stream.setstate(std::ios::failbit);
        // A failed read can leave the previous token in place, and that may parse well, so the
        // stream's state decides the result.
        return IsGood() ? *value : T{};
    }

    /// The list grows with the text, so a false count allocates nothing.
    std::vector<double> ListAfterLabel(std::uint64_t count) {
        m_Stream >> m_Token;
        std::vector<double> values;
        while (IsGood() && values.size() < count) values.push_back(NumberAfterLabels<double>(0));
        // After a fault the list may be shorter than asked for, so callers have to check its size
        // or IsGood.
        return values;
    }

private:
    std::istream& m_Stream;
    std::string m_Token;
};

/// The two pixels along one axis that a position lies between, and the second one's share.
struct VTap {
    int first;
    int second;
    float fraction;

    VTap(float position, int size) {
        position = std::clamp(position, -kFarAway, kFarAway);
        const int whole = static_cast<int>(position);
        // Both pixels are held inside the image. Position 3.25 blends pixels 3 and 4 with shares
        // 0.75 and 0.25, but in an image 4 wide both are pixel 3.
        first = std::clamp(whole, 0, size - 1);
        second = std::clamp(whole + 1, 0, size - 1);
        fraction = position - static_cast<float>(whole);
    }

    float Blend(float a, float b) const { return a * (1 - fraction) + b * fraction; }
};

void ResamplePatch(const cv::Mat& image, float x, float y, unsigned extent, unsigned side,
                   std::vector<double>& data) {
    const float length = static_cast<float>(extent);
    const auto position = [&](float centre, unsigned cell) {
        // Cells are spaced evenly over the extent: centre 10, extent 8 and side 4 give 6.5, 8.5,
        // 10.5 and 12.5.
        return centre - length * 0.5f + 0.5f + length / side * cell;
    };
    data.resize(std::size_t{side} * side);
    for (unsigned j = 0; j < side; ++j) {
        // Depends on the column only, so it is computed once for all rows. The index below still
        // stores the patch row by row.
        const VTap across(position(x, j), image.cols);
        for (unsigned i = 0; i < side; ++i) {
            const VTap down(position(y, i), image.rows);
            const std::uint8_t* upper = image.ptr(down.first);
            const std::uint8_t* lower = image.ptr(down.second);
            const float value = down.Blend(across.Blend(upper[across.first], upper[across.second]),
                                           across.Blend(lower[across.first], lower[across.second]));
            data[std::size_t{i} * side + j] = static_cast<std::uint8_t>(cvRound(value));
        }
    }
}

void Normalise(std::vector<double>& data) {
    const double count = static_cast<double>(data.size());
    const double mean = std::reduce(data.begin(), data.end()) / count;
    const double squares = std::transform_reduce(data.begin(), data.end(), data.begin(), 0.0);
    // The root of the mean square less the squared mean: the values 10 and 30 give sqrt(500 - 400)
    // = 10, and so become -1 and 1.
    const double deviation = std::sqrt(squares / count - mean * mean);
    // A flat patch has no deviation, and rounding may even make the root NaN. Both fail the
    // comparison, and a gain of 1 avoids the division.
    const double gain = deviation > 0 ? 1 / deviation : 1;
    for (double& value : data) value = (value - mean) * gain;
}

std::int32_t Shifted(std::int32_t edge, float shift) {
    const double moved = edge + std::trunc(shift + 0.5);
    // The sum is formed in double and held within 1e9 either way, so the conversion to 32 bits
    // cannot overflow.
    return static_cast<std::int32_t>(std::clamp<double>(moved, -kFarAway, kFarAway));
}

bool HasCentreIn(const FittedEllipse& fit, const BlobCandidate& box) {
    const double x = static_cast<double>(fit.x) - box.x;
    const double y = static_cast<double>(fit.y) - box.y;
    return x >= 0 && x <= box.width && y >= 0 && y <= box.height;
}

bool FindsMarkerOf(const BlobCandidate& box, const FittedEllipse& fit) {
    // The fit's width is its major axis, so in a box 20 wide it must reach 8 pixels.
    return !fit.failed && HasCentreIn(fit, box) && fit.width >= kLeastFilling * box.width;
}

}  // namespace

void SampleNormalisedPatch(const cv::Mat& image, float x, float y, unsigned extent, unsigned side,
                           std::vector<double>& data) {
    ResamplePatch(image, x, y, extent, side, data);
    Normalise(data);
}

double VEllipseFitterLearnedSearchImpl::VRegressor::Apply(const std::vector<double>& patch) const {
    // Walks as many weights as the patch has values, so the patch must have the side that the
    // model was read with.
    return std::transform_reduce(patch.begin(), patch.end(), m_LinearWeights.begin(), m_Intercept);
}

bool VEllipseFitterLearnedSearchImpl::ReadModel(std::istream& stream) {
    VTokenReader reader(stream);
    const auto side = reader.NumberAfterLabels<std::uint16_t>(2);
    const auto componentCount = reader.NumberAfterLabels<std::uint32_t>(2);
    const std::uint64_t pixels = std::uint64_t{side} * side;
    // Read only to bring the stream to the components.
    reader.ListAfterLabel(pixels);  // the mean
    const std::vector<double> components = reader.ListAfterLabel(componentCount * pixels);
    // This also rules out a side of 0, by which the loop below would divide. A list cut short
    // passes here, but the failed stream ends the first turn of that loop before the components
    // are used.
    if (components.empty()) return false;

    std::array<VRegressor, 5> regressors;  // X, Y, width, height, angle
    for (std::size_t i = 0; i < regressors.size(); ++i) {
        const auto weights = reader.ListAfterLabel(reader.NumberAfterLabels<std::uint32_t>(2));
        regressors[i].m_Intercept = reader.NumberAfterLabels<double>(1);
        if (!reader.IsGood()) return false;
        // The last three regressors are still read to the end, so a text that breaks off within
        // them is refused.
        if (i >= 2) continue;  // The region fit measures the shape.
        if (weights.size() != componentCount) return false;

        regressors[i].m_LinearWeights.assign(pixels, 0.0);
        for (std::size_t k = 0; k < components.size(); ++k) {
            // The components lie one after another, each a full patch: with 4 pixels, k = 6 is
            // pixel 2 of component 1. Summing them by weight gives the same answer as projecting a
            // patch first, at the cost of one product per pixel.
            regressors[i].m_LinearWeights[k % pixels] += weights[k / pixels] * components[k];
        }
    }
    // Members change only once the whole text has been accepted, which keeps the former model on
    // failure.
    m_PatchSize = side;
    m_X = std::move(regressors[0]);
    m_Y = std::move(regressors[1]);
    return true;
}

void VEllipseFitterLearnedSearchImpl::SamplePatch(const cv::Mat& image, float x, float y,
                                                  unsigned extent,
                                                  std::vector<double>& data) const {
    SampleNormalisedPatch(image, x, y, extent, m_PatchSize, data);
}

BlobCandidate VEllipseFitterLearnedSearchImpl::MoveOntoMarker(const cv::Mat& image,
                                                              BlobCandidate box) const {
    // Sampling needs at least one row and column to clamp to, and the scale below divides by the
    // patch size.
    if (m_PatchSize == 0 || image.empty()) return box;
    // Pixel centres lie at whole coordinates: a box at 10 that is 20 wide covers pixels 10 to 29,
    // whose middle is 19.5.
    const cv::Point2f start(0.5f * box.width + box.x - 0.5f, 0.5f * box.height + box.y - 0.5f);
    const unsigned extent = std::max({box.width, box.height, 0});
    const double pixelsPerCell = static_cast<double>(extent) / m_PatchSize;

    cv::Point2f centre = start;
    std::vector<double> patch;
    for (int iteration = 0; iteration < kMaxIterations; ++iteration) {
        SamplePatch(image, centre.x, centre.y, extent, patch);
        // The regressors answer in patch cells. With an extent of 40 and a patch size of 20, an
        // answer of 0.3 moves the centre by 0.6 pixels.
        const cv::Point2d step = cv::Point2d(m_X.Apply(patch), m_Y.Apply(patch)) * pixelsPerCell;
        const double length = cv::norm(step);
        // Written as a negation so that NaN ends the walk too, and before the step is added, so
        // the last usable centre stays.
        if (!(length < kFarAway)) break;
        centre += cv::Point2f(step);
        if (length < kMinStep) break;
    }
    box.x = Shifted(box.x, centre.x - start.x);
    box.y = Shifted(box.y, centre.y - start.y);
    return box;
}

void VEllipseFitterLearnedSearchImpl::Fit(const cv::Mat& image,
                                          const std::vector<BlobCandidate>& candidates,
                                          std::vector<FittedEllipse>& out) const {
    // Must come before the boxes are moved, because sampling reads the pixels as single bytes.
    PrepareOpenCvFor(image);
    std::vector<BlobCandidate> moved;
    for (const BlobCandidate& box : candidates) moved.push_back(MoveOntoMarker(image, box));

    std::vector<FittedEllipse> fits;
    // Failed fits are kept so that index i still means the same candidate in all three lists.
    FitEllipses(image, moved, fits, kFitMargin, /*parallel=*/true, /*keepFailed=*/true);
    out.clear();
    for (std::size_t i = 0; i < fits.size(); ++i) {
        if (m_FitsSmallMarkers && !FindsMarkerOf(candidates[i], fits[i])) {
            // A marker close by can lead the growth astray. This leaves most of those out.
            std::vector<FittedEllipse> narrow;
            FitEllipses(image, {moved[i]}, narrow, kNarrowMargin, /*parallel=*/false,
                        /*keepFailed=*/true);
            // The narrow fit replaces the wide one only if it passes. Otherwise the wide one
            // remains and may still be kept by the weaker test below.
            if (FindsMarkerOf(candidates[i], narrow.front())) fits[i] = narrow.front();
        }
        if (!fits[i].failed && HasCentreIn(fits[i], candidates[i])) out.push_back(fits[i]);
    }
}

bool VEllipseFitterLearnedSearch::ReadModels(std::istream& blackModel, std::istream& whiteModel) {
    // Working on a copy keeps the small-marker settings and leaves both old models intact if
    // either text is refused.
    VEllipseFitterLearnedSearch loaded = *this;
    if (!loaded.m_Black.ReadModel(blackModel) || !loaded.m_White.ReadModel(whiteModel)) {
        return false;
    }
    *this = loaded;
    return true;
}

void VEllipseFitterLearnedSearch::SetFitsSmallMarkers(bool black, bool white) {
    m_Black.m_FitsSmallMarkers = black;
    m_White.m_FitsSmallMarkers = white;
}

void VEllipseFitterLearnedSearch::Fit(const cv::Mat& image,
                                      const std::vector<BlobCandidate>& candidates,
                                      std::vector<FittedEllipse>& out) const {
    std::vector<BlobCandidate> black;
    std::vector<BlobCandidate> white;
    for (const BlobCandidate& box : candidates) (box.isBlack ? black : white).push_back(box);

    // A list of its own is needed, since each Fit clears the one it is given.
    std::vector<FittedEllipse> whiteFits;
    m_Black.Fit(image, black, out);
    m_White.Fit(image, white, whiteFits);
    out.insert(out.end(), whiteFits.begin(), whiteFits.end());
}

}  // namespace Blob
