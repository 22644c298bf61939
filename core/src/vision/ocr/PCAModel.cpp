#include "core/src/vision/ocr/PCAModel.h"

#include <Eigen/QR>
#include <cmath>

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
    model->findGrounds();
    return model;
}

float PCAModel::distance(unsigned int category, const Cell& cell, Work& work) const {
    const auto components = componentsOf(category);
    work.residual = cell - _means.col(category);
    work.coefficients.noalias() = components.transpose() * work.residual;
    work.residual.noalias() -= components * work.coefficients;
    return work.residual.squaredNorm();
}

float PCAModel::distanceFromGround(unsigned int category, const Cell& cell) const {
    const Eigen::Index count = _grounds.cols() / _shape.classes;
    const auto ground = _grounds.middleCols(category * count, count);
    return std::max(cell.squaredNorm() - (ground.transpose() * cell).squaredNorm(), 0.0f);
}

float PCAModel::contrast(unsigned int category, const Cell& cell) const {
    const auto mean = _means.col(category).array();
    const Eigen::ArrayXf weights = (mean - mean.mean()).square();
    const float square = (weights * (mean - cell.array()).square()).sum() / weights.sum();
    return std::sqrt(square) / mean.maxCoeff();
}

/// Grounds are even but for what the components vary. As those also vary the character, that is
/// taken out of them.
void PCAModel::findGrounds() {
    // The first ones vary the most, and thousands would take minutes.
    const Eigen::Index components = std::min(_shape.components, 64u);
    const Eigen::Index count = components + 1;
    _grounds.setZero(_means.rows(), _shape.classes * count);
    for (unsigned int i = 0; i < _shape.classes; ++i) {
        const auto mean = _means.col(i);
        const Cell character = (mean.array() - mean.mean()).matrix().normalized();
        const auto varied = componentsOf(i).leftCols(components);
        Eigen::MatrixXf ground(mean.size(), count);
        ground << Cell::Ones(mean.size()), varied - character * (character.transpose() * varied);
        const Eigen::ColPivHouseholderQR<Eigen::MatrixXf> basis(ground);
        _grounds.middleCols(i * count, basis.rank()) =
            basis.householderQ() * Eigen::MatrixXf::Identity(mean.size(), basis.rank());
    }
}

}  // namespace quarnel::vision::ocr
