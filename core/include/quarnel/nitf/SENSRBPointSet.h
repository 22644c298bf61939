#pragma once

#include <string>
#include <vector>

#include "quarnel/nitf/SENSRBPoint6D.h"

namespace quarnel::nitf {

/// Points of one type; at first a blank type and one point. `SENSRB` writes a set of 1 to
/// `MAX_POINT_COUNT` points.
class QUARNEL_API SENSRBPointSet {
public:
    static constexpr unsigned int TYPE_LENGTH = 25;
    static constexpr unsigned int POINT_SET_COUNT_LENGTH = 2;
    static constexpr unsigned int POINT_COUNT_LENGTH = 3;
    static constexpr unsigned int MAX_POINT_COUNT = 999;

    std::string getType() const { return _type; }
    /// Exactly `TYPE_LENGTH` characters.
    bool setType(const std::string& text) {
        if (text.size() == TYPE_LENGTH) _type = text;
        return text.size() == TYPE_LENGTH;
    }

    unsigned int getPointCount() const { return static_cast<unsigned int>(_points.size()); }
    bool getPoint(SENSRBPoint6D& out, unsigned int index) const {
        if (index < _points.size()) out = _points[index];
        return index < _points.size();
    }
    std::vector<SENSRBPoint6D>& getPoints() { return _points; }
    const std::vector<SENSRBPoint6D>& getPoints() const { return _points; }

private:
    std::string _type = std::string(TYPE_LENGTH, ' ');
    std::vector<SENSRBPoint6D> _points = std::vector<SENSRBPoint6D>(1);
};

}  // namespace quarnel::nitf
