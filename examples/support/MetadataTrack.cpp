/*
 * Finds the camera metadata that belongs to a video frame by reading the file a second time,
 * somewhat ahead of the frame asked for. Packets pass from the demultiplexer to a sensor for each
 * PID, where decoded sets wait until the next picture shows which time they belong to. Pictures
 * also build one running time across joined recordings, and reports are stored by recording and
 * time. Frames must be asked for in rising order, since a lookup erases what lies before its
 * result.
 */
#include "MetadataTrack.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <iterator>
#include <limits>
#include <stdexcept>

#include "Ticks.h"

using namespace quarnel::codecs::mpeg2;
using quarnel::gis::CameraMetadata;

namespace {

/// How long after its frame a set may come.
constexpr std::int64_t kLookAhead = 10 * kTicksPerSecond;
/// A timestamp further than this from the pictures around it is damaged, or of another clock.
constexpr std::int64_t kReach = 60 * kTicksPerSecond;
/// Limits the memory where metadata goes on without video.
constexpr std::size_t kMostArrivals = 16384;

unsigned short parsePID(const std::string& text) {
    constexpr unsigned long kHighestPID = 0x1FFF;
    char* end = nullptr;
    // 481 and 0x1E1 name the same PID, and a leading 0 means octal. Trailing text fails the test
    // of end, and a number too large for the type comes back as the largest one and fails the
    // range.
    const unsigned long pid = std::strtoul(text.c_str(), &end, 0);  // decimal or 0x...
    if (*end != 0 || pid > kHighestPID) throw std::runtime_error(text + ": not a PID");
    return pid;
}

}  // namespace

MetadataTrack::MetadataTrack(const std::string& path, const std::string& sensorPID)
    : _program(path), _file(path, std::ios::binary) {
    // The wish is kept apart from the choice, so that a new recording can go back to it.
    if (!sensorPID.empty()) _wanted = _chosen = parsePID(sensorPID);
    // The first picture to come is decoded somewhat before it is shown.
    const std::uint64_t first = _program.firstPTS;
    // Setting the decoding time 30 seconds back keeps the step to the first real picture between 0
    // and kReach if it is decoded within 30 seconds of this time, so no break is seen there.
    _picture = {first, first - kReach / 2, {0, static_cast<std::int64_t>(first)}};
    _demultiplexer.initialize();
}

const CameraMetadata* MetadataTrack::find(std::int64_t time) {
    while (_file && _latest <= time + kLookAhead) readOn();

    // The first recording is left out of the search, so an earlier time still falls to it. With
    // starts at 0, 5000 and 9000, time 7000 finds the third, and one less gives index 1.
    const auto next = std::ranges::upper_bound(_recordings.begin() + 1, _recordings.end(), time, {},
                                               &Recording::start);
    const std::size_t recording = next - _recordings.begin() - 1;
    // The next one may have its metadata on another PID.
    if (recording != _frame.recording) _chosen = _wanted;
    _frame = {recording, time};

    const CameraMetadata* found = nullptr;
    for (auto& [pid, sensor] : _sensors) {
        // Without a wish, the first sensor found with a report in this recording is chosen and
        // stays so until the recording changes.
        if (!_chosen && sensor.isActive(recording)) _chosen = pid;
        // Called for the sensors not chosen as well, which also clears out their old reports.
        const auto* report = sensor.latest(_frame);
        if (!report) continue;
        if (pid != _chosen) {
            _others.insert(pid);
            continue;
        }
        _foundTime = report->first.time;
        found = &report->second;
    }
    return found;
}

std::uint64_t MetadataTrack::pts() const {
    constexpr std::int64_t kHighestPTS = (std::int64_t{1} << 33) - 1;
    // Takes back the recording's shift: with 480000, time 503000 gives 23000. The mask brings the
    // result into the 33 bits of a PTS, so 2^33 + 100 becomes 100.
    return (_frame.time - _recordings[_frame.recording].shift) & kHighestPTS;
}

std::string MetadataTrack::describeOthers() const {
    if (_others.empty()) return {};
    std::string text = "passed over the metadata of other sensors, on PID";
    for (const unsigned short pid : _others) text += ' ' + std::to_string(pid);
    return text;
}

void MetadataTrack::readOn() {
    std::array<char, 65536> chunk;
    _file.read(chunk.data(), chunk.size());
    // The last chunk is usually shorter, so the count of bytes read is passed on, not the size of
    // the array.
    _demultiplexer.read(reinterpret_cast<const unsigned char*>(chunk.data()), _file.gcount());
    PESPacket* packet = nullptr;
    unsigned short pid = 0;
    std::uint64_t offset = 0;
    for (;;) {
        const DecodeStatusEnum status = _demultiplexer.decode(packet, pid, offset);
        if (status == DecodeStatusEnum::NEED_PACKET) {
            _demultiplexer.add(&_pool.emplace_back(&_payloads.emplace_back()));
        } else if (status == DecodeStatusEnum::DECODED) {
            // Has to be done before the packet is given back, as the demultiplexer may then fill
            // it again.
            take(*packet, pid, offset);
            _demultiplexer.markUnused(packet);
        } else {
            break;
        }
    }
    if (_file) return;
    // At the end of the file no further picture comes, so waiting sets are placed by the last one.
    for (auto& [sensorPID, sensor] : _sensors) sensor.shelve(_picture, _picture);
}

