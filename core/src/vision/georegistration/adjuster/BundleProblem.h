#pragma once

#include <vector>

#include "core/src/vision/georegistration/adjuster/Residuals.h"

namespace Halvor {

/// The length of residual from which a robust term's cost grows only linearly.
inline constexpr double kHuberThreshold = 1.5;

enum class TermKind { Observation, TiePoint, Focal, Angle, Height, Bias };

/// The unknowns of a bundle adjustment, and what is known about them.
struct BundleProblem {
    struct Camera {
        double fx, fy, cx, cy;
        Vector3 centre;
        Quaternion rotation;
        std::array<double, 1> zoom;  ///< The logarithm of a factor on fx and fy.
        bool isFixed;
    };
    struct Point {
        Vector3 position;
        bool isFixed;
    };
    struct Observation {
        int camIdx, ptIdx;
        double x, y;  ///< From the principal point.
        double sigma;
        bool useRobustLoss;
    };
    template <class Mean, class Sigma = Mean>
    struct Prior {
        int index;
        Mean mean;
        Sigma sigma;
        bool useRobustLoss;
    };

    std::vector<Camera> cameras;
    std::vector<Point> points;
    std::vector<Point> tiePoints;
    Quaternion angleBias = kIdentity;
    bool estimateAngleBias = false;

    std::vector<Observation> observations;
    std::vector<Observation> tieObservations;
    std::vector<Prior<double>> focalPriors;
    std::vector<Prior<Quaternion, Vector3>> anglePriors;
    std::vector<Prior<double>> heightPriors;

    /// Calls `visit(kind, index, useRobustLoss, functor, parameter blocks...)` for each term of the
    /// cost. `index` is that of the term's point, or else of its camera.
    template <class Visitor>
    void forEachTerm(Visitor visit) {
        constexpr double kBiasSigma = 0.05;

        const auto observe = [&](TermKind kind, const Observation& seen, Point& point) {
            Camera& camera = cameras[seen.camIdx];
            visit(
                kind, seen.ptIdx, seen.useRobustLoss,
                ReprojectionError{seen.x, seen.y, seen.sigma, camera.fx, camera.fy, camera.centre},
                camera.zoom, camera.rotation, point.position);
        };
        for (const auto& seen : observations) {
            observe(TermKind::Observation, seen, points[seen.ptIdx]);
        }
        for (const auto& seen : tieObservations) {
            observe(TermKind::TiePoint, seen, tiePoints[seen.ptIdx]);
        }
        for (const auto& [i, mean, sigma, robust] : focalPriors) {
            visit(TermKind::Focal, i, robust, FocalPrior{cameras[i].fx, mean, sigma},
                  cameras[i].zoom);
        }
        for (const auto& [i, mean, sigma, robust] : anglePriors) {
            visit(TermKind::Angle, i, robust, AnglePriorWithGlobalBias{mean, sigma},
                  cameras[i].rotation, angleBias);
        }
        visit(TermKind::Bias, 0, false, AnglePrior{kIdentity, {kBiasSigma, kBiasSigma, kBiasSigma}},
              angleBias);
        for (const auto& [i, mean, sigma, robust] : heightPriors) {
            visit(TermKind::Height, i, robust, HeightPrior{mean, sigma}, points[i].position);
        }
    }
};

}  // namespace Halvor
