#pragma once

#include <array>
#include <cstdint>

#include "libs/bytes/BitReader.h"

namespace quarnel::codecs::mpeg2 {

class IDCT;

/// The weighting matrices and the scans (ISO/IEC 13818-2, 7.3 and 7.4.2.1), in the coefficient
/// order of one inverse DCT. Matrices that are read take effect only on `commit`, so that a header
/// group that turns out to be damaged changes nothing.
class QuantizerMatrices {
public:
    enum Kind { Intra, NonIntra, ChromaIntra, ChromaNonIntra, KindCount };
    using Matrix = std::uint8_t[64];

    explicit QuantizerMatrices(IDCT& idct);

    /// These start at the first load flag.
    void readFromSequenceHeader(bytes::BitReader& bits);
    void readFromExtension(bytes::BitReader& bits);
    void discard() { _isLoaded = {}; }
    void commit();

    /// Indexed by `Kind`.
    Matrix* current() { return _current; }
    const Matrix* current() const { return _current; }
    const std::uint8_t* scan(bool alternate) const {
        return (alternate ? _alternate : _zigzag).data();
    }

private:
    template <class NextWeight>
    void load(int kind, NextWeight next);

    std::array<std::uint8_t, 64> _zigzag;
    std::array<std::uint8_t, 64> _alternate;
    Matrix _current[KindCount] = {};
    Matrix _loaded[KindCount] = {};
    std::array<bool, KindCount> _isLoaded{};
};

}  // namespace quarnel::codecs::mpeg2
