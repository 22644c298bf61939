/*
 * Stores the motion between pairs of frames as a plain list, in the order in which `add` was
 * called. Neither `add` nor `get` checks for repeated pairs or puts them in order, so an index
 * stays good until `assign` replaces the whole list.
 */
#pragma once

#include <vector>

#include "core/src/vision/mosaic/video/interfaces/Data.h"
#include "core/src/vision/mosaic/video/support/Homographies.h"
#include "core/src/vision/mosaic/video/support/NewOrNull.h"

namespace Tarrow {

class VTrackingData final : public ITrackingData {
public:
    struct Entry {
        Ticks first = 0;
        Ticks second = 0;
        Homography firstToSecond;  ///< In full-resolution pixels.

        bool operator==(const Entry&) const = default;
    };

    ITrackingData* clone() const override { return newOrNull<VTrackingData>(*this); }
    void release() override { delete this; }

    /// Copies `data` if it is of this class, and otherwise changes nothing.
    void assign(const ITrackingData* data) {
        // The cast also yields null for a null `data`, so that leaves the entries alone too.
        if (const auto* other = dynamic_cast<const VTrackingData*>(data)) *this = *other;
    }

    void add(Ticks first, Ticks second, const Homography& H) {
        _entries.push_back({first, second, H});
    }
    int getCount() const { return static_cast<int>(_entries.size()); }
    /// Throws std::out_of_range when there is no such entry.
    void get(int index, Ticks& first, Ticks& second, Homography& H) const {
        // A negative index becomes a huge unsigned one, so `at` throws for it as well, before any
        // output is written.
        const Entry& entry = _entries.at(index);
        first = entry.first;
        second = entry.second;
        H = entry.firstToSecond;
    }
    const std::vector<Entry>& getEntries() const { return _entries; }

private:
    std::vector<Entry> _entries;
};

}  // namespace Tarrow
