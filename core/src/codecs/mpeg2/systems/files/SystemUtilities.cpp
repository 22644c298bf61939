/*
 * Finds times and offsets in a transport or program stream file, and converts between times and
 * seconds. `initialize` detects the kind of stream, picks the video or the clock to follow, and
 * notes the first time and offset, on which the other methods rely. Questions that need the file
 * open it anew and read it through a `TimeScanner`, which applies the registered discontinuities.
 * `timeline` gives ticks that count on through the file; it and the moving video are kept between
 * questions, even by const methods, and dropped when the PID changes.
 */
#include "quarnel/codecs/mpeg2/systems/SystemUtilities.h"

#include "core/src/codecs/mpeg2/systems/files/ClockReader.h"
#include "core/src/codecs/mpeg2/systems/files/MovingVideo.h"
#include "core/src/codecs/mpeg2/systems/files/PacketReader.h"
#include "core/src/codecs/mpeg2/systems/files/Records.h"
#include "core/src/codecs/mpeg2/systems/files/Signatures.h"
#include "core/src/codecs/mpeg2/systems/files/SliceTable.h"
#include "core/src/codecs/mpeg2/systems/files/TimeSearch.h"
#include "core/src/codecs/mpeg2/systems/files/Timeline.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kShortestFile = 2048;

/// Where the times jump, there may be no packet beyond the target.
constexpr int kPacketsNearTarget = 128;
constexpr std::uint64_t kLongestPacket = 16 << 20;

/// A question reads no more than this in vain, as in a file whose video has ended or never began.
constexpr std::uint64_t kLongestGap = 1 << 30;
/// Tables come at least every second.
constexpr std::uint64_t kLongestTableInterval = 64 << 20;
/// Pictures come as often, unless there is no video.
constexpr std::uint64_t kLongestPictureInterval = kLongestTableInterval;

/// Whether a demultiplexer gets anything out of the whole pieces among the bytes.
bool demultiplexes(ByteSpan bytes, SystemUtilities::SystemTypeEnum type) {
    const auto start = [&](auto& demultiplexer, std::size_t piece) {
        // Rounds down to whole pieces: of 5000 bytes, 4096 go to a program stream's demultiplexer
        // and 3760 to a transport stream's, which is 20 packets of 188.
        const auto length = static_cast<unsigned int>(bytes.size() / piece * piece);
        return demultiplexer.initialize() && demultiplexer.read(bytes.data(), length);
    };
    if (type == SystemUtilities::PROGRAM_STREAM) {
        ProgramStreamDecoder demultiplexer;
        PESPacket* packet;
        return start(demultiplexer, 2048) &&
               demultiplexer.decode(packet) == DecodeStatusEnum::DECODED;
    }

    PacketSupply pool;
    TransportStreamDecoder demultiplexer;
    if (!start(demultiplexer, 1880)) return false;
    DecodedTypeEnum item;
    unsigned short pid;
    DecodeStatusEnum status;
    while ((status = demultiplexer.decode(item, pid)) == DecodeStatusEnum::NEED_PACKET) {
        pool.supply(demultiplexer);
    }
    return status == DecodeStatusEnum::DECODED;
}

std::vector<unsigned short> getListOfPrograms(const ProgramAssociationTable& table) {
    std::vector<unsigned short> numbers;
    std::list<unsigned char> sections;
    if (table.isComplete()) table.getSectionNumbers(sections);
    for (const unsigned char section : sections) {
        ProgramAssociationTable::ProgramMap programs;
        table.getProgramMap(programs, section);
        for (const auto& [number, pid] : programs) {
            // Number 0 stands for the network information and has no map; in the list, it would
            // keep `findPSITables` reading in vain.
            if (number != 0) numbers.push_back(number);
        }
    }
    return numbers;
}

/// False at the end.
bool readChunk(ChunkReader& chunks, TransportStreamDecoder& demultiplexer) {
    const Bytes bytes = chunks.next().bytes;
    return !bytes.empty() &&
           demultiplexer.read(bytes.data(), static_cast<unsigned int>(bytes.size()));
}

