/*
 * Evens out the brightness of overlapping images by a gain for each image and a darkening towards
 * the corners for each lens. Small patches at random places of two thumbnails give the brightness
 * ratios of a pair. All pairs of a cluster then determine the falloffs together, by repeatedly
 * reweighted least squares on the logarithms of these ratios. With the falloffs taken out, each
 * pair is reduced to one ratio, and a second least squares finds the gains. The order matters, as
 * darkening left in the ratios would pass for a difference in exposure.
 */
#include "core/src/vision/mosaic/still/geometry/GainBalancer.h"

#include <Eigen/Cholesky>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "core/src/vision/mosaic/still/matching/FeatureStage.h"
#include "libs/bundle/tbl_block_matrix.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_implicit_operators.h"
#include "libs/numerics/tnl_median.h"
#include "libs/numerics/tnl_pcg_solver.h"
#include "libs/numerics/tnl_random.h"

namespace quarnel::vision::sim {
namespace {

// Must be at least the 2 pixels that sampleMean reads to each side without checking.
constexpr int kMargin = 8;
constexpr int kAttempts = 5000;
constexpr int kSamples = 50;

/// Of 5 x 5 pixels.
double sampleMean(const tic_grey_image& image, int x, int y) {
    int sum = 0;
    for (int row = y - 2; row <= y + 2; ++row) {
        for (int column = x - 2; column <= x + 2; ++column) sum += image(column, row);
    }
    return sum / 25.0;
}

// The lower bound also keeps zero out of the ratios, which are divided and put into logarithms.
bool isWellExposed(double level) {
    return level > 16 && level < 240;
}

// Also rejects a NaN, with which each comparison is false.
bool isWellInside(const tic_grey_image& image, const tnl_vector_2& p) {
    return p.x() >= kMargin && p.x() < image.width() - kMargin && p.y() >= kMargin &&
           p.y() < image.height() - kMargin;
}

// It is 0 in the middle and 1 in the corners, whatever the size. In 101 x 101 pixels, (100, 50)
// gives 2500 / 5000 = 0.5.
double getSquaredDistance(const tic_grey_image& image, const tnl_vector_2& p) {
    const tnl_vector_2 middle(0.5 * (image.width() - 1), 0.5 * (image.height() - 1));
    return (p - middle).squaredNorm() / middle.squaredNorm();
}

/// The thumbnails are in the order of the cluster's images.
std::vector<GainBalancer::Sample> samplePair(const MosaicJob& job, const Cluster& cluster,
                                             std::span<const tic_grey_image> thumbnails,
                                             const MatchedPair& pair) {
    const auto place = [&](int member) {
        const tic_grey_image& thumbnail = thumbnails[member];
        return job.results.images.getPlace(cluster.images[member],
                                           {thumbnail.width(), thumbnail.height()});
    };
    // From right to left: from the first thumbnail to the pixels of the tie points, across to
    // those of the second image, and into its thumbnail.
    const tnl_matrix_3x3 H =
        place(pair.second).inverse() * estimatePairHomography(pair) * place(pair.first);
    return GainBalancer::sampleOverlap(thumbnails[pair.first], thumbnails[pair.second], H);
}

/// Of each image, from 0 on.
std::vector<int> numberLenses(const MosaicJob& job, const Cluster& cluster) {
    std::vector<int> known, numbers;
    for (const int image : cluster.images) {
        const int lens = job.results.images.lenses[image];
        const auto found = std::ranges::find(known, lens);
        // Lenses 7, 3, 7 become 0, 1, 0. The number is taken before the lens is added, which may
        // invalidate `found`.
        numbers.push_back(static_cast<int>(found - known.begin()));
        if (found == known.end()) known.push_back(lens);
    }
    return numbers;
}

/// Of the images' exposures. A pair that could not be measured counts as equally bright.
double getGainRatio(std::span<const GainBalancer::Sample> samples, const Falloff& first,
                    const Falloff& second) {
    if (samples.empty()) return 1;
    std::vector<double> ratios;
    for (const GainBalancer::Sample& sample : samples) {
        // A loss darkens by exp(-loss), so this undoes the second and puts back the first. A ratio
        // of 0.9 under losses of 0 and 0.2 becomes 0.9 * exp(0.2), about 1.1.
        ratios.push_back(sample.ratio * std::exp(second.getLoss(sample.secondSquaredDistance) -
                                                 first.getLoss(sample.firstSquaredDistance)));
    }
    return tnl_median(std::move(ratios));
}

/// Finds the falloffs that leave the least absolute differences, by least squares that the last
/// solution weights. What is the same all over an overlap is left to the gains.
class FalloffEquations {
public:
    explicit FalloffEquations(int lensCount) : _solution(tnl_vector::Zero(2 * lensCount)) {}

