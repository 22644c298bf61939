/*
 * Writes a small MPEG-2 video bit by bit, with random choices wherever the syntax leaves room.
 * Writer goes down the layers of the format: write() emits the sequence and its pictures,
 * picture() the headers and slices, slice() the macroblocks, and these their vectors and
 * coefficients. All of them append to one bit writer and draw from one generator with a fixed
 * seed, so the order of calls determines the stream. The choices are bounded so that vectors,
 * skips and coefficient runs stay legal.
 */
#include "tests/support/media/RandomStream.h"

#include <string_view>

#include "libs/bytes/BitWriter.h"
#include "tests/support/Mutator.h"

namespace quarnel::test {
namespace {

// The values are the picture_coding_type codes, and picture() also counts with them: a type has as
// many prediction directions as its value exceeds I.
enum Type { I = 1, P = 2, B = 3 };
// These are the two-bit motion type codes. Code 2 means frame prediction in a frame picture but 16
// x 8 prediction in a field picture.
enum Motion { kField = 1, kFrameOr16x8 = 2, kDualPrime = 3 };

constexpr int kColumns = 10;
constexpr int kRows = 16;
/// This many intra macroblocks along each edge keep all vectors inside the picture.
constexpr int kBorder = 2;

class Writer {
public:
    explicit Writer(const RandomStreamRecipe& recipe) : _recipe(recipe) {}

    Bytes write() {
        startCode(0xB3)
            .write(12, 16 * kColumns)
            .write(12, 16 * kRows)
            .write(8, 0x23)
            .ones(29)
            .write(3, 0);
        startCode(0xB5).write(4, 1).write(8, 0x14).write(1, 0).write(2, _recipe.chromaFormat);
        _bits.write(16, 0).ones(1).write(16, 0);
        // Pictures stand in coding order, each with its display number: P 4 precedes B 2 and B 3,
        // which are predicted from it and from P 1.
        constexpr std::pair<Type, int> kFrames[] = {{I, 0}, {P, 1}, {P, 4}, {B, 2}, {B, 3}, {P, 5}};
        for (const auto& [type, number] : kFrames) {
            const bool topFirst = number % 2;
            if (_recipe.fieldPictures) {
                // Structure 1 is a top field, 2 a bottom field and 3 a whole frame. Field pictures
                // show their order by their sequence and must leave the top_field_first flag at 0.
                picture(type, number, topFirst ? 1 : 2, false);
                picture(type, number, topFirst ? 2 : 1, false);
            } else {
                picture(type, number, 3, topFirst);
            }
        }
        startCode(0xB7);
        return _stream;
    }

private:
    bytes::BitWriter& startCode(int code) { return _bits.alignToByte().write(32, 0x100 + code); }
    void code(std::string_view digits) {
        for (const char digit : digits) _bits.flag(digit == '1');
    }
    void randomBits(unsigned count) { _bits.write(count, _random.below(1 << count)); }

    void picture(Type type, int number, int structure, bool topFieldFirst) {
        startCode(0).write(10, number).write(3, type).ones(16);
        // Each direction gets the legacy vector fields of MPEG-1, fixed at 0 and 7 because MPEG-2
        // puts the real ranges in the extension below.
        for (int direction = I; direction < type; ++direction) code("0111");
        code("0");
        // 0x2121 sets f_code 2 horizontally and 1 vertically in both directions; vector() depends
        // on these for its number of residual bits.
        startCode(0xB5).write(4, 8).write(16, 0x2121).write(2, 0).write(2, structure);
        // The second flag, frame_pred_frame_dct, is off, so macroblocks of frame pictures must
        // state their motion type and dct_type.
        _bits.flag(topFieldFirst).flag(false).flag(_recipe.concealmentVectors).write(7, 0);
        if (_recipe.chromaFormat != 1 && type == P) {
            startCode(0xB5).write(4, 3).write(3, 0).flag(true);  // the chroma non-intra matrix
            for (int i = 0; i < 64; ++i) _bits.write(8, 8 + _random.below(40));
        }
        const int rows = _recipe.fieldPictures ? kRows / 2 : kRows;
        for (int row = 0; row < rows; ++row) {
            slice(type, row, row < kBorder || row >= rows - kBorder);
        }
    }

