#include "core/src/vision/mosaic/still/geometry/OrthorectifyStage.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/src/vision/mosaic/still/geometry/Adjustment.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "core/src/vision/mosaic/still/geometry/OrthoCameras.h"
#include "libs/numerics/tnl_exception.h"

namespace quarnel::vision::sim {
namespace {

/// The record that stands for the camera of a cluster.
const ImageMetadata& getCameraRecord(const MosaicJob& job, const Cluster& cluster) {
    const std::vector<ImageMetadata>& records = job.results.images.records;
    const auto found = std::ranges::find_if(
        cluster.images, [&](int image) { return records[image].hasFocalLength(); });
    return found == cluster.images.end() ? job.getFirstRecord() : records[*found];
}

/// Clusters may differ, as they do in the documents of a survey whose focal length was optimised.
Result checkFocalLengths(const MosaicJob& job, const StageLog& log) {
    if (job.settings.fixedFieldOfView >= 180) {
        log.error("No camera has a field of view of 180 degrees or more");
        return Facade::NO_FIELD_OF_VIEW;
    }
    if (job.settings.fixedFieldOfView > 0) return Facade::SUCCESS;
    if (!job.getFirstRecord().hasFocalLength()) {
        log.warning("Cannot orthorectify : no field-of-view meta-data");
        return Facade::NO_FIELD_OF_VIEW;
    }
    for (const Cluster& cluster : job.results.clusters) {
        const double common = getCameraRecord(job, cluster).focalLengthX;
        const auto differs = [&](int image) {
            const ImageMetadata& record = job.results.images.records[image];
            // Images read from the cache have six digits of it, and new ones all.
            return record.hasFocalLength() &&
                   std::abs(record.focalLengthX - common) > 1e-5 * common;
        };
        if (std::ranges::any_of(cluster.images, differs)) {
            log.error("Only constant focal length image sets are supported!");
            return Facade::FOCAL_LENGTH_NOT_CONSTANT;
        }
    }
    return Facade::SUCCESS;
}

tnl_matrix_3x3 makeCalibration(const ImageMetadata& record, double fixedFieldOfView) {
    const double cx = record.width / 2, cy = record.height / 2;
    double fx = record.focalLengthX, fy = record.focalLengthY;
    if (fixedFieldOfView > 0) fx = fy = cx / std::tan(fixedFieldOfView * std::numbers::pi / 360);
    return tnl_matrix_3x3{{fx, 0, cx}, {0, fy, cy}, {0, 0, 1}};
}

void orthorectifyCluster(const MosaicJob& job, const StageLog& log, Cluster& cluster) {
    const double k = cluster.geometry.radialCoefficient;
    const auto key = makeClusterKey(job, cluster, "OrthorectifiedGeometry",
                                    describeCameraSettings(job.settings, k));
    if (!loadClusterGeometry(job.cache, key, cluster)) {
        const tnl_matrix_3x3 K =
            makeCalibration(getCameraRecord(job, cluster), job.settings.fixedFieldOfView);
        ClusterGeometry geometry{initialOrthoCameras(K, cluster.homographies), {0, 0, 1, 0}, k};
        tnl_require(!geometry.cameras.empty());
        for (tnl_matrix_3x4& P : geometry.cameras) P = K * P;
        adjustCameras(job, log, cluster, geometry);
        if (job.context.isAborted()) return;
        job.cache.saveGeometry(key, geometry);
        cluster.geometry = std::move(geometry);
    }
    cluster.geometryKey = key.text;
    cluster.orthorectified = true;
    cluster.georegistered = false;
}

}  // namespace

Result orthorectifyMosaics(MosaicJob& job) {
    const StageLog log{job.context, "orthorectifyMosaicsThread"};
    log.info("Orthorectifying mosaics");
    if (job.results.images.records.empty()) return Facade::NO_IMAGES;
    if (const Result result = checkFocalLengths(job, log); result != Facade::SUCCESS) return result;

    forEachCluster(job, log, [&](Cluster& cluster) {
        try {
            orthorectifyCluster(job, log, cluster);
        } catch (const tnl_exception&) {
            log.warning("Orthorectification failed!");
        }
    });
    return Facade::SUCCESS;
}

}  // namespace quarnel::vision::sim
