#pragma once

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

class MediaBuffer;

/// One reader of a recording that may still be growing. At the live end, `acquire` waits for the
/// recorder. A copy shares the reader, which only `close` gives back.
class QUARNEL_API MediaBufferMediaSource : public MediaSource {
public:
    /// `buffer` is borrowed. An absolute `baseOffset` counts from the first byte ever recorded,
    /// any other from the first one still held; once open, all offsets are absolute.
    explicit MediaBufferMediaSource(MediaBuffer* buffer, unsigned long long baseOffset = 0,
                                    bool absoluteOffset = false)
        : MediaSource(baseOffset, false, true), _buffer(buffer), _absoluteOffset(absoluteOffset) {}

    bool usesAbsoluteOffset() const { return _absoluteOffset; }
    /// Includes the bytes that were discarded before this reader came to them.
    unsigned long long getBaseOffset() const override;
    unsigned long long getFirstByteOffset() const override;
    unsigned long long getLastByteOffset() const override;
    /// The reader's position; 0 while closed.
    long long getMediaBufferOffset(bool absolute) const;

    bool isOpen() const override;
    bool open() override;
    void close() override;

    StatusEnum acquire(unsigned char* buffer, unsigned int length, unsigned int& acquired,
                       bool serverControlled) override;
    bool setDirection(DirectionEnum direction, bool serverControlled, int offset) override;

private:
    bool moveTo(unsigned long long offset);

    MediaBuffer* _buffer;
    unsigned int _reader = 0;
    bool _opened = false;
    bool _absoluteOffset;
};

}  // namespace quarnel::strell
