#pragma once

#include <vector>

/// A point of an image in competition with those around it.
struct tic_rival {
    int x;
    int y;
    int column;  ///< Of its cell, in a grid that the caller lays over the image.
    int row;
    double strength;
    double bar;  ///< Whatever is stronger than this suppresses it.
};

/// For each rival, the squared distance to the nearest that suppresses it, of those in its own cell
/// and the eight around that. It is `limit` where none is nearer.
std::vector<double> tic_suppression_distances(const std::vector<tic_rival>& rivals, double limit);
