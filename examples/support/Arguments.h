#pragma once

#include <string>
#include <utility>
#include <vector>

/// Options that take a value, each with the text that receives it.
using ValueOptions = std::vector<std::pair<std::string, std::string*>>;

/// Reads "FILE [--option VALUE]...", in any order. False if the arguments are anything else.
bool readArguments(const std::vector<std::string>& arguments, std::string& file,
                   const ValueOptions& options);
