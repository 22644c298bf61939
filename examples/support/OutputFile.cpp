#include "OutputFile.h"

#include <unistd.h>

#include <filesystem>

#include "Require.h"

namespace fs = std::filesystem;

OutputFile::OutputFile(const std::string& path, const std::string& input)
    : _path(path), _target(path), _unfinishedPath(path) {
    std::error_code none;
    require(input.empty() || !fs::equivalent(path, input, none), path, "would overwrite the input");
    const bool exists = fs::exists(path, none);
    if (exists) _target = fs::canonical(path, none);
    if (!exists || fs::is_regular_file(path, none)) {
        // Another run may be writing a file of the same name.
        _unfinishedPath = _target + '.' + std::to_string(getpid()) + ".part";
    }
    open(_unfinishedPath, std::ios::binary);
    require(is_open(), path, "cannot be created");
}

OutputFile::~OutputFile() {
    std::error_code none;
    if (_unfinishedPath != _target) fs::remove(_unfinishedPath, none);
}

void OutputFile::finish() {
    close();
    require(good(), _path, "cannot be written");
    if (_unfinishedPath == _target) return;
    std::error_code error;
    fs::rename(_unfinishedPath, _target, error);
    require(!error, _path, "cannot be written");
}
