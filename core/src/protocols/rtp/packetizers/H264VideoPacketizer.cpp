/*
 * Turns an H.264 byte stream into RTP payloads as RFC 6184 lays down. First examine must find a
 * sequence and a picture parameter set, which yield the SDP parameters and the H264Timeline. After
 * that, makePayload takes pieces from the head of a UnitQueue and sends a whole unit as it is and
 * a divided one as fragments. Between calls it keeps what later pieces need: the first bytes of
 * the unit, the timestamp of the picture and whether a new one is due.
 */
#include "quarnel/protocols/rtp/H264VideoPacketizer.h"

#include "core/src/base/text/Hex.h"
#include "core/src/protocols/rtp/H264Units.h"
#include "core/src/protocols/rtp/packetizers/H264Timeline.h"
#include "core/src/protocols/rtp/packetizers/MediaFile.h"
#include "core/src/protocols/rtp/packetizers/Output.h"
#include "core/src/protocols/rtp/packetizers/UnitQueue.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/codecs/h264/VideoUtilities.h"

namespace quarnel::protocols::rtp {
namespace {

using codecs::h264::VideoUtilities;
using nal::NALU;

constexpr double kDefaultFrameRate = 30;
/// Above this, a rate that is not marked as fixed is that of a clock and not of the pictures.
constexpr double kHighestUsualRate = 300;

/// Encoders tell their frame rate also where they do not promise to keep to it.
double frameRateOf(const codecs::h264::SequenceParameterSet& sequence) {
    const codecs::h264::VUIParameters vui = sequence.getVUIParameters();
    const bool isTold = sequence.getVUIParametersPresentFlag() && vui.getTimingInfoPresentFlag() &&
                        vui.getNumUnitsInTick() != 0 && vui.getTimeScale() != 0;
    if (!isTold) return kDefaultFrameRate;
    // The time scale counts fields, hence the 2: 60000 and 1001 give about 29.97. A scale of 90000
    // with 1 gives 45000, which is kept if marked as fixed and otherwise replaced by 30.
    const double rate = vui.getTimeScale() / (2.0 * vui.getNumUnitsInTick());
    return vui.getFixedFrameRateFlag() || rate <= kHighestUsualRate ? rate : kDefaultFrameRate;
}

std::string toBase64(ByteSpan unit) {
    std::string text;
    ConversionUtilities::convertBinaryToBase64(text, toBytes(unit));
    return text;
}

/// The first sequence parameter set of a stream, and the first picture parameter set after it.
struct ParameterSets {
    void offer(ByteSpan bytes) {
        NALU unit;
        if (!nal::isReference(bytes) || nal::isSlice(bytes) ||
            !unit.set(bytes.data(), static_cast<unsigned int>(bytes.size()), false)) {
            return;
        }
        // A picture set is read against the sequence set, so those that come before it are passed
        // over. In the end base64 holds both sets, joined by a comma.
        if (!sequence.isValid()) {
            if (sequence.read(unit)) base64 = toBase64(bytes);
        } else if (picture.read(unit, sequence)) {
            base64 += ',' + toBase64(bytes);
        }
    }

    /// RFC 6184 section 8.1.
    std::string formatParameters() const {
        // The flags fill the byte from the top bit down. Profile 66 with the flags 0 and 1 at
        // level 30 gives the ID 42C01E.
        const std::uint8_t constraints =
            sequence.getConstraintSet0Flag() << 7 | sequence.getConstraintSet1Flag() << 6 |
            sequence.getConstraintSet2Flag() << 5 | sequence.getConstraintSet3Flag() << 4;
        const std::uint8_t id[] = {sequence.getProfileIDC(), constraints, sequence.getLevelIDC()};
        return "packetization-mode=1;profile-level-id=" + hex::encode(id, hex::kUpperCase) +
               ";sprop-parameter-sets=" + base64;
    }

