#pragma once

#include <map>

#include "libs/avc/PictureOrder.h"
#include "plugins/h264decoder/EntryPoints.h"
#include "plugins/h264decoder/LossWatch.h"
#include "plugins/libav/decoding/StreamSyntax.h"
#include "quarnel/codecs/h264/NALU.h"
#include "quarnel/codecs/h264/PictureParameterSet.h"
#include "quarnel/codecs/h264/SEIMessage.h"

namespace quarnel::plugins {

struct H264PictureInfo : PictureInfo {
    std::shared_ptr<const codecs::h264::SequenceParameterSet> sps;  ///< Never null.
    std::shared_ptr<const codecs::h264::PictureParameterSet> pps;
    std::int32_t orderCount = 0;
    std::vector<codecs::h264::SEIMessage> messages;
};

/// Gathers NAL units into frames and pairs of fields. Units that the decoder has no use for, such
/// as slices before their parameter sets, are dropped. A first field waits for what follows it.
class H264Syntax : public StreamSyntax {
public:
    std::unique_ptr<StreamSyntax> makeFresh() const override;
    std::unique_ptr<StreamSyntax> copy() const override;
    UnitRole roleOf(ByteSpan payload) const override;

    void push(const Unit& unit, Pictures& complete) override;
    void finish(Pictures& complete) override;
    std::shared_ptr<const PictureInfo> latestInfo() const override { return _latest; }

    CodecContext makeDecoder(bool reorder) const override;

private:
    using Headers = std::shared_ptr<const H264PictureInfo>;

    /// The picture being gathered.
    struct OpenPicture {
        CodedPicture coded;
        std::shared_ptr<H264PictureInfo> info;
        Slice lastSlice;
        bool lacksSecondField = false;
    };

    void closePicture(Pictures& complete);
    bool readSequenceParameterSet(const codecs::h264::NALU& unit);
    bool readPictureParameterSet(const codecs::h264::NALU& unit, ByteSpan payload);
    void keepSet(const codecs::h264::NALU& unit, std::uint32_t id);
    std::shared_ptr<const Bytes> setsInForce();
    void pushSlice(const Unit& unit, const codecs::h264::NALU& head, Pictures& complete);
    std::optional<H264PictureInfo> headersFor(std::uint32_t pictureSetID) const;
    void beginPicture(const Slice& slice, H264PictureInfo headers, std::uint64_t offset);
    std::optional<std::uint32_t> recoveryFrames(bool isIntra) const;

    std::map<std::uint32_t, Headers> _sequences;
    std::map<std::uint32_t, std::shared_ptr<const codecs::h264::PictureParameterSet>> _pictureSets;
    Headers _latest;
    std::map<std::pair<std::uint8_t, std::uint32_t>, Bytes> _codedSets;  ///< By unit type and ID.
    std::shared_ptr<const Bytes> _setsInForce;                           ///< Null when outdated.
    bool _followsSequenceHeader = false;

    Bytes _prefix;  ///< Units that go with the next slice.
    std::vector<codecs::h264::SEIMessage> _messages;
    std::optional<std::uint64_t> _beginning;  ///< Of the next picture, if headers lead it.
    std::optional<OpenPicture> _open;

    EntryPoints _entryPoints;
    LossWatch _losses;
    avc::PictureOrder _order;
    std::int32_t _orderCount = 0;
    std::int64_t _restarts = 0;  ///< Of the order counts.
};

}  // namespace quarnel::plugins
