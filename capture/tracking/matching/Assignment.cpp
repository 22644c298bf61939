/*
 * Finds the cheapest assignment by bringing in one row at a time. Each new row searches for the
 * cheapest chain of swaps that ends in a free column, then the prices are adjusted, and then the
 * matches along that chain are changed. The constructor does all the work, and the accessors read
 * the result from either side. A matrix with more rows than columns is solved transposed and read
 * from the column side.
 */
#include "capture/tracking/matching/Assignment.h"

#include <limits>

namespace Fenra {
namespace {

/// The Hungarian method by shortest augmenting paths (Jonker and Volgenant, 1987), for a matrix
/// with at least as many columns as rows.
class VHungarianMethod {
public:
    explicit VHungarianMethod(const tnl_matrix& costs)
        : m_Costs(costs),
          m_RowPrice(costs.rows()),
          m_ColumnPrice(costs.cols()),
          m_ColumnOfRow(costs.rows(), kUnassigned),
          m_RowOfColumn(costs.cols(), kUnassigned) {
        // After each turn, the rows so far have a column each, and cost minus both prices is zero
        // for matched pairs and not negative for the other columns of these rows. Prices must
        // change before Augment, because UpdatePrices needs the matches that the search went
        // through.
        for (int row = 0; row < costs.rows(); ++row) {
            const int freeColumn = FindPath(row);
            // With costs {1, 2} and {1, 4}, row 0 first takes column 0. Row 1 reaches column 0 at
            // 1 and, through row 0, column 1 at 2 instead of 4. Row 0 then moves to column 1 and
            // row 1 gets column 0, for a total of 3 rather than 5.
            UpdatePrices(row, m_Distance[freeColumn]);
            Augment(freeColumn);
        }
    }

    const std::vector<int>& ColumnOfRow() const { return m_ColumnOfRow; }
    const std::vector<int>& RowOfColumn() const { return m_RowOfColumn; }

private:
    /// Dijkstra's search over reduced costs, from `row` to the nearest free column.
    int FindPath(int row) {
        m_Distance.assign(m_Costs.cols(), std::numeric_limits<double>::infinity());
        m_ReachedFrom.assign(m_Costs.cols(), row);
        m_IsSettled.assign(m_Costs.cols(), false);
        // Each turn settles another column, and with no more rows than columns one is still free,
        // so the search ends.
        for (double reached = 0;;) {
            const int column = RelaxAndSettle(row, reached);
            if (IsFree(column)) return column;
            row = m_RowOfColumn[column];
            reached = m_Distance[column];
        }
    }

    int RelaxAndSettle(int row, double reached) {
        int nearest = kUnassigned;
        for (int column = 0; column < m_Costs.cols(); ++column) {
            if (m_IsSettled[column]) continue;
            const double distance =
                reached + m_Costs(row, column) - m_RowPrice[row] - m_ColumnPrice[column];
            if (distance < m_Distance[column]) {
                m_Distance[column] = distance;
                m_ReachedFrom[column] = row;
            }
            if (nearest == kUnassigned || IsBetter(column, nearest)) nearest = column;
        }
        m_IsSettled[nearest] = true;
        return nearest;
    }

    /// Most costs are equal in tracking, where preferring a free column ends the search early.
    bool IsBetter(int a, int b) const {
        return m_Distance[a] < m_Distance[b] ||
               (m_Distance[a] == m_Distance[b] && IsFree(a) && !IsFree(b));
    }
    bool IsFree(int column) const { return m_RowOfColumn[column] == kUnassigned; }

    void UpdatePrices(int row, double pathLength) {
        m_RowPrice[row] += pathLength;
        for (int column = 0; column < m_Costs.cols(); ++column) {
            // The free column that ends the path is settled too, but has no row yet to index a
            // price with.
            if (!m_IsSettled[column] || IsFree(column)) continue;
            const double slack = pathLength - m_Distance[column];
            m_RowPrice[m_RowOfColumn[column]] += slack;
            m_ColumnPrice[column] -= slack;
        }
    }

    void Augment(int column) {
        while (column != kUnassigned) {
            const int row = m_ReachedFrom[column];
            m_RowOfColumn[column] = row;
            // The swap stores the new column and yields the one that the row gives up, which needs
            // a new row next. The row that started the search gives up kUnassigned, which ends the
            // loop.
            std::swap(m_ColumnOfRow[row], column);
        }
    }

    const tnl_matrix& m_Costs;
    std::vector<double> m_RowPrice;
    std::vector<double> m_ColumnPrice;
    std::vector<int> m_ColumnOfRow;
    std::vector<int> m_RowOfColumn;

    // The present search, by column.
    std::vector<double> m_Distance;
    std::vector<int> m_ReachedFrom;
    std::vector<char> m_IsSettled;
};

}  // namespace

std::vector<int> SolveAssignment(const tnl_matrix& costs) {
    tnl_require(costs.allFinite());
    // The result is copied out before the temporary solver is destroyed. No rows give an empty
    // answer.
    if (costs.rows() <= costs.cols()) return VHungarianMethod(costs).ColumnOfRow();
    // The solver keeps a reference to its matrix, so the transposed one needs a name that outlives
    // it.
    const tnl_matrix transposed = costs.transpose();
    return VHungarianMethod(transposed).RowOfColumn();
}

}  // namespace Fenra
