#pragma once

#include <cstdint>

namespace quarnel::codecs::mpeg2 {

/// The 8 x 8 inverse DCT in plain integer arithmetic, accurate to IEEE 1180. Coefficients lie
/// between -2048 and 2047, where the prepared scan tables put them; both transforms zero them.
class IDCT {
public:
    /// The `last` of a block whose only coded coefficient is the first.
    static constexpr int kOnlyDC = 129;

    virtual ~IDCT() = default;

    /// Changes two scans of 64 raster positions to the order that the transforms expect.
    virtual bool prepareScanTables(std::uint8_t* zigzag, std::uint8_t* alternate);
    /// Room for 64 coefficients, not initialised; null when memory is short.
    virtual std::int16_t* allocateBlock();
    virtual void deallocateBlock(std::int16_t* block);

    /// Stores the samples, clamped to 0..255.
    virtual void transformCopy(std::int16_t* block, std::uint8_t* destination, int stride);
    /// Adds the samples to the prediction in `destination`.
    virtual void transformAdd(int last, std::int16_t* block, std::uint8_t* destination, int stride);

protected:
    /// Whether all samples are equal. Half-way between two values they are not, as the bit
    /// that mismatch control sets in the last coefficient then tips them either way.
    static bool isFlat(int last, const std::int16_t* block) {
        return last == kOnlyDC && (block[0] & 7) != 4;
    }
    /// The value of the samples of a flat block, which it zeroes.
    static int takeFlatValue(std::int16_t* block) {
        const int value = (block[0] + 4) >> 3;
        block[0] = block[63] = 0;
        return value;
    }
};

/// The same on the processor's vector unit, with the coefficients in raster order.
class IntelIPPIDCT : public IDCT {
public:
    struct Kernels {
        void (*copy)(std::int16_t* block, std::uint8_t* destination, int stride);
        void (*add)(std::int16_t* block, std::uint8_t* destination, int stride);
        void (*addFlat)(int value, std::uint8_t* destination, int stride);
    };

    IntelIPPIDCT();

    bool prepareScanTables(std::uint8_t* zigzag, std::uint8_t* alternate) override;
    void transformCopy(std::int16_t* block, std::uint8_t* destination, int stride) override;
    void transformAdd(int last, std::int16_t* block, std::uint8_t* destination,
                      int stride) override;

private:
    Kernels _kernels;
};

class IDCTFactory {
public:
    virtual ~IDCTFactory() = default;

    /// The fastest implementation, for the caller to delete; null when memory is short.
    IDCT* allocate() const;
};

}  // namespace quarnel::codecs::mpeg2
