/*
 * Describes the image size pack in its two forms, of which the deprecated one has a single pixel
 * size and no header. The pack's current key is the only record of the form in use. Resetting to
 * the other layout switches it, on request or when an update brings the other key.
 */
#include "quarnel/misb/photogrammetry/ImageSize.h"

#include "core/src/misb/photogrammetry/Layout.h"

namespace quarnel::misb::photogrammetry {

using namespace items;

struct ImageSize::Definition {
    // Steps of 2^-18 from 0.0001 up: 0.01 is coded as 0.0099 * 262144, about 2595.
    static constexpr Coding kPixelSize = imapb(2, {0.0001, 0.1}, 18);

    // clang-format off
    static constexpr Item kItems[] = {
        {IMAGE_ROWS,    unsignedInteger(2)},
        {IMAGE_COLUMNS, unsignedInteger(2)},
        {PIXEL_SIZE_X,  kPixelSize},
        {PIXEL_SIZE_Y,  kPixelSize},
    };
    static constexpr Item kDeprecatedItems[] = {
        {IMAGE_ROWS,    unsignedInteger(2)},
        {IMAGE_COLUMNS, unsignedInteger(2)},
        {PIXEL_SIZE,    kPixelSize},
    };
    // clang-format on
};

constinit const Layout ImageSize::LAYOUT{makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 02 02 01 00 00"),
                                         Definition::kItems};

// Three elements of 2 bytes and no header make 6 bytes, against 18 in the current form.
constinit const Layout ImageSize::DEPRECATED_LAYOUT{
    .key = makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 02 02 00 00 00"),
    .elements = Definition::kDeprecatedItems,
    .headerLength = 0,
};

bool ImageSize::isDeprecated() const {
    const Lock lock(_mutex);
    return checkDeprecatedKey(TruncationPack::getKey());
}

void ImageSize::setDeprecated(bool deprecated) {
    const Lock lock(_mutex);
    const Layout& layout = deprecated ? DEPRECATED_LAYOUT : LAYOUT;
    // Asking for the form already in use doesn't reset the pack.
    if (!isKeyOf(layout, TruncationPack::getKey())) reset(layout);
}

bool ImageSize::verifyCopy(const unsigned char* key) const {
    return checkKey(key) || checkDeprecatedKey(key);
}

bool ImageSize::verifyUpdate(const unsigned char* key) {
    if (!verifyCopy(key)) return false;
    // One of the two keys has matched by now, so the other case can only be the deprecated one.
    reset(checkKey(key) ? LAYOUT : DEPRECATED_LAYOUT);
    return true;
}

}  // namespace quarnel::misb::photogrammetry
