/*
 * Each fit writes a block of four linear equations per pair into a SimilaritySystem, adds
 * equations that pin down the frame, and solves the least-squares problem by preconditioned
 * conjugate gradients. align() solves directly for the transforms from the frame to the images.
 * alignWithPositions() solves for the opposite direction, in which an image's origin is simply its
 * translation and can be tied to a position, and inverts at the end. makeRigid() takes the
 * rotations from either result and solves again for the origins.
 */
#include "core/src/vision/mosaic/still/geometry/GlobalAlignment.h"

#include <Eigen/LU>
#include <algorithm>

#include "libs/bundle/tbl_block_matrix.h"
#include "libs/numerics/tnl_implicit_operators.h"
#include "libs/numerics/tnl_pcg_solver.h"

namespace quarnel::vision::sim {
namespace GlobalAlignment {
namespace {

// Against a pair of weight 1, a position missed by 10 units costs (0.1 * 10)^2 = 1, as much as a
// pair missed by 1 unit.
constexpr double kPriorWeight = 0.1;
constexpr double kTolerance = 1e-7;

/// Block Jacobi: the inverses of the diagonal blocks of the normal matrix.
class Precondition : public tnl_symmetric_preconditioner_impl<double> {
public:
    explicit Precondition(const tbl_block_matrix& A) : _inverses(A.n_block_cols()) {
        tbl_diagonal_blocks blocks;
        A.jtwj_diagonal_blocks(tnl_vector::Ones(A.rows()), blocks);
        for (int c = 0; c < std::ssize(blocks); ++c) {
            // An image without equations would have a zero block here, which has no inverse.
            _inverses.set_block(tnl_matrix_4x4(blocks[c]).inverse(), c);
        }
        _inverses.finalise();
    }

    int size() const override { return _inverses.cols(); }

private:
    void do_apply(tnl_const_vector_view x, tnl_vector_view y) const override {
        _inverses.mult(x, y);
    }

    tbl_block_diag_matrix _inverses;
};

/// Equations, four at a time, in the (a, b, tx, ty) of each image's [a b tx; -b a ty; 0 0 1].
class SimilaritySystem {
public:
    SimilaritySystem(int imageCount, std::size_t blockRows)
        : _A(std::make_shared<tbl_block_matrix>(static_cast<int>(blockRows), imageCount)),
          _rightSide(4 * blockRows) {}

    /// M x(image) = value.
    void add(const tnl_matrix_4x4& M, int image, const tnl_vector_4& value) {
        _A->add_block(M, _rows, image);
        // The row advances here, so relate() must add its other block before it calls add().
        _rightSide.segment<4>(4 * _rows++) = value;
    }

    /// weight (M x(image) - x(other)) = weight value.
    void relate(const tnl_matrix_4x4& M, int image, int other, const tnl_vector_4& value,
                double weight) {
        _A->add_block(-weight * tnl_matrix_4x4::Identity(), _rows, other);
        add(weight * M, image, weight * value);
    }

