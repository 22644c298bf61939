#pragma once

#include <array>

#include "core/src/codecs/mpeg2/audio/ScaleFactorBands.h"
#include "libs/bytes/BitReader.h"

namespace quarnel::codecs::mpeg2 {

enum class BlockType { Normal, Start, Short, Stop };

/// How one channel of one layer III granule is coded (ISO/IEC 11172-3, 2.4.1.7; ISO/IEC 13818-3,
/// 2.4.1.7 and 2.4.3.2).
struct Granule {
    /// Reads its share of the side information. False for a forbidden block type.
    bool readSideInformation(bytes::BitReader& bits, const AudioFrameHeader& header);

    /// Reads the scale factors of an MPEG-1 frame. The groups of long bands whose bit is set in
    /// `scfsi` are not sent, but taken from `first`, the frame's first granule.
    void readScaleFactors(bytes::BitReader& bits, unsigned int scfsi, const Granule& first);

    /// Reads those of a half-rate frame, where intensity positions have a coding of their own.
    void readHalfRateScaleFactors(bytes::BitReader& bits, bool areIntensityPositions);

    BlockKind getBlockKind() const {
        if (blockType != BlockType::Short) return BlockKind::Long;
        return mixedBlock ? BlockKind::Mixed : BlockKind::Short;
    }

    unsigned int part23Length = 0;  ///< The bits of the scale factors and the lines.
    unsigned int bigValues = 0;     ///< The pairs of lines before the quadruples.
    int globalGain = 0;
    unsigned int scalefacCompress = 0;
    bool windowSwitching = false;
    BlockType blockType = BlockType::Normal;
    bool mixedBlock = false;
    std::array<unsigned int, 3> tableSelect{};
    std::array<unsigned int, 3> regionEnd{};  ///< The line at which each table's region ends.
    std::array<int, kShortWindows> subblockGain{};
    bool preflag = false;
    bool scalefacScale = false;
    unsigned int count1TableSelect = 0;

    std::span<const ScaleFactorBand> bands;
    /// For each of the bands, with the bits that it was coded in. The top bands have none.
    std::array<std::uint8_t, ScaleFactorBand::kMaxCount> scaleFactors{};
    std::array<std::uint8_t, ScaleFactorBand::kMaxCount> scaleFactorLengths{};
};

}  // namespace quarnel::codecs::mpeg2
