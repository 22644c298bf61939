#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quarnel::strell {

/// True for parts joined by dots, each a letter or "_" and then letters, digits and "_".
bool isPlainIdentifier(std::string_view name);

std::string join(const std::vector<std::string>& items, std::string_view separator);

}  // namespace quarnel::strell
