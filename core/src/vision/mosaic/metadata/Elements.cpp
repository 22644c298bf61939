/*
 * Holds the parts of the metadata objects that need more than an accessor: text forms of date and
 * time, lists of children and growth of the lists. The writer saves the text forms as they are, so
 * they must stay within what the reader's patterns accept.
 */
#include "quarnel/vision/metadata/Elements.h"

#include "core/src/base/text/Format.h"

namespace Metadata {

using quarnel::formatText;

std::string IDate::toString() const {
    return formatText("%04d-%02d-%02d", _year, _month, _day);
}

std::string ITime::toString() const {
    // The width of 3 includes the sign: -7 gives "-07:00" and 5 gives "+05:00".
    const std::string zone = _utcOffsetHours == 0 ? "Z" : formatText("%+03d:00", _utcOffsetHours);
    return formatText("%02d:%02d:%02d", _hours, _minutes, _seconds) + zone;
}

// A negative count empties both lists. They must keep equal lengths, because the writer walks them
// with one index.
void ITiePointSet::setNumberOfTiePoints(int count) {
    _imageCoords.resize(std::max(count, 0));
    _locations.resize(_imageCoords.size());
}

// Entries are null for parts that are absent.
std::vector<ElementBase*> IGeoRegistration::getChildren() const {
    return {_fourCorners.get(), _tiePoints.get()};
}

std::vector<ElementBase*> IImage::getChildren() const {
    return {_timeStamp.get(), _sensorPose.get(), _platformPose.get(), _geoRegistration.get()};
}

// Returns the first image with this id, or appends a new one that has it.
IImage* IMetadata::getImage(const std::string& id) {
    for (const Child<IImage>& image : _images) {
        if (image && image->getId() == id) return image.get();
    }
    _images.push_back(std::make_unique<IImage>());
    _images.back()->setId(id);
    return _images.back().get();
}

std::vector<ElementBase*> IMetadata::getChildren() const {
    std::vector<ElementBase*> children;
    for (const Child<IImage>& image : _images) children.push_back(image.get());
    return children;
}

}  // namespace Metadata
