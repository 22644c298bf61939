#include "quarnel/vision/MPEG2TSVideoSource.h"

#include <algorithm>
#include <limits>
#include <map>
#include <new>
#include <optional>

#include "core/src/codecs/mpeg2/systems/files/Records.h"
#include "core/src/vision/FramePump.h"
#include "core/src/vision/StreamSurvey.h"
#include "libs/checks/Guarded.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {
namespace {

using StatusEnum = VideoSource::StatusEnum;
using enum VideoSource::StatusEnum;
using enum codecs::DirectionEnum;

constexpr std::uint64_t kEndOfTime = std::numeric_limits<std::uint64_t>::max();

/// The stretch of the file that may be read; at first, all of it.
struct Bounds {
    double startSeconds = 0;
    double endSeconds = 0;  ///< 0 for the end of the file.
    std::uint64_t startTimestamp = 0;
    std::uint64_t endTimestamp = kEndOfTime;
    ByteRange bytes = {};

    /// An offset ends the frames by itself: the last picture before it need not be the last shown.
    bool endsBefore(std::uint64_t timestamp) const {
        return bytes.end == codecs::kEndOfFile && timestamp > endTimestamp;
    }
};

/// Gives an image that refers to the decoder's memory pixels of its own.
bool takeOwnership(Image& image) {
    if (!image.isReferenceAssigned()) return true;
    unsigned char* const planes[] = {image.getBaseAddress(0), image.getBaseAddress(1),
                                     image.getBaseAddress(2)};
    const unsigned int strides[] = {image.getStride(0), image.getStride(1), image.getStride(2)};
    Image view;
    return view.assignReference(planes, image.getSize(), image.getColorSpace(), strides,
                                image.getOrigin(), image.getNumberOfPlanes()) &&
           image.releaseReference() && view.copy(image);
}

/// Has a decoder give every frame for as long as this lives.
class NoSkipping {
public:
    explicit NoSkipping(codecs::VideoDecoder& decoder) : _decoder(decoder) {
        if (wasSkipping()) _decoder.setFramesToSkip(0);
    }
    NoSkipping(const NoSkipping&) = delete;
    ~NoSkipping() {
        if (wasSkipping()) _decoder.setFramesToSkip(_frames);
    }

    bool wasSkipping() const { return _frames != 0; }

private:
    codecs::VideoDecoder& _decoder;
    const unsigned int _frames = _decoder.getFramesToSkip();
};

/// What exists while the source is initialised.
class OpenFile {
public:
    OpenFile(StreamSurvey survey, codecs::VideoDecoder& decoder, AccessPointCache& accessPoints)
        : _survey(std::move(survey)),
          _frames(_survey, decoder),
          _accessPoints(accessPoints),
          _firstTime(_survey.firstTimeFrom(0)) {}

    OpenFile(const OpenFile&) = delete;

    const StreamSurvey& survey() const { return _survey; }
    StreamSurvey& survey() { return _survey; }
    const Bounds& bounds() const { return _bounds; }
    bool frameHasErrors() const { return _frames.isDamaged(); }

    /// A frame's time is a whole number of ticks, which a product in floating point may just miss.
    bool toTimestamp(std::uint64_t& timestamp, double seconds) const {
        constexpr double kSlack = 1e-3;
        const auto ticks = codecs::truncate<std::uint64_t>(seconds * kTicksPerSecond + kSlack);
        timestamp = _firstTime + std::min(ticks, kEndOfTime - _firstTime);
        return seconds >= 0;
    }

    /// The file may hold earlier ones than that of its first frame, which count as 0.
    double toSeconds(std::uint64_t timestamp) const {
        return static_cast<double>(std::max(timestamp, _firstTime) - _firstTime) / kTicksPerSecond;
    }

    /// Goes on at the start of bounds that were given in bytes.
    void rewindTo(const Bounds& bounds, const VideoTimes::Packet& first) {
        _bounds = bounds;
        _frames.restart(bounds.bytes);
        const std::uint64_t start = bounds.startTimestamp;
        const std::uint64_t reach = _survey.times().reorderingReach();
        _leadIn = {std::min(start - std::min(start, reach), first.decoded), start};
    }

    /// Goes on at the start of bounds that were given in seconds.
    void seekTo(const Bounds& bounds) {
        _bounds = bounds;
        _frames.restart(findRange(bounds.startTimestamp));
        _leadIn = {0, bounds.startTimestamp};
    }

    /// Decodes until `isWanted` accepts the timestamp of a frame within the bounds.
    template <class Predicate>
    StatusEnum read(Image& image, std::uint64_t& timestamp, Predicate isWanted) {
        goOnAfterEnd();
        return decode(image, timestamp, isWanted);
    }

