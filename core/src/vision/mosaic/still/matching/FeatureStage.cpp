/*
 * Finds corner features in each image and keeps them in the cache with a thumbnail and histograms,
 * so that later steps load them instead of searching again. `detectFeatures` makes the keys, then
 * runs `detectInImage` for the images in parallel; that reads the picture, calls `detect` for the
 * search and saves the three results. Images that cannot be used get empty keys, which stand for
 * no features. The load functions need these keys, and go back to `detectInImage` when an entry
 * has gone from the cache.
 */
#include "core/src/vision/mosaic/still/matching/FeatureStage.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/files/ImageFile.h"
#include "core/src/vision/mosaic/still/matching/MaskFill.h"
#include "libs/imagecore/features/tic_corner_detector.h"
#include "libs/imagecore/features/tic_descriptors.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/pyramid/tic_decimate.h"
#include "libs/imagecore/warp/Warp.h"

namespace quarnel::vision::sim {
namespace {

constexpr float kCornerThreshold = 0.25F;
constexpr float kCornersPerPixel = 0.001F;
/// On the finest level searched. With fewer, pictures of woods do not join.
constexpr int kFewestCorners = 1500;
constexpr int kOrientationRadius = 15;
constexpr int kHistogramWidth = 512;
constexpr int kHistogramBins = 256;

// The last two make `detectFeatures` skip the image, while a changed file or a failed write throws
// and ends the stage.
enum class Outcome { Kept, Unreadable, Unsupported };

/// What the detection takes from a picture.
struct Samples {
    tic_grey_image grey;
    /// All zeros for deep pictures, whose levels are never adjusted.
    std::vector<tic_histogram> histograms;
};

tic_rectangle<int> boundsOf(const tic_image_base& image) {
    return {0, 0, image.width(), image.height()};
}

template <class Image>
Image viewOf(const ImageFile& file) {
    Image view;
    file.getView(view);
    return view;
}

template <class Image>
Image decimate(const Image& image) {
    Image small;
    // The step is rounded up so that the width stays within the limit: 4000 pixels give a step of
    // 8 and a width of 500.
    image.subsample((image.width() + kHistogramWidth - 1) / kHistogramWidth, small);
    return small;
}

/// Takes the file over, so that the detection can use the picture's memory again.
std::optional<Samples> takeSamples(ImageFile file) {
    switch (file.format()) {
        case PixelFormat::Grey8: {
            const auto grey = viewOf<tic_grey_image>(file), small = decimate(grey);
            // The one grey histogram stands in for each of three channels.
            return Samples{grey, {3, tic_histogram_8u_C1(small, boundsOf(small))}};
        }
        case PixelFormat::Colour24: {
            const auto colour = viewOf<tic_colour_image>(file), small = decimate(colour);
            return Samples{tic_to_uchar1(colour), tic_histogram_8u_C3(small, boundsOf(small))};
        }
        case PixelFormat::Grey16:
            return Samples{stretchTo8Bits(viewOf<tic_ushort_image>(file)),
                           {3, tic_histogram(kHistogramBins)}};
        default: return {};
    }
}

tic_grey_image resize(const tic_grey_image& image, double scale, const ImageSize& size) {
    if (scale == 1) return image;
    // Linear interpolation looks at neighbouring pixels only and would skip some when shrinking by
    // more than two. Whole halvings are done first: a scale of 0.3 takes one, and leaves a factor
    // of 0.6 for the warp.
    const int halvings = std::max(static_cast<int>(-std::log2(scale)), 0);
    tic_grey_image source, result(size.width, size.height);
    tic_decimate(image, halvings, source);
    result.fill(0);
    // The shift maps pixel centres, as (x + 0.5) * scale - 0.5. It comes from the whole scale, not
    // from `factor`, because pixel u of the halved picture is taken to lie at u * 2^halvings in
    // the full one.
    const double factor = std::ldexp(scale, halvings), shift = (scale - 1) / 2;
    imagecore::warp(result, result.bounds(), source, source.bounds(),
                    {factor, 0, shift, 0, factor, shift, 0, 0, 1},
                    {imagecore::Interpolation::Linear, imagecore::Edge::Sides});
    return result;
}

// Reads only the scales and shifts of `place`, which must therefore hold no rotation or shear.
void placeInFrame(FeatureList& features, const tnl_matrix_3x3& place) {
    for (tic_feature& feature : features) {
        feature.x = static_cast<float>(place(0, 0) * feature.x + place(0, 2));
        feature.y = static_cast<float>(place(1, 1) * feature.y + place(1, 2));
        // Derived from the new position, so it has to follow it: x = 100 on level 2 gives 25.
        feature.level_x = std::ldexp(feature.x, -feature.level);
        feature.level_y = std::ldexp(feature.y, -feature.level);
    }
}

std::vector<tic_keypoint> detectCorners(const tic_grey_pyramid& pyramid, int lastLevel) {
    tic_multiscale_corner_params params;
    params.set_levels(1, lastLevel);
    params.set_threshold(kCornerThreshold);
    const auto pixels = static_cast<float>(pyramid[1].size());
    // Small pictures need a higher density to reach the minimum: one million pixels get 0.0015
    // rather than 0.001. From 1.5 million on, the fixed density is enough.
    params.set_density(std::max(kCornersPerPixel, kFewestCorners / pixels));
    std::vector<tic_keypoint> corners;
    tic_detect_multiscale_corners(params, pyramid, corners);
    return corners;
}

/// A corner of what `fillMasked` has made up is none.
void applyMask(const tic_grey_image& mask, double scale, std::vector<tic_keypoint>& corners) {
    std::erase_if(corners, [&](const tic_keypoint& corner) {
        // Goes back to the picture's own pixels, in which the mask is drawn. At a scale of 0.5,
        // corner 10 falls on mask pixel 21. Corners beyond the mask are kept.
        const int x = static_cast<int>((corner.x + 0.5) / scale);
        const int y = static_cast<int>((corner.y + 0.5) / scale);
        return mask.in_range(x, y) && mask(x, y) == 0;
    });
}

/// False also for one that somebody has resized, with all the pictures below some folder.
bool loadCachedThumbnail(const MosaicJob& job, int image, tic_grey_image& thumbnail) {
    const ImageSize size = job.results.images.getSizeInFrame(image);
    // The thumbnail is the top of the pyramid in `detect`, halved once more than the last level
    // searched. If that level is 3, the reduction is 16, and 4000 pixels become 250.
    const double reduction = 2 << LevelRange(job.getFrame().width).last;
    return job.cache.loadThumbnail(job.results.keys[image].thumbnail, thumbnail) &&
           thumbnail.width() == std::ceil(size.width / reduction) &&
           thumbnail.height() == std::ceil(size.height / reduction);
}

// Loads all three entries and drops them, so one that exists but cannot be read counts as missing.
// One missing entry is enough to repeat the whole detection.
bool isCached(const MosaicJob& job, int image) {
    const ImageKeys& keys = job.results.keys[image];
    FeatureList features;
    tic_grey_image thumbnail;
    std::vector<tic_histogram> histograms;
    return job.cache.loadFeatureSet(keys.featureSet, features) &&
           loadCachedThumbnail(job, image, thumbnail) &&
           job.cache.loadHistograms(keys.histograms, histograms);
}

struct Detection {
    tic_grey_pyramid pyramid;
    std::size_t cornerCount = 0;
    FeatureList features;
};

/// Searches an image's pixels, made `shrinkage` times smaller than in the frame.
Detection detect(const MosaicJob& job, int image, const tic_grey_image& pixels, double shrinkage) {
    const ImageSet& images = job.results.images;
    // From the picture's own pixels to those searched; a `shrinkage` of 2 halves the scale that
    // fits the image to the frame.
    const double scale = images.scales[image] / shrinkage;
    const ImageSize size = images.records[image].getSize().scale(scale);
    const int lastLevel = LevelRange(images.frame.width).last;
    const tic_grey_image& mask = job.results.imageMask;
    // Filled before the pyramid is built, since every coarser level blends neighbours and would
    // carry masked pixels into visible ones.
    const tic_grey_image visible = mask.empty() ? pixels : fillMasked(pixels, mask);
    // Levels start at 0, so this makes one level beyond the last searched, for the thumbnail.
    Detection found{tic_make_dyadic_pyramid(resize(visible, scale, size), lastLevel + 2)};
    std::vector<tic_keypoint> corners = detectCorners(found.pyramid, lastLevel);
    // Counted before the mask is applied, so the number in the log includes corners that are then
    // dropped.
    found.cornerCount = corners.size();
    applyMask(mask, scale, corners);
    tic_assign_orientations(found.pyramid, kOrientationRadius, corners);
    tic_describe_keypoints(found.pyramid, corners, found.features);
    // Must come last: until here the coordinates have to match the pyramid, from which
    // orientations and descriptors are read.
    placeInFrame(found.features, images.getPlace(image, size));
    return found;
}

Outcome detectInImage(const MosaicJob& job, int image) {
    const std::string& path = job.results.images.paths[image];
    const ImageKeys& keys = job.results.keys[image];
    if (isCached(job, image)) {
        StageLog{job.context, "detectFeaturesThread"}.info(path + " (cached)");
        return Outcome::Kept;
    }
    const StageLog log{job.context, "run", "MosaicEngine::DetectFeaturesJob"};
    ImageFile file;
    const bool isLoaded = file.load(path);
    // Tested after the read, so that a file replaced before or during it is noticed too. Otherwise
    // new pixels would be stored under the key of the old version. It also precedes the test for a
    // failed load, which only skips the image.
    if (!job.results.images.isUnchanged(image)) {
        log.error("The image " + path + " has changed since its size and position were read");
        throw StageFailure(Facade::FILE_MISSING);
    }
    if (!isLoaded) {
        log.error("Failed to load image " + path);
        return Outcome::Unreadable;
    }
    const std::optional<Samples> samples = takeSamples(std::move(file));
    if (!samples) {
        log.error("Unsupported image format");
        return Outcome::Unsupported;
    }

    const auto [pyramid, cornerCount, features] = detect(job, image, samples->grey, 1);
    // Stops at the first failure. Entries already written do no harm, as `isCached` asks for all
    // three.
    if (!job.cache.saveThumbnail(keys.thumbnail, pyramid[pyramid.n_levels() - 1]) ||
        !job.cache.saveHistograms(keys.histograms, samples->histograms) ||
        !job.cache.saveFeatureSet(keys.featureSet, features)) {
        log.error("Failed to write to the cache folder " + job.cache.getFolder());
        throw StageFailure(Facade::INVALID_OUTPUT_FOLDER);
    }
    log.info(formatText("Image %s : %zu corners, %zu features", path.c_str(), cornerCount,
                        features.size()));
    return Outcome::Kept;
}

std::vector<ImageKeys> makeKeys(const MosaicJob& job) {
    const ImageSize& frame = job.getFrame();
    const LevelRange levels(frame.width);
    const std::string mask = MosaicCache::describeMask(job.settings.imageMask);
    const ImageSet& images = job.results.images;
    std::vector<ImageKeys> keys;
    for (std::size_t i = 0; i < images.paths.size(); ++i) {
        const std::string& path = images.paths[i];
        const auto hash = [&](const std::string& text) {
            return MosaicCache::hashImageKey(job.versioned(text), images.versions[i]);
        };
        // Left empty for an image that fills the frame unscaled, so its key is the same whatever
        // other images are in the set. For the rest, positions depend on the frame and the scale,
        // and so must the key.
        const std::string place =
            images.records[i].getSize() == frame && images.scales[i] == 1
                ? ""
                : formatText(" Frame(%i,%i,%.9g)", frame.width, frame.height, images.scales[i]);
        keys.push_back(
            {hash(formatText("FeatureSet(%s,%i,%i)", path.c_str(), levels.first, levels.last) +
                  place + mask),
             hash("Thumbnail(" + path + ")" + mask), hash("Histograms(" + path + ")")});
    }
    return keys;
}

}  // namespace

// Raises `first` until the width is below 2048, then `last` for each further halving that leaves
// at least 256. A width of 4000 raises `first` by one, to 2000, and puts `last` two above it, at
// 500. Below 512 the two are equal.
LevelRange::LevelRange(int imageWidth) {
    int width = imageWidth;
    for (; width >= 2048; width /= 2) ++first;
    last = first;
    for (width /= 2; width >= 256; width /= 2) ++last;
}

// Maps the 5th percentile to black and the 95th to white, so a few extreme pixels do not flatten
// the contrast. With these at 1000 and 3000, the value 2000 becomes 127.
tic_grey_image stretchTo8Bits(const tic_ushort_image& image) {
    tic_histogram cumulative = tic_histogram_16u_C1(image, boundsOf(image));
    std::partial_sum(cumulative.begin(), cumulative.end(), cumulative.begin());
    const auto percentile = [&](double fraction) {
        const int count = static_cast<int>(cumulative.back() * fraction);
        // The first value up to which more than `count` pixels have been seen.
        return static_cast<int>(std::ranges::upper_bound(cumulative, count) - cumulative.begin());
    };
    // At least 1, as a picture of a single value would otherwise divide by zero.
    const int low = percentile(0.05), range = std::max(percentile(0.95) - low, 1);

    tic_lut table(cumulative.size());
    for (int v = 0; v < std::ssize(table); ++v) {
        table[v] = std::clamp((v - low) * 255 / range, 0, 255);
    }
    tic_grey_image stretched(image.width(), image.height());
    tic_apply_lut_16u_to_8u(table, image, stretched, boundsOf(image));
    return stretched;
}

Result detectFeatures(MosaicJob& job) {
    const StageLog log{job.context, "detectFeaturesThread"};
    log.info("Detecting feature points");
    const std::vector<std::string>& paths = job.results.images.paths;
    if (paths.empty()) {
        log.error("Image list is empty");
        return Facade::NO_IMAGES;
    }

    // The keys have to be in place before the jobs start, since each reads its own. The new object
    // is complete before it replaces the old, from which the images are copied.
    job.results = {job.results.images, makeKeys(job), job.settings.imageMask, {}, {}};
    std::vector<Outcome> outcomes(paths.size());
    // Runs in parallel without a lock, because each call writes only the elements of its own
    // image.
    const auto detect = [&](std::size_t i) {
        outcomes[i] = detectInImage(job, static_cast<int>(i));
        if (outcomes[i] != Outcome::Kept) job.results.keys[i] = {};
    };
    job.context.runJobs(paths.size(), detect, 0, 1);
    // One image of another outcome is enough for success; those skipped are known by their empty
    // keys.
    const bool noneSupported =
        std::ranges::count(outcomes, Outcome::Unsupported) == std::ssize(paths);
    return noneSupported ? Facade::UNSUPPORTED_IMAGE_FORMAT : Facade::SUCCESS;
}

// Detects again when entries have gone since the stage ran. An image that was usable then and is
// not now ends the caller's stage.
void restoreEntries(const MosaicJob& job, int image) {
    if (detectInImage(job, image) != Outcome::Kept) throw StageFailure(Facade::FILE_MISSING);
}

FeatureList loadFeatures(const MosaicJob& job, int image) {
    const MosaicCache::Hash& key = job.results.keys[image].featureSet;
    FeatureList features;
    // An empty key means a skipped image, which has no features. Otherwise the loop ends with a
    // successful load or with an exception from `restoreEntries`.
    while (!key.text.empty() && !job.cache.loadFeatureSet(key, features)) {
        restoreEntries(job, image);
    }
    return features;
}

FeatureList loadShrunkFeatures(const MosaicJob& job, int image, double shrinkage) {
    const MosaicCache::Hash& whole = job.results.keys[image].featureSet;
    if (whole.text.empty() || shrinkage == 1) return loadFeatures(job, image);
    // Built on the text of the full key, so a change of image, mask, frame or version reaches this
    // entry too.
    const auto key =
        MosaicCache::hashKey(formatText("Shrunk(%s,%g)", whole.text.c_str(), shrinkage));
    FeatureList features;
    if (job.cache.loadFeatureSet(key, features)) return features;
    ImageFile file;
    if (!file.load(job.results.images.paths[image])) return {};
    if (const std::optional<Samples> samples = takeSamples(std::move(file))) {
        // `detect` places the features in the frame at any shrinkage, so they compare directly
        // with those of `loadFeatures`.
        features = detect(job, image, samples->grey, shrinkage).features;
        // The result is not tested, as the features are already at hand; without the entry the
        // next call searches again.
        job.cache.saveFeatureSet(key, features);
    }
    return features;
}

// For images that were kept: unlike `loadFeatures`, it does not look for an empty key.
tic_grey_image loadThumbnail(const MosaicJob& job, int image) {
    tic_grey_image thumbnail;
    while (!loadCachedThumbnail(job, image, thumbnail)) restoreEntries(job, image);
    return thumbnail;
}

}  // namespace quarnel::vision::sim
