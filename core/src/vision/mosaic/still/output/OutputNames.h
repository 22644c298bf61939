#pragma once

#include <span>
#include <string>
#include <vector>

namespace quarnel::vision::sim {

/// Names outputs after files. Names that repeat, as on two memory cards, are numbered: after the
/// first a.jpg comes a_2.jpg.
std::vector<std::string> nameOutputs(std::span<const std::string> paths);

}  // namespace quarnel::vision::sim
