#include "core/src/vision/mosaic/video/layout/FootprintFit.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>

#include "core/src/vision/mosaic/video/layout/GrossErrors.h"
#include "core/src/vision/mosaic/video/layout/HillErrors.h"
#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"
#include "core/src/vision/mosaic/video/layout/SharedErrors.h"
#include "libs/numerics/tnl_median.h"

namespace Tarrow {
namespace {

/// Of a corner, in widths of a frame, where the ground is a plane.
constexpr double kRegistrationError = 0.003;
/// How far the ground may be from one, as a share of the height above it: from plain to mountains.
constexpr double kReliefs[] = {0, 0.02, 0.06, 0.2};

/// What single footprints err by, besides what all share.
enum ESingleError {
    ESingleEast,
    ESingleSouth,
    ESingleHeading,
    ESingleHeight,
    ESingleTiltX,
    ESingleTiltY,
    ESingleErrorCount
};
using SingleErrors = tnl_vector_fixed<ESingleErrorCount>;
using ChangeBySingleError = tnl_matrix_fixed<EChangeCount, ESingleErrorCount>;

/// Their ordinary variances count for as much as so many footprints.
constexpr double kOrdinaryCount = 10;
/// What remains of changes by no such error.
const FrameChange kRemainder{0.005, 0.005, 0.003, 0.003, 0.002, 0.002, 0.002, 0.002};

SingleErrors ordinaryVariances(double metresPerWidth) {
    constexpr double kMetres = 3, kWidths = 0.02, kHeading = 0.01, kHeight = 0.01, kTilt = 0.002;
    const double position = std::hypot(kWidths, kMetres / metresPerWidth);
    return SingleErrors{position, position, kHeading, kHeight, kTilt, kTilt}.cwiseAbs2();
}

ChangeBySingleError changesBySingleErrors(const Homography& toGround, const ChangeBySign& bySign,
                                          double focalLength) {
    ChangeBySingleError changes;
    const Homography toPicture = toGround.inverse();
    for (const int axis : {0, 1}) {
        changes.col(ESingleEast + axis) =
            growthOfChange(Homography::Identity(), toPicture.col(axis) * toGround.row(2));
        changes.col(ESingleTiltX + axis) = focalLength * bySign.col(EShiftXSign + axis) -
                                           bySign.col(ESlantXSign + axis) / focalLength;
    }
    changes.col(ESingleHeading) = bySign.col(EHeadingSign);
    changes.col(ESingleHeight) = bySign.col(EHeightSign);
    return changes;
}

/// The median square about the median. What all footprints err by alike is no scatter: it would let
/// the frames drift off together.
double scatterOf(std::vector<double> errors) {
    const double middle = tnl_median(errors);
    for (double& error : errors) error = (error - middle) * (error - middle);
    return tnl_median(std::move(errors));
}

/// Where a frame's camera is, on the ground below it.
tnl_vector_2 placeBelow(const Homography& toGround, double focalLength) {
    const Eigen::DiagonalMatrix<double, 3> toPicture(focalLength, focalLength, 1);
    const tnl_vector_3 down = toPicture * toGround.row(2).transpose();
    return (toGround * (toPicture * down)).hnormalized();
}

/// How changes of a frame move its corners on the ground, of which each has two rows.
ChangeMap cornerMoves(const Homography& toGround, const std::array<tnl_vector_2, 4>& corners) {
    ChangeMap moves;
    for (int change = 0; change < EChangeCount; ++change) {
        const Homography growth = toGround * generatorOf(FrameChange::Unit(change));
        for (int i = 0; i < 4; ++i) {
            moves.block<2, 1>(2 * i, change) = moveOf(corners[i], toGround, growth);
        }
    }
    return moves;
}

auto rowsOf(auto& matrix, std::size_t frame) {
    return matrix.template middleRows<EChangeCount>(EChangeCount * frame);
}

/// For the changes of all frames, and for the signs of shared errors beside them.
class NormalEquations {
public:
    explicit NormalEquations(std::size_t frames)
        : _size(EChangeCount * static_cast<int>(frames)),
          _residuals(tnl_vector::Zero(_size)),
          _bySign(Eigen::MatrixXd::Zero(_size, ESignCount)) {}

