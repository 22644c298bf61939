#include "core/src/vision/StreamSurvey.h"

#include <list>

#include "core/src/codecs/files/Records.h"
#include "quarnel/codecs/h264/VideoUtilities.h"
#include "quarnel/codecs/mpeg2/video/VideoUtilities.h"

namespace quarnel::vision {
namespace {

using namespace codecs::mpeg2;

/// MPEG-1, MPEG-2, MPEG-4 Visual and H.264 (ISO/IEC 13818-1 table 2-34).
bool isVideo(unsigned char streamType) {
    return streamType == 0x01 || streamType == 0x02 || streamType == 0x10 || streamType == 0x1B;
}

std::optional<VideoStream> lastVideoOf(const ProgramMapTable& program) {
    std::list<unsigned short> pids;
    program.getElementaryStreamPIDs(pids);
    std::optional<VideoStream> video;
    for (const unsigned short pid : pids) {
        unsigned char type = 0;
        if (program.getElementaryStreamType(type, pid) && isVideo(type)) video = {pid, type};
    }
    return video;
}

std::optional<VideoStream> chooseVideo(const SystemUtilities& file) {
    ProgramAssociationTable association;
    std::list<unsigned char> sections;
    if (file.getPAT(association)) association.getSectionNumbers(sections);
    for (const unsigned char section : sections) {
        ProgramAssociationTable::ProgramMap programs;
        association.getProgramMap(programs, section);
        for (const auto& [number, pid] : programs) {
            ProgramMapTable program;
            if (!file.getPMT(program, number)) continue;
            if (const auto video = lastVideoOf(program)) return video;
        }
    }
    return std::nullopt;
}

}  // namespace

StreamSurvey::StatusEnum StreamSurvey::findVideo(const std::string& fileName, bool sliced) {
    if (!_times.initialize(fileName, sliced)) return VideoSource::ERROR_OCCURRED;

    const bool isTransportStream = _times.getSystemType() == SystemUtilities::TRANSPORT_STREAM;
    const auto video = isTransportStream ? chooseVideo(_times) : std::nullopt;
    const bool isPlayable = video && (video->type == MPEG2TSVideoSource::MPEG2 ||
                                      video->type == MPEG2TSVideoSource::H264);
    if (!isPlayable) return VideoSource::UNSUPPORTED_STREAM;

    _video = *video;
    return _times.setVideoPID(_video.pid) ? VideoSource::SUCCESS : VideoSource::ERROR_OCCURRED;
}

bool StreamSurvey::examineVideo() {
    const auto examine = [this](codecs::VideoFileIndexer& indexer) {
        return indexer.initialize(_times.getFilename(), _times.isSlicedFile(), _video.pid);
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
        _indexer = std::move(indexer);
    }

    // Keeps a whole quotient, such as 3003, from being truncated after a rounding error.
    constexpr double kSlack = 1e-6;
    if (frameRate > 0) {
        _ticksPerFrame = codecs::truncate<unsigned int>(kTicksPerSecond / frameRate + kSlack);
    }
    if (!_times.getDuration(_duration)) _duration = 0;
    return true;
}

std::optional<std::uint64_t> StreamSurvey::findEntry(std::uint64_t target,
                                                     AccessPointCache& cache) {
    if (const auto later = cache.upper_bound(target); later != cache.begin()) {
        const auto [timestamp, offset] = *std::prev(later);
        if (target - timestamp < kDecodingReach) return offset;
    }

    std::uint64_t offset = 0;
    std::uint64_t timestamp = 0;
    if (!_times.getPTSOffset(offset, timestamp, target)) return 0;

    // Pictures that are shown before an access point's own may lean on the group before it.
    std::uint64_t accessPoint = 0;
    while (_indexer->getPreviousAccessPoint(accessPoint, offset) && accessPoint < offset) {
        if (!_times.getPTS(timestamp, offset, accessPoint, codecs::DirectionEnum::FORWARD)) {
            return std::nullopt;
        }
        if (timestamp < target) return cache[timestamp] = accessPoint;
        offset = accessPoint;
    }
    return 0;
}

}  // namespace quarnel::vision
