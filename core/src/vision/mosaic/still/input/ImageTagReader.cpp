#include "core/src/vision/mosaic/still/input/ImageTagReader.h"

#include <algorithm>
#include <cstdint>
#include <ostream>

namespace quarnel::vision::sim {
namespace {

template <class Values>
auto firstOf(const Values& values) {
    return values.empty() ? std::nullopt : std::optional(values.front());
}

}  // namespace

template <class T>
std::vector<T> ImageTagReader::getValues(const char* key, FREE_IMAGE_MDTYPE type) const {
    FITAG* tag = nullptr;
    if (!FreeImage_GetMetadata(_model, _bitmap, key, &tag) || FreeImage_GetTagType(tag) != type) {
        return {};
    }
    const auto* values = static_cast<const T*>(FreeImage_GetTagValue(tag));
    if (!values) return {};
    return {values, values + FreeImage_GetTagLength(tag) / sizeof(T)};
}

std::optional<std::string> ImageTagReader::getString(const char* key) const {
    const std::vector<char> text = getValues<char>(key, FIDT_ASCII);
    if (text.empty()) return std::nullopt;
    return std::string(text.begin(), std::ranges::find(text, '\0'));
}

std::optional<char> ImageTagReader::getChar(const char* key) const {
    return firstOf(getString(key).value_or(""));
}

std::optional<int> ImageTagReader::getShort(const char* key) const {
    return firstOf(getValues<std::uint16_t>(key, FIDT_SHORT));
}

std::optional<double> ImageTagReader::getRational(const char* key) const {
    return firstOf(getRationals(key));
}

std::vector<double> ImageTagReader::getRationals(const char* key) const {
    const std::vector<std::uint32_t> terms = getValues<std::uint32_t>(key, FIDT_RATIONAL);
    std::vector<double> values;
    for (std::size_t i = 0; i + 1 < terms.size() && terms[i + 1] != 0; i += 2) {
        values.push_back(static_cast<double>(terms[i]) / terms[i + 1]);
    }
    return values;
}

void ImageTagReader::dump(std::ostream& stream) const {
    FITAG* tag = nullptr;
    FIMETADATA* search = FreeImage_FindFirstMetadata(_model, _bitmap, &tag);
    if (!search) return;
    do {
        stream << FreeImage_GetTagKey(tag) << '\n';
    } while (FreeImage_FindNextMetadata(search, &tag));
    FreeImage_FindCloseMetadata(search);
}

}  // namespace quarnel::vision::sim
