#pragma once

#include "core/src/vision/mosaic/still/input/ImageMetadata.h"
#include "core/src/vision/mosaic/still/output/MosaicLayout.h"
#include "core/src/vision/mosaic/still/stage/Cluster.h"
#include "core/src/vision/mosaic/still/stage/StageContext.h"
#include "core/src/vision/mosaic/still/targets/RenderTarget.h"
#include "libs/imagecore/ops/tic_tone.h"

namespace quarnel::gis {
class Geodesy;
}

namespace quarnel::vision::sim {

struct RenderJob {
    struct View {
        std::string path;
        ImageSize size;
        /// From the cluster's frame to undistorted pixels.
        tnl_matrix_3x4 camera;
        /// Of the division model about the image's centre, in its widths.
        double radialCoefficient = 0;
        double gain = 1;
        Falloff falloff = {};
    };

    /// The first image that can be read decides the format of all.
    std::vector<View> views;
    /// Gives the plane and the place on the globe.
    const Cluster& cluster;
    LayoutOptions layout;
    /// None, or one for each of three channels.
    std::vector<tic_lut> levelCurves;
    /// May be null.
    const gis::Geodesy* geodesy = nullptr;
    /// Between which values the stage's progress goes on meanwhile.
    double progressStart = 0;
    double progressEnd = 1;
};

/// Draws one mosaic into `target`, whose base path is set.
///
/// The result is `UNSUPPORTED_IMAGE_FORMAT` when no image can be read or the target cannot take
/// them, `OUT_OF_MEMORY` for a mosaic without pixels or with too many, and `INVALID_MOSAIC_FOLDER`
/// when a file cannot be written. Once the job is aborted, the target is not finished.
Result render(const RenderJob& job, RenderTarget& target, StageContext& context);

}  // namespace quarnel::vision::sim
