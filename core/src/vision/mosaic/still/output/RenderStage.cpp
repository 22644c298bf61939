/*
 * Renders each cluster into a mosaic and, if asked, each of its images alone. `renderMosaics`
 * checks the folder and the sizes of its input, then hands the clusters one by one to a
 * `RenderStage`, which turns them into jobs for `render`, each with a target of its own. Failures
 * gather in the stage's `result` without stopping the loop, while an abort stops it. Sources are
 * checked after the last job, and a lost one counts as a failure before earlier files are removed.
 */
#include "core/src/vision/mosaic/still/output/RenderStage.h"

#include <Eigen/LU>
#include <filesystem>
#include <limits>

#include "core/src/base/files/File.h"
#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/output/Brightness.h"
#include "core/src/vision/mosaic/still/output/OutputNames.h"
#include "core/src/vision/mosaic/still/output/RenderedFiles.h"
#include "core/src/vision/mosaic/still/output/Renderer.h"
#include "core/src/vision/mosaic/still/targets/RenderTargetGeoTIFFs.h"
#include "core/src/vision/mosaic/still/targets/RenderTargetSimpleKML.h"
#include "core/src/vision/mosaic/still/targets/RenderTargetSuperKML.h"

namespace quarnel::vision::sim {
namespace {

using Facade = StillImageMosaicker;

// `forEach` and `notice` are bound to `context` and `files`, so both must outlive the target. A
// preview gets simple KML, like the other types without a case.
std::unique_ptr<RenderTarget> makeTarget(Facade::RenderTypeEnum type, StageContext& context,
                                         RenderedFiles& files) {
    const auto forEach = std::bind_front(&StageContext::forEach, &context);
    const auto notice = std::bind_front(&RenderedFiles::add, &files);
    switch (type) {
        case Facade::SUPER_KML: return std::make_unique<RenderTargetSuperKML>(forEach, notice);
        case Facade::GEOTIFF_TILES: return std::make_unique<RenderTargetGeoTIFFs>(forEach, notice);
        default: return std::make_unique<RenderTargetSimpleKML>(forEach, notice);
    }
}

/// Scales the counts down as far as is needed for their sum to fit an int.
tic_histogram narrow(const std::vector<double>& counts) {
    // Starting at 1 keeps the division below defined when all counts are zero. A sum of 4e9 gives
    // a scale of about 0.54, and the cast rounds down, so the scaled sum stays within an int.
    double total = 1;
    for (const double count : counts) total += count;
    const double scale = std::min(1.0, std::numeric_limits<int>::max() / total);
    tic_histogram histogram;
    for (const double count : counts) histogram.push_back(static_cast<int>(count * scale));
    return histogram;
}

// What the clusters of one run share: `begunCount` runs up towards `outputCount` over all of them,
// and `result` keeps the latest failure.
struct RenderStage {
    const ImageSet& images;
    std::span<const ImageKeys> keys;
    const RenderSettings& settings;
    const MosaicCache& cache;
    const gis::Geodesy* geodesy;
    StageContext& context;
    RenderedFiles& files;
    StageLog log;
    std::vector<std::string> orthoNames;
    double outputCount;
    double begunCount = 0;
    Result result = Facade::SUCCESS;

    void renderCluster(const Cluster& cluster, std::size_t index) {
        log.info(formatText("Cluster %zu (%zu images)", index, cluster.images.size()));
        const bool isPreview = settings.renderType == Facade::PREVIEW;
        const std::vector<RenderJob::View> views = getViews(cluster);
        // Only the mosaic uses thumbnails in a preview; the ortho images below are still made from
        // `views`. A georegistered cluster is not turned to fit, because its extent is given as
        // north, south, east and west edges, which a turned mosaic would not match.
        RenderJob job{isPreview ? getThumbnails(cluster) : views,
                      cluster,
                      {settings.scaleFactor, cluster.orthorectified && !cluster.georegistered,
                       cluster.orthorectified},
                      {},
                      geodesy};
        if (settings.autoLevelAdjustment && !isPreview) job.levelCurves = getLevelCurves(cluster);

        const std::string name = formatText("%s_%03zu", isPreview ? "Preview" : "Mosaic", index);
        log.info("Writing " + settings.mosaicFolder + '/' + name);
        write(job, settings.renderType, name);

        if (!settings.writeOrthoImages) return;
        for (std::size_t i = 0; i < views.size() && !context.isAborted(); ++i) {
            // Only the views change, so an ortho image keeps the mosaic's layout options and level
            // curves but is laid out around its own ground.
            job.views = {views[i]};
            write(job, Facade::SIMPLE_KML, orthoNames[cluster.images[i]]);
        }
    }

