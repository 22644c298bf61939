#include "core/src/vision/mosaic/still/geometry/GainBalancer.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "core/src/vision/mosaic/still/matching/FeatureStage.h"
#include "libs/bundle/tbl_block_matrix.h"
#include "libs/multiview/tmv_homogeneous.h"
#include "libs/numerics/tnl_implicit_operators.h"
#include "libs/numerics/tnl_pcg_solver.h"
#include "libs/numerics/tnl_random.h"

namespace quarnel::vision::sim {
namespace {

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

bool isWellExposed(double level) {
    return level > 16 && level < 240;
}

bool isWellInside(const tic_grey_image& image, const tnl_vector_2& p) {
    return p.x() >= kMargin && p.x() < image.width() - kMargin && p.y() >= kMargin &&
           p.y() < image.height() - kMargin;
}

/// A pair that cannot be measured counts as equally bright.
GainBalancer::PairRatio measurePair(const MosaicJob& job, const Cluster& cluster,
                                    const MatchedPair& pair) {
    const tic_grey_image a = loadThumbnail(job, cluster.images[pair.first]),
                         b = loadThumbnail(job, cluster.images[pair.second]);
    const auto place = [&](int member, const tic_grey_image& thumbnail) {
        return job.results.images.getPlace(cluster.images[member],
                                           {thumbnail.width(), thumbnail.height()});
    };
    const tnl_matrix_3x3 H =
        place(pair.second, b).inverse() * estimatePairHomography(pair) * place(pair.first, a);
    return {pair.first, pair.second, GainBalancer::estimateGainRatio(a, b, H).value_or(1)};
}

}  // namespace

std::optional<double> GainBalancer::estimateGainRatio(const tic_grey_image& a,
                                                      const tic_grey_image& b,
                                                      const tnl_matrix_3x3& H) {
    if (std::min(a.width(), a.height()) < 2 * kMargin) return {};
    tnl_index_sampler sampler;
    std::vector<double> ratios;
    for (int attempt = 0; attempt < kAttempts && std::ssize(ratios) < kSamples; ++attempt) {
        const int x = sampler.next(kMargin, a.width() - kMargin + 1);
        const int y = sampler.next(kMargin, a.height() - kMargin + 1);
        const tnl_vector_2 p = tmv_transfer(H, tnl_vector_2(x, y)).array() + 0.5;
        if (!isWellInside(b, p)) continue;
        const double inA = sampleMean(a, x, y),
                     inB = sampleMean(b, static_cast<int>(p.x()), static_cast<int>(p.y()));
        if (isWellExposed(inA) && isWellExposed(inB)) ratios.push_back(inB / inA);
    }
    if (std::ssize(ratios) < kSamples) return {};
    std::ranges::nth_element(ratios, ratios.begin() + kSamples / 2);
    return ratios[kSamples / 2];
}

std::vector<double> GainBalancer::solveGains(int imageCount, std::span<const PairRatio> ratios,
                                             double lambda) {
    const auto A = std::make_shared<tbl_block_matrix>(std::vector(ratios.size(), 1),
                                                      std::vector(imageCount, 1));
    tnl_vector logRatios(ratios.size());
    for (int row = 0; row < std::ssize(ratios); ++row) {
        A->reserve_block(1, 1, row, ratios[row].first).fill(1);
        A->reserve_block(1, 1, row, ratios[row].second).fill(-1);
        logRatios[row] = std::log(ratios[row].ratio);
    }
    A->finalise();

    tnl_implicit_matrix<double> normal = std::make_shared<tnl_implicit_matrix_AtA_impl<double>>(A);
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
        std::vector<GainBalancer::PairRatio> ratios(pairs.size());
        job.context.forEach(
            pairs.size(), [&](std::size_t i) { ratios[i] = measurePair(job, cluster, pairs[i]); });
        if (job.context.isAborted()) return;
        cluster.gains = GainBalancer::solveGains(static_cast<int>(cluster.images.size()), ratios,
                                                 job.settings.gainsPriorLambda);
    });
    return Facade::SUCCESS;
}

}  // namespace quarnel::vision::sim
