#pragma once

#include <functional>
#include <map>
#include <string>

#include "plugins/libav/encoding/FramePreparer.h"
#include "plugins/libav/encoding/OutputQueue.h"

namespace quarnel::plugins {

/// What every video codec is told.
struct VideoFormat {
    Size size;
    AVRational frameRate;
    unsigned int keyInterval;  ///< 0 for one key picture only.
    unsigned int bPictures;    ///< Between two anchor pictures.
    Size sampleAspectRatio;    ///< 0:0 for none.
    std::int64_t bitRate;
    std::int64_t maximumBitRate;
    std::int64_t bufferBits;
    FramePreparer::Fit fit = FramePreparer::Fit::Crop;
};

/// One stream being encoded. A codec derives from it to add its settings and to edit its pictures.
class Encoding {
public:
    using Receiver = std::function<void(EncodedPicture)>;

    virtual ~Encoding() = default;

    /// `receiver` is called inside `put` and `finish`.
    bool open(bool multipleThreads, Receiver receiver);
    bool put(const Image& image, std::optional<std::uint64_t> timestamp, ByteSpan insert);
    bool finish();

protected:
    Encoding(const char* encoderName, const VideoFormat& format);

    const VideoFormat& format() const { return _format; }
    /// Sets an option, general or private, of the encoder being configured.
    bool setOption(const char* name, const std::string& value);

    /// Adds the codec's own settings to the general ones.
    virtual bool configure(AVCodecContext& context) = 0;
    /// Makes a packet into the picture that is delivered. `insert` is what `put` was given for it.
    virtual void edit(Bytes& picture, ByteSpan insert) = 0;
    /// What follows the last picture.
    virtual ByteSpan trailer() const { return {}; }

private:
    /// What came with an image.
    struct Attachments {
        std::optional<std::uint64_t> timestamp;
        Bytes insert;
    };

    bool send(const AVFrame* frame);

    const char* _encoderName;
    VideoFormat _format;
    FramePreparer _preparer;
    CodecContext _context;
    Receiver _receiver;
    std::map<std::int64_t, Attachments> _inFlight;  ///< By the number of the image.
    std::int64_t _nextNumber = 0;
};

/// The position of the first start code whose next byte satisfies `matches`.
template <class Predicate>
std::optional<std::size_t> findUnit(ByteSpan picture, Predicate matches) {
    auto start = find(picture, kStartCode);
    for (; start; start = find(picture, kStartCode, *start + kStartCodeLength)) {
        const std::size_t code = *start + kStartCodeLength;
        if (code < picture.size() && matches(picture[code])) break;
    }
    return start;
}

}  // namespace quarnel::plugins
