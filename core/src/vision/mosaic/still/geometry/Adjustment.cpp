/*
 * Refines a cluster's homographies or calibrated cameras by robust bundle adjustment, in units of
 * image widths about the image centre. Matched points become tracks, each track gets a starting
 * point on a plane, and groups of parameters are strung into arrays that form a scene, which
 * RobustAdjustment minimises while it reweights the tracks. Homographies are adjusted without lens
 * distortion first and then, if wanted, with it; calibrated cameras stand over flat ground first
 * and then, from three images on, over ground with relief. Successive stages share the track set
 * and the camera and lens groups, so each goes on from where the last one ended. Cameras, points
 * and tracks correspond by index alone, and the entries of LensRestraint come last in each list.
 */
#include "core/src/vision/mosaic/still/geometry/Adjustment.h"

#include <Eigen/LU>
#include <algorithm>
#include <memory>
#include <optional>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "core/src/vision/mosaic/still/geometry/Lenses.h"
#include "core/src/vision/mosaic/still/geometry/Relief.h"
#include "libs/bundle/factorisation/tbl_camera_factors.h"
#include "libs/bundle/rig/tbl_rig_groups.h"
#include "libs/bundle/tbl_bundler.h"
#include "libs/bundle/views/tbl_camera_groups.h"
#include "libs/bundle/views/tbl_point_groups.h"
#include "libs/bundle/views/tbl_prior_approximate_ts.h"
#include "libs/bundle/views/tbl_reprojection_euclidean.h"
#include "libs/bundle/views/tbl_reprojection_projective.h"
#include "libs/multiview/tmv_projective.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel::vision::sim {
namespace {

/// In pixels: the largest error at which a track's weight has halved, and the least, as no match is
/// more exact.
constexpr double kRobustScale = 5;
constexpr double kLeastRobustScale = 0.1;
/// Between them it is this many times the median error, so that wrong matches count for little.
constexpr double kRobustErrors = 3;
// New weights come after this many steps at the latest, and sooner when the cost has settled under
// the present ones.
constexpr int kReweightingPeriod = 5;
/// A step that lowers the cost by less than this share no longer moves a picture visibly. A focal
/// length that slight tilts tell goes a long way by small steps.
constexpr double kSettledDecrease = 1e-5;

/// A small cluster needs many tie points from each pair to be precise; a large one gets as many
/// from its number of pairs.
constexpr std::size_t kTiePointBudget = 10000;
// The floor takes over beyond 250 pairs, where 10000 / 250 = 40; from there the total grows past
// the budget.
constexpr std::size_t kFewestTiePointsOfAPair = 40;

/// The radial coefficient that costs as much as one error of the robust scale.
constexpr double kRadialTolerance = 0.05;

// These are caps: run() ends sooner once the cost has settled. Of the two metric caps,
// kPriorIterations applies when adjustCameras is given positions and kMetricIterations when it is
// not.
constexpr int kProjectiveIterations = 25;
constexpr int kRadialIterations = 100;
constexpr int kMetricIterations = 200;
constexpr int kPriorIterations = 100;
constexpr int kReliefIterations = 30;

/// Iteratively reweighted least squares, with Cauchy's weights on the worst error of each track.
class RobustAdjustment {
public:
    RobustAdjustment(const MosaicJob& job, tbl_scene& scene, tbl_track_set& tracks,
                     tbl_reprojection& term)
        : _context(job.context), _tracks(tracks), _term(term), _bundler(&scene, &tracks, &term) {
        const double width = job.getFrame().width;
        // Residuals are in image widths, so the pixel scales are divided by the width. At a width
        // of 1000, 5 pixels are 0.005 and the variance is 0.000025.
        _variance = std::pow(kRobustScale / width, 2);
        _leastVariance = std::pow(kLeastRobustScale / width, 2);
        _bundler.set_scale(width);
    }

    /// An offset of `tolerance` will cost as much as an error of the robust scale.
    void addPrior(tbl_prior& prior, double tolerance) {
        // At a width of 1000 and a tolerance of 0.1 the weight is 0.000025 / 0.01 = 0.0025. An
        // offset of 0.1 then costs 0.01 * 0.0025 = 0.000025, the square of 5 pixels in widths.
        _bundler.add_prior(&prior, _variance / (tolerance * tolerance));
    }