    codecs::h264::SequenceParameterSet sequence;
    codecs::h264::PictureParameterSet picture;
    std::string base64;
};

}  // namespace

H264VideoPacketizer::H264VideoPacketizer(std::uint32_t ssrc)
    : VideoPacketizer(
          ssrc, PAYLOAD_TYPE_H264,
          std::make_unique<UnitQueue>(UnitQueue::Syntax::H264, MAXIMUM_FRAGMENTATION_SIZE)) {}

// Defined here because destroying _timeline needs the complete H264Timeline. The header of this
// class cannot include H264Timeline.h, which itself includes that header.
H264VideoPacketizer::~H264VideoPacketizer() = default;

bool H264VideoPacketizer::examine(Buffer& start) {
    bool elementary = false;
    VideoUtilities::SystemTypeEnum type;
    if (!VideoUtilities::detect(start, elementary, type) || !elementary) return false;
    // The search must begin at the start of the buffer again, from which detect may have read.
    start.reset();
    return findParameterSets(start);
}

bool H264VideoPacketizer::examine(const std::string& filename, bool sliced) {
    MediaFile file;
    VideoUtilities video;
    std::uint64_t accessPoint;
    if (!file.open(filename, sliced) || !video.initialize(filename, sliced) ||
        !video.isVideoElementaryStream() || !video.getNextAccessPoint(accessPoint, 0)) {
        return false;
    }
    file.seek(accessPoint);
    Buffer start(kFormatLength);
    return file.readInto(start, kFormatLength) && findParameterSets(start);
}

// Sets _formatParameters and _timeline together, and neither of them if start runs out before both
// sets are found. Queued units are examined before more is appended, so no further pieces are
// taken once the picture set is there.
bool H264VideoPacketizer::findParameterSets(Buffer& start) {
    UnitQueue units(UnitQueue::Syntax::H264);
    ParameterSets sets;
    while (!sets.picture.isValid()) {
        if (!units.empty()) {
            sets.offer(units[0]);
            units.pop();
            continue;
        }
        const unsigned int length = std::min(start.getLength(), BUFFER_SIZE);
        const auto append = [&](ByteSpan piece) { return units.append(piece); };
        if (length == 0 || !takePieces(start, length, append)) return false;
    }
    _formatParameters = sets.formatParameters();
    _timeline =
        std::make_unique<H264Timeline>(sets.sequence, sets.picture, frameRateOf(sets.sequence));
    return true;
}

bool H264VideoPacketizer::generateSessionDescription(sdp::SessionDescription& description) {
    sdp::MediaDescription media;
    if (!hasFile() || !generateMediaDescription(media)) return false;
    description = describeSession();
    description.addAttribute("range:npt=0-");
    addStream(description, media, STREAM_NAME);
    return true;
}

bool H264VideoPacketizer::generateMediaDescription(sdp::MediaDescription& description) {
    if (!isInitialized()) return false;
    description = describeVideo(PAYLOAD_TYPE_H264);
    // SDP ties these lines to the media line by the payload type, so both literals must change
    // along with PAYLOAD_TYPE_H264.
    description.addAttribute("rtpmap:96 H264/90000");
    description.addAttribute("fmtp:96 " + _formatParameters);
    return true;
}

bool H264VideoPacketizer::getRTPTime(std::uint32_t& time, const std::string&, double) {
    // The timeline counts from 0 after each restart, so the position asked for makes no
    // difference.
    if (isInitialized()) time = 0;
    return isInitialized();
}

void H264VideoPacketizer::reset() {
    VideoPacketizer::reset();
    if (_timeline) _timeline->restart();
    _needsTimestamp = true;
    _unitsWithoutSlice = 0;
}

bool H264VideoPacketizer::isAccessPoint(ByteSpan unit) const {
    return nal::typeOf(unit) == SEQUENCE_PARAMETER_SET_TYPE;
}

bool H264VideoPacketizer::makePayload(Payload& payload, UnitQueue& units) {
    if (_needsTimestamp && !generateNextTimestamp(units)) return false;

    if (units.startsUnit(0)) {
        const ByteSpan unit = units[0];
        // Later fragments come without the unit's header, yet need its type, and the last one
        // needs the slice header to tell whether the picture ends.
        _unitStart = toBytes(unit.first(std::min(unit.size(), H264Timeline::kSliceStartLength)));
    }
    payload.holdsSlice = nal::isSlice(_unitStart);
    if (units.startsUnit(0) && units.endsUnit(0)) {
        ByteWriter(payload.bytes).bytes(units[0]);
    } else {
        writeFragment(payload.bytes, units);
    }
    // Must be settled before the pop. A unit with nothing behind it counts as the end of its
    // picture, so a call before the next unit is queued would end the picture too early, unless
    // the stream is over.
    payload.endsPicture =
        units.endsUnit(0) &&
        (units.size() == 1 || _timeline->isAccessUnitFinished(_unitStart, units[1]));
    units.pop();
    _needsTimestamp = payload.endsPicture;
    return true;
}

// Units ahead of a picture's first slice share its time, so the queue is searched for that slice.
// The index outlives a return of false, after which makePayload pops nothing: with two parameter
// sets queued it stops at 2, and the next call goes on from there.
bool H264VideoPacketizer::generateNextTimestamp(const UnitQueue& units) {
    std::size_t& index = _unitsWithoutSlice;
    while (index < units.size() && !(units.startsUnit(index) && nal::isSlice(units[index]))) {
        ++index;
    }
    if (index < units.size()) {
        // A picture that has no time of its own shares that of the one before.
        _timestamp = _timeline->advance(units[index]).value_or(_timestamp);
    } else if (!isFlushed()) {
        return false;
    }
    index = 0;
    return true;
}

// RFC 6184 section 5.8. The two bytes that lead each fragment stand for the unit's header.
void H264VideoPacketizer::writeFragment(Bytes& out, const UnitQueue& units) const {
    // For a unit with the header 0x65, the first byte is 0x7C, and the second is 0x85 in the first
    // fragment, 0x05 in between and 0x45 in the last. The first fragment leaves out the header
    // itself, which the receiver rebuilds from these two.
    const bool isFirst = units.startsUnit(0);
    ByteWriter(out)
        .u8((_unitStart[0] & nal::kReferenceBits) | FU_A_TYPE)
        .u8(nal::typeOf(_unitStart) | (isFirst ? nal::kFirstFragment : 0) |
            (units.endsUnit(0) ? nal::kLastFragment : 0))
        .bytes(units[0].subspan(isFirst));
}

}  // namespace quarnel::protocols::rtp
