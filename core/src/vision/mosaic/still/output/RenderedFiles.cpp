/*
 * Tracks the files of a folder as entries of form, version and name in a list on disk. The
 * constructor loads the entries that still match their files. `add` appends a new file with an
 * empty version before it is written, so a killed rendering leaves it listed, and `finish` removes
 * outdated files, fills in versions and writes the list anew. `_list` stays open in between, and
 * `add` locks because it changes both the map and the list.
 */
#include "core/src/vision/mosaic/still/output/RenderedFiles.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>

#include "core/src/base/text/Format.h"

namespace quarnel::vision::sim {
namespace {

namespace fs = std::filesystem;

constexpr char kListName[] = "/.mosaics";

/// That a list may name: no other file of the disk.
bool isInside(const fs::path& name) {
    return name.is_relative() && std::ranges::count(name, "..") == 0;
}

/// The mosaic or ortho image that a file belongs to.
std::string getOutput(const fs::path& name) {
    // Mosaic_000.kml and Mosaic_000/1/2.png both give Mosaic_000.
    return name.begin()->stem();
}

/// Removes a file, and then the folders that this leaves empty.
bool removeFile(const std::string& folder, const fs::path& name) {
    std::error_code error, ignored;
    fs::remove(folder / name, error);
    for (fs::path parent = name.parent_path(); !parent.empty(); parent = parent.parent_path()) {
        // Removing a folder that still holds something fails, which ends the climb.
        if (!fs::remove(folder / parent, ignored)) break;
    }
    return !error;
}

}  // namespace

RenderedFiles::RenderedFiles(const std::string& folder, const std::string& form)
    : _folder(folder), _form(form) {
    std::ifstream list(folder + kListName);
    const auto read = [&](std::string& field) -> bool { return !!std::getline(list, field, '\0'); };
    std::string name;
    for (Entry entry; read(entry.form) && read(entry.version) && read(name);) {
        const std::string version = getVersion(name);
        // A rendering that was killed has left no versions.
        const bool isUnchanged = entry.version.empty() || entry.version == version;
        // A later entry for the same name replaces an earlier one, so the empty version appended
        // by `add` wins over the old version.
        if (!version.empty() && isUnchanged && isInside(name)) _earlier[name] = entry;
    }
    save(_earlier);
}

void RenderedFiles::add(const std::string& path) {
    // `path` must start with the folder and one slash.
    const std::string name = path.substr(_folder.size() + 1);
    const std::lock_guard lock(_mutex);
    append(name, _latest[name] = {_form, {}});
}

bool RenderedFiles::finish(bool hasSucceeded) {
    std::set<std::string> outputs;
    for (const auto& [name, entry] : _latest) outputs.insert(getOutput(name));
    bool isClean = true;
    for (const auto& [name, entry] : _earlier) {
        const bool isOutdated =
            hasSucceeded && entry.form == _form && outputs.contains(getOutput(name));
        if (_latest.contains(name) || (isOutdated && removeFile(_folder, name))) continue;
        // Files that stay are listed again, so a later rendering can still remove them.
        _latest[name] = entry;
        isClean &= !isOutdated;
    }
    for (auto& [name, entry] : _latest) {
        // Read only now, after the writing, as length and time change until then.
        if (entry.version.empty()) entry.version = getVersion(name);
    }
    return save(_latest) && isClean;
}

std::string RenderedFiles::getVersion(const std::string& name) const {
    const auto version = files::version(_folder + '/' + name);
    if (!version) return {};
    return formatText("%llu,%lld.%09lld", version->length, version->seconds, version->nanoseconds);
}

bool RenderedFiles::save(const List& files) {
    _list = files::open(_folder + kListName, "w");
    return std::ranges::all_of(files,
                               [&](const auto& file) { return append(file.first, file.second); });
}

bool RenderedFiles::append(const std::string& name, const Entry& entry) {
    std::string text;
    for (const std::string& field : {entry.form, entry.version, name}) {
        text += field + '\0';
    }
    return _list && files::write(_list, text) && std::fflush(_list.get()) == 0;
}

}  // namespace quarnel::vision::sim
