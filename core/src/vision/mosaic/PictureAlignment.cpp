#include "core/src/vision/mosaic/PictureAlignment.h"

#include <Eigen/Cholesky>
#include <Eigen/LU>
#include <cmath>
#include <limits>
#include <opencv2/imgproc.hpp>
#include <vector>

namespace quarnel::vision::mosaic {
namespace {

constexpr double kUndetermined = std::numeric_limits<double>::infinity();

/// A grey level so low that it stays negative wherever it has any part in a pixel.
constexpr float kOutside = -1e6F;

constexpr int kParameters = 8;
using Vector = Eigen::Matrix<double, kParameters, 1>;
using Square = Eigen::Matrix<double, kParameters, kParameters>;

/// Pixels are summed in blocks, over which the motion hardly differs.
constexpr int kBlock = 16;
/// Errors of coding reach over several blocks, so that the scatter is taken between cells of them.
constexpr int kCellsAcross = 8;

/// What the pixels of a block tell of its motion: `information * motion = evidence`.
struct Block {
    Eigen::Matrix2d information = Eigen::Matrix2d::Zero();
    Eigen::Vector2d evidence = Eigen::Vector2d::Zero();
    double contrast = 0;    ///< The sum of both pictures' variances,
    double difference = 0;  ///< and that of their difference, which is as much for unlike ones.
};

/// By how many grey levels neighbouring pixels differ.
void findSlopes(const cv::Mat& image, cv::Mat& alongX, cv::Mat& alongY) {
    constexpr double kSobelGain = 8;
    cv::Sobel(image, alongX, CV_32F, 1, 0, 3, 1 / kSobelGain);
    cv::Sobel(image, alongY, CV_32F, 0, 1, 3, 1 / kSobelGain);
}

/// Gauss-Newton steps over the derivatives of one picture (Baker and Matthews, "Lucas-Kanade 20
/// Years On"). Parameters are in pixels at the left and right edge of the region.
class Aligner {
public:
    /// `hidden` is not 0 where `to` must not be used; it may be empty.
    Aligner(const cv::Mat& from, const cv::Mat& to, const cv::Mat& usable, const cv::Mat& hidden,
            AlignmentBuffers& buffers)
        : _reach(from.cols / 2.0),
          _usable(usable),
          _from(buffers.from),
          _alongX(buffers.alongX),
          _alongY(buffers.alongY),
          _to(buffers.to),
          _warped(buffers.warped) {
        from.convertTo(_from, CV_32F);
        cv::GaussianBlur(_from, _from, {3, 3}, 0);
        findSlopes(_from, _alongX, _alongY);
        to.convertTo(_to, CV_32F);
        cv::GaussianBlur(_to, _to, {3, 3}, 0);
        if (!hidden.empty()) _to.setTo(kOutside, hidden);
    }

    /// `H` leads from pixels of the region into all of `to`.
    PictureAlignment refine(tnl_matrix_3x3 H) {
        constexpr int kMostSteps = 8;
        constexpr double kSmallestStep = 0.02;
        for (int i = 0; i < kMostSteps; ++i) {
            compare(H);
            if (!solve()) return {H, kUndetermined, kUndetermined};
            H *= motion(_step).inverse();
            if (_step.cwiseAbs().maxCoeff() < kSmallestStep) break;
        }
        Block all;
        for (const Block& block : _blocks) {
            all.information += block.information;
            all.contrast += block.contrast;
            all.difference += block.difference;
        }
        // Noise has slopes too, but only those that both pictures share are information.
        const double likeness = std::max(0.0, 1 - all.difference / all.contrast);
        return {H, uncertainty() / likeness, std::sqrt(all.difference / all.information.trace()),
                likeness};
    }

private:
    /// How the motion of a place depends on the parameters.
    Eigen::Matrix<double, 2, kParameters> derivatives(double x, double y) const {
        const double u = x / _reach - 1, v = (y - _from.rows / 2.0) / _reach;
        return Eigen::Matrix<double, 2, kParameters>{{u, v, 1, 0, 0, 0, -u * u, -u * v},
                                                     {0, 0, 0, u, v, 1, -u * v, -v * v}};
    }

