#pragma once

#include <fstream>

#include "core/src/protocols/rtp/Bytes.h"
#include "quarnel/base/SlicedFile.h"

namespace quarnel::protocols::rtp {

/// Reads a plain or a sliced file, which may still be growing.
class MediaFile {
public:
    /// A plain file must be a regular one: opening a pipe could block for ever.
    bool open(const std::string& filename, bool sliced);
    bool isSliced() const { return _sliced.isOpen(); }

    /// The next bytes, valid until the next call; none at the present end of the file.
    ByteSpan readChunk();
    /// Appends chunks to `out` until it holds `length` bytes; false when it stays empty.
    bool readInto(Buffer& out, unsigned int length);
    void seek(std::uint64_t offset);

private:
    std::filebuf _plain;
    SlicedFile _sliced;
    Bytes _chunk = Bytes(16384);
};

/// The block length for buffers that hold megabytes of a file.
constexpr unsigned int kLargeBlockLength = 1 << 20;
/// How much of a video stream is searched for its format.
constexpr unsigned int kFormatReach = 4 << 20;

}  // namespace quarnel::protocols::rtp
