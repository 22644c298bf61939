#include "core/src/vision/mosaic/still/geometry/OrthorectifyStage.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/geometry/Adjustment.h"
#include "core/src/vision/mosaic/still/geometry/ClusterLoop.h"
#include "core/src/vision/mosaic/still/geometry/OrthoCameras.h"
#include "libs/numerics/tnl_exception.h"

namespace quarnel::vision::sim {
namespace {

/// A standard deviation of the ground's height, as a share of the cameras'. Pictures that overlap
/// by 70% then meet with steps of 0.5% of their width.
constexpr double kVisibleRelief = 0.015;

/// Whether images of one size have one focal length in the frame, where a zoom is evened out. It is
/// not for tags so far from the usual that they must be wrong.
bool hasConstantFocalLength(const MosaicJob& job, const Cluster& cluster) {
    std::map<int, double> lengths;
    return std::ranges::all_of(cluster.images, [&](int image) {
        const ImageMetadata& record = job.results.images.records[image];
        if (!record.hasFocalLength()) return true;
        const int side = record.getSize().getLongerSide();
        const double length = job.results.images.getFocalLengths(image).x();
        const double common = lengths.try_emplace(side, length).first->second;
        // Images read from the cache have six digits of it, and new ones all.
        return std::abs(length - common) <= 1e-5 * common;
    });
}

/// In pixels of the images' frame.
double getHalfWidth(const ImageSet& images) {
    return images.scales[0] * (images.records[0].width / 2);
}

/// A fixed field of view may be there to correct the images' tags, or be wrong itself.
void compareFieldsOfView(const MosaicJob& job, const StageLog& log) {
    constexpr double kTolerance = 0.05;  // moves a mosaic's edges by 0.5% of the flying height
    const auto tagged = job.results.images.findFocalLengths({});
    if (!tagged || job.settings.optimizeFocalLength) return;
    const double halfWidth = getHalfWidth(job.results.images);
    const double fieldOfView = job.settings.fixedFieldOfView;
    const double length = halfWidth / std::tan(fieldOfView * std::numbers::pi / 360);
    if (std::abs(length - tagged->x()) <= kTolerance * tagged->x()) return;
    log.warning(formatText("The field of view is fixed at %.1f degrees, but the images tell %.1f",
                           fieldOfView,
                           std::atan2(halfWidth, tagged->x()) * 360 / std::numbers::pi));
}

/// Clusters may differ, as they do in the documents of a survey whose focal length was optimised.
Result checkFocalLengths(const MosaicJob& job, const StageLog& log) {
    if (job.settings.fixedFieldOfView >= 180) {
        log.error("No camera has a field of view of 180 degrees or more");
        return Facade::NO_FIELD_OF_VIEW;
    }
    if (job.settings.fixedFieldOfView > 0) {
        compareFieldsOfView(job, log);
        return Facade::SUCCESS;
    }
    if (!job.results.images.findFocalLengths({})) {
        log.warning("Cannot orthorectify : no field-of-view meta-data");
        return Facade::NO_FIELD_OF_VIEW;
    }
    const bool areConstant = std::ranges::all_of(
        job.results.clusters, [&](const Cluster& c) { return hasConstantFocalLength(job, c); });
    if (!areConstant) {
        log.error("Only constant focal length image sets are supported!");
        return Facade::FOCAL_LENGTH_NOT_CONSTANT;
    }
    return Facade::SUCCESS;
}

tnl_matrix_3x3 makeCalibration(const MosaicJob& job, const Cluster& cluster) {
    const ImageSet& images = job.results.images;
    const double cx = job.getFrame().width / 2, cy = job.getFrame().height / 2;
    tnl_vector_2 f;
    if (const double fieldOfView = job.settings.fixedFieldOfView; fieldOfView > 0) {
        f.setConstant(getHalfWidth(images) / std::tan(fieldOfView * std::numbers::pi / 360));
    } else {
        f = *images.findFocalLengths(cluster.images);
    }
    return tnl_matrix_3x3{{f.x(), 0, cx}, {0, f.y(), cy}, {0, 0, 1}};
}

void orthorectifyCluster(const MosaicJob& job, const StageLog& log, Cluster& cluster) {
    const std::vector<double>& coefficients = cluster.geometry.radialCoefficients;
    const auto key = makeClusterKey(job, cluster, "OrthorectifiedGeometry",
                                    describeCameraSettings(job.settings, coefficients.front()));
    if (!loadClusterGeometry(job, log, key, cluster)) {
        const tnl_matrix_3x3 K = makeCalibration(job, cluster);
        ClusterGeometry geometry{
            initialOrthoCameras(K, cluster.homographies), {0, 0, 1, 0}, coefficients};
        tnl_require(!geometry.cameras.empty());
        for (tnl_matrix_3x4& P : geometry.cameras) P = K * P;
        const double relief = adjustCameras(job, log, cluster, geometry);
        if (job.context.isAborted()) return;
        std::vector<std::string> warnings;
        if (relief > kVisibleRelief) {
            const bool isLensFree = job.settings.optimizeRadialCoefficient;
            warnings.push_back(
                formatText("The ground below %s rises and falls by about %.0f%% of the flying "
                           "height%s, so that pictures meet with steps",
                           job.results.images.paths[cluster.images.front()].c_str(), 100 * relief,
                           isLensFree ? "" : ", or the fixed radial coefficient is wrong"));
        }
        setClusterGeometry(job, log, key, cluster, {std::move(geometry), std::move(warnings)});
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