/// Reads until it has the association table and the map of each program. False when a map is
/// lacking.
bool findPSITables(ChunkReader chunks, ProgramAssociationTable& association,
                   std::map<unsigned int, ProgramMapTable>& programs) {
    PacketSupply pool;
    TransportStreamDecoder demultiplexer;
    demultiplexer.initialize();
    // Unset until a complete association table has come; after that, the programs whose maps are
    // still awaited. An empty list ends the loop.
    std::optional<std::vector<unsigned short>> missing;
    const std::uint64_t start = chunks.position();
    while (!missing || !missing->empty()) {
        if (chunks.position() - start > kLongestTableInterval ||
            !readChunk(chunks, demultiplexer)) {
            // Without an association table no map is known to be lacking, so that counts as
            // success.
            return !missing;
        }
        pool.drain(demultiplexer);
        if (!missing && demultiplexer.get(association) && association.isComplete()) {
            missing = getListOfPrograms(association);
        }
        if (!missing) continue;
        std::erase_if(*missing, [&](unsigned short number) {
            ProgramMapTable table;
            if (!demultiplexer.get(table, number)) return false;
            programs[number] = table;
            return true;
        });
    }
    return true;
}

}  // namespace

/// Gives the adjusted times of a file's video packets. With a timeline, those at which pictures are
/// shown count through the file instead, and the first is `kClockRange`.
class SystemUtilities::TimeScanner {
public:
    TimeScanner(const SystemUtilities& file, std::shared_ptr<ByteSource> source, std::uint64_t from,
                DirectionEnum direction, const Timeline* timeline = nullptr)
        : _file(file), _timeline(timeline) {
        if (file._followsClock) {
            _clock.emplace(std::move(source), file._videoPID, from, direction);
        } else {
            const Container container{file._systemType, file._videoPID};
            _packets.emplace(std::move(source), container, from, direction);
        }
    }

    std::optional<Timeline::Packet> next(std::uint64_t longestGap = kLongestGap) {
        const std::uint64_t limit = amountRead() + longestGap;
        auto packet = _clock ? _clock->next(limit) : _packets->nextTimes(limit);
        if (!packet) return std::nullopt;
        _file.adjustPTS(packet->decoded, packet->offset);
        _file.adjustPTS(packet->shown, packet->offset);
        if (_timeline) {
            // Ticks may be negative for a packet from before the first picture; `kClockRange`
            // keeps the sum from falling below zero. `getSecondsOffset` adds the same to its
            // target.
            packet->shown = kClockRange + _timeline->ticksAt(packet->shown, packet->offset);
        }
        return packet;
    }
    std::uint64_t amountRead() const { return _clock ? _clock->amount() : _packets->amount(); }

private:
    // Held by reference, so the file's object must outlive the scanner.
    const SystemUtilities& _file;
    const Timeline* const _timeline;
    std::optional<ClockReader> _clock;  ///< Either this or the next.
    std::optional<PacketReader> _packets;
};

std::shared_ptr<ByteSource> SystemUtilities::openForSearch() const {
    if (_sliced) return followVideo(std::make_shared<SliceTable>(_filename));
    return followVideo(ByteSource::open(_filename, false));
}

std::shared_ptr<ByteSource> SystemUtilities::followVideo(std::shared_ptr<ByteSource> source) const {
    unsigned short pid;
    if (!getVideoPID(pid)) return source;
    // Works on a copy and then replaces the shared one, so other copies of this object that share
    // it see no change.
    MovingVideo video = _movingVideo ? *_movingVideo : MovingVideo();
    source = video.follow(std::move(source), pid);
    _movingVideo = std::make_shared<const MovingVideo>(std::move(video));
    return source;
}

bool SystemUtilities::detect(const Buffer& data, SystemTypeEnum& type) {
    const Bytes bytes = storedBytes(data);
    const std::optional<SystemTypeEnum> signature = findSignature(bytes);
    // The signature alone may be chance; a demultiplexer must also get something out of the same
    // bytes. `type` is left alone otherwise.
    if (!signature || !demultiplexes(bytes, *signature)) return false;
    type = *signature;
    return true;
}

