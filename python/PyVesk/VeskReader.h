#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "capture/utils/RecyclingPool.h"
#include "capture/vesk/CaptureHeader.h"
#include "capture/vesk/video/GopCacheQuarnel.h"

/// Reads one capture file at a time. Frame index 0 is the picture that bears the file's first frame
/// number, which lies in its third record. What cannot be read, for any reason, is empty.
class VeskReader {
public:
    ~VeskReader();

    /// Forgets the former file. True when header and properties are read, whether or not the video
    /// decodes. `patchUp` mends the header of an unfinished recording, in memory only.
    bool open(const std::string& fileName, bool patchUp);
    bool open_and_patch_up(const std::string& fileName) { return open(fileName, true); }

    VVeskCaptureFileHeader get_header() const { return m_Header; }
    TVeskPropertyMap get_properties() const;

    /// Whatever lies at that offset.
    std::optional<VVeskFrameHeader> get_frame_header(std::uint64_t fileOffset) const;

    std::optional<VVeskFrameHeader> get_frame(int frameIndex) const;

    /// A contiguous grey picture.
    std::optional<ByteImage> get_image(int frameIndex) const;

    /// The recorder's counter, or -1 when its digits are illegible. Empty when the file states no
    /// position for it that lies within the picture.
    std::optional<int> read_burn_in(int frameIndex) const;

    /// For callers that share the reader between threads.
    std::mutex& GetMutex() { return m_Mutex; }

private:
    using VDecodedFrame = VFenraQuarnelCache::VDecodedFrame;

    std::shared_ptr<VDecodedFrame> Decode(int frameIndex) const;
    bool FindBurnIn(int& x, int& y) const;

    std::unique_ptr<VFenraQuarnelCache> m_Cache;
    VRecyclingPool<VFenraQuarnelCache::TPixels> m_Memory{4};
    VFileDescriptor m_Fd;
    VVeskCaptureFileHeader m_Header;
    VVeskProperties m_Properties;
    std::mutex m_Mutex;
};
