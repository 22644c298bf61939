#pragma once

#include <cstdint>
#include <memory>

#include "core/src/vision/mosaic/video/interfaces/Records.h"

// All that goes into the algorithms and comes out of them.
namespace Tarrow {

/// Holds an object that ends through its `release`.
struct Releaser {
    template <class T>
    void operator()(T* object) const {
        object->release();
    }
};
template <class T>
using Owned = std::unique_ptr<T, Releaser>;

/// Read access to 8-bit pixels, the top row first.
class IImageWrapper {
public:
    enum EFormat : int { EFormatLum = 0, EFormatRGB = 1, EFormatBGR = 2 };

    virtual ~IImageWrapper() = default;

    virtual int getWidth() const = 0;
    virtual int getHeight() const = 0;
    virtual int getFormat() const = 0;
    /// In bytes.
    virtual int getStride() const = 0;
    virtual const std::uint8_t* getData() const = 0;
    virtual int getReserved() const { return 0; }
    /// Deletes an image that was made for the caller. The frame of a movie source ignores it.
    virtual void release() = 0;
};

/// The frames of a video. Each belongs to the source and lasts until the next read, which gives
/// false at the end and on an error.
class IMovieSource {
public:
    virtual ~IMovieSource() = default;

    /// 0 when it is not known.
    virtual double getDurationSeconds() const = 0;
    virtual unsigned int getTimestampTicksPerSecond() const = 0;
    virtual unsigned int getTimestampTicksPerFrame() const = 0;
    /// Has `getNextImage` give every `step`-th frame. Returns how many it passes over.
    virtual int setFrameStep(unsigned int step) = 0;

    virtual bool getNextImage(IImageWrapper*& image, Ticks& timestamp) = 0;
    virtual bool getImageAtTimestamp(const Ticks& wanted, IImageWrapper*& image,
                                     Ticks& timestamp) = 0;
    virtual bool getImageAtTime(double seconds, IImageWrapper*& image, Ticks& timestamp) = 0;
};

/// Corner records in the order of their timestamps.
class IMetadataDB {
public:
    virtual ~IMetadataDB() = default;

    virtual int getCount() const = 0;
    /// Null for an index out of range.
    virtual const FrameCornerRecord* getCornerRecord(int index) const = 0;
    /// Of the first record at or after `timestamp`; false when there is none.
    virtual bool findIndex(const Ticks& timestamp, int& index) const = 0;
};

class ILogCallback {
public:
    virtual ~ILogCallback() = default;

    /// One line, without its end.
    virtual void log(const char* text) = 0;
};

class IProgressCallback {
public:
    virtual ~IProgressCallback() = default;

    virtual void message(const char* text) = 0;
    /// From 0 to 1 of the running algorithm.
    virtual void progress(double fraction) = 0;
};

class IBinaryInputStream {
public:
    virtual ~IBinaryInputStream() = default;

    /// How many bytes were read: fewer than `count` only at the end or on an error.
    virtual unsigned int read(unsigned int count, void* destination) = 0;
};

class IBinaryOutputStream {
public:
    virtual ~IBinaryOutputStream() = default;

    /// False unless all bytes were written.
    virtual bool write(unsigned int count, const void* source) = 0;
};

/// Registrations between pairs of frames.
class ITrackingData {
public:
    virtual ~ITrackingData() = default;

    /// The caller releases the copy.
    virtual ITrackingData* clone() const = 0;
    virtual void release() = 0;
};

/// The plan of one mosaic.
class ILayout {
public:
    virtual ~ILayout() = default;

    virtual int getFrameCount() const = 0;
    /// The earliest and the latest frame. Writes nothing when there is none.
    virtual void getTimeRange(Ticks& first, Ticks& last) const = 0;
    /// In pixels, before scaling.
    virtual void getSize(int& width, int& height) const = 0;
    virtual bool isGeoregistered() const = 0;
    virtual GeoBounds getGeoBounds() const = 0;
};

class ILayoutSet {
public:
    virtual ~ILayoutSet() = default;

    virtual int getCount() const = 0;
    /// Stays the set's. An index out of range fails a check and gives null.
    virtual const ILayout* getLayout(int index) const = 0;
    /// The caller releases the copy.
    virtual ILayoutSet* clone() const = 0;
    virtual void release() = 0;
};

}  // namespace Tarrow
