#pragma once

#include "quarnel/base/Size.h"
#include "quarnel/thirdparty/mainconcept/StreamDecoder.h"

namespace quarnel::thirdparty::mainconcept::mpeg4 {

/// Decodes rectangular MPEG-4 Visual (ISO/IEC 14496-2).
///
/// Where the stream declares no fixed rate, the frame period is the shortest seen between two VOPs.
class QUARNEL_API VideoDecoder : public StreamDecoder {
public:
    /// VOPs that are neither decoded nor counted.
    enum SkipModeEnum : unsigned int { SKIP_NONE = 0, SKIP_B_VOPS = 1, SKIP_NON_INTRA = 2 };

    /// The values of `getVOPCodingType`.
    enum VOPCodingTypeEnum { I_VOP, P_VOP, B_VOP, S_VOP };

    VideoDecoder();

    /// Of the last picture; -1 before the first.
    int getVOPCodingType() const;
    /// False until the stream has told it.
    bool getFrameSize(Size& size) const;

    SkipModeEnum getSkipMode() const { return _skipMode; }
    /// An unknown mode skips nothing.
    void setSkipMode(SkipModeEnum mode);

    /// Only remembered: libavcodec has no deblocking filter for this codec.
    bool getDeblockingEnabled() const { return _deblocking; }
    void setDeblockingEnabled(bool enabled) { _deblocking = enabled; }

private:
    SkipModeEnum _skipMode = SKIP_NONE;
    bool _deblocking = false;
};

}  // namespace quarnel::thirdparty::mainconcept::mpeg4
