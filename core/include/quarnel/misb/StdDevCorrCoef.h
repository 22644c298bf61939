#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "quarnel/codecs/klv/FixedLengthPack.h"

namespace quarnel::misb {

/// The standard deviations and correlation coefficients of up to 65,536 values (MISB ST 1010). The
/// set that carries the pack says what its rows are, and how the deviations are coded. Pairs are
/// numbered along the rows of the upper triangle, or named by two rows in either order. Safe to
/// share between threads.
class QUARNEL_API StdDevCorrCoef {
public:
    static const codecs::klv::Key PACK_KEY;

    StdDevCorrCoef();

    static void getDefaultPackKey(unsigned char key[16]);
    void getPackKey(unsigned char key[16]) const;
    void setPackKey(const unsigned char key[16]);

    /// False, and left empty, for another key, a value that is cut short, and one whose absent
    /// pairs would fill more than 16 MiB.
    bool update(const codecs::klv::FixedLengthPack& pack);
    bool encode(codecs::klv::FixedLengthPack& pack) const;
    bool copy(StdDevCorrCoef& target) const;
    void clear();

    /// Starts a matrix of zero codes. With a bit vector, only pairs that were set are present.
    bool set(unsigned int size, unsigned char parseControl);
    /// Lengths are in bytes, up to 7.
    bool set(unsigned int size, unsigned char deviationLength, unsigned char coefficientLength,
             bool withBitVector);

    unsigned int getMatrixSize() const;
    /// The deviation length in bits 6 to 4, the bit vector flag in 3, the coefficient length below.
    unsigned char getParseControlByte() const;
    std::vector<unsigned char> getBitVector() const;

    bool getStandardDeviation(unsigned long long& code, unsigned int row) const;
    bool setStandardDeviation(unsigned long long code, unsigned int row);

    bool getCorrelationCoefficient(double& value, unsigned int pair) const;
    bool getCorrelationCoefficient(double& value, unsigned int row, unsigned int column) const;
    /// -1 to 1.
    bool setCorrelationCoefficient(double value, unsigned int pair);
    bool setCorrelationCoefficient(double value, unsigned int row, unsigned int column);
    /// False without a bit vector.
    bool clearCorellationCoefficient(unsigned int pair);
    bool clearCorellationCoefficient(unsigned int row, unsigned int column);

private:
    struct Contents {
        unsigned int size = 0;
        unsigned char parseControl = 0;
        std::vector<unsigned char> bitVector{};
        std::vector<unsigned char> deviations{};
        std::vector<unsigned char> coefficients{};  ///< With a place for each absent pair too.

        std::size_t deviationLength() const { return parseControl >> 4 & 7; }
        std::size_t coefficientLength() const { return parseControl & 7; }
        std::size_t pairCount() const { return std::size_t{size} * (size - 1) / 2; }
        std::size_t bitVectorLength() const;
        bool hasPlaceFor(std::size_t pair) const;
        bool isPresent(std::size_t pair) const;
        bool read(std::span<const std::uint8_t> value);
    };

    std::optional<unsigned int> pairOf(unsigned int row, unsigned int column) const;

    mutable std::mutex _mutex;
    codecs::klv::Key _key;
    Contents _contents;
};

}  // namespace quarnel::misb