bool SystemUtilities::detect(const Buffer& data, SystemTypeEnum& type,
                             ProgramAssociationTable& table,
                             std::map<unsigned int, ProgramMapTable*>& programs) {
    if (!detect(data, type)) return false;
    if (type == PROGRAM_STREAM) return true;
    std::map<unsigned int, ProgramMapTable> found;
    const bool isComplete =
        findPSITables({ByteSource::of(storedBytes(data)), 0, FORWARD}, table, found);
    // The caller owns these maps, and gets those that were found even when the answer is false.
    for (const auto& [number, map] : found) programs[number] = new ProgramMapTable(map);
    return isComplete;
}

bool SystemUtilities::initialize(const std::string& filename, bool sliced,
                                 const std::function<bool()>& isInterrupted) {
    return initialize(filename, sliced, isInterrupted, true);
}

bool initializeAnyStream(SystemUtilities& file, const std::string& filename, bool sliced,
                         const std::function<bool()>& isInterrupted) {
    return file.initialize(filename, sliced, isInterrupted, false);
}

/// Follows the first stream of any kind with times, or else the program clock.
bool SystemUtilities::followTimes(const std::shared_ptr<ByteSource>& source) {
    ChunkReader chunks(source, 0, FORWARD);
    PacketSupply pool;
    TransportStreamDecoder demultiplexer;
    demultiplexer.initialize();
    while (chunks.position() <= kLongestPictureInterval && readChunk(chunks, demultiplexer)) {
        std::uint64_t offset;
        while (const PESPacket* packet = pool.decode(demultiplexer, _videoPID, offset)) {
            if (packet->hasPresentationTimestamp()) return true;
        }
    }
    ClockReader clock(source, {}, 0, FORWARD);
    _followsClock = clock.next(kLongestPictureInterval).has_value();
    _videoPID = clock.pid().value_or(0);
    return _followsClock;
}

bool SystemUtilities::initialize(const std::string& filename, bool sliced,
                                 const std::function<bool()>& isInterrupted, bool needsVideo) {
    if (_initialized) reset();
    const auto source =
        ByteSource::interruptible(ByteSource::open(filename, sliced), isInterrupted);
    const std::optional<SystemTypeEnum> signature = findSignature(*source);
    if (source->read(0, kShortestFile).size() < kShortestFile || !signature) return false;

    // All is gathered in a copy, and `*this` takes it over only at the end, so a failure leaves no
    // half-filled state.
    SystemUtilities found = *this;
    found._filename = filename;
    found._sliced = sliced;
    found._systemType = *signature;
    found._initialized = true;
    if (*signature == TRANSPORT_STREAM) {
        PacketReader packets(source, {TRANSPORT_STREAM}, 0, FORWARD);
        // Where any stream will do, the search for video ends after 64 MiB instead of 1 GiB, as
        // `followTimes` can still find something else.
        if (packets.next(needsVideo ? kLongestGap : kLongestPictureInterval)) {
            found._videoPID = *packets.pid();
        } else if (needsVideo || !found.followTimes(source)) {
            return false;
        }
        // The result is ignored: a file whose tables are incomplete can still be searched by time.
        findPSITables({source, 0, FORWARD}, found._association, found._programs);
    }
    const auto first = TimeScanner(found, source, 0, FORWARD).next();
    if (!first || (isInterrupted && isInterrupted())) return false;  // It may have lost the tables.
    // From here on this is second zero for the conversions, so it must come from a scanner that
    // adjusts times like the later ones.
    found._firstPTS = first->shown;
    found._firstOffset = first->offset;
    *this = std::move(found);
    return true;
}

bool SystemUtilities::getVideoPID(unsigned short& pid) const {
    const bool hasPID = isTransportStream() && !_followsClock;
    if (hasPID) pid = _videoPID;
    return hasPID;
}

