#include "capture/tracking/reconstruction/ExpressionFit.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <limits>
#include <set>

#include "capture/data/DataManager.h"
#include "capture/project/EigenViews.h"
#include "libs/numerics/tnl_median.h"
#include "libs/parallel/ForEach.h"

namespace Fenra {
namespace {

constexpr double kPixelTolerance = 3;  // of a place's projections
constexpr double kFurthestMove = 30;   // millimetres that a place may be off the face
constexpr double kHeadBarRadius = 3;   // millimetres around its dots, which are no places
constexpr double kOnPlace = 0.3;       // of the markers' spacing

/// One camera's detections, as it would show them without distortion.
struct VView {
    Eigen::Matrix<double, 3, 4> m_Camera;
    std::vector<Eigen::Vector2d> m_Pixels;
    std::vector<Eigen::Vector3d> m_Rays{};
    Eigen::Vector3d m_Centre{};

    void FindRays() {
        const Eigen::Matrix3d inverse = m_Camera.leftCols<3>().inverse();
        m_Centre = -inverse * m_Camera.col(3);
        for (const Eigen::Vector2d& pixel : m_Pixels) {
            m_Rays.push_back((inverse * pixel.homogeneous()).normalized());
        }
    }

    double DistanceTo(std::size_t detection, const Eigen::Vector3d& place) const {
        return ((m_Camera * place.homogeneous()).hnormalized() - m_Pixels[detection]).norm();
    }