    StatusEnum readAt(Image& image, std::uint64_t& timestamp, std::uint64_t target) {
        const NoSkipping noSkipping(_frames.decoder());
        const auto readOn = [&] {
            timestamp = 0;
            _leadIn = {};
            const auto isWanted = [&](std::uint64_t time) { return time >= target; };
            const StatusEnum status = read(image, timestamp, isWanted);
            const bool isHeldBack = status == END_OF_STREAM && !isPastEnd() && _frames.endEarly();
            return isHeldBack ? decode(image, timestamp, isWanted) : status;
        };

        const auto arrives = [&] {
            return readOn() == SUCCESS && timestamp - target < kReorderingReach;
        };
        const bool mayCut = !noSkipping.wasSkipping();
        if (mayCut && takeShortCut(target) && arrives()) return SUCCESS;

        // However long a group of pictures is, going on in it is shorter than beginning it again.
        const ByteRange range = findRange(target);
        const auto last = _frames.timestamp();
        if (mayCut && last && *last < target && _frames.hasPassed(range.start) && arrives()) {
            return SUCCESS;
        }
        _frames.restart(range);
        return readOn();
    }

private:
    /// The times of frames that are decoded only on the way to the start of the bounds.
    struct LeadIn {
        std::uint64_t from = 0;
        std::uint64_t before = 0;
    };

    /// Where the file has gone on since its end was reached, the decoder no longer holds what the
    /// next frames lean on.
    void goOnAfterEnd() {
        if (const auto last = _frames.timestamp(); last && _frames.hasEndedEarly()) {
            const auto near = _survey.times().find(_frames.offset(), REVERSE);
            const std::uint64_t entry =
                near ? _survey.findEntry(*last, *near, _accessPoints) : _frames.offset();
            _frames.restart({entry, _bounds.bytes.end});
            _leadIn = {0, *last + 1};
        }
    }

    template <class Predicate>
    StatusEnum decode(Image& image, std::uint64_t& timestamp, Predicate isWanted) {
        const bool isCallersMemory = image.isReferenceAssigned();
        bool hasDecoded = false;
        StatusEnum status = SUCCESS;
        while (!isPastEnd() && (status = _frames.next(image, isCallersMemory)) == SUCCESS) {
            hasDecoded = true;
            if (leadsIn() || isPastEnd()) continue;
            timestamp = _frames.timestamp().value_or(0);
            if (!isWanted(timestamp)) continue;
            return isCallersMemory || takeOwnership(image) ? SUCCESS : MEMORY_ERROR;
        }
        // The decoder may free what the image refers to.
        if (hasDecoded && !isCallersMemory) image.releaseReference();
        return status == SUCCESS ? END_OF_STREAM : status;
    }

    bool takeShortCut(std::uint64_t target) {
        const auto last = _frames.timestamp();
        if (last && *last < target && target - *last <= kDecodingReach) return true;

        const auto later = _accessPoints.upper_bound(target);
        if (later == _accessPoints.begin()) return false;
        const auto& [time, start] = *std::prev(later);
        if (target - time >= kDecodingReach || start.offset < _bounds.bytes.start) return false;
        // What follows moves up when a recording loses its oldest slice.
        if (_survey.times().find(start.offset, FORWARD) != start) return false;
        _frames.restart({start.offset, _bounds.bytes.end});
        return true;
    }

    ByteRange findRange(std::uint64_t target) {
        const auto entry = target == 0 ? _bounds.bytes.start
                                       : _survey.findEntry(target, _bounds.bytes, _accessPoints);
        return {entry.value_or(_survey.times().fileSize()), _bounds.bytes.end};
    }

    bool isPastEnd() const { return _bounds.endsBefore(_frames.timestamp().value_or(0)); }

    /// Its last frame, or the first other one, ends the lead-in: lower times after that are a later
    /// recording's.
    bool leadsIn() {
        const auto time = _frames.timestamp();
        if (!time) return _leadIn.before > 0;  // it is shown before the first that has one
        if (*time < _firstTime) return true;
        const bool doesLeadIn = *time >= _leadIn.from && *time < _leadIn.before;
        if (!doesLeadIn || *time + 1 == _leadIn.before) _leadIn = {};
        return doesLeadIn;
    }

    StreamSurvey _survey;
    FramePump _frames;
    AccessPointCache& _accessPoints;
    std::uint64_t _firstTime;  ///< Frames before that cannot be right.
    Bounds _bounds;
    LeadIn _leadIn;
};

}  // namespace

struct MPEG2TSVideoSource::State {
    std::string fileName;
    bool sliced;
    std::map<unsigned int, codecs::VideoDecoder*> decoders = {};
    AccessPointCache accessPoints = {};
    std::optional<OpenFile> file = {};

    template <class Operation>
    StatusEnum withFile(Operation operation) {
        return file
                   ? checks::guarded([&] { return operation(*file); }, MEMORY_ERROR, ERROR_OCCURRED)
                   : NOT_INITIALIZED;
    }
};

MPEG2TSVideoSource::MPEG2TSVideoSource(const std::string& fileName, bool sliced)
    : _state(new State{fileName, sliced}) {}

