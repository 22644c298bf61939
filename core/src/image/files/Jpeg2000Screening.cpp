// The boxes and marker segments are those of ISO/IEC 15444-1, annexes I and A.

#include "core/src/image/files/Jpeg2000Screening.h"

#include <algorithm>
#include <cmath>
#include <string_view>

namespace quarnel::imagefiles {
namespace {

using bytes::ByteReader;

enum Marker : std::uint16_t {
    kFirstWithoutSegment = 0xFF30,
    kLastWithoutSegment = 0xFF3F,
    kStartOfCodestream = 0xFF4F,
    kImageAndTileSize = 0xFF51,
    kCodingStyle = 0xFF52,
    kComponentCodingStyle = 0xFF53,
    kStartOfTilePart = 0xFF90,
    kStartOfData = 0xFF93,
    kEndOfCodestream = 0xFFD9,
};

/// Every tile-component, and every precinct, has a packet of at least a byte. So many more pass,
/// because a subsampled component has fewer precincts than are counted here.
constexpr double kSparePackets = 4096;

struct Box {
    std::string_view type;
    ByteReader contents;
};

/// The contents of a box that is cut off are what is left of them.
Box readBox(ByteReader& reader) {
    const std::size_t start = reader.position();
    std::uint64_t length = reader.u32();
    const std::string_view type = reader.text(4);
    if (length == 1) length = reader.u64();
    const std::uint64_t header = reader.position() - start;
    const std::uint64_t wanted = length < header ? reader.remaining() : length - header;
    return {type, reader.sub(std::min<std::uint64_t>(wanted, reader.remaining()))};
}

/// Each column of a palette becomes a whole component.
bool isWidePalette(Box box) {
    constexpr unsigned int kMostColumns = 4;
    return box.type == "pclr" && box.contents.skip(2) && box.contents.u8() > kMostColumns;
}

/// Empty if there is none, or if a wide palette precedes it.
ByteSpan findCodestream(ByteSpan file) {
    for (ByteReader reader(file); !reader.atEnd();) {
        Box box = readBox(reader);
        if (box.type == "jp2c") return file.subspan(reader.position() - box.contents.size());
        bool wide = isWidePalette(box);
        while (box.type == "jp2h" && !box.contents.atEnd()) {
            wide |= isWidePalette(readBox(box.contents));
        }
        if (wide) break;
    }
    return {};
}

ByteReader readSegment(ByteReader& reader) {
    return reader.sub(reader.u16() - std::size_t{2});
}

/// What the SIZ segment says, in numbers that may be multiplied freely.
struct Tiling {
    double tiles;
    double tileArea;
    unsigned int components;

    explicit Tiling(ByteReader segment) {
        segment.skip(2);  // the capabilities
        const double right = segment.u32(), bottom = segment.u32();
        const double left = segment.u32(), top = segment.u32();
        const double tileWidth = segment.u32(), tileHeight = segment.u32();
        const double firstLeft = segment.u32(), firstTop = segment.u32();
        components = segment.u16();
        tileArea = std::min(tileWidth, right - left) * std::min(tileHeight, bottom - top);
        tiles = std::ceil((right - firstLeft) / tileWidth) *
                std::ceil((bottom - firstTop) / tileHeight);
    }
};

/// About how many precincts a COD or COC segment gives one component of a tile.
double countPrecincts(Marker marker, ByteReader segment, const Tiling& tiling) {
    if (marker == kComponentCodingStyle) segment.skip(tiling.components <= 256 ? 1 : 2);
    const bool precinctsDefined = segment.u8() & 1;
    if (marker == kCodingStyle) {
        segment.skip(4);  // the progression, the layers and the colour transform
    }
    const int levels = segment.u8();
    segment.skip(4);  // the code-blocks and the wavelet
    double count = 0;
    for (int reduction = levels; precinctsDefined && reduction >= 0; --reduction) {
        const int exponents = segment.u8();
        count += std::ldexp(tiling.tileArea, -2 * reduction - (exponents & 15) - (exponents >> 4));
    }
    return count;
}

bool isPlausibleCodestream(ByteSpan codestream) {
    ByteReader reader(codestream);
    if (reader.u16() != kStartOfCodestream || reader.u16() != kImageAndTileSize) return false;
    const double packets = kSparePackets + static_cast<double>(codestream.size());
    const Tiling tiling(readSegment(reader));
    if (tiling.tiles * tiling.components > packets) return false;
    std::size_t tilePartEnd = 0;
    unsigned int tilesStarted = 0;
    while (!reader.atEnd()) {
        const std::size_t start = reader.position();
        const auto marker = Marker{reader.u16()};
        if (marker == kEndOfCodestream) break;
        if (marker >= kFirstWithoutSegment && marker <= kLastWithoutSegment) continue;
        if (marker == kStartOfData) {
            // A length of 0 means that the tile-part is the last.
            if (tilePartEnd < reader.position() || !reader.seek(tilePartEnd)) break;
            continue;
        }
        ByteReader segment = readSegment(reader);
        if (marker == kStartOfTilePart) {
            segment.skip(2);  // the tile's index
            tilePartEnd = start + segment.u32();
            if (segment.u8() == 0) ++tilesStarted;  // the number of the tile-part
        } else if ((marker == kCodingStyle || marker == kComponentCodingStyle) &&
                   countPrecincts(marker, segment, tiling) > packets) {
            return false;
        }
    }
    return tilesStarted >= tiling.tiles;
}

}  // namespace

bool isRawCodestream(ByteSpan file) {
    return ByteReader(file).peek() == kStartOfCodestream >> 8;
}

bool hasPlausibleStructure(ByteSpan file) {
    return isPlausibleCodestream(isRawCodestream(file) ? file : findCodestream(file));
}

}  // namespace quarnel::imagefiles
