/*
 * Looks for a sensor's picture in three caches, or else maps the frame to a position in the
 * capture file, decodes it there and stores the result. One lock covers the decoder and another
 * the lookups and insertions. Neither is held while the other is taken, so cached pictures stay
 * available during a slow decoding.
 */
#include "capture/data/images/SensorImageCache.h"

#include <algorithm>
#include <limits>

#include "capture/data/images/CaptureFrames.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {

VSharedReader::TFrame VSharedReader::Decode(int fileFrame) {
    const std::lock_guard lock(m_Mutex);
    if (!m_Decoder) m_Decoder.emplace(m_Path).SetReadAheadEnabled(m_ReadsAhead);
    return m_Decoder->GotoFrameWithOffset(fileFrame);
}

std::optional<int> VCaptureLayout::IndexOf(FrameId frame) const {
    // May wrap for a frame before FirstFrame; the comparison below rejects that case before the
    // index is used.
    const std::uint64_t index = frame.Value() - FirstFrame.Value();
    if (!frame.IsValid() || frame < FirstFrame || index >= FrameCount) return std::nullopt;
    return static_cast<int>(index);
}

ByteImage VSensorImageCache::Fetch(FrameId frame, ECacheKind kind) {
    if (const std::optional<ByteImage> cached = GetCachedImage(frame)) return *cached;
    const std::optional<ByteImage> decoded = Decode(frame);
    // Two threads that miss the same frame can both decode it; for the same kind, the later Insert
    // changes nothing and the first picture stays.
    if (decoded) StoreImage(frame, kind, *decoded);
    return decoded.value_or(ByteImage());
}

std::optional<ByteImage> VSensorImageCache::Decode(FrameId frame) {
    const std::optional<int> index = m_Layout.IndexOf(frame);
    if (!index) {
        VANTRACE_WARN("Fenra",
                      "VGlobalImageCache::CacheImage doesn't know about non-sequence frames");
        return std::nullopt;
    }
    const int number = CaptureFrameNumber(*index, m_Layout.StartFrame);
    if (m_Layout.Drops.contains(number)) {
        VANTRACE_WARN("Fenra.GlobalImageCache", "Attempting to access dropped frame [%d]", number);
        return std::nullopt;
    }
    const auto decoded =
        m_Reader->Decode(FileFrameIndex(*index, m_Layout.StartFrame, m_Layout.Drops));
    if (!decoded) {
        VANTRACE_ERROR("Fenra", "Failed to obtain frame from .vesk file reader.");
        return std::nullopt;
    }
    return VVeskGopCacheQuarnel::VDecodedFrame::CopyGreyPicture(decoded, m_Memory.Take());
}

void VSensorImageCache::StoreImage(FrameId frame, ECacheKind kind, const ByteImage& image) {
    const std::lock_guard lock(m_Mutex);
    CacheOf(kind).Insert(frame, image);
}

std::optional<ByteImage> VSensorImageCache::GetCachedImage(FrameId frame) {
    // The lock is taken anew for each cache, and a hit counts as a use in the cache that has it.
    for (const ECacheKind kind : {ECacheKind::Requested, ECacheKind::Sparse, ECacheKind::Dense}) {
        if (std::optional<ByteImage> image = FindCachedImage(frame, kind)) return image;
    }
    return std::nullopt;
}

std::optional<ByteImage> VSensorImageCache::FindCachedImage(FrameId frame, ECacheKind kind) {
    const std::lock_guard lock(m_Mutex);
    return CacheOf(kind).Find(frame);
}

std::optional<ByteImage> VSensorImageCache::GetClosestImageCached(FrameId frame) {
    if (!m_Layout.IndexOf(frame)) {
        VANTRACE_WARN(
            "Fenra",
            "VGlobalImageCache::GetClosestImageCached doesn't know about non-sequence frames");
        return std::nullopt;
    }
    const std::lock_guard lock(m_Mutex);
    std::optional<ByteImage> closest;
    std::uint64_t bestDistance = std::numeric_limits<std::uint64_t>::max();
    // Sparse comes first, keys ascend and only a smaller distance replaces the choice. For frame
    // 50, with 40 sparse and 60 dense, both are 10 away and 40 stays.
    for (const TCache* cache : {&m_SparseCache, &m_DenseCache}) {
        for (const auto& [cached, entry] : *cache) {
            // Subtracting the smaller from the larger keeps the unsigned difference from wrapping.
            const std::uint64_t distance =
                std::max(cached, frame).Value() - std::min(cached, frame).Value();
            if (distance < bestDistance) {
                bestDistance = distance;
                closest = entry.m_Value;
            }
        }
    }
    return closest;
}

// The caller must hold m_Mutex for as long as it uses the reference.
VSensorImageCache::TCache& VSensorImageCache::CacheOf(ECacheKind kind) {
    if (kind == ECacheKind::Dense) return m_DenseCache;
    return kind == ECacheKind::Sparse ? m_SparseCache : m_RequestedCache;
}

}  // namespace Fenra