    void addRegistration(int a, const ChangeMap& byA, int b, const ChangeMap& byB,
                         const FrameChange& residual) {
        addBlock(a, a, byA.transpose() * byA);
        addBlock(b, b, byB.transpose() * byB);
        if (a > b) addBlock(a, b, byA.transpose() * byB);
        if (a < b) addBlock(b, a, byB.transpose() * byA);
        rowsOf(_residuals, a) += byA.transpose() * residual;
        rowsOf(_residuals, b) += byB.transpose() * residual;
    }

    void addFootprint(int frame, const ChangeMap& byFrame, const ChangeBySign& bySign,
                      const ChangeMap& weights, const FrameChange& residual) {
        const ChangeMap weighted = byFrame.transpose() * weights;
        const auto weightedSigns = (bySign.transpose() * weights).eval();
        addBlock(frame, frame, weighted * byFrame);
        rowsOf(_residuals, frame) += weighted * residual;
        rowsOf(_bySign, frame) += weighted * bySign;
        _signs += weightedSigns * bySign;
        _signResiduals += weightedSigns * residual;
    }

    /// Leaves only the signs.
    bool eliminateFrames() {
        Eigen::SparseMatrix<double> matrix(_size, _size);
        matrix.setFromTriplets(_entries.begin(), _entries.end());
        _factors.compute(matrix);
        if (_factors.info() != Eigen::Success) return false;
        _frameStep = -_factors.solve(_residuals);
        _frameStepBySign = -_factors.solve(_bySign);
        _signs += _bySign.transpose() * _frameStepBySign;
        _signResiduals += _bySign.transpose() * _frameStep;
        return _frameStep.allFinite() && _frameStepBySign.allFinite();
    }
    const SignMatrix& signs() const { return _signs; }
    const Signs& signResiduals() const { return _signResiduals; }
    /// How certain the frames are where the signs are known.
    double logDeterminant() const { return _factors.vectorD().array().log().sum(); }
    const Eigen::MatrixXd& frameStepBySign() const { return _frameStepBySign; }
    /// How uncertain a frame is where the signs are known.
    ChangeMap doubtOf(std::size_t frame) const {
        Eigen::MatrixXd unit = Eigen::MatrixXd::Zero(_size, EChangeCount);
        rowsOf(unit, frame).setIdentity();
        const Eigen::MatrixXd doubt = _factors.solve(unit);
        return rowsOf(doubt, frame);
    }
    tnl_vector frameStep(const Signs& signStep) const {
        return _frameStep + _frameStepBySign * signStep;
    }

private:
    /// Of the lower triangle.
    void addBlock(int row, int column, const ChangeMap& block) {
        for (int i = 0; i < EChangeCount; ++i) {
            const int last = row == column ? i : EChangeCount - 1;
            for (int j = 0; j <= last; ++j) {
                _entries.emplace_back(EChangeCount * row + i, EChangeCount * column + j,
                                      block(i, j));
            }
        }
    }

    int _size;
    std::vector<Eigen::Triplet<double>> _entries;
    Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> _factors;
    tnl_vector _residuals, _frameStep;
    Eigen::MatrixXd _bySign, _frameStepBySign;
    SignMatrix _signs = SignMatrix::Zero();
    Signs _signResiduals = Signs::Zero();
};

/// How the frames follow each other in time.
class Sequence {
public:
    /// In seconds, or nothing.
    explicit Sequence(const std::vector<double>& times) : _times(times), _places(times.size()) {
        _order.resize(times.size());
        std::iota(_order.begin(), _order.end(), 0);
        std::ranges::sort(_order, {}, [&](int frame) { return times[frame]; });
        for (int i = 0; i < std::ssize(_order); ++i) _places[_order[i]] = i;
    }

