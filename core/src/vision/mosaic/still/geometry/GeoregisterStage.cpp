#include "core/src/vision/mosaic/still/geometry/GeoregisterStage.h"

#include <Eigen/Cholesky>
#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/geometry/Adjustment.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "core/src/vision/mosaic/still/geometry/LooseCameras.h"
#include "core/src/vision/mosaic/still/job/LocalFrame.h"
#include "libs/multiview/camera_matrix.h"
#include "libs/multiview/estimation/tmv_msac.h"
#include "libs/numerics/tnl_exception.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel::vision::sim {
namespace {

// In metres.
constexpr double kInlierDistance = 25;
constexpr double kPriorTolerance = 10;
/// Fixes a moment apart differ by as much though the camera stands still.
constexpr double kLeastFixError = 1;

/// How many times the median error a fix may err, if that is less. In a small survey, a wrong one
/// is not far off.
constexpr double kInlierErrors = 4;

/// How many times wider than their errors four fixes must be spread, to tell a mosaic's scale. The
/// errors of more fixes even out.
constexpr double kLeastSpread = 5;

/// The errors of fewer fixes may agree by chance.
constexpr std::size_t kFewestToShowErrors = 6;

/// The error of a mosaic's place that is worth a warning, as a share of the flying height.
constexpr double kVisibleError = 0.02;

/// An image with a position.
struct Fix {
    /// Its place in the cluster.
    std::size_t place;
    tnl_vector_3 enu;
};

tnl_vector_3 centreOf(const tnl_matrix_3x4& camera) {
    return tmv_dehomogenize(tmv_P_centre(camera));
}

/// Takes points without offset and of spread 1 to where `points` are.
tnl_matrix_3x3 describeSpread(tmv_points_2d points) {
    const auto [centroid, radius] = tmv_spread_of(points);
    tnl_require(radius > 0);
    return tnl_matrix_3x3{{radius, 0, centroid.x()}, {0, radius, centroid.y()}, {0, 0, 1}};
}

/// The similarity that brings points nearest to others. It takes only those for inexact, as their
/// errors would enlarge it otherwise.
tnl_matrix_3x3 fitSimilarity(tmv_points_2d points, tmv_points_2d targets) {
    const tnl_vector_2 middle = tmv_spread_of(points).centroid;
    const tnl_vector_2 target = tmv_spread_of(targets).centroid;
    double cosine = 0, sine = 0, squares = 0;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const tnl_vector_2 p = points[i] - middle, q = targets[i] - target;
        cosine += p.dot(q);
        sine += p.y() * q.x() - p.x() * q.y();
        squares += p.squaredNorm();
    }
    tnl_require(squares > 0);
    tnl_matrix_3x3 S = tnl_matrix_3x3::Identity();
    S.topLeftCorner<2, 2>() = tnl_matrix_2x2{{cosine, sine}, {-sine, cosine}} / squares;
    S.topRightCorner<2, 1>() = target - S.topLeftCorner<2, 2>() * middle;
    return S;
}

struct Placement {
    /// A similarity from the cluster's frame to the local one, which keeps the vertical.
    tnl_matrix_4x4 toENU;
    /// The fixes that agree with it. The others are more than `reach` metres off.
    std::vector<Fix> inliers;
    double reach;
};

