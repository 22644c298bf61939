#include "libs/matching/features/FeatureSet.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "libs/checks/Check.h"

namespace Tessel {

FeaturePoint FeaturePoint::onLevel(int level, float levelX, float levelY, float response) {
    const float scale = std::ldexp(1.0f, level);
    return {scale * levelX, scale * levelY, scale, response, level, levelX, levelY};
}

bool FeatureSet::checkIndex(int idx) const {
    return QUARNEL_CHECK_AS(idx >= 0 && idx < size(), "idx < size()");
}

void FeatureSet::widenLevelRange(int level) {
    m_minLevel = std::min(m_minLevel, level);
    m_maxLevel = std::max(m_maxLevel, level);
}

void FeatureSet::resize(int count) {
    m_features.resize(std::max(count, 0));
    m_featureData.resize(std::min(m_featureData.size(), m_features.size()));
    m_blocks.resize(std::min(m_blocks.size(), m_features.size()));
}

void FeatureSet::addFeature(const FeaturePoint& point) {
    widenLevelRange(point.level);
    m_features.push_back(point);
}

void FeatureSet::setFeature(int idx, const FeaturePoint& point) {
    if (!checkIndex(idx)) return;
    widenLevelRange(point.level);
    m_features[idx] = point;
}

const FeaturePoint& FeatureSet::feature(int idx) const {
    static constexpr FeaturePoint kNone;
    return checkIndex(idx) ? m_features[idx] : kNone;
}

void FeatureSet::featuresAtLevel(int level, std::vector<int>& indices) const {
    indices.clear();
    for (int idx = 0; idx < size(); ++idx) {
        if (m_features[idx].level == level) indices.push_back(idx);
    }
}

void FeatureSet::featuresWithDescriptorsAtLevel(int level, std::vector<int>& indices) const {
    featuresAtLevel(level, indices);
    std::erase_if(indices, [this](int idx) { return !hasDescriptors(idx); });
}

void FeatureSet::scaleUp(int levels) {
    const float factor = std::ldexp(1.0f, levels);
    for (FeaturePoint& point : m_features) {
        point.level += levels;
        point.x *= factor;
        point.y *= factor;
        point.scale *= factor;
    }
    m_minLevel += levels;
    m_maxLevel += levels;
}

void FeatureSet::scaleDown(int levels) {
    scaleUp(-levels);
    QUARNEL_CHECK_AS(m_minLevel >= 0, "m_minLevel >= 0");
}

void FeatureSet::setFeatureData(int idx, const std::vector<std::uint32_t>& data) {
    featureData(idx) = data;
}

std::vector<std::uint32_t>& FeatureSet::featureData(int idx) {
    if (!checkIndex(idx)) return m_noData = {};
    m_featureData.resize(size());
    return m_featureData[idx];
}

bool FeatureSet::hasFeatureData(int idx) const {
    return !m_featureData.empty() && checkIndex(idx) && idx < std::ssize(m_featureData) &&
           !m_featureData[idx].empty();
}

void FeatureSet::setDescriptorLength(int length) {
    if (!QUARNEL_CHECK_AS(length >= 0 && length <= kChunkSize,
                          "length >= 0 && length <= kChunkSize"))
        return;
    m_descriptorLength = length;
    m_descriptorStride = (length + 15) / 16 * 16;
}

std::uint8_t* FeatureSet::setNumDescriptorsForFeature(int idx, int count) {
    const std::int64_t need = std::int64_t{count} * m_descriptorStride;
    if (!checkIndex(idx) || !QUARNEL_CHECK_AS(!hasDescriptors(idx), "m_descriptorPtrs[idx] == 0") ||
        !QUARNEL_CHECK_AS(count >= 0 && need <= kChunkSize, "count >= 0 && need <= kChunkSize")) {
        return nullptr;
    }
    if (m_dataChunks.empty() || m_chunkUsed + need > kChunkSize) {
        m_dataChunks.emplace_back();
        m_chunkUsed = 0;
    }
    m_blocks.resize(size());
    m_blocks[idx] = {count, m_descriptorStride, int(m_dataChunks.size()) - 1, m_chunkUsed};
    m_chunkUsed += need;
    return m_dataChunks.back().bytes.data() + m_blocks[idx].offset;
}

int FeatureSet::numDescriptorsForFeature(int idx) const {
    return checkIndex(idx) && idx < std::ssize(m_blocks) ? m_blocks[idx].count : 0;
}

bool FeatureSet::hasDescriptors(int idx) const {
    return !m_blocks.empty() && numDescriptorsForFeature(idx) != 0;
}

const std::uint8_t* FeatureSet::descriptor(int idx, int descriptorIdx) const {
    if (!checkIndex(idx) ||
        !QUARNEL_CHECK_AS(descriptorIdx >= 0 && descriptorIdx < numDescriptorsForFeature(idx),
                          "descriptorIdx < m_numDescriptors[idx]")) {
        return nullptr;
    }
    // Storage reserved for a shorter descriptor length does not hold one of today's.
    const Block& block = m_blocks[idx];
    if (!QUARNEL_CHECK_AS(block.stride >= m_descriptorStride, "m_descriptorPtrs[idx] != 0"))
        return nullptr;
    return m_dataChunks[block.chunk].bytes.data() + block.offset + descriptorIdx * block.stride;
}

std::uint8_t* FeatureSet::descriptor(int idx, int descriptorIdx) {
    return const_cast<std::uint8_t*>(std::as_const(*this).descriptor(idx, descriptorIdx));
}

}  // namespace Tessel
