#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

/// Reads a plain file, in either direction.
class QUARNEL_API FileMediaSource : public MediaSource {
public:
    explicit FileMediaSource(const std::string& filename, unsigned long long baseOffset = 0)
        : MediaSource(baseOffset, false, true), _filename(filename) {}

    std::string getFilename() const { return _filename; }
    /// The length that the file had when it was opened.
    unsigned long long getLastByteOffset() const override { return isOpen() ? _length : 0; }

    bool isOpen() const override { return _file != nullptr; }
    /// An open source returns to its base offset.
    bool open() override;
    void close() override { _file.reset(); }

    StatusEnum acquire(unsigned char* buffer, unsigned int length, unsigned int& acquired,
                       bool serverControlled) override;
    bool setDirection(DirectionEnum direction, bool serverControlled, int offset) override;

private:
    bool moveTo(unsigned long long position);
    StatusEnum readForward(unsigned char* buffer, unsigned int length, unsigned int& acquired);
    StatusEnum readBackward(unsigned char* buffer, unsigned int length, unsigned int& acquired);

    std::string _filename;
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> _file{nullptr, std::fclose};
    unsigned long long _length = 0;
    unsigned long long _position = 0;
};

}  // namespace quarnel::strell
