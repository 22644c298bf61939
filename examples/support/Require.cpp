/*
 * Turns failed checks into exceptions with a readable message, and prints warnings without
 * stopping the run.
 */
#include "Require.h"

#include <filesystem>
#include <iostream>
#include <stdexcept>

namespace fs = std::filesystem;

void require(bool condition, const std::string& subject, const char* complaint) {
    if (!condition) throw std::runtime_error(subject + ": " + complaint);
}

void warn(const std::string& program, const std::string& warning) {
    if (!warning.empty()) std::cerr << program << ": " << warning << '\n';
}

void checkInput(const std::string& path) {
    require(fs::exists(path), path, "no such file");
    require(fs::is_regular_file(path), path, "not a regular file");
    // Comes last because `fs::file_size()` throws an error of its own for a missing path.
    require(fs::file_size(path) > 0, path, "the file is empty");
}
