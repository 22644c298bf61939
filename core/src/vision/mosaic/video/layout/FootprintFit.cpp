#include "core/src/vision/mosaic/video/layout/FootprintFit.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <array>
#include <cmath>

#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"
#include "core/src/vision/mosaic/video/layout/SharedErrors.h"
#include "libs/numerics/tnl_median.h"

namespace Tarrow {
namespace {

/// Of a corner, in widths of a frame. Over hills it is more than pictures of a plane give.
constexpr double kRegistrationError = 0.003;

/// Changes scatter alike in pairs: shifts, growth and turn, slants, stretch and shear.
using Scatter = std::array<double, EChangeCount / 2>;
/// What single footprints ordinarily err by, which counts for as much as so many of them.
constexpr Scatter kOrdinaryScatter{0.03, 0.01, 0.002, 0.002};
constexpr double kOrdinaryCount = 10;

double sizeOf(const FrameChange& change, std::size_t pair) {
    return change.segment<2>(2 * pair).norm();
}

/// How changes of a frame move its corners, of which each has two rows.
ChangeMap cornerMoves(const std::array<tnl_vector_2, 4>& corners) {
    ChangeMap moves;
    for (int change = 0; change < EChangeCount; ++change) {
        const Homography G = generatorOf(FrameChange::Unit(change));
        for (int i = 0; i < 4; ++i) {
            const tnl_vector_3 moved = G * corners[i].homogeneous();
            moves.block<2, 1>(2 * i, change) = moved.head<2>() - moved.z() * corners[i];
        }
    }
    return moves;
}

auto rowsOf(auto& matrix, std::size_t frame) {
    return matrix.template middleRows<EChangeCount>(EChangeCount * frame);
}

/// Takes out of a change what single wrong headings and heights bring about besides turn and
/// growth. In an oblique view they move a frame by much.
ChangeMap withoutTurnAndGrowth(const ChangeBySign& bySign) {
    constexpr double kLeast = 0.2;  // Far from below, a wrong height hardly makes a frame grow.
    ChangeMap map = ChangeMap::Identity();
    const auto takeOut = [&](EChange change, ESign sign) {
        const double scale = std::max(bySign(change, sign), kLeast);
        map.col(change) = -bySign.col(sign) / scale;
        map(change, change) = 1;
    };
    takeOut(ETurn, EHeadingSign);
    takeOut(EGrowth, EHeightSign);
    return map;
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
                      const FrameChange& weights, const FrameChange& residual) {
        const ChangeMap weighted = byFrame.transpose() * weights.asDiagonal();
        const auto weightedSigns = (bySign.transpose() * weights.asDiagonal()).eval();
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
        const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> factors(matrix);
        if (factors.info() != Eigen::Success) return false;
        _frameStep = -factors.solve(_residuals);
        _frameStepBySign = -factors.solve(_bySign);
        _signs += _bySign.transpose() * _frameStepBySign;
        _signResiduals += _bySign.transpose() * _frameStep;
        return _frameStep.allFinite() && _frameStepBySign.allFinite();
    }
    const SignMatrix& signs() const { return _signs; }
    const Signs& signResiduals() const { return _signResiduals; }
    const Eigen::MatrixXd& frameStepBySign() const { return _frameStepBySign; }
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
    tnl_vector _residuals, _frameStep;
    Eigen::MatrixXd _bySign, _frameStepBySign;
    SignMatrix _signs = SignMatrix::Zero();
    Signs _signResiduals = Signs::Zero();
};

/// Places the frames and finds the shared errors together, after Gauss and Newton. Its homographies
/// take widths of a frame about its centre to those of a footprint about the middle of all.
class FootprintFit {
public:
    FootprintFit(Homographies start, Homographies footprints,
                 const std::vector<MeasuredPair>& pairs, const std::array<tnl_vector_2, 4>& corners,
                 double trustInMetadata)
        : _footprints(std::move(footprints)),
          _pairs(pairs),
          _cornerMoves(cornerMoves(corners)),
          _trustInMetadata(trustInMetadata),
          _explainer(_footprints),
          _placed(std::move(start)),
          _apart(_footprints.size()),
          _remaining(_footprints.size()) {}

