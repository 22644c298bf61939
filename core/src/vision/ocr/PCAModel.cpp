#include "core/src/vision/ocr/PCAModel.h"

#include <Eigen/QR>
#include <algorithm>
#include <cmath>
#include <vector>

#include "core/src/vision/ocr/DotProducts.h"
#include "libs/numerics/tnl_median.h"

namespace quarnel::vision::ocr {
namespace {

constexpr std::string_view kMagic = "OCR PCA ";
constexpr unsigned int kVersion = 1;
constexpr unsigned int kMaximumCellSize = 2048;
constexpr unsigned int kMaximumCount = 1000;

/// The pixels that a character and its outline hide, where its cells hardly vary. The ground goes
/// on beneath them.
class HiddenGround {
public:
    /// Cells are `width` pixels wide, and vary along the columns of `components`.
    HiddenGround(const Eigen::Ref<const Eigen::MatrixXf>& components, int width)
        : _width(width), _depths(components.rows(), kUnknown) {
        const Eigen::VectorXf variation =  // 0 for no number, which has no place in an order
            components.rowwise().squaredNorm().unaryExpr(
                [](float square) { return square > 0 ? square : 0.0f; });
        const float median = tnl_median(std::vector(variation.begin(), variation.end()));

        std::vector<int> reached;
        for (int pixel = 0; pixel < variation.size(); ++pixel) {
            if (variation[pixel] < 0.5f * median) continue;
            _depths[pixel] = 0;
            reached.push_back(pixel);
        }
        const std::size_t visible = reached.size();
        for (std::size_t i = 0; i < reached.size(); ++i) {
            const int depth = _depths[reached[i]] + 1;
            forEachNeighbour(reached[i], [&](int next) {
                if (_depths[next] != kUnknown) return;
                _depths[next] = depth;
                reached.push_back(next);
            });
        }
        _hidden.assign(reached.begin() + static_cast<std::ptrdiff_t>(visible), reached.end());
    }

    /// Continues what is around the hidden pixels, from their edge inwards.
    void fill(Eigen::Ref<Eigen::VectorXf> cell) const {
        for (const int pixel : _hidden) {
            float sum = 0, count = 0;
            forEachNeighbour(pixel, [&](int next) {
                if (_depths[next] >= _depths[pixel]) return;
                sum += cell[next];
                ++count;
            });
            cell[pixel] = sum / count;
        }
    }

private:
    static constexpr int kUnknown = -1;

    template <class Visit>
    void forEachNeighbour(int pixel, Visit visit) const {
        const int height = static_cast<int>(_depths.size()) / _width;
        const int x = pixel % _width, y = pixel / _width;
        for (int v = std::max(y - 1, 0); v <= std::min(y + 1, height - 1); ++v) {
            for (int u = std::max(x - 1, 0); u <= std::min(x + 1, _width - 1); ++u) {
                visit(v * _width + u);
            }
        }
    }

