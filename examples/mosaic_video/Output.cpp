#include "Output.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <iomanip>

#include "Require.h"

using namespace quarnel;

namespace {

// The bounding box runs between the centres of the outermost pixels, and a world file gives the
// centre of the first.
void writeWorldFile(const vision::Mosaic& mosaic, const std::string& path) {
    gis::GeoCoordinate northWest, southEast;
    mosaic.getBoundingBox().getImageUpperLeft(northWest);
    mosaic.getBoundingBox().getImageLowerRight(southEast);
    const double across = std::remainder(southEast.getLongitude() - northWest.getLongitude(), 360);
    const double down = southEast.getLatitude() - northWest.getLatitude();

    std::ofstream file(path);
    file << std::fixed << std::setprecision(14);
    for (const double term : {across / std::max(mosaic.getWidth() - 1, 1U), 0.0, 0.0,
                              down / std::max(mosaic.getHeight() - 1, 1U), northWest.getLongitude(),
                              northWest.getLatitude()}) {
        file << term << '\n';
    }
    require(file.flush().good(), path, "cannot be written");
}

}  // namespace

std::string saveMosaic(vision::Mosaic& mosaic, const std::string& stem) {
    const std::string picture = stem + ".png", worldFile = stem + ".pgw";
    Image view;
    require(view.assignReference(mosaic.getBaseAddress(), mosaic.getSize(), mosaic.getColorSpace(),
                                 mosaic.getStride(), mosaic.getOrigin()) &&
                view.writePNG(picture),
            picture, "cannot be written");

    const std::string description = picture + ": " + std::to_string(mosaic.getWidth()) + " x " +
                                    std::to_string(mosaic.getHeight());
    if (!mosaic.hasBoundingBox()) {
        std::filesystem::remove(worldFile);  // one from an earlier run would misplace the picture
        return description;
    }
    writeWorldFile(mosaic, worldFile);
    return description + ", georegistered";
}
