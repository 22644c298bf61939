#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "capture/utils/File64.h"
#include "capture/vesk/records/FrameHeader.h"
#include "capture/vesk/video/RecordIndex.h"
#include "libs/imagecore/tic_image.h"
#include "quarnel/image/Image.h"

class VVeskPictureReader;

/// Random access to the pictures of one capture file. It decodes a whole group of pictures at a
/// time and keeps the latest.
///
/// For one thread at a time. The frames that it hands out may go to any thread, and outlive it.
class VVeskGopCacheQuarnel {
public:
    using TPixels = std::vector<std::uint8_t>;

    struct VDecodedFrame {
        VVeskFrameHeader m_Header;
        quarnel::Image m_Image;  ///< `BGR24`, top row first.

        /// The picture, which keeps its frame alive. Null for null.
        static std::shared_ptr<quarnel::Image> ReleaseToImage(std::shared_ptr<VDecodedFrame> frame);

        /// The first byte of every pixel, as a view that keeps the frame alive. The cameras are
        /// monochrome, so this is the grey picture.
        static ByteImage GetGreyView(const std::shared_ptr<VDecodedFrame>& frame);

        /// The same pixels in a contiguous picture of their own, for which `memory` serves again.
        static ByteImage CopyGreyPicture(const std::shared_ptr<VDecodedFrame>& frame,
                                         std::shared_ptr<TPixels> memory = nullptr);
    };

    /// A picture lies this many records after the one that bears its frame number.
    static constexpr int kPictureDelay = 2;

    /// Holds 388 pictures of 1280 by 720.
    static constexpr std::uint64_t kDefaultGroupByteLimit = 1 << 30;

    /// Opens the file and decodes its first undamaged group. Failures are logged; see `HasFailed`.
    /// A group whose pictures exceed the limit counts as damaged: a few bytes can code a whole
    /// picture.
    explicit VVeskGopCacheQuarnel(const std::string& fileName,
                                  std::uint64_t groupByteLimit = kDefaultGroupByteLimit);
    ~VVeskGopCacheQuarnel();

    /// Whether the file is of no use, for good.
    bool HasFailed() const { return m_Failed; }

    /// The picture at a position, which counts the file's records from 0. Null where there is none
    /// or its group is damaged; other groups stay readable.
    std::shared_ptr<VDecodedFrame> GotoFrame(std::uint32_t position);

    /// The picture of the frame `index` frames after the file's first frame number.
    std::shared_ptr<VDecodedFrame> GotoFrameWithOffset(int index);

    /// The first position from `position` on that has a picture. Gives up after a long run of
    /// damage.
    std::optional<std::uint32_t> FindPicture(std::uint32_t position);

    /// Whether a jump to a group that may depend on the one before decodes that first. On at first.
    void SetPreGopEnabled(bool enabled) { m_PreGopEnabled = enabled; }

    /// Whether to decode two groups side by side while they are read in order. Off at first. It
    /// takes a second thread, and memory for a second group.
    void SetReadAheadEnabled(bool enabled) { m_ReadAheadEnabled = enabled; }

    /// Counts the frame headers in the file.
    std::uint32_t GetNumberOfFrames() const;

private:
    struct VGop {
        std::uint32_t m_First = 0;
        /// A slot is null if the decoder gave no picture for it.
        std::vector<std::shared_ptr<VDecodedFrame>> m_Frames;

        std::uint32_t GetEnd() const { return m_First + m_Frames.size(); }
        bool Contains(std::uint32_t position) const {
            return position >= m_First && position < GetEnd();
        }
    };

    bool Open(const std::string& fileName, std::uint64_t groupByteLimit);
    bool LoadGroupOf(std::uint32_t position);
    bool CreateReaders(const std::string& fileName, std::uint64_t groupByteLimit);
    void RestartReaderFor(const VVeskRecordIndex::VGroup& group);
    std::optional<VVeskRecordIndex::VGroup> FindGroupToReadAhead(std::uint32_t position);
    static VGop DecodeGroup(VVeskPictureReader& reader, const VVeskRecordIndex::VGroup& group);

    VFileDescriptor m_File;
    std::optional<VVeskRecordIndex> m_Index;
    std::unique_ptr<VVeskPictureReader> m_Reader;
    std::unique_ptr<VVeskPictureReader> m_ReaderAhead;
    VGop m_CurrentGop;
    VGop m_NextGop;  ///< Empty unless it was read ahead.
    bool m_PreGopEnabled = true;
    bool m_ReadAheadEnabled = false;
    bool m_Failed = false;
};

using VFenraQuarnelCache = VVeskGopCacheQuarnel;
