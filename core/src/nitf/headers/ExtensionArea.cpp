/*
 * Keeps the tagged extensions of one header area, the number of the segment that takes its
 * overflow, and the length of both together. Each change updates that running length and is
 * refused if the area would grow too long. In the record, a five-digit length comes first, then
 * the three-digit overflow number, then the extensions; a wholly empty area consists of the length
 * alone.
 */
#include "quarnel/nitf/ExtensionArea.h"

#include <algorithm>

#include "core/src/nitf/extensions/Framing.h"
#include "quarnel/base/ConversionUtilities.h"

namespace quarnel::nitf {
namespace {

constexpr unsigned int kLengthWidth = 5;
constexpr unsigned int kOverflowWidth = 3;
constexpr unsigned int kLastSegment = 999;

}  // namespace

unsigned int ExtensionArea::getOverflow() const {
    return ConversionUtilities::toUnsignedInt(_overflow);
}

bool ExtensionArea::setOverflow(unsigned int segment) {
    if (segment > kLastSegment) return false;
    // Without extensions the overflow number is the whole content, so the length is 3, or 0 when
    // there is no overflow. With extensions, its three characters are already counted.
    if (_extensions.empty()) _length = segment == 0 ? 0 : kOverflowWidth;
    _overflow = formatInteger(segment, kOverflowWidth);
    return true;
}

Header::StatusEnum ExtensionArea::insert(const TaggedRecordExtension* extension) {
    if (!extension || !extension->isValid()) return Header::STATUS_INVALID;
    // The first extension also brings in the overflow number: an extension of 100 bytes makes an
    // empty area 103 long, and another of 50 makes it 153.
    const unsigned int length = std::max(_length, kOverflowWidth) + extension->getLength();
    if (length > _limit) return Header::STATUS_FULL;
    _extensions.push_back(*extension);
    _length = length;
    return Header::STATUS_OK;
}

bool ExtensionArea::get(TaggedRecordExtension& out, unsigned int index) const {
    if (index >= _extensions.size()) return false;
    out = _extensions[index];
    return true;
}

bool ExtensionArea::replace(const TaggedRecordExtension& extension, unsigned int index) {
    if (index >= _extensions.size() || !extension.isValid()) return false;
    const unsigned int length = _length - _extensions[index].getLength() + extension.getLength();
    // An area that was read may exceed the limit, since read() does not check it. Its extensions
    // can still be replaced as long as the area does not grow.
    if (length > std::max(_limit, _length) || !_extensions[index].set(extension)) return false;
    _length = length;
    return true;
}

void ExtensionArea::write(FieldWriter& out) const {
    // The contents are gathered apart because their length has to be written before them.
    FieldWriter contents;
    if (_length != 0 || !_extensions.empty()) contents.text(_overflow, kOverflowWidth);
    for (const TaggedRecordExtension& extension : _extensions) writeExtension(contents, extension);
    out.require(contents.ok());
    out.counted(contents.record(), kLengthWidth);
}

void ExtensionArea::read(FieldReader& in) {
    FieldReader contents(in.counted(kLengthWidth));
    if (contents.atEnd()) return;
    const std::string_view overflow = contents.text(kOverflowWidth);
    // Collected here first, so that a malformed extension fails the reader without altering the
    // area.
    std::vector<TaggedRecordExtension> extensions;
    while (!contents.atEnd()) extensions.push_back(readExtension(contents));
    if (!contents.ok()) {
        in.fail();
        return;
    }
    _length = static_cast<unsigned int>(contents.size());
    _overflow = overflow;
    _extensions = std::move(extensions);
}

}  // namespace quarnel::nitf