/// Metadata travels as private stream 1 or as a metadata stream (MISB ST 1402), but some
/// multiplexers give it other ids.
void MetadataTrack::take(const PESPacket& packet, unsigned short pid, std::uint64_t offset) {
    // A PID that the user named counts even if the program does not list it.
    const bool isOurs = _program.isOnly || _program.pids.contains(pid) || pid == _wanted;
    if (packet.isAudio() || !isOurs) return;
    if (packet.isVideo()) {
        if (packet.hasPresentationTimestamp()) follow(packet, offset);
        return;
    }
    Sensor& sensor = _sensors[pid];
    sensor.stream.read(packet);
    // The stream is emptied after each packet even when the store is full; further reports are
    // then dropped.
    while (auto report = sensor.stream.next()) {
        if (sensor.arrivals.size() < kMostArrivals) sensor.arrivals.push_back(std::move(*report));
    }
}

void MetadataTrack::follow(const PESPacket& video, std::uint64_t offset) {
    const Picture before = _picture;
    _picture.pts = video.getPresentationTimestamp();
    _picture.decoded = video.hasDecodingTimestamp() ? video.getDecodingTimestamp() : _picture.pts;
    // Adds the distance from the picture before, so the time runs on from it instead of starting
    // anew from the raw timestamp.
    _picture.shown.time += ticksBetween(before.pts, _picture.pts);

    // Decoding times rise in file order, whereas display times step back at B pictures. A step
    // back or a long gap here therefore hints at a break.
    const std::int64_t step = ticksBetween(before.decoded, _picture.decoded);
    if (step < 0 || step > kReach) {
        const auto time = _program.timeOf(_picture.pts, offset);
        // Behind a long gap, as in another recording, the metadata may be on another PID.
        if (time && (step > 0 || *time != _picture.shown.time)) {
            _picture.shown = {_recordings.size(), *time};
            // Starts just behind the latest time so far, so earlier frames stay with the old
            // recording. The index above relies on the size before this line, and the start on
            // _latest before it is raised.
            _recordings.push_back({_latest + 1, *time - std::int64_t(_picture.pts)});
        }
    }
    _latest = std::max(_latest, _picture.shown.time);
    // The waiting sets lay in the file between these two pictures.
    for (auto& [pid, sensor] : _sensors) sensor.shelve(before, _picture);
}

// Where two recordings meet, a set between their pictures belongs to that whose clock is nearer.
void MetadataTrack::Sensor::shelve(const Picture& before, const Picture& after) {
    for (Report& report : arrivals) {
        const auto ticksFrom = [&](const Picture& picture) {
            // A set without a timestamp counts as out of reach of both pictures and so takes the
            // time of the later one.
            return report.pts ? ticksBetween(picture.pts, *report.pts) : kReach;
        };
        // With pictures at 90000 and 93000, a set at 91000 is nearer to the first and is stored
        // 1000 ticks after it.
        const bool isEarlier =
            std::abs(ticksFrom(before)) < std::min(std::abs(ticksFrom(after)), kReach);
        const Picture& nearest = isEarlier ? before : after;
        const std::int64_t ticks = ticksFrom(nearest);
        Moment moment = nearest.shown;
        if (std::abs(ticks) < kReach) moment.time += ticks;
        // Of several sets for the same moment, the last one stays.
        reports.insert_or_assign(moment, std::move(report.camera));
    }
    arrivals.clear();
}

auto MetadataTrack::Sensor::latest(const Moment& frame) -> const Reports::value_type* {
    const auto later = reports.upper_bound(frame);
    if (later == reports.begin()) return nullptr;
    const auto latest = std::prev(later);
    // For reports at 100, 200 and 300 and a frame at 250, this erases 100 and keeps 200, which
    // later frames may still need.
    reports.erase(reports.begin(), latest);
    // A report from an earlier recording is not carried over into this one.
    return latest->first.recording == frame.recording ? &*latest : nullptr;
}

bool MetadataTrack::Sensor::isActive(std::size_t recording) const {
    // The lowest possible time makes the search start at the recording's first report, if it has
    // one.
    const auto first = reports.lower_bound({recording, std::numeric_limits<std::int64_t>::min()});
    return first != reports.end() && first->first.recording == recording;
}
