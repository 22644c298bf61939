#pragma once

#include <memory>
#include <optional>
#include <string>

namespace MSP {
class Egm2008GeoidGrid;
}

namespace quarnel::gis {

/// The EGM2008 2.5-minute grid, as GEOTRANS reads and interpolates it. For one thread at a time.
class GeoidGrid {
public:
    /// Null, with the reason logged, on failure.
    static std::unique_ptr<GeoidGrid> load(const std::string& folder, bool fullGrid);
    std::unique_ptr<GeoidGrid> clone() const;

    explicit GeoidGrid(std::unique_ptr<MSP::Egm2008GeoidGrid> grid);
    ~GeoidGrid();

    /// These log a failure, and leave `height` as it was.
    bool convertToGeoidHeight(double& height, double latitude, double longitude);
    bool convertToEllipsoidHeight(double& height, double latitude, double longitude);

private:
    std::optional<double> getUndulation(double latitude, double longitude, const char* method,
                                        const char* failure);

    std::unique_ptr<MSP::Egm2008GeoidGrid> _grid;
};

}  // namespace quarnel::gis