    /// Of a frame, by those before and after it.
    FrameChange changePerSecond(const Homographies& placed, std::size_t frame) const {
        FrameChange sum = FrameChange::Zero();
        if (_order.size() < 2) return sum;
        const int place = _places[frame];
        const int before = _order[std::max(place - 1, 0)];
        const int after = _order[std::min<int>(place + 1, std::ssize(_order) - 1)];
        const double since = _times[frame] - _times[before], until = _times[after] - _times[frame];
        const Homography back = placed[frame].inverse();
        // The nearer one tells more. At an end the other one is the frame itself.
        if (until > 0) sum += changeOf(back * placed[after]) * (since > 0 ? since / until : 1);
        if (since > 0) sum -= changeOf(back * placed[before]) * (until > 0 ? until / since : 1);
        return sum / (since + until);
    }

private:
    std::vector<double> _times;
    std::vector<int> _order, _places;
};

/// What a fit knows beforehand.
struct Expectations {
    ErrorExplainer explainer;
    SingleErrors variances;
    double trustInMetadata;
    Sequence sequence;

    /// Its focal length, as the footprints show it.
    double lens() const { return explainer.explainNothing().focalLength; }
};

/// Places the frames and finds the shared errors together, after Gauss and Newton. Its homographies
/// take widths of a frame about its centre to those of a footprint about the middle of all.
class FootprintFit {
public:
    FootprintFit(Homographies start, Homographies footprints,
                 const std::vector<MeasuredPair>& pairs, const std::array<tnl_vector_2, 4>& corners,
                 const Expectations& expected, double relief)
        : _footprints(std::move(footprints)),
          _pairs(pairs),
          _corners(corners),
          _expected(expected),
          _shared(expected.explainer.explainNothing()),
          _placed(std::move(start)),
          _variances(expected.variances),
          _wildness(_footprints.size()) {
        weighRegistrations(relief);
    }

    bool run(bool explains) {
        constexpr int kMostRounds = 25;
        // Before, wild footprints may still pull at the frames. Later, explanations that are
        // equally good may go on to take turns.
        constexpr int kFirstExplanation = 2, kLastExplanation = 8;
        constexpr double kSettled = 1e-5, kUnsettled = 0.1;
        double step = 0;
        for (int round = 0; round < kMostRounds; ++round) {
            NormalEquations equations(_placed.size());
            addRegistrations(equations);
            addFootprints(equations);
            // Until then, shared errors would pass for many single ones.
            if (round > kFirstExplanation) _variances = _measuredVariances;
            if (!equations.eliminateFrames()) return false;
            step = takeStep(equations,
                            explains && round >= kFirstExplanation && round <= kLastExplanation);
            if (!(step > kSettled) && round > kFirstExplanation) break;
        }
        return step < kUnsettled && measureDoubt();
    }

    const Homographies& placed() const { return _placed; }

    FootprintErrors errors() const {
        const double x = 1 + _shared.growth, y = _shared.heading;
        return {std::atan2(y, x), _shared.tilt, std::hypot(x, y), _shared.delay};
    }
    /// Of a corner, in squared widths of a footprint.
    double variance() const { return _variance; }

    /// Twice the negative logarithm of how likely all of this is.
    double cost() const {
        double cost = _shared.rarity;
        for (std::size_t i = 0; i < _pairs.size(); ++i) {
            const auto& [a, b, aToB] = _pairs[i];
            const ChangeMap& weights = _registrationWeights[i];
            const FrameChange apart = changeOf(_placed[b].inverse() * _placed[a] * aToB.inverse());
            cost += (weights * apart).squaredNorm() - 2 * std::log(weights.determinant());
        }
        const auto ratios = _variances.cwiseQuotient(_expected.variances).array();
        return cost +
               _expected.trustInMetadata *
                   (_footprintCost + _freedom + kOrdinaryCount * (ratios.log() + 1 / ratios).sum());
    }

