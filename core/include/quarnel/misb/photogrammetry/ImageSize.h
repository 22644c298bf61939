#pragma once

#include "quarnel/misb/photogrammetry/KeyedPack.h"

namespace quarnel::misb::photogrammetry {

/// The size of the image and of its pixels. The deprecated form has a key of its own, no timestamp
/// and version, and one pixel size for both axes. `update` and `copy` carry the form along.
class QUARNEL_API ImageSize : public KeyedPack<ImageSize> {
public:
    ImageSize() = default;
    explicit ImageSize(bool deprecated) { setDeprecated(deprecated); }

    static void getDeprecatedKey(unsigned char key[16]) { copyKeyOf(DEPRECATED_LAYOUT, key); }
    static bool checkDeprecatedKey(const unsigned char key[16]) {
        return isKeyOf(DEPRECATED_LAYOUT, key);
    }

    bool isDeprecated() const;
    /// A change of form drops the value.
    void setDeprecated(bool deprecated);

    bool getImageRows(unsigned short& value) const { return get(IMAGE_ROWS, value); }
    bool setImageRows(unsigned short value) { return set(IMAGE_ROWS, value); }
    bool getImageColumns(unsigned short& value) const { return get(IMAGE_COLUMNS, value); }
    bool setImageColumns(unsigned short value) { return set(IMAGE_COLUMNS, value); }
    bool setImageSize(unsigned short rows, unsigned short columns) {
        return setFrom(IMAGE_ROWS, rows, columns);
    }

    /// 0.0001 to 0.1; in the current form only.
    bool getPixelSizeX(double& value) const { return get(PIXEL_SIZE_X, value); }
    bool setPixelSizeX(double value) { return set(PIXEL_SIZE_X, value); }
    bool getPixelSizeY(double& value) const { return get(PIXEL_SIZE_Y, value); }
    bool setPixelSizeY(double value) { return set(PIXEL_SIZE_Y, value); }
    bool setPixelSize(double x, double y) { return setFrom(PIXEL_SIZE_X, x, y); }

    /// 0.0001 to 0.1; in the deprecated form only.
    bool getPixelSize(double& value) const { return get(PIXEL_SIZE, value); }
    bool setPixelSize(double value) { return set(PIXEL_SIZE, value); }

private:
    friend KeyedPack;
    static const Layout LAYOUT;
    static const Layout DEPRECATED_LAYOUT;
    struct Definition;

    enum ElementEnum : unsigned int {
        IMAGE_ROWS,
        IMAGE_COLUMNS,
        PIXEL_SIZE_X,
        PIXEL_SIZE_Y,
        PIXEL_SIZE,
    };

    bool verifyCopy(const unsigned char* key) const override;
    bool verifyUpdate(const unsigned char* key) override;
};

}  // namespace quarnel::misb::photogrammetry
