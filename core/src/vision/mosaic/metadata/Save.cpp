/*
 * Writes a document as indented XML in the layout that the reader and the schema expect.
 * Constructing a DocumentWriter does all the work: it walks the images, picks a contents overload
 * by the type of each part and appends line after line to one string. The stack of open elements
 * supplies both the indentation and the closing tags, so each open needs its close. saveMetadata
 * passes the finished string to the file in one piece.
 */
#include "core/src/base/files/File.h"
#include "core/src/base/text/Format.h"
#include "core/src/base/xml/Escape.h"
#include "core/src/vision/mosaic/metadata/Rotations.h"
#include "core/src/vision/mosaic/metadata/Schema.h"
#include "libs/checks/Guarded.h"
#include "quarnel/vision/metadata/Metadata.h"

namespace Metadata {
namespace {

using quarnel::formatText;
namespace xml = quarnel::xml;

// The leading space lets results be joined to each other and set right after an element's name.
std::string attribute(const std::string& name, const std::string& value) {
    return ' ' + name + "=\"" + xml::escape(value, xml::Place::Attribute) + '"';
}

// Twenty significant digits are more than the 17 that bring any double back unchanged: 0.1 is
// written as 0.10000000000000000555. Values that are not finite need the spellings of xs:double,
// which printf does not give.
std::string exact(double value) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-INF" : "INF";
    return formatText("%.20g", value);
}

// Used for rotations only. The tolerance in fromImaginaryPart is set for these eleven decimals, so
// change them together.
std::string rounded(double value) {
    return std::isfinite(value) ? formatText("%.11f", value) : exact(value);
}

// Three numbers parted by spaces, as the schema's list type wants them.
std::string triple(const tnl_vector_3& v) {
    return rounded(v.x()) + ' ' + rounded(v.y()) + ' ' + rounded(v.z());
}

}  // namespace

/// Lays a document out with one element a line. Each `contents` writes what lies between the tags.
class DocumentWriter {
public:
    DocumentWriter(const IMetadata& document, int forms) : _forms(forms) {
        line(R"(<?xml version="1.0" encoding="UTF-8" standalone="no" ?>)");
        open("mdxml", attribute("version", kVersion) + attribute("xmlns", kNamespace));
        for (const auto& image : document._images) {
            // Empty slots in the list are skipped.
            if (image) element("imageMetadata", image, attribute("id", image->getId()));
        }
        close();
    }

    const std::string& text() const { return _text; }

private:
    // Two spaces for each open element.
    void line(const std::string& text) { _text.append(2 * _open.size(), ' ') += text + '\n'; }

    void open(const std::string& name, const std::string& attributes = "") {
        // The tag is written before the name is pushed, and close pops before it writes, so both
        // tags stand at the same depth.
        line('<' + name + attributes + '>');
        _open.push_back(name);
    }

    void close() {
        const std::string name = std::move(_open.back());
        _open.pop_back();
        line("</" + name + '>');
    }

    // The text is escaped here; the attributes must come from attribute(), which has already
    // escaped them.
    void value(const std::string& name, const std::string& text,
               const std::string& attributes = "") {
        line('<' + name + attributes + '>' + xml::escape(text) + "</" + name + '>');
    }

    /// Nothing for one that is absent.
    template <class Element>
    void element(const std::string& name, const std::unique_ptr<Element>& child,
                 const std::string& attributes = "") {
        if (!child) return;
        open(name, attributes);
        contents(*child);
        close();
    }

    // Passes the stored pointers and not the getters' results, so a part that is absent is left
    // out.
    void contents(const IImage& image) {
        element("timeStamp", image._timeStamp);
        element("imageDimensions", image._imageDimensions);
        element("fieldOfView", image._fieldOfView);
        element("lensModel", image._lensModel);
        element("sensorPose", image._sensorPose);
        element("platformPose", image._platformPose);
        element("geoRegistration", image._geoRegistration);
    }

    void contents(const ITimeStamp& stamp) {
        if (stamp._date) value("date", stamp._date->toString());
        if (stamp._time) value("time", stamp._time->toString());
        const auto microSec = static_cast<std::int64_t>(stamp._microSec);  // signed in the schema
        // Zero can be left out, since the reader takes a missing element as 0.
        if (microSec != 0) value("microSec", std::to_string(microSec));
    }

    void contents(const IImageDimensions& dimensions) {
        value("widthPixels", std::to_string(dimensions.getWidth()));
        value("heightPixels", std::to_string(dimensions.getHeight()));
    }

