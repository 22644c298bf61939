#pragma once

#include <list>
#include <mutex>
#include <optional>
#include <string>

namespace quarnel::strell {

/// What of the server's machine its clients may touch. Safe to share between threads.
class ClientReach {
public:
    void setNetworkInterface(const std::string& address);
    std::string getNetworkInterface() const;

    void setPluginDirectory(const std::string& directory);
    /// The path of the plug-in with this plain file name.
    std::optional<std::string> findPlugin(const std::string& name) const;

    void setImportDirectories(const std::list<std::string>& directories);
    /// True when all that would be read is regular files that, links resolved, lie in an import
    /// directory.
    bool mayRead(const std::string& filename, bool sliced) const;

private:
    bool isImportable(const std::string& path) const;

    mutable std::mutex _mutex;
    std::string _networkInterface;
    std::string _pluginDirectory;
    std::list<std::string> _importDirectories;
};

}  // namespace quarnel::strell
