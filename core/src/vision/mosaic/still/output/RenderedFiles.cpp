#include "core/src/vision/mosaic/still/output/RenderedFiles.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace quarnel::vision::sim {
namespace {

namespace fs = std::filesystem;

constexpr char kListName[] = "/.mosaics";

/// That a list may name: no other file of the disk.
bool isInside(const fs::path& name) {
    return name.is_relative() && std::ranges::count(name, "..") == 0;
}

/// Removes a file, and then the folders that this leaves empty.
bool removeFile(const std::string& folder, const fs::path& name) {
    std::error_code error, ignored;
    fs::remove(folder / name, error);
    for (fs::path parent = name.parent_path(); !parent.empty(); parent = parent.parent_path()) {
        if (!fs::remove(folder / parent, ignored)) break;
    }
    return !error;
}

}  // namespace

RenderedFiles::RenderedFiles(const std::string& folder, const Origin& origin)
    : _folder(folder), _origin(origin) {
    std::error_code absent;
    const auto listed = fs::last_write_time(folder + kListName, absent);
    std::ifstream list(folder + kListName);
    std::string name;
    for (Origin from; std::getline(list, from.survey, '\0') &&
                      std::getline(list, from.form, '\0') && std::getline(list, name, '\0');) {
        const auto written = fs::last_write_time(fs::path(folder) / name, absent);
        if (!absent && written <= listed && isInside(name)) _earlier[name] = from;
    }
    save(_earlier);
}

RenderedFiles::~RenderedFiles() {
    std::error_code ignored;  // a file that is newer than the list would not count as ours
    fs::last_write_time(_folder + kListName, fs::file_time_type::clock::now(), ignored);
}

void RenderedFiles::add(const std::string& path) {
    const std::string name = path.substr(_folder.size() + 1);
    const std::lock_guard lock(_mutex);
    _latest[name] = _origin;
    append(name, _origin);
}

bool RenderedFiles::removeOutdated() {
    bool isClean = true;
    for (const auto& [name, origin] : _earlier) {
        const bool isOutdated = origin.survey != _origin.survey || origin.form == _origin.form;
        if (_latest.contains(name) || (isOutdated && removeFile(_folder, name))) continue;
        _latest[name] = origin;
        isClean &= !isOutdated;
    }
    return save(_latest) && isClean;
}

bool RenderedFiles::save(const List& files) {
    _list = files::open(_folder + kListName, "w");
    return std::ranges::all_of(files,
                               [&](const auto& file) { return append(file.first, file.second); });
}

bool RenderedFiles::append(const std::string& name, const Origin& origin) {
    const std::string entry = origin.survey + '\0' + origin.form + '\0' + name + '\0';
    return _list && files::write(_list, entry) && std::fflush(_list.get()) == 0;
}

}  // namespace quarnel::vision::sim