    int _width;
    std::vector<int> _depths;  ///< How many steps a pixel is from one that shows the ground.
    std::vector<int> _hidden;  ///< By depth.
};

}  // namespace

std::shared_ptr<const PCAModel> PCAModel::read(bytes::LittleEndianReader& reader) {
    if (reader.text(kMagic.size()) != kMagic || reader.u32() != kVersion) return nullptr;
    Shape shape;
    shape.classes = reader.u32();
    shape.components = reader.u32();
    shape.width = reader.u32();
    shape.height = reader.u32();
    return readCells(reader, shape);
}

std::shared_ptr<const PCAModel> PCAModel::readOlder(bytes::LittleEndianReader& reader,
                                                    const Shape& shape) {
    // A damaged model of the present form is no model of the older one.
    bytes::LittleEndianReader start = reader;
    return start.text(kMagic.size()) == kMagic ? nullptr : readCells(reader, shape);
}

std::shared_ptr<const PCAModel> PCAModel::readCells(bytes::LittleEndianReader& reader,
                                                    const Shape& shape) {
    if (std::min(shape.width, shape.height) == 0 ||
        std::max(shape.width, shape.height) > kMaximumCellSize ||
        std::max(shape.classes, shape.components) > kMaximumCount) {
        return nullptr;
    }
    const std::uint64_t pixels = std::uint64_t{shape.width} * shape.height;
    const std::uint64_t cells = std::uint64_t{shape.classes} * (1 + shape.components);
    if (!reader.ok() || pixels * cells * sizeof(float) > reader.remaining()) return nullptr;

    const auto model = std::make_shared<PCAModel>();
    model->_shape = shape;
    for (const auto& [matrix, count] : {std::pair(&model->_means, shape.classes),
                                        {&model->_components, shape.classes * shape.components}}) {
        matrix->resize(static_cast<Eigen::Index>(pixels), count);
        for (float& value : matrix->reshaped()) value = reader.f32();
    }
    model->prepareComponents();
    model->findGrounds();
    return model;
}

bool PCAModel::isFullRange() const {
    constexpr float kMargin = 0.05f;  // of the 16 / 255 that the luma of a video leaves free
    return _means.size() != 0 && (_means.minCoeff() < kMargin || _means.maxCoeff() > 1 - kMargin);
}

Eigen::MatrixXf PCAModel::distances(const Cells& cells) const {
    const Eigen::MatrixXf coefficients =
        dotProducts(_components, cells).colwise() - _meanCoefficients;
    Eigen::MatrixXf distances = -2 * dotProducts(_means, cells);
    distances.colwise() += _meanSquares;
    distances.rowwise() += cells.colwise().squaredNorm();
    for (Eigen::Index i = 0; i < cells.cols(); ++i) {
        const auto explained = coefficients.col(i).reshaped(_shape.components, _shape.classes);
        distances.col(i) -= explained.colwise().squaredNorm().transpose();
    }
    return distances.cwiseMax(0);
}

float PCAModel::difference(unsigned int category, unsigned int other) const {
    const Cell difference = _means.col(category) - _means.col(other);
    const Cell explained = componentsOf(other).transpose() * difference;
    return std::max(difference.squaredNorm() - explained.squaredNorm(), 0.0f);
}

float PCAModel::distanceFromGround(unsigned int category, const Cell& cell) const {
    const Eigen::Index count = _grounds.cols() / _shape.classes;
    const auto ground = _grounds.middleCols(category * count, count);
    return std::max(cell.squaredNorm() - (ground.transpose() * cell).squaredNorm(), 0.0f);
}

Eigen::VectorXf PCAModel::traces(const Cells& cells) const {
    const Eigen::VectorXf whole = _patterns.colwise().squaredNorm();
    return dotProducts(_patterns, cells).rowwise().maxCoeff().cwiseQuotient(whole);
}

Eigen::VectorXf PCAModel::wholeTraces(const Cell& cell) const {
    const Eigen::VectorXf coefficients = dotProducts(_components, cell) - _meanCoefficients;
    Eigen::VectorXf traces(_shape.classes);
    for (unsigned int i = 0; i < _shape.classes; ++i) {
        const Cell character =
            _means.col(i) +
            componentsOf(i) * coefficients.segment(i * _shape.components, _shape.components);
        traces[i] = _patterns.col(i).dot(character) / _patterns.col(i).squaredNorm();
    }
    return traces;
}

float PCAModel::contrast(unsigned int category, const Cell& cell) const {
    const auto mean = _means.col(category).array();
    const Eigen::ArrayXf weights = (mean - mean.mean()).square();
    const float square = (weights * (mean - cell.array()).square()).sum() / weights.sum();
    return std::sqrt(square) / mean.maxCoeff();
}

/// A component c takes (2 - |c|^2)(c'x)^2 off the square of a cell x. With that factor in the
/// component itself, each cell is multiplied by it only once.
void PCAModel::prepareComponents() {
    const Eigen::ArrayXf squares = _components.colwise().squaredNorm();
    _components *= (2 - squares).max(0).sqrt().matrix().asDiagonal();
    _meanSquares = _means.colwise().squaredNorm();
    _meanCoefficients.resize(_components.cols());
    for (unsigned int i = 0; i < _shape.classes; ++i) {
        _meanCoefficients.segment(i * _shape.components, _shape.components) =
            componentsOf(i).transpose() * _means.col(i);
    }
}

/// Grounds are even but for what the components vary. As those also vary the character, that is
/// taken out of them.
void PCAModel::findGrounds() {
    // The first ones vary the most, and thousands would take minutes.
    const Eigen::Index components = std::min(_shape.components, 64u);
    const Eigen::Index count = components + 1;
    _grounds.setZero(_means.rows(), _shape.classes * count);
    _patterns.resizeLike(_means);
    for (unsigned int i = 0; i < _shape.classes; ++i) {
        const auto mean = _means.col(i);
        const Cell character = (mean.array() - mean.mean()).matrix().normalized();
        Eigen::MatrixXf varied = componentsOf(i).leftCols(components);
        const HiddenGround hidden(varied, static_cast<int>(_shape.width));
        for (Eigen::Index k = 0; k < components; ++k) hidden.fill(varied.col(k));
        Eigen::MatrixXf ground(mean.size(), count);
        ground << Cell::Ones(mean.size()).normalized(),
            varied - character * (character.transpose() * varied);
        // Where one repeats the others, the rounding that is left must not count as a ground.
        constexpr float kLeastLength = 1e-3f;
        Eigen::ColPivHouseholderQR<Eigen::MatrixXf> qr(ground.rows(), ground.cols());
        qr.setThreshold(kLeastLength).compute(ground);
        auto basis = _grounds.middleCols(i * count, qr.rank());
        basis = qr.householderQ() * Eigen::MatrixXf::Identity(mean.size(), qr.rank());
        _patterns.col(i) = mean - basis * (basis.transpose() * mean);
    }
    // A point has a tenth of what a digit has, and the samples of a blank leave a thousandth.
    constexpr float kLeastCharacter = 0.01f;
    const Eigen::VectorXf squares = _patterns.colwise().squaredNorm();
    for (const float square : squares) {
        _blanks.push_back(square < kLeastCharacter * squares.maxCoeff());
    }
}

}  // namespace quarnel::vision::ocr
