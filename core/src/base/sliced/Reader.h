#pragma once

#include "core/src/base/files/File.h"
#include "core/src/base/sliced/SliceList.h"

namespace quarnel::sliced {

/// The reading half of `SlicedFile`.
class Reader {
public:
    using Offset = unsigned long long;

    /// Borrows `layout`.
    explicit Reader(const Layout& layout) : _layout(layout) {}

    bool open();
    int read(unsigned char* data, int length);

    bool seekFromBegin(Offset distance);
    bool seekFromEnd(Offset distance);
    bool seekForward(Offset distance);
    bool seekBackward(Offset distance);

    Offset offset() const { return _sliceStart + _sliceOffset; }
    Offset sliceOffset() const { return _sliceOffset; }
    unsigned int sliceNumber() const { return _sliceNumber; }

private:
    /// A slice, and the offset of its first byte in the whole file.
    struct Slice {
        unsigned int number = 0;
        Offset start = 0;
    };
    /// Which slice gets a position that lies between two.
    enum class Boundary { Earlier, Later };

    int readSlice(unsigned char* data, int length);
    bool enter(const SliceList& slices, Slice slice, Offset position);
    bool moveWithinSlice(Offset position);
    bool walkForward(const SliceList& slices, Slice from, Offset distance, Boundary boundary);
    bool walkBackward(const SliceList& slices, Slice from, Offset distance, Boundary boundary);

    const Layout& _layout;
    files::File _file;
    unsigned int _sliceNumber = 0;
    Offset _sliceStart = 0;
    Offset _sliceOffset = 0;
    bool _isStreamBehind = false;  ///< `_file` has yet to be moved to `_sliceOffset`.
};

}  // namespace quarnel::sliced
