#include "core/src/base/sliced/Writer.h"

#include "quarnel/base/FileUtilities.h"

namespace quarnel::sliced {
namespace {

/// A relative path below the master file's directory is stored as seen from there.
std::string toStoredName(const std::string& masterFilename, const std::string& path) {
    const std::string prefix = getDirectory(masterFilename) + '/';
    const bool below = !FileUtilities::isPathAbsolute(path) && path.starts_with(prefix);
    return below ? path.substr(prefix.size()) : path;
}

}  // namespace

bool Writer::open() {
    if (_layout.maximumSliceSize == 0u) return false;
    if (_layout.master && !files::open(_layout.filename, "a")) return false;
    const SliceList slices(_layout);
    if (!slices.isReadable()) return false;

    while (const auto length = files::length(slices.path(_sliceCount))) {
        _sliceLength = *length;
        _length += *length;
        ++_sliceCount;
    }
    if (_sliceCount > 0) return continueLastSlice(slices);
    const bool callerStartsFirstSlice = _layout.master && !_layout.maximumSliceSize;
    return callerStartsFirstSlice || startSlice();
}

bool Writer::continueLastSlice(const SliceList& slices) {
    if (_layout.master) {
        Entries entries = slices.entries();
        // With a listed slice missing, new bytes would land in the middle of the file.
        if (_sliceCount < entries.size()) return false;
        _storedName = entries.back().name;
        if (entries.back().length) {  // It is about to become untrue.
            entries.back().length.reset();
            if (!rewriteEntries(_layout.filename, entries)) return false;
        }
    }
    _file = openSlice(slices.path(sliceNumber()), "a");
    return _file != nullptr;
}

bool Writer::write(std::string_view bytes) {
    if (!_file) return false;
    std::string_view rest = bytes;
    // A slice that was continued beyond the maximum takes all that comes.
    const auto maximum = _layout.maximumSliceSize;
    while (maximum && !rest.empty() && _sliceLength <= *maximum) {
        const std::size_t room = *maximum - _sliceLength;
        if (rest.size() < room) break;
        if (!append(rest.substr(0, room)) || !startSlice()) return false;
        rest.remove_prefix(room);
    }
    if (!append(rest)) return false;
    _length += bytes.size();
    return true;
}

bool Writer::append(std::string_view bytes) {
    // Going on after a failure would hide a hole in the data.
    if (std::ferror(_file.get()) || !files::write(_file, bytes)) return false;
    _sliceLength += bytes.size();
    return true;
}

bool Writer::flush() {
    return _file && std::fflush(_file.get()) == 0 && !std::ferror(_file.get());
}

bool Writer::startSlice() {
    if (!_layout.master) return switchTo(SliceList(_layout).path(_sliceCount), {});
    const std::string path = _layout.unusedPath();
    return switchTo(path, toStoredName(_layout.filename, path));
}

bool Writer::startSlice(const std::string& name) {
    const std::string path = besideMaster(_layout.filename, name);
    return !name.empty() && !FileUtilities::fileExists(path) && switchTo(path, name);
}

bool Writer::switchTo(const std::string& path, const std::string& storedName) {
    if (!isStorable(storedName)) return false;
    if (_sliceCount > 0 && !finishSlice()) return false;
    if (!files::createDirectories(getDirectory(path))) return false;

    files::File file = openSlice(path, "w");
    if (!file) return false;
    if (_layout.master && !appendEntry(_layout.filename, storedName)) {
        std::remove(path.c_str());
        return false;
    }
    _file = std::move(file);
    _storedName = storedName;
    _sliceLength = 0;
    ++_sliceCount;
    return true;
}

files::File Writer::openSlice(const std::string& path, const char* mode) {
    files::File file = files::open(path, mode);
    if (file) std::setvbuf(file.get(), _buffer.data(), _IOFBF, _buffer.size());
    return file;
}

bool Writer::finishSlice() {
    if (!_file || !files::close(_file)) return false;
    return !_layout.master || recordLength(_layout.filename, _storedName, _sliceLength);
}

}  // namespace quarnel::sliced
