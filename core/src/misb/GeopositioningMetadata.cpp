/*
 * Keeps the geopositioning items of a local set together with the standard deviations of those
 * items and the correlation coefficients between them. Values lie in _values, and _deviations and
 * _coefficients hang on them by tag, with _mutex over all three. update checks the CRC, reads
 * items in order and hands a pack to readUncertainty with the tags that came before it. encode
 * goes the other way: writeUncertainty puts out the items that have deviations and their pack,
 * then come the remaining items and the checksum. Order is essential, since a pack names its rows
 * by position only.
 */
#include "quarnel/misb/GeopositioningMetadata.h"

#include "core/src/misb/items/Format.h"
#include "quarnel/misb/StdDevCorrCoef.h"

namespace quarnel::misb {

using namespace items;

namespace {

constexpr std::uint8_t kCoefficientLength = 2;
constexpr Coding kLongDeviation = floatingPoint(4);

/// The limits and the shortest form of the standard deviation of each tag up to `lastTag`.
struct DeviationRow {
    unsigned int lastTag;
    Coding coding;
};

// Must stay sorted by lastTag, because the lookup is a binary search. A row covers the tags after
// the previous row's lastTag up to its own, so SENSOR_ECEF_VELOCITY_Y falls in the second row and
// takes -900 to 900.
constexpr DeviationRow kDeviations[] = {
    {GeopositioningMetadata::SENSOR_ECEF_POSITION_Z, imapb(2, {0, 650}, 5)},
    {GeopositioningMetadata::SENSOR_ECEF_VELOCITY_Z, imapb(2, {-900, 900}, 4)},
    {GeopositioningMetadata::SENSOR_ABSOLUTE_ROLL, imapb(2, {0, 0.2}, 17)},
    {GeopositioningMetadata::SENSOR_ABSOLUTE_ROLL_RATE, imapb(2, {0, 70}, 8)},
    {GeopositioningMetadata::BORESIGHT_OFFSET_DELTA_Z, imapb(2, {0, 650}, 5)},
    {GeopositioningMetadata::BORESIGHT_DELTA_ANGLE_3, imapb(2, {0, 2}, 14)},
    {GeopositioningMetadata::FOCAL_PLANE_SAMPLE_PRINCIPAL_POINT_OFFSET, imapb(2, {0, 1}, 15)},
    {GeopositioningMetadata::CALIBRATED_EFFECTIVE_FOCAL_LENGTH, imapb(2, {0, 350}, 6)},
    {GeopositioningMetadata::SKEWNESS_AFFINE_PARAMETER, kLongDeviation},
    {GeopositioningMetadata::SLANT_RANGE, imapb(2, {0, 650}, 5)},
};

/// Null for a tag that has no standard deviation.
const Coding* deviationCoding(unsigned int tag) {
    // Finds the first row whose lastTag is not below the tag. Tag 0 would land in the first row
    // and is ruled out apart; a tag above SLANT_RANGE finds no row.
    const auto* row = std::ranges::lower_bound(kDeviations, tag, {}, &DeviationRow::lastTag);
    return tag == 0 || row == std::end(kDeviations) ? nullptr : &row->coding;
}

/// The form of a tag's standard deviation in a pack that gives each `length` bytes.
const Coding* deviationCoding(unsigned int tag, unsigned int length) {
    // Four bytes mean a float for whatever tag, even one without a deviation; storeDeviation turns
    // such a tag away later.
    if (length == kLongDeviation.width) return &kLongDeviation;
    const Coding* shortest = deviationCoding(tag);
    return shortest && shortest->width == length ? shortest : nullptr;
}

}  // namespace

struct GeopositioningMetadata::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {SENSOR_ECEF_POSITION_X,                    imapb(5, {-1e9, 1e9}, 8)},
        {SENSOR_ECEF_POSITION_Y,                    imapb(5, {-1e9, 1e9}, 8)},
        {SENSOR_ECEF_POSITION_Z,                    imapb(5, {-1e9, 1e9}, 8)},
        {SENSOR_ECEF_VELOCITY_X,                    imapb(3, {-25000, 25000}, 7)},
        {SENSOR_ECEF_VELOCITY_Y,                    imapb(3, {-25000, 25000}, 7)},
        {SENSOR_ECEF_VELOCITY_Z,                    imapb(3, {-25000, 25000}, 7)},
        {SENSOR_ABSOLUTE_HEADING,                   imapb(4, {0, 2}, 30)},
        {SENSOR_ABSOLUTE_PITCH,                     imapb(4, {-1, 1}, 30)},
        {SENSOR_ABSOLUTE_ROLL,                      imapb(4, {-1, 1}, 30)},
        {SENSOR_ABSOLUTE_HEADING_RATE,              imapb(2, {-1, 1}, 14)},
        {SENSOR_ABSOLUTE_PITCH_RATE,                imapb(2, {-1, 1}, 14)},
        {SENSOR_ABSOLUTE_ROLL_RATE,                 imapb(2, {-1, 1}, 14)},
        {BORESIGHT_OFFSET_DELTA_X,                  imapb(2, {-300, 300}, 5)},
        {BORESIGHT_OFFSET_DELTA_Y,                  imapb(2, {-300, 300}, 5)},
        {BORESIGHT_OFFSET_DELTA_Z,                  imapb(2, {-300, 300}, 5)},
        {BORESIGHT_DELTA_ANGLE_1,                   imapb(4, {-0.25, 0.25}, 32)},
        {BORESIGHT_DELTA_ANGLE_2,                   imapb(4, {-0.25, 0.25}, 32)},
        {BORESIGHT_DELTA_ANGLE_3,                   imapb(4, {-0.25, 0.25}, 32)},
        {FOCAL_PLANE_LINE_PRINCIPAL_POINT_OFFSET,   imapb(2, {-25, 25}, 9)},
        {FOCAL_PLANE_SAMPLE_PRINCIPAL_POINT_OFFSET, imapb(2, {-25, 25}, 9)},
        {CALIBRATED_EFFECTIVE_FOCAL_LENGTH,         imapb(4, {0, 10000}, 17)},
        {RADIAL_DISTORTION_CONSTANT_PARAMETER,      floatingPoint(4)},
        {RADIAL_DISTORTION_FIRST_PARAMETER,         floatingPoint(4)},
        {RADIAL_DISTORTION_SECOND_PARAMETER,        floatingPoint(4)},
        {RADIAL_DISTORTION_THIRD_PARAMETER,         floatingPoint(4)},
        {TANGENTIAL_DECENTERING_FIRST_PARAMETER,    floatingPoint(4)},
        {TANGENTIAL_DECENTERING_SECOND_PARAMETER,   floatingPoint(4)},
        {TANGENTIAL_DECENTERING_THIRD_PARAMETER,    floatingPoint(4)},
        {DIFFERENTIAL_SCALE_AFFINE_PARAMETER,       floatingPoint(4)},
        {SKEWNESS_AFFINE_PARAMETER,                 floatingPoint(4)},
        {SLANT_RANGE,                               floatingPoint(4)},
        {GENERALIZED_TRANSFORMATION,                opaque()},
        {IMAGE_ROWS,                                unsignedInteger(2)},
        {IMAGE_COLUMNS,                             unsignedInteger(2)},
        {PIXEL_SIZE_X,                              imapb(2, {0.0001, 0.1}, 18)},
        {PIXEL_SIZE_Y,                              imapb(2, {0.0001, 0.1}, 18)},
        {SLANT_RANGE_PEDIGREE,                      unsignedInteger(1)},
        {MEASURED_LINE_COORDINATE_FOR_RANGE,        floatingPoint(4)},
        {MEASURED_SAMPLE_COORDINATE_FOR_RANGE,      floatingPoint(4)},
        {LRF_DIVERGENCE,                            floatingPoint(4)},
        {RADIAL_DISTORTION_VALID_RANGE,             floatingPoint(4)},
        {POSIX_MICROSECONDS,                        unsignedInteger(8)},
        {DOCUMENT_VERSION,                          unsignedInteger(1)},
        {CRC,                                       unsignedInteger(2)},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = makeKey("06 0E 2B 34 02 0B 01 01 0E 01 03 03 22 00 00 00"),
        .checksum = {CRC, 2, crc16},
    };
};

