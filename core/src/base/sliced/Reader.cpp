#include "core/src/base/sliced/Reader.h"

#include <sys/stat.h>
#include <unistd.h>

#include <numeric>

namespace quarnel::sliced {
namespace {

constexpr int kLongRead = 8192;

/// Only regular files are opened: a pipe that a master file names would block for ever.
files::File openSlice(const SliceList& slices, unsigned int number) {
    const std::string path = slices.path(number);
    return files::length(path) ? files::open(path, "r") : nullptr;
}

Reader::Offset presentLength(const files::File& file) {
    struct stat status;
    return ::fstat(::fileno(file.get()), &status) == 0 ? status.st_size : 0;
}

}  // namespace

bool Reader::open() {
    const SliceList slices(_layout);
    const bool awaitsFirstSlice = _layout.master && slices.isReadable() && !slices.contains(0);
    return awaitsFirstSlice || enter(slices, {}, 0);
}

int Reader::read(unsigned char* data, int length) {
    if (!_file) {
        if (!_layout.master || _sliceNumber != 0 || offset() != 0) return -1;
        if (!enter(SliceList(_layout), {}, 0)) return 0;
    }
    int total = readSlice(data, length);
    if (total == length) return total;

    const SliceList slices(_layout);
    while (total < length && !std::ferror(_file.get())) {
        files::File next = openSlice(slices, _sliceNumber + 1);
        if (!next) break;
        // The writer may have added to this slice just before it started the next.
        total += readSlice(data + total, length - total);
        if (total == length || std::ferror(_file.get())) break;

        _file = std::move(next);
        ++_sliceNumber;
        _sliceStart = offset();
        _sliceOffset = 0;
        total += readSlice(data + total, length - total);
    }
    return total == 0 && std::ferror(_file.get()) ? -1 : total;
}

int Reader::readSlice(unsigned char* data, int length) {
    std::clearerr(_file.get());
    // Through the stream's buffer, a long read takes two system calls unless it is aligned.
    if (length >= kLongRead &&
        ::pread(::fileno(_file.get()), data, length, static_cast<off_t>(_sliceOffset)) == length) {
        _sliceOffset += length;
        _isStreamBehind = true;
        return length;
    }
    if (_isStreamBehind && !moveWithinSlice(_sliceOffset)) return 0;
    const std::size_t count = std::fread(data, 1, length, _file.get());
    _sliceOffset += count;
    return static_cast<int>(count);
}

bool Reader::seekFromBegin(Offset distance) {
    const SliceList slices(_layout);
    if (!slices.contains(0)) return slices.isReadable() && distance == 0;
    return walkForward(slices, {}, distance, Boundary::Later);
}

bool Reader::seekFromEnd(Offset distance) {
    const SliceList slices(_layout);
    const std::vector<Offset> sizes = slices.sizes();
    if (!slices.isReadable() || sizes.size() < slices.entries().size()) return false;
    if (sizes.empty()) return _layout.master && distance == 0;

    const Slice pastLast{static_cast<unsigned int>(sizes.size()),
                         std::reduce(sizes.begin(), sizes.end())};
    return walkBackward(slices, pastLast, distance, Boundary::Later);
}

bool Reader::seekForward(Offset distance) {
    const Offset target = _sliceOffset + distance;
    if (_file && target <= presentLength(_file)) return moveWithinSlice(target);
    return walkForward(SliceList(_layout), {_sliceNumber, _sliceStart}, target, Boundary::Earlier);
}

bool Reader::seekBackward(Offset distance) {
    const Slice current{_sliceNumber, _sliceStart};
    if (distance > _sliceOffset) {
        return walkBackward(SliceList(_layout), current, distance - _sliceOffset,
                            Boundary::Earlier);
    }
    if (_file) return moveWithinSlice(_sliceOffset - distance);
    return distance == 0 || enter(SliceList(_layout), current, _sliceOffset - distance);
}

/// Goes to `distance` after the start of `from`.
bool Reader::walkForward(const SliceList& slices, Slice from, Offset distance, Boundary boundary) {
    for (Slice slice = from;; ++slice.number) {
        const auto size = slices.size(slice.number);
        if (!size) return false;
        if (distance < *size || (distance == *size && boundary == Boundary::Earlier)) {
            return enter(slices, slice, distance);
        }
        if (!slices.contains(slice.number + 1)) {
            return enter(slices, slice, *size) && distance == *size;
        }
        distance -= *size;
        slice.start += *size;
    }
}

/// Goes to `distance` before the start of `from`.
bool Reader::walkBackward(const SliceList& slices, Slice from, Offset distance, Boundary boundary) {
    for (Slice slice = from; slice.number > 0;) {
        const auto size = slices.size(--slice.number);
        if (!size) return false;
        slice.start -= *size;
        if (distance < *size || (distance == *size && boundary == Boundary::Later)) {
            return enter(slices, slice, *size - distance);
        }
        distance -= *size;
    }
    return enter(slices, {}, 0) && distance == 0;
}

bool Reader::enter(const SliceList& slices, Slice slice, Offset position) {
    _file = openSlice(slices, slice.number);
    _sliceNumber = slice.number;
    _sliceStart = slice.start;
    _sliceOffset = 0;
    return _file && moveWithinSlice(position);
}

bool Reader::moveWithinSlice(Offset position) {
    if (::fseeko(_file.get(), static_cast<off_t>(position), SEEK_SET) != 0) return false;
    _sliceOffset = position;
    _isStreamBehind = false;
    return true;
}

}  // namespace quarnel::sliced
