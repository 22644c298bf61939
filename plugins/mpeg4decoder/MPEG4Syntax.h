#pragma once

#include "plugins/libav/decoding/StreamSyntax.h"

namespace quarnel::plugins {

/// Gathers the units of MPEG-4 Visual into VOPs, from the first usable video object layer on.
class MPEG4Syntax : public StreamSyntax {
public:
    std::unique_ptr<StreamSyntax> makeFresh() const override;
    std::unique_ptr<StreamSyntax> copy() const override;
    UnitRole roleOf(ByteSpan payload) const override;

    void push(const Unit& unit, Pictures& complete) override;
    void finish(Pictures&) override {}
    std::shared_ptr<const PictureInfo> latestInfo() const override;

    CodecContext makeDecoder(bool reorder) const override;

private:
    struct Layer {
        PictureInfo info;
        int ticksPerSecond = 0;
        bool isInterlaced = false;
    };

    static std::optional<Layer> readLayer(ByteSpan header);
    /// Nothing when the VOP is not coded, which only fills the place of another.
    std::optional<PictureInfo> readVOP(ByteSpan header);
    Dependence followReferences(int codingType, std::uint64_t offset);

    std::optional<Layer> _layer;
    Bytes _headers;                              ///< Units that go with the next VOP.
    std::shared_ptr<const Bytes> _layerHeaders;  ///< Those of the layer. Null when outdated.
    std::optional<std::uint64_t> _lastIntra;
    std::optional<std::uint64_t> _settledEntry;  ///< The I-VOP that serves all later VOPs.
    std::optional<int> _lastTick;
    std::optional<double> _shortestPeriod;
};

}  // namespace quarnel::plugins
