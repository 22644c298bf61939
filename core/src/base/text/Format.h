#pragma once

#include <string>

namespace quarnel {

/// `printf` into a string, as the "C" locale prints whatever locale the host has chosen.
[[gnu::format(printf, 1, 2)]] std::string formatText(const char* format, ...);

}  // namespace quarnel