    void slice(Type type, int row, bool onBorder) {
        startCode(row + 1).write(5, 2 + _random.below(6)).flag(false);
        bool mayFollowWithSkip = false;
        for (int column = 0; column < kColumns; ++column) {
            // A slice may not skip its first or last macroblock, and a B picture may not skip one
            // right after an intra macroblock. The furthest column skipped is 7, which leaves
            // column 8 to be coded.
            const bool skips =
                mayFollowWithSkip && column < kColumns - kBorder && _random.below(4) == 0;
            // The address increment is 2 after a skip and 1 otherwise.
            code(skips ? "011" : "1");
            column += skips;
            const bool intra =
                type == I || onBorder || column < kBorder || column >= kColumns - kBorder;
            intra ? intraMacroblock(type) : predictedMacroblock(type);
            mayFollowWithSkip = !intra;
        }
    }

    void intraMacroblock(Type type) {
        code(type == I ? "1" : "00011");
        if (!_recipe.fieldPictures) randomBits(1);  // dct_type
        if (_recipe.concealmentVectors) {
            vector(_recipe.fieldPictures, false);
            code("1");
        }
        // Chroma formats 1, 2 and 3 add 2, 4 and 8 blocks to the four of luma, for 6, 8 or 12 in
        // total.
        for (int block = 0; block < 4 + (1 << _recipe.chromaFormat); ++block) {
            code(block < 4 ? "101" : "110");  // a DC difference of three bits
            randomBits(3);
            coefficients();
        }
    }

    void predictedMacroblock(Type type) {
        const int directions = type == B ? 1 + _random.below(2) : 1;
        code(type == P ? "1" : directions == 2 ? "11" : _random.below(2) ? "011" : "0011");
        // Dual prime, code 3, exists only in P pictures.
        const int motion = 1 + _random.below(type == P ? 3 : 2);
        _bits.write(2, motion);
        if (!_recipe.fieldPictures) randomBits(1);  // dct_type

        const bool selectsField =
            motion == kField || (motion == kFrameOr16x8 && _recipe.fieldPictures);
        // Field prediction in a frame and 16 x 8 prediction in a field each split the macroblock
        // in two, with a vector per part and direction.
        const int vectors = motion == (_recipe.fieldPictures ? kFrameOr16x8 : kField) ? 2 : 1;
        for (int i = 0; i < directions * vectors; ++i) vector(selectsField, motion == kDualPrime);

        code("01010");  // the four luma blocks and the first Cr
        int blocks = 5;
        // Formats 2 and 3 have 2 and 6 more chroma blocks, each with its own flag after the
        // pattern. `blocks` has to match the flags set, or the decoder would lose its place.
        for (int extra = 2; extra < 1 << _recipe.chromaFormat; ++extra) {
            const bool coded = _random.below(2);
            _bits.flag(coded);
            blocks += coded;
        }
        while (blocks-- > 0) coefficients();
    }

    void vector(bool selectsField, bool dualPrime) {
        constexpr std::string_view kMagnitudes[] = {"1", "01", "001", "0001", "0000011"};
        constexpr std::string_view kDualPrimeDeltas[] = {"0", "10", "11"};
        if (selectsField) randomBits(1);
        // Horizontal comes first, with a sign and one residual bit for f_code 2; vertical has the
        // sign alone. A zero code carries neither. The last code in the table stands for 7, so
        // horizontally with residual 1 it moves the vector by 6 * 2 + 1 + 1 = 14 half samples.
        for (const unsigned signAndResidual : {2, 1}) {
            // In frame pictures, field vectors have only half the vertical range and may not wrap.
            const bool staysSmall = signAndResidual == 1 && !_recipe.fieldPictures;
            const std::size_t magnitude = _random.below(staysSmall ? 2 : std::size(kMagnitudes));
            code(kMagnitudes[magnitude]);
            if (magnitude != 0) randomBits(signAndResidual);
            if (dualPrime) code(kDualPrimeDeltas[_random.below(3)]);
        }
    }

    void coefficients() {
        // Three runs of at most 7 and their levels reach 24 positions, or 25 after an intra DC,
        // well within the 64 of a block. An escaped level may not be 0, so levels start from 1.
        for (int i = 0; i < 3; ++i) {
            const int level = 1 + _random.below(9);
            code("000001");
            _bits.write(6, _random.below(8)).write(12, _random.below(2) ? level : -level);
        }
        code("10");
    }

    RandomStreamRecipe _recipe;
    Mutator _random{5};
    Bytes _stream;
    // Refers to `_stream`, which therefore has to be declared before it.
    bytes::BitWriter _bits{_stream};
};

}  // namespace

Bytes makeRandomStream(const RandomStreamRecipe& recipe) {
    return Writer(recipe).write();
}

}  // namespace quarnel::test
