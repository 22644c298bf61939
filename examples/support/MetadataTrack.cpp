#include "MetadataTrack.h"

#include <algorithm>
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
    : _program(program), _file(path), _chosen(program.metadataPID) {}

const quarnel::gis::CameraMetadata* MetadataTrack::find(const Place& frame) {
    while (!_ended && !hasReadPast(frame)) readPacket();
    chooseSensor(frame);

    const Report* found = nullptr;
    for (auto& [pid, sensor] : _sensors) {
        const Report* report = sensor.latest(frame);
        if (pid == _chosen) {
            const bool isOfEarlier = report && *report->place.time < _start - Timeline::kReach;
            found = isOfEarlier ? nullptr : report;
        } else if (report && sensor.isActive(frame)) {
            _others.insert(pid);
        }
    }
    _frameTime = frame.time.value_or(_frameTime);
    return found ? &found->camera : nullptr;
}

std::string MetadataTrack::describeOthers() const {
    if (_others.empty()) return {};
    std::string text = "passed over the metadata of other sensors, on PID";
    for (const unsigned short pid : _others) text += ' ' + std::to_string(pid);
    return text;
}

bool MetadataTrack::hasReadPast(const Place& frame) const {
    if (_videoOffset <= frame.offset) return false;
    const bool isFull = std::ranges::any_of(_sensors, [](const auto& entry) {
        return entry.second.byTime.size() + entry.second.byOffset.size() > kMostReports / 2;
    });
    return !frame.time || _timeline.now() > *frame.time + kLookAhead || isFull;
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
        Sensor& sensor = _sensors[packet->pid];
        sensor.stream.read(*packet);
        while (auto report = sensor.stream.next()) {
            if (sensor.arrivals.size() < kMostReports) {
                sensor.arrivals.push_back(std::move(*report));
            }
        }
    }
}

void MetadataTrack::shelveArrivals(const Timeline& before) {
    for (auto& [pid, sensor] : _sensors) sensor.shelve(before, _timeline);
}

// Times leap where recordings were joined, and the next one may have its metadata on another PID.
void MetadataTrack::chooseSensor(const Place& frame) {
    const bool isNewRecording =
        frame.time && std::abs(*frame.time - _frameTime) >= Timeline::kReach;
    if (isNewRecording) {
        _start = *frame.time;
        _chosen = _program.metadataPID;
    }
    if (_chosen) return;
    const auto active = std::ranges::find_if(
        _sensors, [&](const auto& entry) { return entry.second.isActive(frame); });
    if (active != _sensors.end()) _chosen = active->first;
}

// Where two recordings meet, a set between their videos belongs to the one whose clock is nearer.
void MetadataTrack::Sensor::shelve(const Timeline& before, const Timeline& after) {
    for (Report& report : arrivals) {
        const auto pts = report.place.pts;
        const bool isEarlier = pts && before.distanceTo(*pts) < after.distanceTo(*pts);
        const auto time = (isEarlier ? before : after).timeOf(pts);
        Reports& shelf = time ? byTime : byOffset;
        const std::int64_t key = time.value_or(report.place.offset);
        report.place.time = time.value_or(after.now());
        shelf[key] = std::move(report);
        if (shelf.size() > kMostReports) shelf.erase(shelf.begin());
    }
    arrivals.clear();
}

const Report* MetadataTrack::Sensor::latest(const Place& frame) {
    const Report* timed = frame.time ? ::latest(byTime, *frame.time) : nullptr;
    const Report* untimed = ::latest(byOffset, frame.offset);
    const bool isTimedNewer = timed && (!untimed || timed->place.offset > untimed->place.offset);
    return isTimedNewer ? timed : untimed;
}

bool MetadataTrack::Sensor::isActive(const Place& frame) const {
    const auto isNear = [&](const Reports::value_type& entry) {
        return !frame.time || std::abs(*entry.second.place.time - *frame.time) < Timeline::kReach;
    };
    const auto hasNear = [&](const Reports& reports, std::int64_t key) {
        const auto later = reports.upper_bound(key);
        return (later != reports.end() && isNear(*later)) ||
               (later != reports.begin() && isNear(*std::prev(later)));
    };
    return (frame.time && hasNear(byTime, *frame.time)) || hasNear(byOffset, frame.offset);
}
