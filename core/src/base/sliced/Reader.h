#pragma once

#include <functional>

#include "core/src/base/files/File.h"
#include "core/src/base/sliced/SliceList.h"

namespace quarnel::sliced {

/// The reading half of `SlicedFile`. It stays with the bytes that follow while slices are removed.
class Reader {
public:
    using Offset = unsigned long long;

    /// Borrows `layout`.
    explicit Reader(const Layout& layout) : _slices(layout) {}

    bool open();
    int read(unsigned char* data, int length);

    bool seekFromBegin(Offset distance);
    bool seekFromEnd(Offset distance);
    bool seekForward(Offset distance);
    bool seekBackward(Offset distance);

    /// Of the whole file.
    Offset length();
    /// Takes up what has been added and removed since, on which these queries depend.
    void follow();
    Offset offset() const { return _slice.start + (_isRemoved ? 0 : _sliceOffset); }
    Offset sliceOffset() const { return _sliceOffset; }
    unsigned int sliceNumber() const { return _slice.number; }

private:
    /// A slice, and the offset of its first byte in the whole file.
    struct Slice {
        unsigned int number = 0;
        Offset start = 0;
    };
    struct OpenSlice {
        std::string identity;
        std::string identityOfNext;  ///< Of the slice after this one, when this one was last found.
        files::File file = nullptr;  ///< Null when there is no such slice.
    };
    /// Which slice gets a position that lies between two.
    enum class Boundary { Earlier, Later };

    unsigned int nextNumber() const { return _slice.number + (_isRemoved ? 0 : 1); }
    OpenSlice openSlice(unsigned int number) const;
    OpenSlice openNext();
    int readSlice(unsigned char* data, int length);
    void take(OpenSlice open, Slice slice);
    bool enter(Slice slice, Offset position);
    bool moveWithinSlice(Offset position);
    /// Runs `look` until it succeeds or no first slice has gone meanwhile.
    bool lookForSlices(const std::function<bool()>& look);
    bool walkForward(Slice from, Offset distance, Boundary boundary);
    bool walkBackward(Slice from, Offset distance, Boundary boundary);

    SliceList _slices;
    OpenSlice _open;
    OpenSlice _next;  ///< Held early, since a player that began with the oldest slice stays there.
    std::string _identityOfFirst;  ///< Of slice 0, when `_open` was last looked for.
    bool _isRemoved = false;  ///< `_open` is no longer listed, and `_slice` is the one after it.
    Slice _slice;
    Offset _sliceOffset = 0;
    bool _isStreamBehind = false;  ///< `_open` has yet to be moved to `_sliceOffset`.
};

}  // namespace quarnel::sliced