    tnl_matrix_3x3 motion(const Vector& p) const {
        const tnl_matrix_3x3 centred{{_reach, 0, _reach}, {0, _reach, _from.rows / 2.0}, {0, 0, 1}};
        const tnl_matrix_3x3 change{{p[0], p[1], p[2]}, {p[3], p[4], p[5]}, {p[6], p[7], 0}};
        return centred * (tnl_matrix_3x3::Identity() + change / _reach) * centred.inverse();
    }

    void compare(const tnl_matrix_3x3& H) {
        const cv::Matx33d map(H(0, 0), H(0, 1), H(0, 2), H(1, 0), H(1, 1), H(1, 2), H(2, 0),
                              H(2, 1), H(2, 2));
        cv::warpPerspective(_to, _warped, map, _from.size(),
                            cv::INTER_LINEAR | cv::WARP_INVERSE_MAP, cv::BORDER_CONSTANT, kOutside);
        _blocks.clear();
        for (int y = 0; y + kBlock <= _from.rows; y += kBlock) {
            for (int x = 0; x + kBlock <= _from.cols; x += kBlock) {
                _blocks.push_back(compareBlock(x, y));
            }
        }
    }

    /// Leaves out the block's mean error, which may come from a change of brightness.
    Block compareBlock(int left, int top) const {
        using Row = Eigen::Array<float, kBlock, 1>;
        constexpr float kOutlier = 12;  // grey levels
        Row n = Row::Zero(), sx = n, sy = n, se = n, sxx = n, sxy = n, syy = n, sxe = n, sye = n,
            sf = n, sff = n, sww = n, see = n;
        for (int y = top; y < top + kBlock; ++y) {
            const auto row = [&](const cv::Mat& image) {
                return Eigen::Map<const Row>(image.ptr<float>(y) + left);
            };
            const Row here = row(_from), warped = row(_warped), error = warped - here;
            const Row weight =
                (warped >= 0).select(row(_usable), 0.0F) * (kOutlier / error.abs().max(kOutlier));
            const Row gx = row(_alongX), gy = row(_alongY), wx = weight * gx, wy = weight * gy;
            n += weight;
            sx += wx;
            sy += wy;
            se += weight * error;
            sxx += wx * gx;
            sxy += wx * gy;
            syy += wy * gy;
            sxe += wx * error;
            sye += wy * error;
            sf += weight * here;
            sff += weight * here * here;
            sww += weight * warped * warped;
            see += weight * error * error;
        }
        const double count = n.sum();
        if (count < kBlock) return {};
        const Eigen::Vector2d slope(sx.sum(), sy.sum());
        Block block;
        block.information << sxx.sum(), sxy.sum(), sxy.sum(), syy.sum();
        block.information -= slope * slope.transpose() / count;
        block.evidence = Eigen::Vector2d(sxe.sum(), sye.sum()) - slope * (se.sum() / count);
        const double meanHere = sf.sum() / count, meanError = se.sum() / count;
        const double meanWarped = meanHere + meanError;
        block.contrast =
            sff.sum() + sww.sum() - count * (meanHere * meanHere + meanWarped * meanWarped);
        block.difference = see.sum() - count * meanError * meanError;
        return block;
    }

    /// Calls `visit(block, derivatives, cell)` for each block.
    void forEachBlock(auto visit) const {
        const int across = _from.cols / kBlock;
        const int cellSize = std::max(1, (across + kCellsAcross - 1) / kCellsAcross);
        for (int i = 0; i < std::ssize(_blocks); ++i) {
            const int x = i % across, y = i / across;
            visit(_blocks[i], derivatives((x + 0.5) * kBlock, (y + 0.5) * kBlock),
                  y / cellSize * kCellsAcross + x / cellSize);
        }
    }