/// Calls itself with a shorter `reach`, in metres, while most fixes agree better.
Placement fitToPositions(const ClusterGeometry& geometry, std::span<const Fix> fixes,
                         double reach = kInlierDistance) {
    const auto centreAt = [&](const Fix& fix) { return centreOf(geometry.cameras[fix.place]); };
    std::vector<tnl_vector_2> centres, positions;
    for (const Fix& fix : fixes) {
        centres.push_back(centreAt(fix).head<2>());
        positions.push_back(fix.enu.head<2>());
    }
    // The estimator's threshold needs both sides in metres.
    const tnl_matrix_3x3 A = describeSpread(positions) * describeSpread(centres).inverse();
    tmv_msac_S estimator;
    estimator.set_correspondences(tmv_transform_points(A, centres),
                                  tmv_transform_points(tnl_matrix_3x3::Identity(), positions));
    // It counts half of a squared distance, so inliers are up to 1.4 times as far off.
    estimator.set_threshold(reach * reach);
    estimator.set_refine(true);
    estimator.run();
    tnl_require(estimator.inlier_count() >= 2);

    std::vector<tnl_vector_2> soundCentres, soundPositions;
    for (std::size_t i = 0; i < fixes.size(); ++i) {
        if (!estimator.inliers()[i]) continue;
        soundCentres.push_back(centres[i]);
        soundPositions.push_back(positions[i]);
    }
    const tnl_matrix_3x3 S = fitSimilarity(soundCentres, soundPositions);
    std::vector<double> errors;
    for (std::size_t i = 0; i < fixes.size(); ++i) {
        errors.push_back((tmv_transfer(S, centres[i]) - positions[i]).norm());
    }
    const double usualError = std::max(tnl_median(errors), kLeastFixError);
    if (kInlierErrors * usualError < reach) {
        return fitToPositions(geometry, fixes, kInlierErrors * usualError);
    }

    const double scale = std::hypot(S(0, 0), S(0, 1));
    std::vector<Fix> inliers;
    std::vector<tnl_vector_2> fitted;
    double lift = 0, variance = 0;
    for (std::size_t i = 0; i < fixes.size(); ++i) {
        if (!estimator.inliers()[i]) continue;
        inliers.push_back(fixes[i]);
        fitted.push_back(tmv_transfer(S, centres[i]));
        lift += (fixes[i].enu.z() - scale * centreAt(fixes[i]).z()) / estimator.inlier_count();
        variance += errors[i] * errors[i] / estimator.inlier_count();
    }
    const double evened = std::min(1.0, 2 / std::sqrt(static_cast<double>(inliers.size())));
    const double spread = tmv_spread_of(fitted).radius;
    tnl_require(spread > kLeastSpread * evened * std::sqrt(variance));
    tnl_require(inliers.size() >= kFewestToShowErrors || spread > kLeastFixError);
    return {tnl_matrix_4x4{{S(0, 0), S(0, 1), 0, S(0, 2)},
                           {S(1, 0), S(1, 1), 0, S(1, 2)},
                           {0, 0, scale, lift},
                           {0, 0, 0, 1}},
            inliers, reach};
}

/// How many times more than by chance the fixes must vary along a slope, to be believed.
constexpr double kClearSlope = 10;
/// A flight along one line leaves open how the ground slopes across it, but rarely by more.
constexpr double kUsualSlope = 0.05;
constexpr Eigen::Index kFewestForSlope = 6;

/// Both about their means.
struct Rises {
    /// Where the cameras are, to the east and to the north.
    Eigen::MatrixX2d places;
    /// How far the fixes are above the cameras.
    Eigen::VectorXd heights;
};

Rises measureRises(const ClusterGeometry& geometry, const Placement& placement) {
    const std::vector<Fix>& fixes = placement.inliers;
    Rises rises{Eigen::MatrixX2d(fixes.size(), 2), Eigen::VectorXd(fixes.size())};
    for (std::size_t i = 0; i < fixes.size(); ++i) {
        const tnl_vector_4 centre =
            placement.toENU * tmv_homogenize(centreOf(geometry.cameras[fixes[i].place]));
        rises.places.row(i) = centre.head<2>();
        rises.heights[i] = fixes[i].enu.z() - centre.z();
    }
    rises.places.rowwise() -= rises.places.colwise().mean().eval();
    rises.heights.array() -= rises.heights.mean();
    return rises;
}

/// How steeply `heights`, which have these variances, rise to the east and to the north.
tnl_vector_2 fitSlope(const Eigen::MatrixX2d& places, const Eigen::VectorXd& heights,
                      const Eigen::VectorXd& variances) {
    const Eigen::Matrix2Xd weighted = places.transpose() * variances.cwiseInverse().asDiagonal();
    const tnl_matrix_2x2 squares =
        weighted * places + tnl_matrix_2x2::Identity() / std::pow(kUsualSlope, 2);
    return squares.inverse() * (weighted * heights);
}

