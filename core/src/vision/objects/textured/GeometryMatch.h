#pragma once

#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "core/src/vision/objects/Plane.h"
#include "quarnel/vision/TexturedObject.h"

/// The search for the placement of an object on which most of its points agree.
namespace quarnel::vision::objects {

using TexturePoint = TexturedObject::PointStruct;

/// `Feature::getType` of the two kinds of points.
inline constexpr unsigned int kCorner = 0;
inline constexpr unsigned int kBlob = 1;

/// Takes offsets from an object's centre to positions in a frame.
struct Placement {
    Vector centre;
    double angle = 0;  ///< Anticlockwise on a screen.
    double scale = 1;

    Vector operator()(const Vector& offset) const;
};

struct GeometryMatch {
    struct Pair {
        TexturePoint* point;
        const TexturePoint* candidate;
    };

    std::vector<Pair> pairs;
    double score = 0;
    double spread = std::numeric_limits<double>::max();  ///< The sum of the pairs' errors.
    Placement placement;
};

struct SimilarityLimits {
    double rotation;
    double scaleChange;
    double pointError;
};

/// The points that have a candidate within a pixel of where `placement` puts them.
GeometryMatch matchAt(const Placement& placement, std::span<TexturePoint* const> points);
/// Tries the placement that each candidate implies, and then lets those that agree turn and scale
/// the best.
GeometryMatch matchTranslation(std::span<TexturePoint* const> points);
/// Tries the placement that each two candidates imply. Failing that, gives the candidate with the
/// least error, without a score.
GeometryMatch matchSimilarity(std::span<TexturePoint* const> points,
                              const SimilarityLimits& limits);

/// The placement that takes two points to their candidates. Nothing for upright or empty segments,
/// half turns and extreme scales.
std::optional<Placement> getSimilarityTransform(const GeometryMatch::Pair& first,
                                                const GeometryMatch::Pair& second);

}  // namespace quarnel::vision::objects
