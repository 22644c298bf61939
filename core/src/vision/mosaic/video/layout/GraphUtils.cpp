/*
 * Keeps key frames as vertices, found by their timestamps, and homographies as edges that store
 * both directions. The edge list is the lasting record. Component search and the walks from a root
 * each build a temporary Boost graph from it, whose edge properties lead back to that list.
 * Tracking data enters through AddEdge, may be split into connected graphs, and is then chained or
 * measured along a breadth-first tree.
 */
#include "core/src/vision/mosaic/video/layout/GraphUtils.h"

#define BOOST_ALLOW_DEPRECATED_HEADERS  // Boost.Graph includes some of its own

#include <Eigen/LU>
#include <boost/graph/adjacency_list.hpp>
#include <boost/graph/breadth_first_search.hpp>
#include <boost/graph/connected_components.hpp>

#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"
#include "libs/checks/Check.h"

namespace Tarrow {
namespace {

/// Each edge holds its number.
using Adjacency =
    boost::adjacency_list<boost::vecS, boost::vecS, boost::undirectedS, boost::no_property, int>;

Adjacency adjacencyOf(int vertexCount, const auto& edges) {
    Adjacency graph(vertexCount);
    for (int i = 0; i < std::ssize(edges); ++i) {
        boost::add_edge(edges[i].earlier, edges[i].later, i, graph);
    }
    return graph;
}

// Passes on edges that discover a vertex, source first, which in the search is the one already
// reached. Boost copies visitors, so results must live outside, as behind captured references.
template <class Visit>
struct TreeEdgeVisitor : boost::default_bfs_visitor {
    explicit TreeEdgeVisitor(Visit visit) : _visit(visit) {}

    void tree_edge(Adjacency::edge_descriptor edge, const Adjacency& graph) {
        _visit(boost::source(edge, graph), boost::target(edge, graph), graph[edge]);
    }

    Visit _visit;
};

}  // namespace

int MatchGraph::AddVertex(Ticks timestamp) {
    // The count is taken before the push, so the number stored is the index that the new timestamp
    // gets.
    const auto [entry, isNew] = _vertexOfTimestamp.try_emplace(timestamp, GetVertexCount());
    if (isNew) _vertices.push_back(timestamp);
    return entry->second;
}

void MatchGraph::AddEdge(Ticks t1, Ticks t2, const Homography& H) {
    if (isEarlier(t1, t2)) {
        // Braces evaluate from left to right, so the earlier frame is numbered first where both
        // are new.
        _edges.push_back({AddVertex(t1), AddVertex(t2), H, H.inverse()});
    } else {
        _edges.push_back({AddVertex(t2), AddVertex(t1), H.inverse(), H});
    }
}

void MatchGraph::GetEdge(int N, int& a, int& b, Homography& aToB) const {
    if (!QUARNEL_CHECK_AS(N >= 0 && N < GetEdgeCount(), "N < m_edgeMap.size()")) return;
    const Edge& edge = _edges[N];
    a = edge.earlier;
    b = edge.later;
    // An edge from a frame to itself went through the else branch of AddEdge, which keeps the
    // given homography as `backward`.
    aToB = a == b ? edge.backward : edge.forward;
}

void MatchGraph::SplitConnectedComponents(std::vector<MatchGraph>& components) const {
    std::vector<int> component(_vertices.size());
    components.resize(
        boost::connected_components(adjacencyOf(GetVertexCount(), _edges), component.data()));
    for (const auto& [v1, v2, forward, backward] : _edges) {
        QUARNEL_CHECK(component[v1] == component[v2]);
        // Vertices are numbered anew in each component, so only timestamps carry over.
        components[component[v1]].AddEdge(_vertices[v1], _vertices[v2], forward);
    }
}

template <class Visit>
void MatchGraph::walkFrom(int root, Visit visit) const {
    const TreeEdgeVisitor visitor(
        [&](int from, int to, int edge) { visit(from, to, _edges[edge]); });
    const Adjacency graph = adjacencyOf(GetVertexCount(), _edges);
    boost::breadth_first_search(graph, root, boost::visitor(visitor));
}

void MatchGraph::ChainHomographies(Homographies& intoRoot, int root) const {
    intoRoot.resize(_vertices.size(), Homography::Zero());
    intoRoot.at(root).setIdentity();
    walkFrom(root, [&](int from, int to, const Edge& edge) {
        // Whichever way the edge is walked, this maps `to` into `from`, whose own chain is already
        // complete.
        const Homography& back = from == edge.earlier ? edge.backward : edge.forward;
        intoRoot[to] = normalised(intoRoot[from] * back);
    });
}

void MatchGraph::ComputeOverlapDistances(std::vector<double>& distances,
                                         const FrameRect& activeArea, int root) const {
    distances.resize(_vertices.size());
    distances.at(root) = 0;
    walkFrom(root, [&](int from, int to, const Edge& edge) {
        // Overlaps of 0.8 and then 0.7 give 0.2 + 0.3 = 0.5. The way has the fewest edges, not
        // necessarily the smallest sum.
        distances[to] = distances[from] + 1 - FrameOverlap(edge.forward, activeArea);
    });
}

MatchGraph BuildMatchGraph(const VTrackingData& data) {
    MatchGraph graph;
    for (const auto& [first, second, H] : data.getEntries()) graph.AddEdge(first, second, H);
    return graph;
}

std::vector<MatchGraph> SplitIntoSegments(const VTrackingData& data) {
    std::vector<MatchGraph> segments;
    BuildMatchGraph(data).SplitConnectedComponents(segments);
    return segments;
}

}  // namespace Tarrow
