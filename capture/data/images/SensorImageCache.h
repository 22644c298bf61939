#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "capture/data/images/GlobalImageCache.h"
#include "capture/data/images/SimpleMRUCache.h"
#include "capture/utils/RecyclingPool.h"
#include "capture/vesk/video/GopCacheQuarnel.h"

namespace Fenra {

/// A capture file that threads take turns to decode. It is opened on first use.
class VSharedReader {
public:
    using TFrame = std::shared_ptr<VVeskGopCacheQuarnel::VDecodedFrame>;

    VSharedReader(std::string path, bool readsAhead)
        : m_Path(std::move(path)), m_ReadsAhead(readsAhead) {}

    /// Null when the frame cannot be decoded.
    TFrame Decode(int fileFrame);

private:
    const std::string m_Path;
    const bool m_ReadsAhead;
    std::mutex m_Mutex;
    std::optional<VVeskGopCacheQuarnel> m_Decoder;
};

/// How the project's sequence maps onto one sensor's capture.
struct VCaptureLayout {
    FrameId FirstFrame;
    std::uint64_t FrameCount = 0;
    int StartFrame = 0;
    std::set<int> Drops;

    std::optional<int> IndexOf(FrameId frame) const;
};

/// The pictures of one sensor under one layout, for `VGlobalImageCache`, which replaces it when the
/// layout changes: a decoding still under way then cannot leave a stale picture. Thread-safe.
class VSensorImageCache {
public:
    VSensorImageCache(std::shared_ptr<VSharedReader> reader, VCaptureLayout layout)
        : m_Reader(std::move(reader)), m_Layout(std::move(layout)) {}

    const std::shared_ptr<VSharedReader>& GetReader() const { return m_Reader; }

    /// The cached picture, or else the newly decoded one, which goes into the cache of that kind.
    ByteImage Fetch(FrameId frame, ECacheKind kind);

    std::optional<ByteImage> GetCachedImage(FrameId frame);
    std::optional<ByteImage> FindCachedImage(FrameId frame, ECacheKind kind);
    std::optional<ByteImage> GetClosestImageCached(FrameId frame);

private:
    using TCache = VSimpleMRUCache<FrameId, ByteImage>;

    std::optional<ByteImage> Decode(FrameId frame);
    void StoreImage(FrameId frame, ECacheKind kind, const ByteImage& image);
    TCache& CacheOf(ECacheKind kind);

    const std::shared_ptr<VSharedReader> m_Reader;
    const VCaptureLayout m_Layout;
    VRecyclingPool<VVeskGopCacheQuarnel::TPixels> m_Memory{16};

    std::mutex m_Mutex;
    TCache m_DenseCache{20};
    TCache m_SparseCache{0};
    TCache m_RequestedCache{5};
};

}  // namespace Fenra