    // Call this before reweight(), which hands the relief its error scale. The bundler gets the
    // address of a term stored in this object, so the object has to stay in place and a second
    // call would replace a term that is in use.
    void addRelief(Relief& relief) {
        _relief = &relief;
        _bundler.add_prior(&_reliefTerm.emplace(&relief), 1);
    }

    // Sets each track's weight to v / (e² + v), where e is its worst inlier error and v comes from
    // the median over all tracks. With a median of 0.5 pixels, v is 1.5² = 2.25: an error of 1.5
    // pixels gets the weight 0.5, one of 15 pixels about 0.01.
    void reweight() {
        double cost = 0;
        _term.robust_cost(cost);
        std::vector<double> errors(_tracks.n_tracks());
        for (int track = 0; track < _tracks.n_tracks(); ++track) {
            tnl_vector_2 residual;
            _term.track_worst_inlier_residual(residual, track);
            errors[track] = residual.squaredNorm();
        }
        const double variance = findRobustVariance(errors);
        for (int track = 0; track < _tracks.n_tracks(); ++track) {
            _tracks.set_track_weight(track, variance / (errors[track] + variance));
        }
        _term.update_weights();
        // The relief is given the plain median error, without the factor of three, and never less
        // than the least robust scale, so that perfect matches do not yield a scale of zero.
        if (_relief) _relief->update(std::sqrt(std::max(tnl_median(errors), _leastVariance)));
    }

    /// Ends when even new weights change nothing.
    void run(int iterationCap) {
        _bundler.minimiser().max_iterations = iterationCap + 1;
        // Starts as false even if the caller has just reweighted, so a first step that settles
        // leads to new weights and a second step before the loop may end.
        bool isReweighted = false;
        for (int n = 1; n <= iterationCap + 1 && !_context.isAborted(); ++n) {
            const bool isSettled = step();
            if (isSettled && isReweighted) break;
            // Only a step taken directly after a reweighting can end the loop. One that settles
            // under older weights merely brings the next reweighting forward.
            isReweighted = isSettled || n % kReweightingPeriod == 0;
            if (isReweighted) reweight();
        }
    }

private:
    /// The square of the error at which a track's weight has halved.
    double findRobustVariance(const std::vector<double>& squaredErrors) const {
        // The errors are squared already, hence the squared factor: nine times the median square
        // is the square of three times the median error.
        return std::clamp(kRobustErrors * kRobustErrors * tnl_median(squaredErrors), _leastVariance,
                          _variance);
    }

    // True once the minimiser reports its end or a step gains too little. From a cost of 2.00001
    // to 2 the gain is 0.00001, less than 0.00001 * 2, so that step counts as settled.
    bool step() {
        if (_bundler.iterate()) return true;
        const tnl_trust_region_newton& last = _bundler.minimiser();
        return last.f_start - last.f < kSettledDecrease * last.f;
    }

