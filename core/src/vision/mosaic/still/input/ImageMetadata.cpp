/*
 * Gathers an image's size, focal lengths, position and orientation from its sidecar, its EXIF tags
 * and text in its header. A complete sidecar settles the matter; otherwise the other sources run
 * one after another on the same record, each overwriting what it finds. Their order counts: later
 * values win, and the header text gives angles, which become focal lengths only with a size that
 * an earlier source has set. The result of a source says whether it was complete, so a false one
 * may still have left values in the record.
 */
#include "core/src/vision/mosaic/still/input/ImageMetadata.h"

#include <cmath>
#include <filesystem>

#include "core/src/base/files/File.h"
#include "core/src/base/text/TextScanner.h"
#include "core/src/vision/mosaic/metadata/Rotations.h"
#include "core/src/vision/mosaic/still/files/ImageHeader.h"
#include "core/src/vision/mosaic/still/input/ImageTagReader.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/gis/Geodesy.h"
#include "quarnel/vision/metadata/Metadata.h"

namespace quarnel::vision::sim {
namespace {

// Sends the parser's messages to the log. readXML also uses it to report a sidecar that doesn't
// fit its picture.
class ErrorHandler final : public Metadata::IErrorHandler {
public:
    void warning(const char* message) override { log(std::string("Warning: ") + message); }
    void error(const char* message) override { log(std::string("Error: ") + message); }

private:
    static void log(const std::string& text) { Logger::log("ImageMetadata", "readXML", text); }
};

/// Leaves the focal lengths alone unless the dimensions and both angles are sound.
void setFieldOfView(ImageMetadata& record, double widthDegrees, double heightDegrees) {
    const auto focalLength = [](int pixels, double degrees) {
        // Half the side over the tangent of half the angle: 4000 pixels across 90 degrees give
        // 2000 / tan(45°) = 2000.
        return (pixels / 2) / std::tan(ConversionUtilities::convertDegreesToRadians(degrees / 2));
    };
    const double x = focalLength(record.width, widthDegrees);
    const double y = focalLength(record.height, heightDegrees);
    // Put as a negated test so that NaN fails it too. An angle of 0 gives infinity, and an unknown
    // side of -1 is halved to 0 as an integer; both are turned down. The two lengths are set
    // together or not at all.
    if (!(x > 0 && y > 0 && std::isfinite(x + y))) return;
    record.focalLengthX = x;
    record.focalLengthY = y;
}

// The sidecar

/// The rotation from east, north and up to Earth-centred axes.
tnl_matrix_3x3 getRotationENUtoECEF(const gis::GeoCoordinate& place, const gis::Geodesy* geodesy) {
    Matrix<double> transform;
    const bool found = geodesy
                           ? geodesy->getTransformENUtoECEF(transform, place, gis::Geodesy::GEOID)
                           : gis::Geodesy::getTransformEllipsoidENUtoECEF(transform, place);
    // If no transform is found, the NaNs pass through the product in setOrientation, whose final
    // check then leaves the orientation unknown.
    tnl_matrix_3x3 rotation = tnl_not_a_number<tnl_matrix_3x3>();
    for (int i = 0; found && i < 9; ++i) rotation(i / 3, i % 3) = transform(i / 3, i % 3);
    return rotation;
}

// Needs the record's position for any frame but the local one, so the caller must set latitude,
// longitude and altitude first.
void setOrientation(ImageMetadata& record, const Metadata::IOrientation& orientation,
                    const gis::Geodesy* geodesy) {
    Metadata::Quaternion q = orientation.getQuaternion();
    if (orientation.getRefFrame() != Metadata::IOrientation::LOCAL) {
        // The right-hand factor applies first: it takes east, north and up to Earth-centred axes,
        // and the given rotation goes on from there to the camera.
        const gis::GeoCoordinate place(record.latitude, record.longitude, record.altitude);
        q = Metadata::fromDirectionCosines(Metadata::toDirectionCosines(q) *
                                           getRotationENUtoECEF(place, geodesy));
    }
    // A NaN or an infinity in any part spoils the sum, so one test covers all four.
    if (std::isfinite(q.a + q.b + q.c + q.d)) record.orientation = {q.a, q.b, q.c, q.d};
}

// EXIF

void readCamera(ImageMetadata& record, const ImageHeader& header) {
    record.camera = ImageTagReader(header.tags).getString(Tag::Model).value_or("");
}

// Tries the focal length for 35 mm film first, then the true one with the sensor's resolution.
// Both hold for the picture as the camera took it, so each is multiplied by the scale between that
// picture and this one. The record changes only on success.
bool readFocalLength(ImageMetadata& record, const ImageTagReader& main) {
    constexpr double kFilmLength = 36;  // millimetres, along the longer side of the picture
    constexpr int kInches = 2, kMillimetres = 4;
    const ImageTagReader tags = main.getDirectory(Tag::ExifDirectory);
    // Programs that scale, turn or crop a picture keep the tags of the camera's own. A crop often
    // leaves one side, which then tells the scale.
    int width = tags.getPixels(Tag::ExifImageWidth).value_or(0);
    int height = tags.getPixels(Tag::ExifImageHeight).value_or(0);
    // Unless both tags are usable, the picture counts as the camera's own and the scale is 1.
    if (width <= 0 || height <= 0) std::tie(width, height) = std::tie(record.width, record.height);
    // Sorting the sides lets a turned picture match: shorter is compared with shorter and longer
    // with longer.
    const auto [ownShorter, ownLonger] = std::minmax({width, height});
    const auto [shorter, longer] = std::minmax({record.width, record.height});
    // The larger ratio belongs to the side that was cropped less. From 4000 x 3000 to 2000 x 1125
    // the ratios are 0.375 and 0.5; the scale is 0.5, and the rest was cut off.
    const double scale = std::max(1.0 * shorter / ownShorter, 1.0 * longer / ownLonger);

    // A value of 0 is treated like a missing tag. Otherwise 24 mm on a longer side of 4000 pixels
    // gives 4000 / 36 * 24, about 2667 pixels.
    if (const int equivalent = tags.getShort(Tag::FocalLengthIn35mmFilm).value_or(0)) {
        record.focalLengthX = record.focalLengthY = scale * ownLonger / kFilmLength * equivalent;
        return true;
    }

    std::optional<int> unit = tags.getShort(Tag::FocalPlaneResolutionUnit);
    if (!unit) unit = main.getShort(Tag::ResolutionUnit);
    // This value is for centimetres. Without a unit in either directory, inches are assumed.
    double millimetresPerUnit = 10;
    if (unit.value_or(kInches) == kInches) millimetresPerUnit = 25.4;
    if (unit == kMillimetres) millimetresPerUnit = 1;
    // The focal length in the unit of the sensor's resolution: 8.8 mm are 0.88 cm, and at 4000
    // pixels per centimetre that makes 3520 pixels.
    const double length =
        scale * tags.getRational(Tag::FocalLength).value_or(0) / millimetresPerUnit;
    const double x = length * tags.getRational(Tag::FocalPlaneXResolution).value_or(0);
    const double y = length * tags.getRational(Tag::FocalPlaneYResolution).value_or(0);
    // Any missing tag was read as 0 and so ends up here.
    if (x == 0 || y == 0) return false;
    record.focalLengthX = x;
    record.focalLengthY = y;
    return true;
}

void readAngle(double& angle, const ImageTagReader& tags, Tag value, Tag reference, char negative) {
    const std::vector<double> parts = tags.getRationals(value);
    const std::optional<char> side = tags.getChar(reference);
    // Without a reference the hemisphere is unknown, so the angle is left as it was rather than
    // taken as positive.
    if (parts.size() < 3 || !side) return;
    // The parts 33, 30 and 36 with reference 'S' give -(33 + 0.5 + 0.01) = -33.51.
    angle = (side == negative ? -1 : 1) * (parts[0] + parts[1] / 60 + parts[2] / 3600);
}

// Text in the header

class HeaderText {
public:
    // Holds at most the first 8192 bytes of the file, binary data included. If the file is missing
    // or empty the text stays empty, and each lookup then fails without a special case.
    explicit HeaderText(const std::string& path) {
        constexpr std::size_t kLength = 8192;
        if (const files::File file = files::length(path) ? files::open(path, "r") : nullptr) {
            _text.resize(kLength);
            // The second resize cuts the buffer to the bytes that were really read, as a file may
            // be shorter.
            _text.resize(std::fread(_text.data(), 1, kLength, file.get()));
        }
    }

