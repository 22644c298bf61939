#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace quarnel::gis {

/// The EGM2008 2.5-minute grid in GEOTRANS's file, interpolated as GEOTRANS does it. Its own reader
/// is not used, because it takes the folder only from the environment. For one thread at a time.
class GeoidGrid {
public:
    /// Null, with the reason logged, on failure. Unless `fullGrid`, the file is read as needed.
    static std::unique_ptr<GeoidGrid> load(const std::string& folder, bool fullGrid);
    std::unique_ptr<GeoidGrid> clone() const { return std::make_unique<GeoidGrid>(*this); }

    /// These log a failure, and leave `height` as it was.
    bool convertToGeoidHeight(double& height, double latitude, double longitude);
    bool convertToEllipsoidHeight(double& height, double latitude, double longitude);

private:
    /// A rectangle of the file's posts, whose rows run from the north and columns from the west.
    struct Area {
        int row = 0;
        int column = 0;
        int rows = 0;
        int columns = 0;

        bool contains(const Area& other) const;
    };

    bool readHeader();
    bool readPosts(const Area& area);
    bool readPostsAround(const Area& window);
    std::optional<double> interpolate(double latitude, double longitude);
    std::optional<double> getUndulation(double latitude, double longitude, const char* method,
                                        const char* failure);

    std::string _path;
    int _padding = 0;  ///< Posts beyond the poles, and beyond 0 and 360 degrees.
    double _latitudeSpacing = 0;
    double _longitudeSpacing = 0;
    Area _whole;
    Area _loaded;
    std::shared_ptr<const std::vector<float>> _posts;
};

}  // namespace quarnel::gis
