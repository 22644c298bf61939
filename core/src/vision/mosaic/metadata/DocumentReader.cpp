/*
 * Copies a parsed, validated XML tree into the metadata objects, from the root down. Overloads of
 * read, chosen by the type of the object to fill, look up child elements by name and hand them on
 * to further overloads. Node lets a lookup run on through an absent element, which then yields no
 * children, empty text and zeros. What the target's getters return is dereferenced at once, so
 * they must hand out an object even in a new document. Lists grow by one entry just before that
 * entry is filled.
 */
#include "core/src/vision/mosaic/metadata/DocumentReader.h"

#include <optional>
#include <stdexcept>

#include "core/src/base/text/TextScanner.h"
#include "core/src/base/xml/Xerces.h"
#include "core/src/vision/mosaic/metadata/Rotations.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/gis/Geodesy.h"

namespace Metadata {
namespace {

using quarnel::TextScanner;
using quarnel::xml::toUtf8;
using Name = std::u16string_view;

/// An element of the parsed document, or none.
class Node {
public:
    explicit Node(const xercesc::DOMElement* element) : _element(element) {}
    explicit operator bool() const { return _element != nullptr; }

    // Direct children only, in document order. Names are compared whole, as the document writes
    // them. Without an element there are none, so lookups can be chained without a check at each
    // step.
    std::vector<Node> children(Name name) const {
        std::vector<Node> found;
        for (auto* child = _element ? _element->getFirstElementChild() : nullptr; child;
             child = child->getNextElementSibling()) {
            if (child->getNodeName() == name) found.emplace_back(child);
        }
        return found;
    }

    // The last child of that name wins if there are several; an empty Node stands for none.
    Node operator[](Name name) const {
        const std::vector<Node> found = children(name);
        return found.empty() ? Node(nullptr) : found.back();
    }

    // Needs an element, unlike the other lookups. An attribute that is absent reads as an empty
    // string.
    std::string attribute(const XMLCh* name) const { return toUtf8(_element->getAttribute(name)); }

    // The text of nested elements is included, and white space at both ends is dropped.
    std::string text() const {
        return _element ? quarnel::StringUtilities::trim(toUtf8(_element->getTextContent())) : "";
    }

    /// Zeros without an element.
    template <class T, int kCount>
    tnl_vector_fixed<kCount, T> numbers() const {
        tnl_vector_fixed<kCount, T> values = tnl_vector_fixed<kCount, T>::Zero();
        if (!_element) return values;
        const std::string whole = text();
        TextScanner scanner(whole);
        for (T& value : values) scanner.read(value);
        // One check after all the reads covers every value, so the message quotes the whole text
        // and not just the part that failed.
        if (!scanner.isComplete()) throw std::runtime_error("Invalid number \"" + whole + '"');
        return values;
    }

