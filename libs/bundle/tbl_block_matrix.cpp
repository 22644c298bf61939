/*
 * Keeps small dense blocks back to back in chunks of doubles and makes them act as one large
 * matrix. While the structure is being built, append_block gives each new block its storage and
 * records the size of its block row and column. finalise then turns those sizes into the scalar
 * offsets that every product needs. The products and the Gram blocks go through for_each_block,
 * which hands its visitor a map of fixed size for listed shapes, and row_span and col_span take
 * their lengths from that type. The two writers read the block records directly.
 */
#include "libs/bundle/tbl_block_matrix.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <numeric>

#include "libs/bundle/tbl_pswriter.h"

namespace {

// Counted in doubles. Chunks double from here up to kChunkSize, so a small matrix stays small.
constexpr std::size_t kFirstChunkSize = 1024;

// A size of 0 means not yet learnt, which append_block tests for. The check comes first because a
// negative count would convert to a huge vector length.
std::vector<int> unknown_sizes(int count) {
    tnl_require(count >= 0);
    return std::vector<int>(count, 0);
}

/// The running sums of `sizes`, from 0 to the total.
std::vector<int> offsets_of(const std::vector<int>& sizes) {
    // A block row or column whose size was never learnt is still 0 here, so it makes finalise
    // throw.
    tnl_require(std::ranges::all_of(sizes, [](int size) { return size > 0; }));
    std::vector<int> offsets(sizes.size() + 1, 0);
    // Sizes {2, 3, 2} give {0, 2, 5, 7}: the extra last entry is the total, which finalise uses as
    // the matrix dimension.
    std::partial_sum(sizes.begin(), sizes.end(), offsets.begin() + 1);
    return offsets;
}

template <int Rows, int Cols>
auto map_values(const auto& block) {
    return Eigen::Map<const tnl_matrix_fixed<Rows, Cols>>(block.values, block.rows, block.cols);
}

/// The entries of `v` that meet the rows of the block `B`.
template <class Block>
auto row_span(auto& v, int first, const Block& B) {
    // The length is given twice because Eigen needs the run-time value when the block's type is
    // dynamic; for a fixed type the two must agree.
    return v.template segment<Block::RowsAtCompileTime>(first, B.rows());
}

template <class Block>
auto col_span(auto& v, int first, const Block& B) {
    return v.template segment<Block::ColsAtCompileTime>(first, B.cols());
}

/// sum += B^T weighted, where `weighted` is W B.
template <class Block>
void add_gram(tnl_matrix& sum, const Block& B, const typename Block::PlainObject& weighted) {
    using square = tnl_matrix_fixed<Block::ColsAtCompileTime, Block::ColsAtCompileTime>;
    // `sum` is viewed through its raw data, so it must already be a square of B's column count;
    // zero_used_columns sees to that.
    square::Map(sum.data(), B.cols(), B.cols()).noalias() += B.transpose().lazyProduct(weighted);
}

}  // namespace

tbl_block_matrix::tbl_block_matrix(int block_rows, int block_cols)
    : tbl_block_matrix(unknown_sizes(block_rows), unknown_sizes(block_cols)) {}

tbl_block_matrix::tbl_block_matrix(std::vector<int> row_sizes, std::vector<int> col_sizes)
    : _row_sizes(std::move(row_sizes)), _col_sizes(std::move(col_sizes)) {}

void tbl_block_matrix::resize_blocks(int count) {
    tnl_require(count >= 0);
    // This reserves the block records only; the values still get their chunks one by one.
    _blocks.reserve(count);
}

void tbl_block_matrix::append_block(int rows, int cols, int i, int j) {
    tnl_require_index(i, n_block_rows());
    tnl_require_index(j, n_block_cols());
    tnl_require(rows > 0 && cols > 0);
    // The cast comes before the product, so rows * cols can't overflow an int.
    _blocks.push_back({allocate(std::size_t(rows) * cols), rows, cols, i, j});
    if (_row_sizes[i] == 0) _row_sizes[i] = rows;
    if (_col_sizes[j] == 0) _col_sizes[j] = cols;
    // A mismatch is remembered rather than thrown here. If a block of 3 rows follows one of 2 in
    // the same block row, the size stays 2 and every later for_each_block throws.
    _shapes_agree = _shapes_agree && _row_sizes[i] == rows && _col_sizes[j] == cols;
}

