/*
 * Collects image files, reads their metadata through a cache, and selects those taken inside a box
 * or a circle. The stage that reads a whole job and the lookup for one image build their cache
 * keys alike, so a record saved by one serves the other. The region filters share one loop and
 * differ only in the test they hand to it. Repeated positions are spread only in the job's own
 * records, after these were cached, so the cache and the filters keep to the positions as read.
 */
#include "core/src/vision/mosaic/still/input/ImageInput.h"

#include <cmath>
#include <filesystem>

#include "core/src/base/text/Format.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/gis/Geodesy.h"

namespace quarnel::vision::sim {
namespace {

namespace fs = std::filesystem;
using Facade = StillImageMosaicker;

// The extension is compared in lower case, so ".JPG" counts too. A folder named "a.png" is turned
// down by the second test, which gives false instead of throwing when the file system reports an
// error.
bool isImage(const fs::directory_entry& entry) {
    constexpr std::string_view kExtensions[] = {".jpeg", ".jpg", ".png", ".tif", ".tiff", ".bmp"};
    std::error_code ignored;
    const std::string extension = StringUtilities::toLowercase(entry.path().extension());
    return std::ranges::count(kExtensions, extension) > 0 && entry.is_regular_file(ignored);
}

bool entryExists(const std::string& path) {
    std::error_code ignored;
    return fs::exists(path, ignored);
}

/// Changes with the image and with its sidecar.
MosaicCache::Hash metadataKey(const std::string& path) {
    const auto image =
        MosaicCache::hashImageKey("ImageMetadata(" + path + ")", files::version(path));
    // The image's key text goes into the sidecar's key, so a change to either file gives another
    // key. Adding or removing a sidecar switches keys as well, and a record read without it isn't
    // mistaken for one read with it.
    const auto sidecar = files::version(getSidecarPath(path));
    return sidecar ? MosaicCache::hashImageKey("Sidecar(" + image.text + ")", sidecar) : image;
}

// Altitude is left out on purpose of the comparison: images at one spot but at different heights
// count as repeats, and placeAlong leaves their altitudes alone.
bool isSamePlace(const ImageMetadata& a, const ImageMetadata& b) {
    return a.latitude == b.latitude && a.longitude == b.longitude;
}

/// Moves `record` to `fraction` of the way from one place to another.
void placeAlong(ImageMetadata& record, const ImageMetadata& from, const ImageMetadata& to,
                double fraction) {
    record.latitude = from.latitude + (to.latitude - from.latitude) * fraction;
    // From 179 to -179 the difference of -358 becomes 2, so the point halfway is 180 and not 0.
    const double east = std::remainder(to.longitude - from.longitude, 360);  // over 180 degrees too
    record.longitude = std::remainder(from.longitude + east * fraction, 360);
}

// Takes the order of the records for the order of exposure. Records without a position are passed
// over and don't break a run of repeats.
void spreadRepeatedPositions(std::vector<ImageMetadata>& records) {
    std::vector<ImageMetadata*> track;
    for (ImageMetadata& record : records) {
        if (record.hasPosition()) track.push_back(&record);
    }
    const int count = static_cast<int>(track.size());
    // The flags must be set before any position moves, since the loop below makes repeated places
    // differ.
    for (int i = 1; i < count; ++i) {
        track[i]->repeatsPosition = isSamePlace(*track[i], *track[i - 1]);
    }
    // `last` is the first image at the latest distinct place and keeps its position; those after
    // it are spaced evenly towards the next place. With places 0, 0, 0, 3 along a line, the second
    // and third images move to 1 and 2.
    for (int last = 0, i = 1; i < count; ++i) {
        if (isSamePlace(*track[i], *track[last])) continue;
        for (int k = last + 1; k < i; ++k) {
            placeAlong(*track[k], *track[last], *track[i], 1.0 * (k - last) / (i - last));
        }
        last = i;
    }
    // A run at the end has no later place to move towards. If it is a pair, its second image
    // repeats the step before it, so 0, 1, 1 becomes 0, 1, 2. In a longer run that step is zero
    // and the image stays.
    if (count > 2 && isSamePlace(*track[count - 1], *track[count - 2])) {
        placeAlong(*track[count - 1], *track[count - 3], *track[count - 2], 2);
    }
}

bool filter(std::vector<std::string>& output, const std::vector<std::string>& input,
            MosaicCache& cache, const gis::Geodesy* geodesy,
            const std::function<bool(const ImageMetadata&)>& isInside) {
    std::vector<std::string> chosen;  // the two lists may be one
    for (const std::string& path : input) {
        ImageMetadata record;
        // The position is checked before the region, because an unknown coordinate is -1, which
        // would pass for a real one in degrees.
        if (getImageMetadata(record, path, cache, geodesy) && record.hasPosition() &&
            isInside(record)) {
            chosen.push_back(path);
        }
    }
    output.insert(output.end(), chosen.begin(), chosen.end());
    // Tells whether this call chose any image, whatever `output` held before.
    return !chosen.empty();
}

}  // namespace

std::vector<std::string> findImages(const std::string& folder, bool sort) {
    if (!FileUtilities::directoryExists(folder)) {
        Logger::log("MosaicEngine", "findImages", "Invalid image folder.");
        return {};
    }
    std::vector<std::string> paths;
    std::error_code error;
    // With an error code the walk doesn't throw: an error ends it, and the paths found so far are
    // kept.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        if (isImage(*entry)) paths.push_back(entry->path());
    }
    if (paths.empty()) Logger::log("MosaicEngine", "findImages", "No images found in " + folder);
    // The order in which a directory is listed is unspecified. It matters to readImages, which
    // spreads repeated positions along the order of the paths.
    if (sort) std::ranges::sort(paths);
    return paths;
}

