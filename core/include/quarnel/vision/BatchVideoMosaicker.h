#pragma once

namespace quarnel::vision {

/// How a batch mosaicking run ends, as a `BatchVideoMosaickerListener` is told. The SDK has no
/// mosaicking engine: this class only names the results.
class BatchVideoMosaicker {
public:
    enum ResultEnum : int {
        SUCCESS = 0,
        ERROR_OCCURRED = 1,
        ABORTED = 2,
        NOT_INITIALIZED = 3,
        ALREADY_INITIALIZED = 6,
        FILE_ERROR = 7,
        UNSUPPORTED_STREAM = 8,
        OUTPUT_FILE_ERROR = 9,
        MEMORY_ERROR = 10,
        MISSING_INPUT = 11,
        NOT_AVAILABLE = 12,
        INVALID_VIDEO_SOURCE = 13,
        DECODER_NOT_FOUND = 14,
        METADATA_ERROR = 15,
        OVERLAY_DETECTION_ERROR = 16,
        MOTION_TRACKING_ERROR = 17,
        KEY_FRAME_MATCHING_ERROR = 18,
        LAYOUT_ERROR = 19,
        RENDERING_ERROR = 20,
    };

    BatchVideoMosaicker() = delete;
};

}  // namespace quarnel::vision
