/*
 * Decodes the coefficients of a code-block, one pass over one bit-plane at a time, into the
 * caller's vector. First begin sizes and zeroes the state; then decodeSegment, called for the
 * segments in order, picks the arithmetic or the raw decoder, and decodePasses builds a Pass for
 * each coding pass. Contexts, column words and the pass count last from segment to segment, while
 * the bit decoder lasts for one segment and is handed from pass to pass by value.
 */
#include "core/src/codecs/jpeg2000/blocks/BlockDecoder.h"

#include <cstdlib>

#include "core/src/codecs/jpeg2000/blocks/BitDecoders.h"
#include "core/src/codecs/jpeg2000/blocks/Contexts.h"

namespace quarnel::codecs::jpeg2000 {

namespace {

// The highest plane is then 29, where a new value is 3 << 29 = 1610612736. Later refinements
// together add less than 1 << 29, so the sum stays below 2^31.
constexpr int kMaximumBitPlanes = 30;
constexpr int kStripeRows = 4;

enum PassType { kPropagation = 0, kRefinement = 1, kCleanup = 2 };

/// All that the contexts of one column of a stripe depend on:
///
///   bits  0-17  significance of 6 rows of 3: the column, its neighbours and a row above and below
///   bits 18-27  the rows that this plane's propagation pass has visited, spaced like `kOwnRows`
///   bits 32-49  the signs of those 6 rows of 3
///
/// So shifting by 3 for each row brings that row's neighbourhood to the bottom.
using Column = std::uint64_t;
constexpr Column kAnySignificant = (1 << 18) - 1;
constexpr Column kOwnRows = kSelf | kSelf << 3 | kSelf << 6 | kSelf << 9;
// Moves the own rows' bits 4, 7, 10 and 13 to 18, 21, 24 and 27. The cleanup pass clears these
// marks, so that the next plane starts without them.
constexpr int kVisitedShift = 14;
constexpr int kSignShift = 32;

}  // namespace

/// One pass over the block. It is a local copy of all that it needs, so that this can stay in
/// registers.
template <class Bits>
class BlockDecoder::Pass {
public:
    Pass(BlockDecoder& block, const Bits& bits, int plane)
        : _bits(bits),
          _block(block),
          _contexts(block._contexts.data()),
          _labels(kSignificanceContexts[block._orientation].data()),
          _width(block._width),
          _step(1 << plane),
          _causal(block._style & Header::BLOCK_CAUSAL) {}

    /// Returns the decoder as the pass leaves it.
    template <PassType Type>
    [[gnu::always_inline]] Bits run() {
        const std::ptrdiff_t height = _block._height;
        std::ptrdiff_t y = 0;
        for (; y + kStripeRows <= height; y += kStripeRows) runStripe<Type>(y, kStripeRows);
        if (y < height) runStripe<Type>(y, height - y);
        // The four symbols are decoded and dropped, which leaves the decoder behind them for the
        // next pass.
        if (Type == kCleanup && _block._style & Header::BLOCK_SEGMENTATION) {
            for (int i = 0; i < 4; ++i) decode(kUniformContext);
        }
        return _bits;
    }

private:
    template <PassType Type>
    [[gnu::always_inline]] void runStripe(std::ptrdiff_t y, int rows) {
        _column = &_block._columns[(y / kStripeRows + 1) * (_width + 2) + 1];
        _values = _block._coefficients + y * _width;
        for (const Column* end = _column + _width; _column != end; ++_column, ++_values) {
            // Marks from the column on the left are already in this word, as it is loaded only
            // now. Until it is stored again, changes to this column must go to _state.
            _state = *_column;
            if (Type == kPropagation) propagate(rows);
            if (Type == kRefinement) refine();
            if (Type == kCleanup) cleanUp(rows);
        }
    }

    /// D.3.1
    [[gnu::always_inline]] void propagate(int rows) {
        if (!(_state & kAnySignificant) || (_state & kOwnRows) == kOwnRows) return;
#pragma GCC unroll 4
        for (int row = 0; row < kStripeRows; ++row) {
            const unsigned int around = neighbourhood(row);
            if (row >= rows || around == 0 || around & kSelf) continue;
            if (decode(_labels[around])) becomeSignificant(row);
            _state |= Column{kSelf} << (kVisitedShift + 3 * row);
        }
        *_column = _state;
    }

    /// D.3.3
    [[gnu::always_inline]] void refine() {
        Column pending = _state & ~(_state >> kVisitedShift) & kOwnRows;
        for (; pending != 0; pending &= pending - 1) {
            const unsigned int shift = __builtin_ctzll(pending) - 4;
            int& value = _values[shift / 3 * _width];
            // A value that became significant one plane higher is 6 steps large; others are more.
            const bool refinedBefore = std::abs(value) >> 3 >= _step;
            const bool accompanied = _state >> shift & kNeighbourhood & ~kSelf;
            const int bit = decode(kFirstRefinementContext + 2 * refinedBefore +
                                   (accompanied & !refinedBefore));
            // Moves the magnitude to the middle of the chosen half. In plane 1 the step is 2: a
            // value of 12 becomes 14 for a 1 and 10 for a 0, and -12 becomes -14 or -10.
            value += (2 * (bit ^ (value < 0)) - 1) * _step;
        }
    }