/// A changed battery or another drone shifts all altitudes from there on, which would pass for a
/// slope. But a true one also shows between the other successive pictures. Takes the shifts out of
/// the fixes, whose mean stays, and returns the greatest, in metres.
double removeLeaps(const ClusterGeometry& geometry, std::span<Fix> fixes) {
    constexpr int kRounds = 20;
    constexpr double kUsualError = 0.3;  // in metres, between two pictures
    constexpr double kLeap = 6;          // times the median error
    const Placement placement = fitToPositions(geometry, fixes);
    const Eigen::Index steps = std::ssize(placement.inliers) - 1;
    if (steps + 1 < kFewestForSlope) return 0;
    const auto [places, heights] = measureRises(geometry, placement);
    const Eigen::MatrixX2d ways = places.bottomRows(steps) - places.topRows(steps);
    const Eigen::VectorXd climbs = heights.tail(steps) - heights.head(steps);
    Eigen::VectorXd errors = climbs;
    for (int round = 0; round < kRounds; ++round) {  // in which a leap counts for less and less
        const Eigen::VectorXd variances = errors.array().square() + kUsualError * kUsualError;
        errors = climbs - ways * fitSlope(ways, climbs, variances);
    }
    const Eigen::VectorXd sizes = errors.cwiseAbs().cwiseMax(kUsualError);
    const double limit = kLeap * tnl_median(std::vector(sizes.begin(), sizes.end()));
    for (Eigen::Index i = 0; i < steps; ++i) {
        if (sizes[i] <= limit) continue;
        const double shareBehind = static_cast<double>(steps - i) / static_cast<double>(steps + 1);
        for (Fix& fix : fixes) {
            const bool isBehind = fix.place > placement.inliers[i].place;
            fix.enu.z() -= errors[i] * (isBehind - shareBehind);
        }
    }
    return sizes.maxCoeff() > limit ? sizes.maxCoeff() : 0;
}

/// How steeply the fixes rise against the cameras, to the east and to the north.
tnl_vector_2 findSlope(const ClusterGeometry& geometry, const Placement& placement) {
    const auto count = std::ssize(placement.inliers);
    if (count < kFewestForSlope) return tnl_vector_2::Zero();
    const auto [places, heights] = measureRises(geometry, placement);
    const double variance = heights.squaredNorm() / static_cast<double>(count);
    const tnl_vector_2 slope =
        fitSlope(places, heights, Eigen::VectorXd::Constant(count, variance));
    const double beside = (heights - places * slope).squaredNorm();
    const double byChance = beside / static_cast<double>(count - 3);
    const bool isClear = heights.squaredNorm() - beside > kClearSlope * 2 * byChance;
    return isClear ? slope : tnl_vector_2::Zero();
}

/// Pictures of an even slope look like those of level ground, but the altitudes tell them apart.
/// Turns the cluster so that its vertical is the true one.
Placement placeUpright(ClusterGeometry& geometry, std::span<const Fix> fixes) {
    const Placement placement = fitToPositions(geometry, fixes);
    const tnl_vector_2 slope = findSlope(geometry, placement);
    if (slope.isZero(0)) return placement;

    const tnl_vector_3 up =
        placement.toENU.topLeftCorner<3, 3>().transpose() * tnl_vector_3(slope.x(), slope.y(), 1);
    tnl_matrix_4x4 turn = tnl_matrix_4x4::Identity();
    turn.topLeftCorner<3, 3>() =
        Eigen::AngleAxisd(std::atan(slope.norm()), tnl_vector_3::UnitZ().cross(up).normalized())
            .toRotationMatrix();
    for (tnl_matrix_3x4& P : geometry.cameras) P *= turn;
    geometry.plane = turn.transpose() * geometry.plane;
    return fitToPositions(geometry, fixes);
}

/// About how far off, in metres, the edges of a mosaic lie by the errors of its fixes.
double estimateError(const ClusterGeometry& geometry, const Placement& placement) {
    constexpr double kErrorsAtEdge = 3.5;  // of the mean of all fixes
    double sum = 0;
    for (const Fix& fix : placement.inliers) {
        const tnl_vector_4 centre =
            placement.toENU * tmv_homogenize(centreOf(geometry.cameras[fix.place]));
        sum += (centre.head<2>() - fix.enu.head<2>()).squaredNorm();
    }
    // A similarity fits any two fixes.
    const auto count = static_cast<double>(placement.inliers.size());
    return kErrorsAtEdge * std::sqrt(sum / (count * std::max(count - 2, 1.0)));
}

