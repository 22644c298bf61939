/*
 * Finds the format, times and frame positions of an MPEG-2 video file by scanning its start codes,
 * without decoding pictures. `examine` reads the format and the first group, on which the other
 * searches build; both can be stored and read back. Times come from group headers, all of which
 * pass through `readGroup`, while a timeline built from the pictures supplies the shift that
 * carries time on where the codes jump. Frame searches count frames from a sequence header and
 * extend an index as they go, so that later ones start nearer.
 */
#include <deque>
#include <utility>

#include "core/src/codecs/mpeg2/systems/files/Records.h"
#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"
#include "core/src/codecs/mpeg2/systems/files/Timeline.h"
#include "core/src/codecs/stream/GroupTimeCode.h"
#include "libs/bytes/BitReader.h"
#include "quarnel/codecs/mpeg2/video/VideoUtilities.h"

namespace quarnel::codecs::mpeg2 {
namespace {

// ISO/IEC 13818-2 tables 6-1, 6-2, 6-12 and 6-14.
constexpr std::uint8_t kPicture = 0x00;
constexpr std::uint8_t kSequenceHeader = 0xB3;
constexpr std::uint8_t kExtension = 0xB5;
constexpr std::uint8_t kGroup = 0xB8;
constexpr unsigned int kSequenceExtension = 1;
constexpr unsigned int kPictureCodingExtension = 8;
constexpr unsigned int kIntra = 1;
constexpr unsigned int kBidirectional = 3;
constexpr unsigned int kTopField = 1;
constexpr unsigned int kFramePicture = 3;

// Enough for the longest read made here, that of the sequence extension: 4 + 11 + 2 + 2 + 22 + 2 +
// 5 = 48 bits, or 6 bytes, and the code itself. Reading a field further in means raising this.
constexpr std::size_t kLookahead = 7;
constexpr std::uint64_t kFormatReach = 10'857'640;
// Without B pictures, the highest coding type counts as settled after this many.
constexpr unsigned int kFormatPictures = 31;

/// After which the time codes begin again at 0.
constexpr double kSecondsPerDay = 24 * 3600;

// A unit begins with its code, which is stepped over.
bytes::BitReader fieldsOf(const StartCode& unit) {
    return bytes::BitReader(unit.bytes.subspan(1));
}

// Rounds to the nearest tick: 10.6 becomes 11.1 and is cut to 11.
std::uint64_t toTicks(double seconds) {
    return truncate<std::uint64_t>(seconds * kTicksPerSecond + 0.5);
}

/// Whether it is the coding extension of a frame or of a top field.
bool beginsFrame(const StartCode& unit) {
    bytes::BitReader bits = fieldsOf(unit);
    if (unit.code() != kExtension || bits.read(4) != kPictureCodingExtension) return false;
    // Four motion vector ranges of 4 bits and the 2 bits of DC precision.
    bits.skip(18);
    const unsigned int structure = bits.read(2);
    // A frame sent as two fields has one top field, whichever comes first, and so is counted once.
    return structure == kTopField || structure == kFramePicture;
}

}  // namespace

/// Gives the pictures of a file, by the time codes of their groups.
class VideoUtilities::PictureReader {
public:
    // Keeps a reference to `file`, which must outlive the reader.
    PictureReader(VideoUtilities& file, std::uint64_t from, DirectionEnum direction)
        : _file(file), _scanner(file.scan(from, direction, kLookahead)), _direction(direction) {}