GeopositioningMetadata::GeopositioningMetadata() : MetadataSet(Definition::kFormat) {}

void GeopositioningMetadata::getDefaultLocalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.localKey, key);
}

bool GeopositioningMetadata::update(const klv::LocalSet& set) {
    const Lock lock(_mutex);
    // Old content goes before the key is checked, so a set with a foreign key leaves the object
    // empty.
    clearAll();
    if (set.getKey() != _localKey) return false;

    // The CRC is read ahead of the other items so that a mismatch stops the update before they are
    // stored. With no readable CRC item the comparison is skipped.
    if (Buffer crc; set.getItemByTag(CRC, crc) && _values.read(CRC, codecs::storedBytes(crc))) {
        if (Definition::kFormat.checksum.calculate(set) != _values.code(CRC)) return false;
    }
    std::vector<unsigned int> precedingTags;
    set.forEachItem([&](unsigned int tag, ByteSpan value) {
        if (tag == STD_DEV_CORR_COEF_PACK) {
            readUncertainty(value, precedingTags);
            // A pack uses up the tags before it, so the next pack can't claim them again.
            precedingTags.clear();
        } else if (tag != CRC) {
            _values.read(tag, value);
            // The tag counts as a row even if its value could not be read, which keeps the other
            // rows aligned with the pack. storeDeviation then refuses the row as long as the tag
            // has no value.
            if (deviationCoding(tag)) precedingTags.push_back(tag);
        }
    });
    return true;
}

