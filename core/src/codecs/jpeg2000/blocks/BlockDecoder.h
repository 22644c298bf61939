#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "quarnel/codecs/jpeg2000/TilePartHeader.h"

namespace quarnel::codecs::jpeg2000 {

/// In the bypass style, the passes that are all arithmetically coded.
constexpr unsigned int kPassesBeforeBypass = 10;

/// Decodes the coding passes of one code-block after another (ISO/IEC 15444-1 Annex D).
class BlockDecoder {
public:
    /// Starts a block, whose doubled values will grow in `coefficients`, row by row. False for more
    /// bit-planes than an `int` holds.
    bool begin(std::vector<int>& coefficients, const Size& size, int bitPlanes,
               TilePartHeader::SubBandEnum orientation, unsigned char style);
    /// The block's next segment. Passes below the last bit-plane are ignored.
    void decodeSegment(std::span<const std::uint8_t> data, unsigned int passes);

private:
    template <class Bits>
    class Pass;

    template <class Bits>
    void decodePasses(Bits bits, unsigned int passes);
    void resetContexts();

    int* _coefficients = nullptr;
    std::ptrdiff_t _width = 0, _height = 0;
    int _bitPlanes = 0;
    unsigned int _passesDone = 0;
    TilePartHeader::SubBandEnum _orientation = TilePartHeader::LL;
    unsigned char _style = 0;
    std::array<std::uint64_t, 19> _contexts;
    /// A word for each column of each stripe of four rows, with a border of one all round.
    std::vector<std::uint64_t> _columns;
};

}  // namespace quarnel::codecs::jpeg2000
