/*
 * Turns grids of elevations into textured triangles and paints them in perspective. addTile()
 * projects the grid points at once and notes the texel that belongs to them, so paint() needs no
 * more than the stored vertices. The triangles are sorted by depth and then warped one by one,
 * later ones covering earlier ones. Textures are kept as pointers and must outlive the painting.
 */
#include "core/src/vision/georegistration/synthesis/TerrainMesh.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <functional>

namespace quarnel::vision {
namespace {

/// Exact at both ends, so that neighbouring tiles share their edges to the last bit.
tnl_vector_2 between(const tnl_vector_2& a, const tnl_vector_2& b, double share) {
    return {std::lerp(a.x(), b.x(), share), std::lerp(a.y(), b.y(), share)};
}

}  // namespace

void TerrainMesh::addTile(const Image& texture, const Matrix<float>& elevations,
                          const TileCorners& corners) {
    const unsigned int rows = elevations.getNumberOfRows();
    const unsigned int columns = elevations.getNumberOfColumns();
    // A single row or column spans no cell, and would make the divisions below divide by zero.
    if (rows < 2 || columns < 2) return;

    for (unsigned int row = 0; row < rows; ++row) {
        const double down = row / (rows - 1.0);
        const tnl_vector_2 west = between(corners.northWest, corners.southWest, down);
        const tnl_vector_2 east = between(corners.northEast, corners.southEast, down);
        for (unsigned int column = 0; column < columns; ++column) {
            const double across = column / (columns - 1.0);
            const tnl_vector_2 ground = between(west, east, across);
            // The vertex below is a full row further on and is added later. In a first tile with 3
            // columns, the first cell has the triangles (0, 1, 4) and (0, 4, 3).
            const std::size_t topLeft = _vertices.size(), bottomLeft = topLeft + columns;
            _vertices.push_back(
                {_camera * tnl_vector_4(ground.x(), ground.y(), elevations(row, column), 1),
                 {(texture.getWidth() - 1) * across, (texture.getHeight() - 1) * down}});
            // The last row and column only close the cells before them.
            if (row + 1 == rows || column + 1 == columns) continue;
            _triangles.push_back({{topLeft, topLeft + 1, bottomLeft + 1}, &texture});
            _triangles.push_back({{topLeft, bottomLeft + 1, bottomLeft}, &texture});
        }
    }
}

void TerrainMesh::paint(Image& output) const {
    std::vector<std::pair<double, std::size_t>> order;
    order.reserve(_triangles.size());
    for (std::size_t i = 0; i < _triangles.size(); ++i) {
        // The first vertex stands for the whole triangle.
        const double depth = _vertices[_triangles[i].vertices[0]].projection.z();
        if (depth > 0) order.emplace_back(depth, i);
    }
    std::ranges::sort(order, std::greater());
    for (const auto& [depth, index] : order) paint(output, _triangles[index]);
}

void TerrainMesh::paint(Image& output, const TerrainTriangle& triangle) const {
    ScreenTriangle corners;
    tnl_matrix_3x3 projections, texels;
    for (int i = 0; i < 3; ++i) {
        const Vertex& vertex = _vertices[triangle.vertices[i]];
        // A triangle that reaches behind the camera is dropped whole, not clipped, since the
        // division by depth has no meaning there.
        if (!(vertex.projection.z() > 0)) return;
        corners[i] = vertex.projection.hnormalized();
        projections.col(i) = vertex.projection;
        texels.col(i) = vertex.texel.homogeneous();
    }
    if (isTriangleVisible(corners, output.getSize())) {
        // The inverse turns a pixel into weights of the three vertices, already divided by depth,
        // and the texel matrix blends with them. The result is homogeneous, so dividing by its
        // third part gives the texel in true perspective. The visibility test comes first and
        // keeps out edge-on triangles, whose matrix has no usable inverse.
        warpTriangle(output, corners, *triangle.texture, texels * projections.inverse());
    }
}

}  // namespace quarnel::vision
