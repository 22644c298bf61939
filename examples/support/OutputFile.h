#pragma once

#include <fstream>
#include <string>

/// A file that gets its name once it is whole. A run that fails leaves what bore the name before;
/// one that is killed also leaves a file that ends in ".part". An existing file keeps its owner and
/// mode. Pipes and devices are written at once, as is a file in a folder that is closed to us.
class OutputFile : public std::ofstream {
public:
    /// Throws if the file cannot be created, or is the input.
    explicit OutputFile(const std::string& path, const std::string& input = {});
    ~OutputFile() override;

    /// What the file is called until it is whole.
    const std::string& unfinishedPath() const { return _unfinishedPath; }

    /// Throws if not all of it could be written.
    void finish();

private:
    std::string _path;
    std::string _target;  ///< what `_path` links to, or itself
    std::string _unfinishedPath;
};