    // Starts a round, before its pairs are added. The last solution stays, as the new weights come
    // from it.
    void begin() {
        constexpr double kRestraint = 1;  // for lenses that few samples show
        _normal = kRestraint * tnl_matrix::Identity(_solution.size(), _solution.size());
        _information = _normal;
        _rightSide = tnl_vector::Zero(_solution.size());
    }

    void add(const GainBalancer::LensPair& pair) {
        constexpr double kLeastDifference = 0.02;
        // Neighbouring places err alike, by what the light and the wind do to the ground, so all
        // those of an overlap say no more than so many would that have nothing to do with each
        // other.
        constexpr double kPlacesInAnOverlap = 9;
        constexpr double kDeviationsInMean = 1.25;

        // What each falloff does to a sample, and the sample's ratio.
        Rows rows(pair.samples.size(), 5);
        for (Eigen::Index i = 0; i < rows.rows(); ++i) {
            const double a = pair.samples[i].firstSquaredDistance,
                         b = pair.samples[i].secondSquaredDistance;
            rows.row(i) << a, a * a, -b, -b * b, std::log(pair.samples[i].ratio);
        }
        // The floor limits the weights to 1 / 0.02 = 50, and keeps a sample that fits exactly from
        // dividing by zero.
        const tnl_vector differences = getDifferences(rows, pair).cwiseMax(kLeastDifference);
        const tnl_vector weights = differences.cwiseInverse();
        // Taking off the weighted mean removes the overlap's constant, the logarithm of its
        // exposure ratio, without an unknown for it.
        const Eigen::RowVector<double, 5> mean = weights.transpose() * rows / weights.sum();
        rows.rowwise() -= mean;
        // The first four rows and columns belong to the normal matrix, the fifth column to the
        // right side.
        const Products products = rows.transpose() * weights.asDiagonal() * rows;
        // Normally distributed errors have a standard deviation of about 1.25 times their mean
        // absolute size.
        const double error = kDeviationsInMean * differences.mean();
        // Scaled so that 50 samples count as 9. This serves only the error estimate and does not
        // affect the solution.
        const Products information = rows.transpose() * rows * kPlacesInAnOverlap /
                                     (static_cast<double>(rows.rows()) * error * error);
        const int starts[] = {2 * pair.first, 2 * pair.second};
        // If both images share a lens, the starts are equal and all four blocks add up in one
        // place, which leaves the difference of the two positions. So these have to be sums, not
        // assignments.
        for (int i = 0; i < 2; ++i) {
            _rightSide.segment<2>(starts[i]) += products.block<2, 1>(2 * i, 4);
            for (int j = 0; j < 2; ++j) {
                _normal.block<2, 2>(starts[i], starts[j]) += products.block<2, 2>(2 * i, 2 * j);
                _information.block<2, 2>(starts[i], starts[j]) +=
                    information.block<2, 2>(2 * i, 2 * j);
            }
        }
    }

    // The restraint on the diagonal keeps the matrix positive definite, so a lens without samples
    // gets a falloff of 0 instead of breaking the solution.
    void solve() { _solution = _normal.ldlt().solve(_rightSide); }

    Falloff getFalloff(int lens) const { return {_solution[2 * lens], _solution[2 * lens + 1]}; }

