#pragma once

#include <memory>

#include "quarnel/image/Image.h"
#include "quarnel/misb/vmti/VMTISet.h"

namespace quarnel::misb {

/// A small picture of a target (MISB ST 0903), embedded as a file or named by a URI. A received
/// file is decoded only on demand, and is passed on as it came.
class QUARNEL_API VChip : public VMTISet {
public:
    static constexpr unsigned char LOCAL_SET_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x03,
                                                        0x01, 0x01, 0x0E, 0x01, 0x03, 0x03,
                                                        0x13, 0x00, 0x00, 0x00};
    /// Tags of its items are below this.
    static constexpr unsigned int MAXIMUM_ITEMS = 4;

    enum LocalDataSetTagEnum : unsigned int {
        IMAGE_TYPE = 1,
        IMAGE_URI = 2,
        EMBEDDED_IMAGE = 3,
    };

    /// The texts are exactly "jpeg" and "png".
    enum ImageTypeEnum : unsigned int { OTHER = 0, JPEG = 1, PNG = 2 };

    VChip();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set);
    /// False for a present item that is empty, and for a picture whose type is not JPEG or PNG.
    bool encode(klv::LocalSet& set, Image::JPEGQualityEnum quality) const;
    bool copy(VChip& target) const;
    using MetadataSet::clear;
    void clear(LocalDataSetTagEnum tag) { clearItem(tag); }

    bool getImageType(ImageTypeEnum& value) const { return getMember(IMAGE_TYPE, _type, value); }
    bool getImageType(std::string& value) const { return get(IMAGE_TYPE, value); }
    /// A new type converts the embedded file. If that cannot be decoded the type stays, although a
    /// new text is taken.
    void setImageType(ImageTypeEnum type);
    void setImageType(const std::string& text);

    bool getImageURI(std::string& value) const { return get(IMAGE_URI, value); }
    bool setImageURI(const std::string& value) { return setText(IMAGE_URI, value); }

    /// A file without a type is tried as PNG and as JPEG.
    bool getImage(Image& image) const;
    /// Keeps a copy, which `encode` writes in the chip's type. False for an empty image.
    bool setImage(const Image& image);

    /// Needs the type. A picture that has not been written yet is encoded at the best quality.
    bool getEncodedImage(Buffer& file) const;
    /// Each takes all that `file` stores, whatever its read position.
    bool setEncodedImage(const Buffer& file, ImageTypeEnum type);
    bool setEncodedImage(const Buffer& file, std::string type);

private:
    struct Definition;

    // These expect the lock to be held.
    bool decodeFile(Image& image) const;
    bool encodePicture(Buffer& file, Image::JPEGQualityEnum quality) const;
    bool replaceFileByPicture();
    void storeType(ImageTypeEnum type, const std::string& text);

    ImageTypeEnum _type = OTHER;
    // The embedded image is held in either form, or in both.
    std::shared_ptr<const Image> _picture;
    mutable std::vector<std::uint8_t> _file;
};

}  // namespace quarnel::misb
