#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/geometry/ClusterGraph.h"

namespace quarnel::vision::sim {

void forEachCluster(MosaicJob& job, const StageLog& log,
                    const std::function<void(Cluster&)>& body) {
    std::vector<Cluster>& clusters = job.results.clusters;
    job.context.setProgress(0);
    for (std::size_t j = 0; j < clusters.size() && !job.context.isAborted(); ++j) {
        log.info(formatText("Cluster %zu (%zu images)", j, clusters[j].images.size()));
        body(clusters[j]);
        job.context.setProgress(static_cast<double>(j + 1) / static_cast<double>(clusters.size()));
    }
}

MosaicCache::Hash makeClusterKey(const MosaicJob& job, const Cluster& cluster, const char* name,
                                 const std::string& settings) {
    std::string text = formatText("%s(%s,", name, settings.c_str());
    for (const int image : cluster.images) {
        const ImageMetadata& record = job.results.images.records[image];
        text += formatText("%s@%.8f/%.8f/%.2f/%g,", job.results.keys[image].featureSet.text.c_str(),
                           record.latitude, record.longitude, record.altitude, record.focalLengthX);
    }
    text += formatText(") Radial(%g,%d) Pairs(", job.settings.fixedRadialCoefficient,
                       job.settings.optimizeRadialCoefficient);
    for (const MatchedPair& pair : getClusterPairs(cluster, job.results.acceptedPairs)) {
        text += formatText("%d-%d,", pair.first, pair.second);
    }
    return MosaicCache::hashKey(job.versioned(text + ")"));
}

std::string describeCameraSettings(const MosaicSettings& settings, double radialCoefficient) {
    return formatText("%g,%d,%d,%d,%g", radialCoefficient, settings.optimizeRadialCoefficient,
                      settings.optimizeFocalLength, settings.fixedFieldOfView > 0,
                      settings.fixedFieldOfView);
}

bool loadClusterGeometry(const MosaicCache& cache, const MosaicCache::Hash& key, Cluster& cluster) {
    ClusterGeometry geometry;
    if (!cache.loadGeometry(key, geometry) || geometry.cameras.size() != cluster.images.size())
        return false;
    cluster.geometry = std::move(geometry);
    return true;
}

}  // namespace quarnel::vision::sim
