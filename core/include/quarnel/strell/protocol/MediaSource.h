#pragma once

#include "quarnel/Export.h"

namespace quarnel::strell {

/// A producer of media bytes, read forwards or backwards by one thread.
class QUARNEL_API MediaSource {
public:
    enum DirectionEnum : unsigned int { FORWARD = 0, REVERSE = 1 };

    enum StatusEnum {
        SUCCESS = 0,       ///< Possibly with no bytes, when none arrived in time: call again.
        END_OF_MEDIA = 1,  ///< In the current direction.
        NOT_OPEN = 2,
        UNSUPPORTED = 3,  ///< Not by this source in its current mode.
        FAILURE = 4       ///< The source has logged the cause.
    };

    MediaSource(unsigned long long baseOffset, bool managesTiming, bool seekable)
        : _baseOffset(baseOffset), _managesTiming(managesTiming), _seekable(seekable) {}
    MediaSource(const MediaSource&) = default;
    MediaSource& operator=(const MediaSource&) = default;
    virtual ~MediaSource() = default;

    /// The offset in the media of the first byte that `open` makes available.
    virtual void setBaseOffset(unsigned long long offset) { _baseOffset = offset; }
    virtual unsigned long long getBaseOffset() const { return _baseOffset; }
    virtual unsigned long long getFirstByteOffset() const { return 0; }
    virtual unsigned long long getLastByteOffset() const { return 0; }

    virtual bool isOpen() const { return false; }
    /// Success makes the direction `FORWARD`.
    virtual bool open() { return false; }
    virtual void close() {}

    virtual DirectionEnum getDirection() const { return _direction; }
    /// In reverse the bytes lie at the end of `buffer`, in media order. `serverControlled` says
    /// that a server's delivery is at the other end of the source.
    virtual StatusEnum acquire(unsigned char* buffer, unsigned int length, unsigned int& acquired,
                               bool serverControlled) = 0;
    virtual bool setDirection(DirectionEnum direction, bool serverControlled, int offset) = 0;

    /// True for a source that delivers at the media's own pace, such as a live feed.
    bool managesTiming() const { return _managesTiming; }
    bool isSeekable() const { return _seekable; }

protected:
    DirectionEnum _direction = FORWARD;
    unsigned long long _baseOffset;

private:
    bool _managesTiming;
    bool _seekable;
};

}  // namespace quarnel::strell