bool SystemUtilities::setVideoPID(unsigned short pid) {
    if (!isTransportStream()) return false;
    _videoPID = pid;
    _followsClock = false;
    // Both were made for the former PID. They must go before `getPTS`, which reads through
    // `followVideo` and would start from the old `_movingVideo`.
    _timeline.reset();
    _movingVideo.reset();
    return getPTS(_firstPTS, _firstOffset, 0, FORWARD);
}

bool SystemUtilities::getPAT(ProgramAssociationTable& table) const {
    return _association.isValid() && _association.copy(table);
}

bool SystemUtilities::getPMT(ProgramMapTable& table, unsigned int programNumber) const {
    const auto program = _programs.find(programNumber);
    if (program == _programs.end()) return false;
    table = program->second;
    return true;
}

const Timeline& SystemUtilities::timeline() const {
    const auto source = openForSearch();
    // All readers that `extend` opens share this budget, so many vain searches together stop at
    // about 1 GiB. They refer to it, and so must not outlive this call.
    std::uint64_t left = kLongestGap;
    const auto open = [&](std::uint64_t from, DirectionEnum direction) -> Timeline::Reader {
        const auto scanner = std::make_shared<TimeScanner>(*this, source, from, direction);
        return [scanner, &left] {
            const std::uint64_t before = scanner->amountRead();
            const auto packet = scanner->next(left);
            left -= std::min(left, scanner->amountRead() - before);
            return packet;
        };
    };
    // A known timeline is carried on rather than built anew, up to the size that the file has now.
    // Registered discontinuities take the place of such a search.
    Timeline timeline = _timeline ? *_timeline : Timeline(_firstPTS, clockRange());
    if (_discontinuities.empty()) timeline.extend(open, source->size());
    // The returned reference holds until `timeline` is called again, a discontinuity is added or
    // the PID changes, since each replaces or drops the object.
    _timeline = std::make_shared<const Timeline>(std::move(timeline));
    return *_timeline;
}

bool SystemUtilities::convert(double& seconds, std::uint64_t pts) const {
    if (!_initialized) return false;
    // Just after a wrap, with `_firstPTS` 500 below the clock range, a pts of 400 gives 900 ticks.
    std::optional<std::int64_t> ticks =
        pts >= _firstPTS ? pts - _firstPTS : distanceBetween(_firstPTS, pts, clockRange());
    // It is earlier, unless the clock has gone more than half of its way round, or started anew.
    if (*ticks < 0) ticks = timeline().ticksOf(pts);
    if (ticks) seconds = *ticks / kTicksPerSecond;
    return ticks.has_value();
}

bool SystemUtilities::convert(std::uint64_t& pts, double seconds) const {
    if (!_initialized || !(seconds >= 0)) return false;
    // `~_firstPTS` is the most that can be added without overflow, so huge values stop at the
    // largest pts.
    pts = _firstPTS + std::min(truncate<std::uint64_t>(seconds * kTicksPerSecond), ~_firstPTS);
    // Undoes one wrap: 900 ticks after a first time 500 below the range give the range + 400,
    // which becomes 400. With discontinuities `clockRange` is 0 and the time goes on.
    if (pts / kClockRange == 1) pts -= clockRange();
    return true;
}

/// A caller that has registered discontinuities has made the times go on beyond the wrap.
std::uint64_t SystemUtilities::clockRange() const {
    return _discontinuities.empty() ? kClockRange : 0;
}

void SystemUtilities::addDiscontinuity(std::int64_t delta, std::uint64_t offset) {
    insertByOffset(_discontinuities, {delta, offset});
    // It was built from times without this discontinuity.
    _timeline.reset();
}

void SystemUtilities::adjustPTS(std::uint64_t& pts, std::uint64_t offset) const {
    // The deltas add up: with +10 at offset 100 and -5 at 200, a time at offset 150 moves by 10
    // and one at 200 by 5.
    applyDiscontinuities(pts, offset, _discontinuities);
}

