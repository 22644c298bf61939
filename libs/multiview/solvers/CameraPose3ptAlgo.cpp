#include "libs/multiview/solvers/CameraPose3ptAlgo.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "libs/checks/Check.h"
#include "libs/multiview/solvers/ProcrustesAnalysis.h"
#include "libs/numerics/linear/QR.h"
#include "libs/numerics/tnl_lapack.h"

namespace CameraPose3ptAlgo {
namespace {

using Triple = std::array<tnl_vector_3, 3>;
using Matrix5 = tnl_matrix_fixed<5, 5>;
using Vector5 = tnl_vector_fixed<5>;

/// A value for each of the pairs (0, 1), (0, 2) and (1, 2).
tnl_vector_3 OfEachPair(const Triple& v, auto measure) {
    return {measure(v[0], v[1]), measure(v[0], v[2]), measure(v[1], v[2])};
}

struct Eigensystem {
    Vector5 real;
    Vector5 imaginary;
    /// As columns. Of a complex pair, the real part and then the imaginary part.
    Eigen::Matrix<double, 5, 5> vectors;
};

/// The three laws of cosines as B v = -s0^2 A v, for the depths s0, s1 = x s0 and s2 = y s0, and
/// v = (1, y, x y, x, x^2).
std::optional<Eigensystem> SolveDistanceEquations(const tnl_vector_3& twiceCosines,
                                                  const tnl_vector_3& squaredSides) {
    const double p = twiceCosines[0], q = twiceCosines[1], r = twiceCosines[2];
    const double a = squaredSides[0], b = squaredSides[1], c = squaredSides[2], e = a + b - c;
    const FixedSizeQR<5> A(Matrix5{{0, p, -2, q - p * r, r},
                                   {q, -2, p, r - p * q, 0},
                                   {p - q * r, r - p * q, q, p * q * r - 2, -q * r},
                                   {r, 0, 0, -p * r, r},
                                   {-2, q, -r, p, 0}});
    const Matrix5 B{{-c * p * q, -(b - c) * p, e, b * p * r + c * q - a * q, -b * r},
                    {-(a - c) * q, e, 0, -b * r, 0},
                    {c * p - b * p + a * q * r, -a * r, 0, e, 0},
                    {-a * r, 0, 0, 0, 0},
                    {e, 0, 0, 0, 0}};
    if (A.singular()) return std::nullopt;
    Eigen::Matrix<double, 5, 5> M;
    for (int column = 0; column < 5; ++column) M.col(column) = A.solve(B.col(column));
    if (!M.allFinite()) return std::nullopt;

    Eigensystem system;
    std::array<double, 20> work;
    int info = 0;
    tnl_lapack<double>::geev('N', 'V', 5, M.data(), 5, system.real.data(), system.imaginary.data(),
                             nullptr, 1, system.vectors.data(), 5, work.data(), work.size(), &info);
    if (info != 0) return std::nullopt;
    return system;
}

/// From whichever entries of the eigenvector are the more precise.
tnl_vector_3 Depths(double eigenvalue, const Vector5& v) {
    const Vector5 size = v.cwiseAbs();
    const bool byX = std::max(size[4], size[2]) >= std::max(size[3], size[1]);
    return std::sqrt(-eigenvalue) * (byX ? tnl_vector_3(1, v[4] / v[3], v[2] / v[3])
                                         : tnl_vector_3(1, v[3] / v[0], v[1] / v[0]));
}

Triple AlongRays(const Triple& rays, const tnl_vector_3& depths) {
    return {depths[0] * rays[0], depths[1] * rays[1], depths[2] * rays[2]};
}

/// Newton's method on the triangle's sides wins back the digits that the eigenproblem loses when
/// the rays are nearly parallel, as those of a long lens are. None when it finds no solution.
std::optional<tnl_vector_3> Polished(tnl_vector_3 depths, const Triple& rays,
                                     const tnl_vector_3& squaredSides) {
    constexpr int kMaxSteps = 20;
    for (int step = 0; step < kMaxSteps && depths.allFinite(); ++step) {
        const Triple X = AlongRays(rays, depths);
        const tnl_vector_3 misfit = OfEachPair(X, SquaredDistance) - squaredSides;
        if (misfit.norm() <= 1e-13 * depths.norm()) return depths;
        const auto slope = [&](int i, int j) { return TwiceDot(X[i] - X[j], rays[i]); };
        const tnl_matrix_3x3 J{{slope(0, 1), slope(1, 0), 0},
                               {slope(0, 2), 0, slope(2, 0)},
                               {0, slope(1, 2), slope(2, 1)}};
        depths -= J.inverse() * misfit;
    }
    return std::nullopt;
}

}  // namespace

bool ComputePoses(tmv_points_2d xIdeal, tmv_points_3d X, std::vector<tmv_camera>& poses) {
    poses.clear();
    QUARNEL_CHECK(xIdeal.size() == 3);
    QUARNEL_CHECK(xIdeal.size() == X.size());
    if (xIdeal.size() < 3 || X.size() < 3) return false;

    // Lengths are in units of the triangle's longest side.
    const double D = std::sqrt(OfEachPair({X[0], X[1], X[2]}, SquaredDistance).maxCoeff());
    const Triple world{X[0] / D, X[1] / D, X[2] / D};
    const tnl_vector_3 squaredSides = OfEachPair(world, SquaredDistance);
    Triple rays;
    for (int i = 0; i < 3; ++i) rays[i] = tmv_homogenize(xIdeal[i]).normalized();

    const auto system = SolveDistanceEquations(OfEachPair(rays, TwiceDot), squaredSides);
    if (!system) return false;
    const double spurious = system->real.cwiseAbs().minCoeff();
    for (int j = 0; j < 5; ++j) {
        if (std::abs(system->real[j]) <= spurious || std::abs(system->imaginary[j]) >= 1e-8) {
            continue;
        }
        const int realPart = system->imaginary[j] < 0 ? j - 1 : j;
        const auto depths =
            Polished(Depths(system->real[j], system->vectors.col(realPart)), rays, squaredSides);
        if (!depths || depths->minCoeff() <= 0) continue;

        tnl_matrix_3x3 R;
        tnl_vector_3 t;
        if (ProcrustesAnalysis::RigidTransform(world, AlongRays(rays, *depths), R, t)) {
            poses.push_back(camera_matrix_compose(R, D * t));
        }
    }
    return !poses.empty();
}

}  // namespace CameraPose3ptAlgo
