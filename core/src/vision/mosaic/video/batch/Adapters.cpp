/*
 * Carries frames, metadata, messages, progress and finished tiles between the SDK's types and the
 * interfaces that the mosaic algorithms call. A read from the movie source fills one reused frame,
 * which handOut and makeReadable bring into a layout that the algorithms take, and which is then
 * sampled into TrackedFrames or checked against it. Sampling therefore has to come before the
 * fetches by timestamp that it is to check. The reason for a failed read stays behind until
 * takeFailure collects it.
 */
#include "core/src/vision/mosaic/video/batch/Adapters.h"

#include <algorithm>
#include <climits>
#include <functional>
#include <numeric>

#include "core/src/base/text/Format.h"
#include "quarnel/base/Logger.h"
#include "quarnel/vision/BatchVideoMosaickerListener.h"
#include "quarnel/vision/Mosaic.h"

namespace quarnel::vision::BatchVideoMosaickerSupplement {
namespace {

using Tarrow::FrameCornerRecord;
using Tarrow::IImageWrapper;
using Tarrow::Ticks;

/// By `IImageWrapper::EFormat`.
constexpr Image::ColorSpaceEnum kColorSpaces[] = {Image::GREYSCALE, Image::RGB24, Image::BGR24};

constexpr const char* kUnreadable = "ERROR: Part of the video could not be read";
constexpr const char* kOtherVideo = "ERROR: The video is not the one that was tracked";

// The cast to unsigned turns a negative format into a huge one, so whatever is out of range ends
// up as BGR24 and the index stays inside the table.
Image::ColorSpaceEnum colorSpaceOf(const IImageWrapper& image) {
    return kColorSpaces[std::min<unsigned int>(image.getFormat(), IImageWrapper::EFormatBGR)];
}

Size sizeOf(const IImageWrapper& image) {
    return Size(image.getWidth(), image.getHeight());
}

/// Into an `Image` or a `Mosaic`.
bool copyRows(const IImageWrapper& source, auto& destination) {
    const Image::ColorSpaceEnum space = colorSpaceOf(source);
    if (!destination.setParameters(sizeOf(source), space, Image::TOP_LEFT)) return false;
    // Only the pixel bytes of a row are copied, since the strides of the two images may differ: 3
    // * 101 = 303 bytes for an RGB row of 101 pixels, whatever padding follows.
    const std::size_t length = std::size_t{Image::getBytesPerPixel(space)} * source.getWidth();
    for (std::ptrdiff_t y = 0; y < source.getHeight(); ++y) {
        std::copy_n(source.getData() + y * source.getStride(), length,
                    destination.getBaseAddress() + y * destination.getStride());
    }
    return true;
}

void tell(BatchVideoMosaickerListener* listener, const std::string& text) {
    listener ? listener->message(text) : Logger::log(text);
}

}  // namespace

// Any space other than the first two is reported as BGR, even if it is not. makeReadable relies on
// that mismatch to find the frames that need converting.
int TarrowImageWrapper::getFormat() const {
    const Image::ColorSpaceEnum space = _image.getColorSpace();
    return space == Image::GREYSCALE ? EFormatLum : space == Image::RGB24 ? EFormatRGB : EFormatBGR;
}

bool copyToImage(const IImageWrapper& source, Image& destination) {
    return copyRows(source, destination);
}

void TrackedFrames::record() {
    _samples.clear();
    _isRecording = true;
}

void TrackedFrames::add(Ticks timestamp, const IImageWrapper& frame) {
    // The first sample of a timestamp stays, so reading a frame again while recording does not
    // replace it.
    if (_isRecording) _samples.try_emplace(timestamp, sampleOf(frame));
}

/// Half of the pixels suffice: decoding may have begun elsewhere, which changes damaged parts.
bool TrackedFrames::match(Ticks timestamp, const IImageWrapper& frame) const {
    const auto tracked = _samples.find(timestamp);
    if (tracked == _samples.end()) return true;
    const Sample sample = sampleOf(frame);
    const int same = std::inner_product(sample.begin(), sample.end(), tracked->second.begin(), 0,
                                        std::plus(), std::equal_to());
    // With 64 samples, 32 equal ones are enough (2 * 32 >= 64) and 31 are not. Values must be
    // equal exactly; a near miss counts as different.
    return 2 * same >= std::ssize(sample);
}

auto TrackedFrames::sampleOf(const IImageWrapper& frame) -> Sample {
    const int channels = frame.getFormat() == IImageWrapper::EFormatLum ? 1 : 3;
    Sample sample;
    for (int i = 0; i < std::ssize(sample); ++i) {
        // Takes the centre of each of 8 by 8 cells: a width of 640 gives x = 40, 120, ... 600.
        // Multiplying before dividing keeps images narrower than 8 pixels in range, with some
        // pixels sampled twice.
        const std::ptrdiff_t x = (2 * (i % kSide) + 1) * frame.getWidth() / (2 * kSide);
        const std::ptrdiff_t y = (2 * (i / kSide) + 1) * frame.getHeight() / (2 * kSide);
        // channels / 2 is 0 for grey and 1 for three channels, which is green in RGB and BGR
        // alike.
        sample[i] = frame.getData()[y * frame.getStride() + channels * x + channels / 2];
    }
    return sample;
}

double TarrowMovieSource::getDurationSeconds() const {
    return _source.getDurationSeconds();
}

unsigned int TarrowMovieSource::getTimestampTicksPerSecond() const {
    return _source.getTimestampTicksPerSecond();
}

unsigned int TarrowMovieSource::getTimestampTicksPerFrame() const {
    return _source.getTimestampTicksPerFrame();
}

int TarrowMovieSource::setFrameStep(unsigned int step) {
    // Turns a step into the number of frames to leave out, and returns that number: 5 gives 4,
    // while 0 and 1 both give 0. The upper bound makes the result fit an int.
    return _skip = std::clamp<unsigned int>(step, 1, INT_MAX) - 1;
}

bool TarrowMovieSource::getNextImage(IImageWrapper*& image, Ticks& timestamp) {
    if (!handOut(_source.getNextImage(_frame.getImage(), timestamp, _skip), image)) return false;
    // Sampled after handOut, so that match later compares frames that went through the same
    // conversion.
    if (_tracked) _tracked->add(timestamp, *image);
    return true;
}

bool TarrowMovieSource::getImageAtTimestamp(const Ticks& wanted, IImageWrapper*& image,
                                            Ticks& timestamp) {
    const auto status = _source.getImageAtTimestamp(_frame.getImage(), timestamp, wanted);
    // Only frames that have been seen are asked for by their timestamps.
    const bool isFound = status == VideoSource::SUCCESS && timestamp == wanted;
    // Unlike in the other reads, the end of the stream counts as a failure here. A frame with
    // another timestamp is noted too, but still handed out, and is not compared with the tracked
    // ones.
    if (!isFound) _failure = kUnreadable;
    if (!handOut(status, image)) return false;
    const bool isOther = isFound && _tracked && !_tracked->match(timestamp, *image);
    if (isOther) _failure = kOtherVideo;
    return !isOther;
}

bool TarrowMovieSource::getImageAtTime(double seconds, IImageWrapper*& image, Ticks& timestamp) {
    if (!handOut(_source.getImageAtTime(_frame.getImage(), timestamp, seconds), image)) {
        return false;
    }
    if (_tracked) _tracked->add(timestamp, *image);
    return true;
}

// Leaves `image` alone unless a frame can be given. The end of the stream and an invalid argument
// are ordinary ends, so they set no failure. The frame belongs to this source, whose buffers the
// next read reuses.
bool TarrowMovieSource::handOut(VideoSource::StatusEnum status, IImageWrapper*& image) {
    const bool isOutside =
        status == VideoSource::END_OF_STREAM || status == VideoSource::INVALID_ARGUMENT;
    if (isOutside) return false;
    TarrowImageWrapper* frame = status == VideoSource::SUCCESS ? makeReadable() : nullptr;
    if (!frame) _failure = kUnreadable;
    if (frame) image = frame;
    return frame != nullptr;
}

/// The last frame as the algorithms take it; null if that cannot be had.
TarrowImageWrapper* TarrowMovieSource::makeReadable() {
    // Points at the newest result while each needed step writes to a buffer of its own, so no step
    // overwrites its input. A frame that already fits is passed on without a copy.
    TarrowImageWrapper* frame = &_frame;
    if (!frame->getData()) return nullptr;
    if (frame->getImage().getColorSpace() != colorSpaceOf(*frame)) {
        if (!frame->getImage().convert(_converted.getImage(), Image::BGR24)) return nullptr;
        frame = &_converted;
    }
    if (frame->getImage().getOrigin() != Image::TOP_LEFT) {
        if (!frame->getImage().moveOrigin(_upright.getImage(), Image::TOP_LEFT)) return nullptr;
        frame = &_upright;
    }
    return frame;
}

FrameCornerRecord toCornerRecord(const gis::CameraMetadata* camera, Ticks timestamp) {
    using gis::CameraMetadata;
    // Indexed by the corner's value, so the order here must follow the numbering of the corners.
    constexpr decltype(&CameraMetadata::getImageUpperLeft) kGetters[] = {
        &CameraMetadata::getImageUpperLeft, &CameraMetadata::getImageUpperRight,
        &CameraMetadata::getImageLowerRight, &CameraMetadata::getImageLowerLeft};

    FrameCornerRecord record;
    record.setTimestamp(timestamp);
    for (const auto corner : FrameCornerRecord::kCorners) {
        gis::GeoCoordinate point;
        double latitude = 0, longitude = 0;
        // Each corner stands alone: one that is missing or has no coordinates stays unset, and the
        // others are still taken.
        if (camera && (camera->*kGetters[corner])(point) && point.get(latitude, longitude)) {
            record.setCorner(corner, latitude, longitude);
        }
    }
    return record;
}

void TarrowMetadataDB::add(const FrameCornerRecord& record) {
    if (record.countCorners() == 0) return;
    // Keeps the records sorted by time, which findIndex needs. One with an equal timestamp goes
    // behind those already there.
    const auto place = std::ranges::upper_bound(_records, record.getTimestamp(), {},
                                                &FrameCornerRecord::getTimestamp);
    _records.insert(place, record);
}

const FrameCornerRecord* TarrowMetadataDB::getCornerRecord(int index) const {
    // Points into the vector, so a later add may invalidate the result.
    return index >= 0 && index < getCount() ? &_records[index] : nullptr;
}

bool TarrowMetadataDB::findIndex(const Ticks& timestamp, int& index) const {
    // Finds the first record at or after the timestamp: among 10, 20 and 30, asking for 15 gives
    // index 1. Asking for 31 returns false and leaves `index` as it was.
    const auto found = std::ranges::find_if(
        _records, [&](const auto& record) { return record.getTimestamp() >= timestamp; });
    if (found == _records.end()) return false;
    index = static_cast<int>(found - _records.begin());
    return true;
}

void TarrowLogCallback::log(const char* text) {
    tell(_listener, text);
}

void TarrowProgressCallback::setPassCount(int count) {
    _passCount = count;
    _passesDone = 0;
    // Below any real fraction, so the first report is not taken for the start of another pass.
    _lastFraction = -1;
}

void TarrowProgressCallback::message(const char* text) {
    tell(_listener, text);
}

void TarrowProgressCallback::progress(double fraction) {
    if (_passCount != 0) {
        // A fraction that falls marks the next pass. With two passes, 0.5 is reported as 0.25 and
        // 1 as 0.5; a following 0 then counts one pass as done and gives 0.5 again.
        if (fraction < _lastFraction) ++_passesDone;
        _lastFraction = fraction;
        fraction = (_passesDone + fraction) / _passCount;
    }
    if (_listener) {
        // A listener gets each fraction, while the log gets only those for which describe returns
        // text.
        _listener->progress(fraction);
    } else if (const std::string text = describe(fraction); !text.empty()) {
        Logger::log(text);
    }
}

std::string TarrowProgressCallback::describe(double fraction) {
    constexpr double kStep = 0.2;
    const bool isStart = fraction == 0 || _lastPrinted < 0;
    // After 0, a fraction of 0.1 gives no line, 0.25 gives one, and the next is due at 0.45. The
    // end is printed however small the step to it.
    if (!isStart && fraction != 1 && !(fraction >= _lastPrinted + kStep)) return {};
    _lastPrinted = fraction;
    // The first report reads 0% even if its fraction is already higher.
    return isStart ? "Progress: 0%" : formatText(" %g%%", 100 * fraction);
}

void TarrowRenderCallback::tileRendered(int, int, const IImageWrapper* tile) {
    auto mosaic = std::make_unique<Mosaic>(_start, _end);
    if (!copyRows(*tile, *mosaic)) throw std::bad_alloc();
    // Released only once the vector holds the pointer, so that a push_back that throws does not
    // leak the mosaic. From then on, whoever has the vector must delete it.
    _mosaics.push_back(mosaic.get());
    mosaic.release();
}

void TarrowRenderCallback::georegisteredTileRendered(int number, int count,
                                                     const IImageWrapper* tile,
                                                     const Tarrow::GeoBounds& bounds) {
    tileRendered(number, count, tile);
    gis::CameraMetadata box;
    box.setImageUpperLeft({bounds.north, bounds.west});
    box.setImageUpperRight({bounds.north, bounds.east});
    box.setImageLowerRight({bounds.south, bounds.east});
    box.setImageLowerLeft({bounds.south, bounds.west});
    // The mosaic that tileRendered has just appended is the last one. Had the copy failed, its
    // exception would have skipped this.
    _mosaics.back()->setBoundingBox(box);
}

unsigned int TarrowBinaryInputStream::read(unsigned int count, void* destination) {
    // With items of one byte, the result is the number of bytes read. It is short at the end and
    // on an error alike, which hasFailed tells apart.
    return _file ? std::fread(destination, 1, count, _file.get()) : 0;
}

bool TarrowBinaryOutputStream::write(unsigned int count, const void* source) {
    // Flushing each time lets a failure to write out the buffer show in this call rather than in a
    // later one.
    return _file && files::write(_file, {static_cast<const char*>(source), count}) &&
           std::fflush(_file.get()) == 0;
}

}  // namespace quarnel::vision::BatchVideoMosaickerSupplement
