#pragma once

#include <FreeImage.h>

#include <iosfwd>
#include <optional>
#include <string>
#include <vector>

namespace quarnel::vision::sim {

/// The tags of one metadata model of a bitmap, which is borrowed. A getter gives nothing unless the
/// tag is there and of the getter's type.
class ImageTagReader {
public:
    ImageTagReader(FIBITMAP* bitmap, FREE_IMAGE_MDMODEL model) : _bitmap(bitmap), _model(model) {}

    std::optional<std::string> getString(const char* key) const;
    std::optional<char> getChar(const char* key) const;
    std::optional<int> getShort(const char* key) const;
    std::optional<double> getRational(const char* key) const;
    /// 0 / 0, which cameras write for a value they lack, ends the list, as any division by 0 does.
    std::vector<double> getRationals(const char* key) const;

    /// Writes the keys, one a line.
    void dump(std::ostream& stream) const;

private:
    template <class T>
    std::vector<T> getValues(const char* key, FREE_IMAGE_MDTYPE type) const;

    FIBITMAP* _bitmap;
    FREE_IMAGE_MDMODEL _model;
};

}  // namespace quarnel::vision::sim