    bool solve() {
        Square information = Square::Zero();
        Vector evidence = Vector::Zero();
        forEachBlock([&](const Block& block, const auto& J, int /*cell*/) {
            information += J.transpose() * block.information * J;
            evidence += J.transpose() * block.evidence;
        });
        _solver.compute(information);
        if (_solver.info() != Eigen::Success) return false;
        _step = _solver.solve(evidence);
        return _step.allFinite();
    }

    /// By the covariance that White's estimator gives for errors that depend on each other within a
    /// cell.
    double uncertainty() const {
        std::vector<Vector> cells;
        forEachBlock([&](const Block& block, const auto& J, int cell) {
            if (cell >= std::ssize(cells)) cells.resize(cell + 1, Vector::Zero());
            cells[cell] += J.transpose() * (block.evidence - block.information * (J * _step));
        });
        Square scatter = Square::Zero();
        int count = 0;
        for (const Vector& cell : cells) {
            scatter += cell * cell.transpose();
            count += !cell.isZero(0);
        }
        if (2 * count <= kParameters) return kUndetermined;
        const Square covariance = _solver.solve(_solver.solve(scatter).transpose());
        double worst = 0;
        for (const int x : {0, _from.cols}) {
            for (const int y : {0, _from.rows}) {
                const auto J = derivatives(x, y);
                worst = std::max(worst, (J * covariance * J.transpose()).trace());
            }
        }
        return std::sqrt(worst * 2 * count / (2 * count - kParameters));
    }

    double _reach;
    cv::Mat _usable;
    cv::Mat &_from, &_alongX, &_alongY;
    cv::Mat &_to, &_warped;
    std::vector<Block> _blocks;
    Eigen::LLT<Square> _solver;
    Vector _step;
};

/// 1 where a pixel or one beside it has changed.
cv::Mat findChanges(const cv::Mat& from, const cv::Mat& to) {
    cv::Mat changed;
    cv::compare(from, to, changed, cv::CMP_NE);
    cv::dilate(changed, changed, {});
    return changed;
}

}  // namespace

double hiddenShift(const cv::Mat& image) {
    constexpr double kLeastCoded = 1.5;  // grey levels
    cv::Mat alongX, alongY;
    findSlopes(image, alongX, alongY);
    const double square = (alongX.dot(alongX) + alongY.dot(alongY)) / image.size().area();
    return kLeastCoded / std::sqrt(square);
}

PictureAlignment alignPictures(const cv::Mat& from, const cv::Mat& to, const tnl_matrix_3x3& start,
                               const cv::Rect& region, const cv::Mat& mask,
                               AlignmentBuffers& buffers) {
    const cv::Rect area = region & cv::Rect({}, from.size());
    if (area.width < kBlock || area.height < kBlock) return {start, kUndetermined, kUndetermined};
    cv::Mat usable = findChanges(from, to)(area);
    constexpr double kLeastChange = 0.1;
    if (cv::countNonZero(usable) < kLeastChange * area.area()) {
        return {tnl_matrix_3x3::Identity(), 0, hiddenShift(from(area)), 1};
    }
    cv::Mat hidden;
    if (!mask.empty()) {
        // Smoothed pixels and their slopes reach so far.
        cv::dilate(mask != 255, hidden, {}, {-1, -1}, 2);
        usable.setTo(0, hidden(area));
    }
    usable.convertTo(usable, CV_32F, 1 / 255.0);

    const tnl_matrix_3x3 corner{{1, 0, double(area.x)}, {0, 1, double(area.y)}, {0, 0, 1}};
    PictureAlignment result =
        Aligner(from(area), to, usable, hidden, buffers).refine(start * corner);
    result.H *= corner.inverse();
    return result;
}

}  // namespace quarnel::vision::mosaic
