#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "capture/data/DataManagerBase.h"
#include "capture/data/images/SimpleMRUCache.h"
#include "capture/utils/ThreadPool.h"
#include "libs/imagecore/tic_image.h"

class VVeskGopCacheQuarnel;

namespace Fenra {

/// A picture and its type, "I", "P" or "B"; both are empty when it could not be decoded.
using VVideoFrame = std::pair<ByteImage, std::string>;

/// The pictures of a project for a caller that holds only its database and steps through all
/// cameras together: a request decodes its frame for every sensor in parallel, and the last 50 of
/// each are kept, failures included. One request at a time, and none while the project is edited.
class VDataManagerVideo {
public:
    explicit VDataManagerVideo(std::shared_ptr<VDatabase> database);
    ~VDataManagerVideo();

    /// The pixels are shared with the cache and must not be written.
    ByteImage GetImage(const TImageId& image);
    ByteImage GetImage(const TImageId& image, std::string& frameType);

    /// These decode for one sensor, and keep nothing.
    ByteImage LoadImage(SensorId sensor, FrameId frame) { return LoadFrame(sensor, frame).first; }
    VVideoFrame LoadFrame(SensorId sensor, FrameId frame);

private:
    using TFrameCache = VSimpleMRUCache<FrameId, VVideoFrame>;

    /// Each cache with the change counts at which it was built.
    struct VSensorVideo {
        std::unique_ptr<TFrameCache> m_FrameCache;
        std::shared_ptr<VVeskGopCacheQuarnel> m_GopCache;
        TChangeCounts m_FrameCacheCounts;
        TChangeCounts m_GopCacheCounts;
    };

    VSensorVideo& GetSensorEntry(SensorId sensor);
    TFrameCache& GetFrameCache(SensorId sensor);
    VVeskGopCacheQuarnel& GetGopCache(SensorId sensor, const std::string& fileSpec);
    VVideoFrame DecodeFrame(const TImageId& image, const VImageFileSpec& file,
                            const std::set<int>& drops);
    void PrefetchFrame(SensorId sensor, FrameId frame) { GetFrameCache(sensor).Get(frame); }

    /// True when `counts` were out of date; they are not afterwards.
    bool Renew(TChangeCounts& counts) const;

    const VDataManagerBase m_Project;
    std::map<SensorId, VSensorVideo> m_SensorVideos;
    UtilsThreading::VThreadPool m_ThreadPool;
};

}  // namespace Fenra
