/*
 * Makes a uniquely named folder under the system's temporary directory and removes it with its
 * content.
 */
#include "tests/support/TemporaryDirectory.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <system_error>

namespace quarnel::test {

TemporaryDirectory::TemporaryDirectory()
    : _path(std::filesystem::temp_directory_path() / "quarnel-XXXXXX") {
    // mkdtemp replaces the six X in place, so `_path` then holds the real name.
    if (!mkdtemp(_path.data())) throw std::system_error(errno, std::generic_category(), _path);
}

TemporaryDirectory::~TemporaryDirectory() {
    // A destructor must not throw, so errors of the removal are dropped.
    std::error_code ignored;
    std::filesystem::remove_all(_path, ignored);
}

}  // namespace quarnel::test