    void contents(const IFieldOfView& field) {
        value("widthDegrees", exact(field.getWidthDegrees()));
        value("heightDegrees", exact(field.getHeightDegrees()));
    }

    void contents(const ILensModel& lens) {
        // The schema fixes the order here: the name, then the parameters.
        value("modelName", lens.getModelName());
        open("parameters");
        for (int i = 0; i < lens.getNumberOfParameters(); ++i) {
            const auto [name, number] = lens.getParameter(i);
            value("parameter", exact(number), attribute("name", name));
        }
        close();
    }

    void contents(const IPose& pose) {
        if (pose._location) {
            open("location");
            contents(*pose._location);
            // The lag lies inside the location and after the coordinates, as the schema's sequence
            // demands. Without a location it is not written; the same goes for the orientation's.
            value("timeLagMicroSec", std::to_string(pose._locationTimeLag));
            close();
        }
        if (pose._orientation) {
            const bool isGlobal = pose._orientation->getRefFrame() == IOrientation::GLOBAL;
            open("orientation", attribute("refFrame", isGlobal ? "global" : "local"));
            contents(pose._orientation->getQuaternion());
            value("timeLagMicroSec", std::to_string(pose._orientationTimeLag));
            close();
        }
    }

    // The flags in _forms are tested one by one, and each that is set adds its own form. Matrix
    // and angles are worked out from the quaternion, the only form that the model stores.
    void contents(const Quaternion& rotation) {
        if (_forms & QUATERNION) value("quaternion", triple(toImaginaryPart(rotation)));
        if (_forms & ROTATION_MATRIX) {
            const tnl_matrix_3x3 cosines = toDirectionCosines(rotation);
            open("rotationMatrix3x3");
            // Rows of the transposed matrix, which readRotation puts back row by row.
            for (int row = 0; row < 3; ++row) value("row", triple(cosines.row(row)));
            close();
        }
        if (_forms & TAIT_BRYAN_ANGLES) {
            const TaitBryanAngles angles = toAngles(rotation);
            open("TaitBryanAngles");
            value("yaw", rounded(angles.yaw));
            value("pitch", rounded(angles.pitch));
            value("roll", rounded(angles.roll));
            close();
        }
    }

    // Writes no enclosing element, so that poses, corners, the image centre and tie points can
    // share it. A location read from Earth-centred coordinates comes out in this form too.
    void contents(const ILocation& location) {
        value("latitude", exact(location.getLatitude()));
        value("longitude", exact(location.getLongitude()));
        value("altitudeMeters", exact(location.getAltitude()));
    }

    void contents(const IGeoRegistration& registration) {
        if (registration._slantRange) {
            // A single number with no children, hence a value and not an element.
            value("slantRangeMeters", exact(registration._slantRange->getMeters()));
        }
        element("imageCenter", registration._imageCenter);
        element("fourCorners", registration._fourCorners);
        element("tiePoints", registration._tiePoints);
    }

    void contents(const IFourCorners& corners) {
        element("topLeft", corners._topLeft);
        element("topRight", corners._topRight);
        element("bottomLeft", corners._bottomLeft);
        element("bottomRight", corners._bottomRight);
    }

    void contents(const ITiePointSet& points) {
        for (std::size_t i = 0; i < points._locations.size(); ++i) {
            const auto& pixel = points._imageCoords[i];
            // A tie point needs both halves. Skipping one moves those after it to lower indices
            // when the file is loaded again.
            if (!pixel || !points._locations[i]) continue;
            open("tiePoint");
            // Pixel positions keep six decimals.
            value("imageCoord", formatText("%f %f", pixel->getX(), pixel->getY()));
            contents(*points._locations[i]);
            close();
        }
    }

    int _forms;
    std::vector<std::string> _open;  ///< The innermost element is the last.
    std::string _text;
};

std::shared_ptr<IMetadata> createMetadata() {
    return std::make_shared<IMetadata>();
}

bool saveMetadata(const char* path, const std::shared_ptr<IMetadata>& document, int forms) {
    return quarnel::checks::guarded([&] {
        // A null path or document gives false before any file is touched. The whole text is built
        // before writeAll is called, so a failure while building it leaves an existing file as it
        // was.
        return path && document &&
               quarnel::files::writeAll(path, DocumentWriter(*document, forms).text());
    });
}

}  // namespace Metadata