    const StageContext& _context;
    tbl_track_set& _tracks;
    tbl_reprojection& _term;
    tbl_bundler _bundler;
    // Upper and lower bound of the robust variance, in squared image widths.
    double _variance;
    double _leastVariance;
    Relief* _relief = nullptr;
    // Kept here because the bundler holds only a pointer to it; empty unless there is a relief.
    std::optional<tbl_prior> _reliefTerm;
};

/// Equal elements that never move.
template <class T>
class Constants : public tbl_parameter_group<T> {
public:
    Constants(const T& value, int count) : _value(value), _count(count) {}
    const T& value() const { return _value; }
    int size() const override { return _count; }
    void get_values(std::span<T> out) const override { std::ranges::fill(out, _value); }

private:
    T _value;
    int _count;
};

/// Keeps the remaining distortion small unless the tie points speak for it. In narrow strips, as a
/// mask leaves them, they hardly tell it from a homography.
///
/// For each lens it is a point that a further, fixed camera at the origin sees where no lens would
/// shift it.
class LensRestraint {
public:
    // A coefficient k shifts a point at radius x by k * x³, so x is the cube root of the wanted
    // shift over k. At a width of 1000, x³ = 0.005 / 0.05 / 10 = 0.01 and x is about 0.215. A
    // coefficient of 0.05 then shifts each sighting by 0.0005, half a pixel, and 100 sightings add
    // up to 100 * 0.25 = 25 square pixels, the cost of one error of 5 pixels.
    LensRestraint(const MosaicJob& job, tbl_track_set& tracks, const RemainingLenses& lenses)
        : _points({std::cbrt(kRobustScale / job.getFrame().width / kRadialTolerance /
                             std::sqrt(kSightings)),
                   0, 1, 0},
                  lenses.getLensCount()),
          _cameras(tbl_P::Identity(), lenses.getLensCount()),
          _intrinsics(tnl_matrix_3x3::Identity(), lenses.getLensCount()),
          _rotations({0, 0, 0, 1}, lenses.getLensCount()),
          _centres(tbl_t::Zero(), lenses.getLensCount()) {
        // Many sightings with small errors, so that no robust weight discounts them.
        const tnl_vector_2 position(_points.value().x(), 0);
        // The last cameras, one for each lens, belong to the restraint: with five images and one
        // lens, size() is 6 and the track is seen by camera 5. addCameras() therefore has to
        // append to arrays that already hold the cluster's cameras.
        for (int camera = lenses.size() - lenses.getLensCount(); camera < lenses.size(); ++camera) {
            tracks.add_track(tbl_track_set::position_list(kSightings, position),
                             std::vector<int>(kSightings, camera));
        }
    }

    // The restraint's tracks follow the tie points' tracks, so its points have to follow the tie
    // points in every array used with those tracks. The arrays keep pointers, so the restraint
    // must outlive them.
    void addPoints(tbl_parameter_array<tbl_X>& points) { points.add_group(&_points); }
    void addCameras(tbl_parameter_array<tbl_P>& cameras) { cameras.add_group(&_cameras); }
    void addCameras(tbl_parameter_array<tbl_K>& intrinsics, tbl_parameter_array<tbl_R>& rotations,
                    tbl_parameter_array<tbl_t>& centres) {
        intrinsics.add_group(&_intrinsics);
        rotations.add_group(&_rotations);
        centres.add_group(&_centres);
    }

private:
    // The point's position allows for this number through its square root, so changing it alters
    // the error of a single sighting but not the total cost.
    static constexpr int kSightings = 100;

    Constants<tbl_X> _points;
    Constants<tbl_P> _cameras;
    tbl_group_K_fixed _intrinsics;
    Constants<tbl_R> _rotations;
    Constants<tbl_t> _centres;
};

// Gives each pair an equal share of the budget: 20 pairs get up to 500 points each, 1000 pairs get
// 40. The cluster must have at least one pair, since the budget is divided by their number.
tbl_track_set makeTracks(const MosaicJob& job, const Cluster& cluster) {
    std::vector<MatchedPair> pairs = getCorrectedPairs(job, cluster);
    const std::size_t share = std::max(kTiePointBudget / pairs.size(), kFewestTiePointsOfAPair);
    for (MatchedPair& pair : pairs) {
        pair.firstPoints.resize(std::min(pair.firstPoints.size(), share));
        // Cut to the length of the first list, since points match by index.
        pair.secondPoints.resize(pair.firstPoints.size());
    }
    return buildClusterTracks(pairs, makeNormalisingTransform(job.getFrame()));
}

void logRadialCoefficients(const StageLog& log, const RemainingLenses& lenses) {
    for (int lens = 0; lens < lenses.getLensCount(); ++lens) {
        log.info(formatText("Radial coeff = %f", lenses.getTotalCoefficient(lens)));
    }
}

// All `count` cameras start from the same K, whether or not the adjustment may change it.
std::unique_ptr<tbl_parameter_group<tbl_K>> makeIntrinsics(const tnl_matrix_3x3& K, int count,
                                                           bool isFree) {
    if (isFree) return std::make_unique<tbl_group_K_const_f>(K, count);
    return std::make_unique<tbl_group_K_fixed>(K, count);
}

// The plane may move only if `isFree`. adjustCameras allows it when positions are given, because
// without them tilting the plane is no different from turning all the cameras together.
std::unique_ptr<tbl_group_X_known_plane> makeGround(const std::vector<tbl_X>& points,
                                                    const tnl_vector_4& plane, bool isFree) {
    if (isFree) return std::make_unique<tbl_group_X_known_plane_normal>(points, plane);
    return std::make_unique<tbl_group_X_known_plane>(points, plane);
}

// The factors of each camera matrix, K * R * [I | -C] up to scale, at the same index in all three
// lists.
struct CameraFactors {
    explicit CameraFactors(std::span<const tnl_matrix_3x4> cameras) {
        decompose_cameras(cameras, intrinsics, rotations, centres);
    }

