/*
 * Holds an XML element in two parts: its attributes in the inherited `_values`, and its text in
 * `_picture`. The picture stays in text form, and the frame overloads of `getImage` and `setImage`
 * convert from and to that text. The MIME attribute links the two parts, because decoding a frame
 * depends on it. Attribute getters return false and leave their argument alone while nothing is
 * set.
 */
#pragma once

#include <optional>

#include "quarnel/codecs/cot/TypedElement.h"
#include "quarnel/image/Image.h"

namespace quarnel::codecs::cot {

/// "image": a picture that goes with the event. Writing needs the MIME type. Reading fails for an
/// element with more than one child node.
class QUARNEL_API Image : public TypedElement<Detail> {
public:
    Image();

    bool getMIME(std::string& value) const { return _values.get("mime", value); }
    // Changes the label only, not the stored text: after a switch from "image/jpeg" to another
    // type, the frame form of `getImage` returns false.
    bool setMIME(const std::string& value) { return _values.set("mime", value); }

    bool getMIMECSV(std::string& value) const { return _values.get("mimecsv", value); }
    bool setMIMECSV(const std::string& value) { return _values.set("mimecsv", value); }

    bool getType(std::string& value) const { return _values.get("type", value); }
    bool setType(const std::string& value) { return _values.set("type", value); }

    bool getSource(std::string& value) const { return _values.get("source", value); }
    bool setSource(const std::string& value) { return _values.set("source", value); }

    bool getURL(std::string& value) const { return _values.get("url", value); }
    bool setURL(const std::string& value) { return _values.set("url", value); }

    bool getReason(std::string& value) const { return _values.get("reason", value); }
    bool setReason(const std::string& value) { return _values.set("reason", value); }

    bool getQuality(std::string& value) const { return _values.get("quality", value); }
    bool setQuality(const std::string& value) { return _values.set("quality", value); }

    bool getGeoregistered(bool& value) const { return _values.get("georegistered", value); }
    bool setGeoregistered(bool value) { return _values.set("georegistered", value); }

    bool getAnalysis(bool& value) const { return _values.get("analysis", value); }
    bool setAnalysis(bool value) { return _values.set("analysis", value); }

    bool getResolution(double& value) const { return _values.get("resolution", value); }
    bool setResolution(double value) { return _values.set("resolution", value); }

    /// In [0, 360).
    bool getFieldOfView(double& value) const { return _values.get("fov", value); }
    bool setFieldOfView(double value) { return _values.set("fov", value); }

    /// In [0, 360).
    bool getNorth(double& value) const { return _values.get("north", value); }
    // Values are not wrapped into the range: -10 is refused rather than turned into 350, and the
    // earlier value stays.
    bool setNorth(double value) { return _values.set("north", value); }

    bool getSize(unsigned int& value) const { return _values.get("size", value); }
    bool setSize(unsigned int value) { return _values.set("size", value); }

    // Width and height are independent of the stored picture, so a caller that replaces the frame
    // has to update both.
    bool getWidth(unsigned int& value) const { return _values.get("width", value); }
    bool setWidth(unsigned int value) { return _values.set("width", value); }

    bool getHeight(unsigned int& value) const { return _values.get("height", value); }
    bool setHeight(unsigned int value) { return _values.set("height", value); }

    bool getBands(int& value) const { return _values.get("bands", value); }
    bool setBands(int value) { return _values.set("bands", value); }

    bool getVersion(double& value) const { return _values.get("version", value); }
    bool setVersion(double value) { return _values.set("version", value); }

    /// The element's text as it is.
    bool getImage(std::string& text) const;
    // The argument type picks the overload. The frame forms spell out `quarnel::Image` because
    // plain `Image` names this class here.
    bool setImage(const std::string& text);

    /// Decodes the text. False unless the MIME type is "image/jpeg".
    bool getImage(quarnel::Image& frame) const;
    /// Stores the frame as a JPEG file in base64, and sets the MIME type but not the dimensions.
    bool setImage(const quarnel::Image& frame);

private:
    // Covers the element's text, for which the attribute table has no place.
    bool readContent(const XmlElement& element) override;
    bool writeContent(XmlElement& element) const override;
    // Returns to the state of a new object, with no picture at all, rather than to an empty text.
    void clearContent() override { _picture.reset(); }

    // Being optional, it can tell an element without a picture from one whose text is empty.
    std::optional<std::string> _picture;
};

}  // namespace quarnel::codecs::cot
