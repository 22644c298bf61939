#include "capture/vesk/video/FramePool.h"

namespace {

/// Enough for a group of two seconds.
constexpr std::size_t kShelfCapacity = 64;

}  // namespace

std::shared_ptr<VVeskFramePool::VDecodedFrame> VVeskFramePool::Take() {
    const auto putBack = [weak = std::weak_ptr(m_Shelf)](VDecodedFrame* released) {
        std::unique_ptr<VDecodedFrame> frame(released);
        if (const auto shelf = weak.lock()) shelf->PutBack(std::move(frame));
    };
    return {m_Shelf->TakeOrMake().release(), putBack};
}

std::unique_ptr<VVeskFramePool::VDecodedFrame> VVeskFramePool::VShelf::TakeOrMake() {
    const std::lock_guard lock(m_Mutex);
    if (m_Frames.empty()) return std::make_unique<VDecodedFrame>();
    auto frame = std::move(m_Frames.back());
    m_Frames.pop_back();
    return frame;
}

void VVeskFramePool::VShelf::PutBack(std::unique_ptr<VDecodedFrame> frame) {
    // An image that its holder has turned to other uses would steer the decoder.
    if (frame->m_Image.isYUV() || frame->m_Image.isReferenceAssigned()) return;
    const std::lock_guard lock(m_Mutex);
    if (m_Frames.size() < kShelfCapacity) m_Frames.push_back(std::move(frame));
}
