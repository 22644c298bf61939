#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quarnel::vision::sim {

/// As the Exif standard numbers them.
enum class Tag : std::uint16_t {
    GPSLatitudeRef = 1,
    GPSLatitude = 2,
    GPSLongitudeRef = 3,
    GPSLongitude = 4,
    GPSAltitudeRef = 5,
    GPSAltitude = 6,
    Model = 0x0110,
    ResolutionUnit = 0x0128,
    ExifDirectory = 0x8769,
    GPSDirectory = 0x8825,
    FocalLength = 0x920A,
    ExifImageWidth = 0xA002,
    ExifImageHeight = 0xA003,
    FocalPlaneXResolution = 0xA20E,
    FocalPlaneYResolution = 0xA20F,
    FocalPlaneResolutionUnit = 0xA210,
    FocalLengthIn35mmFilm = 0xA405,
};

/// One directory of tags, in borrowed bytes that are laid out as a TIFF file. A getter gives
/// nothing unless the tag is there, is of the getter's type and lies within the bytes.
class ImageTagReader {
public:
    /// The main directory.
    explicit ImageTagReader(std::string_view bytes);
    /// The directory that a tag points to; empty if there is none.
    ImageTagReader getDirectory(Tag tag) const;

    std::optional<std::string> getString(Tag tag) const;
    std::optional<char> getChar(Tag tag) const;
    std::optional<int> getByte(Tag tag) const;
    std::optional<int> getShort(Tag tag) const;
    /// Of either type that the standard allows for them.
    std::optional<int> getPixels(Tag tag) const;
    std::optional<double> getRational(Tag tag) const;
    /// 0 / 0, which cameras write for a value they lack, ends the list, as any division by 0 does.
    std::vector<double> getRationals(Tag tag) const;

    /// Writes the numbers of the tags, one a line.
    void dump(std::ostream& stream) const;

private:
    /// 0 beyond the bytes.
    std::uint32_t readNumber(std::size_t offset, std::size_t width) const;
    /// Their offsets.
    std::vector<std::size_t> getEntries() const;
    /// The numbers that make up the values of a tag: `parts` of `width` bytes for each.
    std::vector<std::uint32_t> getNumbers(Tag tag, std::uint32_t type, std::size_t width,
                                          std::size_t parts = 1) const;

    std::string_view _bytes;
    std::size_t _directory = 0;  ///< Its offset; 0 for none.
};

}  // namespace quarnel::vision::sim