MPEG2TSVideoSource::~MPEG2TSVideoSource() = default;

void MPEG2TSVideoSource::addDecoder(codecs::VideoDecoder& decoder, VideoTypeEnum type) {
    _state->decoders[type] = &decoder;
}

StatusEnum MPEG2TSVideoSource::initialize() {
    if (isInitialized()) return ALREADY_INITIALIZED;
    return checks::guarded(
        [&state = *_state] {
            if (!codecs::ByteSource::open(state.fileName, state.sliced)->isOpen()) {
                return FILE_ERROR;
            }

            StreamSurvey survey;
            const StatusEnum status = survey.findVideo(state.fileName, state.sliced);
            if (status != SUCCESS) return status;

            const auto added = state.decoders.find(survey.video().type);
            if (added == state.decoders.end()) return DECODER_NOT_FOUND;
            codecs::VideoDecoder& decoder = *added->second;
            if (!decoder.initialize()) return DECODE_ERROR;
            if (!survey.examineVideo()) return ERROR_OCCURRED;

            state.file.emplace(std::move(survey), decoder, state.accessPoints);
            return SUCCESS;
        },
        MEMORY_ERROR, ERROR_OCCURRED);
}

void MPEG2TSVideoSource::reset() {
    _state->file.reset();
}

bool MPEG2TSVideoSource::isInitialized() const {
    return _state->file.has_value();
}

StatusEnum MPEG2TSVideoSource::setBounds(std::uint64_t start, std::uint64_t end) {
    return _state->withFile([&](OpenFile& file) {
        const VideoTimes& times = file.survey().times();
        const auto first = times.find(start, FORWARD);
        if (!first) return INVALID_ARGUMENT;
        const std::uint64_t firstShown = file.survey().firstTimeFrom(start);
        Bounds bounds{.startSeconds = file.toSeconds(firstShown),
                      .startTimestamp = start == 0 ? 0 : firstShown,
                      .bytes = {start}};
        if (end != 0) {
            if (end < start || !times.find(end, REVERSE)) return INVALID_ARGUMENT;
            bounds.endTimestamp = file.survey().lastTimeBefore(end);
            bounds.endSeconds = file.toSeconds(bounds.endTimestamp);
            bounds.bytes.end = end;
        }
        file.rewindTo(bounds, *first);
        return SUCCESS;
    });
}

StatusEnum MPEG2TSVideoSource::setBounds(double start, double end) {
    return _state->withFile([&](OpenFile& file) {
        Bounds bounds{.startSeconds = start, .endSeconds = end};
        const bool isValid =
            (start == 0 || file.toTimestamp(bounds.startTimestamp, start)) &&
            (end == 0 || (start <= end && file.toTimestamp(bounds.endTimestamp, end)));
        if (!isValid) return INVALID_ARGUMENT;
        file.seekTo(bounds);
        return SUCCESS;
    });
}

double MPEG2TSVideoSource::getDurationSeconds() const {
    if (!isInitialized()) return 0;
    const OpenFile& file = *_state->file;
    const Bounds& bounds = file.bounds();
    const double end =
        bounds.endSeconds > 0 ? bounds.endSeconds : file.toSeconds(file.survey().lastTime());
    return std::max(end - bounds.startSeconds, 0.0);
}

unsigned int MPEG2TSVideoSource::getTimestampTicksPerSecond() const {
    return kTicksPerSecond;
}

unsigned int MPEG2TSVideoSource::getTimestampTicksPerFrame() const {
    return isInitialized() ? _state->file->survey().ticksPerFrame() : 0;
}

bool MPEG2TSVideoSource::frameHasErrors() const {
    return _state->file && _state->file->frameHasErrors();
}

StatusEnum MPEG2TSVideoSource::getNextImage(Image& image, std::uint64_t& timestamp, int skip) {
    return _state->withFile([&](OpenFile& file) {
        std::int64_t passed = 0;
        return file.read(image, timestamp, [&](std::uint64_t) { return passed++ == skip; });
    });
}

StatusEnum MPEG2TSVideoSource::getImageAtTimestamp(Image& image, std::uint64_t& timestamp,
                                                   std::uint64_t target) {
    return _state->withFile([&](OpenFile& file) {
        // A time that was read from the stream elsewhere has not been counted on.
        target = file.survey().times().countOn(target);
        const Bounds& bounds = file.bounds();
        if (target < bounds.startTimestamp || target > bounds.endTimestamp) return INVALID_ARGUMENT;
        return file.readAt(image, timestamp, target);
    });
}

StatusEnum MPEG2TSVideoSource::getImageAtTime(Image& image, std::uint64_t& timestamp,
                                              double seconds) {
    return _state->withFile([&](OpenFile& file) {
        std::uint64_t target = 0;
        return file.toTimestamp(target, file.bounds().startSeconds + seconds)
                   ? getImageAtTimestamp(image, timestamp, target)
                   : INVALID_ARGUMENT;
    });
}

}  // namespace quarnel::vision
