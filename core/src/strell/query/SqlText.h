#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quarnel::strell {

/// True for parts joined by dots, each a letter or "_" and then letters, digits and "_".
bool isPlainIdentifier(std::string_view name);

/// Databases differ on whether a backslash escapes, so a search names an escape of its own: this
/// takes the place of `LIKE ?`, and its value comes from `toLikePattern`.
inline constexpr char kLike[] = " LIKE ? ESCAPE '!'";
/// Leaves "%" and "_" as the only characters with a meaning.
std::string toLikePattern(std::string_view text);

std::string join(const std::vector<std::string>& items, std::string_view separator);

}  // namespace quarnel::strell
