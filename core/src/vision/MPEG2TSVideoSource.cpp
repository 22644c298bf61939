#include "quarnel/vision/MPEG2TSVideoSource.h"

#include <algorithm>
#include <limits>
#include <map>
#include <new>
#include <optional>

#include "core/src/vision/FramePump.h"
#include "core/src/vision/StreamSurvey.h"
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
    std::uint64_t endOffset = codecs::kEndOfFile;

    bool startsAfter(std::uint64_t timestamp) const { return timestamp < startTimestamp; }
    /// An offset ends the frames by itself: the last picture before it need not be the last shown.
    bool endsBefore(std::uint64_t timestamp) const {
        return endOffset == codecs::kEndOfFile && timestamp > endTimestamp;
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

template <class Operation>
StatusEnum withoutThrowing(Operation operation) {
    try {
        return operation();
    } catch (const std::bad_alloc&) {
        return MEMORY_ERROR;
    } catch (const std::exception&) {
        return ERROR_OCCURRED;
    }
}

/// What exists while the source is initialised.
struct OpenFile {
    OpenFile(StreamSurvey findings, std::shared_ptr<codecs::ByteSource> input,
             codecs::VideoDecoder& decoder)
        : survey(std::move(findings)), frames(std::move(input), survey.video(), decoder) {}

    /// A frame's time is a whole number of ticks, which a product in floating point may just miss.
    bool toTimestamp(std::uint64_t& timestamp, double seconds) const {
        constexpr double kSlack = 1e-3 / kTicksPerSecond;
        return seconds >= 0 && survey.times().convert(timestamp, seconds + kSlack);
    }

    /// Pictures that lead the first group are shown before the first timestamp, and count as 0.
    double toSeconds(std::uint64_t timestamp) const {
        double seconds = 0;
        survey.times().convert(seconds, timestamp);
        return seconds;
    }

    StatusEnum seek(std::uint64_t target, AccessPointCache& cache) {
        const auto offset = survey.findEntry(target, cache);
        if (!offset) return DECODE_ERROR;
        frames.restart(*offset, bounds.endOffset);
        return SUCCESS;
    }

    /// Decodes until `isWanted` accepts the timestamp of a frame within the bounds.
    template <class Predicate>
    StatusEnum read(Image& image, std::uint64_t& timestamp, Predicate isWanted) {
        bool hasDecoded = false;
        StatusEnum status = SUCCESS;
        while (!isPastEnd() && (status = frames.next(image)) == SUCCESS) {
            hasDecoded = true;
            if (isBeforeStart() || isPastEnd()) continue;
            timestamp = frames.timestamp().value_or(0);
            if (isWanted(timestamp)) return takeOwnership(image) ? SUCCESS : MEMORY_ERROR;
        }
        if (hasDecoded) image.releaseReference();  // the decoder may free what it refers to
        return status == SUCCESS ? END_OF_STREAM : status;
    }

    bool isPastEnd() const { return bounds.endsBefore(frames.timestamp().value_or(0)); }
    bool isBeforeStart() const {
        return bounds.startsAfter(frames.timestamp().value_or(kEndOfTime));
    }

    StreamSurvey survey;
    FramePump frames;
    Bounds bounds;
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
        return file ? withoutThrowing([&] { return operation(*file); }) : NOT_INITIALIZED;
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
    return withoutThrowing([&state = *_state] {
        auto input = codecs::ByteSource::open(state.fileName, state.sliced);
        if (!input->isOpen()) return FILE_ERROR;

        StreamSurvey survey;
        const StatusEnum status = survey.findVideo(state.fileName, state.sliced);
        if (status != SUCCESS) return status;

        const auto added = state.decoders.find(survey.video().type);
        if (added == state.decoders.end()) return DECODER_NOT_FOUND;
        codecs::VideoDecoder& decoder = *added->second;
        if (!decoder.initialize()) return DECODE_ERROR;
        if (!survey.examineVideo()) return ERROR_OCCURRED;

        state.file.emplace(std::move(survey), std::move(input), decoder);
        return SUCCESS;
    });
}

void MPEG2TSVideoSource::reset() {
    _state->file.reset();
}

bool MPEG2TSVideoSource::isInitialized() const {
    return _state->file.has_value();
}

StatusEnum MPEG2TSVideoSource::setBounds(std::uint64_t start, std::uint64_t end) {
    return _state->withFile([&](OpenFile& file) {
        const auto& times = file.survey.times();
        Bounds bounds;
        std::uint64_t found = 0;
        if (!times.getPTS(bounds.startTimestamp, found, start, FORWARD)) return INVALID_ARGUMENT;
        bounds.startSeconds = file.toSeconds(bounds.startTimestamp);
        if (end != 0) {
            if (end < start || !times.getPTS(bounds.endTimestamp, found, end, REVERSE)) {
                return INVALID_ARGUMENT;
            }
            bounds.endSeconds = file.toSeconds(bounds.endTimestamp);
            bounds.endOffset = end;
        }
        file.bounds = bounds;
        file.frames.restart(start, bounds.endOffset);
        return SUCCESS;
    });
}

StatusEnum MPEG2TSVideoSource::setBounds(double start, double end) {
    return _state->withFile([&](OpenFile& file) {
        Bounds bounds{.startSeconds = start, .endSeconds = end};
        const bool isValid =
            file.toTimestamp(bounds.startTimestamp, start) &&
            (end == 0 || (start <= end && file.toTimestamp(bounds.endTimestamp, end)));
        if (!isValid) return INVALID_ARGUMENT;
        file.bounds = bounds;
        return file.seek(bounds.startTimestamp, _state->accessPoints);
    });
}

double MPEG2TSVideoSource::getDurationSeconds() const {
    if (!isInitialized()) return 0;
    const Bounds& bounds = _state->file->bounds;
    const double end = bounds.endSeconds > 0 ? bounds.endSeconds : _state->file->survey.duration();
    return std::max(end - bounds.startSeconds, 0.0);
}

unsigned int MPEG2TSVideoSource::getTimestampTicksPerSecond() const {
    return kTicksPerSecond;
}

unsigned int MPEG2TSVideoSource::getTimestampTicksPerFrame() const {
    return isInitialized() ? _state->file->survey.ticksPerFrame() : 0;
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
        if (target < file.bounds.startTimestamp || target > file.bounds.endTimestamp) {
            return INVALID_ARGUMENT;
        }
        const auto last = file.frames.timestamp();
        const bool isJustAhead = last && *last < target && target - *last <= kDecodingReach;
        const StatusEnum status = isJustAhead ? SUCCESS : file.seek(target, _state->accessPoints);
        if (status != SUCCESS) return status;

        timestamp = 0;
        return file.read(image, timestamp, [&](std::uint64_t time) { return time >= target; });
    });
}

StatusEnum MPEG2TSVideoSource::getImageAtTime(Image& image, std::uint64_t& timestamp,
                                              double seconds) {
    return _state->withFile([&](OpenFile& file) {
        std::uint64_t target = 0;
        return file.toTimestamp(target, file.bounds.startSeconds + seconds)
                   ? getImageAtTimestamp(image, timestamp, target)
                   : INVALID_ARGUMENT;
    });
}

}  // namespace quarnel::vision
