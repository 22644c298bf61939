/*
 * Packs an MPEG video elementary stream into RTP payloads as RFC 2250 lays them out. The input
 * waits in a UnitQueue as blocks that run from one start code to the next. For each packet,
 * makePayload() asks plan() which blocks fit, parses the headers among them, writes the four-byte
 * video-specific header and appends the block bytes. Values from those headers stay in members, so
 * later packets of a picture can repeat them, and _fragmentOffset carries a split slice from one
 * packet to the next.
 */
#include "quarnel/protocols/rtp/MPEG2VideoPacketizer.h"

#include <algorithm>
#include <utility>

#include "core/src/codecs/stream/GroupTimeCode.h"
#include "core/src/protocols/rtp/packetizers/MediaFile.h"
#include "core/src/protocols/rtp/packetizers/Output.h"
#include "core/src/protocols/rtp/packetizers/UnitQueue.h"
#include "libs/bytes/BitReader.h"

namespace quarnel::protocols::rtp {
namespace {

using codecs::mpeg2::VideoUtilities;

constexpr std::size_t kCodeLength = 4;
// Counts block bytes only; the four bytes of the video-specific header come on top.
constexpr std::size_t kRoom = MPEG2VideoPacketizer::MAXIMUM_RTP_PAYLOAD_SIZE;

enum class Kind { Sequence, Group, Picture, Slice, SequenceEnd, Other };
enum CodingType { kIntra = 1, kPredicted = 2, kBidirectional = 3, kDCOnly = 4 };

Kind kindOf(ByteSpan block) {
    const unsigned int code = block[kCodeLength - 1];
    switch (code) {
        // Has to be told apart before the default: the picture code is 0, which the slice test
        // there would accept too.
        case MPEG2VideoPacketizer::PICTURE_START_CODE: return Kind::Picture;
        case MPEG2VideoPacketizer::SEQUENCE_HEADER_CODE: return Kind::Sequence;
        case MPEG2VideoPacketizer::SEQUENCE_END_CODE: return Kind::SequenceEnd;
        case MPEG2VideoPacketizer::GROUP_START_CODE: return Kind::Group;
        default:
            return code <= MPEG2VideoPacketizer::SLICE_START_CODE_HIGH ? Kind::Slice : Kind::Other;
    }
}

bool continuesPicture(ByteSpan block) {
    return kindOf(block) == Kind::Slice || kindOf(block) == Kind::Other;
}

}  // namespace

/// Which of the queued blocks go into the next packet (RFC 2250 section 3.1).
struct MPEG2VideoPacketizer::Plan {
    std::size_t wholeBlocks = 0;  ///< Those that end in this packet.
    std::size_t fragment = 0;     ///< The bytes taken of a slice after them, which goes on.
    bool startsSequence = false;
    bool startsPicture = false;
    bool hasGroup = false;
    bool beginsSlice = false;
    bool endsSlice = false;

    bool admits(Kind kind) const {
        // An empty packet takes whatever comes next, since a refused block would stall the queue.
        if (wholeBlocks == 0) return true;
        if (kind == Kind::Sequence || kind == Kind::SequenceEnd) return false;
        if (kind == Kind::Group) return !hasGroup && !startsPicture && !beginsSlice;
        if (kind == Kind::Picture) return !startsPicture && !beginsSlice;
        return true;
    }

