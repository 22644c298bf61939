#include "core/src/strell/protocol/SliceRow.h"

#include <algorithm>
#include <cstdio>

#include "quarnel/base/FileUtilities.h"

namespace quarnel::strell {

namespace {

/// The slices beyond a ring's maximum in which readers may finish.
constexpr std::size_t kGraceSlices = 2;

}  // namespace

std::string SliceRow::nextRingName() const {
    const std::string name =
        _ring.baseName + '-' + std::to_string(_nextNumber) + '.' + _ring.extension;
    return _ring.directory.empty() ? name : _ring.directory + '/' + name;
}

bool SliceRow::isNextSliceDue() const {
    return _ring.period.count() > 0 &&
           std::chrono::steady_clock::now() - _newestSince >= _ring.period;
}

bool SliceRow::isOverfull() const {
    return _ring.maximumSlices > 0 && _slices.size() > _ring.maximumSlices + kGraceSlices;
}

unsigned long long SliceRow::validBegin() const {
    const bool hasExpired = _ring.maximumSlices > 0 && _slices.size() > _ring.maximumSlices;
    return _slices[hasExpired ? _slices.size() - _ring.maximumSlices : 0].begin;
}

std::string SliceRow::pathOf(const std::string& name) const {
    const std::size_t separator = _masterFilename.find_last_of("/\\");
    if (separator == std::string::npos || FileUtilities::isPathAbsolute(name)) return name;
    return _masterFilename.substr(0, separator) + '/' + name;
}

bool SliceRow::list(const std::string& name) const {
    std::ofstream master(_masterFilename, std::ios::binary | std::ios::app);
    return static_cast<bool>(master << "<Slice>" << name << "</Slice>\n" << std::flush);
}

bool SliceRow::addSlice(const std::string& name) {
    const std::string path = pathOf(name);
    // Opening a name a second time would empty a recorded slice.
    if (std::ranges::find(_slices, path, &Slice::path) != _slices.end()) return false;
    std::ofstream file(path, std::ios::binary);
    if (!file || (!isRing() && !list(name))) return false;

    const unsigned long long begin = _slices.empty() ? 0 : end();
    _slices.push_back({path, _nextNumber++, begin, begin});
    _newest = std::move(file);
    _newestSince = std::chrono::steady_clock::now();
    return true;
}

bool SliceRow::append(const unsigned char* data, unsigned int length) {
    if (!_newest.write(reinterpret_cast<const char*>(data), length).flush()) return false;
    _slices.back().end += length;
    return true;
}

bool SliceRow::removeOldest() {
    const std::string& path = _slices.front().path;
    if (std::remove(path.c_str()) != 0 && FileUtilities::fileExists(path)) return false;
    _slices.pop_front();
    return true;
}

void SliceRow::removeFiles() {
    _newest.close();
    for (const Slice& slice : _slices) std::remove(slice.path.c_str());
    if (isRing()) {
        FileUtilities::removeDirectory(_ring.directory);
    } else {
        std::remove(_masterFilename.c_str());
    }
}

bool SliceRow::read(OpenSlice& open, unsigned long long offset, unsigned char* data,
                    unsigned long long length) const {
    while (length > 0) {
        const Slice& slice = *std::ranges::upper_bound(_slices, offset, {}, &Slice::end);
        if (!open.file.is_open() || !open.file || open.number != slice.number) {
            open = {std::ifstream(slice.path, std::ios::binary), slice.number};
        }
        const unsigned long long count = std::min(length, slice.end - offset);
        open.file.seekg(static_cast<std::streamoff>(offset - slice.begin));
        if (!open.file.read(reinterpret_cast<char*>(data), static_cast<std::streamsize>(count))) {
            return false;
        }
        offset += count;
        data += count;
        length -= count;
    }
    return true;
}

}  // namespace quarnel::strell
