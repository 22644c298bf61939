#pragma once

#include "quarnel/Export.h"
#include "quarnel/base/Size.h"
#include "quarnel/display/SurfaceFormatEnum.h"

namespace quarnel::display {

/// A picture in the memory of a device, top row first.
class QUARNEL_API Surface {
public:
    virtual ~Surface() = default;

    virtual SurfaceFormatEnum getFormat() const = 0;
    virtual Size getSize() const = 0;

    /// Gives access to the samples until `unlock`, and the bytes from one row to the next. Null
    /// when the memory is out of reach; then there is nothing to unlock.
    virtual unsigned char* lock(unsigned int& pitch) = 0;
    virtual void unlock() = 0;
};

/// Keeps a surface locked.
class SurfaceLock {
public:
    explicit SurfaceLock(Surface& surface) : _surface(surface), _data(surface.lock(_pitch)) {}
    SurfaceLock(const SurfaceLock&) = delete;
    SurfaceLock& operator=(const SurfaceLock&) = delete;
    ~SurfaceLock() {
        if (_data) _surface.unlock();
    }

    /// Null when locking failed.
    unsigned char* data() const { return _data; }
    unsigned int pitch() const { return _pitch; }

private:
    Surface& _surface;
    unsigned int _pitch = 0;
    unsigned char* _data;
};

}  // namespace quarnel::display
