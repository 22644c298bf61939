#include "core/src/vision/mosaic/video/layout/Footprints.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <cmath>

#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"
#include "libs/numerics/least_squares/tnl_levenberg_marquardt.h"
#include "libs/numerics/tnl_median.h"

namespace Tarrow {
namespace {

/// Where the mosaic lies, and then what the metadata of all its frames errs by.
enum Unknown {
    EEast,
    ESouth,
    ETurn,
    EScale,
    EHeading,
    EHeight,
    ERoll,
    EPitch,
    EStretch,
    EShear,
    EFocalLength,
    EUnknownCount
};

/// What the metadata of small aircraft ordinarily errs by throughout a flight, in radians or as a
/// share, and the logarithm of the focal length in widths of a frame.
constexpr std::pair<Unknown, double> kOrdinaryErrors[] = {
    {EHeading, 0.1},   {EHeight, 0.1},  {ERoll, 0.03},      {EPitch, 0.03},
    {EStretch, 0.005}, {EShear, 0.005}, {EFocalLength, 0.3}};
/// What single footprints do, which counts for as much as so many of them. Positions err alike for
/// longer than directions.
constexpr double kOrdinaryCentreScatter = 0.1;
constexpr double kOrdinaryShapeScatter = 0.02;
constexpr double kOrdinaryCount = 10;

Homography groundMap(const tnl_vector& x) {
    return Homography{
        {1 + x[EScale], -x[ETurn], x[EEast]}, {x[ETurn], 1 + x[EScale], x[ESouth]}, {0, 0, 1}};
}

/// A camera that looks elsewhere moves the picture and also slants it, which tells a wrong tilt
/// from a wrong height or heading where the aircraft circles.
Homography frameMap(const tnl_vector& x) {
    const double f = std::exp(x[EFocalLength]);
    return Homography{{1 + x[EStretch], x[EShear], f * x[ERoll]},
                      {x[EShear], 1 - x[EStretch], f * x[EPitch]},
                      {-x[ERoll] / f, -x[EPitch] / f, 1}};
}

/// A wrong height or heading scales or turns a footprint about the point below the aircraft, which
/// `toGround` tells by its slant.
Homography aboutNadir(const tnl_vector& x, const Homography& toGround) {
    const double f = std::exp(x[EFocalLength]);
    const tnl_vector_3 slant = toGround.row(2) / toGround(2, 2);
    const tnl_vector_2 nadir =
        (toGround * tnl_vector_3(f * f * slant.x(), f * f * slant.y(), 1)).hnormalized();
    Homography H{{1 + x[EHeight], -x[EHeading], 0}, {x[EHeading], 1 + x[EHeight], 0}, {0, 0, 1}};
    H.topRightCorner<2, 1>() = nadir - H.topLeftCorner<2, 2>() * nadir;
    return H;
}

/// The corners of a frame on the ground, or the differences of two frames there.
struct Footprint {
    explicit Footprint(const std::array<tnl_vector_2, 4>& points) : corners(points) {
        for (const tnl_vector_2& p : points) centre += p / 4;
        for (tnl_vector_2& p : corners) p -= centre;
    }
    double spread() const {
        double sum = 0;
        for (const tnl_vector_2& p : corners) sum += p.squaredNorm();
        return std::sqrt(sum / 4);
    }

    tnl_vector_2 centre{0, 0};
    std::array<tnl_vector_2, 4> corners;  ///< About the centre.
};

/// The differences between placed frames and their footprints, with single wild ones held back.
class Comparison final : public tnl_least_squares_function {
public:
    Comparison(const Homographies& placed, const Homographies& footprints, const FrameRect& area,
               double trustInMetadata)
        : tnl_least_squares_function(
              EUnknownCount, static_cast<int>(10 * placed.size() + std::size(kOrdinaryErrors))),
          _placed(placed),
          _doubt(std::sqrt(trustInMetadata * (placed.size() + kOrdinaryCount))) {
        const auto corners = MappedFrame(Homography::Identity(), area).corners();
        const double width = area.width();
        const tnl_vector_2 middle = (corners[0] + corners[2]) / 2;
        for (int i = 0; i < 4; ++i) _corners[i] = ((corners[i] - middle) / width).homogeneous();
        for (const Homography& H : footprints) {
            std::array<tnl_vector_2, 4>& target = _targets.emplace_back();
            for (int i = 0; i < 4; ++i) target[i] = (H * _corners[i]).hnormalized();
        }
    }

    void setScatter(double centre, double shape) {
        _centreScatter = centre;
        _shapeScatter = shape;
    }

