#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/SlicedFile.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

/// Reads a `SlicedFile`, such as a recorded archive, in either direction.
class QUARNEL_API SlicedFileMediaSource : public MediaSource {
public:
    explicit SlicedFileMediaSource(const std::string& filename, unsigned long long baseOffset = 0)
        : MediaSource(baseOffset, false, true), _filename(filename) {}

    std::string getFilename() const { return _filename; }
    unsigned long long getLastByteOffset() const override { return _file.getLength(); }

    bool isOpen() const override { return _file.isOpen(); }
    /// An open source returns to its base offset, which must lie inside the file.
    bool open() override;
    void close() override { _file.close(); }

    StatusEnum acquire(unsigned char* buffer, unsigned int length, unsigned int& acquired,
                       bool serverControlled) override;
    bool setDirection(DirectionEnum direction, bool serverControlled, int offset) override;

private:
    StatusEnum readForward(unsigned char* buffer, unsigned int length, unsigned int& acquired);
    StatusEnum readBackward(unsigned char* buffer, unsigned int length, unsigned int& acquired);

    std::string _filename;
    SlicedFile _file;
};

}  // namespace quarnel::strell
