#pragma once

#include <optional>
#include <string>

namespace quarnel::sliced {

/// "/data/clip.ts" is "/data/clip", "clip" and "ts".
struct NameParts {
    std::string stem;
    std::string name;
    std::string extension;

    explicit NameParts(const std::string& filename);
};

/// All before the last slash or backslash; empty when there is none.
std::string getDirectory(const std::string& path);
/// Joins with a slash, unless `directory` is empty.
std::string join(const std::string& directory, const std::string& name);
/// `path` as seen from the directory of `masterFilename`.
std::string besideMaster(const std::string& masterFilename, const std::string& path);
/// "directory/name-suffix.extension", without the parts that are empty.
std::string createFilename(const std::string& directory, const std::string& name,
                           const std::string& extension, const std::string& suffix);

/// Where the slices of one file lie, and how new ones are named and cut.
struct Layout {
    std::string filename;
    bool master = false;
    std::string sliceDirectory;
    std::string sliceName;
    std::string sliceExtension;
    std::optional<unsigned int> maximumSliceSize;

    /// The layout that a file's name stands for.
    static Layout of(const std::string& filename);

    /// The path of a slice in the numbered layout.
    std::string numberedPath(unsigned int number) const;
    /// A path for a new slice in the master layout, at which no file exists.
    std::string unusedPath() const;
};

}  // namespace quarnel::sliced
