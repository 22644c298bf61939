#pragma once

#include <fstream>
#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/gis/EGM.h"

namespace quarnel::gis {

/// Reads the EGM96 15-minute grid: 721 rows from the north pole, each of 1440 big-endian 16-bit
/// heights in centimetres from Greenwich eastwards. For one thread at a time.
class QUARNEL_API EGM96 : public EGM {
public:
    /// Opens the grid file, in place of any other.
    bool initialize(const std::string& path);

    /// Interpolates between the four nodes around the position, or else takes the one to the west
    /// and towards the equator.
    bool getHeight(double& height, double latitude, double longitude, bool interpolate) override;

private:
    std::optional<double> readHeight(double latitude, double longitude);
    std::optional<double> interpolateAlongParallel(double latitude, double longitude);

    std::ifstream _stream;
};

}  // namespace quarnel::gis