    std::vector<tnl_matrix_3x3> intrinsics;
    std::vector<tbl_R> rotations;
    std::vector<tnl_vector_3> centres;
};

/// The calibrated cameras of a cluster and their lenses, followed by the restraint's cameras.
class CameraParameters {
public:
    // Only the first camera's intrinsics are used, for all images. The restraint adds its tracks
    // to `tracks` here, so the caller has to triangulate the tie points beforehand.
    CameraParameters(const MosaicJob& job, const Cluster& cluster, const CameraFactors& factors,
                     const std::vector<double>& radialCoefficients, tbl_track_set& tracks)
        : _lensGroup(job, cluster, radialCoefficients),
          _restraint(job, tracks, _lensGroup),
          _intrinsicGroup(makeIntrinsics(factors.intrinsics.front(),
                                         static_cast<int>(cluster.images.size()),
                                         job.settings.optimizeFocalLength)),
          _rotationGroup(factors.rotations),
          _centreGroup(factors.centres),
          _intrinsics(_intrinsicGroup.get()),
          _rotations(&_rotationGroup),
          _centres(&_centreGroup),
          _lenses(&_lensGroup) {
        _restraint.addCameras(_intrinsics, _rotations, _centres);
    }

    /// With points that have no restraint yet.
    tbl_scene_euclidean makeScene(tbl_parameter_array<tbl_X>& points) {
        // The scene points into this object and into `points`, and both must outlive it. A later
        // scene starts from the cameras and lenses that the earlier adjustment left.
        _restraint.addPoints(points);
        return {&_intrinsics, &_rotations, &_centres, &points, &_lenses};
    }

    tnl_matrix_3x4 getCamera(int index) const {
        return tbl_camera_matrix(_intrinsics.get(index), _rotations.get(index),
                                 _centres.get(index));
    }
    const tnl_vector_3& getCentre(int index) const { return _centres.get(index); }
    // In image widths; the first camera stands for all, as they share one K.
    double getFocalLength() const { return _intrinsics.get(0).fx; }
    const RemainingLenses& getLenses() const { return _lensGroup; }

private:
    // The order of declaration matters: the restraint reads the lens group while it is built, and
    // the arrays below take the addresses of the groups above them.
    RemainingLenses _lensGroup;
    LensRestraint _restraint;
    std::unique_ptr<tbl_parameter_group<tbl_K>> _intrinsicGroup;
    tbl_group_R _rotationGroup;
    tbl_group_t _centreGroup;
    tbl_parameter_array<tbl_K> _intrinsics;
    tbl_parameter_array<tbl_R> _rotations;
    tbl_parameter_array<tbl_t> _centres;
    tbl_parameter_array<tbl_lens_model*> _lenses;
};

/// Either prior may be null.
void adjustScene(const MosaicJob& job, tbl_scene_euclidean& scene, tbl_track_set& tracks,
                 const PositionPrior* positions, Relief* relief, int iterationCap) {
    tbl_reprojection_euclidean term(&scene, &tracks);
    RobustAdjustment adjustment(job, scene, tracks, term);
    std::vector<tbl_t> centres = positions ? positions->centres : std::vector<tbl_t>();
    // The prior needs a centre for every camera of the scene. Those of the restraint are fixed at
    // zero, so a zero here adds no cost.
    centres.resize(scene.n_cameras(), tbl_t::Zero());  // with the restraint's cameras
    tbl_prior_approximate_ts pull(&scene, centres);
    tbl_prior pullTerm(&pull);
    if (positions) adjustment.addPrior(pullTerm, positions->tolerance);
    if (relief) adjustment.addRelief(*relief);
    // The first step should already discount wrong matches, and the relief needs its error scale
    // before it. Both priors have to be in place by now.
    adjustment.reweight();
    adjustment.run(iterationCap);
}

/// Goes on from cameras above level ground, whose points may now leave `plane`, and finds its new
/// height. Returns the standard deviation of the ground's height as a share of the cameras'.
double adjustWithRelief(const MosaicJob& job, CameraParameters& cameras, int cameraCount,
                        const std::vector<tbl_X>& ground, tbl_track_set& tracks,
                        const PositionPrior* prior, tnl_vector_4& plane) {
    tbl_group_X pointGroup(ground);
    tbl_parameter_array<tbl_X> points(&pointGroup);
    tbl_scene_euclidean scene = cameras.makeScene(points);

    // With a unit normal, the product with a homogeneous centre is a distance: (0, 0, 2, -4)
    // becomes (0, 0, 1, -2), and a camera at (0, 0, 5) is 3 above it.
    plane /= plane.head<3>().norm();
    PositionPrior presentPlaces;
    double height = 0;
    for (int i = 0; i < cameraCount; ++i) {
        presentPlaces.centres.push_back(cameras.getCentre(i));
        height += std::abs(plane.dot(tmv_homogenize(cameras.getCentre(i)))) / cameraCount;
    }
    // Tie points leave the scale open, and whether all is bent.
    presentPlaces.tolerance = 0.1 * height;
    // Only the tie points and the cluster's own cameras are counted, which leaves out the
    // restraint's entries at the end of the scene.
    Relief relief(&scene, pointGroup.size(), cameraCount, plane, height);
    adjustScene(job, scene, tracks, prior ? prior : &presentPlaces, &relief, kReliefIterations);
    plane = relief.fitPlane();
    // Measured against the cameras' mean height before this adjustment: a spread of 2 at a height
    // of 40 gives 0.05.
    return relief.getSpread() / height;
}

}  // namespace