    std::size_t Nearest(const Eigen::Vector3d& place) const {
        const Eigen::Vector2d pixel = (m_Camera * place.homogeneous()).hnormalized();
        const auto distance = [&](const Eigen::Vector2d& p) { return (p - pixel).squaredNorm(); };
        return std::ranges::min_element(m_Pixels, {}, distance) - m_Pixels.begin();
    }
};

/// A point in space, and the detections (view, index) that may show it.
struct VPlace {
    Eigen::Vector3d m_Position;
    std::vector<std::pair<std::size_t, std::size_t>> m_Detections{};
    double m_Error = 0;
};

std::vector<VView> ReadViews(const VDataManager& project, FrameId frame, bool onlyFree) {
    std::vector<VView> views;
    for (const SensorId sensor : project.GetSensorIds()) {
        TMatrix3x4 camera;
        VRadialDistortion lens;
        if (!project.GetCameraAt(sensor, frame, GlobalStructureId, camera) ||
            !project.GetSensorCalibration(sensor, lens)) {
            continue;
        }
        VView view{AsEigen(camera), {}};
        TDetectionMap blobs = project.GetDetectionsForImage(frame, sensor);
        if (onlyFree) project.GetUntrackedDetections(frame, sensor, blobs);
        for (const auto& [index, blob] : blobs) {
            Eigen::Vector2d& pixel = view.m_Pixels.emplace_back();
            lens.Correct(blob.x, blob.y, pixel.x(), pixel.y());
        }
        view.FindRays();
        if (!view.m_Pixels.empty()) views.push_back(std::move(view));
    }
    return views;
}

double DistanceToNearest(const std::vector<TVector3>& points, const Eigen::Vector3d& place) {
    double nearest = std::numeric_limits<double>::infinity();
    for (const TVector3& point : points) {
        nearest = std::min(nearest, (AsEigen(point) - place).norm());
    }
    return nearest;
}

/// The middle of the shortest line between two rays.
Eigen::Vector3d Meet(const VView& a, std::size_t i, const VView& b, std::size_t j) {
    const Eigen::Vector3d &u = a.m_Rays[i], &v = b.m_Rays[j], w = a.m_Centre - b.m_Centre;
    const double cosine = u.dot(v), squaredSine = 1 - cosine * cosine;
    const double alongU = (cosine * v.dot(w) - u.dot(w)) / squaredSine;
    const double alongV = (v.dot(w) - cosine * u.dot(w)) / squaredSine;
    return (a.m_Centre + alongU * u + b.m_Centre + alongV * v) / 2;
}

std::vector<VPlace> ListPlaces(const std::vector<VView>& views, const auto& isOnFace) {
    std::vector<VPlace> places;
    const auto add = [&](std::size_t a, std::size_t i, std::size_t b, std::size_t j) {
        VPlace place{Meet(views[a], i, views[b], j)};
        const auto isShown = [&](std::size_t view, std::size_t detection) {
            return views[view].DistanceTo(detection, place.m_Position) < kPixelTolerance;
        };
        if (!isShown(a, i) || !isShown(b, j) || !isOnFace(place.m_Position)) return;
        for (std::size_t view = 0; view < views.size(); ++view) {
            const std::size_t detection = view == a   ? i
                                          : view == b ? j
                                                      : views[view].Nearest(place.m_Position);
            if (!isShown(view, detection)) continue;
            place.m_Detections.emplace_back(view, detection);
            place.m_Error += views[view].DistanceTo(detection, place.m_Position);
        }
        place.m_Error /= static_cast<double>(place.m_Detections.size());
        places.push_back(std::move(place));
    };
    for (std::size_t b = 1; b < views.size(); ++b) {
        for (std::size_t a = 0; a < b; ++a) {
            for (std::size_t i = 0; i < views[a].m_Pixels.size(); ++i) {
                for (std::size_t j = 0; j < views[b].m_Pixels.size(); ++j) add(a, i, b, j);
            }
        }
    }
    return places;
}

/// Leaves each detection to one place: that on which the most cameras agree, and best.
std::vector<TVector3> ChoosePlaces(std::vector<VPlace> places) {
    std::ranges::sort(places, {}, [](const VPlace& place) {
        return std::pair(-std::ssize(place.m_Detections), place.m_Error);
    });
    std::set<std::pair<std::size_t, std::size_t>> taken;
    std::vector<TVector3> chosen;
    for (const VPlace& place : places) {
        const auto isTaken = [&](const auto& detection) { return taken.contains(detection); };
        if (std::ranges::any_of(place.m_Detections, isTaken)) continue;
        taken.insert(place.m_Detections.begin(), place.m_Detections.end());
        chosen.push_back(ToArray(place.m_Position));
    }
    return chosen;
}

Eigen::MatrixXd ToColumns(const std::vector<TVector3>& points) {
    Eigen::MatrixXd columns(3, points.size());
    for (std::size_t i = 0; i < points.size(); ++i) columns.col(i) = AsEigen(points[i]);
    return columns;
}

Eigen::MatrixXd SquaredDistances(const Eigen::MatrixXd& a, const Eigen::MatrixXd& b) {
    Eigen::MatrixXd distances(a.cols(), b.cols());
    for (Eigen::Index j = 0; j < b.cols(); ++j) {
        distances.col(j) = (a.colwise() - b.col(j)).colwise().squaredNorm();
    }
    return distances;
}

/// The median distance from a point to its nearest neighbour.
double Spacing(Eigen::MatrixXd squaredDistances) {
    squaredDistances.diagonal().setConstant(std::numeric_limits<double>::infinity());
    const Eigen::VectorXd nearest = squaredDistances.colwise().minCoeff();
    return std::sqrt(tnl_median(std::vector<double>(nearest.begin(), nearest.end())));
}

/// Scales the rows and columns so that each sums up to one, less what is left to having no partner.
void ShareOut(Eigen::MatrixXd& likelihoods, double noPartner) {
    constexpr int kRounds = 20;
    Eigen::ArrayXd rows = Eigen::ArrayXd::Ones(likelihoods.rows());
    Eigen::ArrayXd columns = Eigen::ArrayXd::Ones(likelihoods.cols());
    for (int round = 0; round < kRounds; ++round) {
        rows = ((likelihoods * columns.matrix()).array() + noPartner).inverse();
        columns = ((likelihoods.transpose() * rows.matrix()).array() + noPartner).inverse();
    }
    likelihoods = rows.matrix().asDiagonal() * likelihoods * columns.matrix().asDiagonal();
}

struct VBend {
    Eigen::MatrixXd m_Face;
    double m_NoPartner;  ///< With which it was found.
    double m_Cost;       ///< Of markers that lie on no place, places without a marker, and bending.
};

/// Registration with soft assignments, which harden as the search narrows (Chui and Rangarajan,
/// 2003), by the smooth displacements of coherent point drift (Myronenko and Song, 2010).
///
/// `noPartner` is the likelihood that a marker is hidden, where that of a place right there is 1.
/// In units of the markers' spacing, `reach` is that of one marker's pull on its neighbours, and
/// `firstWidth` that of the search at its start.
VBend Bend(const Eigen::MatrixXd& face, const Eigen::MatrixXd& places, double noPartner,
           double reach, double firstWidth) {
    constexpr double kLastWidth = 0.1, kNarrowing = 0.93;
    constexpr double kStiffness = 2;
    constexpr int kStepsPerWidth = 5;
    constexpr double kCostOfBending = 0.3;

    const Eigen::MatrixXd apart = SquaredDistances(face, face);
    const double squaredSpacing = std::pow(Spacing(apart), 2);
    const Eigen::MatrixXd pull = (apart / (-2 * reach * reach * squaredSpacing)).array().exp();

    Eigen::MatrixXd bent = face, forces;
    for (double width = firstWidth; width > kLastWidth; width *= kNarrowing) {
        for (int step = 0; step < kStepsPerWidth; ++step) {
            Eigen::MatrixXd shares =
                (SquaredDistances(bent, places) / (-2 * width * width * squaredSpacing))
                    .array()
                    .exp();
            ShareOut(shares, noPartner);
            const Eigen::VectorXd weights = shares.rowwise().sum();
            Eigen::MatrixXd system = weights.asDiagonal() * pull;
            system.diagonal().array() += kStiffness * width * width;
            const Eigen::MatrixXd wanted =
                shares * places.transpose() - weights.asDiagonal() * face.transpose();
            forces = system.partialPivLu().solve(wanted);
            bent = face + (pull * forces).transpose();
        }
    }
    const auto countMisses = [&](const Eigen::VectorXd& squaredDistances) {
        return (squaredDistances.array() / (kOnPlace * kOnPlace * squaredSpacing)).min(1).sum();
    };
    const Eigen::MatrixXd distances = SquaredDistances(bent, places);
    const double misses =
        countMisses(distances.rowwise().minCoeff()) + countMisses(distances.colwise().minCoeff());
    // Bending onto others' places spares misses too, the more of these there are for each marker.
    const double bending =
        forces.cwiseProduct(pull * forces).sum() / squaredSpacing * places.cols() / face.cols();
    return {bent, noPartner, misses + kCostOfBending * bending};
}

}  // namespace

double FindSpacing(const std::vector<TVector3>& i_Points) {
    const Eigen::MatrixXd points = ToColumns(i_Points);
    return i_Points.empty() ? 0 : Spacing(SquaredDistances(points, points));
}

std::vector<TVector3> BendOnto(const std::vector<TVector3>& i_Face,
                               const std::vector<TVector3>& i_Places) {
    // Who expects no hidden markers follows the greatest changes, but pulls the neighbours of a
    // hidden region into it.
    constexpr std::array kNoPartner{0.01, 0.1, 1.0};  // from all in sight to many hidden
    if (i_Face.size() < 2 || i_Places.empty() || FindSpacing(i_Face) == 0) return i_Face;
    const Eigen::MatrixXd face = ToColumns(i_Face), places = ToColumns(i_Places);
    std::array<VBend, kNoPartner.size()> bends;
    quarnel::parallel::forEach(bends.size(), bends.size(), [&](std::size_t i) {
        bends[i] = Bend(face, places, kNoPartner[i], /*reach=*/2, /*firstWidth=*/0.8);
    });
    const VBend& whole = *std::ranges::min_element(bends, {}, &VBend::m_Cost);
    // Lips that part leave a dot or two behind, which a second, more supple bend takes along.
    const VBend bend =
        Bend(whole.m_Face, places, whole.m_NoPartner, /*reach=*/1.5, /*firstWidth=*/0.4);
    std::vector<TVector3> result;
    for (Eigen::Index i = 0; i < bend.m_Face.cols(); ++i) {
        result.push_back(ToArray(Eigen::Vector3d(bend.m_Face.col(i))));
    }
    return result;
}

std::vector<TVector3> FindPlaces(const VDataManager& i_Project, FrameId i_Frame,
                                 const std::vector<TVector3>& i_Face, bool i_OnlyFree) {
    std::vector<TVector3> headBar;
    for (const auto& row : i_Project.GetDatabase()->GetHeadBarPoints().rows) {
        headBar.push_back(row.value);
    }
    const auto isOnFace = [&](const Eigen::Vector3d& place) {
        return DistanceToNearest(i_Face, place) < kFurthestMove &&
               DistanceToNearest(headBar, place) > kHeadBarRadius;
    };
    return ChoosePlaces(ListPlaces(ReadViews(i_Project, i_Frame, i_OnlyFree), isOnFace));
}

std::optional<std::vector<TVector3>> FitExpression(const VDataManager& i_Project, FrameId i_Frame,
                                                   const std::vector<TVector3>& i_Face) {
    const Eigen::MatrixXd face = ToColumns(i_Face);
    if (face.cols() < 2 || !face.allFinite()) return std::nullopt;
    const std::vector<TVector3> places =
        FindPlaces(i_Project, i_Frame, i_Face, /*i_OnlyFree=*/false);
    std::vector<TVector3> bent = BendOnto(i_Face, places);

    const double tolerance = kOnPlace * Spacing(SquaredDistances(face, face));
    const auto fitted = std::ranges::count_if(bent, [&](const TVector3& position) {
        return DistanceToNearest(places, AsEigen(position)) < tolerance;
    });
    if (2 * fitted < std::ssize(bent)) return std::nullopt;
    return bent;
}

}  // namespace Fenra
