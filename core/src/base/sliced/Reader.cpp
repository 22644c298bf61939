#include "core/src/base/sliced/Reader.h"

#include <sys/stat.h>
#include <unistd.h>

#include <numeric>
#include <utility>

#include "quarnel/base/Logger.h"

namespace quarnel::sliced {
namespace {

constexpr int kLongRead = 8192;
/// While numbers close up after removals, one that was read too early may be too low by some.
constexpr unsigned int kStepsUp = 8;

Reader::Offset presentLength(const files::File& file) {
    struct stat status;
    return ::fstat(::fileno(file.get()), &status) == 0 ? status.st_size : 0;
}

}  // namespace

bool Reader::open() {
    return lookForSlices([&] {
        const bool awaitsFirstSlice = _slices.isListed() && !_slices.contains(0);
        return awaitsFirstSlice || enter({}, 0);
    });
}

bool Reader::lookForSlices(const std::function<bool()>& look) {
    // A numbered slice that becomes the first may have been seen before it moved.
    const auto first = [&] { return _slices.path(0) + _slices.identity(0); };
    for (std::string before = first();; before = first()) {
        if (look()) return true;
        _slices.refresh();
        if (first() == before) return false;
    }
}

void Reader::follow() {
    _slices.refresh();
    if (!_open.file || (!_isRemoved && _slices.identity(_slice.number) == _open.identity)) return;

    const std::string previousFirst = std::exchange(_identityOfFirst, _slices.identity(0));
    unsigned int end = _slice.number + 1 + kStepsUp;
    while (end > 0 && _slices.identity(end - 1) != _open.identity) --end;
    _isRemoved = end == 0;
    if (!_isRemoved) {
        _slice.number = end - 1;
        _open.identityOfNext = _slices.identity(end);
    } else if (_identityOfFirst != previousFirst) {
        _slice.number = 0;  // The oldest go first, so all before it have gone too.
    }
    _slice.start = 0;
    for (unsigned int number = 0; number < _slice.number; ++number) {
        _slice.start += _slices.size(number).value_or(0);
    }
}

int Reader::read(unsigned char* data, int length) {
    if (!_open.file) {
        _slices.refresh();
        if (!_slices.isListed() || _slice.number != 0 || offset() != 0) return -1;
        if (!enter({}, 0)) return 0;
    }
    int total = readSlice(data, length);
    while (total < length && !std::ferror(_open.file.get())) {
        if (!_next.file) {
            _next = openNext();
            if (!_next.file) break;
            // The writer may have added to this slice just before it started the next.
            total += readSlice(data + total, length - total);
            if (total == length || std::ferror(_open.file.get())) break;
        }
        take(std::exchange(_next, {}), {nextNumber(), offset()});
        total += readSlice(data + total, length - total);
    }
    return total == 0 && std::ferror(_open.file.get()) ? -1 : total;
}

Reader::OpenSlice Reader::openNext() {
    for (;;) {
        OpenSlice next = openSlice(nextNumber());
        // A removal since the list was last read may have put another one there.
        follow();
        if (_slices.identity(nextNumber()) != next.identity) continue;

        if (next.file && _isRemoved && next.identity != _open.identityOfNext) {
            Logger::log("SlicedFile", "read",
                        "Slices before " + _slices.path(nextNumber()) + " were removed unread.");
        }
        return next;
    }
}

Reader::OpenSlice Reader::openSlice(unsigned int number) const {
    const std::string path = _slices.path(number);
    // Only a regular file: a pipe that a master file names would block for ever.
    files::File file = files::length(path) ? files::open(path, "r") : nullptr;
    return {_slices.identity(number, file), _slices.identity(number + 1), std::move(file)};
}

void Reader::take(OpenSlice open, Slice slice) {
    _open = std::move(open);
    _isRemoved = false;
    _slice = slice;
    _sliceOffset = 0;
    _isStreamBehind = false;
    _next = _open.file ? openNext() : OpenSlice();
}

int Reader::readSlice(unsigned char* data, int length) {
    std::clearerr(_open.file.get());
    // Through the stream's buffer, a long read takes two system calls unless it is aligned.
    if (length >= kLongRead) {
        const auto count =
            ::pread(::fileno(_open.file.get()), data, length, static_cast<off_t>(_sliceOffset));
        if (count >= 0) {
            _sliceOffset += count;
            _isStreamBehind = true;
            return static_cast<int>(count);
        }
    }
    if (_isStreamBehind && !moveWithinSlice(_sliceOffset)) return 0;
    const std::size_t count = std::fread(data, 1, length, _open.file.get());
    _sliceOffset += count;
    return static_cast<int>(count);
}

Reader::Offset Reader::length() {
    follow();
    std::vector<Offset> sizes;
    lookForSlices([&] {
        sizes = _slices.sizes();
        return !sizes.empty();
    });
    return std::reduce(sizes.begin(), sizes.end());
}

bool Reader::seekFromBegin(Offset distance) {
    _slices.refresh();
    return lookForSlices([&] {
        if (!_slices.contains(0)) return _slices.isReadable() && distance == 0;
        return walkForward({}, distance, Boundary::Later);
    });
}

bool Reader::seekFromEnd(Offset distance) {
    _slices.refresh();
    return lookForSlices([&] {
        const std::vector<Offset> sizes = _slices.sizes();
        if (!_slices.isReadable() || sizes.size() < _slices.entries().size()) return false;
        if (sizes.empty()) return _slices.isListed() && distance == 0;

        const Slice pastLast{static_cast<unsigned int>(sizes.size()),
                             std::reduce(sizes.begin(), sizes.end())};
        return walkBackward(pastLast, distance, Boundary::Later);
    });
}

bool Reader::seekForward(Offset distance) {
    follow();
    const Offset target = _sliceOffset + distance;
    const Offset length = _open.file ? presentLength(_open.file) : 0;
    if (_open.file && target <= length) return moveWithinSlice(target);
    return walkForward(_slice, _isRemoved ? target - length : target, Boundary::Earlier);
}

bool Reader::seekBackward(Offset distance) {
    follow();
    if (distance > _sliceOffset) {
        return walkBackward(_slice, distance - _sliceOffset, Boundary::Earlier);
    }
    if (_open.file) return moveWithinSlice(_sliceOffset - distance);
    return distance == 0 || enter(_slice, _sliceOffset - distance);
}

/// Goes to `distance` after the start of `from`.
bool Reader::walkForward(Slice from, Offset distance, Boundary boundary) {
    for (Slice slice = from;; ++slice.number) {
        const auto size = _slices.size(slice.number);
        if (!size) return false;
        if (distance < *size || (distance == *size && boundary == Boundary::Earlier)) {
            return enter(slice, distance);
        }
        if (!_slices.contains(slice.number + 1)) return enter(slice, *size) && distance == *size;
        distance -= *size;
        slice.start += *size;
    }
}

/// Goes to `distance` before the start of `from`.
bool Reader::walkBackward(Slice from, Offset distance, Boundary boundary) {
    for (Slice slice = from; slice.number > 0;) {
        const auto size = _slices.size(--slice.number);
        if (!size) return false;
        slice.start -= *size;
        if (distance < *size || (distance == *size && boundary == Boundary::Later)) {
            return enter(slice, *size - distance);
        }
        distance -= *size;
    }
    return enter({}, 0) && distance == 0;
}

bool Reader::enter(Slice slice, Offset position) {
    _identityOfFirst = _slices.identity(0);
    take(openSlice(slice.number), slice);
    return _open.file && moveWithinSlice(position);
}

bool Reader::moveWithinSlice(Offset position) {
    if (::fseeko(_open.file.get(), static_cast<off_t>(position), SEEK_SET) != 0) return false;
    _sliceOffset = position;
    _isStreamBehind = false;
    return true;
}

}  // namespace quarnel::sliced