/// In metres.
double measureHeight(const ClusterGeometry& geometry, const Placement& placement) {
    std::vector<double> heights;
    for (const tnl_matrix_3x4& camera : geometry.cameras) {
        heights.push_back(std::abs(geometry.plane.dot(tmv_homogenize(centreOf(camera)))));
    }
    return tnl_median(heights) / geometry.plane.head<3>().norm() * placement.toENU(2, 2);
}

struct FieldsOfView {
    double used;
    double told;
};

/// In degrees, for the width of the images' frame; nothing unless the fixes clearly tell another
/// field of view than the one in use.
///
/// A wrong one makes the tilts wrong, and a picture that shows the same ground with another tilt
/// was taken from elsewhere. So the cameras are off along their tilts, by 1 - (f / f')^2 of how far
/// these carry the view. No two pictures are tilted alike, which tells that from the constant
/// offset of an antenna or a late clock.
std::optional<FieldsOfView> compareFieldOfView(const ClusterGeometry& geometry,
                                               const Placement& placement) {
    constexpr double kClear = 5;  // standard errors
    constexpr double kTolerance = 0.05;
    constexpr double kLeastTilt = 0.01;  // five times the errors in pictures 360 pixels wide
    constexpr Eigen::Index kCauses = 7;
    const auto rows = 2 * static_cast<Eigen::Index>(placement.inliers.size());
    if (rows < 2 * kCauses) return std::nullopt;
    const auto toGround = [&](const tnl_vector_3& direction) -> tnl_vector_2 {
        return (placement.toENU.topLeftCorner<3, 3>() * direction).head<2>();
    };
    const auto across = [](const tnl_vector_2& v) { return tnl_vector_2(-v.y(), v.x()); };

    tnl_matrix_3x3 K;
    tnl_matrix_3x4 Rt;
    Eigen::MatrixXd causes(rows, kCauses);
    Eigen::VectorXd errors(rows);
    for (Eigen::Index row = 0; row < rows; row += 2) {
        const Fix& fix = placement.inliers[row / 2];
        const tnl_vector_4 centre = tmv_homogenize(centreOf(geometry.cameras[fix.place]));
        camera_matrix_decompose_KRt(geometry.cameras[fix.place], K, Rt, /*normalise*/ true);
        const tnl_vector_3 ahead = Rt.row(2).head<3>();
        const double distance = -geometry.plane.dot(centre) / geometry.plane.head<3>().dot(ahead);
        const tnl_vector_2 right = toGround(Rt.row(0).head<3>()).normalized();
        const tnl_vector_2 place = (placement.toENU * centre).head<2>();
        causes.middleRows<2>(row) << toGround(distance * ahead), right, across(right), place,
            across(place), tnl_matrix_2x2::Identity();
        errors.segment<2>(row) = fix.enu.head<2>() - place;
    }
    const Eigen::LDLT<Eigen::MatrixXd> squares(causes.transpose() * causes);
    const Eigen::VectorXd shares = squares.solve(causes.transpose() * errors);
    const double variance =
        (errors - causes * shares).squaredNorm() / static_cast<double>(rows - kCauses);
    const double inverse = squares.solve(Eigen::VectorXd::Unit(kCauses, 0))[0];
    const double ratio = std::sqrt(1 - shares[0]);
    // Where all look straight down, what remains of the tilts is error, and the cameras are off by
    // just as much the other way.
    const double tilt =
        1 / std::sqrt(inverse * static_cast<double>(rows)) / measureHeight(geometry, placement);
    if (!(tilt > kLeastTilt) || !(std::abs(shares[0]) > kClear * std::sqrt(variance * inverse)) ||
        !(std::abs(ratio - 1) > kTolerance)) {
        return std::nullopt;
    }
    const auto fieldOfView = [&](double focalLength) {
        return std::atan(K(0, 2) / focalLength) * 360 / std::numbers::pi;
    };
    return FieldsOfView{fieldOfView(K(0, 0)), fieldOfView(ratio * K(0, 0))};
}