    /// The same for the registrations over such ground, wherever the metadata lets the frames lie.
    /// The more they are held, the fewer places explain as much. How many it leaves them counts in
    /// full, however little it is trusted: or else hills would seem unlikely in any long flight.
    double costOfRelief() const {
        return cost() + (1 - _expected.trustInMetadata) * _freedom + _certainty;
    }

    /// Whether no such errors explain most footprints, as where corners have changed places, or the
    /// ground would be seen from below or up to the horizon.
    bool isContradicted() const {
        return tnl_median(_wildness) > 1 || _placed.front().determinant() < 0 ||
               std::ranges::any_of(_placed, [&](const Homography& H) { return seesHorizon(H); });
    }

    double squaredDistance(const FootprintFit& other) const {
        double sum = 0;
        for (std::size_t k = 0; k < _placed.size(); ++k) {
            const FrameChange apart = changeOf(_placed[k].inverse() * other._placed[k]);
            sum += (cornerMoves(_placed[k], _corners) * apart).squaredNorm();
        }
        return sum / (4 * static_cast<double>(_placed.size()));
    }

private:
    bool seesHorizon(const Homography& H) const {
        return std::ranges::any_of(_corners, [&](const tnl_vector_2& corner) {
            return H.row(2).dot(corner.homogeneous()) * H(2, 2) <= 0;
        });
    }

    /// By what they err as changes of their second frame. The same hill stays in view for about a
    /// width of the camera's way, over which all registrations err alike. Independent errors add up
    /// to as much, however many there are, where their variances grow with the way rather than with
    /// its square.
    void weighRegistrations(double relief) {
        const ChangeMap moves = cornerMoves(Homography::Identity(), _corners);
        const ChangeMap onPlane =
            kRegistrationError * kRegistrationError * (moves.transpose() * moves).inverse();
        const HillErrors hills(_corners);
        for (const auto& [a, b, aToB] : _pairs) {
            const tnl_vector_2 way = placeBelow(_placed[b], _shared.focalLength) -
                                     placeBelow(_placed[a], _shared.focalLength);
            ChangeMap covariance = onPlane;
            if (!way.isZero()) {
                covariance += relief * relief / way.norm() * hills.covariance(_placed[b], way);
            }
            _registrationWeights.push_back(covariance.inverse().llt().matrixU());
        }
    }

    void addRegistrations(NormalEquations& equations) const {
        for (std::size_t k = 0; k < _pairs.size(); ++k) {
            const auto& [a, b, aToB] = _pairs[k];
            const ChangeMap& weights = _registrationWeights[k];
            const Homography back = aToB.inverse();
            const Homography apart = unitScaled(_placed[b].inverse() * _placed[a] * back);
            ChangeMap byA, byB;
            for (int i = 0; i < EChangeCount; ++i) {
                const Homography G = generatorOf(FrameChange::Unit(i));
                byA.col(i) = growthOfChange(apart, apart * aToB * G * back);
                byB.col(i) = growthOfChange(apart, -G * apart);
            }
            equations.addRegistration(a, weights * byA, b, weights * byB,
                                      weights * changeOf(apart));
        }
    }

