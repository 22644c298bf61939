#pragma once

/// Patterns in which `*` stands for any run of characters, and every other byte for itself.

#include <set>
#include <string>
#include <string_view>

bool FastWildcardMatch(std::string_view text, std::string_view pattern);

bool MatchesAnyPattern(std::string_view name, const std::set<std::string>& patterns);

/// Whether some text matches both patterns.
bool VeskWildcardsOverlap(std::string_view a, std::string_view b);

/// Tries `VeskWildcardsOverlap` on known cases and reports wrong answers to the assertion handler.
void VeskWildcardsOverlapSelfTest();
