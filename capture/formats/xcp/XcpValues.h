#pragma once

/// The text forms of the attributes of an XCP file.

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace Xcp {

/// A whole text as one number; false, with `value` untouched, otherwise.
bool ParseInteger(std::string_view text, std::int32_t& value);

/// Two integers parted by blanks; zeros for what is unreadable.
std::array<std::int32_t, 2> ParseIntegerPair(std::string_view text);

/// Exactly as many numbers as `values` holds, parted by single blanks.
bool ParseNumbers(std::string_view text, std::span<double> values);

/// Cells, given singly after "v" or as count and value after "r", as alternating runs. Empty when
/// a count is unreadable or negative, or the cells outnumber those of any sensor.
std::vector<std::uint16_t> ParseThresholdRuns(std::string_view text);

}  // namespace Xcp
