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
    Imapb(Range range, std::size_t width) {
        const double rangeBits = std::ceil(std::log2(range.maximum - range.minimum));
        scale = std::exp2(8 * static_cast<double>(width) - 1 - rangeBits);
        const double first = scale * range.minimum;
        if (range.minimum < 0 && range.maximum > 0) offset = first - std::floor(first);
    }

    double scale = 1;
    double offset = 0;  ///< Gives zero a code of its own.
};

/// Nothing for a number that the sender marked as unknown or out of range.
std::optional<double> readImapb(ByteSpan wire, Range range) {
    if (wire.empty() || wire.size() > sizeof(std::uint64_t)) return std::nullopt;
    const std::uint64_t code = bytes::ByteReader(wire).unsignedOf(wire.size());
    const std::uint64_t largestCode = std::uint64_t{1} << (8 * wire.size() - 1);
    if (code > largestCode) return std::nullopt;

    const Imapb imapb(range, wire.size());
    const double value = (static_cast<double>(code) - imapb.offset) / imapb.scale + range.minimum;
    // Rounding may have carried the ends of the range out of it.
    const double nearest = std::clamp(value, range.minimum, range.maximum);
    return std::abs(value - nearest) <= 1 / imapb.scale ? std::optional(nearest) : std::nullopt;
}

/// NaN stands for an unknown number.
void writeImapb(Bytes& out, double value, const Field& field) {
    constexpr double kToNearest = 0.5;  // else a number shrinks each time that it is passed on
    const Imapb imapb(field.range, field.width);
    const std::size_t start = out.size();
    out.resize(start + field.width);
    Utilities::imapbFwd(&out[start], field.width, value, imapb.scale, field.range.minimum,
                        imapb.offset + kToNearest);
}

/// Appends a number in the codes `to`. False for one that is unknown.
bool translateField(Bytes& out, ByteSpan wire, const Field& field, Codes to) {
    const auto& [width, range] = field;
    if (to == Codes::Linear) {
        const auto value = readImapb(wire, range);
        unsigned int code = 0;
        if (value) {
            VMTIFixedPoint::toUnsignedFixedPoint(code, *value, range.minimum, range.maximum, width);
            bytes::ByteWriter(out).unsignedOf(width, code);
        }
        return value.has_value();
    }
    double value = 0;
    const auto code = static_cast<unsigned int>(bytes::ByteReader(wire).unsignedOf(wire.size()));
    VMTIFixedPoint::toFloatingPoint(value, code, range.minimum, range.maximum, width);
    writeImapb(out, value, field);
    return true;
}

// A translator gives a value in the codes `to`, or nothing when no number is left of it. What is
// ill-formed stays as it is, for the reader to find.

using Translator = std::optional<Bytes> (*)(ByteSpan wire, Codes to);

template <const Field& field>
std::optional<Bytes> translateNumber(ByteSpan wire, Codes to) {
    Bytes out;
    return translateField(out, wire, field, to) ? std::optional(out) : std::nullopt;
}

std::optional<Bytes> translateOffset(ByteSpan wire, Codes to) {
    constexpr Field kField{kOffset.width,
                           {-kOffsetMagnitude.range.maximum, kOffsetMagnitude.range.maximum}};
    Bytes out;
    if (to == Codes::Linear) {
        const auto degrees = readImapb(wire, kField.range);
        const auto code = degrees ? encodeOffset(*degrees) : kOffsetSign;
        bytes::ByteWriter(out).unsignedOf(kField.width, *code);
    } else {
        const auto code = bytes::ByteReader(wire).unsignedOf(wire.size());
        writeImapb(out, decodeOffset(static_cast<std::uint32_t>(code)).value_or(NAN), kField);
    }
    return out;
}

template <const KinematicFields& fields>
std::optional<Bytes> translatePack(ByteSpan wire, Codes to) {
    Bytes out;
    bytes::ByteReader reader(wire);
    for (const Field& field : fields) {
        if (reader.atEnd()) break;
        const ByteSpan code = reader.bytes(field.width);
        if (!reader.ok()) return codecs::toBytes(wire);
        if (!translateField(out, code, field, to)) {
            return out.empty() ? std::nullopt : std::optional(out);
        }
    }
    return reader.atEnd() ? out : codecs::toBytes(wire);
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
        const ByteSpan rest = reader.rest();
        const ByteSpan entry = reader.bytes(klv::readBerLength(reader));
        if (reader.ok()) {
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

/// 0 when the set does not tell it.
std::uint64_t editionOf(const klv::LocalSet& set, unsigned int tag) {
    std::optional<ByteSpan> edition;
    set.forEachItem([&](unsigned int itemTag, ByteSpan wire) {
        if (itemTag == tag && !edition) edition = wire;
    });
    return edition ? bytes::ByteReader(*edition).unsignedOf(edition->size()) : 0;
}

}  // namespace

struct Translation {
    unsigned int editionTag;
    std::span<const Row> rows;

    bool translate(klv::LocalSet& set, Codes to) const {
        if (editionOf(set, editionTag) < kFirstImapbEdition) return true;
        klv::LocalSet translated;
        bool isWhole = translated.set(set.getKey());
        set.forEachItem([&](unsigned int tag, ByteSpan wire) {
            const Translator translate = findTranslator(rows, tag);
            const auto value = translate ? translate(wire, to) : codecs::toBytes(wire);
            if (!value || value->empty()) return;
            isWhole &= translated.add(tag, *value) == klv::LocalSet::SUCCESS;
        });
        set = std::move(translated);
        return isWhole;
    }
};

constexpr Translation kVMTIDataTranslation{VMTIData::VERSION_NUMBER, kVMTIDataRows};
constexpr Translation kVTrackTranslation{VTrack::VERSION_NUMBER, kVTrackRows};

klv::LocalSet toLinearCodes(const klv::LocalSet& received, const Translation& translation) {
    klv::LocalSet linear = received;
    translation.translate(linear, Codes::Linear);
    return linear;
}

bool toCodesOfItsEdition(klv::LocalSet& set, const Translation& translation) {
    return translation.translate(set, Codes::Imapb);
}

}  // namespace quarnel::misb::items
