/*
 * Runs a stage's work over the clusters, and spares it where the cache has the result. A stage
 * makes a key from what its geometry depends on, tries to load under that key, and on a miss
 * computes its findings and stores them. The key contains the cluster's geometryKey, so a change
 * in an earlier stage also changes the keys made after it. Neither loading nor storing updates
 * geometryKey, so the stage has to do that itself.
 */
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"
#include "core/src/vision/mosaic/still/job/LocalFrame.h"
#include "libs/multiview/tmv_radial_div_uu.h"
#include "quarnel/gis/Geodesy.h"

namespace quarnel::vision::sim {
namespace {

// Without a position or a geodesy, the altitude stands in for the ellipsoid height. Otherwise the
// geodesy supplies it, so one that yields another height changes the key though the record is the
// same.
std::string describeImage(const MosaicJob& job, int image) {
    const ImageMetadata& record = job.results.images.records[image];
    double ellipsoidHeight = record.altitude;
    if (const auto place = getPosition(record); place && job.getGeodesy()) {
        ellipsoidHeight = job.getGeodesy()->getEllipsoidHeight(*place, gis::Geodesy::GEOID);
    }
    return formatText("%s@%.8f/%.8f/%d/%.2f/%.2f/%g/%g/%d,",
                      job.results.keys[image].featureSet.text.c_str(), record.latitude,
                      record.longitude, record.repeatsPosition, record.altitude, ellipsoidHeight,
                      record.focalLengthX, record.focalLengthY, job.results.images.lenses[image]);
}

// A view of the points' own memory, valid only while they live unchanged. It may contain zero
// bytes, so it must be appended with its length and not go through a "%s".
std::string_view bytesOf(const std::vector<tnl_vector_2>& points) {
    return {reinterpret_cast<const char*>(points.data()), points.size() * sizeof(tnl_vector_2)};
}

}  // namespace

void forEachCluster(MosaicJob& job, const StageLog& log,
                    const std::function<void(Cluster&)>& body) {
    std::vector<Cluster>& clusters = job.results.clusters;
    job.context.setProgress(0);
    // An abort is noticed only between clusters, so a long body has to check for itself. The body
    // gets the stored cluster by reference, and must not add or remove any.
    for (std::size_t j = 0; j < clusters.size() && !job.context.isAborted(); ++j) {
        log.info(formatText("Cluster %zu (%zu images)", j, clusters[j].images.size()));
        body(clusters[j]);
        job.context.setProgress(static_cast<double>(j + 1) / static_cast<double>(clusters.size()));
    }
}

MosaicCache::Hash makeClusterKey(const MosaicJob& job, const Cluster& cluster, const char* name,
                                 const std::string& settings) {
    // Other images may tell the focal length, and the first one what a fixed field of view means.
    const auto focalLengths = job.results.images.findFocalLengths(cluster.images);
    const double focalLength = focalLengths ? focalLengths->x() : ImageMetadata::kUnknown;
    std::string text =
        formatText("%s(%s,%g,", name, settings.c_str(), focalLength) + describeImage(job, 0);
    for (const int image : cluster.images) text += describeImage(job, image);
    text += formatText(") Radial(%g,%d) From(%s) Pairs(", job.settings.fixedRadialCoefficient,
                       job.settings.optimizeRadialCoefficient, cluster.geometryKey.c_str());
    for (const MatchedPair& pair : getClusterPairs(cluster, job.results.acceptedPairs)) {
        text += formatText("%d-%d,", pair.first, pair.second);
        // The exact bytes tell even the slightest move of a tie point, which printed decimals
        // could round away.
        text.append(bytesOf(pair.firstPoints)).append(bytesOf(pair.secondPoints));
    }
    return MosaicCache::hashKey(job.versioned(text + ")"));
}

std::vector<MatchedPair> getCorrectedPairs(const MosaicJob& job, const Cluster& cluster) {
    std::vector<MatchedPair> pairs = getClusterPairs(cluster, job.results.acceptedPairs);
    const double width = job.getFrame().width, height = job.getFrame().height;
    tmv_radial_div_uu lens;
    lens.set(width / 2, height / 2, job.settings.fixedRadialCoefficient, width, height, width,
             height);
    // These are copies, so the job's accepted pairs keep their uncorrected points.
    for (MatchedPair& pair : pairs) {
        for (tnl_vector_2& point : pair.firstPoints) lens.undistort_point(point, point);
        for (tnl_vector_2& point : pair.secondPoints) lens.undistort_point(point, point);
    }
    return pairs;
}

std::string describeCameraSettings(const MosaicSettings& settings, double radialCoefficient) {
    return formatText("%g,%d,%d,%d,%g", radialCoefficient, settings.optimizeRadialCoefficient,
                      settings.optimizeFocalLength, settings.fixedFieldOfView > 0,
                      settings.fixedFieldOfView);
}

bool loadClusterGeometry(const MosaicJob& job, const StageLog& log, const MosaicCache::Hash& key,
                         Cluster& cluster) {
    // Read aside first, so that a miss leaves the cluster and the log untouched. Another number of
    // cameras counts as a miss, since a camera is found by its image's place.
    GeometryFindings found;
    if (!job.cache.loadGeometry(key, found.geometry) ||
        !job.cache.loadWarnings(key, found.warnings) ||
        found.geometry.cameras.size() != cluster.images.size()) {
        return false;
    }
    cluster.geometry = std::move(found.geometry);
    for (const std::string& warning : found.warnings) log.warning(warning);
    return true;
}

void setClusterGeometry(const MosaicJob& job, const StageLog& log, const MosaicCache::Hash& key,
                        Cluster& cluster, GeometryFindings findings) {
    for (const std::string& warning : findings.warnings) log.warning(warning);
    job.cache.saveWarnings(key, findings.warnings);
    job.cache.saveGeometry(key, findings.geometry);
    // Moving takes the geometry out of the findings, so it has to come after the saving.
    cluster.geometry = std::move(findings.geometry);
}

}  // namespace quarnel::vision::sim
