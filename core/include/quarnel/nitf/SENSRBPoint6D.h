#pragma once

#include <string>

#include "quarnel/Export.h"

namespace quarnel::nitf {

/// A position in the image with its place on the ground. Each field is zeros at first, and takes
/// any text of exactly its width.
class QUARNEL_API SENSRBPoint6D {
public:
    static constexpr unsigned int ROW_COLUMN_LENGTH = 8;
    static constexpr unsigned int LATITUDE_LENGTH = 10;
    static constexpr unsigned int LONGITUDE_LENGTH = 11;
    static constexpr unsigned int ELEVATION_LENGTH = 6;
    static constexpr unsigned int RANGE_LENGTH = 8;

    std::string getRow() const { return _row; }
    bool setRow(const std::string& text) { return replace(_row, text); }
    std::string getColumn() const { return _column; }
    bool setColumn(const std::string& text) { return replace(_column, text); }
    std::string getLatitude() const { return _latitude; }
    bool setLatitude(const std::string& text) { return replace(_latitude, text); }
    std::string getLongitude() const { return _longitude; }
    bool setLongitude(const std::string& text) { return replace(_longitude, text); }
    std::string getElevation() const { return _elevation; }
    bool setElevation(const std::string& text) { return replace(_elevation, text); }
    std::string getRange() const { return _range; }
    bool setRange(const std::string& text) { return replace(_range, text); }

private:
    static bool replace(std::string& field, const std::string& text) {
        if (text.size() == field.size()) field = text;
        return field == text;
    }

    std::string _row = std::string(ROW_COLUMN_LENGTH, '0');
    std::string _column = std::string(ROW_COLUMN_LENGTH, '0');
    std::string _latitude = std::string(LATITUDE_LENGTH, '0');
    std::string _longitude = std::string(LONGITUDE_LENGTH, '0');
    std::string _elevation = std::string(ELEVATION_LENGTH, '0');
    std::string _range = std::string(RANGE_LENGTH, '0');
};

}  // namespace quarnel::nitf
