#include "MetadataTrack.h"

#include <iterator>

namespace {

/// How long after its frame a set may come.
constexpr std::int64_t kLookAhead = 10 * kTicksPerSecond;
/// Limits the memory where metadata goes on without video, or video without timestamps.
constexpr std::size_t kMostReports = 16384;
/// Reordered frames go back in the file, so some of the sets before a frame stay.
constexpr std::ptrdiff_t kReportsKeptBehind = 256;

/// Metadata travels as private stream 1 or as a metadata stream (MISB ST 1402), but some
/// multiplexers give it other ids.
bool mayHoldMetadata(const Packet& packet) {
    return !packet.pes->isVideo() && !packet.pes->isAudio();
}

/// The last report whose key is at most `key`. Forgets those long before it.
const Report* latest(std::map<std::int64_t, Report>& reports, std::int64_t key) {
    const auto later = reports.upper_bound(key);
    const std::ptrdiff_t behind = std::distance(reports.begin(), later);
    if (behind > kReportsKeptBehind) {
        reports.erase(reports.begin(), std::next(reports.begin(), behind - kReportsKeptBehind));
    }
    return behind > 0 ? &std::prev(later)->second : nullptr;
}

}  // namespace

MetadataTrack::MetadataTrack(const std::string& path, const Program& program)
    : _program(program), _file(path) {}

const quarnel::gis::CameraMetadata* MetadataTrack::find(const Place& frame) {
    while (!_ended && !hasReadPast(frame)) readPacket();

    const Report* timed = frame.time ? latest(_byTime, *frame.time) : nullptr;
    const Report* untimed = latest(_byOffset, frame.offset);
    const bool isTimedNewer = timed && (!untimed || timed->place.offset > untimed->place.offset);
    const Report* report = isTimedNewer ? timed : untimed;
    return report ? &report->camera : nullptr;
}

bool MetadataTrack::hasReadPast(const Place& frame) const {
    if (_videoOffset <= frame.offset) return false;
    return !frame.time || _timeline.now() > *frame.time + kLookAhead ||
           _byTime.size() + _byOffset.size() > kMostReports / 2;
}

void MetadataTrack::readPacket() {
    const Timeline before = _timeline;
    const auto packet = _file.next();
    if (!packet) {
        _ended = true;
        shelveArrivals(before);
    } else if (packet->pid == _program.videoPID) {
        _videoOffset = packet->offset;
        _timeline.follow(*packet);
        shelveArrivals(before);
    } else if (_program.includes(packet->pid) && mayHoldMetadata(*packet)) {
        KlvStream& stream = _streams[packet->pid];
        stream.read(*packet);
        while (auto report = stream.next()) {
            if (_arrivals.size() < kMostReports) _arrivals.push_back(std::move(*report));
        }
    }
}

// Where two recordings meet, a set between their videos belongs to the one whose clock is nearer.
void MetadataTrack::shelveArrivals(const Timeline& before) {
    for (Report& report : _arrivals) {
        const auto pts = report.place.pts;
        const bool isEarlier = pts && before.distanceTo(*pts) < _timeline.distanceTo(*pts);
        const auto time = (isEarlier ? before : _timeline).timeOf(pts);
        Reports& shelf = time ? _byTime : _byOffset;
        const std::int64_t key = time.value_or(report.place.offset);
        shelf[key] = std::move(report);
        if (shelf.size() > kMostReports) shelf.erase(shelf.begin());
    }
    _arrivals.clear();
}
