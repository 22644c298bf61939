/*
 * Writes one XML document for each image of each cluster, with its size and lens and, if the
 * cluster is georegistered, its pose and the ground positions of its corners. writeMetadata checks
 * the folder and settles all names before the first write, then has describeImage build each
 * document. A file that fails to save is logged and changes the result, but the others are still
 * written.
 */
#include "core/src/vision/mosaic/still/output/MetadataStage.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <filesystem>

#include "core/src/base/files/File.h"
#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/metadata/Rotations.h"
#include "core/src/vision/mosaic/still/output/Ground.h"
#include "core/src/vision/mosaic/still/output/OutputNames.h"
#include "libs/multiview/camera_matrix.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/vision/metadata/Metadata.h"

namespace quarnel::vision::sim {
namespace {

using Facade = StillImageMosaicker;

double getFieldOfView(int pixels, double focalLength) {
    // The focal length is in pixels: 1000 pixels with a focal length of 500 give 2 * atan2(500,
    // 500), or 90 degrees.
    return ConversionUtilities::convertRadiansToDegrees(2 * std::atan2(pixels / 2, focalLength));
}

void describeLens(Metadata::IImage& image, const ImageMetadata& record, double radialCoefficient) {
    image.getImageDimensions()->setWidth(record.width);
    image.getImageDimensions()->setHeight(record.height);
    if (record.hasFocalLength()) {
        Metadata::IFieldOfView& field = *image.getFieldOfView();
        field.setWidthDegrees(getFieldOfView(record.width, record.focalLengthX));
        field.setHeightDegrees(getFieldOfView(record.height, record.focalLengthY));
    }
    // A coefficient of zero means no distortion, so no lens model is written.
    if (radialCoefficient != 0) {
        Metadata::ILensModel& lens = *image.getLensModel();
        lens.setModelName("ravell_div_uu_1_param");
        lens.setNumberOfParameters(1);
        lens.setParameter(0, "k0", radialCoefficient);
    }
}

struct CameraFactors {
    tnl_matrix_3x3 intrinsics;
    /// To the camera's axes: right, down and forwards.
    tnl_matrix_3x3 rotation;
};

CameraFactors factorise(const tnl_matrix_3x4& camera) {
    // Only the left three columns decide the intrinsics and the rotation, so the translation stays
    // zero.
    tnl_matrix_3x4 directions = tnl_matrix_3x4::Zero();
    directions.leftCols<3>() = camera.leftCols<3>();
    // Only with this sign do both focal lengths come out positive.
    if (directions.leftCols<3>().determinant() < 0) directions = -directions;
    tnl_matrix_3x3 intrinsics;
    tnl_matrix_3x4 pose;
    camera_matrix_decompose_KRt(directions, intrinsics, pose, true);
    return {intrinsics, pose.leftCols<3>()};
}

void describePose(Metadata::IPose& pose, const tnl_matrix_3x4& camera,
                  const ClusterGeometry& geometry, const gis::Geodesy* geodesy) {
    const gis::GeoCoordinate centre = toGeodetic(geometry, tmv_P_centre(camera), geodesy);
    pose.getLocation()->setCoordinates(
        {centre.getLatitude(), centre.getLongitude(), centre.getAltitude()});
    pose.getOrientation()->setRefFrame(Metadata::IOrientation::GLOBAL);
    // The camera takes cluster coordinates, so the inverse of toECEF is put before it. The
    // rotation then starts from the earth's axes, in keeping with the global reference frame.
    pose.getOrientation()->setQuaternion(
        Metadata::fromDirectionCosines(factorise(camera * geometry.toECEF.inverse()).rotation));
}

/// Leaves out a corner for which the lens has no solution.
void describeCorners(Metadata::IFourCorners& corners, const ImageMetadata& record,
                     const tnl_matrix_3x4& camera, double radialCoefficient,
                     const ClusterGeometry& geometry, const gis::Geodesy* geodesy) {
    using Metadata::IFourCorners;
    const tmv_radial_div_uu lens = makeLens(record.width, record.height, radialCoefficient);
    const tnl_matrix_fixed<4, 3> plane = makePlaneMatrix(geometry.plane);
    // On the plane the camera reduces to a 3x3 matrix, which can be inverted, unlike the camera
    // itself. The inverse takes a pixel to plane coordinates, and `plane` lifts these into space.
    const tnl_matrix_fixed<4, 3> toGround = plane * (camera * plane).inverse();
    const auto describe = [&](auto getCorner, int x, int y) {
        tnl_vector_3 ideal(0, 0, 1);
        // The camera matrix knows no distortion, so the pixel has to be undistorted before it is
        // projected.
        if (!lens.undistort(x, y, ideal.x(), ideal.y())) return;
        const gis::GeoCoordinate place = toGeodetic(geometry, toGround * ideal, geodesy);
        (corners.*getCorner)()->setCoordinates({place.getLatitude(), place.getLongitude()});
    };
    describe(&IFourCorners::getTopLeft, 0, 0);
    // Corners are the outermost pixels, so a width of 4000 gives x = 3999.
    describe(&IFourCorners::getTopRight, record.width - 1, 0);
    describe(&IFourCorners::getBottomLeft, 0, record.height - 1);
    describe(&IFourCorners::getBottomRight, record.width - 1, record.height - 1);
}

std::shared_ptr<Metadata::IMetadata> describeImage(const ImageSet& images, const Cluster& cluster,
                                                   std::size_t member,
                                                   const gis::Geodesy* geodesy) {
    // `member` counts within the cluster and `index` within the whole set. Cameras and
    // coefficients go by the first, paths and records by the second.
    const int index = cluster.images[member];
    const std::filesystem::path path = images.paths[index];
    // A copy, since the focal lengths may be replaced below without touching the image set.
    ImageMetadata record = images.records[index];
    // Undoes the place of the image, so that the camera refers to the same pixels as the record's
    // width and height, from which the corners are taken.
    const tnl_matrix_3x4 camera =
        images.getPlace(index).inverse() * cluster.geometry.cameras[member];
    const double radialCoefficient =
        images.toRadialCoefficientOf(index, cluster.geometry.radialCoefficients[member]);
    if (cluster.orthorectified) {
        // A setting may have replaced the tags' focal length, or an adjustment changed it.
        const tnl_matrix_3x3 intrinsics = factorise(camera).intrinsics;
        // The diagonal of the intrinsics holds the focal lengths in pixels, which describeLens
        // turns into the field of view. The record must therefore be changed before that call.
        record.focalLengthX = intrinsics(0, 0);
        record.focalLengthY = intrinsics(1, 1);
    }
    const auto document = Metadata::createMetadata();
    Metadata::IImage& image = *document->getImage(path.filename().string());
    describeLens(image, record, radialCoefficient);
    // Pose and corners both go through toECEF, which has a meaning only for a georegistered
    // cluster.
    if (cluster.georegistered) {
        describePose(*image.getSensorPose(), camera, cluster.geometry, geodesy);
        describeCorners(*image.getGeoRegistration()->getFourCorners(), record, camera,
                        radialCoefficient, cluster.geometry, geodesy);
    }
    return document;
}

}  // namespace

Result writeMetadata(const ImageSet& images, std::span<const Cluster> clusters,
                     const std::string& xmlFolder, const gis::Geodesy* geodesy,
                     StageContext& context) {
    const StageLog log{context, "writeMetadataThread"};
    log.info("Writing per-frame metadata XML");
    // An empty name is refused before any attempt to create the folder.
    if (xmlFolder.empty() || !files::createDirectories(xmlFolder)) {
        log.error("Invalid output folder " + xmlFolder);
        return Facade::INVALID_OUTPUT_FOLDER;
    }
    context.setProgress(0);
    double done = 0, total = 0;
    for (const Cluster& cluster : clusters) total += static_cast<double>(cluster.images.size());

    std::vector<std::string> sidecars;
    for (const std::string& path : images.paths) sidecars.push_back(getSidecarPath(path));
    // Names are made for all images together, including those in no cluster, so that names[i]
    // belongs to image i.
    const std::vector<std::string> names = nameOutputs(sidecars);
    const auto write = [&](const Cluster& cluster, std::size_t member) {
        const std::string path = xmlFolder + '/' + names[cluster.images[member]];
        const bool saved =
            Metadata::saveMetadata(path.c_str(), describeImage(images, cluster, member, geodesy));
        if (!saved) log.error("Failed to write " + path);
        return saved;
    };

    Result result = Facade::SUCCESS;
    for (std::size_t index = 0; index < clusters.size(); ++index) {
        const Cluster& cluster = clusters[index];
        log.info(formatText("Cluster %zu (%zu images)", index, cluster.images.size()));
        for (std::size_t member = 0; member < cluster.images.size(); ++member) {
            // An abort returns the result so far, which is success if no write has failed. Files
            // already written remain.
            if (context.isAborted()) return result;
            // The failure is kept even if later files succeed, as nothing sets the result back.
            if (!write(cluster, member)) result = Facade::INVALID_OUTPUT_FOLDER;
            // Failed files count as done too, so progress reaches 1. The total cannot be zero
            // here, as there is at least this image.
            context.setProgress(++done / total);
        }
    }
    return result;
}

}  // namespace quarnel::vision::sim