    /// Also measures what single footprints err by, for the next round.
    void addFootprints(NormalEquations& equations) {
        // Times the variance of all changes, beyond which a footprint counts for less.
        constexpr double kWild = 16.0 * int{EChangeCount};
        std::array<std::vector<double>, ESingleErrorCount> singleErrors;
        SingleErrors unknown = SingleErrors::Zero();
        _footprintCost = _freedom = 0;
        for (std::size_t k = 0; k < _placed.size(); ++k) {
            const ChangeBySign bySign = changesBySign(
                _placed[k], _expected.sequence.changePerSecond(_placed, k), _shared.focalLength);
            const Homography shared = homographyOf(bySign * _shared.signs);
            const Homography back = -shared.inverse();
            const Homography apart = unitScaled(-back * _placed[k].inverse() * _footprints[k]);
            const FrameChange residual = changeOf(apart);
            ChangeMap byFrame;
            for (int i = 0; i < EChangeCount; ++i) {
                const Homography G = generatorOf(FrameChange::Unit(i));
                byFrame.col(i) = growthOfChange(apart, back * G * shared * apart);
            }
            ChangeBySign byShared;
            for (int i = 0; i < ESignCount; ++i) {
                byShared.col(i) = growthOfChange(apart, back * generatorOf(bySign.col(i)) * apart);
            }

            const ChangeBySingleError bySingle =
                changesBySingleErrors(_placed[k], bySign, _shared.focalLength);
            ChangeMap covariance = bySingle * _variances.asDiagonal() * bySingle.transpose();
            covariance.diagonal() += kRemainder.cwiseAbs2();
            const ChangeMap weights = covariance.inverse();
            const double wildness = residual.dot(weights * residual) / kWild;
            // The cost of a wild one hardly grows. Or else a wrong scale, which makes it seem less
            // wild, would be likely.
            const double tameness = 1 / (1 + wildness);
            equations.addFootprint(static_cast<int>(k), byFrame, byShared,
                                   _expected.trustInMetadata * tameness * tameness * weights,
                                   residual);
            _wildness[k] = wildness;
            _footprintCost += kWild * wildness * tameness;
            // The last is for the size of the frame, in which the errors count.
            _freedom += std::log(covariance.determinant()) +
                        2 * std::log(std::abs(_placed[k].determinant()));

            const auto weighted = (_variances.asDiagonal() * bySingle.transpose() * weights).eval();
            const SingleErrors errors = weighted * residual;
            for (int i = 0; i < ESingleErrorCount; ++i) {
                singleErrors[i].push_back(errors[i]);
                unknown[i] += _variances[i] * (1 - weighted.row(i).dot(bySingle.col(i)));
            }
        }
        constexpr double kMeanOfMedian = 2.2;  // Of the squares of normally distributed numbers.
        // Beyond, something else is wrong, and frames that nothing holds would drift off.
        constexpr double kLargest = 100;
        const double count = static_cast<double>(_placed.size());
        for (int i = 0; i < ESingleErrorCount; ++i) {
            const double known = kMeanOfMedian * scatterOf(std::move(singleErrors[i]));
            const double measured =
                (count * known + unknown[i] + kOrdinaryCount * _expected.variances[i]) /
                (count + kOrdinaryCount);
            _measuredVariances[i] = std::min(measured, kLargest * _expected.variances[i]);
        }
    }

    /// Returns the largest change of a frame.
    double takeStep(const NormalEquations& equations, bool explains) {
        constexpr double kLongestStep = 0.3;  // Beyond, changes are far from linear.
        const Signs before = _shared.signs;
        if (explains) _shared = explain(equations);
        tnl_vector step = equations.frameStep(_shared.signs - before);
        const double length = step.lpNorm<Eigen::Infinity>();
        if (length > kLongestStep) step *= kLongestStep / length;
        for (std::size_t k = 0; k < _placed.size(); ++k) {
            _placed[k] = unitScaled(_placed[k] * homographyOf(rowsOf(step, k)));
        }
        return length;
    }

    SharedErrors explain(const NormalEquations& equations) const {
        return _expected.explainer.explain(
            equations.signs(), equations.signs() * _shared.signs - equations.signResiduals());
    }

