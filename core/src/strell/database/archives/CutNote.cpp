#include "core/src/strell/database/archives/CutNote.h"

#include <sys/file.h>

#include <algorithm>
#include <sstream>

#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/SlicedFile.h"

namespace quarnel::strell {

namespace {

constexpr char kSuffix[] = ".cut";

files::File openLocked(const std::string& path, const char* mode) {
    files::File file = files::open(path, mode);
    if (file && ::flock(::fileno(file.get()), LOCK_EX | LOCK_NB) != 0) file.reset();
    return file;
}

/// Those that are listed and on the disk.
std::list<std::string> slicesOf(const std::string& masterFilename) {
    std::list<std::string> paths;
    SlicedFile::getFilenames(paths, masterFilename);
    while (!paths.empty() && !FileUtilities::fileExists(paths.front())) paths.pop_front();
    return paths;
}

}  // namespace

CutNote::CutNote(const std::string& masterFilename, unsigned long long lastOffset)
    : _path(masterFilename + kSuffix) {
    const auto slices = slicesOf(masterFilename);
    const auto length = slices.empty() ? std::nullopt : files::length(slices.front());
    if (length) _file = openLocked(_path, "w");
    if (!_file) return;
    files::write(_file, std::to_string(*length) + ' ' + std::to_string(lastOffset) + ' ' +
                            slices.front() + '\n');
    std::fflush(_file.get());
}

CutNote::CutNote(const std::string& masterFilename)
    : _path(masterFilename + kSuffix), _file(openLocked(_path, "r+")) {
    if (!_file) return;
    std::istringstream note(files::readAll(_path).value_or(""));
    note.imbue(std::locale::classic());
    Cut cut;
    std::string slice;
    note >> cut.length >> cut.lastOffset;
    const bool isWhole = std::getline(note.ignore(), slice).good();

    const auto slices = slicesOf(masterFilename);
    if (!isWhole || slices.empty() || std::ranges::count(slices, slice) > 0) return;
    std::remove(slice.c_str());
    _abandonedCut = cut;
}

CutNote::~CutNote() {
    if (_file) std::remove(_path.c_str());
}

}  // namespace quarnel::strell