// Both axes are divided by the width, which keeps pixels square. In a frame of 4000 by 3000, the
// corner (0, 0) goes to (-0.5, -0.375) and the middle (2000, 1500) to (0, 0).
tnl_matrix_3x3 makeNormalisingTransform(const ImageSize& frame) {
    const double scale = 1.0 / frame.width;
    return tnl_matrix_3x3{{scale, 0, -0.5}, {0, scale, -0.5 * frame.height * scale}, {0, 0, 1}};
}

std::vector<tnl_matrix_3x4> toCameras(std::span<const tnl_matrix_3x3> homographies) {
    std::vector<tnl_matrix_3x4> cameras;
    for (const tnl_matrix_3x3& H : homographies) cameras.push_back(H * tnl_matrix_3x4::Identity());
    return cameras;
}

// Intersects each track's sightings with the plane and returns the points in track order.
// `cameras` must cover every camera index in `tracks`, so this has to run before a LensRestraint
// adds tracks seen by cameras beyond the cluster's.
std::vector<tnl_vector_4> initializePoints(const tbl_track_set& tracks,
                                           std::span<const tnl_matrix_3x4> cameras,
                                           const tnl_vector_4& plane) {
    std::vector<tnl_vector_4> points;
    for (int track = 0; track < tracks.n_tracks(); ++track) {
        std::vector<tnl_vector_3> positions;
        std::vector<tnl_matrix_3x4> views;
        for (const tbl_observation& seen :
             tracks.observations().subspan(tracks.track_start(track), tracks.track_length(track))) {
            positions.push_back(tmv_homogenize(seen.position));
            views.push_back(cameras[seen.camera]);
        }
        points.push_back(tmv_triangulate_on_plane(positions, views, plane));
    }
    return points;
}

