/*
 * Finds the place in the local stream that matches what another receiver of the same stream has
 * seen. update() records a signature and an offset for each piece of media. One side sends its
 * latest signatures through getSynchronizationData(), and the other looks them up in its own
 * history with getOffset(). The history is shared under a mutex, which the public methods take and
 * signaturesBefore() expects to be held.
 */
#include "quarnel/strell/media/UDPSynchronizer.h"

#include <algorithm>
#include <numeric>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"

namespace quarnel::strell {

namespace {

constexpr unsigned int kSignedBytes = 1000;
constexpr std::size_t kHistoryLength = 2001;
constexpr int kMatchesNeeded = 3;

}  // namespace

void UDPSynchronizer::reset() {
    const std::lock_guard lock(_mutex);
    _history.clear();
}

void UDPSynchronizer::update(const unsigned char* data, unsigned int length,
                             unsigned long long offset) {
    // The signature is the plain sum of the leading bytes, so 1, 2 and 3 give 6. Different pieces
    // can share one, which is why a match needs several in order.
    const unsigned int signature = std::accumulate(data, data + std::min(length, kSignedBytes), 0u);
    const std::lock_guard lock(_mutex);
    if (_history.size() == kHistoryLength) _history.pop_front();
    _history.push_back({signature, offset});
}

// Writes the newest signatures, oldest of them first, and fails while the history is too short to
// fill the set.
bool UDPSynchronizer::getSynchronizationData(Buffer& data) const {
    const std::lock_guard lock(_mutex);
    if (_history.size() < Signatures().size()) return false;
    BufferSerializer serializer(&data);
    return std::ranges::all_of(signaturesBefore(_history.size()),
                               [&](unsigned int value) { return serializer.serialize(value); });
}

bool UDPSynchronizer::getOffset(Buffer& data, unsigned long long& offset) const {
    const std::lock_guard lock(_mutex);
    Signatures theirs{};
    if (_history.size() < theirs.size()) return false;
    BufferDeserializer deserializer(&data);
    for (unsigned int& signature : theirs) {
        if (!deserializer.deserialize(signature)) return false;
    }

    // The five oldest entries are never a candidate.
    for (std::size_t end = _history.size(); end > theirs.size(); --end) {
        if (const auto last = compareData(theirs, signaturesBefore(end))) {
            // The offset belongs to the last piece that both sides have seen, not to the end of
            // the window.
            offset = _history[end - theirs.size() + *last].offset;
            return true;
        }
    }
    return false;
}

// The end is exclusive and must be at least the size of the set, or the index would wrap below
// zero.
UDPSynchronizer::Signatures UDPSynchronizer::signaturesBefore(std::size_t end) const {
    Signatures signatures{};
    std::size_t index = end - signatures.size();
    for (unsigned int& signature : signatures) signature = _history[index++].signature;
    return signatures;
}

// Counts signatures that occur in both sets in the same order and returns the position in ours of
// the last one. For theirs 7 8 9 4 5 and ours 6 7 8 9 3, three match and the result is 3.
std::optional<std::size_t> UDPSynchronizer::compareData(const Signatures& theirs,
                                                        const Signatures& ours) {
    int matches = 0;
    auto unmatched = ours.begin();
    for (const unsigned int signature : theirs) {
        const auto found = std::find(unmatched, ours.end(), signature);
        // A piece that this side lost is skipped without moving the search position, so later ones
        // can still match.
        if (found == ours.end()) continue;
        ++matches;
        unmatched = found + 1;
    }
    if (matches < kMatchesNeeded) return std::nullopt;
    return unmatched - ours.begin() - 1;
}

}  // namespace quarnel::strell