    bool run() {
        constexpr int kMostRounds = 15;
        // Before, wild footprints may still pull at the frames. Later, explanations that are
        // equally good may go on to take turns.
        constexpr int kFirstExplanation = 2, kLastExplanation = 8;
        constexpr double kSettled = 1e-5, kUnsettled = 0.1;
        double step = 0;
        for (int round = 0; round < kMostRounds; ++round) {
            NormalEquations equations(_placed.size());
            addRegistrations(equations);
            addFootprints(equations, round);
            if (!equations.eliminateFrames()) return false;
            step = takeStep(equations, round >= kFirstExplanation && round <= kLastExplanation);
            if (!(step > kSettled) && round > kFirstExplanation) break;
        }
        return step < kUnsettled;
    }

    const Homographies& placed() const { return _placed; }

    FootprintErrors errors() const {
        const double x = 1 + _shared.growth, y = _shared.heading;
        return {std::atan2(y, x), _shared.tilt, std::hypot(x, y), typical(_apart, 0), _doubt};
    }

private:
    void addRegistrations(NormalEquations& equations) const {
        const ChangeMap weighted = _cornerMoves / kRegistrationError;
        for (const auto& [a, b, aToB] : _pairs) {
            const Homography back = aToB.inverse();
            const Homography apart = unitScaled(_placed[b].inverse() * _placed[a] * back);
            ChangeMap byA, byB;
            for (int i = 0; i < EChangeCount; ++i) {
                const Homography G = generatorOf(FrameChange::Unit(i));
                byA.col(i) = growthOfChange(apart, apart * aToB * G * back);
                byB.col(i) = growthOfChange(apart, -G * apart);
            }
            equations.addRegistration(a, weighted * byA, b, weighted * byB,
                                      weighted * changeOf(apart));
        }
    }

    /// The first rounds take the scatter for ordinary, since shared errors would pass for it.
    void addFootprints(NormalEquations& equations, int round) {
        std::vector<ChangeBySign> bySign;
        std::vector<ChangeMap> separate;
        Homographies shared;
        for (std::size_t k = 0; k < _placed.size(); ++k) {
            bySign.push_back(changesBySign(_placed[k], _shared.focalLength));
            shared.push_back(homographyOf(bySign[k] * _shared.signs));
            separate.push_back(withoutTurnAndGrowth(bySign[k]));
            _apart[k] = changeOf(shared[k].inverse() * _placed[k].inverse() * _footprints[k]);
            _remaining[k] = separate[k] * _apart[k];
        }
        const Scatter measured = measuredScatter();
        const Scatter& scatter = round > 3 ? measured : kOrdinaryScatter;
        for (std::size_t k = 0; k < _placed.size(); ++k) {
            const Homography back = -shared[k].inverse();
            const Homography apart = homographyOf(_apart[k]);
            ChangeMap byFrame;
            for (int i = 0; i < EChangeCount; ++i) {
                const Homography G = generatorOf(FrameChange::Unit(i));
                byFrame.col(i) = growthOfChange(apart, back * G * shared[k] * apart);
            }
            ChangeBySign byShared;
            for (int i = 0; i < ESignCount; ++i) {
                byShared.col(i) =
                    growthOfChange(apart, back * generatorOf(bySign[k].col(i)) * apart);
            }
            equations.addFootprint(static_cast<int>(k), separate[k] * byFrame,
                                   separate[k] * byShared,
                                   weightsOf(_remaining[k], scatter, measured), _remaining[k]);
        }
    }

    static double typical(const std::vector<FrameChange>& changes, std::size_t pair) {
        std::vector<double> sizes;
        for (const FrameChange& change : changes) sizes.push_back(sizeOf(change, pair));
        return tnl_median(std::move(sizes));
    }

