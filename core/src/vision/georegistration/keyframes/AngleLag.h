#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision {

/// What the video and the metadata tell of one moment: rotations from the world to the camera.
struct AttitudePair {
    double seconds;
    tnl_matrix_3x3 registered, received;
};

/// For each pair, the turn of the world from the attitude registered `lag` seconds earlier to the
/// received one. None where none was registered around that time.
std::vector<std::optional<tnl_matrix_3x3>> turnsAfter(const std::deque<AttitudePair>& pairs,
                                                      double lag);

/// By how many seconds the received attitudes are late; negative if they are early. It shows where
/// the camera turns at changing rates. The result is 0 unless a lag explains much of how the
/// attitudes differ. Times must rise.
double findLag(const std::deque<AttitudePair>& pairs);

}  // namespace quarnel::vision
