#pragma once

#include <map>
#include <mutex>
#include <string>

#include "core/src/base/files/File.h"

namespace quarnel::vision::sim {

/// Keeps what earlier renderings left in a folder from passing for a part of the latest, as the
/// outer tiles of a larger mosaic would. The files that are ours stand in a list in that folder,
/// ".mosaics", until somebody changes or replaces them.
class RenderedFiles {
public:
    /// Outputs of the same name may stand side by side in several forms.
    RenderedFiles(const std::string& folder, const std::string& form);

    /// For any thread, before it writes the file.
    void add(const std::string& path);

    /// Ends the rendering. If that has succeeded, the other files of the outputs that it has
    /// written go. False if one of them stays.
    bool finish(bool hasSucceeded);

private:
    struct Entry {
        std::string form;
        /// Empty while the file is being written.
        std::string version;
    };
    using List = std::map<std::string, Entry>;

    std::string getVersion(const std::string& name) const;
    /// Leaves the list open for more.
    bool save(const List& files);
    bool append(const std::string& name, const Entry& entry);

    std::string _folder;
    std::string _form;
    List _earlier, _latest;
    std::mutex _mutex;
    files::File _list;
};

}  // namespace quarnel::vision::sim
