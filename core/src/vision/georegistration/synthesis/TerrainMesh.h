#pragma once

#include <vector>

#include "core/src/vision/georegistration/synthesis/Triangles.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// Metres east and north of the mesh's origin.
struct TileCorners {
    tnl_vector_2 northWest, northEast, southWest, southEast;
};

/// Map tiles as textured triangles before a camera.
class TerrainMesh {
public:
    /// `camera` maps homogeneous east-north-up points to pixels times their depth.
    explicit TerrainMesh(const tnl_matrix_3x4& camera) : _camera(camera) {}

    /// Borrows `texture`. The elevations reach from edge to edge, and serve as "up" as they are.
    void addTile(const Image& texture, const Matrix<float>& elevations, const TileCorners& corners);

    /// Paints from far to near; there is no depth buffer.
    void paint(Image& output) const;

private:
    struct Vertex {
        tnl_vector_3 projection;  ///< Homogeneous, with the depth as its z.
        tnl_vector_2 texel;
    };

    struct TerrainTriangle {
        std::array<std::size_t, 3> vertices;
        const Image* texture;
    };

    void paint(Image& output, const TerrainTriangle& triangle) const;

    tnl_matrix_3x4 _camera;
    std::vector<Vertex> _vertices;
    std::vector<TerrainTriangle> _triangles;
};

}  // namespace quarnel::vision