    /// The standard error of the loss in the corners.
    double getError(int lens) const {
        // In the corners the squared distance and its square are both 1, so the loss is the sum of
        // the lens's two coefficients. A lens without samples has an error of sqrt(2), about 1.4,
        // from the restraint alone.
        tnl_vector corner = tnl_vector::Zero(_solution.size());
        corner.segment<2>(2 * lens).fill(1);
        return std::sqrt(corner.dot(_information.ldlt().solve(corner)));
    }

private:
    using Rows = Eigen::Matrix<double, Eigen::Dynamic, 5>;
    using Products = Eigen::Matrix<double, 5, 5>;

    /// How far each sample is from the usual one of its overlap, going by the last solution.
    tnl_vector getDifferences(const Rows& rows, const GainBalancer::LensPair& pair) const {
        Eigen::Vector<double, 5> known;
        // With these signs, a difference is the logarithm of the ratio plus the second loss minus
        // the first, as in getGainRatio.
        known << -_solution.segment<2>(2 * pair.first), -_solution.segment<2>(2 * pair.second), 1;
        const tnl_vector differences = rows * known;
        const double usual = tnl_median(std::vector(differences.begin(), differences.end()));
        return (differences.array() - usual).abs();
    }

    tnl_vector _solution;  ///< The square and the fourth of each lens.
    tnl_matrix _normal;
    tnl_matrix _information;
    tnl_vector _rightSide;
};

}  // namespace

std::vector<GainBalancer::Sample> GainBalancer::sampleOverlap(const tic_grey_image& a,
                                                              const tic_grey_image& b,
                                                              const tnl_matrix_3x3& H) {
    // Narrower sides could leave no range to draw from. `b` needs no such test, as isWellInside
    // then rejects all places and the attempts run out.
    if (std::min(a.width(), a.height()) < 2 * kMargin) return {};
    tnl_index_sampler sampler;
    std::vector<Sample> samples;
    // Gives all 50 samples or none, so usable places must make up about a hundredth of those
    // drawn.
    for (int attempt = 0; attempt < kAttempts && std::ssize(samples) < kSamples; ++attempt) {
        const int x = sampler.next(kMargin, a.width() - kMargin + 1);
        const int y = sampler.next(kMargin, a.height() - kMargin + 1);
        // The half makes the later cut to int round to the nearest pixel: 12.7 becomes 13.2 and
        // then 13. It is taken off again for the distance.
        const tnl_vector_2 p = tmv_transfer(H, tnl_vector_2(x, y)).array() + 0.5;
        if (!isWellInside(b, p)) continue;
        const double inA = sampleMean(a, x, y),
                     inB = sampleMean(b, static_cast<int>(p.x()), static_cast<int>(p.y()));
        if (!isWellExposed(inA) || !isWellExposed(inB)) continue;
        samples.push_back(
            {getSquaredDistance(a, {x, y}), getSquaredDistance(b, p.array() - 0.5), inB / inA});
    }
    if (std::ssize(samples) < kSamples) return {};
    return samples;
}

std::optional<double> GainBalancer::estimateGainRatio(const tic_grey_image& a,
                                                      const tic_grey_image& b,
                                                      const tnl_matrix_3x3& H) {
    const std::vector<Sample> samples = sampleOverlap(a, b, H);
    // Has to be told apart here, as getGainRatio would return 1.
    if (samples.empty()) return {};
    return getGainRatio(samples, {}, {});
}

std::vector<Falloff> GainBalancer::solveFalloffs(int lensCount, std::span<const LensPair> pairs) {
    constexpr int kRounds = 10;
    constexpr double kLeastLoss = 0.05;
    constexpr double kClear = 3;  // standard errors
    FalloffEquations equations(lensCount);
    for (int round = 0; round < kRounds; ++round) {
        equations.begin();
        for (const LensPair& pair : pairs) {
            // A pair without samples would divide by zero and put NaN into the equations that all
            // lenses share.
            if (!pair.samples.empty()) equations.add(pair);
        }
        equations.solve();
    }
    std::vector<Falloff> falloffs(lensCount);
    for (int lens = 0; lens < lensCount; ++lens) {
        const Falloff found = equations.getFalloff(lens);
        // An error of 0.03 raises the bar to 0.09, so a loss of 0.08 is dropped. Corners brighter
        // than the middle give a negative loss, which cannot pass.
        const double leastLoss = std::max(kLeastLoss, kClear * equations.getError(lens));
        if (found.getLoss(1) > leastLoss) falloffs[lens] = found;
    }
    return falloffs;
}

std::vector<double> GainBalancer::solveGains(int imageCount, std::span<const PairRatio> ratios,
                                             double lambda) {
    const auto A = std::make_shared<tbl_block_matrix>(std::vector(ratios.size(), 1),
                                                      std::vector(imageCount, 1));
    tnl_vector logRatios(ratios.size());
    // Each row asks that the first log gain minus the second be the logarithm of the ratio, so
    // that both images end equally bright. A single ratio of 4 gives gains near 2 and 0.5 if
    // lambda is tiny.
    for (int row = 0; row < std::ssize(ratios); ++row) {
        A->reserve_block(1, 1, row, ratios[row].first).fill(1);
        A->reserve_block(1, 1, row, ratios[row].second).fill(-1);
        logRatios[row] = std::log(ratios[row].ratio);
    }
    A->finalise();

    tnl_implicit_matrix<double> normal = std::make_shared<tnl_implicit_matrix_AtA_impl<double>>(A);
    // The ratios determine only differences. Raising all log gains alike changes no row, so
    // without a positive lambda the matrix would be singular.
    normal += std::make_shared<tnl_implicit_matrix_identity_impl<double>>(imageCount, lambda);
    tnl_vector rightSide(imageCount), logGains = tnl_vector::Zero(imageCount);
    A->transpose_mult(logRatios, rightSide);
    tnl_pcg_solver(imageCount).solve(normal, rightSide, logGains, 100, 1e-5);

    const tnl_vector gains = logGains.array().exp();
    return {gains.begin(), gains.end()};
}

Result balanceGains(MosaicJob& job) {
    const StageLog log{job.context, "balanceGainsThread"};
    log.info("Gain balancing");
    forEachCluster(job, log, [&](Cluster& cluster) {
        const std::vector<MatchedPair> pairs = getClusterPairs(cluster, job.results.acceptedPairs);
        const std::vector<int> lenses = numberLenses(job, cluster);
        std::vector<tic_grey_image> thumbnails(cluster.images.size());
        // Each call writes only to its own slot, so their order does not matter.
        job.context.forEach(thumbnails.size(), [&](std::size_t i) {
            thumbnails[i] = loadThumbnail(job, cluster.images[i]);
        });
        std::vector<GainBalancer::LensPair> samples(pairs.size());
        job.context.forEach(pairs.size(), [&](std::size_t i) {
            samples[i] = {lenses[pairs[i].first], lenses[pairs[i].second],
                          samplePair(job, cluster, thumbnails, pairs[i])};
        });
        // After an abort samples may be missing, so the cluster keeps the gains and falloffs it
        // had.
        if (job.context.isAborted()) return;
        const std::vector<Falloff> falloffs =
            GainBalancer::solveFalloffs(std::ranges::max(lenses) + 1, samples);
        std::vector<GainBalancer::PairRatio> ratios;
        for (std::size_t i = 0; i < pairs.size(); ++i) {
            // These are numbers of lenses, while those in `pairs[i]` are places in the cluster.
            const auto& [first, second, places] = samples[i];
            ratios.push_back({pairs[i].first, pairs[i].second,
                              getGainRatio(places, falloffs[first], falloffs[second])});
        }
        cluster.falloffs.clear();
        // Stored for each image, not each lens, so that the falloffs line up with the gains.
        for (const int lens : lenses) cluster.falloffs.push_back(falloffs[lens]);
        cluster.gains = GainBalancer::solveGains(static_cast<int>(cluster.images.size()), ratios,
                                                 job.settings.gainsPriorLambda);
    });
    return Facade::SUCCESS;
}

}  // namespace quarnel::vision::sim
