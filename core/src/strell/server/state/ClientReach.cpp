/*
 * Answers what clients may reach: the network interface, plug-ins by name and importable files.
 * The settings are copied in and out under one mutex, so they can change while requests are
 * served. `mayRead` passes each path to `isImportable`, which takes the non-recursive mutex
 * itself, so `mayRead` must not hold it.
 */
#include "core/src/strell/server/state/ClientReach.h"

#include <algorithm>
#include <filesystem>

#include "quarnel/base/SlicedFile.h"

namespace quarnel::strell {

namespace {

namespace fs = std::filesystem;
using namespace std::string_view_literals;

// Compares whole path components, so /media/a holds /media/a/x but not /media/ab/x. A directory
// that cannot be resolved holds nothing.
bool isWithin(const fs::path& canonicalFile, const std::string& directory) {
    std::error_code error;
    const fs::path root = fs::canonical(directory, error);
    return !error && std::ranges::mismatch(root, canonicalFile).in1 == root.end();
}

bool isMasterFile(const std::string& filename) {
    return filename.ends_with(".xml") || filename.ends_with(".XML");
}

}  // namespace

void ClientReach::setNetworkInterface(const std::string& address) {
    const std::lock_guard lock(_mutex);
    _networkInterface = address;
}

std::string ClientReach::getNetworkInterface() const {
    const std::lock_guard lock(_mutex);
    return _networkInterface;
}

void ClientReach::setPluginDirectory(const std::string& directory) {
    const std::lock_guard lock(_mutex);
    _pluginDirectory = directory;
}

std::optional<std::string> ClientReach::findPlugin(const std::string& name) const {
    // The loader expands names such as $ORIGIN, which would lead out of the directory.
    const bool isPlain = !name.empty() && name.find_first_of("/\\$\0"sv) == std::string::npos;
    const std::lock_guard lock(_mutex);
    // With no directory set, every name is refused; otherwise the path is composed without looking
    // whether the file exists.
    if (!isPlain || _pluginDirectory.empty()) return std::nullopt;
    return _pluginDirectory + '/' + name;
}

void ClientReach::setImportDirectories(const std::list<std::string>& directories) {
    const std::lock_guard lock(_mutex);
    _importDirectories = directories;
}

bool ClientReach::mayRead(const std::string& filename, bool sliced) const {
    if (!sliced) return isImportable(filename);
    // A master file must be importable itself, and this is settled before `SlicedFile` is given
    // its name.
    if (isMasterFile(filename) && !isImportable(filename)) return false;
    std::list<std::string> slices;
    // `all_of` is true for an empty list, so a name that yields no slices has to be refused
    // separately.
    return filename.find('\0') == std::string::npos && SlicedFile::getFilenames(slices, filename) &&
           !slices.empty() &&
           std::ranges::all_of(slices, [this](const auto& slice) { return isImportable(slice); });
}

bool ClientReach::isImportable(const std::string& path) const {
    // System calls end a path at its first NUL, so the file checked could differ from the name
    // given.
    if (path.find('\0') != std::string::npos) return false;
    std::error_code error;
    const fs::path file = fs::canonical(path, error);
    if (error || !fs::is_regular_file(file, error)) return false;
    const std::lock_guard lock(_mutex);
    return std::ranges::any_of(_importDirectories,
                               [&](const auto& directory) { return isWithin(file, directory); });
}

}  // namespace quarnel::strell
