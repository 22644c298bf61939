/*
 * Recognises H.264 video and finds where a decoder must start to reach a given picture.
 * `ParameterSets` looks for a sequence set and a picture set that parse together, and keeps their
 * payloads so that saved findings can be parsed again. `getFrameOffset` scans from the nearest
 * indexed access point, has `PictureCounter` count the pictures, and extends the index on the way,
 * so later searches start closer.
 */
#include <utility>

#include "core/src/codecs/mpeg2/systems/files/Records.h"
#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "quarnel/codecs/h264/NALU.h"
#include "quarnel/codecs/h264/SliceHeader.h"
#include "quarnel/codecs/h264/VideoUtilities.h"

namespace quarnel::codecs::h264 {
namespace {

/// More than any parameter set or slice header takes.
constexpr std::size_t kLookahead = 4096;

// The first mask drops the two nal_ref_idc bits but keeps the forbidden top bit; the second
// demands that nal_ref_idc is not 0. For a sequence set (type 7), 0x67 passes, while 0x07 and 0xE7
// do not.
bool isReferenceUnit(std::uint8_t header, NALU::TypeEnum type) {
    return (header & 0x9F) == type && (header & 0x60) != 0;
}

// Zeros before the next start code belong to the byte stream, not to the unit.
NALU toUnit(const StartCode& found) {
    const ByteSpan bytes = withoutTrailingZeros(found.bytes);
    NALU unit;
    unit.set(bytes.data(), static_cast<unsigned int>(bytes.size()), false);
    return unit;
}

// Leaves out the unit's header byte, as `parse` hands these bytes to readers that take no NAL
// unit.
Bytes payloadOf(const NALU& unit) {
    Buffer rbsp;
    unit.get(rbsp, false);
    rbsp.seek(1);
    return takeUnreadBytes(rbsp);
}

/// Tells which NAL units complete a picture: a frame's first slice, or that of its second field.
class PictureCounter {
public:
    /// True for a sequence parameter set that it can use.
    bool readSequence(const NALU& unit) { return _sequence.read(unit); }

    bool counts(const NALU& unit) {
        if (!_sequence.isValid()) return false;
        if (unit.getType() == NALU::PICTURE_PARAMETER_SET) readPictureSet(unit);
        const std::optional<SliceHeader> slice = readSlice(unit);
        if (!slice) return false;

        const Identity identity = identify(unit, *slice);
        // The new identity is stored in either case. Before the first slice `_previous` is empty
        // and equals no identity, so that slice opens a picture.
        if (std::exchange(_previous, identity) == identity) return false;
        // The first field sets the flag and is not counted; the second clears it and is. A frame
        // clears it too, so a field left without its partner does not upset the count.
        _awaitsSecondField = slice->getFieldPicFlag() && !_awaitsSecondField;
        return !_awaitsSecondField;
    }

private:
    /// What the slices of one picture agree in (ITU-T H.264 clause 7.4.1.2.4). Elements that a
    /// slice does not carry are 0.
    using Identity = std::array<std::int64_t, 11>;

    static Identity identify(const NALU& unit, const SliceHeader& slice) {
        // Only whether nal_ref_idc is 0 matters, not its value. The IDR picture ID separates
        // neighbouring IDR pictures, which may agree in all else.
        return {slice.getFrameNum(),
                slice.getPicParameterSetID(),
                slice.getFieldPicFlag(),
                slice.getBottomFieldFlag(),
                unit.getReferenceIDC() != 0,
                slice.getPicOrderCntLSB(),
                slice.getDeltaPicOrderCntBottom(),
                slice.getDeltaPicOrderCnt(0),
                slice.getDeltaPicOrderCnt(1),
                unit.getType() == NALU::IDR_SLICE,
                slice.getIDRPicID()};
    }

    void readPictureSet(const NALU& unit) {
        PictureParameterSet set;
        if (set.read(unit, _sequence)) _pictureSets[set.getPicParameterSetID()] = set;
    }

    std::optional<SliceHeader> readSlice(const NALU& unit) const {
        // The range also admits partitions B and C, which `SliceHeader::read` turns away.
        // Auxiliary and extension slices fall outside it, so they never start a picture.
        if (unit.getType() < NALU::NON_IDR_SLICE || unit.getType() > NALU::IDR_SLICE) {
            return std::nullopt;
        }
        for (const auto& [id, set] : _pictureSets) {
            if (SliceHeader slice; slice.read(unit, _sequence, set)) return slice;
        }
        return std::nullopt;
    }

