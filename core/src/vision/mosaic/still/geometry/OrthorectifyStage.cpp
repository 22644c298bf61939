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

Result checkFocalLengths(const MosaicJob& job, const StageLog& log) {
    if (job.settings.fixedFieldOfView > 0) return Facade::SUCCESS;
    const ImageMetadata& first = job.getFirstRecord();
    if (!first.hasFocalLength()) {
        log.warning("Cannot orthorectify : no field-of-view meta-data");
        return Facade::NO_FIELD_OF_VIEW;
    }
    // Images read from the cache have six digits of it, and new ones all.
    const double rounding = 1e-5 * first.focalLengthX;
    const auto differs = [&](const ImageMetadata& record) {
        return record.hasFocalLength() &&
               std::abs(record.focalLengthX - first.focalLengthX) > rounding;
    };
    if (std::ranges::any_of(job.results.images.records, differs)) {
        log.error("Only constant focal length image sets are supported!");
        return Facade::FOCAL_LENGTH_NOT_CONSTANT;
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
            makeCalibration(job.getFirstRecord(), job.settings.fixedFieldOfView);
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
