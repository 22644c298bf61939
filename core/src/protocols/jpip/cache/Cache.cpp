/*
 * Stores the bins of one target, grouped by code stream, beside one set of metadata bins that
 * belongs to no code stream. All state sits in _contents behind _mutex, which each method takes
 * while it touches that state; snapshot() and replace() carry whole Contents across the lock.
 * Lookups go through find(), which get() and has() call with the lock held, and the named getters
 * and testers just fill in the arguments.
 */
#include "quarnel/protocols/jpip/Cache.h"

#include "core/src/protocols/jpip/cache/Bins.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::protocols::jpip {

Cache::Contents Cache::snapshot() const {
    const std::lock_guard lock(_mutex);
    return _contents;
}

void Cache::replace(Contents contents) {
    const std::lock_guard lock(_mutex);
    _contents = std::move(contents);
}

Cache& Cache::operator=(const Cache& other) {
    // The two locks are taken one after the other, never together, so caches assigned to each
    // other from two threads can't deadlock, and self-assignment works.
    replace(other.snapshot());
    return *this;
}

bool Cache::initialize(const std::string& host, const std::string& target) {
    // The new Contents hold no bins, so those of an earlier target are dropped.
    replace({true, host, target});
    return true;
}

bool Cache::isInitialized() const {
    const std::lock_guard lock(_mutex);
    return _contents.initialized;
}

std::string Cache::getHost() const {
    const std::lock_guard lock(_mutex);
    return _contents.host;
}

std::string Cache::getTarget() const {
    const std::lock_guard lock(_mutex);
    return _contents.target;
}

void Cache::clear() {
    // Host, target and the initialized mark stay, whereas reset() drops them too.
    const std::lock_guard lock(_mutex);
    _contents.codeStreams.clear();
    _contents.metadata.clear();
}

void Cache::clear(unsigned int codeStream) {
    const std::lock_guard lock(_mutex);
    _contents.codeStreams.erase(codeStream);
}

void Cache::reset() {
    replace({});
}

bool Cache::update(const Message& message) {
    const std::lock_guard lock(_mutex);
    // Metadata is kept outside the code streams, so the code stream index of the message plays no
    // part here.
    if (Bin::getTypeOfClass(message.getClassID()) == Bin::METADATA) {
        return updateBins(_contents.metadata, Bin::METADATA, message);
    }
    const auto [entry, isNew] = _contents.codeStreams.try_emplace(message.getCodeStreamIndex());
    const bool taken = entry->second.update(message);
    // An entry made just for a refused message would otherwise linger and be counted by
    // serialize().
    if (isNew && !taken) _contents.codeStreams.erase(entry);
    return taken;
}

std::string Cache::getModel(unsigned int codeStream) const {
    const std::lock_guard lock(_mutex);
    const auto found = _contents.codeStreams.find(codeStream);
    std::string model = found == _contents.codeStreams.end() ? "" : found->second.getModel();
    appendModel(model, 'M', _contents.metadata);
    return model;
}

// The caller must hold _mutex until it has finished with the pointer, since update() or clear()
// may change or destroy the bin. `codeStream` is ignored for metadata, and `id` for the main
// header.
const Bin* Cache::find(Bin::TypeEnum type, unsigned long long id, unsigned int codeStream) const {
    if (type == Bin::METADATA) return findBin(_contents.metadata, id);
    const auto found = _contents.codeStreams.find(codeStream);
    if (found == _contents.codeStreams.end()) return nullptr;
    const CodeStreamCache& bins = found->second;
    if (type == Bin::MAIN_HEADER) return bins.getMainHeaderDataBin();
    return type == Bin::TILE_HEADER ? bins.getTileHeaderDataBin(id) : bins.getPrecinctDataBin(id);
}

bool Cache::get(Buffer& data, Bin::TypeEnum type, unsigned long long id,
                unsigned int codeStream) const {
    const std::lock_guard lock(_mutex);
    const Bin* bin = find(type, id, codeStream);
    return bin && bin->getData(data);
}

bool Cache::has(Bin::TypeEnum type, unsigned long long id, unsigned int codeStream) const {
    const std::lock_guard lock(_mutex);
    const Bin* bin = find(type, id, codeStream);
    // Asks only for validity, whereas get() also needs bytes that start at offset 0.
    return bin && bin->isValid();
}

bool Cache::getMainHeaderDataBin(Buffer& data, unsigned int codeStream) const {
    return get(data, Bin::MAIN_HEADER, 0, codeStream);
}

bool Cache::getTileHeaderDataBin(Buffer& data, unsigned long long id,
                                 unsigned int codeStream) const {
    return get(data, Bin::TILE_HEADER, id, codeStream);
}

bool Cache::getPrecinctDataBin(Buffer& data, unsigned long long id, unsigned int codeStream) const {
    return get(data, Bin::PRECINCT, id, codeStream);
}

bool Cache::getMetadataBin(Buffer& data, unsigned long long id) const {
    return get(data, Bin::METADATA, id, 0);
}

bool Cache::hasMainHeaderDataBin(unsigned int codeStream) const {
    return has(Bin::MAIN_HEADER, 0, codeStream);
}

bool Cache::hasTileHeaderDataBin(unsigned long long id, unsigned int codeStream) const {
    return has(Bin::TILE_HEADER, id, codeStream);
}

bool Cache::hasPrecinctDataBin(unsigned long long id, unsigned int codeStream) const {
    return has(Bin::PRECINCT, id, codeStream);
}

bool Cache::hasMetadataBin(unsigned long long id) const {
    return has(Bin::METADATA, id, 0);
}

bool Cache::serialize(Serializer& serializer) const {
    const std::lock_guard lock(_mutex);
    // Bound by position, so the names must follow the order of the members in Contents.
    const auto& [initialized, host, target, codeStreams, metadata] = _contents;
    if (!initialized ||
        !serializer.serializeAll(host, target, static_cast<unsigned int>(codeStreams.size()))) {
        return false;
    }
    for (const auto& [index, bins] : codeStreams) {
        if (!serializer.serializeAll(index, bins)) return false;
    }
    return serializeBins(serializer, metadata);
}

bool Cache::deserialize(Deserializer& deserializer) {
    clear();
    // Everything is read into a local and moved in at the end, so other threads never see a
    // half-read cache. A failure leaves the old bins cleared but the earlier host and target in
    // place.
    Contents read{.initialized = true};
    unsigned int count = 0;
    if (!deserializer.deserializeAll(read.host, read.target, count)) return false;
    for (unsigned int index = 0; count > 0; --count) {
        if (!deserializer.deserialize(index) ||
            !read.codeStreams[index].deserialize(deserializer)) {
            return false;
        }
    }
    if (!deserializeBins(deserializer, read.metadata, Bin::METADATA)) return false;
    replace(std::move(read));
    return true;
}

}  // namespace quarnel::protocols::jpip