bool SystemUtilities::getDuration(double& seconds) const {
    if (!_initialized) return false;
    const Timeline& times = timeline();
    TimeScanner scanner(*this, openForSearch(), kEndOfFile, REVERSE);
    const std::int64_t ticks = times.lastTicks([&] { return scanner.next(); });
    if (ticks > 0) seconds = ticks / kTicksPerSecond;
    return ticks > 0;
}

bool SystemUtilities::getAverageBitRate(unsigned int& bitsPerSecond, std::uint64_t start,
                                        std::uint64_t end) const {
    std::uint64_t startPTS = _firstPTS, startOffset = _firstOffset;
    if (start > _firstOffset && !getPTS(startPTS, startOffset, start, FORWARD)) return false;

    std::uint64_t endPTS, endOffset;
    // An `end` of 0 means the whole file, and one beyond the last time falls back to the last time
    // in the file.
    const bool hasEnd = (end != 0 && getPTS(endPTS, endOffset, end, FORWARD)) ||
                        getPTS(endPTS, endOffset, kEndOfFile, REVERSE);
    if (!hasEnd) return false;
    const Timeline& times = timeline();
    const std::int64_t ticks =
        times.ticksAt(endPTS, endOffset) - times.ticksAt(startPTS, startOffset);
    // The offsets are those of the packets found, not the ones asked for: 1,000,000 bytes over 2
    // seconds give 4,000,000 bits per second.
    return computeBitRate(bitsPerSecond, startOffset, endOffset, ticks / kTicksPerSecond);
}

bool SystemUtilities::getPTSOffset(std::uint64_t& offset, std::uint64_t& pts,
                                   std::uint64_t target) const {
    unsigned int bitRate;
    double seconds;
    // The order of the conditions matters, as the estimate needs both results: 4,000,000 bits per
    // second and 10 seconds start the search at 5,000,000 bytes.
    return getAverageBitRate(bitRate, 0, 0) && convert(seconds, target) &&
           getPTSOffset(offset, pts, target, truncate<std::uint64_t>(bitRate * seconds / 8));
}

bool SystemUtilities::getPTSOffset(std::uint64_t& offset, std::uint64_t& pts, std::uint64_t target,
                                   std::uint64_t start,
                                   const std::function<bool()>& isInterrupted) const {
    return findNearest(offset, pts, target, start, isInterrupted);
}

bool SystemUtilities::findNearest(std::uint64_t& offset, std::uint64_t& pts, std::uint64_t target,
                                  std::uint64_t start, const std::function<bool()>& isInterrupted,
                                  const Timeline* timeline) const {
    if (!_initialized) return false;
    const auto source = ByteSource::interruptible(openForSearch(), isInterrupted);
    std::uint64_t left = kLongestGap;
    const auto probe = [&](std::uint64_t from) {
        TimeScanner scanner(*this, source, from, FORWARD, timeline);
        const auto packet = scanner.next(left);
        // Each probe has its own scanner, so its whole amount is taken from the budget that the
        // probes share.
        left -= std::min(left, scanner.amountRead());
        return packet;
    };
    const auto near =
        TimeSearch(probe, source->size(), target).find(std::min(start, source->size()));
    if (!near) return false;

    std::optional<std::uint64_t> nearest;
    std::uint64_t from = near->offset;
    // `TimeSearch` gives only a neighbourhood. The forward pass moves `from` to the last packet it
    // saw, and the backward pass starts there, so it goes over the same packets again and can go
    // on to those before `near`.
    for (const DirectionEnum direction : {FORWARD, REVERSE}) {
        TimeScanner scanner(*this, source, from, direction, timeline);
        int beyond = 0;
        // Reordered pictures do not come in order of time, so a single one beyond the target
        // proves nothing; the pass ends after `kMostReordered` of them, or after 128 packets where
        // the times jump.
        for (int seen = 0; seen < kPacketsNearTarget && beyond < kMostReordered; ++seen) {
            if (nearest == 0u) break;
            const auto packet = scanner.next();
            if (!packet) {
                from += kLongestPacket;  // Only the search backwards sees the last one of a file.
                break;
            }
            from = packet->offset;
            const std::int64_t ticks = distanceBetween(target, packet->shown, clockRange());
            beyond += direction == FORWARD ? ticks > 0 : ticks < 0;
            const std::uint64_t distance = std::abs(ticks);
            if (nearest && distance >= *nearest) continue;
            nearest = distance;
            pts = packet->shown;
            offset = packet->offset;
        }
    }
    // After an interruption the nearest so far may not be the nearest of all, so it does not
    // count.
    return nearest && !(isInterrupted && isInterrupted());
}

