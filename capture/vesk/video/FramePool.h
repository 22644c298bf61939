#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "capture/vesk/video/GopCacheQuarnel.h"

/// Reuses the memory of frames that nobody holds any more: having the system map fresh pages for
/// every picture costs more than decoding it. Frames may be let go on any thread, at any time.
class VVeskFramePool {
public:
    using VDecodedFrame = VVeskGopCacheQuarnel::VDecodedFrame;

    /// The frame may still show an earlier picture.
    std::shared_ptr<VDecodedFrame> Take();

private:
    struct VShelf {
        std::mutex m_Mutex;
        std::vector<std::unique_ptr<VDecodedFrame>> m_Frames;

        std::unique_ptr<VDecodedFrame> TakeOrMake();
        void PutBack(std::unique_ptr<VDecodedFrame> frame);
    };

    std::shared_ptr<VShelf> m_Shelf = std::make_shared<VShelf>();
};