    /// The rest of the line that first holds `key`; empty if none does.
    TextScanner after(std::string_view key) const {
        const std::size_t start = _text.find(key);
        if (start == std::string::npos) return TextScanner("");
        const std::string_view rest = std::string_view(_text).substr(start + key.size());
        // Cut at the line's end, so that a key without a value can't pick up a number from the
        // next line.
        return TextScanner(rest.substr(0, rest.find('\n')));
    }

    /// "key = 12.5 deg"
    bool readSpaced(std::string_view key, double& value) const {
        TextScanner line = after(key);
        // The skipped word is the equals sign; whatever follows the number, such as a unit, is
        // ignored.
        return line.skipWord() && readFinite(line, value);
    }

    /// "key:12.5"
    bool readPlain(std::string_view key, double& value) const {
        TextScanner line = after(key);
        return line.expect(":") && readFinite(line, value);
    }

    /// "key:-12.30.15.5", in degrees, minutes and seconds.
    bool readAngle(std::string_view key, double& angle) const {
        TextScanner line = after(key);
        // The sign is looked up before the number is read, since "-0" read as an integer loses it:
        // "-0.30.0" has to give -0.5.
        const double sign = line.expect(":") && line.peek() == '-' ? -1 : 1;
        int degrees = 0, minutes = 0;
        double seconds = 0;
        if (!line.read(degrees) || !line.expect(".") || !line.read(minutes) || !line.expect(".") ||
            !readFinite(line, seconds)) {
            return false;
        }
        angle = sign * (std::abs(1.0 * degrees) + minutes / 60.0 + seconds / 3600);
        return true;
    }

private:
    // Writes to `value` only on success, so a failed lookup keeps what an earlier source found.
    static bool readFinite(TextScanner& line, double& value) {
        double found = 0;
        if (!line.read(found) || !std::isfinite(found)) return false;
        value = found;
        return true;
    }

