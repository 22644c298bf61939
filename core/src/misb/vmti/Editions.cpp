/*
 * Translates the real numbers in a set between linear codes and the IMAPB codes of later editions.
 * A translation names the item that tells the edition and a table of rows, each pairing a tag with
 * a translator. translateSet looks up each item there, and translators for series, targets and
 * nested items call further translators, down to single numbers and kinematic packs. Items without
 * a row are copied. The edition item is one of these, so a set in linear codes still tells its
 * later edition, and toCodesOfItsEdition can translate it back.
 */
#include "core/src/misb/vmti/Editions.h"

#include "core/src/misb/items/Format.h"
#include "core/src/misb/vmti/Codings.h"
#include "quarnel/misb/Utilities.h"
#include "quarnel/misb/vmti/VMTIData.h"
#include "quarnel/misb/vmti/VMTIFixedPoint.h"
#include "quarnel/misb/vmti/VTrack.h"

namespace quarnel::misb::items {
namespace {

constexpr std::uint64_t kFirstImapbEdition = 4;

enum class Codes { Linear, Imapb };

/// The mapping of MISB ST 1201 for codes of `width` bytes.
struct Imapb {
    // The scale is a power of two that leaves the top bit of the code free. For -900 to 900 in 2
    // bytes, the span of 1800 needs 11 bits, so the scale is 2^(16 - 1 - 11) = 16 codes per unit.
    Imapb(Range range, std::size_t width) {
        const double rangeBits = std::ceil(std::log2(range.maximum - range.minimum));
        scale = std::exp2(8 * static_cast<double>(width) - 1 - rangeBits);
        const double first = scale * range.minimum;
        // For -19.2 to 19.2 in 3 bytes the scale is 131072 and `first` is -2516582.4, which gives
        // an offset of 0.6. Zero then falls on the whole code 2516583 and reads back as zero.
        if (range.minimum < 0 && range.maximum > 0) offset = first - std::floor(first);
    }