/// A camera without a fix is believed to be where it is.
PositionPrior makePrior(const ClusterGeometry& geometry, const Placement& placement) {
    const tnl_matrix_4x4 fromENU = placement.toENU.inverse();
    PositionPrior prior{{}, kPriorTolerance * fromENU(2, 2)};
    for (const tnl_matrix_3x4& camera : geometry.cameras) prior.centres.push_back(centreOf(camera));
    for (const Fix& fix : placement.inliers) {
        prior.centres[fix.place] = (fromENU * tmv_homogenize(fix.enu)).head<3>();
    }
    return prior;
}

/// Which cameras of a cluster have a fix that agrees.
std::vector<bool> findHeldCameras(const ClusterGeometry& geometry, const Placement& placement) {
    std::vector<bool> held(geometry.cameras.size());
    for (const Fix& fix : placement.inliers) held[fix.place] = true;
    return held;
}

/// Moves the cameras that could as well be at their positions there, and so makes inliers of them.
void moveLooseCameras(const LooseCameras& looseCameras, std::span<const Fix> fixes,
                      ClusterGeometry& geometry, Placement& placement) {
    constexpr double kTolerance = 0.005;  // leaves room for the errors of a position
    const std::vector<bool> held = findHeldCameras(geometry, placement);
    const tnl_matrix_4x4 fromENU = placement.toENU.inverse();
    for (const Fix& fix : fixes) {
        if (held[fix.place]) continue;
        const tnl_vector_3 centre = (fromENU * tmv_homogenize(fix.enu)).head<3>();
        const auto moved = looseCameras.moveCamera(geometry, fix.place, centre, held, kTolerance);
        if (!moved) continue;
        geometry.cameras[fix.place] = *moved;
        placement.inliers.push_back(fix);
    }
}

/// Names the images that neither a position nor their tie points hold.
void warnOfLooseCameras(const MosaicJob& job, const Cluster& cluster,
                        const LooseCameras& looseCameras, const ClusterGeometry& geometry,
                        const Placement& placement, std::vector<std::string>& warnings) {
    constexpr double kTolerance = 0.0025;
    constexpr double kStep = 0.1;  // of the height
    const std::vector<bool> held = findHeldCameras(geometry, placement);
    const double step = kStep * measureHeight(geometry, placement) / placement.toENU(2, 2);
    for (std::size_t place = 0; place < held.size(); ++place) {
        if (held[place]) continue;
        const tnl_vector_3 centre = centreOf(geometry.cameras[place]);
        const auto isFree = [&](const tnl_vector_3& direction) {
            return looseCameras
                .moveCamera(geometry, place, centre + step * direction, held, kTolerance)
                .has_value();
        };
        const tnl_vector_3 x = tnl_vector_3::UnitX(), y = tnl_vector_3::UnitY();
        if (isFree(x) || isFree(-x) || isFree(y) || isFree(-y)) {
            warnings.push_back(
                formatText("The image %s may be far off, as a small patch holds it and no "
                           "GPS position does",
                           job.results.images.paths[cluster.images[place]].c_str()));
        }
    }
}