    std::string _text;
};

/// Latitude, longitude and altitude.
std::optional<tnl_vector_3> readFix(const HeaderText& text, const std::string& prefix) {
    constexpr double kMetresPerUnit = 0.01;
    double latitude = 0, longitude = 0, gps = 0, barometric = 0;
    // The prefix picks the fix, as in "PrevLat" or "NextLat". One missing entry voids the whole
    // fix.
    if (!text.readAngle(prefix + "Lat", latitude) || !text.readAngle(prefix + "Lon", longitude) ||
        !text.readPlain(prefix + "GPSAlt", gps) || !text.readPlain(prefix + "BarAlt", barometric)) {
        return std::nullopt;
    }
    return tnl_vector_3(latitude, longitude, (barometric + gps) * kMetresPerUnit);
}

}  // namespace

std::string getSidecarPath(const std::string& imagePath) {
    // Only the extension is replaced, so "a.jpg" and "a.png" in one folder share the sidecar
    // "a.xml".
    return std::filesystem::path(imagePath).replace_extension(".xml");
}

bool ImageMetadata::read(const std::string& path, const gis::Geodesy* geodesy) {
    if (readXML(path, geodesy)) return true;
    // The results are joined with |= and not ||, so each source runs even after a complete one and
    // can add or replace values.
    bool complete = readEXIF(path);
    complete |= readTextTags(path);
    complete |= readTimedTextTags(path);
    return complete;
}

bool ImageMetadata::readXML(const std::string& path, const gis::Geodesy* geodesy) {
    const std::string sidecar = getSidecarPath(path);
    if (!FileUtilities::fileExists(sidecar)) return false;
    ErrorHandler handler;
    const auto document = Metadata::loadMetadata(sidecar.c_str(), &handler);
    // With several images in a document, nothing here would tell which one is meant.
    if (!document || document->getNumberOfImages() != 1) return false;
    Metadata::IImage& image = *document->getImage(0);

    const Metadata::IImageDimensions* dimensions = image.getImageDimensions();
    if (!dimensions || dimensions->getWidth() <= 0 || dimensions->getHeight() <= 0) return false;
    const std::optional<ImageHeader> header = loadImageHeader(path);
    // Checked before anything is written, so a sidecar that doesn't fit leaves no trace in the
    // record. If the header can't be loaded, the sidecar's own size stands.
    if (header &&
        (header->width != dimensions->getWidth() || header->height != dimensions->getHeight())) {
        handler.error((sidecar + " describes a picture of another size").c_str());
        return false;
    }
    if (header) readCamera(*this, *header);
    width = dimensions->getWidth();
    height = dimensions->getHeight();

    const Metadata::IFieldOfView* field = image.getFieldOfView();
    // From here on a false result leaves the size, and perhaps focal lengths, in the record. The
    // sources that read() tries next build on these.
    if (!field) return false;
    setFieldOfView(*this, field->getWidthDegrees(), field->getHeightDegrees());

    Metadata::IPose* pose = image.getSensorPose();
    if (!pose || !pose->getLocation()) return false;
    const Metadata::LatLonAlt place = pose->getLocation()->getCoordinates();
    if (!std::isfinite(place.latitude + place.longitude + place.altitude)) return false;
    latitude = place.latitude;
    longitude = place.longitude;
    altitude = place.altitude;
    // Comes after the position, which setOrientation uses for the local axes. An orientation is
    // optional: without one the sidecar still counts as complete.
    if (pose->getOrientation()) setOrientation(*this, *pose->getOrientation(), geodesy);
    return true;
}

bool ImageMetadata::readEXIF(const std::string& path) {
    const std::optional<ImageHeader> header = loadImageHeader(path);
    if (!header) return false;
    width = header->width;
    height = header->height;
    readCamera(*this, *header);
    const ImageTagReader main(header->tags);
    const bool foundFocalLength = readFocalLength(*this, main);

    const ImageTagReader gps = main.getDirectory(Tag::GPSDirectory);
    readAngle(latitude, gps, Tag::GPSLatitude, Tag::GPSLatitudeRef, 'S');
    readAngle(longitude, gps, Tag::GPSLongitude, Tag::GPSLongitudeRef, 'W');
    // What a receiver writes before its first fix.
    if (latitude == 0 && longitude == 0) latitude = longitude = kUnknown;
    // Inside this block `height` is the altitude and hides the picture's height.
    if (const std::optional<double> height = gps.getRational(Tag::GPSAltitude)) {
        // An odd reference means below the sea, or below the ellipsoid.
        altitude = gps.getByte(Tag::GPSAltitudeRef).value_or(0) % 2 == 1 ? -*height : *height;
    }
    // All three coordinates are needed, so a picture without an altitude is incomplete, though its
    // latitude and longitude stay in the record.
    return foundFocalLength && hasPosition();
}

bool ImageMetadata::readTextTags(const std::string& path) {
    const HeaderText text(path);
    bool complete = text.readSpaced("UAV Latitude", latitude);
    // Joined with &= so that each value is looked up even if one before it is missing.
    complete &= text.readSpaced("UAV Longitude", longitude);
    complete &= text.readSpaced("MSL Altitude", altitude);

    TextScanner line = text.after("FOV (degrees)");
    double across = 0, down = 0;
    // Expects two numbers with an "x" between them after one word, as in "= 60 x 45". If that
    // fails, the position found above stays in the record.
    if (!line.skipWord() || !line.read(across) || !line.expect("x") || !line.read(down)) {
        return false;
    }
    setFieldOfView(*this, across, down);
    return complete;
}

bool ImageMetadata::readTimedTextTags(const std::string& path) {
    const HeaderText text(path);
    const std::optional<tnl_vector_3> before = readFix(text, "Prev"), after = readFix(text, "Next");
    double toShutter = 0, toNextFix = 0;
    // Both fixes and both times are needed; otherwise the position found by earlier sources
    // stands.
    if (!before || !after || !text.readPlain("TimeToShutterMS", toShutter) ||
        !text.readPlain("TimeToGPSMS", toNextFix)) {
        return false;
    }
    // With the shutter at 50 ms and the next fix at 200 ms, the camera was a quarter of the way:
    // between altitudes of 100 and 104 m that is 101 m.
    const tnl_vector_3 place = *before + (*after - *before) * (toShutter / toNextFix);
    // Also catches a time of 0 to the next fix, where the division gives infinity or NaN.
    if (!place.allFinite()) return false;
    latitude = place[0];
    longitude = place[1];
    altitude = place[2];
    // Speaks for the position alone, as this source sets no focal length.
    return true;
}

}  // namespace quarnel::vision::sim
