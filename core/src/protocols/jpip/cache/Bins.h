#pragma once

#include <map>
#include <string>

#include "quarnel/protocols/jpip/Bin.h"

namespace quarnel::protocols::jpip {

/// Data-bins of one type, by identifier.
using Bins = std::map<unsigned long long, Bin>;

const Bin* findBin(const Bins& bins, unsigned long long id);
/// A new bin is kept only if it takes the message.
bool updateBins(Bins& bins, Bin::TypeEnum type, const Message& message);
/// Adds an item for each complete bin to a cache model.
void appendModel(std::string& model, char letter, const Bins& bins);
bool serializeBins(Serializer& serializer, const Bins& bins);
bool deserializeBins(Deserializer& deserializer, Bins& bins, Bin::TypeEnum type);

}  // namespace quarnel::protocols::jpip
