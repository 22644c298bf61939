#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

namespace Tessel {

struct FeaturePoint {
    float x = 0;  ///< In pixels of pyramid level 0.
    float y = 0;
    float scale = 1;  ///< From the feature's level to level 0.
    float response = 0;
    int level = 0;
    float levelX = 0;  ///< In pixels of the feature's own level.
    float levelY = 0;

    /// The feature at (levelX, levelY) on a level of a dyadic pyramid.
    static FeaturePoint onLevel(int level, float levelX, float levelY, float response = 0);

    bool operator==(const FeaturePoint&) const = default;
};

/// The features of one image, with optional byte descriptors. Copies are deep.
///
/// An index out of range goes to the assertion hook; if that returns, the operation changes
/// nothing and gives a default feature, an empty list, zero or null.
class FeatureSet {
public:
    int size() const { return _features.size(); }
    bool isEmpty() const { return _features.empty(); }
    /// Features that stay keep their descriptors and data; new ones have none.
    void resize(int count);
    void addFeature(const FeaturePoint& point);
    void setFeature(int idx, const FeaturePoint& point);
    const FeaturePoint& feature(int idx) const;
    std::unique_ptr<FeatureSet> clone() const { return std::make_unique<FeatureSet>(*this); }

    /// The range starts as 0 to 0 and only widens as features arrive.
    int minLevel() const { return _minLevel; }
    int maxLevel() const { return _maxLevel; }
    void featuresAtLevel(int level, std::vector<int>& indices) const;
    void featuresWithDescriptorsAtLevel(int level, std::vector<int>& indices) const;
    /// Refers the features to a pyramid whose level 0 is `levels` finer, or coarser.
    void scaleUp(int levels);
    void scaleDown(int levels);

    /// Values of the caller's own that travel with a feature.
    void setFeatureData(int idx, const std::vector<std::uint32_t>& data);
    std::vector<std::uint32_t>& featureData(int idx);
    bool hasFeatureData(int idx) const;

    /// In bytes. Set it before reserving descriptors.
    void setDescriptorLength(int length);
    int descriptorLength() const { return _descriptorLength; }
    /// Reserves a feature's descriptors, once, and gives the first. They are zeroed, aligned to
    /// 16 bytes, never move, and may take 65,536 bytes together.
    std::uint8_t* setNumDescriptorsForFeature(int idx, int count);
    int numDescriptorsForFeature(int idx) const;
    bool hasDescriptors(int idx) const;
    const std::uint8_t* descriptor(int idx, int descriptorIdx) const;
    std::uint8_t* descriptor(int idx, int descriptorIdx);

private:
    static constexpr int kChunkSize = 65536;

    struct alignas(16) Chunk {
        std::array<std::uint8_t, kChunkSize> bytes{};
    };
    /// Where a feature's descriptors lie. It holds no address, so it stays true in a copy.
    struct Block {
        int count = 0;
        int stride = 0;
        int chunk = 0;
        int offset = 0;
    };

    bool checkIndex(int idx) const;
    void widenLevelRange(int level);

    std::vector<FeaturePoint> _features;
    // These two grow on first use, so they may be shorter than `_features`.
    std::vector<std::vector<std::uint32_t>> _featureData;
    std::vector<Block> _blocks;
    std::vector<std::uint32_t> _noData;  ///< Handed out for an index out of range.
    std::deque<Chunk> _dataChunks;
    int _chunkUsed = 0;
    int _descriptorLength = 0;
    int _descriptorStride = 0;
    int _minLevel = 0;
    int _maxLevel = 0;
};

using FeatureSetPtr = std::shared_ptr<FeatureSet>;

}  // namespace Tessel