    Scatter measuredScatter() const {
        Scatter scatter;
        const double count = static_cast<double>(_placed.size());
        for (std::size_t i = 0; i < scatter.size(); ++i) {
            const double measured = typical(_remaining, i), usual = kOrdinaryScatter[i];
            scatter[i] = std::sqrt((count * measured * measured + kOrdinaryCount * usual * usual) /
                                   (count + kOrdinaryCount));
        }
        return scatter;
    }

    /// Those that are wild beside the measured scatter count for less.
    FrameChange weightsOf(const FrameChange& change, const Scatter& scatter,
                          const Scatter& measured) const {
        constexpr double kWild = 3;
        double wildness = 0;
        FrameChange weights;
        for (std::size_t i = 0; i < scatter.size(); ++i) {
            wildness = std::max(wildness, sizeOf(change, i) / (kWild * measured[i]));
            weights.segment<2>(2 * i).setConstant(_trustInMetadata / (scatter[i] * scatter[i]));
        }
        return weights / (1 + wildness * wildness);
    }

    /// Returns the largest change of a frame.
    double takeStep(const NormalEquations& equations, bool explains) {
        const Signs before = _shared.signs;
        if (explains) {
            _shared = _explainer.explain(equations.signs(),
                                         equations.signs() * before - equations.signResiduals());
        }
        const tnl_vector step = equations.frameStep(_shared.signs - before);
        double variance = 0;
        for (std::size_t k = 0; k < _placed.size(); ++k) {
            _placed[k] = unitScaled(_placed[k] * homographyOf(rowsOf(step, k)));
            const auto moves = (_cornerMoves * rowsOf(equations.frameStepBySign(), k)).eval();
            variance += (moves * _shared.doubt * moves.transpose()).trace() / 4;
        }
        _doubt = std::sqrt(variance / _placed.size());
        return step.lpNorm<Eigen::Infinity>();
    }

    Homographies _footprints;
    const std::vector<MeasuredPair>& _pairs;
    ChangeMap _cornerMoves;
    double _trustInMetadata;
    ErrorExplainer _explainer;
    Homographies _placed;
    std::vector<FrameChange> _apart;
    std::vector<FrameChange> _remaining;
    SharedErrors _shared;
    double _doubt = 0;
};

}  // namespace

bool FitToFootprints(Homographies& frameToGround, const std::vector<MeasuredPair>& pairs,
                     const FrameRect& activeArea, double fittingCoefficient,
                     FootprintErrors& errors) {
    errors = {};
    if (frameToGround.empty() || !(fittingCoefficient > 0)) return true;
    // Neighbours err alike, and count for less than their number.
    const double trustInMetadata = 10 * (1 - fittingCoefficient) / fittingCoefficient;

    const Homography U = scaleAndShift(activeArea.width(), (activeArea.x0 + activeArea.x1) / 2.0,
                                       (activeArea.y0 + activeArea.y1) / 2.0);
    tnl_vector_2 middle(0, 0);
    for (const Homography& H : frameToGround) middle += (H * U.col(2)).hnormalized();
    middle /= static_cast<double>(frameToGround.size());
    const Homography G = scaleAndShift(activeArea.width() * MeanScale(activeArea, frameToGround),
                                       middle.x(), middle.y());
    const auto normalisedAll = [&](const Homographies& set) {
        Homographies result;
        for (const Homography& H : set) result.push_back(unitScaled(G.inverse() * H * U));
        return result;
    };
    Homographies footprints = normalisedAll(frameToGround);
    FitKeyFrameHomographies(frameToGround, pairs, activeArea, fittingCoefficient);
    std::vector<MeasuredPair> inWidths;
    for (const auto& [a, b, aToB] : pairs) {
        inWidths.push_back({a, b, unitScaled(U.inverse() * aToB * U)});
    }

    FootprintFit fit(normalisedAll(frameToGround), std::move(footprints), inWidths,
                     MappedFrame(U.inverse(), activeArea).corners(), trustInMetadata);
    if (!fit.run()) return false;
    for (std::size_t k = 0; k < frameToGround.size(); ++k) {
        frameToGround[k] = normalised(G * fit.placed()[k] * U.inverse());
    }
    errors = fit.errors();
    return true;
}

}  // namespace Tarrow
