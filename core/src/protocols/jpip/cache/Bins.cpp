/*
 * Handles maps of bins that share one type, for both Cache and CodeStreamCache. The serial form is
 * a count followed by that many bins, which serializeBins() writes in identifier order and
 * deserializeBins() reads back.
 */
#include "core/src/protocols/jpip/cache/Bins.h"

#include <algorithm>

#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::protocols::jpip {

const Bin* findBin(const Bins& bins, unsigned long long id) {
    const auto found = bins.find(id);
    return found == bins.end() ? nullptr : &found->second;
}

bool updateBins(Bins& bins, Bin::TypeEnum type, const Message& message) {
    const auto [entry, isNew] = bins.try_emplace(message.getBinID(), message.getBinID(), type);
    const bool taken = entry->second.update(message);
    if (isNew && !taken) bins.erase(entry);
    return taken;
}

void appendModel(std::string& model, char letter, const Bins& bins) {
    for (const auto& [id, bin] : bins) {
        if (!bin.isComplete()) continue;
        // The comma depends on what `model` already holds, so calls can be chained: "Hm" followed
        // by complete bins 0 and 3 under 'H' becomes "Hm,H0,H3".
        if (!model.empty()) model += ',';
        model += letter + std::to_string(id);
    }
}

bool serializeBins(Serializer& serializer, const Bins& bins) {
    return serializer.serialize(static_cast<unsigned int>(bins.size())) &&
           std::ranges::all_of(
               bins, [&](const auto& entry) { return entry.second.serialize(serializer); });
}

bool deserializeBins(Deserializer& deserializer, Bins& bins, Bin::TypeEnum type) {
    unsigned int count = 0;
    if (!deserializer.deserialize(count)) return false;
    for (Bin bin(0, type); count > 0; --count) {
        if (!bin.deserialize(deserializer) || bin.getType() != type) return false;
        // Copied rather than moved, since `bin` is reused in the next round. A repeated identifier
        // replaces the earlier bin.
        bins.insert_or_assign(bin.getID(), bin);
    }
    return true;
}

}  // namespace quarnel::protocols::jpip