    /// By what single footprints err, and by shared errors that the way of the frames doesn't show.
    bool measureDoubt() {
        constexpr std::size_t kMostFrames = 16;
        NormalEquations equations(_placed.size());
        addRegistrations(equations);
        addFootprints(equations);
        if (!equations.eliminateFrames()) return false;
        _certainty = equations.logDeterminant();
        const SharedErrors others = explain(equations);
        const Signs apart = others.signs - _shared.signs;
        const SignMatrix doubt = others.doubt + apart * apart.transpose();
        const std::size_t step = (_placed.size() + kMostFrames - 1) / kMostFrames;
        double sum = 0, count = 0;
        for (std::size_t k = 0; k < _placed.size(); k += step, ++count) {
            const auto bySign = rowsOf(equations.frameStepBySign(), k);
            const ChangeMap change =
                equations.doubtOf(k) + ChangeMap(bySign * doubt * bySign.transpose());
            const ChangeMap moves = cornerMoves(_placed[k], _corners);
            sum += (moves * change * moves.transpose()).trace() / 4;
        }
        _variance = sum / count;
        return std::isfinite(_variance);
    }

    Homographies _footprints;
    const std::vector<MeasuredPair>& _pairs;
    std::array<tnl_vector_2, 4> _corners;
    std::vector<ChangeMap> _registrationWeights;  ///< Square roots of the information.
    const Expectations& _expected;
    SharedErrors _shared;
    Homographies _placed;
    SingleErrors _variances, _measuredVariances;
    std::vector<double> _wildness;
    double _footprintCost = 0;
    double _freedom = 0;  ///< How widely the metadata lets the frames lie, as a logarithm.
    double _certainty = 0;
    double _variance = 0;
};

/// Takes widths of a frame about its centre for the unit of its pixels, and those of a footprint
/// about the middle of all for that of the ground.
class Units {
public:
    Units(const Homographies& frameToGround, const FrameRect& area)
        : _frame(scaleAndShift(area.width(), (area.x0 + area.x1) / 2.0, (area.y0 + area.y1) / 2.0)),
          _corners(MappedFrame(_frame.inverse(), area).corners()) {
        tnl_vector_2 middle(0, 0);
        for (const Homography& H : frameToGround) middle += (H * _frame.col(2)).hnormalized();
        middle /= static_cast<double>(frameToGround.size());
        _ground =
            scaleAndShift(area.width() * MeanScale(area, frameToGround), middle.x(), middle.y());
    }

    double metresPerWidth() const { return _ground(0, 0); }
    const std::array<tnl_vector_2, 4>& corners() const { return _corners; }

