/*
 * Links points in the plane to their natural neighbours, as index pairs with the lower one first.
 * `findDelaunayEdges` first tests whether the points lie in a line, and gives only the others to
 * Qhull. Where there is no triangulation, for either reason, it joins the points in order along
 * their main direction, so two points or more never come back without edges.
 */
#include "core/src/vision/mosaic/still/matching/Delaunay.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <numeric>
#include <vector>

extern "C" {
#include <libqhull_r/libqhull_r.h>
}

namespace quarnel::vision::sim {
namespace {

using Edges = std::set<std::pair<int, int>>;

/// Empty when Qhull finds the points degenerate.
Edges triangulate(std::span<const tnl_vector_2> points) {
    // Qhull wants x and y in one flat array. Passing False below leaves the array's ownership
    // here, so it has to outlive the Qhull calls.
    std::vector<coordT> coordinates;
    for (const tnl_vector_2& p : points) coordinates.insert(coordinates.end(), {p.x(), p.y()});

    // Without a stream for its complaints, Qhull would write them to stderr.
    const std::unique_ptr<FILE, int (*)(FILE*)> complaints(fmemopen(nullptr, 4096, "w+"), fclose);
    const auto qh = std::make_unique<qhT>();
    qh_zero(qh.get(), complaints.get());
    // `d` asks for Delaunay, `Qt` splits facets into triangles, `Qbb` scales the lifted
    // coordinate, `Qz` adds a point at infinity, which helps with points on one circle, and `Pp`
    // silences precision warnings.
    char options[] = "qhull d Qt Qbb Qz Pp";
    Edges edges;
    if (qh_new_qhull(qh.get(), 2, static_cast<int>(points.size()), coordinates.data(), False,
                     options, nullptr, complaints.get()) == 0) {
        // The list ends in a sentinel without a successor, which is no facet.
        for (const facetT* facet = qh->facet_list; facet && facet->next; facet = facet->next) {
            // These belong to the upper side of the lifted hull, not to the triangulation.
            if (facet->upperdelaunay) continue;
            const auto corner = [&](int i) {
                return qh_pointid(qh.get(), SETelemt_(facet->vertices, i % 3, vertexT)->point);
            };
            // Corner 3 wraps round to corner 0. Neighbouring triangles share an edge, which the
            // set keeps once.
            for (int i = 0; i < 3; ++i) edges.insert(std::minmax({corner(i), corner(i + 1)}));
        }
    }
    int leakedBlocks = 0, leakedBytes = 0;
    // Long memory has to go before the short memory that the next call releases.
    qh_freeqhull(qh.get(), !qh_ALL);
    qh_memfreeshort(qh.get(), &leakedBlocks, &leakedBytes);
    // Qz adds a point of its own.
    std::erase_if(edges, [&](const auto& edge) {
        return edge.first < 0 || edge.second >= std::ssize(points);
    });
    return edges;
}

/// From the first point to the one that is farthest from it.
tnl_vector_2 findDirection(std::span<const tnl_vector_2> points) {
    const auto distance = [&](const tnl_vector_2& p) { return (p - points[0]).squaredNorm(); };
    return *std::ranges::max_element(points, {}, distance) - points[0];
}

bool areCollinear(std::span<const tnl_vector_2> points, const tnl_vector_2& direction) {
    // Without the cap, a whole survey would be a line beside one picture from another country.
    constexpr double kLargestOffset = 1;
    const double tolerance = std::min(1e-4 * direction.norm(), kLargestOffset);
    const tnl_vector_2 across = tnl_vector_2(-direction.y(), direction.x()).normalized();
    return std::ranges::all_of(points, [&](const tnl_vector_2& p) {
        return std::abs(across.dot(p - points[0])) <= tolerance;
    });
}

Edges chain(std::span<const tnl_vector_2> points, const tnl_vector_2& direction) {
    std::vector<int> order(points.size());
    std::iota(order.begin(), order.end(), 0);
    // The projection on the main direction gives the order along the line, so n points get n - 1
    // edges between successive ones.
    std::ranges::sort(order, {}, [&](int i) { return direction.dot(points[i]); });
    Edges edges;
    for (std::size_t i = 1; i < order.size(); ++i) {
        edges.insert(std::minmax({order[i - 1], order[i]}));
    }
    return edges;
}

}  // namespace

Edges findDelaunayEdges(std::span<const tnl_vector_2> points) {
    if (points.size() < 2) return {};
    const tnl_vector_2 direction = findDirection(points);
    const Edges edges = areCollinear(points, direction) ? Edges() : triangulate(points);
    return edges.empty() ? chain(points, direction) : edges;
}

}  // namespace quarnel::vision::sim
