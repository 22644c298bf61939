#pragma once

#include <algorithm>
#include <cstdint>
#include <unordered_map>
#include <vector>

namespace Blob {

/// Where a blob is and how large, in pixels.
struct Footprint {
    float x;
    float y;
    float size;
};

/// Two blobs are the same when their distance and the difference of their sizes, as shares of the
/// larger size, are within these.
struct DuplicateRatios {
    double distance;
    double size;
};

/// A set of blobs that tells whether another repeats one of them by looking only nearby. A blob
/// with a number that is not finite repeats nothing.
class DuplicateGrid {
public:
    /// No blob that is added or asked about may exceed `largestSize`.
    DuplicateGrid(DuplicateRatios ratios, float largestSize);

    void Add(const Footprint& blob);
    bool Repeats(const Footprint& blob) const;

private:
    std::int64_t CellOf(float coordinate) const;
    bool AreSame(const Footprint& a, const Footprint& b) const;

    DuplicateRatios m_Ratios;
    double m_CellSide;
    std::unordered_map<std::int64_t, std::vector<Footprint>> m_Cells;
};

/// Keeps the strongest record of each blob. Leaves the black ones and then the white ones, each by
/// descending `strength`; of equals the earlier wins.
template <class Record, class FootprintOf>
void SuppressDuplicates(std::vector<Record>& records, DuplicateRatios ratios,
                        double Record::*strength, FootprintOf footprintOf) {
    std::ranges::stable_sort(records, [&](const Record& a, const Record& b) {
        return a.isBlack != b.isBlack ? a.isBlack : a.*strength > b.*strength;
    });
    float largest = 0;
    for (const Record& record : records) largest = std::max(largest, footprintOf(record).size);

    DuplicateGrid black(ratios, largest);
    DuplicateGrid white(ratios, largest);
    std::vector<Record> survivors;
    for (const Record& record : records) {
        DuplicateGrid& kept = record.isBlack ? black : white;
        if (kept.Repeats(footprintOf(record))) continue;
        kept.Add(footprintOf(record));
        survivors.push_back(record);
    }
    records = std::move(survivors);
}

}  // namespace Blob
