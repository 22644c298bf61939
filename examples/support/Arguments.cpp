/*
 * Walks through the arguments once, storing the word behind a known option as its value and one
 * other word as the file. A second file, an unknown option or a missing file gives false.
 */
#include "Arguments.h"

#include <algorithm>

bool readArguments(const std::vector<std::string>& arguments, std::string& file,
                   const ValueOptions& options) {
    for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
        const auto option = std::ranges::find(options, *argument, &ValueOptions::value_type::first);
        // An option at the very end has no value to take, so "FILE --png" falls through to the
        // failure below.
        if (option != options.end() && argument + 1 != arguments.end()) {
            *option->second = *++argument;
        } else if (file.empty() && !argument->starts_with("-")) {
            file = *argument;
        } else {
            return false;
        }
    }
    return !file.empty();
}