GeometryFindings georegister(const MosaicJob& job, const StageLog& log, const Cluster& cluster) {
    GeometryFindings findings{cluster.geometry, {}};
    auto& [geometry, warnings] = findings;
    std::vector<gis::GeoCoordinate> positions;
    std::vector<Fix> fixes;
    for (std::size_t place = 0; place < cluster.images.size(); ++place) {
        const ImageMetadata& record = job.results.images.records[cluster.images[place]];
        if (const auto position = getPosition(record); position && !record.repeatsPosition) {
            positions.push_back(*position);
            fixes.push_back({place, tnl_vector_3::Zero()});
        }
    }
    tnl_require(!fixes.empty());
    const LocalFrame frame = LocalFrame::centredOn(positions, job.getGeodesy());
    for (std::size_t i = 0; i < fixes.size(); ++i) fixes[i].enu = frame.toENU(positions[i]);

    if (const double leap = removeLeaps(geometry, fixes); leap > 0) {
        warnings.push_back(formatText(
            "The GPS altitudes of the %zu images with %s leap by up to %.0f m, which "
            "the images contradict. The mosaic may lie off",
            cluster.images.size(), job.results.images.paths[cluster.images.front()].c_str(), leap));
    }
    const LooseCameras looseCameras(job, cluster);
    Placement placement = placeUpright(geometry, fixes);
    if (job.settings.adjustWithGPSPrior) {
        log.info("Performing bundle adjustment with GPS prior");
        // A long cluster may have drifted from its fixes. Each round straightens it, and wins more.
        for (std::size_t used = 0; placement.inliers.size() > used;) {
            moveLooseCameras(looseCameras, fixes, geometry, placement);
            used = placement.inliers.size();
            const PositionPrior prior = makePrior(geometry, placement);
            adjustCameras(job, log, cluster, geometry, &prior);
            placement = placeUpright(geometry, fixes);
        }
    }
    // Any two fixes agree on some place, so only further ones speak for it.
    tnl_require(2 * placement.inliers.size() >= fixes.size() + 2);
    if (placement.inliers.size() < fixes.size()) {
        warnings.push_back(
            formatText("Leaving out %zu of %zu GPS positions, which are over %.0f m off",
                       fixes.size() - placement.inliers.size(), fixes.size(), placement.reach));
    }
    warnOfLooseCameras(job, cluster, looseCameras, geometry, placement, warnings);
    const double error = estimateError(geometry, placement);
    if (error > kVisibleError * measureHeight(geometry, placement)) {
        warnings.push_back(formatText(
            "The mosaic of %zu images with %s may lie %.1f m off, as its GPS positions disagree. "
            "They err, or the field of view is wrong. This leaves out the "
            "altitudes, which can move it more",
            cluster.images.size(), job.results.images.paths[cluster.images.front()].c_str(),
            error));
    }
    if (const auto fields = compareFieldOfView(geometry, placement)) {
        warnings.push_back(formatText(
            "The GPS positions of the %zu images with %s tell a field of view of about "
            "%.0f degrees, not %.0f. The mosaic may lie off",
            cluster.images.size(), job.results.images.paths[cluster.images.front()].c_str(),
            fields->told, fields->used));
    }
    const tnl_matrix_4x4 fromENU = placement.toENU.inverse();
    for (tnl_matrix_3x4& P : geometry.cameras) P *= fromENU;
    geometry.plane = fromENU.transpose() * geometry.plane;
    geometry.plane /= geometry.plane.head<3>().norm();
    geometry.toECEF = frame.getTransformToECEF();
    return findings;
}

void georegisterCluster(const MosaicJob& job, const StageLog& log, Cluster& cluster) {
    const auto key = makeClusterKey(
        job, cluster, "GeoRegisteredGeometry",
        describeCameraSettings(job.settings, cluster.geometry.radialCoefficients.front()) +
            (job.settings.adjustWithGPSPrior ? ",1" : ",0"));
    if (!loadClusterGeometry(job, log, key, cluster)) {
        if (!cluster.orthorectified) {
            return log.warning("Georegistration failed! No 3-d geometry for this cluster.");
        }
        GeometryFindings findings = georegister(job, log, cluster);
        if (job.context.isAborted()) return;
        setClusterGeometry(job, log, key, cluster, std::move(findings));
    }
    cluster.geometryKey = key.text;
    cluster.orthorectified = cluster.georegistered = true;
}

}  // namespace

Result georegisterMosaics(MosaicJob& job) {
    const StageLog log{job.context, "georegisterMosaicsThread"};
    log.info("Georegistering mosaics");
    const std::vector<ImageMetadata>& records = job.results.images.records;
    if (records.empty()) return Facade::NO_IMAGES;
    if (std::ranges::none_of(records, &ImageMetadata::hasPosition)) {
        log.warning("Cannot georegister : no GPS meta-data");
        return Facade::NO_GPS_METADATA;
    }
    forEachCluster(job, log, [&](Cluster& cluster) {
        try {
            georegisterCluster(job, log, cluster);
        } catch (const tnl_exception&) {
            log.warning("Georegistration failed! The GPS positions do not place this cluster.");
        }
    });
    return Facade::SUCCESS;
}

}  // namespace quarnel::vision::sim