std::vector<double> adjustHomographies(const MosaicJob& job, const StageLog& log,
                                       const Cluster& cluster,
                                       std::vector<tnl_matrix_3x3>& homographies) {
    const int count = static_cast<int>(homographies.size());
    tbl_track_set tracks = makeTracks(job, cluster);
    std::vector<tnl_vector_3> directions;
    // Cameras [H | 0] all have their centre at the origin, so only the direction to a point
    // matters. The points lie on the plane at infinity, (0, 0, 0, 1), and their first three
    // coordinates are that direction.
    for (const tbl_X& X : initializePoints(tracks, toCameras(homographies), {0, 0, 0, 1})) {
        directions.push_back(X.head<3>());
    }
    tbl_group_H cameraGroup(homographies);
    tbl_group_X_at_infty pointGroup(directions);
    tbl_parameter_array<tbl_P> cameras(&cameraGroup);
    tbl_parameter_array<tbl_X> points(&pointGroup);
    RemainingLenses lenses(job, cluster,
                           std::vector<double>(count, job.settings.fixedRadialCoefficient));
    tbl_parameter_array<tbl_lens_model*> lensArray(&lenses);
    LensRestraint restraint(job, tracks, lenses);
    restraint.addPoints(points);
    restraint.addCameras(cameras);

    // The weights live in `tracks`, so the second stage begins with those the first one ended
    // with. Without lenses the restraint's points project exactly onto their sightings and cost
    // nothing.
    const auto adjust = [&](tbl_scene_projective scene, int iterationCap) {
        tbl_reprojection_projective term(&scene, &tracks);
        RobustAdjustment(job, scene, tracks, term).run(iterationCap);
    };
    adjust({&cameras, &points}, kProjectiveIterations);
    if (job.settings.optimizeRadialCoefficient && !job.context.isAborted()) {
        log.info("Estimating radial lens distortion");
        adjust({&cameras, &points, &lensArray}, kRadialIterations);
        logRadialCoefficients(log, lenses);
    }

    // Reads back only the first `count` cameras, as the rest belong to the restraint. After an
    // abort these are the homographies as far as they got.
    for (int i = 0; i < count; ++i) homographies[i] = cameras.get(i).leftCols<3>();
    return lenses.getTotalCoefficients();
}

double adjustCameras(const MosaicJob& job, const StageLog& log, const Cluster& cluster,
                     ClusterGeometry& geometry, const PositionPrior* prior) {
    const tnl_matrix_3x3 N = makeNormalisingTransform(job.getFrame());
    const int count = static_cast<int>(geometry.cameras.size());
    std::vector<tnl_matrix_3x4> normalised;
    // The adjustment expects cameras that map to normalised coordinates; the loop at the end turns
    // them back into pixels with the inverse of N.
    for (const tnl_matrix_3x4& P : geometry.cameras) normalised.push_back(N * P);

    tbl_track_set tracks = makeTracks(job, cluster);
    const auto ground = makeGround(initializePoints(tracks, normalised, geometry.plane),
                                   geometry.plane, prior != nullptr);
    CameraParameters cameras(job, cluster, CameraFactors(normalised), geometry.radialCoefficients,
                             tracks);
    tbl_parameter_array<tbl_X> points(ground.get());
    tbl_scene_euclidean scene = cameras.makeScene(points);
    adjustScene(job, scene, tracks, prior, nullptr, prior ? kPriorIterations : kMetricIterations);
    geometry.plane = ground->plane();

    // Stays zero, as for flat ground, when the second stage is skipped.
    double relief = 0;
    // Two views take a tilt for relief.
    if (count > 2 && !job.context.isAborted()) {
        // Sized beforehand because get_values() fills a span and cannot grow it.
        std::vector<tbl_X> levelGround(ground->size());
        ground->get_values(levelGround);
        relief = adjustWithRelief(job, cameras, count, levelGround, tracks, prior, geometry.plane);
    }

    for (int i = 0; i < count; ++i) {
        geometry.cameras[i] = N.inverse() * cameras.getCamera(i);
        // Throws if the adjustment has diverged to infinite or undefined values. The plane and the
        // earlier cameras have been overwritten by then, so `geometry` is of no use after an
        // exception.
        tnl_require(geometry.cameras[i].allFinite());
    }
    geometry.radialCoefficients = cameras.getLenses().getTotalCoefficients();
    // From image widths to pixels: 0.8 at a width of 4000 is 3200 pixels. With an EXIF value of
    // 3000 the log adds a factor of about 1.067.
    const double focalLength = cameras.getFocalLength() * job.getFrame().width;
    logRadialCoefficients(log, cameras.getLenses());
    std::string line = formatText("Focal length = %f pixels", focalLength);
    if (const auto exif = job.results.images.findFocalLengths(cluster.images)) {
        line += formatText(" (%f * EXIF)", focalLength / exif->x());
    }
    log.info(line);
    return relief;
}

}  // namespace quarnel::vision::sim
