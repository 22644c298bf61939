#pragma once

#include <Eigen/Core>
#include <cstdint>
#include <memory>
#include <vector>

#include "libs/bytes/ByteReader.h"

namespace quarnel::vision::ocr {

/// For each class of characters, a mean cell and the directions in which its cells vary from that.
class PCAModel {
public:
    /// A cell row after row, with 0 for black and 1 for white.
    using Cell = Eigen::VectorXf;
    using Cells = Eigen::MatrixXf;  ///< One in each column.

    struct Shape {
        unsigned int width;
        unsigned int height;
        unsigned int classes;
        unsigned int components;  ///< Of each class.
    };

    // Each leaves the reader behind the model. Null for a damaged one, and for a shape that is too
    // large or that promises more than the reader holds.

    static std::shared_ptr<const PCAModel> read(bytes::LittleEndianReader& reader);
    /// The older form is the cells alone.
    static std::shared_ptr<const PCAModel> readOlder(bytes::LittleEndianReader& reader,
                                                     const Shape& shape);

    const Shape& shape() const { return _shape; }
    /// Whether the cells of a class show nothing but ground.
    bool isBlank(unsigned int category) const { return _blanks[category]; }
    /// Whether its cells have black at 0 and white at 1, as RGB frames do. The luma of a video has
    /// them at 16 and 235 of 255; a model that was made from that shows nothing beyond.
    bool isFullRange() const;

    /// How far each cell is from each class: the squared distance from the nearest cell that the
    /// components can make of its mean. Classes are rows. Many cells at once take far less time.
    Eigen::MatrixXf distances(const Cells& cells) const;

    /// How far the mean cell of one class is from another class, in the same way.
    float difference(unsigned int category, unsigned int other) const;
    /// How far a cell is from what lies behind the characters of a class, with none on it.
    float distanceFromGround(unsigned int category, const Cell& cell) const;
    /// For each class, the largest share of its character that shows in one of the cells: 0 on bare
    /// ground, and 1 for a character as in the model.
    Eigen::VectorXf traces(const Cells& cells) const;
    /// What that is for a whole character on the ground of this cell. It is little where the ground
    /// is as dark as the characters' outline.
    Eigen::VectorXf wholeTraces(const Cell& cell) const;
    /// How clearly a character would be seen on a bare cell: the mean difference of its pixels, as
    /// a share of their brightness.
    float contrast(unsigned int category, const Cell& cell) const;

private:
    auto componentsOf(unsigned int category) const {
        return _components.middleCols(category * _shape.components, _shape.components);
    }
    static std::shared_ptr<const PCAModel> readCells(bytes::LittleEndianReader& reader,
                                                     const Shape& shape);
    void prepareComponents();
    void findGrounds();

    Shape _shape{};
    Eigen::MatrixXf _means;       ///< One in each column.
    Eigen::MatrixXf _components;  ///< Orthogonal; those of the first class, then of the next.
    Eigen::VectorXf _meanSquares;
    Eigen::VectorXf _meanCoefficients;  ///< What each component takes of the mean of its class.
    Eigen::MatrixXf _grounds;           ///< Of each class, an orthonormal basis of all its grounds.
    Eigen::MatrixXf _patterns;          ///< What no ground has of each mean.
    std::vector<bool> _blanks;
};

}  // namespace quarnel::vision::ocr
