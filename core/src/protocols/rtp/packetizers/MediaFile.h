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
    /// Whether a plain file has no more bytes at present.
    bool isAtEnd();
    /// Appends chunks to `out` until it holds `length` bytes; false when it stays empty.
    bool readInto(Buffer& out, unsigned int length);
    void seek(std::uint64_t offset);

private:
    std::filebuf _plain;
    SlicedFile _sliced;
    Bytes _chunk = Bytes(16384);
};

/// Whether it is a sliced file that is still being recorded.
bool isGrowing(const std::string& filename, bool sliced);

/// From a video's first access point on, this much holds all that tells its format.
constexpr unsigned int kFormatLength = 65536;

}  // namespace quarnel::protocols::rtp
