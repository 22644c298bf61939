#pragma once

#include <map>
#include <vector>

#include "core/src/vision/mosaic/video/support/VTrackingData.h"

namespace Tarrow {

/// Key frames, joined where a homography between them is known. Vertices and edges are numbered in
/// the order in which they were added.
class MatchGraph {
public:
    int GetVertexCount() const { return static_cast<int>(_vertices.size()); }
    int GetEdgeCount() const { return static_cast<int>(_edges.size()); }
    Ticks GetVertexTimestamp(int vertex) const { return _vertices.at(vertex); }
    const std::vector<Ticks>& GetTimestamps() const { return _vertices; }

    /// The vertex of that time, which is new unless there is one.
    int AddVertex(Ticks timestamp);
    /// `H` maps pixels of `t1` into `t2`. Adds the vertices too, the earlier first.
    void AddEdge(Ticks t1, Ticks t2, const Homography& H);
    /// From the earlier key frame `a` to the later `b`. An index out of range fails a check.
    void GetEdge(int N, int& a, int& b, Homography& aToB) const;

    /// In the order of their first vertices.
    void SplitConnectedComponents(std::vector<MatchGraph>& components) const;

    // These follow the breadth-first tree of `root`, and leave other components' entries alone.

    /// For each vertex, the homography into `root`.
    void ChainHomographies(Homographies& intoRoot, int root) const;
    /// For each vertex, the sum of 1 - overlap over the edges on the way from `root`.
    void ComputeOverlapDistances(std::vector<double>& distances, const FrameRect& activeArea,
                                 int root) const;

private:
    struct Edge {
        int earlier;
        int later;
        Homography forward;
        Homography backward;
    };

    /// Calls `visit(from, to, edge)` for each edge that discovers a vertex.
    template <class Visit>
    void walkFrom(int root, Visit visit) const;

    std::vector<Ticks> _vertices;
    std::vector<Edge> _edges;
    std::map<Ticks, int> _vertexOfTimestamp;
};

MatchGraph BuildMatchGraph(const VTrackingData& data);

/// The connected components of that graph.
std::vector<MatchGraph> SplitIntoSegments(const VTrackingData& data);

}  // namespace Tarrow