// A chunk never grows past the capacity that it started with, so blocks never move.
double* tbl_block_matrix::allocate(std::size_t count) {
    if (_chunks.empty() || _chunks.back().size() + count > _chunks.back().capacity()) {
        const std::size_t grown = _chunks.empty() ? kFirstChunkSize : 2 * _chunks.back().capacity();
        // With 1020 of 1024 doubles used, a 2x6 block needs 12 and so opens a chunk of 2048.
        // Growing `_chunks` moves the inner vectors but not their buffers, so pointers in the
        // block records stay valid.
        _chunks.emplace_back().reserve(std::max(count, std::min<std::size_t>(grown, kChunkSize)));
    }
    std::vector<double>& chunk = _chunks.back();
    // The capacity was checked above, so this doesn't reallocate. It also fills the new doubles
    // with zero, on which reserve_block's promise rests.
    chunk.resize(chunk.size() + count);
    return chunk.data() + chunk.size() - count;
}

void tbl_block_matrix::finalise() {
    if (!_building) return;
    tnl_require(!_blocks.empty());
    // allocate gives an oversized block a chunk of its own; the limit is enforced only here.
    for (const auto& chunk : _chunks) tnl_require(chunk.size() <= kChunkSize);

    const std::vector<int> row_offsets = offsets_of(_row_sizes);
    const std::vector<int> col_offsets = offsets_of(_col_sizes);
    std::vector<bool> used(_col_sizes.size());
    for (block& b : _blocks) {
        b.first_row = row_offsets[b.block_row];
        b.first_col = col_offsets[b.block_col];
        // Each column is listed once, however many blocks it has. A column without blocks gets
        // this far only if its size was given to the constructor.
        if (!used[b.block_col]) _used_columns.push_back(b.block_col);
        used[b.block_col] = true;
    }
    _rows = row_offsets.back();
    _cols = col_offsets.back();
    _building = false;
}

template <class Visitor>
[[gnu::flatten]] void tbl_block_matrix::for_each_block(Visitor visit) const {
    // Offsets are meaningless before finalise, and segments would have the wrong length if shapes
    // disagreed, so both are ruled out once for all visitors.
    tnl_require(!_building && _shapes_agree);
    for (const block& b : _blocks) {
        if (b.rows == 2 && b.cols == 6) {
            visit(b, map_values<2, 6>(b));
        } else if (b.rows == 2 && b.cols == 4) {
            visit(b, map_values<2, 4>(b));
        } else if (b.rows == 4 && b.cols == 4) {
            visit(b, map_values<4, 4>(b));
        } else if (b.rows == 2 && b.cols == 3) {
            visit(b, map_values<2, 3>(b));
        } else if (b.rows == 3 && b.cols == 3) {
            visit(b, map_values<3, 3>(b));
        } else if (b.rows == 2 && b.cols == 9) {
            visit(b, map_values<2, 9>(b));
        } else if (b.rows == 2 && b.cols == 1) {
            visit(b, map_values<2, 1>(b));
        } else {
            // Any other shape gives the same result, with its sizes read at run time.
            visit(b, map_values<Eigen::Dynamic, Eigen::Dynamic>(b));
        }
    }
}

void tbl_block_matrix::do_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    // Blocks in one block row add to the same entries, so y has to start from zero. Since x is
    // read afterwards, the two must not overlap.
    y.setZero();
    for_each_block([x, y](const block& b, const auto& B) mutable {
        // A 2x6 block with first_row 4 and first_col 12 adds to y[4..5] from x[12..17].
        row_span(y, b.first_row, B).noalias() += B.lazyProduct(col_span(x, b.first_col, B));
    });
}

