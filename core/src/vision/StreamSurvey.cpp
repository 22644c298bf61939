/*
 * Relates times to offsets in a transport stream's video, using packet times, an index of access
 * points and walks over frames. `findVideo` has to succeed before `examineVideo`, and the searches
 * need both, as they use the times from the one and the indexer and frame period from the other.
 * Searches go back by access points, since decoding can't begin elsewhere, and then check from
 * where the pictures are right. The file may grow meanwhile, so what has been learnt about its end
 * or its frames is kept together with the file size it was learnt at.
 */
#include "core/src/vision/StreamSurvey.h"

#include <cmath>
#include <list>

#include "core/src/codecs/mpeg2/systems/files/Records.h"
#include "core/src/vision/RecoveryPoint.h"
#include "quarnel/codecs/h264/VideoUtilities.h"
#include "quarnel/codecs/mpeg2/video/VideoUtilities.h"

namespace quarnel::vision {
namespace {

using namespace codecs::mpeg2;
using enum codecs::DirectionEnum;

// Takes the first program that has any video, and of its videos the one listed last. Programs
// whose map can't be read are passed over.
std::optional<codecs::ListedVideo> chooseVideo(const SystemUtilities& file) {
    ProgramAssociationTable association;
    std::list<unsigned char> sections;
    if (file.getPAT(association)) association.getSectionNumbers(sections);
    for (const unsigned char section : sections) {
        ProgramAssociationTable::ProgramMap programs;
        association.getProgramMap(programs, section);
        for (const auto& [number, pid] : programs) {
            ProgramMapTable program;
            if (!file.getPMT(program, number)) continue;
            const auto videos = codecs::listVideos(program);
            if (!videos.empty()) return videos.back();
        }
    }
    return std::nullopt;
}

/// Of a frame, in ticks: exact where the rate is fixed, and usual elsewhere. 0 when not stated.
double periodOf(const codecs::h264::VUIParameters& timing) {
    // The H.264 time scale counts fields, hence the 2: at 90000 ticks per second, 1001 units and a
    // scale of 60000 give 2 * 90000 * 1001 / 60000 = 3003.
    return timing.getTimeScale() == 0
               ? 0
               : 2.0 * kTicksPerSecond * timing.getNumUnitsInTick() / timing.getTimeScale();
}

}  // namespace

StreamSurvey::StatusEnum StreamSurvey::findVideo(const std::string& fileName, bool sliced) {
    SystemUtilities file;
    if (!file.initialize(fileName, sliced)) return VideoSource::ERROR_OCCURRED;

    const bool isTransportStream = file.getSystemType() == SystemUtilities::TRANSPORT_STREAM;
    const auto video = isTransportStream ? chooseVideo(file) : std::nullopt;
    const bool isPlayable = video && (video->type == MPEG2TSVideoSource::MPEG2 ||
                                      video->type == MPEG2TSVideoSource::H264);
    if (!isPlayable) return VideoSource::UNSUPPORTED_STREAM;

    _video = *video;
    _fileName = fileName;
    _sliced = sliced;
    _times = VideoTimes::of(
        codecs::MovingVideo().follow(codecs::ByteSource::open(fileName, sliced), _video.pid),
        _video.pid,
        _video.type == MPEG2TSVideoSource::H264 ? codecs::VideoCodec::H264
                                                : codecs::VideoCodec::MPEG2);
    return _times ? VideoSource::SUCCESS : VideoSource::ERROR_OCCURRED;
}

bool StreamSurvey::examineVideo() {
    const auto examine = [this](codecs::VideoFileIndexer& indexer) {
        return indexer.initialize(_fileName, _sliced, _video.pid);
    };
    double frameRate = 0;
    if (_video.type == MPEG2TSVideoSource::MPEG2) {
        auto indexer = std::make_unique<codecs::mpeg2::VideoUtilities>();
        if (!examine(*indexer)) return false;
        frameRate = indexer->getFrameRate();
        _indexer = std::move(indexer);
    } else {
        auto indexer = std::make_unique<codecs::h264::VideoUtilities>();
        if (!examine(*indexer)) return false;
        indexer->getFrameRate(frameRate);
        // Remains in force if no frame rate is found below; `_ticksPerFrame` then stays 0, and
        // only the period serves for estimates.
        _statedPeriod = periodOf(indexer->getSequenceParameterSet().getVUIParameters());
        _indexer = std::move(indexer);
    }

    // Keeps a whole quotient, such as 3003, from being truncated after a rounding error.
    constexpr double kSlack = 1e-6;
    if (frameRate > 0) {
        _statedPeriod = kTicksPerSecond / frameRate;
        _ticksPerFrame = codecs::truncate<unsigned int>(_statedPeriod + kSlack);
    }
    // Needs the indexer and the period set above, because finding the end walks the frames.
    // `_firstSize` is still 0 at this point, so that walk does not count the file as changed.
    _lastTime = endTime();
    _firstSize = _times->fileSize();
    return true;
}

/// When the last frame is shown that the file has by now.
std::uint64_t StreamSurvey::endTime() {
    const std::uint64_t fileSize = _times->fileSize();
    // The walk is repeated only when the file size differs from the one the kept time belongs to.
    if (_end.fileSize != fileSize) _end = {lastTimeBefore(codecs::kEndOfFile), fileSize};
    return _end.time;
}

std::uint64_t StreamSurvey::lastTimeBefore(std::uint64_t end) const {
    constexpr std::uint64_t kLongestStretch = 32 << 20;
    const auto last = _times->find(end, REVERSE);
    const auto next = _times->find(end, FORWARD);  // frames without a time go with the last
    end = next ? next->offset : codecs::kEndOfFile;
    // Starts 2 access points back, then 4, 8 and so on, until a walk yields a time. Beyond 32 MiB,
    // or when even the beginning of the file does not help, the times that packets state have to
    // do.
    for (int accessPoints = 2; last; accessPoints *= 2) {
        const std::uint64_t from = goBack(last->offset, accessPoints);
        if (last->offset - from > kLongestStretch) break;
        if (const auto time = walk({from, end}).last()) return *time;
        if (from == 0) break;
    }
    return _times->lastBefore(end);
}

FrameTimes StreamSurvey::walk(ByteRange range) const {
    return {FrameWalk(*_times, range), _statedPeriod,
            _firstSize > 0 && _firstSize != _times->fileSize()};
}

/// By so many access points, or to the beginning.
std::uint64_t StreamSurvey::goBack(std::uint64_t offset, int accessPoints) const {
    // Starting one byte further lets an access point at the offset itself count as the first. Each
    // step has to land before the one it came from; if not, the beginning is taken.
    for (++offset; accessPoints > 0; --accessPoints) {
        const std::uint64_t from = offset;
        if (!_indexer->getPreviousAccessPoint(offset, from) || offset >= from) return 0;
    }
    return offset;
}

std::optional<std::uint64_t> StreamSurvey::timeOf(std::uint64_t time, std::ptrdiff_t frames,
                                                  std::uint64_t offset) {
    if (frames >= 0) return timeAfter(time, frames, offset);
    // Frames are taken to be as far apart before the first time as behind it.
    double period = _statedPeriod;
    // Measures the spacing over as many frames after the time as are asked for before it, and
    // halves the number while the end is unknown: 8, 4, 2, 1. If 4 frames later is 12012 ticks on,
    // the period is 3003. Without any measurement the stated period remains.
    for (std::ptrdiff_t later = -frames; later > 0; later /= 2) {
        if (const auto end = timeAfter(time, later, offset)) {
            period = static_cast<double>(*end - time) / static_cast<double>(later);
            break;
        }
    }
    const auto distance = static_cast<std::uint64_t>(std::llround(-frames * period));
    // A distance of 0 means that no period is known. One that reaches 0 or below has no answer
    // either, as the unsigned difference would wrap.
    return distance > 0 && distance < time ? std::optional(time - distance) : std::nullopt;
}

std::optional<std::uint64_t> StreamSurvey::timeAfter(std::uint64_t time, std::size_t frames,
                                                     std::uint64_t offset) {
    constexpr int kFurthest = 64;
    const auto isKnown = [&] {
        return _frameTimes ? _frameTimes->after(time, frames) : std::nullopt;
    };
    const Place place{time, _times->fileSize()};
    // A walk that stopped at the end of a smaller file can't tell of frames added since, so it is
    // dropped. One that has not ended yet goes on being used.
    const bool isOutdated =
        _frameTimes && _frameTimes->hasEnded() && place.fileSize != _frameTimesSize;
    if (isOutdated) _frameTimes.reset();
    if (const auto found = isKnown()) return found;
    // Spares the same fruitless search while the file does not change. The number of frames is not
    // part of the key, but the walk kept from that search is asked first and may still answer for
    // a smaller number.
    if (_unknown == place) return std::nullopt;
    // The group before tells how far frames are apart that no other follows with a time.
    for (int accessPoints = 2; accessPoints <= kFurthest; accessPoints *= 2) {
        const std::uint64_t from = goBack(offset, accessPoints);
        _frameTimes.emplace(walk({from}));
        _frameTimesSize = place.fileSize;
        if (const auto found = isKnown()) return found;
        if (from == 0) break;
    }
    _unknown = place;
    return std::nullopt;
}

std::optional<std::uint64_t> StreamSurvey::findEntry(std::uint64_t target, ByteRange range,
                                                     AccessPointCache& cache) {
    // Comes first because `locate` also takes in what was added to the file, on which the
    // comparisons with the last times depend.
    const auto near = _times->locate(target, range);
    // Both ends are compared, since the last frame may be shown after the last packet time that is
    // known.
    const bool isBeyond = !near || (target > _times->lastBefore(range.end) && target > endTime());
    return isBeyond ? std::nullopt : std::optional(findEntry(target, *near, cache));
}

// Goes back from the packet, one access point at a time, until one is found whose pictures are
// right no later than the target. If there is none, the answer is 0, the beginning of the file.
std::uint64_t StreamSurvey::findEntry(std::uint64_t target, VideoTimes::Packet near,
                                      AccessPointCache& cache) {
    VideoTimes::Packet later = near;
    std::uint64_t offset = 0;
    while (_indexer->getPreviousAccessPoint(offset, later.offset) && offset < later.offset) {
        const auto accessPoint = _times->find(offset, FORWARD);
        // Going back in the file should lower the decoding time. If it rises by more than
        // reordering explains, the access point belongs to a recording before the join, and the
        // search stops at the earliest point on this side.
        const bool isOfOtherRecording =
            !accessPoint || accessPoint->decoded > later.decoded + _times->reorderingReach();
        if (isOfOtherRecording) return later.offset;

        // Pictures that are shown before that time may lean on the group before.
        later = {accessPoint->decoded, accessPoint->shown, offset};
        const auto right = rightFrom(offset);
        auto time = right ? std::optional(right->shown) : std::nullopt;
        // That of a packet without a time is not known before others have been shown. If one begins
        // with a picture from before the access point, its time is that picture's.
        const bool isTimed = accessPoint->offset == offset;
        const bool isShared = isTimed && !accessPoint->isSequenceStart;
        if (time && isShared) {
            const auto next = _times->find(offset + 1, FORWARD);
            // The packet's time may be that of the earlier picture, so the next packet's time is
            // taken if it is later, or the end time if no packet follows.
            time = std::max(*time, next ? next->shown : endTime());
        }
        // The time is uncertain by as much as reordering can move a picture. Adding that reach may
        // choose an earlier entry than necessary, but not one whose pictures come right too late.
        if (time && (isShared || !isTimed)) *time += _times->reorderingReach();
        if (time && *time <= target) {
            cache[*time] = later;
            return offset;
        }
    }
    return 0;
}

// Leading frames are neither used nor counted. If 2 frames without a time come before one that has
// it, the result is the time 2 frames before that one, or its own time if that can't be told.
std::uint64_t StreamSurvey::firstTimeFrom(std::uint64_t offset) {
    FrameWalk frames(*_times, {offset});
    std::ptrdiff_t untimed = 0;
    while (const auto frame = frames.next()) {
        if (frame->isLeading) continue;
        if (frame->time && untimed == 0) return *frame->time;
        if (frame->time) return timeOf(*frame->time, -untimed, offset).value_or(*frame->time);
        ++untimed;
    }
    return _lastTime;
}

std::optional<codecs::PictureWatch::Recovery> StreamSurvey::findWhole(std::uint64_t offset) {
    // The step past an access point that promises no recovery is needed, or the search would find
    // the same one again.
    for (; _indexer->getNextAccessPoint(offset, offset); ++offset) {
        const auto right = rightFrom(offset);
        if (right) return codecs::PictureWatch::Recovery{right->shown, offset, right->offset};
    }
    return std::nullopt;
}

/// The packet of the picture from which all are right when decoding begins at the access point, or
/// the next packet with a time.
std::optional<VideoTimes::Packet> StreamSurvey::rightFrom(std::uint64_t accessPoint) const {
    // MPEG-2 pictures are taken to be right from the access point on, whereas H.264 may need a
    // gradual refresh first, whose end has to be searched for.
    if (_video.type == MPEG2TSVideoSource::MPEG2) return _times->find(accessPoint, FORWARD);
    const auto recovery = findRecovery(_times->startCodes(accessPoint));
    return recovery ? _times->find(*recovery, FORWARD) : std::nullopt;
}

}  // namespace quarnel::vision