    void f(const tnl_vector& x, tnl_vector& residuals) override {
        int next = 0;
        const auto add = [&](const tnl_vector_2& difference, double weight) {
            residuals[next++] = weight * difference.x();
            residuals[next++] = weight * difference.y();
        };
        for (const Footprint& error : errorsAt(x)) {
            add(error.centre, weightOf(error.centre.norm(), _centreScatter));
            const double weight = weightOf(error.spread(), _shapeScatter) / 2;
            for (const tnl_vector_2& corner : error.corners) add(corner, weight);
        }
        for (const auto& [unknown, ordinary] : kOrdinaryErrors) {
            residuals[next++] = _doubt * x[unknown] / ordinary;
        }
    }

    std::vector<Footprint> errorsAt(const tnl_vector& x) const {
        const Homography ground = groundMap(x), frame = frameMap(x);
        std::vector<Footprint> errors;
        for (std::size_t k = 0; k < _placed.size(); ++k) {
            const Homography toGround = ground * _placed[k];
            const Homography H = aboutNadir(x, toGround) * toGround * frame;
            std::array<tnl_vector_2, 4> apart;
            for (int i = 0; i < 4; ++i) {
                apart[i] = (H * _corners[i]).hnormalized() - _targets[k][i];
            }
            errors.emplace_back(apart);
        }
        return errors;
    }

private:
    /// Has large errors count by their logarithm.
    static double weightOf(double error, double scatter) {
        constexpr double kWild = 3;
        const double r = error / (kWild * scatter);
        return (r > 1e-6 ? std::sqrt(std::log1p(r * r)) / r : 1) / scatter;
    }

    const Homographies& _placed;
    std::vector<std::array<tnl_vector_2, 4>> _targets;
    std::array<tnl_vector_3, 4> _corners;
    double _doubt;
    double _centreScatter = kOrdinaryCentreScatter;
    double _shapeScatter = kOrdinaryShapeScatter;
};

double medianOf(const std::vector<Footprint>& errors, auto size) {
    std::vector<double> sizes;
    for (const Footprint& error : errors) sizes.push_back(size(error));
    return tnl_median(std::move(sizes));
}

}  // namespace

FootprintErrors CompareFootprints(const Homographies& placed, const Homographies& footprints,
                                  const FrameRect& area, double trustInMetadata) {
    constexpr int kRounds = 4;
    const Homography U =
        scaleAndShift(area.width(), (area.x0 + area.x1) / 2.0, (area.y0 + area.y1) / 2.0);
    tnl_vector_2 middle(0, 0);
    for (const Homography& H : footprints) middle += (H * U.col(2)).hnormalized();
    middle /= static_cast<double>(footprints.size());
    const Homography G =
        scaleAndShift(area.width() * MeanScale(area, footprints), middle.x(), middle.y());
    Homographies from, to;
    for (const Homography& H : placed) from.push_back(G.inverse() * H * U);
    for (const Homography& H : footprints) to.push_back(G.inverse() * H * U);

    FootprintErrors result;
    Comparison comparison(from, to, area, trustInMetadata);
    tnl_vector x = tnl_vector::Zero(EUnknownCount);
    for (int round = 0; round < kRounds; ++round) {
        tnl_levenberg_marquardt().minimize(comparison, x);
        const std::vector<Footprint> errors = comparison.errorsAt(x);
        result.centre = medianOf(errors, [](const Footprint& e) { return e.centre.norm(); });
        result.shape = medianOf(errors, [](const Footprint& e) { return e.spread(); });
        const auto scatter = [n = static_cast<double>(placed.size())](double measured,
                                                                      double usual) {
            return std::sqrt((n * measured * measured + kOrdinaryCount * usual * usual) /
                             (n + kOrdinaryCount));
        };
        comparison.setScatter(scatter(result.centre, kOrdinaryCentreScatter),
                              scatter(result.shape, kOrdinaryShapeScatter));
    }
    result.onGround = G * groundMap(x) * G.inverse();
    result.turn = std::atan2(x[EHeading], 1 + x[EHeight]);
    result.scale = std::hypot(x[EHeading], 1 + x[EHeight]);
    for (std::size_t k = 0; k < from.size(); ++k) {
        const Homography shared = aboutNadir(x, groundMap(x) * from[k]);
        result.corrected.push_back(
            normalised(G * shared.inverse() * to[k] * frameMap(x).inverse() * U.inverse()));
    }
    return result;
}

}  // namespace Tarrow