    // Call this once, after all block rows promised to the constructor are added. There are four
    // unknowns per image: 3 images give n = 12 and the minimum of 100 iterations, 50 give n = 200
    // and up to 800.
    std::vector<tnl_matrix_3x3> solve() {
        _A->finalise();
        const int n = _A->cols();
        tnl_vector b(n), x = tnl_vector::Zero(n);
        _A->transpose_mult(_rightSide, b);
        // Each iteration carries the solution one image further, so large sets need many.
        tnl_pcg_solver(n).solve(std::make_shared<tnl_implicit_matrix_AtA_impl<double>>(_A), b, x,
                                std::max(100, 4 * n), kTolerance, Precondition(*_A));
        std::vector<tnl_matrix_3x3> similarities;
        for (int i = 0; i < n; i += 4) {
            similarities.push_back(
                tnl_matrix_3x3{{x[i], x[i + 1], x[i + 2]}, {-x[i + 1], x[i], x[i + 3]}, {0, 0, 1}});
        }
        return similarities;
    }

private:
    std::shared_ptr<tbl_block_matrix> _A;
    tnl_vector _rightSide;
    int _rows = 0;
};

}  // namespace

std::vector<tnl_matrix_3x3> align(int imageCount, std::span<const PairTransform> pairs) {
    SimilaritySystem system(imageCount, pairs.size() + 1);
    for (const auto& [first, second, T, weight] : pairs) {
        // S(second) = T S(first)
        const double c = T(0, 0), s = T(0, 1);
        system.relate(tnl_matrix_4x4{{c, -s, 0, 0}, {s, c, 0, 0}, {0, 0, c, s}, {0, 0, -s, c}},
                      first, second, {0, 0, -T(0, 2), -T(1, 2)}, weight);
    }
    // The pairs fix the images only relative to each other, and where they disagree, a smaller
    // scale lessens their error. This row holds image 0 near the identity, (a, b, tx, ty) = (1, 0,
    // 0, 0), with a weight that grows with the number of pairs pulling on it.
    const auto weight = static_cast<double>(pairs.size());
    system.add(weight * tnl_matrix_4x4::Identity(), 0, {weight, 0, 0, 0});
    return system.solve();
}

std::vector<tnl_matrix_3x3> alignWithPositions(
    std::span<const PairTransform> pairs, std::span<const std::optional<tnl_vector_2>> priors) {
    const int imageCount = static_cast<int>(priors.size());
    SimilaritySystem system(imageCount, pairs.size() + priors.size());
    for (const auto& [first, second, T, weight] : pairs) {
        // Here a similarity maps its image into the frame: S(first) = S(second) T.
        const double c = T(0, 0), s = T(0, 1), x = T(0, 2), y = T(1, 2);
        system.relate(tnl_matrix_4x4{{c, -s, 0, 0}, {s, c, 0, 0}, {x, y, 1, 0}, {y, -x, 0, 1}},
                      second, first, tnl_vector_4::Zero(), weight);
    }
    for (int image = 0; image < imageCount; ++image) {
        // The pair equations have zeros on the right, so the scale comes from the positions alone:
        // with just one, all images would collapse onto it. An image without a position gets a row
        // of zeros, which has no effect but keeps the row count.
        const double weight = priors[image] ? kPriorWeight : 0;
        const tnl_vector_2 q = weight * priors[image].value_or(tnl_vector_2::Zero());
        system.add(tnl_vector_4(0, 0, weight, weight).asDiagonal(), image, {0, 0, q.x(), q.y()});
    }
    std::vector<tnl_matrix_3x3> transforms = system.solve();
    for (tnl_matrix_3x3& S : transforms) S = S.inverse().eval();
    return transforms;
}

std::vector<tnl_matrix_3x3> makeRigid(std::span<const PairTransform> pairs,
                                      std::span<const tnl_matrix_3x3> similarities) {
    const auto rotationOf = [&](int image) -> tnl_matrix_2x2 {
        const tnl_matrix_3x3& S = similarities[image];
        return S.topLeftCorner<2, 2>() / std::hypot(S(0, 0), S(0, 1));
    };
    // Only the translations count: they are the images' origins in the frame.
    const int imageCount = static_cast<int>(similarities.size());
    SimilaritySystem system(imageCount, pairs.size() + 1);
    for (const auto& [first, second, T, weight] : pairs) {
        // T's translation is the first image's origin seen in the second; the transposed rotation
        // turns it into the frame. For T's (10, 0) and a second image with a = 0, b = 1, the first
        // origin lies at (0, 10) from the second.
        const tnl_vector_2 offset = rotationOf(second).transpose() * T.topRightCorner<2, 1>();
        system.relate(tnl_matrix_4x4::Identity(), first, second, {0, 0, offset.x(), offset.y()},
                      weight);
    }
    // Weight 1 is enough here, since moving all origins together changes no pair's error.
    system.add(tnl_matrix_4x4::Identity(), 0, tnl_vector_4::Zero());

    std::vector<tnl_matrix_3x3> transforms = system.solve();
    tnl_vector_2 middle = tnl_vector_2::Zero();
    for (const tnl_matrix_3x3& S : transforms) middle += S.topRightCorner<2, 1>() / imageCount;
    for (int image = 0; image < imageCount; ++image) {
        tnl_matrix_3x3& S = transforms[image];
        S.topLeftCorner<2, 2>() = rotationOf(image);
        // Maps p to R (p + middle - origin), so the mean of the origins becomes the frame's zero
        // point.
        S.topRightCorner<2, 1>() = rotationOf(image) * (middle - S.topRightCorner<2, 1>());
    }
    return transforms;
}

}  // namespace GlobalAlignment

}  // namespace quarnel::vision::sim