    /// What went in the meantime is missing from its mosaic, and what was replaced shows other
    /// ground.
    void checkSources(std::span<const Cluster> clusters) {
        const bool usesThumbnails = settings.renderType == Facade::PREVIEW;
        const bool usesPictures = !usesThumbnails || settings.writeOrthoImages;
        for (const Cluster& cluster : clusters) {
            for (const int image : cluster.images) {
                tic_grey_image thumbnail;
                // An image passes only if each kind of source in use is still there. A preview
                // with ortho images needs both the picture and the thumbnail.
                if ((!usesPictures || images.isUnchanged(image)) &&
                    (!usesThumbnails || cache.loadThumbnail(keys[image].thumbnail, thumbnail))) {
                    continue;
                }
                reportLost(image);
            }
        }
    }

    void reportLost(int image) {
        log.error("The image " + images.paths[image] + " or its cache entry went while in use");
        result = Facade::FILE_MISSING;
    }

    void write(RenderJob& job, Facade::RenderTypeEnum type, const std::string& name) {
        // Each output takes an equal share: the second of four runs from 0.25 to 0.5.
        job.progressStart = begunCount / outputCount;
        job.progressEnd = ++begunCount / outputCount;
        const std::string path = settings.mosaicFolder + '/' + name;
        const std::unique_ptr<RenderTarget> target = makeTarget(type, context, files);
        target->setBasePath(path);
        const Result outcome = render(job, *target, context);
        // A success does not reset `result`, so one failed output fails the whole stage. After an
        // abort `outcome` may be a success, hence the second test.
        if (outcome != Facade::SUCCESS) result = outcome;
        if (outcome != Facade::SUCCESS || context.isAborted()) {
            log.error("Failed to render mosaic cluster " + path);
        }
    }

    std::vector<RenderJob::View> getViews(const Cluster& cluster) const {
        std::vector<RenderJob::View> views;
        for (std::size_t i = 0; i < cluster.images.size(); ++i) {
            const int image = cluster.images[i];
            views.push_back(
                makeView(images.paths[image], images.records[image].getSize(), cluster, i));
        }
        return views;
    }

    /// `path` has a copy of that size of a member of the cluster.
    RenderJob::View makeView(const std::string& path, const ImageSize& size, const Cluster& cluster,
                             std::size_t member) const {
        const ClusterGeometry& geometry = cluster.geometry;
        const int image = cluster.images[member];
        // The cluster has one camera for the image, whichever copy is read; the place for `size`
        // fits it to the pixels of this copy.
        return {path,
                size,
                images.getPlace(image, size).inverse() * geometry.cameras[member],
                images.toRadialCoefficientOf(image, geometry.radialCoefficients[member]),
                getGain(cluster, member),
                getFalloff(cluster, member)};
    }

    static double getGain(const Cluster& cluster, std::size_t member) {
        return member < cluster.gains.size() ? cluster.gains[member] : 1;
    }

    static Falloff getFalloff(const Cluster& cluster, std::size_t member) {
        return member < cluster.falloffs.size() ? cluster.falloffs[member] : Falloff();
    }

    /// Leaves out the images that have lost theirs.
    std::vector<RenderJob::View> getThumbnails(const Cluster& cluster) const {
        std::vector<RenderJob::View> thumbnails;
        for (std::size_t i = 0; i < cluster.images.size(); ++i) {
            const MosaicCache::Hash& key = keys[cluster.images[i]].thumbnail;
            std::string path;
            tic_grey_image thumbnail;
            if (cache.loadThumbnail(key, thumbnail) && cache.getThumbnailPath(key, path)) {
                const ImageSize size{thumbnail.width(), thumbnail.height()};
                // Passes `i`, the position in the cluster and not in `thumbnails`, so the camera
                // and gain still belong to this image after others were left out.
                thumbnails.push_back(makeView(path, size, cluster, i));
            }
        }
        return thumbnails;
    }

