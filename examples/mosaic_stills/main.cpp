// Makes a map from the pictures of a drone survey.
//
// DIR gets the GeoTIFF tiles of the largest mosaic, each with a KML overlay. Pictures that do not
// join it may form others, in DIR/mosaics. DIR/metadata has each picture's camera, and DIR/cache
// makes a second run quick.

#include <algorithm>
#include <filesystem>
#include <iostream>
#include <regex>

#include "Monitor.h"
#include "quarnel/base/HardwareUtilities.h"
#include "quarnel/gis/FourCorners.h"

namespace fs = std::filesystem;
using Mosaicker = quarnel::vision::StillImageMosaicker;

namespace {

/// In degrees. Tilted views correct it; where all look down, it hardly changes the mosaic.
constexpr int kUsualFieldOfView = 70;

void configure(Mosaicker& mosaicker, const fs::path& folder) {
    mosaicker.setCacheFolder(folder / "cache");
    mosaicker.setMosaicFolder(folder / "mosaics");
    mosaicker.setXMLFolder(folder / "metadata");
    mosaicker.setNumberOfThreads(
        static_cast<int>(quarnel::HardwareUtilities::getNumberOfProcessors()));
    mosaicker.setRenderType(Mosaicker::GEOTIFF_TILES);
    mosaicker.setMosaicScaleFactor(0.5);
    // Trees and water look different from each viewpoint, so most of their features never match.
    mosaicker.setMinimumMatchesFraction(0.03);
    // With less, the sunlit side of every picture adds up to a slope that burns out one end.
    mosaicker.setGainsBalancingPriorLambda(2);
}

std::string describe(Mosaicker::ResultEnum result) {
    switch (result) {
        case Mosaicker::NO_CLUSTERS: return "The pictures do not overlap enough to be joined.";
        case Mosaicker::OUT_OF_MEMORY: return "There is not enough memory.";
        case Mosaicker::INVALID_MOSAIC_FOLDER:
        case Mosaicker::INVALID_OUTPUT_FOLDER: return "The results cannot be written.";
        case Mosaicker::FILE_MISSING:
        case Mosaicker::UNKNOWN_IMAGE_DIMENSIONS:
        case Mosaicker::UNSUPPORTED_IMAGE_FORMAT: return "The pictures cannot be read.";
        default: return "The mosaicker failed with result " + std::to_string(result) + ".";
    }
}

/// `runAll` would do, but for pictures without GPS or focal length, which still make a mosaic.
void runStages(Mosaicker& mosaicker, Monitor& monitor) {
    const auto attempt = [&](bool (Mosaicker::*start)()) {
        if (!(mosaicker.*start)()) {
            throw std::runtime_error(describe(Mosaicker::THREAD_START_FAILED));
        }
        monitor.waitForStage();
        const bool hasSecondStage = start == &Mosaicker::matchPairs;
        if (hasSecondStage && mosaicker.getResult() == Mosaicker::SUCCESS) monitor.waitForStage();
        return mosaicker.getResult() == Mosaicker::SUCCESS;
    };
    const auto run = [&](bool (Mosaicker::*start)()) {
        if (!attempt(start)) throw std::runtime_error(describe(mosaicker.getResult()));
    };
    run(&Mosaicker::readImages);
    run(&Mosaicker::detectFeatures);
    run(&Mosaicker::matchPairs);
    run(&Mosaicker::optimizeClusters);
    run(&Mosaicker::balanceGains);
    if (!attempt(&Mosaicker::orthorectifyMosaics)) {
        std::cerr << "Assuming a field of view of " << kUsualFieldOfView << " degrees.\n";
        mosaicker.setFixedFieldOfView(kUsualFieldOfView);
        mosaicker.enableFocalLengthOptimization(true);
        run(&Mosaicker::orthorectifyMosaics);
    }
    if (!attempt(&Mosaicker::georegisterMosaics)) {
        std::cerr << "The mosaic will not be georegistered.\n";
    }
    run(&Mosaicker::renderMosaics);
    run(&Mosaicker::writeMetadata);
}

/// Replaces the tiles that an earlier run left in `folder`.
void moveTilesUp(const fs::path& folder, int mosaic) {
    char name[32];
    std::snprintf(name, sizeof name, "Mosaic_%03d", mosaic);
    const fs::path source = folder / "mosaics" / name;
    const std::regex tileName("Tile_\\d+_\\d+\\.(tif|kml)");
    for (const fs::path& old : std::vector<fs::path>(fs::directory_iterator(folder), {})) {
        if (std::regex_match(old.filename().string(), tileName)) fs::remove(old);
    }
    for (const fs::path& tile : std::vector<fs::path>(fs::directory_iterator(source), {})) {
        fs::rename(tile, folder / tile.filename());
    }
    fs::remove(source);
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 3) {
        std::cerr << "usage: mosaic_stills IMAGES DIR\n"
                     "Joins the pictures in the folder IMAGES into GeoTIFF tiles, DIR/*.tif.\n";
        return 2;
    }
    const fs::path folder = argv[2];
    const std::vector<std::string> paths = Mosaicker::findImages(argv[1], true);
    if (paths.empty()) throw std::runtime_error(std::string("There are no pictures in ") + argv[1]);
    fs::create_directories(folder);

    Monitor monitor;
    quarnel::gis::FourCorners area;
    area.initialize(nullptr);
    Mosaicker mosaicker;
    mosaicker.setImageList(paths);
    configure(mosaicker, folder);
    if (const auto result = mosaicker.initialize(&area); result != Mosaicker::SUCCESS) {
        throw std::runtime_error(describe(result));
    }
    mosaicker.add(&monitor);
    runStages(mosaicker, monitor);

    const std::vector<int>& sizes = monitor.getMosaicSizes();
    const auto largest = std::ranges::max_element(sizes);
    moveTilesUp(folder, static_cast<int>(largest - sizes.begin()));
    std::cout << "Tiles: " << (folder / "*.tif").string() << '\n';
    if (sizes.size() > 1) std::cout << "Smaller mosaics: " << (folder / "mosaics").string() << '\n';
    std::cout << *largest << " of " << paths.size() << " images in the largest mosaic\n";
} catch (const std::exception& error) {
    std::cerr << "mosaic_stills: " << error.what() << '\n';
    return 1;
}
