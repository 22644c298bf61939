#pragma once

#include <string>
#include <vector>

namespace Fenra {

/// Reads the 12 of a name such as "cam.channel.12". False, with `number` untouched, for other
/// names.
bool ParseChannelNumber(const std::string& name, int& number);

/// The first of "base - Copy", "base - Copy (1)" ... "base - Copy (9)" that does not exist yet.
/// False, with the last of them in `name`, when all do.
bool MakeCopyName(const std::vector<std::string>& existing, const std::string& base,
                  std::string& name);

}  // namespace Fenra
