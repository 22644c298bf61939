/*
 * Reads, checks and writes one annotation as a universal set, and handles three separate data
 * items that give byte order and frame size. Definition holds the item table and the set key,
 * which the constructor hands to MetadataSet. Values arrive through update and lie in _values
 * under _mutex. The event indicator then decides what isComplete demands and what encode writes.
 * The data item functions at the end touch no member state.
 */
#include "quarnel/misb/AnnotationMetadata.h"

#include "core/src/misb/items/Format.h"

namespace quarnel::misb {

using namespace items;

namespace {

constexpr klv::Key kByteOrderKey = makeKey("06 0E 2B 34 01 01 01 01 03 01 02 01 02 00 00 00");
constexpr klv::Key kActiveLinesKey = makeKey("06 0E 2B 34 01 01 01 01 04 01 03 02 02 00 00 00");
constexpr klv::Key kActiveSamplesKey = makeKey("06 0E 2B 34 01 01 01 01 04 01 05 01 02 00 00 00");
// Both bytes are the same, so the mark reads as 0x4D4D in either byte order.
constexpr std::uint16_t kBigEndianMark = 0x4D4D;  // "MM"

// Key and length must both match before the value is read, so on false the caller's variable keeps
// its old content. A two-byte T refuses an item of four bytes, for instance, rather than reading
// half of it.
template <class T>
bool readDataItem(const klv::DataItem& item, const klv::Key& key, T& value) {
    if (item.getKey() != key || item.getLength() != sizeof(T)) return false;
    value = bytes::ByteReader(item.getBytes()).read<T>();
    return true;
}

bool writeDataItem(klv::DataItem& item, const klv::Key& key, std::uint16_t value) {
    Bytes wire;
    bytes::ByteWriter(wire).u16(value);
    return item.set(key, wire);
}

}  // namespace

struct AnnotationMetadata::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {ID,                   unsignedInteger(4),
         makeKey("06 0E 2B 34 01 01 01 01 01 03 03 01 00 00 00 00")},
        {EVENT_INDICATOR,      unsignedInteger(1),
         makeKey("06 0E 2B 34 01 01 01 01 05 01 01 02 00 00 00 00")},
        {MIME_MEDIA_TYPE,      shortText(),
         makeKey("06 0E 2B 34 01 01 01 07 04 09 02 00 00 00 00 00")},
        {MIME_DATA,            opaque(),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 02 05 01 00 00 00")},
        {MODIFICATION_HISTORY, shortText(),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 02 05 02 00 00 00")},
        {X_VIEWPORT_POSITION,  signedInteger(2),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 02 03 01 00 00 00")},
        {Y_VIEWPORT_POSITION,  signedInteger(2),
         makeKey("06 0E 2B 34 01 01 01 01 07 01 02 03 02 00 00 00")},
        {ANNOTATION_SOURCE,    signedInteger(4),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 02 05 03 00 00 00")},
        {DESCRIPTION,          shortText(),
         makeKey("06 0E 2B 34 01 01 01 01 03 02 01 06 03 00 00 00")},
        {Z_ORDER,              objectIdentifier(),
         makeKey("06 0E 2B 34 01 01 01 01 0E 01 02 05 06 00 00 00")},
    };
    // clang-format on

    static constexpr Format kFormat{
        .items = kItems,
        .universalKey = makeKey("06 0E 2B 34 02 01 01 01 0E 01 03 03 01 00 00 00"),
        .update = Format::Update::Replaces,
    };
};

AnnotationMetadata::AnnotationMetadata() : MetadataSet(Definition::kFormat) {}

void AnnotationMetadata::getDefaultUniversalSetKey(unsigned char key[16]) {
    copyKey(Definition::kFormat.universalKey, key);
}

bool AnnotationMetadata::update(const klv::UniversalSet& set) {
    const Lock lock(_mutex);
    if (!read(set)) return false;
    // An event outside NEW to STATUS is dropped, but the other items stay and update still
    // succeeds. isComplete then fails for want of EVENT_INDICATOR, so such an annotation can't be
    // encoded.
    const auto event = _values.code(EVENT_INDICATOR);
    if (event < NEW || event > STATUS) _values.clear(EVENT_INDICATOR);
    return true;
}

bool AnnotationMetadata::encode(klv::UniversalSet& set) const {
    const Lock lock(_mutex);
    // isComplete runs first, so an incomplete annotation leaves the set untouched. DESCRIPTION and
    // Z_ORDER are not among the things it demands.
    if (!isComplete() || !set.set(_universalKey)) return false;
    const auto add = [&](std::initializer_list<FieldEnum> fields) {
        for (const FieldEnum field : fields) _values.write(field, set);
    };
    const auto event = _values.code(EVENT_INDICATOR);
    // NEW and STATUS carry everything, EDIT all but ANNOTATION_SOURCE. MOVE sends only ID, event,
    // position and Z order, and KILL only ID, event and history.
    const bool isWhole = event == NEW || event == STATUS;
    const bool hasGraphic = isWhole || event == EDIT;

    add({ID, EVENT_INDICATOR});
    if (hasGraphic) add({MIME_MEDIA_TYPE, MIME_DATA, DESCRIPTION});
    if (hasGraphic || event == KILL) add({MODIFICATION_HISTORY});
    if (hasGraphic || event == MOVE) add({X_VIEWPORT_POSITION, Y_VIEWPORT_POSITION, Z_ORDER});
    if (isWhole) add({ANNOTATION_SOURCE});
    return true;
}

bool AnnotationMetadata::isValid() const {
    const Lock lock(_mutex);
    return isComplete();
}

// Takes no lock, so the caller must hold _mutex, as isValid and encode do. An event outside the
// switch's cases needs only ID and EVENT_INDICATOR.
bool AnnotationMetadata::isComplete() const {
    if (!_values.hasAll({ID, EVENT_INDICATOR})) return false;
    const bool hasPosition = _values.hasAll({X_VIEWPORT_POSITION, Y_VIEWPORT_POSITION});
    const bool hasGraphic = _values.hasAll({MIME_MEDIA_TYPE, MIME_DATA, MODIFICATION_HISTORY});
    switch (_values.code(EVENT_INDICATOR)) {
        case NEW:
        case STATUS: return hasGraphic && hasPosition && _values.has(ANNOTATION_SOURCE);
        case EDIT: return hasGraphic && hasPosition;
        case MOVE: return hasPosition;
        case KILL: return _values.has(MODIFICATION_HISTORY);
        default: return true;
    }
}

bool AnnotationMetadata::getByteOrder(const klv::DataItem& item, short& value) {
    return readDataItem(item, kByteOrderKey, value);
}

bool AnnotationMetadata::getActiveLinesPerFrame(const klv::DataItem& item, unsigned short& value) {
    return readDataItem(item, kActiveLinesKey, value);
}

bool AnnotationMetadata::getActiveSamplesPerLine(const klv::DataItem& item, unsigned short& value) {
    return readDataItem(item, kActiveSamplesKey, value);
}

bool AnnotationMetadata::encode(klv::DataItem& byteOrder, klv::DataItem& activeLines,
                                klv::DataItem& activeSamples, unsigned short linesPerFrame,
                                unsigned short samplesPerLine) {
    // The chain stops at the first item that fails, so earlier items may already be filled when
    // this returns false.
    return writeDataItem(byteOrder, kByteOrderKey, kBigEndianMark) &&
           writeDataItem(activeLines, kActiveLinesKey, linesPerFrame) &&
           writeDataItem(activeSamples, kActiveSamplesKey, samplesPerLine);
}

}  // namespace quarnel::misb