    void take(Kind kind) {
        startsSequence |= kind == Kind::Sequence;
        startsPicture |= kind == Kind::Picture && wholeBlocks == 0;
        hasGroup |= kind == Kind::Group;
        if (kind == Kind::Slice) beginsSlice = endsSlice = true;
        ++wholeBlocks;
    }
};

// The queue gets no longest piece, so a block is a whole unit however long it is, and plan() alone
// decides where a slice is split.
MPEG2VideoPacketizer::MPEG2VideoPacketizer(std::uint32_t ssrc)
    : VideoPacketizer(ssrc, PAYLOAD_TYPE_MPV,
                      std::make_unique<UnitQueue>(UnitQueue::Syntax::MPEG)) {}

bool MPEG2VideoPacketizer::examine(Buffer& start) {
    bool elementary = false;
    VideoUtilities::SystemTypeEnum type;
    return VideoUtilities::detect(start, elementary, type) && elementary;
}

bool MPEG2VideoPacketizer::examine(const std::string& filename, bool sliced) {
    if (!_file.initialize(filename, sliced) || !_file.isVideoElementaryStream()) return false;
    std::uint64_t offset;
    // Time codes need not start at zero, so the first one is kept and added to a requested time
    // before it is looked up.
    _file.getTimeCode(_startTimeCode, offset, 0, codecs::DirectionEnum::FORWARD);
    // In milliseconds: 25 frames per second give 40.
    _framePeriod = 1 / _file.getFrameRate() * 1000;
    _isGrowing = isGrowing(filename, sliced);
    return true;
}

bool MPEG2VideoPacketizer::generateSessionDescription(sdp::SessionDescription& description) {
    if (!hasFile()) return false;
    description = describeSession();
    addRange(description, getDuration(), _isGrowing);
    unsigned int bitRate = 0;
    const bool hasBitRate = _file.getAverageBitRate(bitRate, 0, 0);
    addStream(description, describeVideo(PAYLOAD_TYPE_MPV), STREAM_NAME,
              hasBitRate ? std::optional(bitRate) : std::nullopt);
    return true;
}

bool MPEG2VideoPacketizer::generateMediaDescription(sdp::MediaDescription& description) {
    if (isInitialized()) description = describeVideo(PAYLOAD_TYPE_MPV);
    return isInitialized();
}

double MPEG2VideoPacketizer::getDuration() {
    double seconds = 0;
    return hasFile() && _file.getDuration(seconds) ? seconds : 0;
}

bool MPEG2VideoPacketizer::getStartTimeOffset(std::uint64_t& offset, double seconds) {
    if (!hasFile()) return false;
    offset = 0;
    if (seconds == 0) return true;
    // Sending starts at a sequence header, and the group's own comes before it.
    std::uint64_t group;
    double time;
    return _file.findTime(group, time, seconds + _startTimeCode, true) &&
           _file.getPreviousAccessPoint(offset, group);
}

bool MPEG2VideoPacketizer::getRTPTime(std::uint32_t& time, const std::string&, double seconds) {
    // For a file this matches parseGOPHeader(), which takes coded time as it stands: 5 seconds
    // into a file that starts at time code 3600 is stamped as second 3605.
    if (isInitialized()) time = toTimestamp((seconds + _startTimeCode) * kTicksPerSecond);
    return isInitialized();
}

// The base class empties the queue, so an offset into its first block must go too. The frame rate
// code may stay, because sending resumes at a sequence header, which brings its own.
void MPEG2VideoPacketizer::reset() {
    VideoPacketizer::reset();
    _groupTime = 0;
    _groupLength = 0;
    _fragmentOffset = 0;
    _isInPicture = false;
}

bool MPEG2VideoPacketizer::isAccessPoint(ByteSpan block) const {
    return kindOf(block) == Kind::Sequence;
}

MPEG2VideoPacketizer::Plan MPEG2VideoPacketizer::plan(const UnitQueue& blocks) const {
    // The rest of a split slice travels without other blocks. A slice of 2 * kRoom + 100 bytes
    // that starts a packet goes out as kRoom, kRoom and 100 bytes; only the last of these counts
    // as a whole block and sets endsSlice.
    if (_fragmentOffset != 0) {
        if (blocks[0].size() - _fragmentOffset > kRoom) return {.fragment = kRoom};
        return {.wholeBlocks = 1, .endsSlice = true};
    }

    Plan plan;
    for (std::size_t length = 0; plan.wholeBlocks < blocks.size();) {
        const ByteSpan block = blocks[plan.wholeBlocks];
        const Kind kind = kindOf(block);
        if (!plan.admits(kind)) break;

        const bool fits = length + block.size() <= kRoom;
        if (!fits && kind == Kind::Slice) {
            // Only a packet's first slice is split, and only if the headers leave it room to start.
            if (plan.beginsSlice || length + kCodeLength > kRoom) break;
            // After 40 bytes of headers the slice gets kRoom - 40. endsSlice stays false, as the
            // slice goes on in the next packet.
            plan.fragment = kRoom - length;
            plan.beginsSlice = true;
            break;
        }
        // Only slices are split, so a longer block of another kind goes out whole, though only at
        // the start of a packet.
        if (!fits && length != 0) break;
        plan.take(kind);
        length += block.size();
        if (kind == Kind::SequenceEnd) break;
    }
    return plan;
}

bool MPEG2VideoPacketizer::makePayload(Payload& payload, UnitQueue& blocks) {
    const Plan next = plan(blocks);
    const std::size_t touched = next.wholeBlocks + (next.fragment != 0);
    // Waits while the plan reaches the last queued block: the next one might still fit, and it
    // alone tells whether the picture ends here. Nothing has been parsed or popped yet, so the
    // same plan can be made again later.
    if (touched == blocks.size() && !isFlushed()) return false;

    // Runs before the header is written, which needs the values of this packet's own picture, and
    // in stream order, as a group's time depends on the frame rate from the sequence header.
    for (std::size_t i = 0; i < next.wholeBlocks; ++i) {
        if (kindOf(blocks[i]) == Kind::Sequence) parseSequenceHeader(blocks[i]);
        if (kindOf(blocks[i]) == Kind::Group) parseGOPHeader(blocks[i]);
        if (kindOf(blocks[i]) == Kind::Picture) parsePictureHeader(blocks[i]);
    }
    writeVideoSpecificHeader(payload.bytes, next);

    ByteWriter out(payload.bytes);
    for (std::size_t i = 0; i < next.wholeBlocks; ++i) {
        out.bytes(blocks[i].subspan(_fragmentOffset));
        // The offset belongs to the first block only; those after it are taken from their start.
        _fragmentOffset = 0;
    }
    blocks.pop(next.wholeBlocks);
    if (next.fragment != 0) out.bytes(blocks[0].subspan(_fragmentOffset, next.fragment));
    _fragmentOffset += next.fragment;

    payload.holdsSlice = next.beginsSlice;
    _isInPicture |= next.beginsSlice;
    // A block that was only partly sent is still at the front and is a slice, so it keeps the
    // picture open. Headers alone never end a picture, because _isInPicture needs a slice.
    payload.endsPicture = _isInPicture && (blocks.empty() || !continuesPicture(blocks[0]));
    if (payload.endsPicture) _isInPicture = false;
    return true;
}

// ISO/IEC 13818-2 clause 6.2.2.1.
void MPEG2VideoPacketizer::parseSequenceHeader(ByteSpan block) {
    constexpr std::size_t kFrameRateCodeAt = 7;
    // Four code bytes and three bytes of picture size come first; the low half of the next byte is
    // the rate code. 0x33 gives code 3, 25 frames per second.
    if (block.size() > kFrameRateCodeAt) _frameRateCode = block[kFrameRateCodeAt] & 0x0F;
    const double rate = codecs::kFrameRates[_frameRateCode];
    if (!hasFile() && rate > 0) _framePeriod = 1000 / rate;
}

// Clause 6.2.2.6.
void MPEG2VideoPacketizer::parseGOPHeader(ByteSpan block) {
    if (!hasFile()) {
        // Without a file, a group starts where the pictures of the last one end: at 40 ms a frame
        // lasts 3600 ticks, so 12 pictures add 43200. The count restarts at 0 for the new group.
        _groupTime += toTimestamp(_framePeriod * 90) * std::exchange(_groupLength, 0);
        return;
    }
    bytes::BitReader bits(block.subspan(kCodeLength));
    const codecs::GroupTimeCode time(bits);
    const double codedRate = codecs::kFrameRates[_frameRateCode];
    const bool isTimed = time.marker && codedRate > 0;
    const double seconds = isTimed ? time.elapsedSeconds(codedRate, 1000 / _framePeriod) : 0;
    _groupTime = toTimestamp(seconds * kTicksPerSecond);
}

// Clause 6.2.3.
void MPEG2VideoPacketizer::parsePictureHeader(ByteSpan block) {
    bytes::BitReader bits(block.subspan(kCodeLength));
    _temporalReference = bits.read(10);
    // Pictures arrive in coding order, so the highest reference seen, not the last, gives the
    // length.
    _groupLength = std::max<unsigned int>(_groupLength, _temporalReference + 1);
    // Follows display order: at 40 ms, reference 2 lies 7200 ticks after the group's start, even
    // if it is sent before reference 1.
    _timestamp = _groupTime + toTimestamp(_framePeriod * 90) * _temporalReference;

    const unsigned int type = bits.read(3);
    if (type < kIntra || type > kDCOnly) return;
    bits.skip(16);  // vbv_delay
    const unsigned int forward = type == kPredicted || type == kBidirectional ? bits.read(4) : 0;
    const unsigned int backward = type == kBidirectional ? bits.read(4) : 0;
    _codingType = type;
    // Each half is a full-pel bit and a three-bit f_code. Codes of 7 both ways give 0x77; an intra
    // picture has neither and gives 0.
    _motionVectorCodes = backward << 4 | forward;
}

// RFC 2250 section 3.4.
void MPEG2VideoPacketizer::writeVideoSpecificHeader(Bytes& out, const Plan& plan) const {
    ByteWriter(out)
        .u16(_temporalReference)
        .u8(plan.startsSequence << 5 | plan.beginsSlice << 4 | plan.endsSlice << 3 | _codingType)
        .u8(_motionVectorCodes);
}

}  // namespace quarnel::protocols::rtp
