#pragma once

#include <vector>

#include "libs/bundle/tbl_block_matrix.h"

/// Solves a bundle adjustment's normal equations outright: it eliminates the points, and factors
/// the dense system of what remains (the Schur complement).
class tbl_schur_solver {
public:
    /// The blocks of `J` come in the order of their block rows, which have height 2. The solver
    /// borrows it, and reads its values at every `solve`.
    explicit tbl_schur_solver(const tbl_block_matrix& J);

    /// Solves H y = x, where H has the given diagonal `blocks` and is otherwise J^T W J, with one
    /// 2x2 of `weights` for each block row. Directions without curvature, such as a scene's free
    /// origin, are left out. False when H is indefinite, or too much would remain to be factored.
    bool solve(const std::vector<tnl_matrix_2x2>& weights, const tbl_diagonal_blocks& blocks,
               tnl_const_vector_view x, tnl_vector_view y);

private:
    using block = tbl_block_matrix::block;

    /// An eliminated block column.
    struct point {
        int column;
        std::vector<const block*> blocks;
        tnl_matrix_4x4 inverse;  ///< Of its diagonal block, padded with zeros.
    };
    /// A scalar column of one block that remains.
    struct entry {
        int index;  ///< In the reduced system.
        int block_col;
        tnl_vector_2 values;
    };
    /// The entries of H between one point and one remaining unknown.
    struct coupling {
        tnl_vector_4 values;
        int index;
    };

    void choose_points();
    void gather_row(int row);
    void add_remaining_terms(const std::vector<tnl_matrix_2x2>& weights);
    void gather_couplings(const point& p, const std::vector<tnl_matrix_2x2>& weights);
    void eliminate(const point& p, const tnl_vector_4& x, tnl_vector& right_side);
    void add_diagonal(const tbl_diagonal_blocks& blocks);

    const tbl_block_matrix& _J;
    std::vector<int> _row_starts;       ///< Into the blocks of J; one more than there are rows.
    std::vector<int> _first_unknowns;   ///< Of each block column, in x and y.
    std::vector<int> _reduced_offsets;  ///< Of each block column; -1 for the points.
    int _reduced_size = 0;
    std::vector<point> _points;

    std::vector<entry> _row;
    std::vector<coupling> _couplings;
    /// While it is built, a pair of unknowns may be entered on either side of the diagonal.
    Eigen::MatrixXd _reduced;
};
