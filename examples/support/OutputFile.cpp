#include "OutputFile.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <vector>

#include "Require.h"

namespace fs = std::filesystem;

namespace {

bool takeOwnerAndMode(const std::string& path, const std::string& other) {
    struct stat old;
    if (stat(other.c_str(), &old) != 0) return true;  // There is none.
    return lchown(path.c_str(), old.st_uid, old.st_gid) == 0 &&
           chmod(path.c_str(), old.st_mode & ALLPERMS) == 0;
}

/// In blocks, because a stream that takes another as a whole does not tell of a full disk.
bool copyInto(const std::string& path, const std::string& source) {
    std::ifstream in(source, std::ios::binary);
    std::fstream out(path, std::ios::binary | std::ios::in | std::ios::out);
    // A full disk would cost the old contents, whose own room the new ones can have.
    if (!in || !out || fs::file_size(source) > fs::file_size(path) + fs::space(path).available ||
        truncate(path.c_str(), 0) != 0) {
        return false;
    }
    std::vector<char> block(1 << 20);
    while (in.read(block.data(), std::ssize(block)), in.gcount() > 0) {
        out.write(block.data(), in.gcount());
    }
    out.close();
    return in.eof() && out.good();
}

}  // namespace

OutputFile::OutputFile(const std::string& path, const std::string& input)
    : _path(path), _target(path), _unfinishedPath(path) {
    std::error_code none;
    require(input.empty() || !fs::equivalent(path, input, none), path, "would overwrite the input");
    const bool exists = fs::exists(path, none);
    if (!exists || fs::is_regular_file(path, none)) {
        if (exists) _target = fs::canonical(path, none);
        // Another run may be writing a file of the same name.
        _unfinishedPath = _target + '.' + std::to_string(getpid()) + ".part";
    }
    open(_unfinishedPath, std::ios::binary);
    // It may be writable in a folder that is not, but a full disk would cost the old contents.
    if (!is_open() && exists && errno != ENOSPC && errno != EDQUOT) {
        _unfinishedPath = _target;
        open(_target, std::ios::binary);
    }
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
    const auto replace = [&] { return std::rename(_unfinishedPath.c_str(), _target.c_str()) == 0; };
    // A file that can be neither replaced as it is nor written can still be replaced by our own.
    require((takeOwnerAndMode(_unfinishedPath, _target) && replace()) ||
                copyInto(_target, _unfinishedPath) || replace(),
            _path, "cannot be written");
}
