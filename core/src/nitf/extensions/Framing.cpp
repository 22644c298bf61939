#include "core/src/nitf/extensions/Framing.h"

namespace quarnel::nitf {
namespace {

constexpr unsigned int kTagWidth = 6;
constexpr unsigned int kLengthWidth = 5;

}  // namespace

std::string paddedTag(std::string tag) {
    tag.resize(kTagWidth, ' ');
    return tag;
}

void writeExtension(FieldWriter& out, const TaggedRecordExtension& extension) {
    Buffer buffer;
    std::string data;
    if (extension.getData(buffer)) buffer.read(data, buffer.getLength());
    out.bytes(paddedTag(extension.getIdentifier()));
    out.counted(data, kLengthWidth);
}

TaggedRecordExtension readExtension(FieldReader& in) {
    const std::string_view tag = in.text(kTagWidth);
    TaggedRecordExtension extension(std::string(tag.substr(0, tag.find('\0'))));
    Buffer data;
    if (data.write(std::string(in.counted(kLengthWidth))) < 0) in.fail();
    extension.set(data);
    return extension;
}

}  // namespace quarnel::nitf