    // Holds temporal references back until the group they count from is known. Forwards that is
    // the group last read, so a picture is given at once, and those before the first group are
    // dropped. Backwards they gather until the header turns up, and any left over at the start of
    // the file are dropped.
    std::optional<Timeline::Packet> next() {
        while (_found.empty()) {
            const auto unit = _scanner.next();
            if (!unit) return std::nullopt;
            // A picture header opens with the 10 bits of its temporal reference.
            if (unit->code() == kPicture) _places.push_back(fieldsOf(*unit).read(10));
            const bool isGroup = _file.readGroup(*unit, _group);
            _hasGroup |= isGroup;
            // Read backwards, a group's header comes after its pictures.
            if (_direction == FORWARD ? _hasGroup : isGroup) {
                for (const unsigned int place : _places) _found.push_back(timesOf(place));
            }
            if (_direction == FORWARD || isGroup) _places.clear();
        }
        const Timeline::Packet picture = _found.front();
        _found.pop_front();
        return picture;
    }

private:
    Timeline::Packet timesOf(unsigned int place) const {
        // The group's time, the picture's own and the group's offset. Example: in a group at 10 s,
        // at 25 frames per second, temporal reference 5 gives 10 + 5 / 25 = 10.2 s.
        return {toTicks(_group.timeCode),
                toTicks(_group.timeCode + place / _file._format.frameRate), _group.offset};
    }

