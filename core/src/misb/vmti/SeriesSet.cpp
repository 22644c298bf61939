/*
 * Keeps a series of packs as one byte string, with a BER length before the value of each pack,
 * next to a table of where the values start and how long they are. Reading a set and appending a
 * pack update both, lookups go through the table, and writing hands the bytes over as they are.
 * Whether there is a series at all is told by kSeriesTag in _values, not by the table. The helpers
 * that read and write take no lock, so their caller has to hold _mutex.
 */
#include "quarnel/misb/vmti/SeriesSet.h"

#include "core/src/misb/vmti/Members.h"

namespace quarnel::misb {

using namespace items;

unsigned int SeriesSet::countPacks() const {
    const Lock lock(_mutex);
    return _values.has(kSeriesTag) ? static_cast<unsigned int>(_series.packs.size()) : 0;
}

bool SeriesSet::findPack(const klv::Key& key, unsigned int index,
                         klv::FixedLengthPack& wire) const {
    const Lock lock(_mutex);
    if (!_values.has(kSeriesTag) || index >= _series.packs.size()) return false;
    const auto [offset, length] = _series.packs[index];
    return wire.set(key, ByteSpan(_series.bytes).subspan(offset, length));
}

bool SeriesSet::appendPack(ByteSpan value) {
    const Lock lock(_mutex);
    if (!_values.has(kSeriesTag)) _series = {};
    // Behind the remains of an ill-formed series no reader would find the new pack.
    const auto& packs = _series.packs;
    _series.bytes.resize(packs.empty() ? 0 : packs.back().offset + packs.back().length);

    klv::appendBerLength(_series.bytes, static_cast<std::uint32_t>(value.size()));
    // The size is taken after the length has been appended, so the offset is that of the first
    // value byte: 1 for a first pack behind a one-byte length.
    _series.packs.push_back({_series.bytes.size(), value.size()});
    bytes::ByteWriter(_series.bytes).bytes(value);
    return markPresent(kSeriesTag);
}

bool SeriesSet::readSeries(const klv::LocalSet& set) {
    _series.packs.clear();
    _values.clear(kSeriesTag);
    set.forEachItem([this](unsigned int tag, ByteSpan wire) {
        if (tag != kSeriesTag || _values.has(tag)) return;
        _series.bytes.assign(wire.begin(), wire.end());
        markPresent(tag);
    });
    if (!_values.has(kSeriesTag)) return true;

    bytes::ByteReader reader(_series.bytes);
    while (!reader.atEnd()) {
        const std::size_t length = klv::readBerLength(reader);
        const std::size_t offset = reader.position();
        if (reader.skip(length)) _series.packs.push_back({offset, length});
    }
    return reader.ok();
}

bool SeriesSet::writeSeries(klv::LocalSet& set) const {
    const bool hasBytes = _values.has(kSeriesTag) && !_series.bytes.empty();
    return !hasBytes || set.add(kSeriesTag, _series.bytes) == klv::LocalSet::SUCCESS;
}

bool SeriesSet::writeChecksum(klv::LocalSet& set) const {
    return _values.format().checksum.appendTo(set);
}

}  // namespace quarnel::misb
