/*
 * Splits an H.264 stream into coded pictures, each with its headers, its display rank and what it
 * depends on. `push()` gathers parameter sets and messages in `_prefix` and `_messages` until a
 * slice comes; `pushSlice()` then opens a picture in `_open` or adds to it. A picture is completed
 * when a unit or slice that starts the next one arrives. Units must come in stream order, since
 * parameter sets, order count and entry points carry over from one to the next. `roleOf()` uses
 * none of that state and judges a unit by itself.
 */
#include "plugins/h264decoder/H264Syntax.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "libs/bytes/BitReader.h"
#include "plugins/support/AspectRatios.h"

namespace quarnel::plugins {
namespace {

using namespace codecs::h264;

// Only for parsing; the picture still gets the whole slice.
constexpr std::size_t kLongestSliceHeader = 4096;
constexpr std::size_t kLongestParameterSet = 4096;
constexpr std::size_t kMostMessages = 1024;
constexpr std::uint8_t kRecoveryPointMessage = 6;
constexpr std::uint8_t kBaselineProfile = 66;

std::uint8_t typeOf(ByteSpan payload) {
    return payload.empty() ? 0 : payload.front() & 0x1F;
}

bool isSlice(std::uint8_t type) {
    return type == NALU::NON_IDR_SLICE || type == NALU::IDR_SLICE;
}

bool isIntra(std::uint32_t sliceType) {
    return sliceType % 5 == 2 || sliceType % 5 == 4;
}

/// The elements of a slice header that can be read without its parameter sets. They are too near
/// the start of the unit to hold an emulation prevention byte.
struct SliceStart {
    explicit SliceStart(ByteSpan payload) {
        bytes::BitReader bits(payload.subspan(1));
        firstMacroblock = bits.ue();
        type = bits.ue() % 5;
        pictureSetID = bits.ue();
    }