    VideoUtilities& _file;
    StartCodeScanner _scanner;
    DirectionEnum _direction;
    Group _group;
    bool _hasGroup = false;
    std::vector<unsigned int> _places;  ///< The temporal references since the last start code.
    std::deque<Timeline::Packet> _found;
};

// A strict search gives up at anything odd, where the other reads on.
bool VideoUtilities::Format::find(StartCodeScanner scanner, bool strictly) {
    bool hasSequence = false;
    bool hasExtension = false;
    unsigned int pictures = 0;
    // Keeps a file that holds no such video from being read to its end.
    if (!strictly) scanner.stopAfter(kFormatReach);
    while (const auto unit = scanner.next()) {
        bytes::BitReader bits = fieldsOf(*unit);
        // The exchange is true from the second header on. That header ends the search once the
        // extension is known; a strict search ends there regardless, and fails without one. The
        // first header falls through to the next branch.
        if (unit->code() == kSequenceHeader && std::exchange(hasSequence, true)) {
            if (hasExtension || strictly) return hasExtension;
        } else if (unit->code() == kSequenceHeader) {
            // Read on its own line because the order in which arguments are evaluated is not
            // fixed, and the width comes first in the stream.
            const unsigned int width = bits.read(12);
            size = Size(width, bits.read(12));
            // The 8 bits hold the aspect ratio and then the frame rate code, which the remainder
            // keeps: 0x23 gives 3.
            frameRate = codedFrameRate = kFrameRates[bits.read(8) % 16];
            if (frameRate == 0) return false;
        } else if (unit->code() == kExtension && bits.read(4) == kSequenceExtension &&
                   hasSequence) {
            // A repeated extension must not be applied again, or the frame rate would be scaled
            // twice.
            if (std::exchange(hasExtension, true)) continue;
            bits.skip(11);
            // The extension holds the top two bits of each dimension: 1 above a coded 1024 gives
            // 4096 + 1024 = 5120.
            const unsigned int width = size.getWidth() | bits.read(2) << 12;
            size = Size(width, size.getHeight() | bits.read(2) << 12);
            bits.skip(22);
            // Scales `frameRate` alone. With 30 in the header, a multiplier field of 0 and a
            // divisor field of 1 give 30 * 1 / 2 = 15, while `codedFrameRate` stays 30.
            frameRate *= bits.read(2) + 1;
            frameRate /= bits.read(5) + 1;
        } else if (unit->code() == kPicture) {
            // Ten bits of temporal reference and three of type: 42 is reference 5 and type 2, a P
            // picture.
            const unsigned int type = bits.read(13) % 8;
            if (type < kIntra || type > kBidirectional) {
                if (strictly) return false;
                continue;
            }
            codingType = std::max(codingType, static_cast<CodingTypeEnum>(type - kIntra));
            // B is the highest type, so the first one settles `codingType` at once.
            const bool hasSeenEnough = ++pictures >= kFormatPictures || type == kBidirectional;
            if (hasExtension && hasSeenEnough) return true;
        }
    }
    // The data may end early, so a single picture will do.
    return hasExtension && pictures > 0;
}

bool VideoUtilities::detect(const Buffer& data, bool& elementary, SystemTypeEnum& type) {
    return Format().find(StartCodeScanner::detect(data, kLookahead, elementary, type), true);
}

// A sequence's first picture is displayed after as many B pictures as its temporal reference says.
// Those lean on the sequence before, and at the start of the file are lost and not counted.
bool VideoUtilities::getFrameOffset(std::uint64_t& offset, unsigned int& count,
                                    unsigned int frame) {
    if (!begin()) return false;
    const auto after =
        std::ranges::upper_bound(_frameIndex, frame, {}, &FrameIndexEntry::frameNumber);
    // The index never holds the file's first sequence, so starting from an entry means that
    // another sequence lies before it.
    bool hasPrevious = after != _frameIndex.begin();
    FrameIndexEntry sequence = hasPrevious ? *std::prev(after) : FrameIndexEntry();

    StartCodeScanner scanner = scan(sequence.sequenceOffset, FORWARD, kLookahead);
    bool inSequence = false;
    unsigned int number = sequence.frameNumber;
    unsigned int temporalReference = 0;
    unsigned int coded = 0;  // frames since the sequence header
    while (const auto unit = scanner.next()) {
        unsigned int& leading = sequence.firstTemporalReference;
        if (unit->code() == kSequenceHeader && !std::exchange(inSequence, true)) {
            sequence.sequenceOffset = unit->offset;
        } else if (unit->code() == kSequenceHeader && unit->offset != sequence.sequenceOffset) {
            // The right side is built from the old sequence before it is replaced. Of its frames,
            // those leading are left out, as they cannot be had from its own header: 15 coded with
            // 2 leading leave 13.
            sequence = {unit->offset, number, 0, sequence.sequenceOffset,
                        coded - std::min(leading, coded)};
            hasPrevious = true;
            coded = 0;
        } else if (unit->code() == kPicture) {
            temporalReference = fieldsOf(*unit).read(10);
        } else if (inSequence && beginsFrame(*unit)) {
            // The sequence is indexed at its first picture rather than at its header, because only
            // then is `leading` known. Going solely beyond the last entry keeps the index sorted,
            // as the binary search above needs, and free of duplicates when a stretch is scanned
            // again.
            if (++coded == 1) {
                leading = temporalReference;
                const unsigned int lastIndexed =
                    _frameIndex.empty() ? 0 : _frameIndex.back().frameNumber;
                if (number > lastIndexed && number - lastIndexed >= kIndexSpacing) {
                    _frameIndex.push_back(sequence);
                }
            }
            const bool isLeading = coded <= leading;
            // The order of the test matters: lost frames must not advance `number`. With 2 leading
            // at the start of the file, the third frame coded is frame 0.
            if ((isLeading && !hasPrevious) || number++ != frame) continue;
            offset = isLeading ? sequence.previousSequenceOffset : sequence.sequenceOffset;
            // Counts from 1, from the header at `offset`. With 2 leading and 13 frames in the
            // sequence before, the first two frames give 14 and 15 from the previous header, and
            // the third gives 1 from this one.
            count = isLeading ? sequence.previousFrameCount + coded : coded - leading;
            return true;
        }
    }
    return false;
}

void VideoUtilities::addDiscontinuity(double delta, std::uint64_t offset) {
    insertByOffset(_discontinuities, {delta, offset});
    // The shifts were worked out from time codes without this discontinuity.
    _timeline.reset();
}

void VideoUtilities::adjustTimeCode(double& timeCode, std::uint64_t offset) const {
    applyDiscontinuities(timeCode, offset, _discontinuities);
}

bool VideoUtilities::getDuration(double& seconds) {
    Group last;
    if (!begin()) return false;
    // Has to come before the search, which takes the last group's shift from the timeline.
    examineTimes();
    // Both ends are group headers, so the last group's own length is not included, and a file with
    // a single group has no duration. Written this way round, the test also turns down a NaN.
    if (!findGroup(last, kEndOfFile, REVERSE) || !(last.time() > _start.time())) return false;
    seconds = last.time() - _start.time();
    return true;
}

bool VideoUtilities::getAverageBitRate(unsigned int& bitsPerSecond, std::uint64_t from,
                                       std::uint64_t length) {
    Group first = _start;
    const bool isPastStart = from > _start.offset;
    if (!begin()) return false;
    examineTimes();
    if (isPastStart && !findGroup(first, from, FORWARD)) return false;

    Group last;
    const std::uint64_t origin = isPastStart ? first.offset : from;
    // Limits `length` before adding, so that the sum cannot overflow.
    const std::uint64_t end = origin + std::min(length, kEndOfFile - origin);
    // A length of 0 stands for the rest of the file, as does an end after which no group follows.
    const bool hasLast =
        (length != 0 && findGroup(last, end, FORWARD)) || findGroup(last, kEndOfFile, REVERSE);
    return hasLast &&
           computeBitRate(bitsPerSecond, first.offset, last.offset, last.time() - first.time());
}

bool VideoUtilities::getTimeCodeOffset(std::uint64_t& offset, double& timeCode, double target) {
    return findTime(offset, timeCode, target, false);
}

bool VideoUtilities::getTimeCodeOffset(std::uint64_t& offset, double& timeCode, double target,
                                       std::uint64_t estimate) {
    return findTime(offset, timeCode, target, false, estimate);
}

// Goes back from the estimate to a group at or before `target`, then forward to the last one that
// is not past it. Example: with groups at 10.0, 10.5 and 11.0 s, a target of 10.7 gives 10.5. A
// target before the first group gives the first. `goesOn` compares times with their shift instead
// of bare time codes.
bool VideoUtilities::findTime(std::uint64_t& offset, double& time, double target, bool goesOn,
                              std::optional<std::uint64_t> estimate) {
    unsigned int bitRate;
    if (!estimate && target >= _start.timeCode && getAverageBitRate(bitRate, 0, 0)) {
        // Assumes an even bit rate: 60 s into the file at 4,000,000 bits per second is byte
        // 30,000,000.
        estimate = truncate<std::uint64_t>((target - _start.timeCode) * bitRate / 8);
    }
    if (!estimate || !begin()) return false;
    const auto timeOf = [&](const Group& group) { return goesOn ? group.time() : group.timeCode; };
    std::optional<Group> best;
    Group group;
    StartCodeScanner backwards = scan(*estimate, REVERSE, kLookahead);
    while ((!best || timeOf(*best) > target) && nextGroup(backwards, group)) best = group;

    // From a group rather than from the estimate, across which a header may lie.
    StartCodeScanner forwards = scan(best ? best->offset + 1 : 0, FORWARD, kLookahead);
    while ((!best || timeOf(*best) < target) && nextGroup(forwards, group)) {
        // Past midnight, and in another recording, the time codes may go back.
        if (best && (timeOf(group) > target || timeOf(group) < timeOf(*best))) break;
        best = group;
    }

    // An aborted scan may have stopped short of the right group.
    if (!best || isAborted()) return false;
    offset = best->offset;
    time = timeOf(*best);
    return true;
}

bool VideoUtilities::getTimeCode(double& timeCode, std::uint64_t& offset, std::uint64_t from,
                                 DirectionEnum direction) {
    Group group;
    if (!begin() || !findGroup(group, from, direction)) return false;
    timeCode = group.timeCode;
    offset = group.offset;
    return true;
}

bool VideoUtilities::isAccessPoint(std::uint8_t code) const {
    return code == kSequenceHeader;
}

// The format comes first, because a time code becomes seconds by its frame rates.
bool VideoUtilities::examine() {
    return _format.find(scan(0, FORWARD, kLookahead), false) && findGroup(_start, 0, FORWARD);
}

// `readFindings` must take the same fields in the same order. The coded frame rate is not among
// them; `codedFrameRate` finds it again when needed.
bool VideoUtilities::writeFindings(Serializer& serializer) const {
    using Entry = FrameIndexEntry;
    return serializer.serializeAll(_start.timeCode, _start.offset) &&
           writeRecords(serializer, _discontinuities, &Discontinuity::delta,
                        &Discontinuity::offset) &&
           serializer.serializeAll(_format.frameRate, static_cast<unsigned int>(_format.codingType),
                                   _format.size) &&
           writeContainer(serializer) &&
           writeRecords(serializer, _frameIndex, &Entry::sequenceOffset, &Entry::frameNumber,
                        &Entry::firstTemporalReference, &Entry::previousSequenceOffset,
                        &Entry::previousFrameCount);
}

bool VideoUtilities::readFindings(Deserializer& deserializer) {
    using Entry = FrameIndexEntry;
    return deserializer.deserializeAll(_start.timeCode, _start.offset) &&
           readRecords(deserializer, _discontinuities, &Discontinuity::delta,
                       &Discontinuity::offset) &&
           deserializer.deserialize(_format.frameRate) &&
           readEnum(deserializer, _format.codingType) && deserializer.deserialize(_format.size) &&
           readContainer(deserializer) &&
           readRecords(deserializer, _frameIndex, &Entry::sequenceOffset, &Entry::frameNumber,
                       &Entry::firstTemporalReference, &Entry::previousSequenceOffset,
                       &Entry::previousFrameCount);
}

void VideoUtilities::forgetFindings() {
    _format = {};
    _start = {};
    _timeline.reset();
    _discontinuities.clear();
    _frameIndex.clear();
}

void VideoUtilities::examineTimes() {
    // A caller that has registered discontinuities counts the times on by them.
    if (!_discontinuities.empty()) return;
    if (!_timeline) {
        // Time codes count frames at the coded rate, so a day of them lasts longer when the real
        // rate is lower: coded at 30 and shown at 15, it takes 86,400 * 2 = 172,800 s.
        const double day = kSecondsPerDay * (codedFrameRate() / _format.frameRate);
        _timeline =
            std::make_shared<Timeline>(toTicks(_start.timeCode), toTicks(day), kLongestPause);
    }
    const auto open = [this](std::uint64_t from, DirectionEnum direction) -> Timeline::Reader {
        // Shared, so that copies of the returned function go on from the same place.
        const auto pictures = std::make_shared<PictureReader>(*this, from, direction);
        return [pictures] { return pictures->next(); };
    };
    _timeline->extend(open, ByteSource::open(getFilename(), isSlicedFile())->size());
}

double VideoUtilities::codedFrameRate() {
    if (_format.codedFrameRate == 0) {  // A stored index lacks it.
        // A separate object, so that the search leaves the rest of `_format` alone. If it fails,
        // the real rate stands in.
        Format format;
        const bool isFound = format.find(scan(0, FORWARD, kLookahead), false);
        _format.codedFrameRate = isFound ? format.codedFrameRate : _format.frameRate;
    }
    return _format.codedFrameRate;
}

bool VideoUtilities::readGroup(const StartCode& unit, Group& group) {
    if (unit.code() != kGroup) return false;
    bytes::BitReader bits = fieldsOf(unit);
    const GroupTimeCode time(bits);
    // Headers that are cut short or hold an impossible time are refused before `group` is touched.
    if (!bits.ok() || !time.marker || !time.isInRange()) return false;
    group = {time.elapsedSeconds(codedFrameRate(), _format.frameRate), unit.offset};
    adjustTimeCode(group.timeCode, group.offset);
    return true;
}

// Passes over groups without a usable time. The shift stays at its default until `examineTimes`
// has built a timeline.
bool VideoUtilities::nextGroup(StartCodeScanner& scanner, Group& group) {
    while (const auto unit = scanner.next()) {
        if (!readGroup(*unit, group)) continue;
        if (_timeline) {
            group.shift =
                _timeline->shiftAt(toTicks(group.timeCode), group.offset) / kTicksPerSecond;
        }
        return true;
    }
    return false;
}

bool VideoUtilities::findGroup(Group& group, std::uint64_t from, DirectionEnum direction) {
    StartCodeScanner scanner = scan(from, direction, kLookahead);
    return nextGroup(scanner, group);
}

}  // namespace quarnel::codecs::mpeg2
