#pragma once

#include "quarnel/Export.h"

namespace quarnel {

class ImageListener;
class Size;

/// A live source of frames, such as a camera. It puts each new frame into the listener's image and
/// then calls the listener, on a thread of its own.
class QUARNEL_API ImageSource {
public:
    virtual ~ImageSource() = default;

    /// Prepares to capture. The listener is borrowed until `close`.
    virtual bool open(ImageListener* listener) = 0;
    /// Stops, frees what capturing needs and forgets the listener.
    virtual bool close() = 0;

    /// Frames come from here on, until `stop`.
    virtual bool start() = 0;
    virtual bool stop() = 0;

    virtual bool isOpen() = 0;
    virtual bool isRunning() = 0;

    // These need an open source. Periods are the milliseconds between two frames.

    virtual bool getSize(Size& size) const = 0;
    virtual bool getFramePeriod(double& period) const = 0;
    virtual bool setSize(const Size& size) = 0;
    virtual bool setFramePeriod(double period) = 0;
};

}  // namespace quarnel
