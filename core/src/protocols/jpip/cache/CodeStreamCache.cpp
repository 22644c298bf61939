/*
 * Sorts the bins of one code stream by type: a single main header bin, and a map each for tile
 * headers, precincts and tiles. binsOf() picks the map for a message or a ready-made bin, and
 * merging is left to Bin. No lock is taken here, so shared use needs one outside, such as the one
 * in Cache.
 */
#include "quarnel/protocols/jpip/CodeStreamCache.h"

#include "core/src/protocols/jpip/cache/Bins.h"

namespace quarnel::protocols::jpip {

Bins* CodeStreamCache::binsOf(Bin::TypeEnum type) {
    switch (type) {
        case Bin::PRECINCT: return &_precincts;
        case Bin::TILE_HEADER: return &_tileHeaders;
        case Bin::TILE: return &_tiles;
        // The main header is a single bin and metadata belongs to Cache, so neither has a map to
        // return.
        default: return nullptr;
    }
}

bool CodeStreamCache::update(const Message& message) {
    const auto type = Bin::getTypeOfClass(message.getClassID());
    if (type == Bin::MAIN_HEADER) return _mainHeader.update(message);
    Bins* bins = type ? binsOf(*type) : nullptr;
    return bins && updateBins(*bins, *type, message);
}

bool CodeStreamCache::update(const Bin& bin) {
    // A bin given whole replaces the stored one, where a message would be merged into it. A main
    // header bin must carry identifier 0.
    if (bin.getType() == Bin::MAIN_HEADER) return bin.getID() == 0 && bin.copy(_mainHeader);
    Bins* bins = binsOf(bin.getType());
    return bins &&
           bin.copy(bins->try_emplace(bin.getID(), bin.getID(), bin.getType()).first->second);
}

std::string CodeStreamCache::getModel() const {
    // Only complete bins are listed, for example "Hm,H0,P3,T1".
    std::string model = _mainHeader.isComplete() ? "Hm" : "";
    appendModel(model, 'H', _tileHeaders);
    appendModel(model, 'P', _precincts);
    appendModel(model, 'T', _tiles);
    return model;
}

const Bin* CodeStreamCache::getTileHeaderDataBin(unsigned long long id) const {
    return findBin(_tileHeaders, id);
}

const Bin* CodeStreamCache::getPrecinctDataBin(unsigned long long id) const {
    return findBin(_precincts, id);
}

bool CodeStreamCache::serialize(Serializer& serializer) const {
    return _mainHeader.serialize(serializer) && serializeBins(serializer, _tileHeaders) &&
           serializeBins(serializer, _precincts) && serializeBins(serializer, _tiles);
}

bool CodeStreamCache::deserialize(Deserializer& deserializer) {
    clear();
    // The order of the parts must match serialize().
    const bool read = _mainHeader.deserialize(deserializer) &&
                      _mainHeader.getType() == Bin::MAIN_HEADER && _mainHeader.getID() == 0 &&
                      deserializeBins(deserializer, _tileHeaders, Bin::TILE_HEADER) &&
                      deserializeBins(deserializer, _precincts, Bin::PRECINCT) &&
                      deserializeBins(deserializer, _tiles, Bin::TILE);
    // deserializeBins() keeps what it read before it failed, so the remains are removed here.
    if (!read) clear();
    return read;
}

}  // namespace quarnel::protocols::jpip