    SequenceParameterSet _sequence;
    std::map<std::uint8_t, PictureParameterSet> _pictureSets;
    std::optional<Identity> _previous;
    bool _awaitsSecondField = false;
};

// The length goes first, because `readBytes` needs it to know how much to take.
bool writeBytes(Serializer& serializer, const Bytes& bytes) {
    const auto length = static_cast<unsigned int>(bytes.size());
    return serializer.serialize(length) && serializer.serialize(bytes.data(), length);
}

bool readBytes(Deserializer& deserializer, Bytes& bytes) {
    unsigned int length = 0;
    return deserializer.deserialize(length) && deserializer.deserialize(bytes, length);
}

}  // namespace

// A picture set ahead of the first sequence set is passed over, since it cannot be parsed alone. A
// sequence set that does not parse ends the search.
bool VideoUtilities::ParameterSets::find(StartCodeScanner scanner) {
    while (const auto found = scanner.next()) {
        if (isReferenceUnit(found->code(), NALU::SEQUENCE_PARAMETER_SET)) {
            const NALU unit = toUnit(*found);
            if (!sequence.read(unit)) return false;
            sequenceBytes = payloadOf(unit);
        } else if (isReferenceUnit(found->code(), NALU::PICTURE_PARAMETER_SET) &&
                   sequence.isValid()) {
            pictureBytes = payloadOf(toUnit(*found));
            return parse();
        }
    }
    return false;
}

// The sequence set must be read first, as the picture set is parsed against it.
bool VideoUtilities::ParameterSets::parse() {
    return sequence.read(sequenceBytes.data(), static_cast<unsigned int>(sequenceBytes.size())) &&
           picture.read(pictureBytes.data(), static_cast<unsigned int>(pictureBytes.size()),
                        sequence);
}

bool VideoUtilities::detect(const Buffer& data, bool& elementary, SystemTypeEnum& type) {
    // The sets found are thrown away; only the verdict and the two outputs remain.
    return ParameterSets().find(StartCodeScanner::detect(data, kLookahead, elementary, type));
}

bool VideoUtilities::getConstraintSetFlag(unsigned int index) const {
    const SequenceParameterSet& set = _sets.sequence;
    const bool flags[] = {set.getConstraintSet0Flag(), set.getConstraintSet1Flag(),
                          set.getConstraintSet2Flag(), set.getConstraintSet3Flag()};
    return index < std::size(flags) && flags[index];
}

// Succeeds only for a fixed rate with a tick that is not 0. The clock counts fields, two to a
// frame: a time scale of 50 with 1 unit per tick gives 50 / 2 = 25 frames per second.
bool VideoUtilities::getFrameRate(double& framesPerSecond) const {
    const VUIParameters vui = _sets.sequence.getVUIParameters();
    if (!_sets.sequence.getVUIParametersPresentFlag() || !vui.getTimingInfoPresentFlag() ||
        !vui.getFixedFrameRateFlag() || vui.getNumUnitsInTick() == 0) {
        return false;
    }
    framesPerSecond = vui.getTimeScale() / (2.0 * vui.getNumUnitsInTick());
    return true;
}

bool VideoUtilities::getFrameOffset(std::uint64_t& offset, unsigned int& count,
                                    unsigned int picture) {
    if (!begin()) return false;
    // The index is ordered by picture, so the entry before the first greater one is the last at or
    // before the target: with entries 300 and 600, picture 450 starts from 300. With none that
    // early, the scan starts from a default `AccessPoint`.
    const auto after = std::ranges::upper_bound(_index, picture, {}, &AccessPoint::picture);
    const AccessPoint start = after == _index.begin() ? AccessPoint() : *std::prev(after);

    StartCodeScanner scanner = scan(start.offset, DirectionEnum::FORWARD, kLookahead);
    PictureCounter counter;
    std::optional<AccessPoint> access;
    unsigned int number = start.picture;
    while (const auto found = scanner.next()) {
        const NALU unit = toUnit(*found);
        if (isAccessPoint(found->code())) {
            // Of several in one PES packet, a decoder that is sent there meets the first.
            if (!counter.readSequence(unit) || (access && access->offset == found->offset)) {
                continue;
            }
            access = {found->offset, number};
            const unsigned int lastIndexed = _index.empty() ? 0 : _index.back().picture;
            // A scan may cross stretches that are already indexed. The first test keeps the
            // unsigned subtraction from wrapping there, and keeps the index in ascending order
            // without repeats.
            if (number > lastIndexed && number - lastIndexed >= kIndexSpacing) {
                _index.push_back(*access);
            }
        } else if (counter.counts(unit) && number++ == picture) {
            // `access` is set by now, since nothing is counted before a sequence set has been
            // read. `number` is already one past the target, so the count includes it: from an
            // access point at picture 300, picture 304 gives 305 - 300 = 5.
            offset = access->offset;
            count = number - access->picture;
            return true;
        }
    }
    return false;
}

bool VideoUtilities::isAccessPoint(std::uint8_t code) const {
    return isReferenceUnit(code, NALU::SEQUENCE_PARAMETER_SET);
}

bool VideoUtilities::examine() {
    return _sets.find(scan(0, DirectionEnum::FORWARD, kLookahead));
}

// `readFindings` must take the same items in the same order.
bool VideoUtilities::writeFindings(Serializer& serializer) const {
    return writeContainer(serializer) && writeBytes(serializer, _sets.sequenceBytes) &&
           writeBytes(serializer, _sets.pictureBytes) &&
           writeRecords(serializer, _index, &AccessPoint::offset, &AccessPoint::picture);
}

bool VideoUtilities::readFindings(Deserializer& deserializer) {
    // Only the payloads are stored, so the sets are parsed anew, and findings whose sets do not
    // parse are refused.
    return readContainer(deserializer) && readBytes(deserializer, _sets.sequenceBytes) &&
           readBytes(deserializer, _sets.pictureBytes) && _sets.parse() &&
           readRecords(deserializer, _index, &AccessPoint::offset, &AccessPoint::picture);
}

void VideoUtilities::forgetFindings() {
    // The index goes with the sets, as its offsets hold only for the stream they were found in.
    _sets = {};
    _index.clear();
}

}  // namespace quarnel::codecs::h264
