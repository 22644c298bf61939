#pragma once

#include <array>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/src/base/files/File.h"
#include "core/src/vision/mosaic/video/interfaces/Algorithms.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/BatchVideoMosaicker.h"
#include "quarnel/vision/VideoSource.h"

// The interfaces of the movie-to-mosaic library, over the SDK's types.
namespace quarnel::vision::BatchVideoMosaickerSupplement {

/// Holds an `Image`, which must be `GREYSCALE`, `RGB24` or `BGR24` whenever it is read.
class TarrowImageWrapper final : public Tarrow::IImageWrapper {
public:
    Image& getImage() { return _image; }
    const Image& getImage() const { return _image; }

    int getWidth() const override { return _image.getWidth(); }
    int getHeight() const override { return _image.getHeight(); }
    int getFormat() const override;
    int getStride() const override { return _image.getStride(); }
    const std::uint8_t* getData() const override { return _image.getBaseAddress(); }
    void release() override {}

private:
    Image _image;
};

/// Copies the pixels, in the colour space that has their format.
bool copyToImage(const Tarrow::IImageWrapper& source, Image& destination);

/// Tells whether a frame that is fetched by its timestamp is the one that was tracked, by a few of
/// its pixels.
class TrackedFrames {
public:
    /// Forgets all frames, and remembers those that are added until `stop`.
    void record();
    void stop() { _isRecording = false; }
    void clear() { *this = {}; }

    void add(Tarrow::Ticks timestamp, const Tarrow::IImageWrapper& frame);
    /// True also where no frame was tracked.
    bool match(Tarrow::Ticks timestamp, const Tarrow::IImageWrapper& frame) const;

private:
    /// The grey or green values of a grid of pixels.
    static constexpr int kSide = 8;
    using Sample = std::array<std::uint8_t, kSide * kSide>;
    static Sample sampleOf(const Tarrow::IImageWrapper& frame);

    bool _isRecording = false;
    std::unordered_map<Tarrow::Ticks, Sample> _samples;
};

/// Frames of any other colour space become `BGR24`, and those that are upside down are turned.
class TarrowMovieSource final : public Tarrow::IMovieSource {
public:
    /// Borrows both. Without `tracked`, any frame with the right timestamp will do.
    explicit TarrowMovieSource(VideoSource& source, TrackedFrames* tracked = nullptr)
        : _source(source), _tracked(tracked) {}

    double getDurationSeconds() const override;
    unsigned int getTimestampTicksPerSecond() const override;
    unsigned int getTimestampTicksPerFrame() const override;
    int setFrameStep(unsigned int step) override;
    bool getNextImage(Tarrow::IImageWrapper*& image, Tarrow::Ticks& timestamp) override;
    bool getImageAtTimestamp(const Tarrow::Ticks& wanted, Tarrow::IImageWrapper*& image,
                             Tarrow::Ticks& timestamp) override;
    bool getImageAtTime(double seconds, Tarrow::IImageWrapper*& image,
                        Tarrow::Ticks& timestamp) override;

    /// Why a read has failed since this was last asked, or found another frame than it should. Null
    /// if none has, but for those past the end of the video.
    const char* takeFailure() { return std::exchange(_failure, nullptr); }

private:
    bool handOut(VideoSource::StatusEnum status, Tarrow::IImageWrapper*& image);
    TarrowImageWrapper* makeReadable();

    VideoSource& _source;
    TrackedFrames* _tracked;
    int _skip = 0;
    const char* _failure = nullptr;
    TarrowImageWrapper _frame;
    TarrowImageWrapper _converted;
    TarrowImageWrapper _upright;
};

/// The corners that `camera`, which may be null, has.
Tarrow::FrameCornerRecord toCornerRecord(const gis::CameraMetadata* camera,
                                         Tarrow::Ticks timestamp);

class TarrowMetadataDB final : public Tarrow::IMetadataDB {
public:
    /// Records may come in any order. Leaves out one without corners.
    void add(const Tarrow::FrameCornerRecord& record);

    int getCount() const override { return static_cast<int>(_records.size()); }
    const Tarrow::FrameCornerRecord* getCornerRecord(int index) const override;
    bool findIndex(const Tarrow::Ticks& timestamp, int& index) const override;

private:
    std::vector<Tarrow::FrameCornerRecord> _records;
};

/// Writes to the listener, or without one to the `Logger`.
class TarrowLogCallback final : public Tarrow::ILogCallback {
public:
    void setListener(BatchVideoMosaickerListener* listener) { _listener = listener; }
    void log(const char* text) override;

private:
    BatchVideoMosaickerListener* _listener = nullptr;
};

/// Reports to the listener, or without one as text to the `Logger`.
class TarrowProgressCallback final : public Tarrow::IProgressCallback {
public:
    void setListener(BatchVideoMosaickerListener* listener) { _listener = listener; }
    /// Joins so many runs from 0 to 1 into one. 0 passes fractions on as they are.
    void setPassCount(int count);

    void message(const char* text) override;
    void progress(double fraction) override;

private:
    /// Empty between the steps that are worth a line.
    std::string describe(double fraction);

    BatchVideoMosaickerListener* _listener = nullptr;
    double _lastPrinted = -1;
    double _lastFraction = -1;
    int _passCount = 0;
    int _passesDone = 0;
};

/// Appends a new `Mosaic` for each tile. Throws std::bad_alloc.
class TarrowRenderCallback final : public Tarrow::IMosaicRenderer::IRenderCallback {
public:
    explicit TarrowRenderCallback(std::vector<Mosaic*>& mosaics) : _mosaics(mosaics) {}

    /// Gives the coming mosaics the time span of `layout`.
    void begin(const Tarrow::ILayout& layout) { layout.getTimeRange(_start, _end); }

    void georegisteredTileRendered(int number, int count, const Tarrow::IImageWrapper* tile,
                                   const Tarrow::GeoBounds& bounds) override;
    void tileRendered(int number, int count, const Tarrow::IImageWrapper* tile) override;

private:
    std::vector<Mosaic*>& _mosaics;
    Tarrow::Ticks _start = 0;
    Tarrow::Ticks _end = 0;
};

class TarrowBinaryInputStream final : public Tarrow::IBinaryInputStream {
public:
    explicit TarrowBinaryInputStream(const std::string& path) : _file(files::open(path, "rb")) {}

    unsigned int read(unsigned int count, void* destination) override;
    /// The file could not be opened, or a read met an error rather than the end.
    bool hasFailed() const { return !_file || std::ferror(_file.get()); }

private:
    files::File _file;
};

class TarrowBinaryOutputStream final : public Tarrow::IBinaryOutputStream {
public:
    explicit TarrowBinaryOutputStream(const std::string& path) : _file(files::open(path, "wb")) {}

    bool write(unsigned int count, const void* source) override;
    /// Whether the file was opened and all that was written has arrived.
    bool close() { return _file && files::close(_file); }

private:
    files::File _file;
};

}  // namespace quarnel::vision::BatchVideoMosaickerSupplement
