#pragma once

#include <array>
#include <string>

#include "quarnel/base/Size.h"
#include "quarnel/gis/Point.h"
#include "quarnel/nitf/TypedExtension.h"

namespace quarnel::nitf {

/// Ties the corners of a chip to those of the full image (STDI-0002). A new one is valid, and stays
/// so while its numbers fit their fields. A negative one is written, but not read. Parsing logs the
/// field at which it stops, and keeps those before it.
class QUARNEL_API ICHIPB : public TypedExtension {
public:
    static const std::string IDENTIFIER;
    static constexpr unsigned int RECORD_LENGTH = 224;
    static constexpr unsigned int XFRM_FLAG_LENGTH = 2;
    static constexpr unsigned int SCALE_FACTOR_LENGTH = 10;
    static constexpr unsigned int ANAMRPH_CORR_LENGTH = 2;
    static constexpr unsigned int SCANBLK_LENGTH = 2;
    static constexpr unsigned int POINT_LENGTH = 12;
    static constexpr unsigned int FI_ROW_LENGTH = 8;
    static constexpr unsigned int FI_COL_LENGTH = 8;

    enum PositionEnum : unsigned int {
        UPPER_LEFT = 0,
        UPPER_RIGHT = 1,
        LOWER_LEFT = 2,
        LOWER_RIGHT = 3
    };

    ICHIPB();
    using TaggedRecordExtension::operator=;

    bool getNonLinearTransformFlag() const { return _isNonLinear; }
    void setNonLinearTransformFlag(bool flag) { _isNonLinear = flag; }
    double getScaleFactor() const { return _scaleFactor; }
    /// Always true.
    bool setScaleFactor(double factor);
    bool getAnamorphicCorrection() const { return _isAnamorphic; }
    void setAnamorphicCorrection(bool flag) { _isAnamorphic = flag; }
    unsigned int getScanBlockNumber() const { return _scanBlock; }
    /// Below 100.
    bool setScanBlockNumber(unsigned int number);

    /// A point's x is its column, and its y its row.
    bool getOutputProductPoint(gis::Point& point, PositionEnum position) const {
        return position <= LOWER_RIGHT && assign(point, _productCorners[position]);
    }
    bool setOutputProductPoint(const gis::Point& point, PositionEnum position) {
        return position <= LOWER_RIGHT && assign(_productCorners[position], point);
    }
    bool getFullImagePoint(gis::Point& point, PositionEnum position) const {
        return position <= LOWER_RIGHT && assign(point, _imageCorners[position]);
    }
    bool setFullImagePoint(const gis::Point& point, PositionEnum position) {
        return position <= LOWER_RIGHT && assign(_imageCorners[position], point);
    }

    Size getFullImageSize() const { return _imageSize; }
    void setFullImageSize(const Size& size) { _imageSize = size; }

private:
    static bool assign(gis::Point& target, const gis::Point& source);

    void format(FieldWriter& out) const override;
    bool parse(FieldReader& in) override;

    bool _isNonLinear = true;
    double _scaleFactor = 1;
    bool _isAnamorphic = false;
    unsigned int _scanBlock = 0;
    std::array<gis::Point, 4> _productCorners;
    std::array<gis::Point, 4> _imageCorners;
    Size _imageSize;
};

}  // namespace quarnel::nitf
