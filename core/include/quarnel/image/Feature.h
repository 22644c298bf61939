#pragma once

#include <utility>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Serial.h"
#include "quarnel/base/Size.h"

namespace quarnel::vision {

/// A point-like structure in an image, at column u and row v, with the patch around it.
///
/// Size and scale are coupled: the patch is five scales wide.
class QUARNEL_API Feature : public Serial {
public:
    explicit Feature(unsigned int id = 0) : _id(id) {}
    Feature(double u, double v, const Size& size, unsigned int id = 0);

    unsigned int getID() const { return _id; }
    void setID(unsigned int id) { _id = id; }
    /// 1 for the detector's blobs, otherwise 0.
    unsigned int getType() const { return _type; }
    void setType(unsigned int type) { _type = type; }

    double getU() const { return _u; }
    void setU(double u) { _u = u; }
    double getV() const { return _v; }
    void setV(double v) { _v = v; }
    Point<double> getPosition() const { return {_u, _v}; }
    void setPosition(const Point<double>& position);

    double getScale() const { return _scale; }
    /// Also sets the width and the height.
    void setScale(double scale);
    unsigned int getWidth() const { return _size.getWidth(); }
    /// Also sets the scale.
    void setWidth(unsigned int width);
    unsigned int getHeight() const { return _size.getHeight(); }
    void setHeight(unsigned int height) { _size.setHeight(height); }
    Size getSize() const { return _size; }
    /// Also sets the scale, from the width.
    void setSize(const Size& size);

    double getOrientation() const { return _orientation; }
    void setOrientation(double orientation) { _orientation = orientation; }
    /// The strength of the detector's response.
    double getValue() const { return _value; }
    void setValue(double value) { _value = value; }
    int getContrastSign() const { return _contrastSign; }
    void setContrastSign(int sign) { _contrastSign = sign; }
    const std::vector<double>& getDescriptor() const { return _descriptor; }
    void setDescriptor(std::vector<double> descriptor) { _descriptor = std::move(descriptor); }

    bool isTracked() const { return _tracked; }
    void setTracked(bool tracked) { _tracked = tracked; }
    /// The mean absolute difference of the tracked patches, in grey levels.
    double getResidue() const { return _residue; }
    void setResidue(double residue) { _residue = residue; }

    /// The Euclidean distance between the descriptors; -1 if their lengths differ.
    double getDescriptorDistance(const Feature& other) const;
    /// The mean absolute difference of the descriptors; -1 if their lengths differ, and not a
    /// number if both are empty.
    double getDescriptorDifference(const Feature& other) const;
    double getPositionDistance(const Feature& other) const;

    bool serialize(Serializer& serializer) const override;
    bool deserialize(Deserializer& deserializer) override;

private:
    unsigned int _id = 0;
    double _u = 0;
    double _v = 0;
    bool _tracked = true;
    unsigned int _type = 0;
    double _scale = 0;
    double _orientation = 0;
    double _value = 0;
    int _contrastSign = 0;
    std::vector<double> _descriptor;
    Size _size;
    double _residue = 0;
};

}  // namespace quarnel::vision