void tbl_block_matrix::do_transpose_mult(tnl_const_vector_view x, tnl_vector_view y) const {
    y.setZero();
    for_each_block([x, y](const block& b, const auto& B) mutable {
        col_span(y, b.first_col, B).noalias() +=
            B.transpose().lazyProduct(row_span(x, b.first_row, B));
    });
}

void tbl_block_matrix::zero_used_columns(tbl_diagonal_blocks& out) const {
    // Entries from an earlier call are kept by the resize, so a caller can reuse `out` and its
    // storage.
    tnl_require(out.empty() || out.size() == _col_sizes.size());
    out.resize(_col_sizes.size());
    for (const int j : _used_columns) out[j].setZero(_col_sizes[j], _col_sizes[j]);
}

void tbl_block_matrix::jtwj_diagonal_blocks(const tnl_vector& w, tbl_diagonal_blocks& out) const {
    tnl_require(w.size() == rows());
    zero_used_columns(out);
    for_each_block([&](const block& b, const auto& B) {
        add_gram(out[b.block_col], B, row_span(w, b.first_row, B).asDiagonal() * B);
    });
    for (const int j : _used_columns) {
        // Copies the upper triangle onto the lower, so rounding can't leave the result slightly
        // asymmetric. The parts read and written don't overlap.
        out[j].triangularView<Eigen::StrictlyLower>() = out[j].transpose();
    }
}

void tbl_block_matrix::jtwj_diagonal_blocks_2x2(const tnl_vector& d, const tnl_vector& e,
                                                tbl_diagonal_blocks& out) const {
    // e[k] couples rows k and k + 1, hence one entry fewer than d.
    tnl_require(d.size() == rows() && e.size() + 1 == rows());
    zero_used_columns(out);
    for_each_block([&]<class Block>(const block& b, const Block& B) {
        tnl_require(b.rows == 2);
        const int row = b.first_row;
        // The copy gives a dynamic block its size; both rows are then overwritten from the
        // untouched B. For d = {2, 3}, e = {1} and a column of ones, `weighted` is (3, 4) and the
        // Gram entry is 7.
        typename Block::PlainObject weighted = B;
        weighted.row(0) = d[row] * B.row(0) + e[row] * B.row(1);
        weighted.row(1) = e[row] * B.row(0) + d[row + 1] * B.row(1);
        add_gram(out[b.block_col], B, weighted);
    });
}

bool tbl_block_matrix::write_triplets(const std::string& file_name) const {
    std::ofstream file(file_name);
    file.imbue(std::locale::classic());
    file << _rows << ' ' << _cols << " 0\n";
    for (const block& b : _blocks) {
        for (int k = 0; k < b.rows * b.cols; ++k) {
            // A NaN fails this comparison and is therefore written out.
            if (std::abs(b.values[k]) <= 1e-15) continue;
            // Values lie row by row: in a block 6 wide, k = 8 is row 1, column 2, before the
            // offsets and the 1 are added.
            file << b.first_row + k / b.cols + 1 << ' ' << b.first_col + k % b.cols + 1 << ' '
                 << b.values[k] << '\n';
        }
    }
    // Flushing first brings out errors from buffered output; a file that failed to open also gives
    // false.
    return file.flush().good();
}

bool tbl_block_matrix::write_eps(const std::string& file_name) const {
    tbl_pswriter drawing;
    drawing.set_image_range(0, 0, _cols, _rows);
    drawing.set_paper(tbl_pswriter::a4, tbl_pswriter::portrait);
    drawing.open(file_name);
    for (const block& b : _blocks) {
        // Each block is one thick horizontal stroke. Two rows from first_row 4 give a middle of 5
        // and a width of 1.5, which leaves a gap to the next block.
        const float middle = b.first_row + 0.5f * b.rows;
        drawing.set_line_width(b.rows - 0.5f);
        drawing.line(b.first_col, middle, b.first_col + b.cols - 0.5f, middle);
    }
    return drawing.close();
}