// MISB ST 1010: the rows of a pack are the items that stand directly before it.
void GeopositioningMetadata::readUncertainty(ByteSpan value,
                                             std::span<const unsigned int> precedingTags) {
    StdDevCorrCoef pack;
    if (!decodeNested<klv::FixedLengthPack>(value, pack) ||
        pack.getMatrixSize() > precedingTags.size()) {
        return;
    }
    // If five tags precede a pack of three rows, the rows are the last three tags; the first two
    // have no deviation in it.
    const auto tags = precedingTags.last(pack.getMatrixSize());
    // Bits 4 to 6 hold the byte length of a deviation and bits 0 to 2 that of a coefficient, so
    // 0x42 means 4 and 2.
    const unsigned int deviationLength = pack.getParseControlByte() >> 4 & 7;
    const bool hasCoefficients = (pack.getParseControlByte() & 7) != 0;

    for (unsigned int row = 0; row < tags.size(); ++row) {
        unsigned long long code = 0;
        double number = 0;
        const Coding* coding = deviationCoding(tags[row], deviationLength);
        if (coding && pack.getStandardDeviation(code, row) &&
            coding->decode(code, number) == Reading::Valid) {
            storeDeviation(number, tags[row]);
        }
        // Coefficients are symmetric, so only the part right of the diagonal is visited: for three
        // rows (0,1), (0,2) and (1,2).
        for (unsigned int column = row + 1; hasCoefficients && column < tags.size(); ++column) {
            if (pack.getCorrelationCoefficient(number, row, column)) {
                storeCoefficient(number, tags[row], tags[column]);
            }
        }
    }
}

bool GeopositioningMetadata::encode(klv::LocalSet& set) const {
    const Lock lock(_mutex);
    // Items with deviations must go out before the plain ones, with their pack right behind them,
    // because update matches rows to the tags just before the pack. The loop below leaves those
    // items out so that they don't appear twice.
    if (!set.set(_localKey) || !writeUncertainty(set)) return false;
    for (unsigned int tag = SENSOR_ECEF_POSITION_X; tag < CRC; ++tag) {
        if (!_deviations.contains(tag)) _values.write(tag, set);
    }
    return Definition::kFormat.checksum.appendTo(set);
}

