/*
 * Presents the slices of a file as one run of bytes. The constructor lays them end to end by their
 * lengths at that moment; `read` finds the slice that holds the offset and goes on into the next
 * ones.
 */
#include "core/src/codecs/mpeg2/systems/files/SliceTable.h"

#include <algorithm>

#include "core/src/base/files/File.h"
#include "quarnel/base/SlicedFile.h"

namespace quarnel::codecs {

SliceTable::SliceTable(const std::string& filename) {
    std::list<std::string> paths;
    SlicedFile::getFilenames(paths, filename);
    for (const std::string& path : paths) {
        const auto length = files::length(path);
        // Missing ones at the front have been dropped.
        if (!length && !_slices.empty()) break;
        if (length) _slices.push_back({path, size(), size() + *length});
    }
}

Bytes SliceTable::read(std::uint64_t offset, std::size_t length) {
    Bytes bytes;
    // The first slice to end after the offset: with slices of 100 bytes, offset 100 lies in the
    // second.
    auto slice = std::ranges::upper_bound(_slices, offset, {}, &Slice::end);
    for (; slice != _slices.end() && bytes.size() < length; ++slice) {
        if (_current != &*slice) _file = open(slice->path, false);
        _current = &*slice;
        const std::uint64_t position = offset + bytes.size() - slice->begin;
        const std::uint64_t left = slice->end - slice->begin - position;
        const Bytes part =
            _file->read(position, std::min<std::uint64_t>(length - bytes.size(), left));
        bytes.insert(bytes.end(), part.begin(), part.end());
        // A slice that gives less than its recorded length ends the read, or later bytes would
        // move to wrong offsets.
        if (part.size() < left && bytes.size() < length) break;
    }
    return bytes;
}

}  // namespace quarnel::codecs
