#pragma once

#include "quarnel/misb/vmti/VMTISet.h"

namespace quarnel::misb {

/// What `VMTIData` and `VTrack` share: a series of packs, followed by a checksum. The series stays
/// in its wire form, and a pack is decoded only when it is asked for.
///
/// Their `update` first clears, also for another key. It is false for an ill-formed series too, and
/// then keeps the other items and the packs before the fault.
class QUARNEL_API SeriesSet : public VMTISet {
public:
    /// As it was received; it is not verified.
    bool getChecksum(unsigned short& value) const { return get(kChecksumTag, value); }

protected:
    using VMTISet::VMTISet;
    ~SeriesSet() = default;

    // These take the lock.
    unsigned int countPacks() const;
    template <class Pack>
    bool getPack(Pack& pack, unsigned int index) const {
        klv::Key key;
        Pack::getDefaultPackKey(key.data());
        klv::FixedLengthPack wire;
        return findPack(key, index, wire) && pack.update(wire);
    }
    template <class Pack>
    bool addPack(const Pack& pack) {
        klv::FixedLengthPack wire;
        return pack.encode(wire) && appendPack(wire.getBytes());
    }

    // These expect the lock to be held, and follow the reading, writing or copying of the rest.
    bool readSeries(const klv::LocalSet& set);
    bool writeSeries(klv::LocalSet& set) const;
    bool writeChecksum(klv::LocalSet& set) const;
    void copySeries(SeriesSet& target) const { target._series = _series; }

private:
    static constexpr unsigned int kChecksumTag = 1;
    static constexpr unsigned int kSeriesTag = 101;

    struct Series {
        struct Extent {
            std::size_t offset;
            std::size_t length;
        };

        std::vector<std::uint8_t> bytes;
        std::vector<Extent> packs;
    };

    bool findPack(const klv::Key& key, unsigned int index, klv::FixedLengthPack& wire) const;
    bool appendPack(items::Values::View value);

    Series _series;
};

}  // namespace quarnel::misb