    double scale = 1;
    double offset = 0;  ///< Gives zero a code of its own.
};

/// Nothing for a number that the sender marked as unknown or out of range.
std::optional<double> readImapb(ByteSpan wire, Range range) {
    // The width comes from the item itself. The check also protects the shift below, which an
    // empty value would make negative.
    if (wire.empty() || wire.size() > sizeof(std::uint64_t)) return std::nullopt;
    const std::uint64_t code = bytes::ByteReader(wire).unsignedOf(wire.size());
    const std::uint64_t largestCode = std::uint64_t{1} << (8 * wire.size() - 1);
    // Codes above the one with just the top bit set do not stand for numbers in the range. In 2
    // bytes the limit is 0x8000.
    if (code > largestCode) return std::nullopt;

    const Imapb imapb(range, wire.size());
    const double value = (static_cast<double>(code) - imapb.offset) / imapb.scale + range.minimum;
    // Rounding may have carried the ends of the range out of it.
    const double nearest = std::clamp(value, range.minimum, range.maximum);
    // One step beyond the range is pulled back to its end; more is refused. For 0 to 180 in 2
    // bytes the scale is 128 and 180 has code 23040, so 23041 still reads as 180 and 23042 as
    // nothing.
    return std::abs(value - nearest) <= 1 / imapb.scale ? std::optional(nearest) : std::nullopt;
}

/// NaN stands for an unknown number.
void writeImapb(Bytes& out, double value, const Field& field) {
    // The code is truncated, and the linear code of a number may lie a quarter of a step below it.
    constexpr double kSlack = 0.3;
    const Imapb imapb(field.range, field.width);
    const std::size_t start = out.size();
    // The bytes must exist before the call, which writes through a pointer to the first of them.
    out.resize(start + field.width);
    Utilities::imapbFwd(&out[start], field.width, value, imapb.scale, field.range.minimum,
                        imapb.offset + kSlack);
}

std::uint32_t readCode(ByteSpan wire) {
    return static_cast<std::uint32_t>(bytes::ByteReader(wire).unsignedOf(wire.size()));
}

double fromLinear(std::uint32_t code, const Field& field) {
    const auto& [width, range] = field;
    double value = 0;
    VMTIFixedPoint::toFloatingPoint(value, code, range.minimum, range.maximum, width);
    return value;
}

std::uint32_t toLinear(double value, const Field& field) {
    const auto& [width, range] = field;
    std::uint32_t code = 0;
    VMTIFixedPoint::toUnsignedFixedPoint(code, value, range.minimum, range.maximum, width);
    return code;
}

// A translator gives a value in the codes `to`, or nothing when no number is left of it. An
// ill-formed structure stays as it is, for its reader to find.

using Translator = std::optional<Bytes> (*)(ByteSpan wire, Codes to);

Bytes asImapb(double value, const Field& field) {
    Bytes out;
    writeImapb(out, value, field);
    return out;
}

Bytes asCompactInteger(std::uint32_t code) {
    Bytes out;
    bytes::ByteWriter(out).unsignedOf(klv::byteWidth(code), code);
    return out;
}

// The field is a template argument rather than a parameter, so that each instance has the plain
// signature of a Translator and fits in a Row. IMAPB codes get the full width of the field, linear
// ones the fewest bytes.
template <const Field& field>
std::optional<Bytes> translateNumber(ByteSpan wire, Codes to) {
    if (to == Codes::Imapb) return asImapb(fromLinear(readCode(wire), field), field);
    const auto value = readImapb(wire, field.range);
    return value ? std::optional(asCompactInteger(toLinear(*value, field))) : std::nullopt;
}

// Unlike other single numbers, an unknown offset is not dropped on the way to linear codes,
// because they have a code for it: the sign alone. In the other direction that code becomes NaN.
std::optional<Bytes> translateOffset(ByteSpan wire, Codes to) {
    constexpr double kLimit = kOffsetMagnitude.range.maximum;
    constexpr Field kField{kOffset.width, {-kLimit, kLimit}};
    if (to == Codes::Imapb) return asImapb(decodeOffset(readCode(wire)).value_or(NAN), kField);
    const auto degrees = readImapb(wire, kField.range);
    // readImapb returns degrees clamped to the limit, and the unchecked dereference of
    // encodeOffset relies on that.
    return asCompactInteger(degrees ? *encodeOffset(*degrees) : kOffsetSign);
}

// A pack may stop after any field but not inside one. The first three location fields take 4, 4
// and 2 bytes, so 8 or 10 bytes pass and 9 do not. Bytes behind the ninth field fail too.
bool endsAfterAField(ByteSpan wire, const KinematicFields& fields) {
    std::size_t end = 0;
    for (const Field& field : fields) {
        if (end >= wire.size()) break;
        end += field.width;
    }
    return end == wire.size();
}

/// Up to the first field that is unknown.
Bytes packAsLinear(ByteSpan wire, const KinematicFields& fields) {
    Bytes out;
    bytes::ByteReader reader(wire);
    for (const Field& field : fields) {
        const auto value = readImapb(reader.bytes(field.width), field.range);
        // Fields are told apart by position alone, so nothing can follow a gap.
        if (!value) break;
        bytes::ByteWriter(out).unsignedOf(field.width, toLinear(*value, field));
    }
    return out;
}

/// Whole groups, in which missing fields are unknown.
Bytes packAsImapb(ByteSpan wire, const KinematicFields& fields) {
    Bytes out;
    bytes::ByteReader reader(wire);
    for (std::size_t index = 0; !reader.atEnd() || index % kGroupSize != 0; ++index) {
        const Field& field = fields[index];
        const bool isMissing = reader.atEnd();
        const auto code = readCode(reader.bytes(isMissing ? 0 : field.width));
        writeImapb(out, isMissing ? NAN : fromLinear(code, field), field);
    }
    return out;
}

template <const KinematicFields& fields>
std::optional<Bytes> translatePack(ByteSpan wire, Codes to) {
    if (wire.empty() || !endsAfterAField(wire, fields)) return codecs::toBytes(wire);
    if (to == Codes::Imapb) return packAsImapb(wire, fields);
    const Bytes linear = packAsLinear(wire, fields);
    // If even the first field is unknown, the pack is dropped instead of being sent on empty.
    return linear.empty() ? std::nullopt : std::optional(linear);
}

void appendWithLength(Bytes& out, ByteSpan value) {
    klv::appendBerLength(out, static_cast<std::uint32_t>(value.size()));
    bytes::ByteWriter(out).bytes(value);
}

template <Translator translate>
std::optional<Bytes> translateSeries(ByteSpan wire, Codes to) {
    Bytes out;
    bytes::ByteReader reader(wire);
    while (!reader.atEnd()) {
        // Taken before the length is read, so that an entry which overruns the series can be
        // copied along with its length and all that follows. The loop counts on a failed reader
        // being at its end.
        const ByteSpan rest = reader.rest();
        const ByteSpan entry = reader.bytes(klv::readBerLength(reader));
        if (reader.ok()) {
            // An entry that loses its value stays as an empty one, which keeps the number and
            // order of entries.
            appendWithLength(out, translate(entry, to).value_or(Bytes()));
        } else {
            bytes::ByteWriter(out).bytes(rest);
        }
    }
    return out;
}

struct Row {
    unsigned int tag;
    Translator translate;
};

Translator findTranslator(std::span<const Row> rows, unsigned int tag) {
    const auto row = std::ranges::find(rows, tag, &Row::tag);
    return row == rows.end() ? nullptr : row->translate;
}

// Items are a one-byte tag, a BER length and a value. Lengths are written anew, since a translated
// value may differ in size. An item whose translator returns nothing is left out together with its
// tag.
template <const auto& rows>
std::optional<Bytes> translateItems(ByteSpan wire, Codes to) {
    Bytes out;
    bytes::ByteReader reader(wire);
    while (!reader.atEnd()) {
        const ByteSpan rest = reader.rest();
        const std::uint8_t tag = reader.u8();
        const ByteSpan value = reader.bytes(klv::readBerLength(reader));
        const Translator translate = findTranslator(rows, tag);
        if (!reader.ok()) {
            bytes::ByteWriter(out).bytes(rest);
        } else if (!translate) {
            out.push_back(tag);
            appendWithLength(out, value);
        } else if (const auto translated = translate(value, to)) {
            out.push_back(tag);
            appendWithLength(out, *translated);
        }
    }
    return out;
}

/// The identifier, and then items.
template <const auto& rows>
std::optional<Bytes> translateTarget(ByteSpan wire, Codes to) {
    bytes::ByteReader reader(wire);
    klv::readOid(reader);
    Bytes out = codecs::toBytes(wire.first(reader.position()));
    // translateItems returns a value on its only way out, so it can be dereferenced unchecked.
    bytes::ByteWriter(out).bytes(*translateItems<rows>(reader.rest(), to));
    return out;
}

constexpr Field kElevationField{kElevation.width, kElevation.range};
constexpr Field kFieldOfViewField{kFieldOfView.width, kFieldOfView.range};
constexpr Translator kTranslateFieldOfView = translateNumber<kFieldOfViewField>;
constexpr Translator kTranslateLocation = translatePack<kLocationFields>;
constexpr Translator kTranslateLocations = translateSeries<kTranslateLocation>;
constexpr Translator kTranslateMotion = translatePack<kMotionFields>;

constexpr Row kTrackerRows[] = {
    {VTracker::BOUNDING_BOX, kTranslateLocations},
    {VTracker::LOCUS, kTranslateLocations},
    {VTracker::VELOCITY, kTranslateMotion},
    {VTracker::ACCELERATION, kTranslateMotion},
};

// A tag that holds real numbers but has no row here would pass through in the wrong codes. The
// tracker row hands its bytes to a table of its own, which has to be defined first.
constexpr Row kTargetRows[] = {
    {VTarget::LATITUDE_OFFSET, translateOffset},
    {VTarget::LONGITUDE_OFFSET, translateOffset},
    {VTarget::ELEVATION, translateNumber<kElevationField>},
    {VTarget::TOP_LEFT_LATITUDE_OFFSET, translateOffset},
    {VTarget::TOP_LEFT_LONGITUDE_OFFSET, translateOffset},
    {VTarget::BOTTOM_RIGHT_LATITUDE_OFFSET, translateOffset},
    {VTarget::BOTTOM_RIGHT_LONGITUDE_OFFSET, translateOffset},
    {VTarget::LOCATION, kTranslateLocation},
    {VTarget::BOUNDARY, kTranslateLocations},
    {VTarget::VTRACKER, translateItems<kTrackerRows>},
};

constexpr Row kTrackItemRows[] = {
    {VTrackItem::LOCATION, kTranslateLocation},
    {VTrackItem::BOUNDARY, kTranslateLocations},
    {VTrackItem::VELOCITY, kTranslateMotion},
    {VTrackItem::ACCELERATION, kTranslateMotion},
    {VTrackItem::HORIZONTAL_FOV, kTranslateFieldOfView},
    {VTrackItem::VERTICAL_FOV, kTranslateFieldOfView},
};

constexpr Row kVMTIDataRows[] = {
    {VMTIData::HORIZONTAL_FOV, kTranslateFieldOfView},
    {VMTIData::VERTICAL_FOV, kTranslateFieldOfView},
    {VMTIData::VTARGET_SERIES, translateSeries<translateTarget<kTargetRows>>},
};

constexpr Row kVTrackRows[] = {
    {VTrack::TRACK_BOUNDING_BOX, kTranslateLocations},
    {VTrack::VTRACK_ITEM_SERIES, translateSeries<translateTarget<kTrackItemRows>>},
};

}  // namespace

struct Translation {
    unsigned int editionTag;
    std::span<const Row> rows;
};

// The extern declarations in the header give these constants external linkage; constexpr alone
// would keep them local to this translation unit.
constexpr Translation kVMTIDataTranslation{VMTIData::VERSION_NUMBER, kVMTIDataRows};
constexpr Translation kVTrackTranslation{VTrack::VERSION_NUMBER, kVTrackRows};

namespace {

// The first item with the edition tag decides.
bool usesImapb(const klv::LocalSet& set, const Translation& translation) {
    std::optional<std::uint64_t> edition;
    set.forEachItem([&](unsigned int tag, ByteSpan wire) {
        if (tag != translation.editionTag || edition) return;
        edition = bytes::ByteReader(wire).unsignedOf(wire.size());
    });
    // An empty optional compares less than any number, so a set without an edition counts as
    // linear.
    return edition >= kFirstImapbEdition;
}

bool translateSet(const klv::LocalSet& set, const Translation& translation, Codes to,
                  klv::LocalSet& translated) {
    bool isWhole = translated.set(set.getKey());
    set.forEachItem([&](unsigned int tag, ByteSpan wire) {
        const Translator translate = findTranslator(translation.rows, tag);
        const auto value = translate ? translate(wire, to) : codecs::toBytes(wire);
        // Items left without bytes are dropped, also those that arrived empty.
        if (!value || value->empty()) return;
        // A refused item does not stop the others from being added; it only turns the result
        // false.
        isWhole &= translated.add(tag, *value) == klv::LocalSet::SUCCESS;
    });
    return isWhole;
}

}  // namespace

// Must run once per received set. The result still tells its later edition, so a second call would
// take its linear codes for IMAPB.
std::optional<klv::LocalSet> toLinearCodes(const klv::LocalSet& received,
                                           const Translation& translation) {
    if (!usesImapb(received, translation)) return std::nullopt;
    klv::LocalSet linear;
    translateSet(received, translation, Codes::Linear, linear);
    return linear;
}

bool toCodesOfItsEdition(klv::LocalSet& set, const Translation& translation) {
    if (!usesImapb(set, translation)) return true;
    // `set` is both source and destination, so its content moves out before it is filled again.
    const klv::LocalSet linear = std::move(set);
    return translateSet(linear, translation, Codes::Imapb, set);
}

}  // namespace quarnel::misb::items