bool SystemUtilities::getSecondsOffset(std::uint64_t& offset, double seconds) const {
    if (!_initialized) return false;
    // The timeline supplies the start of the search. A negative number becomes 0 here and is
    // turned away by the other overload.
    const auto ticks = truncate<std::int64_t>(seconds * kTicksPerSecond);
    return getSecondsOffset(offset, seconds, timeline().offsetBefore(ticks));
}

bool SystemUtilities::getSecondsOffset(std::uint64_t& offset, double seconds,
                                       std::uint64_t start) const {
    if (!_initialized || !(seconds >= 0)) return false;
    // On the scale of a `TimeScanner` with a timeline, where the first picture is at
    // `kClockRange`; 2 seconds lie `2 * kTicksPerSecond` beyond it.
    const std::uint64_t target = kClockRange + truncate<std::int64_t>(seconds * kTicksPerSecond);
    std::uint64_t found;
    return findNearest(offset, found, target, start, nullptr, &timeline());
}

bool SystemUtilities::getPTS(std::uint64_t& pts, std::uint64_t& offset, std::uint64_t start,
                             DirectionEnum direction) const {
    if (!_initialized) return false;
    // Opens the file as `_sliced` says rather than through a `SliceTable`, so slices that are
    // still growing are followed.
    const auto source = followVideo(ByteSource::open(_filename, _sliced));
    const auto packet = TimeScanner(*this, source, start, direction).next();
    if (packet) std::tie(pts, offset) = std::pair(packet->shown, packet->offset);
    return packet.has_value();
}

bool SystemUtilities::getSeconds(double& seconds, std::uint64_t& offset, std::uint64_t start,
                                 DirectionEnum direction) const {
    std::uint64_t pts;
    if (!getPTS(pts, offset, start, direction)) return false;
    const std::int64_t ticks = timeline().ticksAt(pts, offset);
    if (ticks >= 0) seconds = ticks / kTicksPerSecond;
    return ticks >= 0;
}

bool SystemUtilities::serialize(Serializer& serializer) const {
    // The order of the fields is the format and must match `deserialize`. The timeline is left
    // out, as `timeline` can build it again.
    return _initialized &&
           serializer.serializeAll(_filename, _sliced, static_cast<unsigned int>(_systemType),
                                   _videoPID, _firstPTS, _firstOffset) &&
           writeRecords(serializer, _discontinuities, &Discontinuity::delta,
                        &Discontinuity::offset);
}

bool SystemUtilities::deserialize(Deserializer& deserializer) {
    reset();
    _initialized =
        deserializer.deserializeAll(_filename, _sliced) && readEnum(deserializer, _systemType) &&
        deserializer.deserializeAll(_videoPID, _firstPTS, _firstOffset) &&
        readRecords(deserializer, _discontinuities, &Discontinuity::delta, &Discontinuity::offset);
    // A read that breaks off leaves some fields filled, so they are cleared again.
    if (!_initialized) reset();
    return _initialized;
}

bool SystemUtilities::deserialize(Deserializer& deserializer, const std::string& filename,
                                  bool sliced) {
    if (!deserialize(deserializer)) return false;
    // The stored first time and offset are taken to fit this file; nothing here checks them.
    _filename = filename;
    _sliced = sliced;
    return true;
}

}  // namespace quarnel::codecs::mpeg2
