#include "quarnel/nitf/ICHIPB.h"

#include "core/src/nitf/fields/FieldStreams.h"
#include "core/src/nitf/fields/Patterns.h"
#include "quarnel/base/Logger.h"

namespace quarnel::nitf {
namespace {

constexpr char kTag[] = "ICHIPB";

using Corners = std::array<gis::Point, 4>;

/// A number without a sign, and the shape that a record must give it.
struct NumberField {
    unsigned int width;
    int decimals;
    std::string_view pattern;

    void write(FieldWriter& out, double value) const {
        out.text(formatFixed(value, width, decimals), width);
    }

    template <class Number>
    bool read(FieldReader& in, Number& value) const {
        const std::string_view text = in.text(width);
        if (!patterns::matches(text, {pattern})) return false;
        value = static_cast<Number>(*parseDecimal(text));
        return true;
    }
};

constexpr NumberField kFlag{ICHIPB::XFRM_FLAG_LENGTH, 0, "0[01]"};
constexpr NumberField kScale{ICHIPB::SCALE_FACTOR_LENGTH, 5, "####.#####"};
constexpr NumberField kScanBlock{ICHIPB::SCANBLK_LENGTH, 0, "##"};
constexpr NumberField kCoordinate{ICHIPB::POINT_LENGTH, 3, "########.###"};
constexpr NumberField kExtent{ICHIPB::FI_ROW_LENGTH, 0, "########"};

void writeCorners(FieldWriter& out, const Corners& corners) {
    for (const gis::Point& corner : corners) {
        kCoordinate.write(out, corner.getY());
        kCoordinate.write(out, corner.getX());
    }
}

/// All four or none.
bool readCorners(FieldReader& in, Corners& corners) {
    Corners read;
    for (gis::Point& corner : read) {
        double row = 0;
        double column = 0;
        if (!kCoordinate.read(in, row) || !kCoordinate.read(in, column)) return false;
        corner.set(column, row);
    }
    corners = read;
    return true;
}

bool readSize(FieldReader& in, Size& size) {
    unsigned int rows = 0;
    unsigned int columns = 0;
    if (!kExtent.read(in, rows) || !kExtent.read(in, columns)) return false;
    size.set(columns, rows);
    return true;
}

bool orLog(bool succeeded, const char* message) {
    if (!succeeded) Logger::log(kTag, "update", message);
    return succeeded;
}

}  // namespace

const std::string ICHIPB::IDENTIFIER = kTag;

ICHIPB::ICHIPB() : TypedExtension(kTag, RECORD_LENGTH, RECORD_LENGTH) {}

bool ICHIPB::setScaleFactor(double factor) {
    _scaleFactor = factor;
    return true;
}

bool ICHIPB::setScanBlockNumber(unsigned int number) {
    if (number >= 100) {
        Logger::log(kTag, "setScanBlockNumber", "Supplied parameter is out of range");
        return false;
    }
    _scanBlock = number;
    return true;
}

bool ICHIPB::assign(gis::Point& target, const gis::Point& source) {
    target = source;
    return true;
}

void ICHIPB::format(FieldWriter& out) const {
    kFlag.write(out, _isNonLinear);
    kScale.write(out, _scaleFactor);
    kFlag.write(out, _isAnamorphic);
    kScanBlock.write(out, _scanBlock);
    writeCorners(out, _productCorners);
    writeCorners(out, _imageCorners);
    kExtent.write(out, _imageSize.getHeight());
    kExtent.write(out, _imageSize.getWidth());
}

bool ICHIPB::parse(FieldReader& in) {
    return orLog(kFlag.read(in, _isNonLinear), "Could not parse transform flag field") &&
           orLog(kScale.read(in, _scaleFactor), "Could not parse scale factor field") &&
           orLog(kFlag.read(in, _isAnamorphic), "Could not parse anamorphic correction field") &&
           orLog(kScanBlock.read(in, _scanBlock), "Could not parse scan block number field") &&
           orLog(readCorners(in, _productCorners), "Could not validate output product fields") &&
           orLog(readCorners(in, _imageCorners), "Could not validate final image fields") &&
           orLog(readSize(in, _imageSize), "Could not parse final image row/col");
}

}  // namespace quarnel::nitf
