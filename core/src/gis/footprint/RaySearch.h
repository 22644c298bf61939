#pragma once

#include "quarnel/gis/FourCorners.h"

namespace quarnel::gis {

/// Finds where one ray from the camera meets the ground, by probing its height above the ground.
class FourCorners::RaySearch {
public:
    /// `ray` is a unit NED vector.
    RaySearch(const FourCorners& footprint, const Point<double>& ray);

    PositionStruct run();

private:
    enum AlgorithmResultEnum { SEARCH_FAILED = 0, SEARCH_NOT_FOUND = 1, SEARCH_FOUND = 2 };

    /// A point of the ray.
    struct Probe {
        double range;
        double height;  ///< Above the ground.
        GeoCoordinate location;
    };

    bool search();
    bool findFirstSlope();
    AlgorithmResultEnum linearSearch();
    bool converge();
    bool binarySearch();
    bool searchWholeRange();

    /// By how much the ray nears ground that rises at `slope`, for each metre.
    double closingRate(double slope) const;
    Probe probe(double range) const;
    Probe cameraProbe() const;
    /// False when the height jumps in a way that no real terrain does.
    bool advance(double step);
    bool isPlausibleStep() const;
    bool isLargeStep() const;
    bool hasCrossedGround() const;
    bool isOutOfRange() const;
    /// True when the current probe is close to the ground, or could be moved there.
    bool settle();
    void refine();

    const Settings& _settings;
    const Camera& _camera;
    const Geodesy& _earth;
    const Geodesy::VerticalDatumEnum _datum;
    const Point<double> _ray;

    Probe _previous;
    Probe _current;
    double _step = 0;  ///< From the previous probe to the current one.
};

}  // namespace quarnel::gis