// Writes the items that have a standard deviation, and then their pack.
bool GeopositioningMetadata::writeUncertainty(klv::LocalSet& set) const {
    if (_deviations.empty()) return true;
    std::vector<unsigned int> tags;
    std::uint8_t deviationLength = 0;
    for (const auto& [tag, deviation] : _deviations) {
        _values.write(tag, set);
        tags.push_back(tag);
        // One length serves the whole pack, so a single four-byte deviation makes each row four
        // bytes; otherwise two bytes are enough. deviationCoding can't return null here, since
        // storeDeviation admits only tags that have a coding.
        deviationLength = std::max(deviationLength, deviationCoding(tag)->width);
    }

    StdDevCorrCoef pack;
    pack.set(static_cast<unsigned int>(tags.size()), deviationLength, kCoefficientLength, true);
    for (unsigned int row = 0; row < tags.size(); ++row) {
        // Never null: the length is either four, which gives the float, or two, which is then the
        // short form of each tag here.
        const Coding* coding = deviationCoding(tags[row], deviationLength);
        pack.setStandardDeviation(*coding->encode(_deviations.at(tags[row])), row);
        for (unsigned int column = row + 1; column < tags.size(); ++column) {
            // Keys hold the lower tag first, so this finds a pair only while tags runs in
            // ascending order. A coefficient whose tags don't both have a deviation is not
            // written.
            const auto found = _coefficients.find({tags[row], tags[column]});
            if (found != _coefficients.end()) {
                pack.setCorrelationCoefficient(found->second, row, column);
            }
        }
    }
    const auto value = encodeNested<klv::FixedLengthPack>(pack);
    return value && set.add(STD_DEV_CORR_COEF_PACK, *value) != klv::LocalSet::INVALID_KEY;
}

bool GeopositioningMetadata::copy(GeopositioningMetadata& target) const {
    return copyTo(target, [&] {
        target._deviations = _deviations;
        target._coefficients = _coefficients;
    });
}

void GeopositioningMetadata::clear() {
    const Lock lock(_mutex);
    clearAll();
}

// Takes no lock, because update and clear call it with _mutex already held.
void GeopositioningMetadata::clearAll() {
    _values.clear();
    _deviations.clear();
    _coefficients.clear();
}

void GeopositioningMetadata::clear(TagEnum tag) {
    if (tag > CRC) return;
    const Lock lock(_mutex);
    // An item takes its deviation and its coefficients with it, since writeUncertainty writes the
    // value of each tag in _deviations. Clearing the pack tag drops the deviations and
    // coefficients of all tags and leaves the values.
    const auto goes = [tag](unsigned int other) {
        return other == tag || tag == STD_DEV_CORR_COEF_PACK;
    };
    _values.clear(tag);
    std::erase_if(_deviations, [&](const auto& entry) { return goes(entry.first); });
    std::erase_if(_coefficients, [&](const auto& entry) {
        return goes(entry.first.first) || goes(entry.first.second);
    });
}

bool GeopositioningMetadata::getStandardDeviation(double& value, TagEnum tag) const {
    const Lock lock(_mutex);
    if (!_deviations.contains(tag)) return false;
    value = _deviations.at(tag);
    return true;
}

bool GeopositioningMetadata::setStandardDeviation(double value, TagEnum tag) {
    const Lock lock(_mutex);
    return storeDeviation(value, tag);
}

// Expects _mutex to be held, as it also serves readUncertainty. The item's value must be set
// first, and the range is that of the tag's row in kDeviations even when the number came as a
// four-byte float.
bool GeopositioningMetadata::storeDeviation(double value, unsigned int tag) {
    const Coding* coding = deviationCoding(tag);
    if (!coding || !_values.has(tag) || !coding->range.admits(value)) return false;
    _deviations[tag] = value;
    return true;
}

bool GeopositioningMetadata::getCorrelationCoefficient(double& value, TagEnum first,
                                                       TagEnum second) const {
    const Lock lock(_mutex);
    // minmax puts the lower tag first, as storeCoefficient does, so the two tags may be given in
    // either order.
    const auto found = _coefficients.find(std::minmax(first, second));
    if (found == _coefficients.end()) return false;
    value = found->second;
    return true;
}

bool GeopositioningMetadata::setCorrelationCoefficient(double value, TagEnum first,
                                                       TagEnum second) {
    const Lock lock(_mutex);
    return storeCoefficient(value, first, second);
}

bool GeopositioningMetadata::storeCoefficient(double value, unsigned int first,
                                              unsigned int second) {
    // A tag has no stored coefficient with itself. Unlike a deviation, a coefficient is accepted
    // even if neither item has a value yet.
    if (first == second || !Range{-1, 1}.contains(value)) return false;
    _coefficients[std::minmax(first, second)] = value;
    return true;
}

}  // namespace quarnel::misb