    Homographies toWidths(const Homographies& frameToGround) const {
        Homographies result;
        for (const Homography& H : frameToGround) {
            result.push_back(unitScaled(_ground.inverse() * H * _frame));
        }
        return result;
    }
    std::vector<MeasuredPair> toWidths(const std::vector<MeasuredPair>& pairs) const {
        std::vector<MeasuredPair> result;
        for (const auto& [a, b, aToB] : pairs) {
            result.push_back({a, b, unitScaled(_frame.inverse() * aToB * _frame)});
        }
        return result;
    }
    Homography toPixels(const Homography& placed) const {
        return normalised(_ground * placed * _frame.inverse());
    }

private:
    Homography _frame, _ground;
    std::array<tnl_vector_2, 4> _corners;
};

double rarityOf(const GrossError& error) {
    constexpr double kSmall = 0.01;
    const double turn = error.turn / kSmall, scale = std::log(error.scale) / kSmall;
    return std::log1p(turn * turn) + std::log1p(scale * scale);
}

struct Candidate {
    GrossError error;
    FootprintFit fit;
    double cost;
    double costOfRelief;
};

/// Fits over ground of one relief, with footprints that err singly, alike, and grossly. Leaves out
/// what contradicts the metadata.
std::vector<Candidate> fitOver(double relief, const Homographies& footprints,
                               const GrossError& gross, const std::vector<MeasuredPair>& pairs,
                               const std::array<tnl_vector_2, 4>& corners,
                               const Expectations& expected) {
    std::vector<Candidate> candidates;
    const auto tryOut = [&](const GrossError& error, bool explains) {
        Homographies corrected = freeOf(error, expected.lens(), footprints);
        Homographies start = withoutWildOnes(corrected, pairs);
        FootprintFit fit(std::move(start), std::move(corrected), pairs, corners, expected, relief);
        if (!fit.run(explains) || fit.isContradicted()) return;
        const double rarity = rarityOf(error);
        const double cost = fit.cost() + rarity, costOfRelief = fit.costOfRelief() + rarity;
        if (!std::isfinite(costOfRelief)) return;
        candidates.push_back({error, std::move(fit), cost, costOfRelief});
    };
    tryOut({}, false);
    tryOut({}, true);
    if (!gross.isNone()) tryOut(gross, true);
    return candidates;
}

/// Those over the likeliest ground.
std::vector<Candidate> findCandidates(const Homographies& footprints,
                                      const std::vector<MeasuredPair>& pairs,
                                      const std::array<tnl_vector_2, 4>& corners,
                                      const Expectations& expected) {
    const GrossError gross = findGrossError(footprints, pairs, expected.lens(),
                                            3 * std::sqrt(expected.variances[ESingleEast]));
    std::vector<Candidate> likeliest;
    double least = kInfiniteCost;
    for (const double relief : kReliefs) {
        std::vector<Candidate> candidates =
            fitOver(relief, footprints, gross, pairs, corners, expected);
        if (candidates.empty()) continue;
        const double cost =
            std::ranges::min_element(candidates, {}, &Candidate::costOfRelief)->costOfRelief;
        if (cost >= least) continue;
        least = cost;
        likeliest = std::move(candidates);
    }
    return likeliest;
}

/// Two standard deviations, by the doubt of each candidate and by how far they lie apart.
double doubtAbout(const Candidate& best, const std::vector<Candidate>& candidates) {
    double variance = 0, total = 0;
    for (const Candidate& other : candidates) {
        const double likelihood = std::exp((best.cost - other.cost) / 2);
        variance += likelihood * (other.fit.variance() + best.fit.squaredDistance(other.fit));
        total += likelihood;
    }
    return 2 * std::sqrt(variance / total);
}

/// Of the frames' centres.
double typicalMove(const Homographies& from, const Homographies& to) {
    std::vector<double> moves;
    for (std::size_t k = 0; k < from.size(); ++k) {
        moves.push_back((to[k].col(2).hnormalized() - from[k].col(2).hnormalized()).norm());
    }
    return tnl_median(std::move(moves));
}

FootprintErrors errorsOf(const Candidate& candidate) {
    FootprintErrors errors = candidate.fit.errors();
    errors.turn = std::remainder(errors.turn + candidate.error.turn, 2 * std::numbers::pi);
    errors.scale *= candidate.error.scale;
    return errors;
}

}  // namespace

bool FitToFootprints(Homographies& frameToGround, const std::vector<double>& times,
                     const std::vector<MeasuredPair>& pairs, const FrameRect& activeArea,
                     double fittingCoefficient, FootprintErrors& errors) {
    errors = {};
    if (frameToGround.empty() || !(fittingCoefficient > 0)) return true;

    const Units units(frameToGround, activeArea);
    const Homographies footprints = units.toWidths(frameToGround);
    const std::vector<MeasuredPair> pairsInWidths = units.toWidths(pairs);
    // Neighbours err alike, and count for less than their number.
    const double trustInMetadata = 10 * (1 - fittingCoefficient) / fittingCoefficient;
    const Expectations expected{ErrorExplainer(footprints, units.metresPerWidth()),
                                ordinaryVariances(units.metresPerWidth()), trustInMetadata,
                                Sequence(times)};
    const std::vector<Candidate> candidates =
        findCandidates(footprints, pairsInWidths, units.corners(), expected);
    if (candidates.empty()) return false;

    const Candidate& best = *std::ranges::min_element(candidates, {}, &Candidate::cost);
    for (std::size_t k = 0; k < frameToGround.size(); ++k) {
        frameToGround[k] = units.toPixels(best.fit.placed()[k]);
    }
    errors = errorsOf(best);
    errors.centre = typicalMove(footprints, best.fit.placed());
    errors.doubt = doubtAbout(best, candidates);
    return true;
}

}  // namespace Tarrow
