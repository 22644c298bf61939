#pragma once

#include <opencv2/core.hpp>
#include <vector>

namespace quarnel::vision {

/// The places of a match.
struct Pair {
    cv::Point2d reference;
    cv::Point2d current;
};

inline cv::Point2d map(const cv::Matx33d& transform, const cv::Point2d& place) {
    const cv::Point3d mapped = transform * place;
    return cv::Point2d(mapped.x, mapped.y) / mapped.z;
}

inline double errorOf(const cv::Matx33d& transform, const Pair& pair) {
    return cv::norm(map(transform, pair.current) - pair.reference);
}

/// The transform that all pairs give together, and how exactly they do. Those that disagree count
/// for little.
class Consensus {
public:
    /// Improves `start`. As many pairs as `type` says determine a transform.
    Consensus(const cv::Matx33d& start, const std::vector<Pair>& pairs, unsigned int type);

    cv::Matx33d getTransform() const;
    /// The standard error, in pixels, of where a place in the current image is mapped to.
    double getUncertainty(const cv::Point2d& current) const;

private:
    using Elements = cv::Matx<double, 8, 1>;  ///< Of a transform, but for the last.
    using Square = cv::Matx<double, 8, 8>;
    using Slopes = cv::Matx<double, 2, 8>;

    /// How the place that `current` is mapped to follows each element of the transform.
    Slopes slopesAt(const cv::Point2d& current) const;
    bool improve(const std::vector<Pair>& pairs);

    const unsigned int _type;
    Square _freedoms;  ///< The change of the elements with each, as columns; zeros if not free.
    Square _covariance;
    // Both images are measured from the middle of the matches, in units of their spread.
    cv::Matx33d _toUnits;
    cv::Matx33d _transform;
};

}  // namespace quarnel::vision
