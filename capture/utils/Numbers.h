#pragma once

#include <string>

/// Reads a whole text as a decimal number, whatever the locale; white space may lead. Infinities
/// and NaNs are known only as "1.#INF", "1.#IND" and "1.#QNAN", with an optional minus sign and any
/// trailing zeros. False, with `value` untouched, for any other text.
bool StringToDouble(const std::string& text, double& value);
bool StringToFloat(const std::string& text, float& value);
