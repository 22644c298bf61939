/*
 * Holds an image chip as an encoded file, as a decoded picture, or as both, and converts between
 * them only when asked. A received or given file discards the picture, and a new picture discards
 * the file. Where both exist, the file was produced from the picture by encode. A change of type
 * turns the file into a picture, so that it can be encoded anew. The private helpers expect the
 * caller to hold _mutex.
 */
#include "quarnel/misb/vmti/VChip.h"

#include "core/src/misb/items/Format.h"

namespace quarnel::misb {

using namespace items;

namespace {

std::string nameOf(VChip::ImageTypeEnum type) {
    if (type == VChip::JPEG) return "jpeg";
    return type == VChip::PNG ? "png" : "";
}

// The match is exact and case-sensitive: "jpeg" gives JPEG, while "JPEG" gives OTHER.
VChip::ImageTypeEnum typeNamed(const std::string& name) {
    if (name == nameOf(VChip::JPEG)) return VChip::JPEG;
    return name == nameOf(VChip::PNG) ? VChip::PNG : VChip::OTHER;
}

bool decodeAs(VChip::ImageTypeEnum type, ByteSpan file, Image& image) {
    Buffer buffer;
    if (file.empty() || !codecs::appendBytes(buffer, file)) return false;
    if (type == VChip::JPEG) return image.readJPEG(buffer, buffer.getLength());
    return type == VChip::PNG && image.readPNG(buffer);
}

}  // namespace

struct VChip::Definition {
    static constexpr Item kItems[] = {
        {IMAGE_URI, text()}, {IMAGE_TYPE, text()}, {EMBEDDED_IMAGE, opaque()}};

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = std::to_array(LOCAL_SET_KEY),
        .update = Format::Update::ReplacesIfAccepted,
    };
};

VChip::VChip() : VMTISet(Definition::kFormat) {}

void VChip::getDefaultLocalSetKey(unsigned char key[16]) {
    std::ranges::copy(LOCAL_SET_KEY, key);
}

bool VChip::update(const klv::LocalSet& set) {
    const Lock lock(_mutex);
    // A set that is not accepted leaves the type, the picture and the file as they were.
    if (!read(set)) return false;
    std::string typeName;
    _values.get(IMAGE_TYPE, typeName);
    _type = typeNamed(typeName);
    _picture.reset();
    _file = codecs::toBytes(_values.bytes(EMBEDDED_IMAGE));
    if (_values.has(EMBEDDED_IMAGE)) markPresent(EMBEDDED_IMAGE);  // the bytes are in `_file` now
    return true;
}

bool VChip::encode(klv::LocalSet& set, Image::JPEGQualityEnum quality) const {
    const Lock lock(_mutex);
    const auto add = [&](unsigned int tag, ByteSpan wire) {
        return !_values.has(tag) || set.add(tag, wire) == klv::LocalSet::SUCCESS;
    };
    if (!set.set(_localKey) || !add(IMAGE_URI, _values.bytes(IMAGE_URI)) ||
        !add(IMAGE_TYPE, _values.bytes(IMAGE_TYPE))) {
        return false;
    }
    // A picture is encoded on every call, since the quality may differ from the last one, and the
    // result is kept in _file for getEncodedImage. If the type is missing or is neither JPEG nor
    // PNG, the item goes out without bytes.
    if (_values.has(EMBEDDED_IMAGE) && _picture) {
        Buffer file;
        _file = encodePicture(file, quality) ? codecs::storedBytes(file) : Bytes();
    }
    return add(EMBEDDED_IMAGE, _file);
}

bool VChip::copy(VChip& target) const {
    return copyTo(target, [&] {
        target._type = _type;
        // Both chips share one picture. That works because a changed chip gets a new Image and the
        // shared one is not altered.
        target._picture = _picture;
        target._file = _file;
    });
}

void VChip::setImageType(ImageTypeEnum type) {
    const Lock lock(_mutex);
    if (_values.has(IMAGE_TYPE) && _type == type) return;
    // If the file cannot be decoded, the old type stays, as it still describes those bytes.
    if (replaceFileByPicture()) storeType(type, nameOf(type));
}

void VChip::setImageType(const std::string& text) {
    const Lock lock(_mutex);
    if (text.empty()) return _values.clear(IMAGE_TYPE);
    const ImageTypeEnum type = typeNamed(text);
    const bool hasType = _values.has(IMAGE_TYPE);
    // Text that names the current type needs no conversion, so the file is kept byte for byte.
    if ((hasType && _type == type) || replaceFileByPicture()) {
        storeType(type, text);
    } else if (hasType) {
        // The file could not be decoded, so only the text changes and _type goes on telling how to
        // read the bytes.
        storeType(_type, text);
    }
}

bool VChip::getImage(Image& image) const {
    const Lock lock(_mutex);
    if (!_values.has(EMBEDDED_IMAGE)) return false;
    return _picture ? _picture->copy(image) : decodeFile(image);
}

bool VChip::setImage(const Image& image) {
    auto picture = std::make_shared<Image>();
    // The copy is made before locking, and an empty image or a failed copy leaves the chip
    // unchanged.
    if (image.getSize() == Size() || !image.copy(*picture)) return false;
    const Lock lock(_mutex);
    _picture = std::move(picture);
    _file.clear();
    return markPresent(EMBEDDED_IMAGE);
}

bool VChip::getEncodedImage(Buffer& file) const {
    const Lock lock(_mutex);
    if (!_values.hasAll({IMAGE_TYPE, EMBEDDED_IMAGE})) return false;
    // An existing file is returned as it is, whatever its quality; the best quality applies only
    // when the picture has to be encoded here.
    return _file.empty() ? encodePicture(file, Image::QUALITY_BEST)
                         : codecs::appendBytes(file, _file);
}

bool VChip::setEncodedImage(const Buffer& file, ImageTypeEnum type) {
    return setEncodedImage(file, nameOf(type));
}

bool VChip::setEncodedImage(const Buffer& file, std::string type) {
    const Lock lock(_mutex);
    _file = codecs::storedBytes(file);
    _picture.reset();
    storeType(typeNamed(type), type);
    return markPresent(EMBEDDED_IMAGE);
}

bool VChip::decodeFile(Image& image) const {
    if (_values.has(IMAGE_TYPE)) return decodeAs(_type, _file, image);
    // Without a type the content decides: PNG is tried first, then JPEG.
    return decodeAs(PNG, _file, image) || decodeAs(JPEG, _file, image);
}

bool VChip::encodePicture(Buffer& file, Image::JPEGQualityEnum quality) const {
    if (!_picture || !_values.has(IMAGE_TYPE)) return false;
    if (_type == JPEG) return _picture->writeJPEG(file, quality);
    return _type == PNG && _picture->writePNG(file);
}

// After success no file bytes are left and any image is held as a picture. An existing picture is
// reused, which spares decoding a file that was made from it.
bool VChip::replaceFileByPicture() {
    if (!_values.has(EMBEDDED_IMAGE) || _file.empty()) return true;
    if (!_picture) {
        auto picture = std::make_shared<Image>();
        if (!decodeFile(*picture)) return false;
        _picture = std::move(picture);
    }
    _file.clear();
    return true;
}

void VChip::storeType(ImageTypeEnum type, const std::string& text) {
    _type = type;
    _values.set(IMAGE_TYPE, text);
}

}  // namespace quarnel::misb