    std::vector<tic_lut> getLevelCurves(const Cluster& cluster) {
        // Summed as doubles, since the counts of many images can go beyond an int; `narrow` brings
        // them back.
        std::vector sums(3, std::vector<double>(256));
        for (std::size_t i = 0; i < cluster.images.size(); ++i) {
            const int image = cluster.images[i];
            std::vector<tic_histogram> histograms;
            if (!cache.loadHistograms(keys[image].histograms, histograms)) {
                reportLost(image);
                continue;
            }
            tic_grey_image thumbnail;
            cache.loadThumbnail(keys[image].thumbnail, thumbnail);
            const tic_lut balanced =
                findEvenLevels(thumbnail, getFalloff(cluster, i), getGain(cluster, i));
            for (std::size_t c = 0; c < sums.size(); ++c) {
                for (std::size_t v = 0; v < balanced.size(); ++v) {
                    // The histogram counts levels before balancing, so each count moves to the
                    // level it has afterwards: if `balanced` maps 100 to 120, the count of 100 is
                    // added at 120.
                    sums[c][balanced[v]] += histograms[c][v];
                }
            }
        }
        std::vector<tic_lut> curves;
        for (const std::vector<double>& sum : sums) {
            curves.push_back(tic_auto_levels_lut(0.01F, 0.995F, 0.5F, narrow(sum)));
        }
        return curves;
    }
};

}  // namespace

Result renderMosaics(const ImageSet& images, std::span<const ImageKeys> keys,
                     std::span<const Cluster> clusters, const RenderSettings& settings,
                     const MosaicCache& cache, const gis::Geodesy* geodesy, StageContext& context) {
    const StageLog log{context, "renderMosaicsThread"};
    log.info("Rendering mosaics");
    // An empty folder would put the outputs at the root, since paths are made of folder, slash and
    // name. The folder must exist before `RenderedFiles` opens its list there.
    if (settings.mosaicFolder.empty() || !files::createDirectories(settings.mosaicFolder)) {
        log.error("Invalid mosaic folder " + settings.mosaicFolder);
        return Facade::INVALID_MOSAIC_FOLDER;
    }
    const auto isLaidOut = [](const Cluster& cluster) {
        const ClusterGeometry& geometry = cluster.geometry;
        return geometry.cameras.size() == cluster.images.size() &&
               geometry.radialCoefficients.size() == cluster.images.size();
    };
    // The stage indexes keys by image, and cameras and coefficients by member, without further
    // checks.
    if (keys.size() != images.paths.size() || !std::ranges::all_of(clusters, isLaidOut)) {
        return Facade::NO_CLUSTERS;
    }
    RenderedFiles files(settings.mosaicFolder, std::to_string(settings.renderType));
    double outputCount = 0;
    for (const Cluster& cluster : clusters) {
        outputCount += settings.writeOrthoImages ? 1.0 + cluster.images.size() : 1.0;
    }
    RenderStage stage{
        images,     keys, settings, cache, geodesy, context, files, log, nameOutputs(images.paths),
        outputCount};
    for (std::size_t index = 0; index < clusters.size() && !context.isAborted(); ++index) {
        stage.renderCluster(clusters[index], index);
    }
    // Comes before `hasSucceeded`, so that a lost source keeps earlier files in place.
    stage.checkSources(clusters);
    const bool hasSucceeded = stage.result == Facade::SUCCESS && !context.isAborted();
    // `finish` stands first so that it also runs after a failure or an abort and saves the list.
    // Its own false counts only if the rendering succeeded.
    if (files.finish(hasSucceeded) || !hasSucceeded) return stage.result;
    log.error("Earlier mosaics stay in the folder " + settings.mosaicFolder);
    return Facade::INVALID_MOSAIC_FOLDER;
}

}  // namespace quarnel::vision::sim
