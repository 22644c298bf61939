/*
 * Reads a capture file in two ways: headers straight from a file descriptor, and decoded frames
 * through a cache. `open` sets up both. get_frame, get_image and read_burn_in share Decode, which
 * gives null while there is no cache, so before `open` they return an empty result. read_burn_in
 * also needs the file's properties, which tell where in the picture the counter stands.
 */
#include "python/PyVesk/VeskReader.h"

#include "capture/vesk/BurnIn.h"
#include "libs/diagnostics/Log.h"

namespace {

// The counter is a row of 8 digits of 16 by 16 pixels, 128 by 16 in all. In a picture of 640 by
// 480, x may run from 0 to 512 and y from 0 to 464. A picture narrower than 128 makes the limit
// negative, so no x fits.
bool HoldsCounter(const ByteImage& picture, int x, int y) {
    constexpr int kDigits = 8;
    constexpr int kDigitSize = 16;
    return x >= 0 && x <= picture.width() - kDigits * kDigitSize && y >= 0 &&
           y <= picture.height() - kDigitSize;
}

}  // namespace

VeskReader::~VeskReader() {
    VANTRACE_DEBUG("PyVesk", "~PyVesk");
}

bool VeskReader::open(const std::string& fileName, bool patchUp) {
    // A reader can be opened again, so what the previous file left is cleared before the new
    // header and properties are read.
    m_Header = {};
    m_Properties.RemoveProperties({"*"});
    m_Cache = std::make_unique<VFenraQuarnelCache>(fileName);
    m_Cache->SetReadAheadEnabled(true);
    m_Fd = VFileDescriptor(FileOpen64(fileName.c_str(), O_RDONLY));
    // The result speaks for the capture header alone; the cache is in place by now, whatever the
    // outcome.
    return VeskCaptureHeader::ReadCaptureFileHeader(m_Fd.Get(), m_Header, &m_Properties, patchUp,
                                                    /*verbose=*/true) == 0;
}

TVeskPropertyMap VeskReader::get_properties() const {
    TVeskPropertyMap values = m_Properties.GetValues();
    VANTRACE_DEBUG("PyVesk", "get_properties : names [%d]", values.size());
    return values;
}

std::optional<VVeskFrameHeader> VeskReader::get_frame_header(std::uint64_t fileOffset) const {
    VVeskFrameHeader header;
    // Takes a byte offset and not a frame index, and bypasses the cache. Zero means success, as in
    // `open`.
    if (VeskCaptureHeader::ReadFrameHeaderAt(m_Fd.Get(), fileOffset, header) != 0) {
        return std::nullopt;
    }
    return header;
}

std::optional<VVeskFrameHeader> VeskReader::get_frame(int frameIndex) const {
    const auto frame = Decode(frameIndex);
    if (!frame) return std::nullopt;
    // The header is copied into the result, which therefore does not depend on the shared frame.
    return frame->m_Header;
}

std::optional<ByteImage> VeskReader::get_image(int frameIndex) const {
    const auto frame = Decode(frameIndex);
    if (!frame) return std::nullopt;
    return VDecodedFrame::CopyGreyPicture(frame, m_Memory.Take());
}

std::optional<int> VeskReader::read_burn_in(int frameIndex) const {
    // Decode makes the same test, but its null would be logged below as a frame that was not
    // found.
    if (!m_Cache) {
        VANTRACE_DEBUG("PyFenra", "FenraQuarnelCache not created.");
        return std::nullopt;
    }
    const auto frame = Decode(frameIndex);
    if (!frame) {
        VANTRACE_DEBUG("PyFenra", "No frame found at %d.", frameIndex);
        return std::nullopt;
    }
    int x = 0, y = 0;
    if (!FindBurnIn(x, y)) return std::nullopt;

    const ByteImage picture = VDecodedFrame::GetGreyView(frame);
    // The position comes from the file's properties, not from this picture, so it has to be
    // compared with the picture's size before any digit is read.
    if (!HoldsCounter(picture, x, y)) {
        VANTRACE_DEBUG("PyFenra", "The burn-in number at (%d, %d) is outside the image.", x, y);
        return std::nullopt;
    }
    return ReadBurnInCounter(picture, x, y);
}

std::shared_ptr<VeskReader::VDecodedFrame> VeskReader::Decode(int frameIndex) const {
    if (!m_Cache) return nullptr;
    // An index before the first record wraps round to one far beyond the last.
    return m_Cache->GotoFrame(static_cast<std::uint32_t>(frameIndex) +
                              VFenraQuarnelCache::kPictureDelay);
}

// The position depends on the channel, whose number is stored as text. Callers may use x and y
// only after true; text that does not parse ends the search before the position is looked up.
bool VeskReader::FindBurnIn(int& x, int& y) const {
    const std::string channelText = GetValueOr(m_Properties, "this_capture.channel_number");
    int channel = 0;
    if (!TryParse(channelText, channel)) {
        VANTRACE_DEBUG("PyFenra", "Could not read this_capture.channel_number [%s]", channelText);
        return false;
    }
    if (!GetFrameCountBurnInPosition(m_Properties, channel, x, y)) {
        VANTRACE_DEBUG("PyFenra", "Failed to read burn-in number details");
        return false;
    }
    return true;
}