    std::uint32_t firstMacroblock;
    std::uint32_t type;
    std::uint32_t pictureSetID;
};

// H.264 clause 7.4.1.2.4.
bool beginsPicture(const Slice& slice, const Slice& before) {
    const auto identity = [](const Slice& s) {
        return std::tuple(s.getFrameNum(), s.getFieldPicFlag(), s.getBottomFieldFlag(), s.isIDR,
                          s.getIDRPicID(), s.getPicOrderCntLSB(), s.getDeltaPicOrderCnt(0));
    };
    // Decides even when the rest of the header is damaged. The comparison below catches a picture
    // whose first slice was lost.
    if (slice.getFirstMBInSlice() == 0 && slice.getRedundantPicCnt() == 0) return true;
    return slice.isValid() && before.isValid() && identity(slice) != identity(before);
}

bool isOtherField(const Slice& slice, const Slice& first) {
    return slice.getFieldPicFlag() && slice.getBottomFieldFlag() != first.getBottomFieldFlag() &&
           slice.getFrameNum() == first.getFrameNum();
}

// H.264 clause 7.3.2.3.
void readMessages(const NALU& unit, std::vector<SEIMessage>& messages) {
    Buffer unescaped;
    unit.get(unescaped, false);
    const Bytes rbsp = storedBytes(unescaped);

    std::size_t position = 1;
    // A byte of 0xFF adds 255 and goes on: 0xFF 0x05 is 260.
    const auto readNumber = [&] {
        std::size_t sum = 0;
        while (position < rbsp.size()) {
            sum += rbsp[position];
            if (rbsp[position++] != 0xFF) break;
        }
        return sum;
    };
    while (position + 2 < rbsp.size() && messages.size() < kMostMessages) {
        const std::size_t type = readNumber();
        const std::size_t length = readNumber();
        // `position` never passes the end, so the difference cannot wrap. Messages read before a
        // damaged one are kept.
        if (length > rbsp.size() - position) return;
        messages.emplace_back().set(type, rbsp.data() + position, length);
        position += length;
    }
}

H264PictureInfo describe(std::shared_ptr<const SequenceParameterSet> sps) {
    H264PictureInfo info;
    info.size = sps->getFrameSize();
    const VUIParameters vui = sps->getVUIParameters();
    if (vui.getFixedFrameRateFlag() && vui.getTimeScale() > 0 && vui.getNumUnitsInTick() > 0) {
        // In milliseconds: 1001 units at a time scale of 60000 give 33.37.
        info.framePeriod = 2000.0 * vui.getNumUnitsInTick() / vui.getTimeScale();  // two ticks
    }
    info.sampleAspectRatio = vui.getAspectRatioIDC() == kExtendedAspectRatio
                                 ? Size(vui.getSARWidth(), vui.getSARHeight())
                                 : sampleAspectRatio(vui.getAspectRatioIDC());
    info.sps = std::move(sps);
    return info;
}

/// A NAL unit never ends in a zero byte; those belong to the next start code.
ByteSpan withoutTrailingZeros(ByteSpan payload) {
    while (!payload.empty() && payload.back() == 0) payload = payload.first(payload.size() - 1);
    return payload;
}

}  // namespace

std::unique_ptr<StreamSyntax> H264Syntax::makeFresh() const {
    return std::make_unique<H264Syntax>();
}

std::unique_ptr<StreamSyntax> H264Syntax::copy() const {
    return std::make_unique<H264Syntax>(*this);
}

UnitRole H264Syntax::roleOf(ByteSpan payload) const {
    if (payload.size() < 2) return UnitRole::Other;
    const std::uint8_t type = typeOf(payload);
    if (type == NALU::SEQUENCE_PARAMETER_SET) return UnitRole::SequenceHeader;
    // Only the first message of the unit is looked at here, while `recoveryFrames()` searches all
    // that were gathered.
    if (type == NALU::SEI && payload[1] == kRecoveryPointMessage) return UnitRole::RecoveryPoint;
    if (!isSlice(type)) return UnitRole::Other;

    const SliceStart start(payload);
    if (start.firstMacroblock != 0) return UnitRole::Other;
    if (type == NALU::IDR_SLICE) return UnitRole::ClosedKeyPicture;
    return isIntra(start.type) ? UnitRole::OpenKeyPicture : UnitRole::DependentPicture;
}

void H264Syntax::push(const Unit& unit, Pictures& complete) {
    ByteSpan payload = withoutTrailingZeros(unit.payload());
    const std::uint8_t type = typeOf(payload);
    if (isSlice(type)) payload = payload.first(std::min(payload.size(), kLongestSliceHeader));
    NALU nalu;
    if (!nalu.set(payload.data(), payload.size(), false)) return;
    if (isSlice(type)) return pushSlice(unit, nalu, complete);

    const bool beginsAccessUnit = type == NALU::ACCESS_UNIT_DELIMITER || type == NALU::SEI ||
                                  type == NALU::SEQUENCE_PARAMETER_SET;
    // These units come before the slices of a new picture, so the open one ends here, and the
    // first of them marks where the next begins.
    if (beginsAccessUnit) finish(complete);
    if (beginsAccessUnit && !_beginning) _beginning = unit.offset;

    // Without a slice to take them, the units would pile up for ever.
    if (_prefix.size() > kLongestCodedPicture) {
        _prefix.clear();
        _messages.clear();
    }
    if (type == NALU::SEI) readMessages(nalu, _messages);
    // The reads also store the sets. A set that cannot be used, and a unit of any other type, is
    // left out of the picture's bytes.
    const bool needed =
        type == NALU::SEI ||
        (type == NALU::SEQUENCE_PARAMETER_SET && readSequenceParameterSet(nalu)) ||
        (type == NALU::PICTURE_PARAMETER_SET && readPictureParameterSet(nalu, payload));
    if (needed) append(_prefix, unit.bytes);
}

void H264Syntax::finish(Pictures& complete) {
    // A first field waits for its second, which `pushSlice()` will join to it or rule out.
    if (_open && !_open->lacksSecondField) closePicture(complete);
}

void H264Syntax::closePicture(Pictures& complete) {
    complete.push_back(std::move(_open->coded));
    _open.reset();
}

bool H264Syntax::readSequenceParameterSet(const NALU& unit) {
    auto sps = std::make_shared<SequenceParameterSet>();
    // Cameras are known to cut the VUI short, and the pictures do not depend on it.
    if (!sps->read(unit) && !sps->getVUIParametersPresentFlag()) return false;
    sps->setValidity(true);

    const std::uint32_t id = sps->getSeqParameterSetID();
    // The old set of this number goes too, or slices that name it would be read with the wrong
    // headers.
    if (!isDecodable(sps->getFrameSize())) {
        _sequences.erase(id);
        _latest.reset();
        return false;
    }
    _latest = _sequences[id] = std::make_shared<H264PictureInfo>(describe(std::move(sps)));
    _followsSequenceHeader = true;
    keepSet(unit, id);
    return true;
}

bool H264Syntax::readPictureParameterSet(const NALU& unit, ByteSpan payload) {
    // Both numbers are read by hand, because `PictureParameterSet::read()` needs the sequence's
    // set to begin with.
    bytes::BitReader bits(payload.subspan(1));
    const std::uint32_t id = bits.ue();
    const auto sequence = _sequences.find(bits.ue());
    auto pps = std::make_shared<PictureParameterSet>();
    if (sequence == _sequences.end() || !pps->read(unit, *sequence->second->sps)) return false;

    _pictureSets[id] = std::move(pps);
    _latest = std::make_shared<H264PictureInfo>(*headersFor(id));
    keepSet(unit, id);
    return true;
}

void H264Syntax::keepSet(const NALU& unit, std::uint32_t id) {
    const ByteSpan bytes = unit.getBytes();
    _codedSets[{unit.getType(), id}].assign(
        bytes.begin(), bytes.begin() + std::min(bytes.size(), kLongestParameterSet));
    // Makes `setsInForce()` build them again. Pictures that share the old bytes keep them.
    _setsInForce.reset();
}

std::shared_ptr<const Bytes> H264Syntax::setsInForce() {
    if (_setsInForce) return _setsInForce;
    Bytes sets;
    for (const auto& [key, set] : _codedSets) {
        append(sets, kStartCode);
        append(sets, set);
    }
    return _setsInForce = std::make_shared<Bytes>(std::move(sets));
}

std::optional<H264PictureInfo> H264Syntax::headersFor(std::uint32_t pictureSetID) const {
    const auto pps = _pictureSets.find(pictureSetID);
    if (pps == _pictureSets.end()) {
        // A damaged slice still stands for a picture.
        return _latest && _latest->pps ? std::optional(*_latest) : std::nullopt;
    }
    const auto sequence = _sequences.find(pps->second->getSeqParameterSetID());
    if (sequence == _sequences.end()) return std::nullopt;
    // A copy: `_sequences` keeps its entries without a picture set, since several may refer to
    // one.
    H264PictureInfo headers = *sequence->second;
    headers.pps = pps->second;
    return headers;
}

void H264Syntax::pushSlice(const Unit& unit, const NALU& head, Pictures& complete) {
    const SliceStart start(unit.payload());
    // Taken even if the slice is then dropped, so that it cannot pass to a later picture.
    const std::uint64_t beginning = std::exchange(_beginning, std::nullopt).value_or(unit.offset);
    std::optional<H264PictureInfo> headers = headersFor(start.pictureSetID);
    if (!headers) return _messages.clear();
    headers->codingType = static_cast<int>(start.type);

    Slice slice;
    slice.read(head, *headers->sps, *headers->pps);
    // Set by hand, like the two flags below, so that they hold where `read()` fails.
    slice.setFirstMBInSlice(start.firstMacroblock);
    slice.isIDR = head.getType() == NALU::IDR_SLICE;
    slice.isReference = head.getReferenceIDC() != 0;

    if (_open && beginsPicture(slice, _open->lastSlice)) {
        // A field of the other parity with the same frame number joins the open picture. The flag
        // is cleared either way, so a third field opens a new one.
        const bool completesPair = _open->lacksSecondField && isOtherField(slice, _open->lastSlice);
        _open->lacksSecondField = false;
        if (!completesPair) closePicture(complete);
    }
    if (!_open) {
        // Must run before the messages are moved and `_followsSequenceHeader` is cleared, since
        // `recoveryFrames()` reads both.
        beginPicture(slice, std::move(*headers), unit.offset);
        _open->coded.beginning = beginning;
    }

    _open->lastSlice = slice;
    // Past the limit, slices are dropped but still compared, so the next picture is found.
    if (_open->coded.bytes.size() < kLongestCodedPicture) {
        append(_open->coded.bytes, _prefix);
        append(_open->coded.bytes, unit.bytes);
        std::ranges::move(_messages, std::back_inserter(_open->info->messages));
    }
    _prefix.clear();
    _messages.clear();
    _followsSequenceHeader = false;
}

void H264Syntax::beginPicture(const Slice& slice, H264PictureInfo headers, std::uint64_t offset) {
    const avc::SlicedPicture picture(slice, slice.isReference, slice.isIDR);
    const avc::OrderRules rules(*headers.sps);
    // A damaged slice leaves the order as it is and takes the count of the picture before.
    if (slice.isValid()) {
        _orderCount = _order.next(picture, rules);
        _restarts += picture.restartsOrder();
    }
    headers.orderCount = _orderCount;
    // Each restart ranks above all before it: two restarts and a count of 8 give 8589934600, and a
    // count of -4 gives 8589934588, still above any count after one restart.
    const std::int64_t rank = (_restarts << 32) + _orderCount;

    // What holds for a damaged slice; a readable one refines it below.
    Dependence dependence{.earliest = _entryPoints.settled(),
                          .isReference = slice.isReference,
                          .parameterSets = setsInForce()};
    if (slice.isValid()) {
        const bool isPredicted = !isIntra(slice.getSliceType());
        // Comes before `next()`, because it asks whether an entry point was settled earlier.
        const auto frames = recoveryFrames(!isPredicted);
        dependence.hidesMissingReferences =
            isPredicted && slice.isReference && slice.getFrameNum() == 0;
        dependence.earliest = _entryPoints.next({offset, rank, frames}, picture, rules);
        _losses.follow(offset, rank, slice, *headers.sps);
    }
    // Asked after `follow()`, so that this picture counts; `settled()` is asked again after
    // `next()` for the same reason.
    dependence.lacksReferences = _losses.hasLostSince(dependence.earliest);
    dependence.earliestForLater = _entryPoints.settled();

    // Shared by `coded` and `_open`, so messages of later slices reach the coded picture through
    // `_open->info`.
    const auto info = std::make_shared<H264PictureInfo>(std::move(headers));
    _open = {.coded = {.offset = offset,
                       .info = info,
                       .displayRank = rank,
                       .stretch = _losses.stretch(),
                       .dependence = std::move(dependence)},
             .info = info,
             .lacksSecondField = slice.getFieldPicFlag()};
}

/// Of the picture that begins, if it is a recovery point.
std::optional<std::uint32_t> H264Syntax::recoveryFrames(bool isIntra) const {
    for (const SEIMessage& message : _messages) {
        Buffer payload;
        if (message.getType() == kRecoveryPointMessage && message.getPayload(payload)) {
            return bytes::BitReader(storedBytes(payload)).ue();
        }
    }
    // Many encoders announce none, and mean an intra picture behind a sequence header for one.
    const bool isMeant = isIntra && (_followsSequenceHeader || !_entryPoints.settled());
    // Until an entry point is settled, any intra picture serves as one, with 0 frames to wait.
    return isMeant ? std::optional(0u) : std::nullopt;
}

CodecContext H264Syntax::makeDecoder(bool reorder) const {
    CodecContext decoder = makeContext(avcodec_find_decoder(AV_CODEC_ID_H264));
    if (!decoder) return nullptr;
    // Keeps libavcodec from holding back damaged frames and those before the first key frame.
    decoder->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    decoder->flags2 |= AV_CODEC_FLAG2_SHOW_ALL;

    // Where a stream does not say how deeply it is reordered, libavcodec learns it by losing
    // pictures, unless it is told to assume the most that the level allows.
    const bool neverReordered = _latest && (_latest->sps->getProfileIDC() == kBaselineProfile ||
                                            _latest->sps->getPicOrderCntType() == 2);
    // Baseline has no B slices, and with order count type 2 pictures are shown as decoded, so
    // assuming the deepest reordering would only add delay.
    if (reorder && !neverReordered) decoder->strict_std_compliance = FF_COMPLIANCE_STRICT;
    return decoder;
}

}  // namespace quarnel::plugins
