/*
 * Saves mosaics as PNG files, with a world file for each one that has a bounding box. Every file
 * is written under the same temporary name, then listed, then renamed, so save() must finish the
 * picture before it starts on the world file. The next run goes by the list when its constructor
 * clears the folder.
 */
#include "Output.h"

#include <algorithm>
#include <cmath>
#include <iomanip>

#include "Require.h"

using namespace quarnel;
namespace fs = std::filesystem;

namespace {

/// But not what has been changed since.
void removeListed(const fs::path& folder, const fs::path& listName) {
    std::error_code none;
    const auto end = fs::last_write_time(listName, none);
    std::ifstream list(listName);
    for (std::string name; std::getline(list, name);) {
        const fs::path file = folder / fs::path(name).filename();
        // On failure last_write_time() returns the smallest time, which passes the comparison, so
        // `none` has to be looked at too, and after the call.
        if (fs::last_write_time(file, none) <= end && !none) fs::remove(file, none);
    }
}

// The bounding box runs between the centres of the outermost pixels, and a world file gives the
// centre of the first.
void writeWorldFile(const vision::Mosaic& mosaic, const std::string& path) {
    gis::GeoCoordinate northWest, southEast;
    mosaic.getBoundingBox().getImageUpperLeft(northWest);
    mosaic.getBoundingBox().getImageLowerRight(southEast);
    // Takes the short way round where the picture crosses 180 degrees: from 179.9 to -179.9 the
    // difference is -359.8, which becomes 0.2.
    const double across = std::remainder(southEast.getLongitude() - northWest.getLongitude(), 360);
    const double down = southEast.getLatitude() - northWest.getLatitude();

    std::ofstream file(path);
    file << std::fixed << std::setprecision(14);
    // Between 101 pixel centres lie 100 steps, hence the - 1. A single column or row divides by 1
    // instead of 0.
    for (const double term : {across / std::max(mosaic.getWidth() - 1, 1U), 0.0, 0.0,
                              down / std::max(mosaic.getHeight() - 1, 1U), northWest.getLongitude(),
                              northWest.getLatitude()}) {
        file << term << '\n';
    }
    require(file.flush().good(), path, "cannot be written");
}

}  // namespace

OutputFolder::OutputFolder(const fs::path& folder)
    : _folder(folder), _unfinished(folder / ".mosaic_video.part") {
    const fs::path listName = folder / ".mosaic_video";
    // Has to come first, since opening the list for writing empties it.
    removeListed(folder, listName);
    _list.open(listName);
}

OutputFolder::~OutputFolder() {
    std::error_code none;
    fs::remove(_unfinished, none);
}

void OutputFolder::finish(const fs::path& file) {
    // Listed before the rename: a run killed in between leaves a name without a file, which
    // removeListed() passes over, and not a picture that no later run would remove.
    _list << file.filename().string() << '\n' << std::flush;
    require(_list.good(), _folder / ".mosaic_video", "cannot be written");
    fs::rename(_unfinished, file);
}

std::string OutputFolder::save(vision::Mosaic& mosaic) {
    const std::string stem = "mosaic_" + std::to_string(_count++);
    const std::string picture = _folder / (stem + ".png"), worldFile = _folder / (stem + ".pgw");
    fs::remove(worldFile);  // any that is there would misplace the picture
    Image view;
    require(view.assignReference(mosaic.getBaseAddress(), mosaic.getSize(), mosaic.getColorSpace(),
                                 mosaic.getStride(), mosaic.getOrigin()) &&
                view.writePNG(_unfinished),
            picture, "cannot be written");
    finish(picture);
    if (mosaic.hasBoundingBox()) {
        writeWorldFile(mosaic, _unfinished);
        finish(worldFile);
    }
    return picture + ": " + std::to_string(mosaic.getWidth()) + " x " +
           std::to_string(mosaic.getHeight()) + (mosaic.hasBoundingBox() ? ", georegistered" : "");
}