    /// D.3.4
    [[gnu::always_inline]] void cleanUp(int rows) {
        Column pending = ~(_state | _state >> kVisitedShift) & kOwnRows;
        // Nothing in view means that no row was visited either, so one decision can speak for all
        // four rows, and the early return has nothing to store.
        if (rows == kStripeRows && !(_state & kAnySignificant)) {
            if (!decode(kRunContext)) return;
            int run = 2 * decode(kUniformContext);
            run += decode(kUniformContext);
            becomeSignificant(run);
            // Rows up to the new coefficient are settled. A run of 2 shifts by 9, which leaves
            // only bit 13, for row 3; a run of 3 leaves none.
            pending &= kOwnRows << 3 * (run + 1);
        }
        if (pending != 0) {
#pragma GCC unroll 4
            for (int row = 0; row < kStripeRows; ++row) {
                if (row >= rows || !(pending & kSelf << 3 * row)) continue;
                if (decode(_labels[neighbourhood(row)])) becomeSignificant(row);
            }
        }
        *_column = _state & ~(kOwnRows << kVisitedShift);
    }

    /// Decodes the sign (D.3.2), and tells all columns that have this coefficient in view.
    [[gnu::always_inline]] void becomeSignificant(int row) {
        const unsigned int entry =
            kSignContexts[signIndex(_state >> 3 * row, _state >> (kSignShift + 3 * row))];
        const unsigned int negative = decode(entry >> 1) ^ (Bits::kRaw ? 0 : entry & 1);
        _values[row * _width] = (3 - 6 * static_cast<int>(negative)) * _step;

        const Column mark = Column{negative} << kSignShift | 1;
        // The coefficient is the left neighbour for column[1] and the right one for column[-1].
        // The middle word is passed apart because that of the current column is in _state, not in
        // memory.
        const auto tell = [mark](Column* column, Column& middle, int seenInRow) {
            column[1] |= mark << 3 * seenInRow;
            middle |= mark << (3 * seenInRow + 1);
            column[-1] |= mark << (3 * seenInRow + 2);
        };
        tell(_column, _state, row + 1);
        Column* const above = _column - (_width + 2);
        Column* const below = _column + (_width + 2);
        // Row 0 is also the row below the upper stripe. In the causal style that stripe must not
        // see it.
        if (row == 0 && !_causal) tell(above, *above, kStripeRows + 1);
        if (row == kStripeRows - 1) tell(below, *below, 0);
    }

    unsigned int neighbourhood(int row) const {
        return _state >> 3 * row & kNeighbourhood;
    }
    [[gnu::always_inline]] unsigned int decode(unsigned int label) {
        return _bits.decode(_contexts[label]);
    }

    Bits _bits;
    BlockDecoder& _block;
    Context* _contexts;
    const std::uint8_t* _labels;
    std::ptrdiff_t _width;
    int _step;
    bool _causal;
    Column* _column = nullptr;
    int* _values = nullptr;
    Column _state = 0;
};

// Keeps a pointer into the vector, which must stay alive and unresized until the block's last
// segment. A refusal changes nothing.
bool BlockDecoder::begin(std::vector<int>& coefficients, const Size& size, int bitPlanes,
                         TilePartHeader::SubBandEnum orientation, unsigned char style) {
    if (bitPlanes > kMaximumBitPlanes) return false;
    _width = size.getWidth();
    _height = size.getHeight();
    coefficients.assign(_width * _height, 0);
    _coefficients = coefficients.data();
    // The border takes the marks written past the block's edges, so that no edge needs a test. A
    // block of 64 by 10 has 66 * (3 + 2) = 330 words.
    _columns.assign((_width + 2) * ((_height + kStripeRows - 1) / kStripeRows + 2), 0);
    _bitPlanes = bitPlanes;
    _passesDone = 0;
    _orientation = orientation;
    _style = style;
    resetContexts();
    return true;
}

/// Table D.7.
void BlockDecoder::resetContexts() {
    static_assert(std::tuple_size_v<decltype(_contexts)> == kContextCount);
    _contexts.fill(makeContext(0));
    _contexts[0] = makeContext(4);
    _contexts[kRunContext] = makeContext(3);
    _contexts[kUniformContext] = makeContext(46);
}

void BlockDecoder::decodeSegment(std::span<const std::uint8_t> data, unsigned int passes) {
    // The first pass decides for the whole segment, so raw and arithmetically coded passes must
    // not share one. After 10 passes, 12 % 3 = 0 is raw; after 12, 14 % 3 = 2 is a cleanup and is
    // not.
    const bool raw = _style & Header::BLOCK_BYPASS && _passesDone >= kPassesBeforeBypass &&
                     (_passesDone + kCleanup) % 3 != kCleanup;
    if (raw) {
        decodePasses(RawDecoder(data), passes);
    } else {
        decodePasses(MQDecoder(data), passes);
    }
}

template <class Bits>
void BlockDecoder::decodePasses(Bits bits, unsigned int passes) {
    for (; passes > 0; --passes, ++_passesDone) {
        const int position = _passesDone + kCleanup;  // The first plane has only that pass.
        // With 5 planes, the first pass has position 2 and plane 4; the second has position 3,
        // which starts plane 3.
        const int plane = _bitPlanes - 1 - position / 3;
        if (plane < 0) return;
        Pass<Bits> pass(*this, bits, plane);
        switch (position % 3) {
            case kPropagation: bits = pass.template run<kPropagation>(); break;
            case kRefinement: bits = pass.template run<kRefinement>(); break;
            default: bits = pass.template run<kCleanup>(); break;
        }
        if (!Bits::kRaw && _style & Header::BLOCK_RESET) resetContexts();
    }
}

}  // namespace quarnel::codecs::jpeg2000