Result readImages(ImageSet& images, const std::vector<std::string>& paths, MosaicCache& cache,
                  const gis::Geodesy* geodesy, StageContext& context) {
    const StageLog log{context, "readImagesThread"};
    log.info("Reading images");
    context.setProgress(0);
    // Cleared first and filled only at the end, so an abort or a failure leaves no half-read set
    // behind.
    images = {};

    ImageSet readable;
    for (std::size_t i = 0; i < paths.size(); ++i) {
        // An abort is reported as SUCCESS with `images` empty, a state in which a finished run
        // never leaves them.
        if (context.isAborted()) return Facade::SUCCESS;
        const std::string& path = paths[i];
        if (!entryExists(path)) {
            log.error(" File missing : " + path);
            // A missing file ends the whole stage, while one whose dimensions can't be found is
            // merely left out.
            return Facade::FILE_MISSING;
        }
        // The version and the key are taken before the file is read, so if it changes meanwhile
        // they still stand for the earlier state.
        const std::optional<files::Version> version = files::version(path);
        const MosaicCache::Hash key = metadataKey(path);
        ImageMetadata record;
        if (!cache.loadImageMetadata(key, record)) {
            if (!record.read(path, geodesy) && record.hasDimensions()) {
                log.warning("Failed to find GPS or FoV metadata in the image " + path);
            }
            // Saved even if the focal length or position is missing. The warning above therefore
            // comes only when the file itself is read, not on a cache hit.
            if (record.hasDimensions()) cache.saveImageMetadata(key, record);
        }
        if (record.hasDimensions()) {
            // The three lists run in parallel: one index means the same image in each.
            readable.paths.push_back(path);
            readable.records.push_back(record);
            readable.versions.push_back(version);
        } else {
            log.error("Failed to determine dimensions of the image " + path);
        }
        context.setProgress(static_cast<double>(i + 1) / static_cast<double>(paths.size()));
    }
    if (readable.paths.empty()) {
        return paths.empty() ? Facade::NO_IMAGES : Facade::UNKNOWN_IMAGE_DIMENSIONS;
    }

    images = std::move(readable);
    images.makeFrame();
    log.info(formatText("Found %zu images", images.paths.size()));
    spreadRepeatedPositions(images.records);
    return Facade::SUCCESS;
}

bool getImageMetadata(ImageMetadata& record, const std::string& path, MosaicCache& cache,
                      const gis::Geodesy* geodesy) {
    if (!entryExists(path)) return false;
    const MosaicCache::Hash key = metadataKey(path);
    if (cache.loadImageMetadata(key, record)) return true;
    // read() leaves a value that it doesn't find as it was, so what the caller's record held
    // before would pass for this image's.
    record.reset();
    // Only a complete record is saved here, but readImages saves incomplete ones under the same
    // key. A hit can thus lack a position, and callers have to check.
    if (!record.read(path, geodesy)) return false;
    cache.saveImageMetadata(key, record);
    return true;
}

bool filterImageList(std::vector<std::string>& output, const std::vector<std::string>& input,
                     const gis::GeoCoordinate& southEast, const gis::GeoCoordinate& northWest,
                     MosaicCache& cache, const gis::Geodesy* geodesy) {
    const auto fromWestSide = [&](double longitude) {  // in degrees, over the antimeridian too
        const double degrees = longitude - northWest.getLongitude();
        // For a box from 170 east to -170, the east side lies at -340 + 360 = 20. An image at -175
        // gets 15 and is inside; one at 165 gets -5, stays negative and is outside.
        return degrees < -180 ? degrees + 360 : degrees;
    };
    return filter(output, input, cache, geodesy, [&](const ImageMetadata& image) {
        return southEast.getLatitude() <= image.latitude &&
               image.latitude <= northWest.getLatitude() && 0 <= fromWestSide(image.longitude) &&
               fromWestSide(image.longitude) <= fromWestSide(southEast.getLongitude());
    });
}

bool filterImageList(std::vector<std::string>& output, const std::vector<std::string>& input,
                     const gis::GeoCoordinate& centre, double radiusInMetres, MosaicCache& cache,
                     const gis::Geodesy* geodesy) {
    return filter(output, input, cache, geodesy, [&](const ImageMetadata& image) {
        return gis::Geodesy::getEllipsoidDistance({image.latitude, image.longitude}, centre) <=
               radiusInMetres;
    });
}

}  // namespace quarnel::vision::sim
