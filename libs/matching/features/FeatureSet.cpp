/*
 * Holds features by index, along with optional words of data and descriptors for each. Both side
 * tables may be shorter than the feature list: they grow on first use, and an absent entry means
 * none. Descriptor bytes are carved one after another from chunks of fixed size, and a block for
 * each feature records where they lie. The descriptor length must be set before space is reserved,
 * as it fixes the spacing.
 */
#include "libs/matching/features/FeatureSet.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "libs/checks/Check.h"

namespace Tessel {

// Position (10.5, 4) on level 3 has scale 8 and becomes (84, 32) on level 0; the position on the
// level is kept beside it.
FeaturePoint FeaturePoint::onLevel(int level, float levelX, float levelY, float response) {
    const float scale = std::ldexp(1.0f, level);
    return {scale * levelX, scale * levelY, scale, response, level, levelX, levelY};
}

bool FeatureSet::checkIndex(int idx) const {
    return QUARNEL_CHECK_AS(idx >= 0 && idx < size(), "idx < size()");
}

// The range is not narrowed again when a feature is replaced or dropped, so it can be wider than
// the levels in use.
void FeatureSet::widenLevelRange(int level) {
    _minLevel = std::min(_minLevel, level);
    _maxLevel = std::max(_maxLevel, level);
}

void FeatureSet::resize(int count) {
    _features.resize(std::max(count, 0));
    // Both side tables are cut with the list, or features added later would inherit the entries of
    // dropped ones. The bytes in the chunks stay occupied.
    _featureData.resize(std::min(_featureData.size(), _features.size()));
    _blocks.resize(std::min(_blocks.size(), _features.size()));
}

void FeatureSet::addFeature(const FeaturePoint& point) {
    widenLevelRange(point.level);
    _features.push_back(point);
}

void FeatureSet::setFeature(int idx, const FeaturePoint& point) {
    if (!checkIndex(idx)) return;
    widenLevelRange(point.level);
    _features[idx] = point;
}

const FeaturePoint& FeatureSet::feature(int idx) const {
    // Static, so that the reference returned for a bad index stays valid.
    static constexpr FeaturePoint kNone;
    return checkIndex(idx) ? _features[idx] : kNone;
}

void FeatureSet::featuresAtLevel(int level, std::vector<int>& indices) const {
    indices.clear();
    for (int idx = 0; idx < size(); ++idx) {
        if (_features[idx].level == level) indices.push_back(idx);
    }
}

void FeatureSet::featuresWithDescriptorsAtLevel(int level, std::vector<int>& indices) const {
    featuresAtLevel(level, indices);
    std::erase_if(indices, [this](int idx) { return !hasDescriptors(idx); });
}

void FeatureSet::scaleUp(int levels) {
    const float factor = std::ldexp(1.0f, levels);
    // `levelX` and `levelY` stay, as the feature keeps its place on its own level. One level up
    // turns x = 20 with scale 2 into 40 with scale 4, and `levelX` is 10 both times.
    for (FeaturePoint& point : _features) {
        point.level += levels;
        point.x *= factor;
        point.y *= factor;
        point.scale *= factor;
    }
    _minLevel += levels;
    _maxLevel += levels;
}

void FeatureSet::scaleDown(int levels) {
    scaleUp(-levels);
    // Checked after the change, which is not undone on failure.
    QUARNEL_CHECK_AS(_minLevel >= 0, "m_minLevel >= 0");
}

void FeatureSet::setFeatureData(int idx, const std::vector<std::uint32_t>& data) {
    featureData(idx) = data;
}

std::vector<std::uint32_t>& FeatureSet::featureData(int idx) {
    // Emptied on each bad access, so that nothing written through an earlier one shows up.
    if (!checkIndex(idx)) return _noData = {};
    // Can move the table when features have been added, so don't hold an earlier reference across
    // another call.
    _featureData.resize(size());
    return _featureData[idx];
}

bool FeatureSet::hasFeatureData(int idx) const {
    // The test for an empty table comes first: a set without data answers false without reporting
    // a bad index.
    return !_featureData.empty() && checkIndex(idx) && idx < std::ssize(_featureData) &&
           !_featureData[idx].empty();
}

void FeatureSet::setDescriptorLength(int length) {
    if (!QUARNEL_CHECK_AS(length >= 0 && length <= kChunkSize,
                          "length >= 0 && length <= kChunkSize")) {
        return;
    }
    _descriptorLength = length;
    // Rounds up to a multiple of 16: a length of 49 takes 64 bytes, one of 64 also 64.
    _descriptorStride = (length + 15) / 16 * 16;
}

std::uint8_t* FeatureSet::setNumDescriptorsForFeature(int idx, int count) {
    // Multiplied in 64 bits, so that a huge count fails the check below instead of overflowing.
    const std::int64_t need = std::int64_t{count} * _descriptorStride;
    if (!checkIndex(idx) || !QUARNEL_CHECK_AS(!hasDescriptors(idx), "m_descriptorPtrs[idx] == 0") ||
        !QUARNEL_CHECK_AS(count >= 0 && need <= kChunkSize, "count >= 0 && need <= kChunkSize")) {
        return nullptr;
    }
    // A block never spans two chunks; when it does not fit, the rest of the current chunk stays
    // unused.
    if (_dataChunks.empty() || _chunkUsed + need > kChunkSize) {
        _dataChunks.emplace_back();
        _chunkUsed = 0;
    }
    _blocks.resize(size());
    // The stride is stored with the block, because a later length may change the common one. A
    // count of 0 leaves the feature free for another call.
    _blocks[idx] = {count, _descriptorStride, int(_dataChunks.size()) - 1, _chunkUsed};
    _chunkUsed += need;
    return _dataChunks.back().bytes.data() + _blocks[idx].offset;
}

int FeatureSet::numDescriptorsForFeature(int idx) const {
    return checkIndex(idx) && idx < std::ssize(_blocks) ? _blocks[idx].count : 0;
}

bool FeatureSet::hasDescriptors(int idx) const {
    return !_blocks.empty() && numDescriptorsForFeature(idx) != 0;
}

const std::uint8_t* FeatureSet::descriptor(int idx, int descriptorIdx) const {
    if (!checkIndex(idx) ||
        !QUARNEL_CHECK_AS(descriptorIdx >= 0 && descriptorIdx < numDescriptorsForFeature(idx),
                          "descriptorIdx < m_numDescriptors[idx]")) {
        return nullptr;
    }
    // Storage reserved for a shorter descriptor length does not hold one of today's.
    const Block& block = _blocks[idx];
    // After a change of length from 32 to 64, old blocks with stride 32 give null. The other way
    // round they can be read, in steps of their own stride.
    if (!QUARNEL_CHECK_AS(block.stride >= _descriptorStride, "m_descriptorPtrs[idx] != 0")) {
        return nullptr;
    }
    return _dataChunks[block.chunk].bytes.data() + block.offset + descriptorIdx * block.stride;
}

std::uint8_t* FeatureSet::descriptor(int idx, int descriptorIdx) {
    return const_cast<std::uint8_t*>(std::as_const(*this).descriptor(idx, descriptorIdx));
}

}  // namespace Tessel