    // An optional number that is left out, such as an altitude or a time lag, therefore reads as
    // 0.
    template <class T = double>
    T number() const {
        return numbers<T, 1>()[0];
    }

private:
    const xercesc::DOMElement* _element;
};

/// Whether `text` has a digit wherever `pattern` has a '0', and its other characters.
bool hasForm(std::string_view text, std::string_view pattern) {
    // Ranges of different length are unequal, so "2024-3-09" does not have the form "0000-00-00".
    return std::ranges::equal(text, pattern, [](char found, char wanted) {
        return wanted == '0' ? found >= '0' && found <= '9' : found == wanted;
    });
}

// Each stoi stops at the first character that is no digit: "2024-03-09" gives 2024, then "03-09"
// gives 3 and "09" gives 9. Text of another form, such as a date with a zone, leaves the date as
// it was.
void read(Node node, IDate& date) {
    const std::string text = node.text();
    if (!hasForm(text, "0000-00-00")) return;
    date.setYear(std::stoi(text));
    date.setMonth(std::stoi(text.substr(5)));
    date.setDay(std::stoi(text.substr(8)));
}

// Takes a time in UTC or at an offset of whole hours, since the object stores no minutes of
// offset. In "14:05:09-07:00" the text from position 8 is "-07:00", which gives -7. Times without
// a zone, with fractions of a second or with an offset such as +05:30 change nothing.
void read(Node node, ITime& time) {
    const std::string text = node.text();
    const bool hasOffset = (hasForm(text, "00:00:00+00:00") || hasForm(text, "00:00:00-00:00")) &&
                           text.ends_with("00");
    if (!hasOffset && !hasForm(text, "00:00:00Z")) return;
    time.setHours(std::stoi(text));
    time.setMinutes(std::stoi(text.substr(3)));
    time.setSeconds(std::stoi(text.substr(6)));
    time.setUtcOffsetHours(hasOffset ? std::stoi(text.substr(8)) : 0);
}

void read(Node node, ITimeStamp& stamp) {
    if (const Node date = node[u"date"]) read(date, *stamp.getDate());
    if (const Node time = node[u"time"]) read(time, *stamp.getTime());
    // The schema's type is signed but the setter is given an unsigned value, so -1 becomes 2^64 -
    // 1. The writer casts it back and gets -1 again.
    stamp.setMicroSec(static_cast<std::uint64_t>(node[u"microSec"].number<std::int64_t>()));
}

void read(Node node, IImageDimensions& dimensions) {
    dimensions.setWidth(node[u"widthPixels"].number<int>());
    dimensions.setHeight(node[u"heightPixels"].number<int>());
}

void read(Node node, IFieldOfView& field) {
    field.setWidthDegrees(node[u"widthDegrees"].number());
    field.setHeightDegrees(node[u"heightDegrees"].number());
}

void read(Node node, ILensModel& lens) {
    lens.setModelName(node[u"modelName"].text());
    // Appends in document order, so parameters that share a name are all kept.
    for (const Node& parameter : node[u"parameters"].children(u"parameter")) {
        const int index = lens.getNumberOfParameters();
        lens.setNumberOfParameters(index + 1);
        lens.setParameter(index, parameter.attribute(u"name"), parameter.number());
    }
}

// Serves every element that holds a position. Earth-centred coordinates are converted to latitude,
// longitude and altitude here, so the model keeps no trace of which form the document used.
void read(Node node, ILocation& location) {
    if (const Node ecef = node[u"ecefCoord"]) {
        const tnl_vector_3 point = ecef.numbers<double, 3>();
        const quarnel::gis::GeoCoordinate place =
            quarnel::gis::Geodesy::convertECEFtoEllipsoidGeodetic({point[0], point[1], point[2]});
        location.setCoordinates({place.getLatitude(), place.getLongitude(), place.getAltitude()});
    } else {
        location.setCoordinates({node[u"latitude"].number(), node[u"longitude"].number(),
                                 node[u"altitudeMeters"].number()});
    }
}

// The schema lets an orientation have just one of the three forms. If none is found, the
// quaternion's imaginary part reads as zeros, which gives a real part of 1: no rotation.
Quaternion readRotation(Node node) {
    if (const Node angles = node[u"TaitBryanAngles"]) {
        return fromAngles(
            {angles[u"yaw"].number(), angles[u"pitch"].number(), angles[u"roll"].number()});
    }
    // The count is checked because the loop indexes three rows.
    if (const auto rows = node[u"rotationMatrix3x3"].children(u"row"); rows.size() == 3) {
        tnl_matrix_3x3 cosines;
        for (int row = 0; row < 3; ++row) cosines.row(row) = rows[row].numbers<double, 3>();
        return fromDirectionCosines(cosines);
    }
    return fromImaginaryPart(node[u"quaternion"].numbers<double, 3>());
}

// The document puts each time lag inside the location or orientation that it belongs to, while the
// model keeps both on the pose.
void read(Node node, IPose& pose) {
    if (const Node location = node[u"location"]) {
        read(location, *pose.getLocation());
        pose.setLocationTimeLag(location[u"timeLagMicroSec"].number<std::int64_t>());
    }
    if (const Node orientation = node[u"orientation"]) {
        // Any other value, or no attribute at all, means the global frame.
        const bool isLocal = orientation.attribute(u"refFrame") == "local";
        pose.getOrientation()->setRefFrame(isLocal ? IOrientation::LOCAL : IOrientation::GLOBAL);
        pose.getOrientation()->setQuaternion(readRotation(orientation));
        pose.setOrientationTimeLag(orientation[u"timeLagMicroSec"].number<std::int64_t>());
    }
}

void read(Node node, IFourCorners& corners) {
    if (const Node corner = node[u"topLeft"]) read(corner, *corners.getTopLeft());
    if (const Node corner = node[u"topRight"]) read(corner, *corners.getTopRight());
    if (const Node corner = node[u"bottomLeft"]) read(corner, *corners.getBottomLeft());
    if (const Node corner = node[u"bottomRight"]) read(corner, *corners.getBottomRight());
}

// The image coordinates and the locations are parallel lists, grown together by
// setNumberOfTiePoints and filled at the same index.
void read(Node node, ITiePointSet& points) {
    for (const Node& point : node.children(u"tiePoint")) {
        const int index = points.getNumberOfTiePoints();
        points.setNumberOfTiePoints(index + 1);
        const tnl_vector_2 pixel = point[u"imageCoord"].numbers<double, 2>();
        points.getImageCoord(index)->setCoordinates(pixel.x(), pixel.y());
        // Latitude, longitude and altitude are direct children of the tie point, so the point
        // itself is passed as the location.
        read(point, *points.getLocation(index));
    }
}

void read(Node node, IGeoRegistration& registration) {
    if (const Node range = node[u"slantRangeMeters"]) {
        registration.getSlantRange()->setMeters(range.number());
    }
    if (const Node part = node[u"imageCenter"]) read(part, *registration.getImageCenter());
    if (const Node part = node[u"fourCorners"]) read(part, *registration.getFourCorners());
    if (const Node part = node[u"tiePoints"]) read(part, *registration.getTiePoints());
}

// Getters are called only for parts that the document has, so that reading does not ask the model
// for the others.
void read(Node node, IImage& image) {
    image.setId(node.attribute(u"id"));
    if (const Node part = node[u"timeStamp"]) read(part, *image.getTimeStamp());
    if (const Node part = node[u"imageDimensions"]) read(part, *image.getImageDimensions());
    if (const Node part = node[u"fieldOfView"]) read(part, *image.getFieldOfView());
    if (const Node part = node[u"lensModel"]) read(part, *image.getLensModel());
    if (const Node part = node[u"sensorPose"]) read(part, *image.getSensorPose());
    if (const Node part = node[u"platformPose"]) read(part, *image.getPlatformPose());
    if (const Node part = node[u"geoRegistration"]) read(part, *image.getGeoRegistration());
}

}  // namespace

void readDocument(const xercesc::DOMElement& root, IMetadata& document) {
    if (root.getNodeName() != Name(u"mdxml")) return;
    for (const Node& image : Node(&root).children(u"imageMetadata")) {
        // Images are added by position and not looked up by id, so two with the same id stay two
        // images.
        const int index = document.getNumberOfImages();
        document.setNumberOfImages(index + 1);
        read(image, *document.getImage(index));
    }
}

}  // namespace Metadata
