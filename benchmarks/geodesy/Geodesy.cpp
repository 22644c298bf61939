// Geodetic to east-north-up about one origin, against GeographicLib.

#include "quarnel/gis/Geodesy.h"

#include <GeographicLib/LocalCartesian.hpp>
#include <random>
#include <vector>

#include "benchmarks/support/Bench.h"

int main() {
    using namespace quarnel;

    const gis::GeoCoordinate origin(45, 7, 2500);
    // The fixed seed gives the same points on every run.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> unit(-1, 1);
    std::vector<gis::GeoCoordinate> points(500'000);
    // Points lie within one degree of the origin and between -500 and 500 in altitude, so all are
    // well below the origin's 2500.
    for (auto& point : points) point.set(45 + unit(random), 7 + unit(random), 500 * unit(random));

    const auto ours = [&] {
        for (const auto& point : points) {
            // Nothing else uses the result, so without this the optimizer could drop the work.
            bench::keep(gis::Geodesy::convertEllipsoidGeodeticToENU(origin, point));
        }
    };
    const auto peer = [&] {
        // The peer prepares the origin once for the whole run, whereas our function is handed the
        // origin with every point.
        const GeographicLib::LocalCartesian frame(origin.getLatitude(), origin.getLongitude(),
                                                  origin.getAltitude());
        double enu[3];
        for (const auto& point : points) {
            frame.Forward(point.getLatitude(), point.getLongitude(), point.getAltitude(), enu[0],
                          enu[1], enu[2]);
            bench::keep(enu);
        }
    };
    const bench::Timing timing = bench::compare(ours, peer);
    // Over 500,000 points, 0.05 s makes 100 ns a point.
    bench::report("geodesy", timing.ratio(),
                  "geodetic to ENU: %.0f ns a point, GeographicLib %.0f ns",
                  timing.ours * 1e9 / points.size(), timing.peer * 1e9 / points.size());
}
