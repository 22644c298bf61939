#include "core/src/vision/ocr/PCAModel.h"

#include <Eigen/QR>
#include <cmath>

#include "core/src/vision/ocr/DotProducts.h"

namespace quarnel::vision::ocr {
namespace {

constexpr std::string_view kMagic = "OCR PCA ";
constexpr unsigned int kVersion = 1;
constexpr unsigned int kMaximumCellSize = 2048;
constexpr unsigned int kMaximumCount = 1000;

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

float PCAModel::distanceFromGround(unsigned int category, const Cell& cell) const {
    const Eigen::Index count = _grounds.cols() / _shape.classes;
    const auto ground = _grounds.middleCols(category * count, count);
    return std::max(cell.squaredNorm() - (ground.transpose() * cell).squaredNorm(), 0.0f);
}

Eigen::VectorXf PCAModel::traces(const Cells& cells) const {
    const Eigen::VectorXf whole = _patterns.colwise().squaredNorm();
    return dotProducts(_patterns, cells).rowwise().maxCoeff().cwiseQuotient(whole);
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
        const auto varied = componentsOf(i).leftCols(components);
        Eigen::MatrixXf ground(mean.size(), count);
        ground << Cell::Ones(mean.size()), varied - character * (character.transpose() * varied);
        const Eigen::ColPivHouseholderQR<Eigen::MatrixXf> qr(ground);
        auto basis = _grounds.middleCols(i * count, qr.rank());
        basis = qr.householderQ() * Eigen::MatrixXf::Identity(mean.size(), qr.rank());
        _patterns.col(i) = mean - basis * (basis.transpose() * mean);
    }
}

}  // namespace quarnel::vision::ocr
