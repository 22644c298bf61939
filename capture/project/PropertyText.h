#pragma once

/// The text forms of property values, which project files hold. None depends on the locale.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Fenra {

/// With 17 significant digits, so that it reads back exactly; or "nan" or "inf", with its sign.
std::string DoubleToPropertyText(double value);

/// Reads the whole text, without surrounding blanks, as a bool, int, unsigned, `std::uint64_t`,
/// float, double or string. A bool is the number 0 or 1; unsigned types refuse a minus sign.
template <class T>
std::optional<T> ReadPropertyText(std::string_view text);

}  // namespace Fenra
