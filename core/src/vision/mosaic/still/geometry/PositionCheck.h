#pragma once

#include <optional>
#include <span>
#include <vector>

#include "core/src/vision/mosaic/still/geometry/GlobalAlignment.h"

namespace quarnel::vision::sim {

/// Where the cameras were, in a frame whose axes turn like those of an image.
using CameraPlaces = std::vector<std::optional<tnl_vector_2>>;

/// Compares how pairs and positions place the cameras. Lengths are in image widths.
class PositionCheck {
public:
    PositionCheck(std::span<const PairTransform> pairs, const CameraPlaces& places);

    /// The positions, less those that no pair confirms while some agree on another place. None if
    /// too few are left to compare.
    const CameraPlaces& getSoundPlaces() const { return _places; }

    /// How far a pair puts one camera from its position; 0 unless both have a sound one.
    double getError(const PairTransform& pair) const;

private:
    /// Another image's centre, as an image sees it.
    struct Sighting {
        int image;
        tnl_vector_2 offset;
    };

    /// From the frame of the positions to that of an image: the turn that most sightings confirm.
    tnl_matrix_2x2 findTurn(int image) const;
    /// From where the sighting should be to where it is, in the frame of the positions.
    tnl_vector_2 measureError(int observer, const Sighting& sighting) const;
    bool isContradicted(int image) const;

    CameraPlaces _places;
    /// Image widths in a unit of the positions.
    double _scale = 0;
    /// These two by image.
    std::vector<std::vector<Sighting>> _sightings;
    std::vector<tnl_matrix_2x2> _turns;
};

}  // namespace quarnel::vision::sim
